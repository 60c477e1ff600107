/*
 * Checks how a mask grid counts, compares, joins and refuses, and how a layout splits its cells
 * into rectangles. Grids are mostly written as strings of digits, which MakeGrid turns into cells
 * with two ready methods, so the expected results can be read off the digits. A layout is built
 * from a finished grid and then asked for its areas and methods. The tests share no state and can
 * run in any order.
 */
#include <gmock/gmock.h>

#include <random>
#include <stdexcept>

#include "MediaProcessing/Masking/PrivacyMaskLayout.h"

using namespace NmMediaProcessing;
using testing::ElementsAre;
using testing::IsEmpty;

// A grid out of rows of digits: each digit is the selector of its cell. Method 1 is solid, 2 blurs and is removable.
static CmPrivacyMaskGridDefinition MakeGrid(const std::vector<std::string>& rows) {
    // The first row sets the number of columns, so there must be at least one row and no later row
    // may be longer.
    CmPrivacyMaskGridDefinition grid(rows.size(), rows.front().size());
    // The methods come before the cells, because SetCell refuses a selector that has no method.
    grid.AddSolidMethod(1, false, 10, 20, 30);
    grid.AddBlurryMethod(2, true, 250);
    for (std::size_t row = 0; row < rows.size(); ++row)
        for (std::size_t column = 0; column < rows[row].size(); ++column)
            grid.SetCell(row, column, static_cast<std::uint8_t>(rows[row][column] - '0'));
    return grid;
}

TEST(PrivacyMaskGrid, CountsMaskedCells) {
    CmPrivacyMaskGridDefinition grid = MakeGrid({"0000", "0000"});
    EXPECT_TRUE(grid.IsEmpty(false) && grid.IsEmpty(true));
    grid.SetCell(1, 3, 1);
    EXPECT_FALSE(grid.IsEmpty(true));
    // Overwriting a solid cell with a removable one must lower the count of fixed cells to 0 but
    // keep the count of masked cells at 1.
    grid.SetCell(1, 3, 2);
    EXPECT_FALSE(grid.IsEmpty(false));
    EXPECT_TRUE(grid.IsEmpty(true));
    const CmPrivacyMaskGridDefinition copy = grid;
    grid.SetCell(1, 3, 0);
    EXPECT_TRUE(grid.IsEmpty(false));
    EXPECT_TRUE(copy.IsCellMasked(1, 3));
    EXPECT_EQ(dynamic_cast<const CmPrivacyMaskGridDefinition::Blurry&>(*copy.GetMethod(2)).GetLevel(), 100u);
}

TEST(PrivacyMaskGrid, CoversAnotherGridOfAnySize) {
    const auto covers = [](const char* a, const char* b) { return MakeGrid({a}).Covers(MakeGrid({b})); };
    EXPECT_TRUE(covers("010", "010"));
    EXPECT_TRUE(covers("11", "010"));
    // The first mask hides 0 to 1/2 of the width and the second 1/3 to 2/3, so 1/2 to 2/3 stays
    // uncovered.
    EXPECT_FALSE(covers("10", "010"));
    EXPECT_TRUE(covers("0110", "010"));
    EXPECT_FALSE(covers("010", "0110"));
    EXPECT_TRUE(CmPrivacyMaskGridDefinition().Covers(MakeGrid({"00"})));
    EXPECT_FALSE(CmPrivacyMaskGridDefinition().Covers(MakeGrid({"01"})));
}

TEST(PrivacyMaskGrid, JoinsMasksOfDifferentSizes) {
    const auto join = [](const CmPrivacyMaskGridDefinition& a, const CmPrivacyMaskGridDefinition& b) {
        return *JoinMasks(std::make_shared<CmPrivacyMaskGridDefinition>(a),
                          std::make_shared<CmPrivacyMaskGridDefinition>(b));
    };
    const CmPrivacyMaskGridDefinition both = MakeGrid({"1100", "1100", "0000", "0001"});
    // The borders at 1/2 and 3/4 are 32/64 and 48/64, so rounding outwards moves nothing and the
    // result must match exactly.
    const CmPrivacyMaskGridDefinition joined = join(MakeGrid({"10", "00"}), MakeGrid({"0000", "0000", "0000", "0001"}));
    EXPECT_TRUE(joined.Covers(both) && both.Covers(joined));

    // Their common grid would have 490,000 cells.
    const CmPrivacyMaskGridDefinition a = MakeGrid({700, "1" + std::string(6, '0')}),
                                      b = MakeGrid({std::string(99, '0') + "1"});
    const CmPrivacyMaskGridDefinition rounded = join(a, b);
    EXPECT_TRUE(rounded.Covers(a) && rounded.Covers(b));
    // The border at 1/7 moves out to 10/64 = 0.156, and the one at 0.99 to 63/64 = 0.984. What
    // lies between must stay free.
    EXPECT_FALSE(rounded.HidesAnyOf({0.16, 0, 0.98, 1}));
}

TEST(PrivacyMaskGrid, RefusesWhatDoesNotFit) {
    CmPrivacyMaskGridDefinition grid = MakeGrid({"01"});
    const auto textOf = [](auto&& work) -> std::string {
        try {
            work();
        } catch (const std::invalid_argument& error) {
            return error.what();
        }
        return "";
    };
    EXPECT_EQ(textOf([&] { grid.SetCell(0, 1, 9); }), "Method doesn't exist with the given selector.");
    // Both indexes are too large here, so this also fixes that the row is checked first.
    EXPECT_EQ(textOf([&] { grid.SetCell(1, 5, 1); }), "Row index is out of range");
    EXPECT_EQ(textOf([&] { (void)grid.GetCell(0, 2); }), "Column index is out of range");
    EXPECT_EQ(textOf([&] { (void)grid.GetMethod(9); }), "Method doesn't exist with given selector");
    EXPECT_EQ(textOf([&] { grid.AddBlurryMethod(0, false, 1); }), "Method selector can not be 0");
    EXPECT_EQ(textOf([&] { grid.AddSolidMethod(1, false, 0, 0, 0); }),
              "A method with the same selector already exists");
    // The refused selector 9 must have left the old value in the cell.
    EXPECT_EQ(grid.GetCell(0, 1), 1);
}

TEST(PrivacyMaskLayout, CoversEachMethodWithItsLargestRectanglesFirst) {
    const CmPrivacyMaskLayout layout(MakeGrid({"11110", "11112", "11110", "11112", "00001"}));
    // The bounds are left, bottom, right, top. The block of 16 cells comes before the single cell
    // in the corner.
    EXPECT_THAT(layout.GetAreas(1), ElementsAre(SmMaskRectangle{0, 3, 3, 0}, SmMaskRectangle{4, 4, 4, 4}));
    EXPECT_THAT(layout.GetAreas(2), ElementsAre(SmMaskRectangle{4, 1, 4, 1}, SmMaskRectangle{4, 3, 4, 3}));
    EXPECT_THAT(layout.GetAreas(3), IsEmpty());
    // The argument is a type, not a selector: type 1 is the blurring method, whose selector is 2.
    EXPECT_EQ(layout.GetMethods(1, false).size(), 1u);
    EXPECT_THAT(layout.GetMethods(1, true), IsEmpty());
    EXPECT_THAT(CmPrivacyMaskLayout(CmPrivacyMaskGridDefinition()).GetMethods(0, false), IsEmpty());
}

TEST(PrivacyMaskLayout, CoversEveryCellOnce) {
    std::mt19937 random(7);
    for (int round = 0; round < 50; ++round) {
        std::vector<std::string> rows(1 + random() % 20, std::string(1 + random() % 20, '0'));
        for (std::string& row : rows)
            for (char& cell : row) cell = static_cast<char>('0' + random() % 3);
        const CmPrivacyMaskLayout layout(MakeGrid(rows));
        for (const char selector : {'1', '2'})
            for (const SmMaskRectangle& area : layout.GetAreas(static_cast<std::uint8_t>(selector - '0')))
                for (std::uint64_t row = area.top; row <= area.bottom; ++row)
                    for (std::uint64_t column = area.left; column <= area.right; ++column) {
                        // Visited cells are set to 0, so this fails for a cell of another method
                        // and also for one that two rectangles cover.
                        ASSERT_EQ(rows[row][column], selector);
                        rows[row][column] = '0';
                    }
        // A digit other than 0 that is left over is a masked cell that no rectangle covered.
        for (const std::string& row : rows) EXPECT_EQ(row.find_first_not_of('0'), std::string::npos);
    }
}

TEST(PrivacyMaskLayout, ScatteredCellsDoNotTakeForever) {
    std::vector<std::string> rows;  // Masks of servers come in sizes like this, too.
    for (int row = 0; row < 700; ++row) {
        rows.emplace_back();
        for (int column = 0; column < 700; ++column) rows.back() += (row + column) % 2 == 0 ? '0' : '1';
    }
    // No two masked cells share a side, so each of the 490,000 / 2 is its own rectangle. One round
    // over the grid must take all those of equal size, as a round for each would mean 245,000
    // passes.
    EXPECT_EQ(CmPrivacyMaskLayout(MakeGrid(rows)).GetAreas(1).size(), 245000u);
}
