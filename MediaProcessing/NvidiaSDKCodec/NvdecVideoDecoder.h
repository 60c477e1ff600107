// The decoder for NVIDIA cards. No NVIDIA driver is bound, so it behaves as on a machine without a card: every call
// fails and tells the caller to go on to the next implementation.
#pragma once

#include "MediaProcessing/HardwareInformation/DecodingCodec.h"
#include "MediaProcessing/VideoCodecCommon/VideoDecoder.h"

namespace NmMediaProcessing {

class CmNvdecVideoDecoder final : public ImVideoDecoder {
public:
    explicit CmNvdecVideoDecoder(NmHardwareInformation::SmDecodingCodec) {}

    using ImVideoDecoder::Decode;
    [[nodiscard]] bool Decode(const std::uint8_t*, std::uint64_t, SmFrameInfo, std::shared_ptr<CmDxSurface>&,
                              SmVideoDecodingResult& status) override {
        status = {.fallbackPolicy = SmFallbackPolicy::Fallthrough};
        return false;
    }
    void Reset() override {}
    const SmVideoDecoderConfiguration& GetConfiguration() const override { return mConfiguration; }
    void SetConfiguration(const SmVideoDecoderConfiguration& configuration) override { mConfiguration = configuration; }
    bool IsNvdecDecoder() const override { return true; }

private:
    SmVideoDecoderConfiguration mConfiguration;
};

}  // namespace NmMediaProcessing
