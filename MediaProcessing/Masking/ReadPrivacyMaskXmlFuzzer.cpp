// Only std::invalid_argument may leave the reader. An accepted mask must give a layout that covers its cells, and must
// be drawn where it belongs and nowhere else.
#include <algorithm>
#include <cstdlib>
#include <numeric>
#include <stdexcept>

#include "MediaProcessing/Image/ImageTesting.h"
#include "MediaProcessing/Masking/PrivacyMaskTransform.h"
#include "MediaProcessing/Masking/PrivacyMaskXml.h"

using namespace NmMediaProcessing;

namespace {

void CheckLayout(const CmPrivacyMaskLayout& layout) {
    const auto [columns, rows] = layout.GetSize();
    std::vector<std::uint8_t> cells(columns * rows);
    for (int selector = 1; selector <= 255; ++selector)
        for (const SmMaskRectangle& area : layout.GetAreas(static_cast<std::uint8_t>(selector)))
            for (std::uint64_t row = area.top; row <= area.bottom; ++row)
                for (std::uint64_t column = area.left; column <= area.right; ++column)
                    cells[row * columns + column] = static_cast<std::uint8_t>(selector);
    for (std::uint64_t cell = 0; cell < cells.size(); ++cell)
        if (cells[cell] != layout.GetGrid().GetCell(cell / columns, cell % columns)) std::abort();
}

// Free cells must keep their pixels, and solid cells must have their colour.
void CheckDrawing(const CmPrivacyMaskLayout& layout) {
    constexpr std::uint64_t side = 64;  // Every grid size divides it.
    static const CmImage original = MakePatternImage(side, side, SmColorFormat::RGB24);
    CmImage masked;
    CmPrivacyMaskTransform(layout, false).Execute(original, masked);
    const auto &before = original.Allocator().GetPlane(0), &after = masked.Allocator().GetPlane(0);
    const auto [columns, rows] = layout.GetSize();
    for (std::uint64_t y = 0; y < side; ++y)
        for (std::uint64_t x = 0; x < side; ++x) {
            const std::uint8_t* const pixel = after.GetPixelAddress(x, y);
            const std::uint8_t selector = layout.GetGrid().GetCell(y * rows / side, x * columns / side);
            if (selector == 0) {
                if (!std::equal(pixel, pixel + 3, before.GetPixelAddress(x, y))) std::abort();
            } else if (const auto solid = std::dynamic_pointer_cast<const CmPrivacyMaskGridDefinition::Solid>(
                           layout.GetGrid().GetMethod(selector))) {
                if (pixel[0] != solid->GetRed() || pixel[1] != solid->GetGreen() || pixel[2] != solid->GetBlue())
                    std::abort();
            }
        }
}

// The seed picks the size, format and orientation. The planes end at guard pages, and may be smaller than the grid.
void DrawOnAnyPicture(const CmPrivacyMaskLayout& layout, std::uint32_t seed) {
    const auto pick = [&](std::uint32_t count) {
        seed = seed * 1664525 + 1013904223;
        return (seed >> 16) % count;
    };
    const std::uint32_t width = 1 + pick(80), height = 1 + pick(80);
    // NV12 is left out, because it refuses solid masks.
    CmGuardedImage picture(width, height, static_cast<SmColorFormat>(pick(static_cast<int>(SmColorFormat::NV12))));
    picture.image.GetAttributes().orientation = {pick(4), pick(2) == 0, pick(2) == 0};
    CmPrivacyMaskTransform(layout, pick(2) == 0).Execute(picture.image);
}

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
    CmPrivacyMaskGridDefinition grid;
    try {
        grid = ReadPrivacyMaskXml(std::string(reinterpret_cast<const char*>(data), size));
    } catch (const std::invalid_argument&) {
        return 0;
    }
    const CmPrivacyMaskLayout layout(grid);
    CheckLayout(layout);
    CheckDrawing(layout);
    DrawOnAnyPicture(layout, std::accumulate(data, data + size, std::uint32_t{0}));
    return 0;
}
