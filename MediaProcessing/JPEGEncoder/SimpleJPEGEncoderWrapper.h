// Turns an image into a JPEG video stream packet.
//
// Unless normalization is skipped, the picture is first made progressive and upright, and its pixels are made square
// unless their aspect ratio is to be kept. If it is skipped, the packet's header tells the orientation and interlacing.
//
// Not thread-safe. Failures: as CmSimpleJPEGEncoder, and CmMediaProcessingError if the packet cannot be filled.
#pragma once

#include <cstdint>
#include <memory>

#include "MediaProcessing/GenericByteData/GenericByteData.h"
#include "MediaProcessing/JPEGEncoder/SimpleJPEGEncoder.h"
#include "Primitives/CountedPtr/CountedPtr.h"

namespace NmMediaProcessing {

class CmSimpleJPEGEncoderWrapper {
public:
    using PacketPtr = NmCountedPtr::CmCountedPtrTSFast<CmGenericByteData>;

    virtual ~CmSimpleJPEGEncoderWrapper() = default;

    // Normalises the image in place. The results are those of ImSimpleJPEGEncoder::Encode.
    [[nodiscard]] bool DoEncodeImage(std::uint64_t quality, bool skipNormalization, bool keepPixelAspectRatio,
                                     CmImage& image, std::uint8_t*& data, std::uint64_t& size);
    // The output is empty if the image could not be encoded.
    void DoEncode(const CmImage& image, std::uint64_t quality, bool skipNormalization, bool keepPixelAspectRatio,
                  PacketPtr& output);
    void DoEncode(const CmImage& image, PacketPtr& output, std::uint64_t quality, bool skipNormalization,
                  bool keepPixelAspectRatio) {
        DoEncode(image, quality, skipNormalization, keepPixelAspectRatio, output);
    }

private:
    const std::unique_ptr<ImSimpleJPEGEncoder> mEncoder = std::make_unique<CmSimpleJPEGEncoder>();
};

}  // namespace NmMediaProcessing
