// Decodes JPEG pictures into planes that the caller owns, at full size or scaled in the DCT domain.
//
// Not thread-safe. Pictures that cannot be decoded give Failed or nothing; only std::bad_alloc is thrown.
#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <span>

#include "Platform/Video/PictureCutter.h"
#include "Primitives/Pixels/Pixels.h"

namespace NmPlatform {

struct SmJpegHeader {
    std::uint32_t width = 0, height = 0;
    SmChroma chroma = SmChroma::Gray;
    bool rgb = false;               // The components are red, green and blue. Only the luminance can be decoded.
    double pixelAspectRatio = 1.0;  // The X density of the JFIF header divided by its Y density.
};

enum class SmJpegScale : std::uint32_t { Full = 1, Half = 2, Quarter = 4, Eighth = 8 };

enum class SmJpegDecoded {
    Whole,
    Damaged,  // Picture data is missing or invalid. The planes show what could be decoded, and the rest is gray.
    Failed
};

class CmJpegDecoder {
public:
    // Returns nothing for a damaged header, for CMYK, for a sampling other than those of SmChroma, for a size beyond
    // IsSupportedPictureSize and for more scans of a large picture than any camera makes.
    std::optional<SmJpegHeader> ReadHeader(std::span<const std::uint8_t> bytes);

    // The size that the luma plane must have: the scaled size rounded up, and then to even where chroma is subsampled.
    // The picture lies at its top left.
    static NmPixels::SmSize GetPlaneSize(const SmJpegHeader& header, SmJpegScale scale);

    // Without chroma planes only the luminance is decoded.
    [[nodiscard]] SmJpegDecoded Decode(std::span<const std::uint8_t> bytes, const SmJpegHeader& header,
                                       SmJpegScale scale, const NmPixels::SmTargetPlanes& planes);

private:
    struct SmDestroy {
        void operator()(void* handle) const;
    };

    void* GetHandle();

    std::unique_ptr<void, SmDestroy> mHandle;
};

}  // namespace NmPlatform
