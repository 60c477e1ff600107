/*
 * Keeps a grid of cells laid over a picture, where each cell holds 0 for unmasked or the selector
 * of a masking method. Methods must be added before cells can refer to them, and SetCell keeps the
 * counts of masked and fixed cells in step with the grid. Grids of different sizes are compared by
 * the area their cells cover, as fractions of the picture. The free functions build on this to
 * compare masks and to join two into one.
 */
#include "MediaProcessing/Masking/PrivacyMaskGridDefinition.h"

#include <algorithm>
#include <bitset>
#include <cmath>
#include <stdexcept>
#include <tuple>

namespace NmMediaProcessing {
namespace {

// Compares what the methods do, not their selectors. The types must be found equal before the
// casts, since both objects are cast to the same class.
bool IsSameMethod(const CmPrivacyMaskGridDefinition::Method& a, const CmPrivacyMaskGridDefinition::Method& b) {
    using CmSolid = CmPrivacyMaskGridDefinition::Solid;
    using CmBlurry = CmPrivacyMaskGridDefinition::Blurry;
    if (a.GetType() != b.GetType() || a.IsRemovable() != b.IsRemovable()) return false;
    if (a.GetType() == CmBlurry::Type)
        return static_cast<const CmBlurry&>(a).GetLevel() == static_cast<const CmBlurry&>(b).GetLevel();
    const auto color = [](const CmSolid& solid) {
        return std::tuple(solid.GetRed(), solid.GetGreen(), solid.GetBlue());
    };
    return color(static_cast<const CmSolid&>(a)) == color(static_cast<const CmSolid&>(b));
}

}  // namespace

// Unmasks all cells and keeps the methods, so a grid can be laid out anew with the methods it has.
void CmPrivacyMaskGridDefinition::Reset(std::uint64_t rows, std::uint64_t columns) {
    Resize(rows, columns);
    mMaskedCells = mFixedCells = 0;
}

// Drops the old cells instead of keeping those that fit, and leaves the counts to the caller. The
// columns are stored separately because a grid without rows could not tell its width.
void CmPrivacyMaskGridDefinition::Resize(std::uint64_t rows, std::uint64_t columns) {
    mCells = std::vector<std::vector<std::uint8_t>>(rows, std::vector<std::uint8_t>(columns));
    mColumns = columns;
}

void CmPrivacyMaskGridDefinition::CheckSelector(std::uint8_t selector) const {
    // A cell with 0 is unmasked, so no method may have that selector.
    if (selector == 0) throw std::invalid_argument("Method selector can not be 0");
    if (HasMethod(selector)) throw std::invalid_argument("A method with the same selector already exists");
}

void CmPrivacyMaskGridDefinition::AddBlurryMethod(std::uint8_t selector, bool removable, std::uint32_t level) {
    CheckSelector(selector);
    mMethods.emplace(selector, std::make_shared<Blurry>(selector, removable, level));
}

void CmPrivacyMaskGridDefinition::AddSolidMethod(std::uint8_t selector, bool removable, std::uint8_t red,
                                                 std::uint8_t green, std::uint8_t blue) {
    CheckSelector(selector);
    mMethods.emplace(selector, std::make_shared<Solid>(selector, removable, red, green, blue));
}

std::shared_ptr<const CmPrivacyMaskGridDefinition::Method> CmPrivacyMaskGridDefinition::GetMethod(
    std::uint8_t selector) const {
    const auto found = mMethods.find(selector);
    if (found == mMethods.end()) throw std::invalid_argument("Method doesn't exist with given selector");
    return found->second;
}

void CmPrivacyMaskGridDefinition::CheckRange(std::uint64_t row, std::uint64_t column) const {
    if (row >= mCells.size()) throw std::invalid_argument("Row index is out of range");
    if (column >= mColumns) throw std::invalid_argument("Column index is out of range");
}

// Everything is checked before the first change, so a refused call leaves both cells and counts as
// they were.
void CmPrivacyMaskGridDefinition::SetCell(std::uint64_t row, std::uint64_t column, std::uint8_t selector) {
    CheckRange(row, column);
    if (selector != 0 && !HasMethod(selector))
        throw std::invalid_argument("Method doesn't exist with the given selector.");
    // A fixed cell is one whose method is not removable. Replacing a fixed method by a removable
    // one leaves the masked count alone and lowers the fixed count by 1.
    const auto count = [this](std::uint8_t value, int change) {
        if (value == 0) return;
        mMaskedCells += change;
        if (!mMethods.at(value)->IsRemovable()) mFixedCells += change;
    };
    std::uint8_t& cell = mCells[row][column];
    count(selector, 1);
    count(cell, -1);
    cell = selector;
}

// Tells whether each masked cell of the other grid lies wholly under masked cells of this one,
// whatever their methods. With 3 columns here and 2 there, column 0 of the other needs columns 0
// and 1, and column 1 needs columns 1 and 2.
bool CmPrivacyMaskGridDefinition::Covers(const CmPrivacyMaskGridDefinition& other) const {
    const auto [columns, rows] = GetSize();
    const auto [otherColumns, otherRows] = other.GetSize();
    // The cells that have a part of cell i of the other grid are those from i * n / m up to, but not including, the
    // rounded-up (i + 1) * n / m.
    const auto getEnd = [](std::uint64_t i, std::uint64_t n, std::uint64_t m) { return ((i + 1) * n + m - 1) / m; };
    for (std::uint64_t i = 0; i < otherRows; ++i) {
        for (std::uint64_t j = 0; j < otherColumns; ++j) {
            if (!other.IsCellMasked(i, j)) continue;
            // Without rows the loops below would check nothing, and the masked cell would pass as
            // covered.
            if (rows == 0) return false;
            for (std::uint64_t row = i * rows / otherRows; row < getEnd(i, rows, otherRows); ++row)
                for (std::uint64_t column = j * columns / otherColumns; column < getEnd(j, columns, otherColumns);
                     ++column)
                    if (!IsCellMasked(row, column)) return false;
        }
    }
    return true;
}

// The part is given in fractions of the picture. Its start is rounded down and its end up, so a
// cell that is only partly touched counts too. With 4 columns, a part from 0.3 to 0.5 spans 1.2 to
// 2 and takes in column 1 alone.
bool CmPrivacyMaskGridDefinition::HidesAnyOf(const SmPicturePart& part) const {
    const auto scale = [](double place, std::uint64_t cells) {
        // Clamping keeps the indices within the grid for a part that reaches beyond the picture.
        return std::clamp(place, 0.0, 1.0) * static_cast<double>(cells);
    };
    const auto [columns, rows] = GetSize();
    const auto endRow = static_cast<std::uint64_t>(std::ceil(scale(part.bottom, rows)));
    const auto endColumn = static_cast<std::uint64_t>(std::ceil(scale(part.right, columns)));
    for (auto row = static_cast<std::uint64_t>(scale(part.top, rows)); row < endRow; ++row)
        for (auto column = static_cast<std::uint64_t>(scale(part.left, columns)); column < endColumn; ++column)
            if (IsCellMasked(row, column)) return true;
    return false;
}

std::uint8_t CmPrivacyMaskGridDefinition::GetCell(std::uint64_t row, std::uint64_t column) const {
    CheckRange(row, column);
    return mCells[row][column];
}

bool IsSamePrivacyMaskGrid(const CmSharedMaskGrid& a, const CmSharedMaskGrid& b) {
    // Also true for two null masks. One null mask alone differs from any grid.
    if (a == b) return true;
    if (!a || !b || a->GetSize() != b->GetSize()) return false;
    // One bit for each possible selector, so that a method is compared once and not for each of
    // its cells. Methods that no cell uses do not matter.
    std::bitset<256> compared;
    const auto [columns, rows] = a->GetSize();
    for (std::uint64_t row = 0; row < rows; ++row) {
        for (std::uint64_t column = 0; column < columns; ++column) {
            const std::uint8_t selector = a->GetCell(row, column);
            if (selector != b->GetCell(row, column)) return false;
            if (selector == 0 || compared[selector]) continue;
            if (!IsSameMethod(*a->GetMethod(selector), *b->GetMethod(selector))) return false;
            compared[selector] = true;
        }
    }
    return true;
}

// A single fixed black cell. It covers every other grid, so joining it with another mask gives a
// mask of the whole picture.
const CmSharedMaskGrid& GetMaskOfWholePicture() {
    // Never destroyed, because hosts may delete toolkits while the process exits.
    static const auto& mask = *new const CmSharedMaskGrid([] {
        auto grid = std::make_shared<CmPrivacyMaskGridDefinition>(1, 1);
        grid->AddSolidMethod(1, /*removable=*/false, 0, 0, 0);
        grid->SetCell(0, 0, 1);
        return grid;
    }());
    return mask;
}

// Asks about each of the 64 by 64 parts and masks the hidden ones in fixed black.
CmSharedMaskGrid MakeMaskOfParts(const std::function<bool(const SmPicturePart&)>& isHidden) {
    constexpr std::uint64_t size = 64;  // The finest that cameras have. A power of 2 gives exact fractions.
    constexpr double step = 1.0 / size;
    auto mask = std::make_shared<CmPrivacyMaskGridDefinition>(size, size);
    mask->AddSolidMethod(1, /*removable=*/false, 0, 0, 0);
    for (std::uint64_t row = 0; row < size; ++row) {
        for (std::uint64_t column = 0; column < size; ++column) {
            // Exact edges matter to HidesAnyOf, which rounds outwards. Column 3 ends at 0.0625,
            // exactly 1 in a grid of 16 columns. A slightly larger value would take in the next
            // column.
            const double left = static_cast<double>(column) * step, top = static_cast<double>(row) * step;
            if (isHidden({left, top, left + step, top + step})) mask->SetCell(row, column, 1);
        }
    }
    return mask;
}

// A null mask hides nothing, so the other one is returned. A mask that covers the other is
// returned itself and keeps its methods and its grid.
CmSharedMaskGrid JoinMasks(const CmSharedMaskGrid& a, const CmSharedMaskGrid& b) {
    if (!a || (b && b->Covers(*a))) return b;
    if (!b || a->Covers(*b)) return a;
    // Neither covers the other, so a new grid is made. A part is hidden if either mask touches it,
    // so the result may hide more than the two masks but not less. Their own methods give way to
    // black.
    return MakeMaskOfParts([&](const SmPicturePart& part) { return a->HidesAnyOf(part) || b->HidesAnyOf(part); });
}

}  // namespace NmMediaProcessing
