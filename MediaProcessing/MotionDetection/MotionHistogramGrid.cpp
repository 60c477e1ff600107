/*
 * Builds, stores and reads back cumulative difference histograms for the cells of a grid. Update
 * and Deserialize are the two ways to fill a grid. Both first invalidate it, then append cells row
 * by row to mElements while noting in mCellStarts where each begins, and set mHeader last. The
 * header therefore tells whether the rest can be used: Serialize checks its magic, and GetBinValue
 * checks its dimensions, which are 0 until filling has succeeded.
 */
#include "MediaProcessing/MotionDetection/MotionHistogramGrid.h"

#include <algorithm>
#include <numeric>
#include <string>

#include "MediaProcessing/MotionDetection/DetectorHelpers.h"
#include "MediaProcessing/MotionDetection/SimpleImageRegion.h"
#include "Primitives/BitStream/ByteReader.h"
#include "Primitives/BitStream/ByteWriter.h"
#include "Primitives/Error/Error.h"

namespace NmMediaProcessing {
namespace {

using NmError::CmIntegrityError;
using NmError::CmIntegrityErrorCode;

constexpr std::uint32_t HeaderLength = sizeof(SmMotionHistogramGridHeader);

[[noreturn]] void ThrowInvalidData(const char* reason) {
    NM_THROW(CmIntegrityError, std::string("Cannot deserialize invalid grid data. ") + reason,
             CmIntegrityErrorCode::InvalidState);
}

// Calls `work` with a zero whose type is that of the stored elements.
template <class Work>
auto WithElementType(std::uint32_t encoding, Work work) {
    // All three calls are compiled whatever the encoding, so `work` must accept each type, and its
    // results must have a common type or all be void.
    return encoding == 1 ? work(std::uint8_t{}) : encoding == 2 ? work(std::uint16_t{}) : work(std::uint32_t{});
}

// Throws unless the total length in the header fits in `bytes` and leaves room for at least one element per cell.
SmMotionHistogramGridHeader ReadHeader(std::span<const std::uint8_t> bytes) {
    SmMotionHistogramGridHeader header;
    if (!NmBitStream::CmLittleEndianReader(bytes).Read(header.magic, header.totalLength, header.gridWidth,
                                                       header.gridHeight, header.range, header.encoding,
                                                       header.imageWidth, header.imageHeight))
        ThrowInvalidData("Serialized data length too short");
    if (header.magic != MotionHistogramGridMagic) ThrowInvalidData("Bad header magic");
    // Must precede the division by the encoding below.
    if (header.encoding != 1 && header.encoding != 2 && header.encoding != 4) ThrowInvalidData("Illegal encoding");
    if (header.totalLength > bytes.size()) ThrowInvalidData("Serialized data seems truncated");
    const std::uint64_t cells = std::uint64_t{header.gridWidth} * header.gridHeight;
    if (header.totalLength < HeaderLength || cells == 0) ThrowInvalidData("Size or length seems corrupted");
    // Dividing the space instead of multiplying the cells avoids overflow. It also keeps a tiny
    // input from claiming a huge grid: 65536 x 65536 cells in a total length of 33 are refused, as
    // there is room for one element.
    if (cells > (header.totalLength - HeaderLength) / header.encoding) ThrowInvalidData("Running out of data");
    return header;
}

}  // namespace

// Leaves mBegin and mEnd alone, so they still hold the times of the last successful update.
void CmMotionHistogramGrid::Invalidate() {
    mHeader = {};
    mElements.clear();
    mCellStarts.clear();
}

void CmMotionHistogramGrid::Update(const CmImage& reference, const CmImage& current, std::uint64_t gridWidth,
                                   std::uint64_t gridHeight) {
    // Done before anything can throw, so a failed update cannot leave the old grid looking valid.
    Invalidate();
    const CmUprightPair upright(reference, current);
    const NmPixels::SmPicturePair pair = upright.Get();
    for (std::uint64_t row = 0; row < gridHeight; ++row)
        for (std::uint64_t column = 0; column < gridWidth; ++column) {
            // Uses the size of the upright picture, which has width and height swapped if the
            // stored one lies on its side.
            const SmPixelRectangle cell{CmDetectorHelpers::GetCellRange(column, pair.after.width, gridWidth),
                                        CmDetectorHelpers::GetCellRange(row, pair.after.height, gridHeight)};
            // Crop does not accept empty ranges, which occur when there are more cells than
            // pixels. With 33 pixels in 64 columns, column 1 begins and ends at pixel 1, and is
            // stored as an empty histogram.
            AppendCell(cell.GetPixelCount() == 0
                           ? Histogram{}
                           : NmPixels::CountDifferences(CmDetectorHelpers::Crop(pair, cell.columns, cell.rows)));
        }
    const std::uint32_t encoding = CmDetectorHelpers::ChooseEncoding(current, gridWidth, gridHeight);
    // Bin 0 is computed from the image size, which must therefore be that of the picture under the cells.
    mHeader = {MotionHistogramGridMagic,
               static_cast<std::uint32_t>(HeaderLength + mElements.size() * encoding),
               static_cast<std::uint32_t>(gridWidth),
               static_cast<std::uint32_t>(gridHeight),
               CmDetectorHelpers::GetLuminanceRange(current),
               encoding,
               pair.after.width,
               pair.after.height};
    mBegin = reference.GetAttributes().timeStamp;
    mEnd = current.GetAttributes().timeStamp;
}

void CmMotionHistogramGrid::AppendCell(Histogram counts) {
    // The search leaves out bin 0, so a cell without differences ends at bin 0 and stores a single
    // 0.
    const auto highest = std::find_if(counts.rbegin(), counts.rend() - 1, [](std::uint32_t n) { return n != 0; });
    // Sums from the highest used bin downwards, so each bin gains all the bins above it. Then bin
    // 0 gives up its place to the index of the highest bin. Counts of 5, 0, 2, 1 become 8, 3, 3, 1
    // and are stored as 3, 3, 3, 1.
    std::partial_sum(highest, counts.rend(), highest);
    counts[0] = static_cast<std::uint32_t>(counts.rend() - highest - 1);
    mCellStarts.push_back(mElements.size());
    // The base of a reverse iterator is one past its element, so the highest bin is included.
    mElements.insert(mElements.end(), counts.begin(), highest.base());
}

std::vector<std::uint8_t> CmMotionHistogramGrid::Serialize() const {
    if (mHeader.magic != MotionHistogramGridMagic)
        NM_THROW(CmIntegrityError, "Cannot serialize invalid motion histogram grid",
                 CmIntegrityErrorCode::InvalidState);
    std::vector<std::uint8_t> bytes;
    bytes.reserve(mHeader.totalLength);
    NmBitStream::CmByteAppender<std::endian::little> writer(bytes);
    writer.Write(mHeader.magic, mHeader.totalLength, mHeader.gridWidth, mHeader.gridHeight, mHeader.range,
                 mHeader.encoding, mHeader.imageWidth, mHeader.imageHeight);
    WithElementType(mHeader.encoding, [&](auto zero) {
        // The cast loses nothing: a highest bin is at most 255, and ChooseEncoding made the type
        // wide enough for the largest cell. Elements that were deserialized came from this same
        // type.
        for (const std::uint32_t element : mElements) writer.Write(static_cast<decltype(zero)>(element));
    });
    return bytes;
}

std::uint64_t CmMotionHistogramGrid::Deserialize(std::span<const std::uint8_t> bytes) {
    Invalidate();
    const SmMotionHistogramGridHeader header = ReadHeader(bytes);
    // The reader ends at the total length, so the cells cannot run into bytes that follow the
    // grid.
    NmBitStream::CmLittleEndianReader reader(bytes.subspan(HeaderLength, header.totalLength - HeaderLength));
    const auto readElement = [&] {
        // The outer lambda returns a copy, so highestBin stays correct when later elements make
        // the vector reallocate.
        return mElements.emplace_back(WithElementType(header.encoding, [&](auto element) -> std::uint32_t {
            if (!reader.Read(element)) ThrowInvalidData("Running out of data");
            return element;
        }));
    };
    for (std::uint64_t cell = 0; cell < std::uint64_t{header.gridWidth} * header.gridHeight; ++cell) {
        mCellStarts.push_back(mElements.size());
        const std::uint32_t highestBin = readElement();
        // Limits the loop below, as wider elements can hold values far above 255.
        if (highestBin >= Histogram().size()) ThrowInvalidData("Histogram with too many bins");
        for (std::uint32_t bin = 1; bin <= highestBin; ++bin) readElement();
    }
    // Elements left over mean that the cells and the total length disagree.
    if (!reader.IsAtEnd()) ThrowInvalidData("Parsed size does not match");
    // Set only now, so data refused halfway leaves the grid invalid although some elements have
    // been added.
    mHeader = header;
    return header.totalLength - HeaderLength;
}

CmMotionHistogramGrid::Histogram CmMotionHistogramGrid::GetHistogram(std::uint32_t column, std::uint32_t row) const {
    Histogram histogram;
    for (std::uint32_t bin = 0; bin < histogram.size(); ++bin) histogram[bin] = GetBinValue(column, row, bin);
    return histogram;
}

std::uint32_t CmMotionHistogramGrid::GetBinValue(std::uint32_t column, std::uint32_t row, std::uint32_t bin) const {
    // Also catches an invalid grid, whose dimensions are 0, before mCellStarts is used.
    if (column >= mHeader.gridWidth || row >= mHeader.gridHeight)
        NM_THROW(CmIntegrityError, "The cell is outside the motion histogram grid", CmIntegrityErrorCode::OutOfRange);
    // The place of bin 0 holds the highest bin, so the pixel count is worked out from the cell's
    // size instead.
    if (bin == 0)
        return CmDetectorHelpers::GetCellRange(column, mHeader.imageWidth, mHeader.gridWidth).GetLength() *
               CmDetectorHelpers::GetCellRange(row, mHeader.imageHeight, mHeader.gridHeight).GetLength();
    const std::size_t start = mCellStarts[std::size_t{row} * mHeader.gridWidth + column];
    // Bin k lies k places after the start. Bins above the highest used one were not stored, and no
    // pixel differs that much.
    return bin <= mElements[start] ? mElements[start + bin] : 0;
}

}  // namespace NmMediaProcessing
