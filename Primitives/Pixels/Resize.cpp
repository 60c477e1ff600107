// Resizing makes target rows as weighted sums of source rows, which takes whole vectors whatever the pixels are. For the
// columns it does the same to a transposed picture, a tile at a time that stays in the processor's cache.
#include <algorithm>
#include <cstring>

#include "Primitives/Pixels/Pixels.h"
#include "Primitives/Pixels/ResizeSide.h"
#include "Primitives/Pixels/RowSum.h"

namespace NmPixels {

namespace {

struct SmPlan {
    static constexpr std::uint32_t TileRows = 64;
    static constexpr std::uint32_t LeastSide = 16;  // of what is transposed fast

    CmResizeSide columns, rows;
    std::uint32_t span;  // columns of a tile, before and after
    std::uint8_t *tile, *turned, *resized;

    SmPlan(SmSize from, SmSize to, SmPixel pixel, SmFilter filter, CmScratch& scratch)
        : columns(from.width, to.width, filter, scratch),
          rows(from.height, to.height, filter, scratch),
          span(std::max(columns.GetTaps(), pixel == SmPixel::One ? 256u : 128u)) {
        const std::size_t size = std::size_t{span} * TileRows * BytesPerPixel(pixel);
        tile = scratch.Take<std::uint8_t>(size);
        turned = scratch.Take<std::uint8_t>(size);
        resized = scratch.Take<std::uint8_t>(size);
    }
};

// The rows that make one sum; `rows` begins with the source's row number `begin`.
SmRowSum GetSum(const CmResizeSide& side, std::uint32_t index, const std::uint8_t* rows, std::ptrdiff_t step,
                std::uint32_t begin = 0) {
    return {rows + static_cast<std::ptrdiff_t>(side.GetFirst(index) - begin) * step, step, side.GetWeights(index),
            side.GetTaps(), side.GetShift()};
}

// Target columns from `begin` to before `end`, made of `span` source columns from `first` on.
void ResizeColumns(const SmPlan& plan, const SmSource& source, const SmTarget& target, SmPixel pixel, std::uint32_t begin,
                   std::uint32_t end, std::uint32_t first, std::uint32_t span) {
    const RowSum sum = GetRowSum();
    const std::uint32_t bytes = BytesPerPixel(pixel), count = end - begin;
    const std::ptrdiff_t tileStep = std::ptrdiff_t{plan.span} * bytes, turnedStep = std::ptrdiff_t{SmPlan::TileRows} * bytes;
    const std::uint8_t* const corner = source.data + std::size_t{first} * bytes;
    for (std::uint32_t y = 0; y < target.height; y += SmPlan::TileRows) {
        const std::uint32_t rows = std::min(SmPlan::TileRows, target.height - y);
        for (std::uint32_t i = 0; i < rows; ++i)
            sum(GetSum(plan.rows, y + i, corner, source.step), plan.tile + i * tileStep, std::size_t{span} * bytes);
        // Tiles are turned as a whole: what their unused rows and columns hold comes to nothing.
        const std::uint32_t width = std::max(span, SmPlan::LeastSide);
        Transpose({plan.tile, tileStep, width, SmPlan::TileRows}, {plan.turned, turnedStep, SmPlan::TileRows, width}, pixel);
        for (std::uint32_t i = 0; i < count; ++i)
            sum(GetSum(plan.columns, begin + i, plan.turned, turnedStep, first), plan.resized + i * turnedStep,
                static_cast<std::size_t>(turnedStep));
        const SmTarget part{target.Row(y) + std::size_t{begin} * bytes, target.step, count, rows};
        if (rows >= SmPlan::LeastSide && count >= SmPlan::LeastSide) {
            Transpose({plan.resized, turnedStep, rows, count}, part, pixel);
        } else {
            const std::uint32_t height = std::max(count, SmPlan::LeastSide);
            Transpose({plan.resized, turnedStep, SmPlan::TileRows, height}, {plan.tile, tileStep, height, SmPlan::TileRows},
                      pixel);
            Copy({plan.tile, tileStep, count * bytes, rows}, {part.data, part.step, count * bytes, rows});
        }
    }
}

}  // namespace

std::size_t ResizeScratch(SmSize from, SmSize to, SmPixel pixel, SmFilter filter) noexcept {
    CmScratch scratch(nullptr);
    const SmPlan plan(from, to, pixel, filter, scratch);
    return scratch.GetSize();
}

void Resize(const SmSource& source, const SmTarget& target, SmPixel pixel, SmFilter filter,
            std::uint8_t* scratchMemory) noexcept {
    const bool isHalf = source.width == 2 * std::uint64_t{target.width} && source.height == 2 * std::uint64_t{target.height};
    if (isHalf && filter == SmFilter::Area && pixel == SmPixel::One) return ReduceChroma(source, target);
    CmScratch scratch(scratchMemory);
    SmPlan plan({source.width, source.height}, {target.width, target.height}, pixel, filter, scratch);
    plan.columns.Prepare();
    plan.rows.Prepare();
    if (plan.columns.IsUnchanged()) {
        const RowSum sum = GetRowSum();
        for (std::uint32_t y = 0; y < target.height; ++y)
            sum(GetSum(plan.rows, y, source.data, source.step), target.Row(y), std::size_t{target.width} * BytesPerPixel(pixel));
        return;
    }
    const auto endOf = [&](std::uint32_t column) { return plan.columns.GetFirst(column) + plan.columns.GetTaps(); };
    for (std::uint32_t begin = 0, end; begin < target.width; begin = end) {
        const std::uint32_t first = plan.columns.GetFirst(begin);
        end = begin + 1;
        while (end < target.width && end - begin < plan.span && endOf(end) - first <= plan.span) ++end;
        ResizeColumns(plan, source, target, pixel, begin, end, first, endOf(end - 1) - first);
    }
}

}  // namespace NmPixels
