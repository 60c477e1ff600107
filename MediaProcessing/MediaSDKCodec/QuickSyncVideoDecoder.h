// Decodes H.264, H.265 and JPEG with the Media SDK on Intel graphics into surfaces. Only 4:2:0 with 8 bits is
// supported.
//
// The session is opened by the first chunk, and again after a change of the configuration other than the target size. A
// new picture size or range of values makes Decode fail with the policy RetrySameDecoder.
//
// Not thread-safe. Failures: as ImVideoDecoder. If no session can be opened, Decode returns false.
#pragma once

#include <cstdint>
#include <memory>
#include <string>

#include "MediaProcessing/HardwareInformation/DecodingCodec.h"
#include "MediaProcessing/VideoCodecCommon/VideoDecoder.h"

namespace NmMediaProcessing {

class CmMediaSDKVideoDecoder;

class CmQuickSyncVideoDecoder final : public ImVideoDecoder {
public:
    explicit CmQuickSyncVideoDecoder(NmHardwareInformation::SmDecodingCodec codec);
    ~CmQuickSyncVideoDecoder() override;

    // Returns whether a session decodes a built-in picture. Throws NmError::CmSystemError if none can be opened.
    bool CreateImplementation();

    using ImVideoDecoder::Decode;
    [[nodiscard]] bool Decode(const std::uint8_t* data, std::uint64_t size, SmFrameInfo input,
                              std::shared_ptr<CmDxSurface>& output, SmVideoDecodingResult& status) override;
    void Reset() override;
    const SmVideoDecoderConfiguration& GetConfiguration() const override { return mConfiguration; }
    void SetConfiguration(const SmVideoDecoderConfiguration& configuration) override;
    // The first text is the name of the device. Both are left alone before the first chunk.
    void GetImplementationDetails(std::string& first, std::string& second) const override;
    void SetSeekTarget(const NmTimeStamp::CmTimeStamp& time) override;

private:
    const NmHardwareInformation::SmDecodingCodec mCodec;
    // Hardware loses no time by a deep pipeline, so lowDelay is cleared, and changing it opens no new session.
    SmVideoDecoderConfiguration mConfiguration;
    bool mConfigurationChanged = false;
    std::unique_ptr<CmMediaSDKVideoDecoder> mImplementation;
};

}  // namespace NmMediaProcessing
