// A privacy mask ready to draw: for each method that is in use, few rectangles that cover exactly its cells.
//
// Threads: built once, then read by any number. Failures: std::logic_error for a grid with a cell without a method.
#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <utility>
#include <vector>

#include "MediaProcessing/Masking/PrivacyMaskGridDefinition.h"

namespace NmMediaProcessing {

// Whole cells, all bounds inclusive. Rows count downwards, so the bottom row is the greater one.
struct SmMaskRectangle {
    std::uint64_t left, bottom, right, top;
    bool operator==(const SmMaskRectangle&) const = default;
};

class CmPrivacyMaskLayout {
public:
    using MethodPointer = std::shared_ptr<const CmPrivacyMaskGridDefinition::Method>;

    explicit CmPrivacyMaskLayout(const CmPrivacyMaskGridDefinition& grid);

    // Largest first; empty when no cell uses the selector.
    std::vector<SmMaskRectangle> GetAreas(std::uint8_t selector) const;
    // The methods of one type that at least one cell uses.
    std::vector<MethodPointer> GetMethods(std::uint32_t type, bool skipRemovable) const;
    // Columns first, then rows.
    std::pair<std::uint64_t, std::uint64_t> GetSize() const { return mGrid.GetSize(); }

private:
    CmPrivacyMaskGridDefinition mGrid;
    std::map<MethodPointer, std::vector<SmMaskRectangle>> mAreas;
};

}  // namespace NmMediaProcessing
