// The software decoder for motion JPEG. It decodes straight into the image's planes, in the picture's own layout.
//
// The scale divisors 2 and 4 are exact and any other above 1 means 8. A picture that is cut short is marked and
// delivered as far as it goes. 4:4:0, 4:1:1, RGB and CMYK pictures give false. At most once a second the decoder asks
// the load balancer whether the stream should move to a hardware decoder.
//
// Not thread-safe. Failures: as ImVideoDecoder.
#pragma once

#include <cstdint>
#include <span>

#include "MediaProcessing/SoftwareCodec/SoftwareVideoDecoder.h"
#include "MediaProcessing/VideoDecoderBase/BalancedStream.h"
#include "Platform/Video/JpegDecoder.h"
#include "Primitives/Clock/Clock.h"

namespace NmMediaProcessing {

class CmVideoDecoderJPEG final : public CmSoftwareVideoDecoder {
public:
    // No picture depends on another, so there is nothing to forget.
    void Reset() override {}

private:
    bool DecodeImage(const std::uint8_t* data, std::uint64_t size, const SmFrameInfo& input, CmImage& image,
                     SmVideoDecodingResult& status) override;
    bool DecodeUsingJPEGView(std::span<const std::uint8_t> bytes, const SmFrameInfo& input, CmImage& image);
    bool IsBalancerCheckDue();

    NmPlatform::CmJpegDecoder mKit;
    CmBalancedStream mStream{SmDecoderKind::Software, SmDecodingCodec::JPEG};
    std::int64_t mLastBalancerCheck = NmThread::CmClock::GetMonotonicTime();
};

}  // namespace NmMediaProcessing
