// Compresses an image of any colour format into baseline JPEG in memory: gray stays gray, all else becomes 4:2:0.
//
// Not thread-safe. A quality above 100 throws NmError::CmIntegrityError; a failure to set up the compressor throws
// CmMediaProcessingError.
#pragma once

#include <cstdint>

#include "MediaProcessing/Image/Image.h"
#include "Platform/Video/JpegEncoder.h"

namespace NmMediaProcessing {

class ImSimpleJPEGEncoder {
public:
    static constexpr std::uint64_t MaximumQuality = 100;

    virtual ~ImSimpleJPEGEncoder() = default;
    // On success `data` points into the encoder and is valid until the next Encode or Reset. Returns false for an empty
    // image and for output of more than 16 MiB. With usePixelAspectRatio, the JFIF header holds the image's ratio.
    [[nodiscard]] virtual bool Encode(const CmImage& image, std::uint64_t quality, std::uint8_t*& data,
                                      std::uint64_t& size, bool usePixelAspectRatio) = 0;
    virtual void Reset() = 0;
};

class CmSimpleJPEGEncoder : public ImSimpleJPEGEncoder {
public:
    [[nodiscard]] bool Encode(const CmImage& image, std::uint64_t quality, std::uint8_t*& data, std::uint64_t& size,
                              bool usePixelAspectRatio) override;
    // Nothing is kept between calls of Encode, so there is nothing to reset.
    void Reset() override {}

    // Throws NmError::CmIntegrityError for a quality above MaximumQuality.
    static void CheckQuality(std::uint64_t quality);

private:
    NmPlatform::CmJpegEncoder mCompressor;
};

}  // namespace NmMediaProcessing
