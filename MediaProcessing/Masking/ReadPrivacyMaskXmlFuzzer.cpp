// Only std::invalid_argument may leave the reader, and an accepted mask must give a layout that covers its cells.
#include <cstdlib>
#include <stdexcept>

#include "MediaProcessing/Masking/PrivacyMaskLayout.h"
#include "MediaProcessing/Masking/PrivacyMaskXml.h"

using namespace NmMediaProcessing;

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
    CmPrivacyMaskGridDefinition grid;
    try {
        grid = ReadPrivacyMaskXml(std::string(reinterpret_cast<const char*>(data), size));
    } catch (const std::invalid_argument&) {
        return 0;
    }
    const auto [columns, rows] = grid.GetSize();
    std::vector<std::uint8_t> picture(columns * rows);
    const CmPrivacyMaskLayout layout(grid);
    for (int selector = 1; selector <= 255; ++selector)
        for (const SmMaskRectangle& area : layout.GetAreas(static_cast<std::uint8_t>(selector)))
            for (std::uint64_t row = area.top; row <= area.bottom; ++row)
                for (std::uint64_t column = area.left; column <= area.right; ++column)
                    picture[row * columns + column] = static_cast<std::uint8_t>(selector);
    for (std::uint64_t cell = 0; cell < picture.size(); ++cell)
        if (picture[cell] != grid.GetCell(cell / columns, cell % columns)) std::abort();
    return 0;
}
