/*
 * Counts the changed pixels in each cell of a grid and serializes the counts behind a header.
 * CmMotionLevelGrid picks a counter of 1, 2 or 4 bytes and passes the update to the implementation
 * for that width, which keeps header space and cells in one buffer. Serialize needs an update that
 * ran to its end; it returns that buffer as it is or compresses what follows the magic.
 */
#include "MediaProcessing/MotionDetection/MotionLevelGrid.h"

#include <algorithm>
#include <cstring>
#include <numeric>
#include <utility>

#include "MediaProcessing/MotionDetection/DetectorHelpers.h"
#include "MediaProcessing/MotionDetection/MotionLevelGridFormat.h"
#include "Primitives/Error/Error.h"

namespace NmMediaProcessing {
namespace {

// Returns the limit for NmPixels::CountChanged, which counts the pixels that differ by more than the limit. Here a
// pixel must differ by at least a threshold in whole levels.
std::uint32_t GetLimit(const CmImage& image, double sensitivity) {
    // At a sensitivity of 0.95 and a range of 255 this gives 13.75, cut to 13. At a sensitivity of
    // 1 it gives 1, so equal pixels do not count.
    const int threshold = static_cast<int>((1.0 - sensitivity) * CmDetectorHelpers::GetLuminanceRange(image) + 1.0);
    // The lower bound keeps the subtraction from wrapping below zero. The upper bound is more than
    // two 8-bit levels can differ, so no pixel counts there.
    return static_cast<std::uint32_t>(std::clamp(threshold, 1, 256)) * NmPixels::DifferencePerLevel - 1;
}

// Counter must be able to hold the pixels of the largest cell, because CountCells narrows each sum
// without a check.
template <class Counter>
class CmImplementationMotionLevelGrid : public ImImplementationMotionLevelGrid {
public:
    void Update(const CmImage& reference, const CmImage& current, std::uint32_t gridWidth, std::uint32_t gridHeight,
                double sensitivity) override {
        // Stays false if a later step throws, since header and cells could then belong to
        // different updates.
        mValid = false;
        const CmUprightPair upright(reference, current);
        mHeader = {MotionLevelGridMagic,
                   gridWidth,
                   gridHeight,
                   static_cast<std::uint32_t>(current.GetWidth()),
                   static_cast<std::uint32_t>(current.GetHeight()),
                   static_cast<std::uint32_t>(sensitivity * SensitivityScale),
                   sizeof(Counter)};
        // Widening the first factor keeps the product from wrapping at 32 bits. A grid of 64 by 48
        // one-byte cells takes 28 + 3072 bytes.
        mBuffer.resize(sizeof mHeader + std::uint64_t{gridWidth} * gridHeight * sizeof(Counter));
        CountCells(upright.Get(), GetLimit(current, sensitivity));
        mValid = true;
    }

    const std::vector<std::uint8_t>& Serialize() override {
        if (!mValid)
            NM_THROW(NmError::CmIntegrityError, "Cannot serialize invalid motion histogram grid",
                     NmError::CmIntegrityErrorCode::InvalidState);
        std::memcpy(mBuffer.data(), &mHeader, sizeof mHeader);
        return mBuffer;
    }

private:
    void CountCells(const NmPixels::SmPicturePair& pair, std::uint32_t limit) {
        const std::uint32_t width = pair.after.width;
        std::vector<std::uint32_t> starts(std::size_t{mHeader.gridWidth} + 1);
        for (std::size_t column = 0; column < starts.size(); ++column)
            starts[column] = CmDetectorHelpers::CellStart(column, width, mHeader.gridWidth);

        std::uint8_t* out = mBuffer.data() + sizeof mHeader;
        std::vector<std::uint16_t> changed(width);  // For each column of pixels in the current row of cells.
        for (std::uint64_t row = 0; row < mHeader.gridHeight; ++row) {
            const NmPixels::SmRange rows = CmDetectorHelpers::GetCellRange(row, pair.after.height, mHeader.gridHeight);
            // A grid with more rows than the picture has empty rows of cells. The counts of the
            // row before must not remain in them.
            if (rows.GetLength() == 0)
                changed.assign(width, 0);
            else
                NmPixels::CountChanged(CmDetectorHelpers::Crop(pair, {0, width}, rows), limit, changed.data());
            for (std::size_t column = 0; column + 1 < starts.size(); ++column, out += sizeof(Counter)) {
                const auto counter = static_cast<Counter>(std::accumulate(
                    changed.data() + starts[column], changed.data() + starts[column + 1], std::uint32_t{0}));
                std::memcpy(out, &counter, sizeof counter);
            }
        }
    }

    bool mValid = false;
    SmMotionLevelGridHeader mHeader{};
    std::vector<std::uint8_t> mBuffer;
};

std::unique_ptr<ImImplementationMotionLevelGrid> MakeImplementation(std::uint32_t encoding) {
    if (encoding == 1) return std::make_unique<CmImplementationMotionLevelGrid<std::uint8_t>>();
    if (encoding == 2) return std::make_unique<CmImplementationMotionLevelGrid<std::uint16_t>>();
    return std::make_unique<CmImplementationMotionLevelGrid<std::uint32_t>>();
}

}  // namespace

// mEncoding is declared before mImplementation, so it already holds 1 when MakeImplementation
// reads it.
CmMotionLevelGrid::CmMotionLevelGrid(std::shared_ptr<ImDataCompressor> compressor)
    : mCompressor(std::move(compressor)), mImplementation(MakeImplementation(mEncoding)) {}

void CmMotionLevelGrid::Update(const CmImage& reference, const CmImage& current, std::uint64_t gridWidth,
                               std::uint64_t gridHeight, double sensitivity) {
    const std::uint32_t encoding = CmDetectorHelpers::ChooseEncoding(current, gridWidth, gridHeight);
    if (encoding != mEncoding) {
        mImplementation = MakeImplementation(encoding);
        // Set last, so that the two members still match if making the implementation throws.
        mEncoding = encoding;
    }
    mImplementation->Update(reference, current, static_cast<std::uint32_t>(gridWidth),
                            static_cast<std::uint32_t>(gridHeight), sensitivity);
    // Starting 1 ms late keeps intervals from overlapping when the current picture becomes the
    // next reference.
    mBegin = reference.GetAttributes().timeStamp + NmTimeStamp::CmTimeSpan::FromMilliseconds(1);
    mEnd = current.GetAttributes().timeStamp;
}

std::vector<std::uint8_t> CmMotionLevelGrid::Serialize(bool compress) {
    const std::vector<std::uint8_t>& plain = mImplementation->Serialize();
    if (!compress) return plain;
    constexpr std::uint64_t magicLength = sizeof CompressedMotionLevelGridMagic;
    // The plain magic is left out and the other one takes the first four bytes, which tell a
    // reader the two forms apart.
    auto compressed = mCompressor->Compress(magicLength, plain.data() + magicLength, plain.size() - magicLength);
    std::memcpy(compressed.data(), &CompressedMotionLevelGridMagic, magicLength);
    return compressed;
}

}  // namespace NmMediaProcessing
