// Target rows are weighted sums of source rows, which can be computed with whole vectors for any kind of pixel. There
// are two ways to do the same for columns. Down to about half the size, the source samples of adjacent target pixels
// are so close together that one load contains them all, and shuffles pick them out (CmPickedColumns). For smaller
// sizes, the picture is transposed and columns are summed like rows, one tile at a time so that it stays in the cache
// (CmTiles).
//
// If both sides are divided by whole numbers, or if the filter is Nearest, all source samples have the same weight.
// Then the code computes plain means of blocks and picks the needed ones (CmMeans).
#include <algorithm>
#include <cstring>
#include <numeric>

#include "Primitives/Pixels/Blocks.h"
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

// Returns the rows for one weighted sum. `rows` points to the source row number `begin`.
SmRowSum GetSum(const CmResizeSide& side, std::uint32_t index, const std::uint8_t* rows, std::ptrdiff_t step,
                std::uint32_t begin = 0) {
    return {rows + static_cast<std::ptrdiff_t>(side.GetFirst(index) - begin) * step, step, side.GetWeights(index),
            side.GetTaps(), side.GetShift()};
}

// --- Columns that are picked from 16-byte loads ---

// Returns the largest distance from the first source byte that 8 adjacent target bytes can need.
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
            // Positions after the end of the row repeat the last pixel. Their results are not written.
            const auto pixel = static_cast<std::uint32_t>(std::min(x, mRowBytes - 1) / mBytes);
            const std::uint32_t first = mColumns.GetFirst(pixel) * mBytes;
            if (x % 8 == 0) mOffsets[x / 8] = first;
            mPlaces[2 * x] = 0x80;
            mPlaces[2 * x + 1] = static_cast<std::uint8_t>(first + x % mBytes - mOffsets[x / 8]);
            // Rounding the running sum instead of each weight keeps the total exact.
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
    std::uint8_t* mRow;  // Already scaled vertically, but not yet horizontally.
};

// --- Columns that are summed in transposed tiles ---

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
    static constexpr std::uint32_t Rows = 64;       // The rows of a tile.
    static constexpr std::uint32_t LeastSide = 16;  // The smallest side that Transpose handles with vectors.

    // The source starts at column `first`, and the target at column `begin` and row `y`.
    void ResizeTile(const SmSource& source, std::uint32_t first, const SmTarget& target, std::uint32_t begin,
                    const CmResizeSide& rows, std::uint32_t y) {
        const RowSum sum = GetRowSum();
        for (std::uint32_t i = 0; i < target.height; ++i)
            sum(GetSum(rows, y + i, source.data, source.step), mTile + i * mTileStep,
                std::size_t{source.width} * mBytes);
        // Transpose the whole tile. Its unused rows and columns are ignored later.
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
    std::uint32_t mSpan;  // The most columns that a tile can have before and after scaling.
    std::ptrdiff_t mTileStep, mTurnedStep;
    std::uint8_t *mTile, *mTurned, *mResized;
};

// --- Means of blocks, and single pixels ---

// Returns whether CmMeans can be used. Its sums have 16 bits, and it needs whole vectors.
bool AreMeans(const SmSides& sides, SmSize to, SmPixel pixel) {
    const std::uint64_t samples = std::uint64_t{sides.columns.GetEqualTaps()} * sides.rows.GetEqualTaps();
    return samples == 1 || (samples > 0 && samples <= 256 && std::uint64_t{to.width} * BytesPerPixel(pixel) >= 64);
}

// Prepares the table that picks a target row from a row of means. The latter has one pixel for every `distance` source
// pixels.
class CmPicks {
public:
    CmPicks(std::uint32_t from, std::uint32_t whole, std::uint32_t to, std::uint32_t bytes, std::uint32_t distance,
            CmScratch& scratch)
        : mBytes(bytes), mDistance(distance), mRowBytes(std::size_t{to} * bytes) {
        // `reach` is the distance between the first and the last pixel that 16 target bytes need. A load covers 16
        // bytes of it, or 15 with three-byte pixels.
        const std::uint32_t pixels = 15 / bytes;
        const std::uint64_t reach = (std::uint64_t{pixels} * from + whole - 1) / whole / distance * bytes;
        const std::uint64_t loads = (reach + bytes - 1) / (16 - 16 % bytes);
        mPicks.loads = static_cast<std::uint32_t>(std::min<std::uint64_t>(loads, pixels) + 1);
        const std::uint32_t common = std::gcd(from, whole);
        mPicks.period = whole / common * bytes;
        mPicks.periodFrom = from / common * bytes / distance;
        mPicks.stride = 64;
        if (from < whole || mPicks.loads > 4 || !mPicks.IsRepeated()) {
            mPicks.stride = (mRowBytes + 63) / 64 * 64;
            mPicks.period = static_cast<std::uint32_t>(mPicks.stride);
            mPicks.periodFrom = 0;
        }
        mPicks.offsets = mOffsets = scratch.Take<std::uint32_t>(mPicks.stride / 16 * mPicks.loads);
        mPicks.places = mPlaces = scratch.Take<std::uint8_t>(mPicks.stride * mPicks.loads);
    }

    // Returns whether the row of means is already the target row.
    bool AreAll() const { return mPicks.period == mPicks.periodFrom; }

    const SmPicks& Prepare(const CmResizeSide& columns) {
        std::fill_n(mOffsets, mPicks.stride / 16 * mPicks.loads, 0);
        std::fill_n(mPlaces, mPicks.stride * mPicks.loads, std::uint8_t{0x80});
        const std::size_t end = std::min(mPicks.stride, mRowBytes);
        for (std::size_t x = 0; x < end; x += 16) PrepareBlock(columns, x, std::min(x + 16, end));
        return mPicks;
    }

private:
    // Handles up to 16 target bytes. The last load ends with the last pixel that is needed, so that it stays inside the
    // row.
    void PrepareBlock(const CmResizeSide& columns, std::size_t begin, std::size_t end) {
        const auto pixelAt = [&](std::size_t x) {
            const std::uint32_t pixel = columns.GetFirst(static_cast<std::uint32_t>(x / mBytes)) - columns.GetFirst(0);
            return pixel / mDistance * mBytes;
        };
        const std::uint32_t lastOffset = std::max(pixelAt(end - 1) + mBytes, 16u) - 16;
        std::uint32_t offset = 0;
        std::size_t load = 0;
        for (std::size_t x = begin; x < end; ++x) {
            const std::uint32_t place = pixelAt(x) + static_cast<std::uint32_t>(x % mBytes);
            if (x == begin || place >= offset + 16) {
                if (x > begin) load += mPicks.stride;
                offset = std::min(pixelAt(x), lastOffset);
                mOffsets[(load + x) / 16] = offset;
            }
            mPlaces[load + x] = static_cast<std::uint8_t>(place - offset);
        }
    }

    std::uint32_t mBytes, mDistance;
    std::size_t mRowBytes;
    SmPicks mPicks{};
    std::uint32_t* mOffsets;
    std::uint8_t* mPlaces;
};

class CmMeans {
public:
    CmMeans(SmSize from, SmSize to, SmSize whole, SmPixel pixel, const SmSides& sides, CmScratch& scratch)
        : mSides(sides),
          mBlocks{nullptr, 0, sides.columns.GetEqualTaps(), sides.rows.GetEqualTaps(), BytesPerPixel(pixel), nullptr},
          mPicks(from.width, whole.width, to.width, mBlocks.pixelBytes, mBlocks.GetDistance(), scratch) {
        const std::size_t rowBytes = std::size_t{from.width} * mBlocks.pixelBytes;
        mRow = scratch.Take<std::uint8_t>(rowBytes + 16);
        if (!IsSingle()) mBlocks.sums = scratch.Take<std::uint16_t>(rowBytes);
    }

    void Resize(const SmSource& source, const SmTarget& target) {
        const SmPicks& picks = mPicks.Prepare(mSides.columns);
        const BlockMeans means = GetBlockMeans();
        const Pick pick = GetPick();
        const std::size_t first = mSides.columns.GetFirst(0), bytes = mBlocks.pixelBytes;
        const std::size_t pixels = mSides.columns.GetFirst(target.width - 1) - first + mBlocks.across;
        mBlocks.step = source.step;
        for (std::uint32_t y = 0; y < target.height; ++y) {
            mBlocks.first = source.Row(mSides.rows.GetFirst(y)) + first * bytes;
            const std::uint8_t* row = mRow;
            if (!IsSingle())
                means(mBlocks, mPicks.AreAll() ? target.Row(y) : mRow, pixels);
            else if (pixels * bytes < 16)  // Too short for a 16-byte load.
                std::memcpy(mRow, mBlocks.first, pixels * bytes);
            else
                row = mBlocks.first;
            if (!mPicks.AreAll()) pick(picks, row, target.Row(y), target.width * bytes);
        }
    }

private:
    bool IsSingle() const { return mBlocks.across * mBlocks.down == 1; }

    const SmSides& mSides;
    SmBlocks mBlocks;
    CmPicks mPicks;
    std::uint8_t* mRow;  // The row of means.
};

}  // namespace

std::size_t ResizeScratch(SmSize from, SmSize to, SmPixel pixel, SmFilter filter, const SmPart& wanted) noexcept {
    const SmPart part = Complete(wanted, to);
    CmScratch scratch(nullptr);
    const SmSides sides(from, to, part, filter, scratch);
    if (AreMeans(sides, to, pixel))
        CmMeans(from, to, part.whole, pixel, sides, scratch);
    else if (CanPick(from.width, part.whole.width, BytesPerPixel(pixel)))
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
    // At exactly half the size, the linear filter is also the mean of two samples.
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
    } else if (AreMeans(sides, to, pixel)) {
        CmMeans(from, to, part.whole, pixel, sides, scratch).Resize(source, target);
    } else if (CanPick(from.width, part.whole.width, bytes)) {
        CmPickedColumns(from, to, part.whole, pixel, sides.columns, scratch).Resize(source, target, sides.rows);
    } else {
        CmTiles(pixel, sides.columns, scratch).Resize(source, target, sides.rows);
    }
}

}  // namespace NmPixels
