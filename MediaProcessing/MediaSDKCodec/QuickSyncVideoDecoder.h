// Decodes H.264, H.265 and JPEG with the Media SDK, on Intel graphics or in software, into surfaces. In software this
// is the library's only decoder for H.265. Only 4:2:0 is supported, and in hardware only with 8 bits.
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

// The numbers are the Media SDK's implementation codes.
enum class SmIntelSelector : std::uint32_t {
    Automatic = 0,
    Software = 1,
    DefaultAdapter = 2,
    Any = 3,
    AnyHardware = 4,
    SecondAdapter = 5,
    ThirdAdapter = 6,
    FourthAdapter = 7
};

class CmQuickSyncVideoDecoder final : public ImVideoDecoder {
public:
    CmQuickSyncVideoDecoder(SmIntelSelector selector, NmHardwareInformation::SmDecodingCodec codec);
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
    std::unique_ptr<CmMediaSDKVideoDecoder> MakeImplementation() const;

    const SmIntelSelector mSelector;
    const NmHardwareInformation::SmDecodingCodec mCodec;
    SmVideoDecoderConfiguration mConfiguration;  // lowDelay is cleared, so that changing it opens no new session.
    bool mLowDelay = false;                      // As the caller set it.
    bool mConfigurationChanged = false;
    std::unique_ptr<CmMediaSDKVideoDecoder> mImplementation;
};

}  // namespace NmMediaProcessing
