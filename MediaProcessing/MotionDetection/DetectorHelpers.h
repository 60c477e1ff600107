// What all motion detectors share: the check of the two images, their view for the pixel kernels, and the geometry of a
// grid. Thread-safe.
#pragma once

#include <cstdint>

#include "MediaProcessing/Image/Image.h"
#include "Primitives/Pixels/Areas.h"
#include "Primitives/Pixels/Differences.h"

namespace NmMediaProcessing {

struct CmDetectorHelpers {
    // Throws CmIntegrityError, with InvalidInput if the images do not match and InvalidState if they have no luminance.
    static void ValidateImageCompatibility(const CmImage& a, const CmImage& b);

    // Validates the images and returns a view of their first planes.
    static NmPixels::SmPicturePair GetPicturePair(const CmImage& before, const CmImage& after);
    // Neither range may be empty.
    static NmPixels::SmPicturePair Crop(NmPixels::SmPicturePair pair, NmPixels::SmRange columns,
                                        NmPixels::SmRange rows);

    // Returns the number of levels from black to white.
    static std::uint32_t GetLuminanceRange(const CmImage& image) {
        return image.GetAttributes().subColorFormat == SmSubColorFormat::BT601 ? 219 : 255;
    }

    // Returns the pixel at which a cell of a grid begins. Cells differ in size by one row or column at most.
    static constexpr std::uint32_t CellStart(std::uint64_t cell, std::uint64_t pixels, std::uint64_t cells) {
        return static_cast<std::uint32_t>((cell * pixels + cells / 2) / cells);
    }
    // The range can be empty if there are more cells than pixels.
    static constexpr NmPixels::SmRange GetCellRange(std::uint64_t cell, std::uint64_t pixels, std::uint64_t cells) {
        return {CellStart(cell, pixels, cells), CellStart(cell + 1, pixels, cells)};
    }
    // Returns the bytes of a counter that can hold every pixel of the largest cell: 1, 2 or 4.
    static std::uint32_t ChooseEncoding(const CmImage& image, std::uint64_t gridWidth, std::uint64_t gridHeight);
};

// Validates two images and turns them upright, which copies nothing if they already are.
class CmUprightPair {
public:
    CmUprightPair(const CmImage& before, const CmImage& after);
    // The view is valid for as long as this object.
    NmPixels::SmPicturePair Get() const { return CmDetectorHelpers::GetPicturePair(mBefore, mAfter); }

private:
    CmImage mBefore, mAfter;
};

}  // namespace NmMediaProcessing
