#include "MediaProcessing/MotionDetection/MotionLevelGrid.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <numeric>
#include <string>
#include <utility>

#include "MediaProcessing/Image/Operations/NormalizeImageOrientation.h"
#include "MediaProcessing/MotionDetection/DetectorHelpers.h"
#include "MediaProcessing/MotionDetection/MotionLevelGridFormat.h"
#include "Primitives/Error/Error.h"

namespace NmMediaProcessing {
namespace {

using CmPlane = ImImageMemoryAllocation::CmPlane;

// These go through one row of both pictures and add 1 wherever the samples differ by at least the threshold. Their
// loops are plain, so that the compiler turns them into vector instructions.
using CountFunction = void (*)(const std::uint8_t*, const std::uint8_t*, int threshold, std::vector<std::uint16_t>&);

void CountGray(const std::uint8_t* a, const std::uint8_t* b, int threshold, std::vector<std::uint16_t>& changed) {
    const auto greatestStill = static_cast<std::uint8_t>(threshold - 1);  // The threshold goes from 1 to 256.
    std::uint16_t* const counts = changed.data();
    for (std::size_t x = 0, width = changed.size(); x < width; ++x)
        counts[x] += static_cast<std::uint8_t>(std::max(a[x], b[x]) - std::min(a[x], b[x])) > greatestStill;
}

// The same for pixels of three or four bytes, by the difference of their luminance.
template <int PixelStride, int Red, int Blue>
void CountColor(const std::uint8_t* a, const std::uint8_t* b, int threshold, std::vector<std::uint16_t>& changed) {
    std::uint16_t* const counts = changed.data();
    for (std::size_t x = 0, width = changed.size(); x < width; ++x, a += PixelStride, b += PixelStride) {
        const int difference = 299 * (a[Red] - b[Red]) + 587 * (a[1] - b[1]) + 114 * (a[Blue] - b[Blue]);
        counts[x] += std::abs(difference) >= threshold * 1000;
    }
}

CountFunction ChooseCount(SmColorFormat format) {
    switch (format) {
        case SmColorFormat::Gray:
        case SmColorFormat::YCbCr420_Planar:
        case SmColorFormat::YCbCr422_Planar:
        case SmColorFormat::YCbCr444_Planar:
            return CountGray;
        case SmColorFormat::RGB24:
            return CountColor<3, 0, 2>;
        case SmColorFormat::BGR24:
            return CountColor<3, 2, 0>;
        case SmColorFormat::RGB32:
        case SmColorFormat::RGBA:
            return CountColor<4, 0, 2>;
        case SmColorFormat::BGR32:
        case SmColorFormat::BGRA:
            return CountColor<4, 2, 0>;
        default:
            NM_THROW(NmError::CmIntegrityError,
                     "Color format " + std::to_string(static_cast<std::uint32_t>(format)) +
                         " not supported for motion detection",
                     NmError::CmIntegrityErrorCode::InvalidState);
    }
}

// Where a cell begins: the pixels are spread evenly, so that cells differ by one row or column at most.
constexpr std::uint64_t CellStart(std::uint64_t cell, std::uint64_t pixels, std::uint64_t cells) {
    return (cell * pixels + cells / 2) / cells;
}

int GetThreshold(const CmImage& image, double sensitivity) {
    const int range = image.GetAttributes().subColorFormat == SmSubColorFormat::BT601 ? 219 : 255;
    return static_cast<int>((1.0 - sensitivity) * range + 1.0);
}

template <class Counter>
class CmImplementationMotionLevelGrid : public ImImplementationMotionLevelGrid {
public:
    void Update(const CmImage& reference, const CmImage& current, std::uint32_t gridWidth, std::uint32_t gridHeight,
                double sensitivity) override {
        mValid = false;
        CmDetectorHelpers::ValidateImageCompatibility(reference, current);
        CmNormalizeImageOrientation upright;
        CmImage before, after;
        upright.Execute(reference, before);
        upright.Execute(current, after);
        mHeader = {MotionLevelGridMagic,
                   gridWidth,
                   gridHeight,
                   static_cast<std::uint32_t>(current.GetWidth()),
                   static_cast<std::uint32_t>(current.GetHeight()),
                   static_cast<std::uint32_t>(sensitivity * SensitivityScale),
                   sizeof(Counter)};
        mBuffer.resize(sizeof mHeader + std::uint64_t{gridWidth} * gridHeight * sizeof(Counter));
        const CmImage &constBefore = before, &constAfter = after;
        CountCells(constBefore.Allocator().GetPlane(0), constAfter.Allocator().GetPlane(0),
                   ChooseCount(after.GetColorFormat()), GetThreshold(current, sensitivity));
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
    void CountCells(const CmPlane& before, const CmPlane& after, CountFunction count, int threshold) {
        std::uint8_t* out = mBuffer.data() + sizeof mHeader;
        std::vector<std::uint16_t> changed;  // In each column of pixels, within a row of cells.
        for (std::uint64_t row = 0; row < mHeader.gridHeight; ++row) {
            changed.assign(before.width, 0);
            const std::uint64_t end = CellStart(row + 1, before.height, mHeader.gridHeight);
            for (std::uint64_t y = CellStart(row, before.height, mHeader.gridHeight); y < end; ++y)
                count(before.GetData() + y * before.rowStride, after.GetData() + y * after.rowStride, threshold,
                      changed);
            auto cell = changed.begin();
            for (std::uint64_t column = 1; column <= mHeader.gridWidth; ++column) {
                const auto next =
                    changed.begin() + static_cast<std::ptrdiff_t>(CellStart(column, before.width, mHeader.gridWidth));
                const auto counter = static_cast<Counter>(std::accumulate(cell, next, std::uint32_t{0}));
                std::memcpy(out, &counter, sizeof counter);
                out += sizeof counter;
                cell = next;
            }
        }
    }

    bool mValid = false;
    SmMotionLevelGridHeader mHeader{};
    std::vector<std::uint8_t> mBuffer;
};

// Bytes for a counter that holds every pixel of the largest cell. The cells lie over the upright picture, where they
// can be larger than they would be over the stored one.
std::uint32_t ChooseEncoding(const CmImage& image, std::uint64_t gridWidth, std::uint64_t gridHeight) {
    const auto largestCell = [&](std::uint64_t width, std::uint64_t height) {
        return ((width + gridWidth - 1) / gridWidth) * ((height + gridHeight - 1) / gridHeight);
    };
    std::uint64_t pixels = largestCell(image.GetWidth(), image.GetHeight());
    if (image.GetAttributes().orientation.IsOnItsSide())
        pixels = std::max(pixels, largestCell(image.GetHeight(), image.GetWidth()));
    return pixels < 256 ? 1 : pixels < 65536 ? 2 : 4;
}

std::unique_ptr<ImImplementationMotionLevelGrid> MakeImplementation(std::uint32_t encoding) {
    if (encoding == 1) return std::make_unique<CmImplementationMotionLevelGrid<std::uint8_t>>();
    if (encoding == 2) return std::make_unique<CmImplementationMotionLevelGrid<std::uint16_t>>();
    return std::make_unique<CmImplementationMotionLevelGrid<std::uint32_t>>();
}

}  // namespace

CmMotionLevelGrid::CmMotionLevelGrid(std::shared_ptr<ImDataCompressor> compressor)
    : mCompressor(std::move(compressor)), mImplementation(MakeImplementation(mEncoding)) {}

void CmMotionLevelGrid::Update(const CmImage& reference, const CmImage& current, std::uint64_t gridWidth,
                               std::uint64_t gridHeight, double sensitivity) {
    const std::uint32_t encoding = ChooseEncoding(current, gridWidth, gridHeight);
    if (encoding != mEncoding) {
        mImplementation = MakeImplementation(encoding);
        mEncoding = encoding;
    }
    mImplementation->Update(reference, current, static_cast<std::uint32_t>(gridWidth),
                            static_cast<std::uint32_t>(gridHeight), sensitivity);
    mBegin = reference.GetAttributes().timeStamp + NmTimeStamp::CmTimeSpan::FromMilliseconds(1);
    mEnd = current.GetAttributes().timeStamp;
}

std::vector<std::uint8_t> CmMotionLevelGrid::Serialize(bool compress) {
    const std::vector<std::uint8_t>& plain = mImplementation->Serialize();
    if (!compress) return plain;
    constexpr std::uint64_t magicLength = sizeof CompressedMotionLevelGridMagic;
    auto compressed = mCompressor->Compress(magicLength, plain.data() + magicLength, plain.size() - magicLength);
    std::memcpy(compressed.data(), &CompressedMotionLevelGridMagic, magicLength);
    return compressed;
}

}  // namespace NmMediaProcessing
