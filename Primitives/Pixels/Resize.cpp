// Resizing makes target rows as weighted sums of source rows, which takes whole vectors whatever the pixels are. For
// the columns there are two ways. Down to about half the size the samples of neighbouring target pixels lie so close
// together that the processor picks them out of one load. Beyond that, columns are summed like rows: on a transposed
// picture, a tile at a time that stays in the processor's cache.
#include <algorithm>
#include <cstring>

#include "Primitives/Pixels/Pixels.h"
#include "Primitives/Pixels/ResizeSide.h"
#include "Primitives/Pixels/RowSum.h"

namespace NmPixels {

namespace {

struct SmSides {
    CmResizeSide columns, rows;

    SmSides(SmSize from, SmSize to, const SmPart& part, SmFilter filter, CmScratch& scratch)
        : columns(from.width, part.whole.width, part.x, to.width, filter, scratch),
          rows(from.height, part.whole.height, part.y, to.height, filter, scratch) {}
};

SmPart Complete(const SmPart& part, SmSize to) { return part.whole.width == 0 ? SmPart{to, 0, 0} : part; }

// The rows that make one sum; `rows` begins with the source's row number `begin`.
SmRowSum GetSum(const CmResizeSide& side, std::uint32_t index, const std::uint8_t* rows, std::ptrdiff_t step,
                std::uint32_t begin = 0) {
    return {rows + static_cast<std::ptrdiff_t>(side.GetFirst(index) - begin) * step, step, side.GetWeights(index),
            side.GetTaps(), side.GetShift()};
}

// ---- Columns picked out of loads of 16 bytes ----

// The furthest place from the first sample that 8 neighbouring target bytes can ask for.
std::uint64_t GetReach(std::uint32_t from, std::uint32_t to, std::uint32_t bytes) {
    const auto samples = [&](std::uint64_t pixels) { return (pixels * from + to - 1) / to * bytes; };
    if (bytes == 1) return samples(7);
    return bytes == 4 ? samples(1) + 3 : std::max(samples(3), samples(2) + 2);
}

bool CanPick(std::uint32_t from, std::uint32_t to, std::uint32_t bytes) {
    return GetReach(from, to, bytes) < 16 && GetColumnSum() != nullptr;
}

class CmPickedColumns {
public:
    CmPickedColumns(SmSize from, SmSize to, SmSize whole, SmPixel pixel, const CmResizeSide& columns,
                    CmScratch& scratch)
        : mColumns(columns), mBytes(BytesPerPixel(pixel)), mRowBytes(std::size_t{to.width} * mBytes) {
        mStride = (mRowBytes + 63) / 64 * 64;
        mOffsets = scratch.Take<std::uint32_t>(mStride / 8);
        mPlaces = scratch.Take<std::uint8_t>(mStride * 2);
        mWeights = scratch.Take<std::int16_t>(mStride * columns.GetTaps());
        mRow = scratch.Take<std::uint8_t>(std::size_t{from.width} * mBytes + 64);
        mTapsAtOnce = static_cast<std::uint32_t>((15 - GetReach(from.width, whole.width, mBytes)) / mBytes + 1);
    }

    void Resize(const SmSource& source, const SmTarget& target, const CmResizeSide& rows) {
        Prepare();
        const RowSum sumRows = GetRowSum();
        const ColumnSum sumColumns = GetColumnSum();
        const SmColumnSums sums{mOffsets, mPlaces, mWeights, mStride, mColumns.GetTaps(), mBytes, mTapsAtOnce};
        for (std::uint32_t y = 0; y < target.height; ++y) {
            sumRows(GetSum(rows, y, source.data, source.step), mRow, std::size_t{source.width} * mBytes);
            sumColumns(sums, mRow, target.Row(y), mRowBytes);
        }
    }

private:
    void Prepare() {
        for (std::size_t x = 0; x < mStride; ++x) {
            // Places behind the row do as the last pixel does; what comes of them is not written.
            const auto pixel = static_cast<std::uint32_t>(std::min(x, mRowBytes - 1) / mBytes);
            const std::uint32_t first = mColumns.GetFirst(pixel) * mBytes;
            if (x % 8 == 0) mOffsets[x / 8] = first;
            mPlaces[2 * x] = 0x80;
            mPlaces[2 * x + 1] = static_cast<std::uint8_t>(first + x % mBytes - mOffsets[x / 8]);
            // Rounded as running sums, which keeps their own sum exact.
            const std::int16_t* const weights = mColumns.GetWeights(pixel);
            const std::uint32_t shift = mColumns.GetShift() - 13;
            std::int32_t sum = 1 << (shift - 1), before = 0;
            for (std::uint32_t tap = 0; tap < mColumns.GetTaps(); ++tap) {
                sum += weights[tap];
                mWeights[tap * mStride + x] = static_cast<std::int16_t>((sum >> shift) - before);
                before = sum >> shift;
            }
        }
    }

    const CmResizeSide& mColumns;
    std::uint32_t mBytes, mTapsAtOnce;
    std::size_t mRowBytes, mStride;
    std::uint32_t* mOffsets;
    std::uint8_t* mPlaces;
    std::int16_t* mWeights;
    std::uint8_t* mRow;  // of the right height, but not yet of the right width
};

// ---- Columns summed in transposed tiles ----

class CmTiles {
public:
    CmTiles(SmPixel pixel, const CmResizeSide& columns, CmScratch& scratch)
        : mColumns(columns),
          mPixel(pixel),
          mBytes(BytesPerPixel(pixel)),
          mSpan(std::max(columns.GetTaps(), pixel == SmPixel::One ? 256u : 128u)),
          mTileStep(std::ptrdiff_t{mSpan} * mBytes),
          mTurnedStep(std::ptrdiff_t{Rows} * mBytes) {
        const std::size_t size = std::size_t{mSpan} * Rows * mBytes;
        mTile = scratch.Take<std::uint8_t>(size);
        mTurned = scratch.Take<std::uint8_t>(size);
        mResized = scratch.Take<std::uint8_t>(size);
    }

    void Resize(const SmSource& source, const SmTarget& target, const CmResizeSide& rows) {
        const auto endOf = [&](std::uint32_t column) { return mColumns.GetFirst(column) + mColumns.GetTaps(); };
        for (std::uint32_t begin = 0, end; begin < target.width; begin = end) {
            const std::uint32_t first = mColumns.GetFirst(begin);
            end = begin + 1;
            while (end < target.width && end - begin < mSpan && endOf(end) - first <= mSpan) ++end;
            const SmSource from{source.data + std::size_t{first} * mBytes, source.step, endOf(end - 1) - first,
                                source.height};
            const SmTarget to{target.data + std::size_t{begin} * mBytes, target.step, end - begin, target.height};
            for (std::uint32_t y = 0; y < target.height; y += Rows)
                ResizeTile(from, first, {to.Row(y), to.step, to.width, std::min(Rows, to.height - y)}, begin, rows, y);
        }
    }

private:
    static constexpr std::uint32_t Rows = 64;       // of a tile
    static constexpr std::uint32_t LeastSide = 16;  // of what is transposed fast

    // The source begins with column `first`, the target with column `begin` and row `y`.
    void ResizeTile(const SmSource& source, std::uint32_t first, const SmTarget& target, std::uint32_t begin,
                    const CmResizeSide& rows, std::uint32_t y) {
        const RowSum sum = GetRowSum();
        for (std::uint32_t i = 0; i < target.height; ++i)
            sum(GetSum(rows, y + i, source.data, source.step), mTile + i * mTileStep,
                std::size_t{source.width} * mBytes);
        // Tiles are turned as a whole: what their unused rows and columns hold comes to nothing.
        const std::uint32_t width = std::max(source.width, LeastSide);
        Transpose({mTile, mTileStep, width, Rows}, {mTurned, mTurnedStep, Rows, width}, mPixel);
        for (std::uint32_t i = 0; i < target.width; ++i)
            sum(GetSum(mColumns, begin + i, mTurned, mTurnedStep, first), mResized + i * mTurnedStep,
                static_cast<std::size_t>(mTurnedStep));
        if (target.height >= LeastSide && target.width >= LeastSide) {
            Transpose({mResized, mTurnedStep, target.height, target.width}, target, mPixel);
        } else {
            const std::uint32_t count = std::max(target.width, LeastSide), rowBytes = target.width * mBytes;
            Transpose({mResized, mTurnedStep, Rows, count}, {mTile, mTileStep, count, Rows}, mPixel);
            Copy({mTile, mTileStep, rowBytes, target.height}, {target.data, target.step, rowBytes, target.height});
        }
    }

    const CmResizeSide& mColumns;
    SmPixel mPixel;
    std::uint32_t mBytes;
    std::uint32_t mSpan;  // columns of a tile, before and after
    std::ptrdiff_t mTileStep, mTurnedStep;
    std::uint8_t *mTile, *mTurned, *mResized;
};

}  // namespace

std::size_t ResizeScratch(SmSize from, SmSize to, SmPixel pixel, SmFilter filter, const SmPart& wanted) noexcept {
    const SmPart part = Complete(wanted, to);
    CmScratch scratch(nullptr);
    const SmSides sides(from, to, part, filter, scratch);
    if (CanPick(from.width, part.whole.width, BytesPerPixel(pixel)))
        CmPickedColumns(from, to, part.whole, pixel, sides.columns, scratch);
    else
        CmTiles(pixel, sides.columns, scratch);
    return scratch.GetSize();
}

void Resize(const SmSource& source, const SmTarget& target, SmPixel pixel, SmFilter filter, std::uint8_t* scratchMemory,
            const SmPart& wanted) noexcept {
    const SmSize from{source.width, source.height}, to{target.width, target.height};
    const SmPart part = Complete(wanted, to);
    const bool isWhole = part.whole.width == to.width && part.whole.height == to.height;
    const auto isHalfOrAll = [](std::uint32_t all, std::uint32_t side) {
        return all == side || all == 2 * std::uint64_t{side};
    };
    // Midway between two samples, linear is their mean as well.
    if (isWhole && pixel == SmPixel::One && (filter == SmFilter::Area || filter == SmFilter::Linear) &&
        isHalfOrAll(from.width, to.width) && isHalfOrAll(from.height, to.height))
        return ReduceChroma(source, target);
    CmScratch scratch(scratchMemory);
    SmSides sides(from, to, part, filter, scratch);
    sides.columns.Prepare();
    sides.rows.Prepare();
    const std::uint32_t bytes = BytesPerPixel(pixel);
    if (from.width == part.whole.width) {
        const RowSum sum = GetRowSum();
        const std::uint8_t* const first = source.data + std::size_t{part.x} * bytes;
        for (std::uint32_t y = 0; y < to.height; ++y)
            sum(GetSum(sides.rows, y, first, source.step), target.Row(y), std::size_t{to.width} * bytes);
    } else if (CanPick(from.width, part.whole.width, bytes)) {
        CmPickedColumns(from, to, part.whole, pixel, sides.columns, scratch).Resize(source, target, sides.rows);
    } else {
        CmTiles(pixel, sides.columns, scratch).Resize(source, target, sides.rows);
    }
}

}  // namespace NmPixels
