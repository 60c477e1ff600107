#include "MediaProcessing/Masking/PrivacyMaskLayout.h"

#include <algorithm>
#include <optional>
#include <set>
#include <stdexcept>

namespace NmMediaProcessing {
namespace {

using Cells = std::vector<std::vector<std::uint8_t>>;

// Looks for a rectangle of exactly `area` cells whose bottom row is `row`. If there is none, raises `smallerArea` to
// the size of the largest rectangle found there.
//
// heights[column] is the number of cells, from this row upwards, that have the value in question. The rectangles are
// found as in a histogram: a bar is put on the stack where the height rises, and closed where it falls below the bar.
std::optional<SmMaskRectangle> FindInRow(const std::vector<std::uint64_t>& heights, std::uint64_t row,
                                         std::uint64_t area, std::uint64_t& smallerArea) {
    struct SmOpenBar {
        std::uint64_t start, heightBelow;
    };
    std::vector<SmOpenBar> open;
    std::uint64_t height = 0;
    for (std::uint64_t column = 0; column < heights.size(); ++column) {
        const std::uint64_t next = heights[column];
        if (next > height) {
            open.push_back({column, height});
        } else if (next < height) {
            SmOpenBar bar;
            do {
                bar = open.back();
                open.pop_back();
                const std::uint64_t found = (column - bar.start) * height;
                if (found == area) return SmMaskRectangle{bar.start, row, column - 1, row - height + 1};
                smallerArea = std::max(smallerArea, found);
                height = bar.heightBelow;
            } while (next < height);
            if (next != height) open.push_back(bar);
        }
        height = next;
    }
    return std::nullopt;
}

// Covers all cells of this value with rectangles and sets them to 0. Each time the largest possible rectangle is taken,
// and of several equal ones the topmost.
std::vector<SmMaskRectangle> TakeRectangles(Cells& cells, std::uint8_t value) {
    std::vector<SmMaskRectangle> rectangles;
    // Each round takes the rectangles of this size. The first round only finds out the largest size.
    std::uint64_t area = 0;
    do {
        std::uint64_t smallerArea = 0;
        std::vector<std::uint64_t> heights(cells.front().size() + 1);  // The last one stays 0, which closes all bars.
        for (std::uint64_t row = 0; row < cells.size(); ++row) {
            for (std::size_t column = 0; column < cells[row].size(); ++column)
                heights[column] = cells[row][column] == value ? heights[column] + 1 : 0;
            while (const auto found = FindInRow(heights, row, area, smallerArea)) {
                rectangles.push_back(*found);
                for (std::uint64_t taken = found->top; taken <= row; ++taken)
                    std::fill_n(cells[taken].begin() + static_cast<std::ptrdiff_t>(found->left),
                                found->right - found->left + 1, std::uint8_t{0});
                std::fill_n(heights.begin() + static_cast<std::ptrdiff_t>(found->left), found->right - found->left + 1,
                            std::uint64_t{0});
            }
        }
        area = smallerArea;
    } while (area != 0);
    return rectangles;
}

}  // namespace

// A picture is made upright by turning and then flipping it, so the way back flips first.
SmMaskRectangle ToStored(SmMaskRectangle area, std::uint64_t columns, std::uint64_t rows,
                         const SmImageOrientation& orientation) {
    const std::uint64_t lastColumn = columns - 1, lastRow = rows - 1;
    if (orientation.verticalFlip) area = {area.left, lastRow - area.top, area.right, lastRow - area.bottom};
    if (orientation.horizontalMirror) area = {lastColumn - area.right, area.bottom, lastColumn - area.left, area.top};
    switch (orientation.quarterTurns) {
        case 1:
            return {lastRow - area.bottom, area.right, lastRow - area.top, area.left};
        case 2:
            return {lastColumn - area.right, lastRow - area.top, lastColumn - area.left, lastRow - area.bottom};
        case 3:
            return {area.top, lastColumn - area.left, area.bottom, lastColumn - area.right};
        default:
            return area;
    }
}

CmPrivacyMaskLayout::CmPrivacyMaskLayout(const CmPrivacyMaskGridDefinition& grid) : mGrid(grid) {
    const auto [columns, rows] = grid.GetSize();
    Cells cells(rows, std::vector<std::uint8_t>(columns));
    std::set<std::uint8_t> selectors;
    for (std::uint64_t row = 0; row < rows; ++row)
        for (std::uint64_t column = 0; column < columns; ++column)
            selectors.insert(cells[row][column] = grid.GetCell(row, column));
    selectors.erase(0);
    for (const std::uint8_t selector : selectors) {
        if (!grid.HasMethod(selector))
            throw std::logic_error("Grid definition is supposed to contain a method for each selector in the grid");
        mAreas[selector] = TakeRectangles(cells, selector);
    }
}

std::vector<SmMaskRectangle> CmPrivacyMaskLayout::GetAreas(std::uint8_t selector) const {
    const auto found = mAreas.find(selector);
    return found != mAreas.end() ? found->second : std::vector<SmMaskRectangle>();
}

std::vector<CmPrivacyMaskLayout::MethodPointer> CmPrivacyMaskLayout::GetMethods(std::uint32_t type,
                                                                                bool skipRemovable) const {
    std::vector<MethodPointer> methods;
    for (const auto& [selector, areas] : mAreas) {
        const MethodPointer method = mGrid.GetMethod(selector);
        if (method->GetType() == type && !(skipRemovable && method->IsRemovable())) methods.push_back(method);
    }
    return methods;
}

}  // namespace NmMediaProcessing
