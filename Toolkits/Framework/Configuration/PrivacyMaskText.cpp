/*
 * Turns text such as "3x2;010;111" into a grid of masked cells: columns, rows, then one group of
 * digits for each row. Cut moves a view forward over the caller's string, so the parts must be
 * taken in the order in which they stand. Malformed text ends in std::invalid_argument before the
 * grid exists.
 */
#include <cstdint>
#include <stdexcept>
#include <string_view>
#include <vector>

#include "Primitives/Common/ValueText.h"
#include "Toolkits/Framework/Configuration/ConfigurationHelpers.h"

namespace NmToolkit {
namespace {

constexpr std::int64_t LargestSize = 9999;
constexpr std::uint8_t BlackSelector = 1;

// Removes the text up to the next separator, or all of it, from the front and returns it.
std::string_view Cut(std::string_view& rest, char separator) {
    const std::size_t end = rest.find(separator);
    const std::string_view part = rest.substr(0, end);
    // Without a separator, end is npos, and npos + 1 would wrap to 0. The last part would then
    // stay in the rest and be returned again.
    rest.remove_prefix(end == std::string_view::npos ? rest.size() : end + 1);
    return part;
}

// Reads into a signed number so that a negative size can be recognised and refused.
std::uint64_t ReadSize(std::string_view text) {
    std::int64_t size = 0;
    if (!NmCommon::FromString(size, std::string(text)) || size < 0)
        throw std::invalid_argument("Size is not a valid integer");
    if (size > LargestSize) throw std::invalid_argument("Size is larger than limit: " + std::to_string(LargestSize));
    return static_cast<std::uint64_t>(size);
}

}  // namespace

NmMediaProcessing::CmPrivacyMaskGridDefinition PrivacyMaskFromString(const std::string& text) {
    std::string_view rest = text;
    std::string_view size = Cut(rest, ';');
    if (size.empty()) throw std::invalid_argument("Grid size is not specified in the mask");
    const std::uint64_t columns = ReadSize(Cut(size, 'x'));
    const std::uint64_t rows = ReadSize(Cut(size, 'x'));
    // "0x0" passes and gives a grid without cells, while "0x5" is refused.
    if ((columns == 0) != (rows == 0))
        throw std::invalid_argument("Invalid dimension, one and only one dimension is zero");

    // All rows are checked before memory for the whole grid is allocated.
    std::vector<std::string_view> cells;
    for (std::uint64_t row = 0; row < rows; ++row) {
        // When the text has too few rows, Cut returns an empty view, which the length check then
        // refuses.
        cells.push_back(Cut(rest, ';'));
        if (cells.back().size() != columns)
            throw std::invalid_argument("Not all rows has the number of columns defined in the size");
        if (cells.back().find_first_not_of("01") != std::string_view::npos)
            throw std::invalid_argument("A cell contains an invalid value.");
    }

    NmMediaProcessing::CmPrivacyMaskGridDefinition grid(rows, columns);
    for (std::uint64_t row = 0; row < rows; ++row) {
        for (std::uint64_t column = 0; column < columns; ++column) {
            if (cells[row][column] != '1') continue;
            // The method is added at the first '1', so a mask of zeros has none.
            if (!grid.HasMethod(BlackSelector)) grid.AddSolidMethod(BlackSelector, false, 0, 0, 0);
            grid.SetCell(row, column, BlackSelector);
        }
    }
    return grid;
}

}  // namespace NmToolkit
