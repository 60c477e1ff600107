/*
 * Feeds small XML documents to the reader and checks the resulting grid or the exact error text.
 * Mask, Row and Blurring assemble the documents from strings, with defaults that form a valid 8x8
 * mask, so each test spells out only what it is about.
 */
#include "MediaProcessing/Masking/PrivacyMaskXml.h"

#include <gtest/gtest.h>

#include <stdexcept>

namespace NmMediaProcessing {
namespace {

using Grid = CmPrivacyMaskGridDefinition;

// The grid comes before the methods in the text, so the cells are valid only if the reader looks
// at the methods first.
std::string Mask(const std::string& methods, const std::string& rows = "", const std::string& size = "8x8") {
    return "<mask><grid size='" + size + "'>" + rows + "</grid><methods>" + methods + "</methods></mask>";
}
// The default is 16 digits, two for each of the eight cells in a row, and all cells free.
std::string Row(const std::string& index, const std::string& values = "0000000000000000") {
    return "<row index='" + index + "' values='" + values + "'/>";
}
std::string Blurring(const std::string& value, const std::string& level = "50", const std::string& removable = "true") {
    return "<blurring removable='" + removable + "' value='" + value + "'><level>" + level + "</level></blurring>";
}

TEST(PrivacyMaskXml, ReadsMethodsAndCells) {
    // Collects the lenient cases in one document. Selector 257 wraps to 1, red 300 to 44, and
    // level -1 ends as 100. Row 7 stands among the methods and is still read, in mixed case. Row 3
    // comes twice, first written as "3rd", and the second one wins.
    const Grid grid = ReadPrivacyMaskXml(
        Mask("<solid removable='false' value='257'><color><red>300</red><green> +2px</green><blue>3</blue></color>"
             "</solid>" +
                 Blurring("171", "-1") + Row("7", "aBAb000000000000"),
             Row("3rd", "0101010101010101") + Row("3", "00000000000000ab") + Row("0", "0100000000000000")));
    EXPECT_EQ(grid.GetSize(), (std::pair<std::uint64_t, std::uint64_t>(8, 8)));
    // Casting to a reference throws if the method is of the other kind, which fails the test.
    const auto& solid = dynamic_cast<const Grid::Solid&>(*grid.GetMethod(1));
    EXPECT_EQ(std::tuple(solid.IsRemovable(), solid.GetRed(), solid.GetGreen(), solid.GetBlue()),
              std::tuple(false, 44, 2, 3));
    const auto& blurry = dynamic_cast<const Grid::Blurry&>(*grid.GetMethod(171));
    EXPECT_EQ(std::pair(blurry.IsRemovable(), blurry.GetLevel()), std::pair(true, 100u));
    // Only occupied cells are listed, by their running number. 31 is row 3, column 7, and 56 and
    // 57 are the first two cells of row 7. Leftovers of the replaced row would show up as 24 to
    // 30.
    std::string cells;
    for (int i = 0; i < 64; ++i)
        if (const int cell = grid.GetCell(i / 8, i % 8)) cells += std::to_string(i) + "=" + std::to_string(cell) + " ";
    EXPECT_EQ(cells, "0=1 31=171 56=171 57=171 ");
}

TEST(PrivacyMaskXml, AcceptsAnEmptyGridUpToTheSizeLimit) {
    std::string text = Mask("", "", "64x64");
    // White space after the root element is legal XML, so the padding changes only the length. The
    // text then has exactly 1048576 bytes, and one more space must be refused.
    text.resize(MaxPrivacyMaskXmlSize, ' ');
    const Grid grid = ReadPrivacyMaskXml(text);
    EXPECT_EQ(grid.GetSize().first, 64u);
    EXPECT_TRUE(grid.IsEmpty(false));
    EXPECT_THROW(ReadPrivacyMaskXml(text + " "), std::invalid_argument);
}

TEST(PrivacyMaskXml, RejectsBadDocuments) {
    // The rows are placed among the methods and have a valid index, so only their number, nine for
    // a grid of eight rows, can be rejected.
    std::string nineRows;
    for (int i = 0; i < 9; ++i) nineRows += Row("0");
    // Each document is meant to fail at one particular check, and the exact message tells which
    // one was reached. 2147483648 is one more than a 32-bit int can hold. Selector 256 wraps to 0,
    // and 257 wraps to 1 and collides with the first method. The row with the minus sign has the
    // full 16 characters, so it passes the length check and fails on the digit.
    const struct {
        const char* name;
        std::string text;
        const char* error;
    } cases[] = {
        {"NotXml", "<mask>", "The XML definition was malformed."},
        {"NoValue", Mask("<blurring removable='true'/>"), "Unable to get required attribute"},
        {"NoLevel", Mask("<blurring removable='true' value='1'/>"),
         "The red node is not to be found *anywhere* and I really need it"},
        {"EmptyLevel", Mask(Blurring("1", "")), "invalid stoi argument"},
        {"HugeNumber", Mask(Blurring("2147483648")), "stoi argument out of range"},
        {"CapitalBool", Mask(Blurring("1", "5", "True")), "bool value is not true or false"},
        {"SelectorWrapsToZero", Mask(Blurring("256")), "Method selector can not be 0"},
        {"SelectorTwice", Mask(Blurring("1") + Blurring("257")), "A method with the same selector already exists"},
        {"NoGrid", "<mask/>", "grid node not found"},
        {"CapitalX", Mask("", "", "16X16"), "Invalid grid size"},
        {"RowsOutsideTheGridCount", Mask(nineRows), "Too many rows"},
        {"ShortRow", Mask("", Row("0", "000")), "row values length does not match grid row size"},
        {"SecondDigitBad", Mask("", Row("0", "0g00000000000000")), "Hex digit invalid"},
        {"SignedDigit", Mask("", Row("0", "-000000000000000")), "Hex digit invalid"},
        {"RowBelowTheGrid", Mask("", Row("8")), "Row index is out of range"},
        {"NegativeRow", Mask("", Row("-1")), "Row index is out of range"},
        {"UnknownSelector", Mask("", Row("0", "0200000000000000")), "Method doesn't exist with the given selector."},
    };
    for (const auto& c : cases) {
        try {
            ReadPrivacyMaskXml(c.text);
            // Reached only if the reader accepted the document. The loop goes on, so one run
            // reports every case that fails.
            ADD_FAILURE() << c.name;
        } catch (const std::invalid_argument& error) {
            EXPECT_STREQ(error.what(), c.error) << c.name;
        }
    }
}

}  // namespace
}  // namespace NmMediaProcessing
