// Decodes H.264, H.265 and JPEG on an NVIDIA card, into surfaces.
//
// The card is chosen at the first chunk, and again after a change of the configuration other than the target size. A
// new picture size or range of values, or a failure of the card, makes Decode fail with the policy RetrySameDecoder. On
// a machine without a suitable card the policy is Fallthrough.
//
// Not thread-safe. Failures: as ImVideoDecoder; Decode and Reset also throw NmError::CmError if a driver call fails
// outside the decoding itself.
#pragma once

#include <cstdint>
#include <memory>
#include <string>

#include "MediaProcessing/HardwareInformation/DecodingCodec.h"
#include "MediaProcessing/VideoCodecCommon/VideoDecoder.h"

namespace NmMediaProcessing {

class CmNvidiaSDKVideoDecoder;

class CmNvdecVideoDecoder final : public ImVideoDecoder {
public:
    explicit CmNvdecVideoDecoder(NmHardwareInformation::SmDecodingCodec codec);
    ~CmNvdecVideoDecoder() override;

    using ImVideoDecoder::Decode;
    [[nodiscard]] bool Decode(const std::uint8_t* data, std::uint64_t size, SmFrameInfo input,
                              std::shared_ptr<CmDxSurface>& output, SmVideoDecodingResult& status) override;
    void Reset() override;
    const SmVideoDecoderConfiguration& GetConfiguration() const override { return mConfiguration; }
    void SetConfiguration(const SmVideoDecoderConfiguration& configuration) override;
    bool IsNvdecDecoder() const override { return true; }
    // The card's name and its ID. Both are left alone before the first chunk.
    void GetImplementationDetails(std::string& first, std::string& second) const override;
    void SetSeekTarget(const NmTimeStamp::CmTimeStamp& time) override;

private:
    void CreateImplementation(SmFallbackPolicy& fallbackPolicy, const std::uint8_t* data, std::uint64_t size);

    const NmHardwareInformation::SmDecodingCodec mCodec;
    SmVideoDecoderConfiguration mConfiguration;
    bool mConfigurationChanged = false;
    std::unique_ptr<CmNvidiaSDKVideoDecoder> mImplementation;
};

}  // namespace NmMediaProcessing
