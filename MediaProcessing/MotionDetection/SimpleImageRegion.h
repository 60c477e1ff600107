// A rectangle of the upright picture, given in exact fractions so that it fits every resolution and orientation.
//
// Its top is never below its bottom, and its left is never to the right of its right. It may be empty.
//
// These are value types. Failures: NmError::CmIntegrityError. A refused call changes nothing.
#pragma once

#include <cstdint>

#include "MediaProcessing/Image/Image.h"
#include "Primitives/Pixels/Areas.h"

namespace NmMediaProcessing {

struct SmPixelRectangle {
    NmPixels::SmRange columns, rows;

    std::uint64_t GetPixelCount() const { return std::uint64_t{columns.GetLength()} * rows.GetLength(); }
};

class CmSimpleImageRegion {
public:
    // The fraction value / range, from 0 to 1.
    class CmPosition {
    public:
        // The range is from 1 to 2^32-1.
        CmPosition(std::uint64_t value, std::uint64_t range);

        // Returns the nearest pixel edge in a length of 1 to 2^32-1 pixels. Halves are rounded up.
        std::uint64_t ToInteger(std::uint64_t size) const;
        double ToDouble() const { return static_cast<double>(mValue) / static_cast<double>(mRange); }
        CmPosition GetComplement() const { return {mRange - mValue, mRange}; }
        bool operator<=(const CmPosition& other) const { return mValue * other.mRange <= other.mValue * mRange; }

    private:
        std::uint64_t mValue, mRange;
    };

    // Each setter checks the position against the opposite side. A new region is the whole picture.
    void SetTop(const CmPosition& position);
    void SetBottom(const CmPosition& position);
    void SetLeft(const CmPosition& position);
    void SetRight(const CmPosition& position);
    const CmPosition& GetTop() const { return mTop; }
    const CmPosition& GetBottom() const { return mBottom; }
    const CmPosition& GetLeft() const { return mLeft; }
    const CmPosition& GetRight() const { return mRight; }

    // Returns the fraction of the picture that the region covers.
    double GetArea() const;
    // Returns the stored pixels that the region covers, which depend on the image's orientation.
    SmPixelRectangle GetPixelRectangle(const CmImage& image) const;

private:
    CmPosition mTop{0, 1}, mBottom{1, 1}, mLeft{0, 1}, mRight{1, 1};
};

}  // namespace NmMediaProcessing
