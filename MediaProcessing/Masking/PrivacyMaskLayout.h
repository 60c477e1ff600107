// A privacy mask prepared for drawing. For each method in use, it has a small set of rectangles that cover exactly that
// method's cells.
//
// It is immutable and therefore thread-safe. Failures: std::logic_error if a cell of the grid refers to no method.
#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <utility>
#include <vector>

#include "MediaProcessing/Image/ImageOrientation.h"
#include "MediaProcessing/Masking/PrivacyMaskGridDefinition.h"

namespace NmMediaProcessing {

// The bounds are in cells and are inclusive. Rows count downwards, so the bottom row has the larger number.
struct SmMaskRectangle {
    std::uint64_t left, bottom, right, top;
    bool operator==(const SmMaskRectangle&) const = default;
};

// Returns where that area of an upright grid lies in the stored picture.
SmMaskRectangle ToStored(SmMaskRectangle area, std::uint64_t columns, std::uint64_t rows,
                         const SmImageOrientation& orientation);

class CmPrivacyMaskLayout {
public:
    using MethodPointer = std::shared_ptr<const CmPrivacyMaskGridDefinition::Method>;

    explicit CmPrivacyMaskLayout(const CmPrivacyMaskGridDefinition& grid);

    // Returns the largest rectangle first. The result is empty if no cell uses the selector.
    std::vector<SmMaskRectangle> GetAreas(std::uint8_t selector) const;
    // Returns the methods of one type that at least one cell uses, ordered by selector.
    std::vector<MethodPointer> GetMethods(std::uint32_t type, bool skipRemovable) const;
    // Returns the columns and then the rows.
    std::pair<std::uint64_t, std::uint64_t> GetSize() const { return mGrid.GetSize(); }
    // Returns false if no cell is masked.
    bool HasAreas() const { return !mAreas.empty(); }
    const CmPrivacyMaskGridDefinition& GetGrid() const { return mGrid; }

private:
    CmPrivacyMaskGridDefinition mGrid;
    std::map<std::uint8_t, std::vector<SmMaskRectangle>> mAreas;  // By selector.
};

}  // namespace NmMediaProcessing
