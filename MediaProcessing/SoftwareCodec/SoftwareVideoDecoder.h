// The base of the software decoders. A derived class decodes into an image; this class keeps the configuration and puts
// the image on a surface if one is asked for.
#pragma once

#include "MediaProcessing/VideoCodecCommon/VideoDecoder.h"
#include "MediaProcessing/VideoDecoderBase/ImageSurfaceOutput.h"

namespace NmMediaProcessing {

class CmSoftwareVideoDecoder : public ImVideoDecoder {
public:
    [[nodiscard]] bool Decode(const std::uint8_t* data, std::uint64_t size, SmFrameInfo input,
                              std::shared_ptr<CmDxSurface>& output, SmVideoDecodingResult& status) final;
    // The image's memory is reused if it fits and no other image shares it. Throws NmError::CmIntegrityError for data
    // whose size is 0 or above 2 GiB.
    [[nodiscard]] bool Decode(const std::uint8_t* data, std::uint64_t size, SmFrameInfo input, CmImage& output,
                              SmVideoDecodingResult& status) final;

    const SmVideoDecoderConfiguration& GetConfiguration() const final { return mConfiguration; }
    void SetConfiguration(const SmVideoDecoderConfiguration& configuration) override { mConfiguration = configuration; }

protected:
    // The size has been checked and the status has its initial values.
    virtual bool DecodeImage(const std::uint8_t* data, std::uint64_t size, const SmFrameInfo& input, CmImage& image,
                             SmVideoDecodingResult& status) = 0;

private:
    SmVideoDecoderConfiguration mConfiguration;
    CmImageSurfaceOutput mSurfaces;
};

}  // namespace NmMediaProcessing
