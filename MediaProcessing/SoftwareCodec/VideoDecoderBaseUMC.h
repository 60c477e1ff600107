// The software decoders for H.263 to H.265 and MPEG-4 Part 2: one adapter between ImVideoDecoder and the video engine.
//
// Each picture is copied, or reduced by the scale divisor, once from the engine into the image. After a failure,
// decoding continues at the next key picture. A change of the frame selection, the delay, the threads or luminanceOnly
// restarts the engine.
//
// Not thread-safe. Failures: as ImVideoDecoder, and CmUMCError if the engine cannot be started.
#pragma once

#include <memory>
#include <span>
#include <string>

#include "MediaProcessing/SoftwareCodec/SoftwareVideoDecoder.h"
#include "MediaProcessing/VideoDecoderBase/BalancedStream.h"
#include "MediaProcessing/VideoDecoderBase/ChunkProgress.h"
#include "MediaProcessing/VideoDecoderBase/PicturePlanes.h"
#include "Platform/Video/VideoEngine.h"
#include "Primitives/Error/Error.h"

namespace NmMediaProcessing {

class CmUMCError : public NmError::CmIntegrityError {
public:
    CmUMCError(const std::string& location, const std::string& reason)
        : CmGenericError(location, "Unified Media Classes (UMC) error: " + reason,
                         NmError::CmIntegrityErrorCode::OutOfRange) {}
    CmError* Clone() const override { return new CmUMCError(*this); }
};

class CmVideoDecoderBaseUMC : public CmSoftwareVideoDecoder {
public:
    void Reset() override;
    void SetConfiguration(const SmVideoDecoderConfiguration& configuration) override;
    void SetSeekTarget(const NmTimeStamp::CmTimeStamp& time) override { mSeekTarget = time; }

protected:
    explicit CmVideoDecoderBaseUMC(NmPlatform::SmCodec codec) : mCodec(codec) {}
    bool DecodeImage(const std::uint8_t* data, std::uint64_t size, const SmFrameInfo& input, CmImage& image,
                     SmVideoDecodingResult& status) override;

private:
    void OpenEngine();
    void WriteImage(const NmPlatform::SmPicture& picture, CmImage& image);

    const NmPlatform::SmCodec mCodec;
    std::unique_ptr<NmPlatform::CmVideoEngine> mEngine;
    bool mReinitialise = false;
    CmChunkProgress mProgress;
    CmPlaneScaler mScaler;
    NmTimeStamp::CmTimeStamp mSeekTarget;
};

class CmVideoDecoderH263 final : public CmVideoDecoderBaseUMC {
public:
    CmVideoDecoderH263() : CmVideoDecoderBaseUMC(NmPlatform::SmCodec::H263) {}
};

class CmVideoDecoderMPEG4 final : public CmVideoDecoderBaseUMC {
public:
    CmVideoDecoderMPEG4() : CmVideoDecoderBaseUMC(NmPlatform::SmCodec::MPEG4) {}
};

// Also asks the load balancer at every key frame whether the stream should move to a hardware decoder.
class CmVideoDecoderH264 final : public CmVideoDecoderBaseUMC {
public:
    CmVideoDecoderH264() : CmVideoDecoderBaseUMC(NmPlatform::SmCodec::H264) {}

private:
    bool DecodeImage(const std::uint8_t* data, std::uint64_t size, const SmFrameInfo& input, CmImage& image,
                     SmVideoDecodingResult& status) override;

    CmBalancedStream mStream{SmDecoderKind::Software, SmDecodingCodec::H264};
};

// For the load balancer and in reports, this is the software implementation of the Media SDK.
class CmVideoDecoderH265 final : public CmVideoDecoderBaseUMC {
public:
    CmVideoDecoderH265() : CmVideoDecoderBaseUMC(NmPlatform::SmCodec::H265) {}
    // The first text is left alone before the first chunk.
    void GetImplementationDetails(std::string& first, std::string& second) const override;

private:
    bool DecodeImage(const std::uint8_t* data, std::uint64_t size, const SmFrameInfo& input, CmImage& image,
                     SmVideoDecodingResult& status) override;
    bool IsBalanced(std::span<const std::uint8_t> chunk, bool isKeyFrame, SmVideoDecodingResult& status);

    CmBalancedStream mStream{SmDecoderKind::Intel, SmDecodingCodec::H265};
    std::string mDeviceText;  // Empty until the stream is registered.
};

}  // namespace NmMediaProcessing
