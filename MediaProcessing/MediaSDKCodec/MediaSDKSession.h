// An open Media SDK session on Intel graphics, with the plug-in that its codec needs. Destruction closes the decoder
// and the session.
//
// Sessions are opened one at a time in the whole process. The constructor throws NmError::CmSystemError, whose code is
// the runtime's status.
#pragma once

#include <cstdint>
#include <memory>

#include "MediaProcessing/HardwareInformation/DecodingCodec.h"
#include "MediaProcessing/VideoCodecCommon/VideoDecoderConfiguration.h"
#include "Platform/Video/MediaSdkRuntime.h"

namespace NmMediaProcessing {

class CmMediaSDKSession {
public:
    explicit CmMediaSDKSession(NmHardwareInformation::SmDecodingCodec codec);
    CmMediaSDKSession(const CmMediaSDKSession&) = delete;
    CmMediaSDKSession& operator=(const CmMediaSDKSession&) = delete;
    ~CmMediaSDKSession();

    // Calls a function of the runtime's table for this session: Call(&SmMediaSdkRuntime::Query, &in, &out).
    template <class Function, class... Arguments>
    auto Call(Function NmPlatform::SmMediaSdkRuntime::*function, Arguments... arguments) const {
        return (mRuntime.*function)(mHandle.get(), arguments...);
    }
    // The graphics adapter that the session runs on, or -1.
    std::int32_t GetAdapterIndex() const { return mAdapterIndex; }
    bool CanDecodeIntoTextures() const { return mRuntime.SetDevice != nullptr && mAdapterIndex >= 0; }

private:
    void FindAdapter();
    void LoadH265Plugin();

    const NmPlatform::SmMediaSdkRuntime& mRuntime;
    std::unique_ptr<_mfxSession, decltype(&MFXClose)> mHandle;
    const mfxPluginUID* mPlugin = nullptr;
    std::int32_t mAdapterIndex = -1;
};

}  // namespace NmMediaProcessing
