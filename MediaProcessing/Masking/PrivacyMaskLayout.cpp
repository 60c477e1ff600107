#include "MediaProcessing/Masking/PrivacyMaskLayout.h"

#include <set>
#include <stdexcept>

namespace NmMediaProcessing {
namespace {

using Cells = std::vector<std::vector<std::uint8_t>>;

struct SmFound {
    std::uint64_t area = 0;
    SmMaskRectangle rectangle{};
};

// The largest rectangle of cells that hold the value; of equal ones the first, rows from top to bottom. Each row is
// taken as a bar chart of how far the value reaches up, and a stack of open bars finds the largest rectangle in it.
SmFound FindLargest(const Cells& cells, std::uint8_t value) {
    struct SmOpenBar {
        std::uint64_t start, heightBelow;
    };
    const std::size_t columns = cells.front().size();
    std::vector<std::uint64_t> heights(columns + 1);  // the last stays 0 and closes every row
    std::vector<SmOpenBar> open;
    SmFound best;
    for (std::size_t row = 0; row < cells.size(); ++row) {
        for (std::size_t column = 0; column < columns; ++column)
            heights[column] = cells[row][column] == value ? heights[column] + 1 : 0;
        std::uint64_t height = 0;
        for (std::size_t column = 0; column <= columns; ++column) {
            const std::uint64_t next = heights[column];
            if (next > height) {
                open.push_back({column, height});
            } else if (next < height) {
                SmOpenBar bar;
                do {
                    bar = open.back();
                    open.pop_back();
                    const std::uint64_t area = (column - bar.start) * height;
                    if (area > best.area) best = {area, {bar.start, row, column - 1, row - height + 1}};
                    height = bar.heightBelow;
                } while (next < height);
                if (next != height) open.push_back(bar);
            }
            height = next;
        }
    }
    return best;
}

}  // namespace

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
        std::vector<SmMaskRectangle>& areas = mAreas[grid.GetMethod(selector)];
        for (SmFound found; (found = FindLargest(cells, selector)).area != 0;) {
            areas.push_back(found.rectangle);
            for (std::uint64_t row = found.rectangle.top; row <= found.rectangle.bottom; ++row)
                for (std::uint64_t column = found.rectangle.left; column <= found.rectangle.right; ++column)
                    cells[row][column] = 0;
        }
    }
}

std::vector<SmMaskRectangle> CmPrivacyMaskLayout::GetAreas(std::uint8_t selector) const {
    for (const auto& [method, areas] : mAreas)
        if (method->GetSelector() == selector) return areas;
    return {};
}

std::vector<CmPrivacyMaskLayout::MethodPointer> CmPrivacyMaskLayout::GetMethods(std::uint32_t type,
                                                                                bool skipRemovable) const {
    std::vector<MethodPointer> methods;
    for (const auto& [method, areas] : mAreas)
        if (method->GetType() == type && !(skipRemovable && method->IsRemovable())) methods.push_back(method);
    return methods;
}

}  // namespace NmMediaProcessing
