#include "MediaProcessing/Image/Overlays/SemitransparentMaskOverlay.h"

#include <cstring>
#include <vector>

#include "MediaProcessing/Image/PlaneRows.h"
#include "Primitives/Error/Error.h"

namespace NmMediaProcessing {

using NmError::CmIntegrityError;
using NmError::CmIntegrityErrorCode;
using NmPixels::SmPixel;
using CmPlane = ImImageMemoryAllocation::CmPlane;
using CmWriteablePlane = ImImageMemoryAllocation::CmWriteablePlane;

namespace {

// The weights of red, green and blue, and a constant that is added.
struct SmChannel {
    double offset, red, green, blue;
};
using SmChannels = SmChannel[3];

constexpr SmChannels RedFirst = {{0, 1, 0, 0}, {0, 0, 1, 0}, {0, 0, 0, 1}};
constexpr SmChannels BlueFirst = {{0, 0, 0, 1}, {0, 0, 1, 0}, {0, 1, 0, 0}};
constexpr SmChannels JFIF = {
    {0, 0.299, 0.587, 0.114}, {128, -0.168736, -0.331264, 0.5}, {128, 0.5, -0.418688, -0.081312}};
constexpr SmChannels BT601 = {
    {16, 0.256789, 0.504129, 0.097906}, {128, -0.148223, -0.290992, 0.439215}, {128, 0.439215, -0.367789, -0.071426}};
constexpr SmChannels FullRange = {{0, 0.299, 0.587, 0.114}, {128, -0.169, -0.331, 0.5}, {128, 0.5, -0.419, -0.081}};

// Returns null if no tint is defined for the frame's format.
const SmChannels* FindChannels(const CmImage& frame) {
    switch (frame.GetColorFormat()) {
        case SmColorFormat::RGB24:
        case SmColorFormat::RGB32:
        case SmColorFormat::RGBA:
            return &RedFirst;
        case SmColorFormat::BGR24:
        case SmColorFormat::BGR32:
        case SmColorFormat::BGRA:
            return &BlueFirst;
        case SmColorFormat::NV12:
            return nullptr;
        default:
            break;
    }
    switch (frame.GetAttributes().subColorFormat) {
        case SmSubColorFormat::JFIF:
            return &JFIF;
        case SmSubColorFormat::BT601:
            return &BT601;
        case SmSubColorFormat::FullRange:
            return &FullRange;
        default:
            return nullptr;
    }
}

}  // namespace

CmSemitransparentMaskOverlay::CmSemitransparentMaskOverlay(const CmImage& mask, std::uint8_t red, std::uint8_t green,
                                                           std::uint8_t blue, std::uint8_t opacity)
    : CmBaseOverlayTransformation(SmOverlayPlacement()),
      mMask(mask),
      mRed(red),
      mGreen(green),
      mBlue(blue),
      mOpacity(opacity) {}

std::unique_ptr<ImImageOverlayTransformation> CmSemitransparentMaskOverlay::CloneOverlay() const {
    return ReleaseClone(std::make_unique<CmSemitransparentMaskOverlay>(mMask, mRed, mGreen, mBlue, mOpacity));
}

NmPixels::SmTint CmSemitransparentMaskOverlay::GetTint(const CmImage& frame) const {
    const CmStandardImageAttributes &image = frame.GetAttributes(), &mask = mMask.GetAttributes();
    if (image.interlacing != SmInterlacing::Progressive || mask.interlacing != SmInterlacing::Progressive)
        NM_THROW(CmIntegrityError, "Mask cannot be interlaced and cannot be applied to interlaced images",
                 CmIntegrityErrorCode::OutOfRange);
    if (!(image.orientation == mask.orientation))
        NM_THROW(CmIntegrityError, "Image and mask do not agree on orientation", CmIntegrityErrorCode::OutOfRange);
    if (!mMask.IsValid()) NM_THROW(CmIntegrityError, "No valid image data", CmIntegrityErrorCode::InvalidState);
    const SmChannels* const channels = FindChannels(frame);
    if (channels == nullptr)
        NM_THROW(CmIntegrityError, "Mask cannot be applied to the given color format",
                 CmIntegrityErrorCode::OutOfRange);
    NmPixels::SmTint tint{(255u - mOpacity) * 65536u / 255u, {0, 0, 0, mOpacity}};
    for (int i = 0; i < 3; ++i) {
        const SmChannel& channel = (*channels)[i];
        const double value = channel.offset + channel.red * mRed + channel.green * mGreen + channel.blue * mBlue;
        tint.colour[i] = static_cast<std::uint8_t>(value * mOpacity / 255 + 0.499);
    }
    return tint;
}

void CmSemitransparentMaskOverlay::Execute(CmImage& image) {
    // Writing to shared pixels would copy them first, so tinting into a new image is cheaper.
    if (image.IsShared()) return CmBaseImageTransformation::Execute(image);
    TintPlanes(image, image, GetTint(image));
}

void CmSemitransparentMaskOverlay::Execute(const CmImage& input, CmImage& output) {
    if (&input == &output) return Execute(output);
    const NmPixels::SmTint tint = GetTint(input);
    output.ResetIfShared();
    output.Allocate(input.GetWidth(), input.GetHeight(), input.GetColorFormat());
    output.CopyDescription(input);
    TintPlanes(input, output, tint);
}

namespace {

constexpr std::uint32_t NoCell = UINT32_MAX;

// Returns the mask column for a sample, or NoCell if the sample is never tinted.
std::uint32_t GetColumn(std::uint32_t x, std::uint32_t width, std::uint32_t cells, bool isPacked) {
    if (!isPacked) {
        for (const std::uint32_t group : {8u, 4u, 2u})
            if ((width + group - 1) / group == cells) return x < width / group * group ? x / group : NoCell;
        // The mask is as wide as the luma plane, and this is a chroma plane of half that width.
        if (width != cells && (width == cells / 2 || width == (cells + 1) / 2)) return 2 * x;
    }
    return x * cells / width;
}

// Adjacent samples that belong to the same mask column.
struct SmRun {
    std::uint32_t begin, end, column;
};

// Expands rows of the mask to one byte for each sample.
class CmMarks {
public:
    CmMarks(const CmPlane& mask, std::uint32_t width, bool isPacked)
        : mMask(mask),
          mWidth(width),
          mCells(static_cast<std::uint32_t>(mask.width)),
          mMarks(2 * width + sizeof(std::uint64_t)) {
        // Runs of one or two samples would be slow. They occur if the mask is as wide as the plane, half as wide or
        // twice as wide. For these widths, the kernels give the same columns as GetColumn.
        const bool isSimpleRatio = mCells == width || 2 * mCells == width || mCells == 2 * width;
        if (isSimpleRatio && mCells > 1 && mask.pixelStride == 1) return;
        for (std::uint32_t x = 0; x < width; ++x) {
            const std::uint32_t column = GetColumn(x, width, mCells, isPacked);
            if (mRuns.empty() || mRuns.back().column != column) mRuns.push_back({x, x, column});
            ++mRuns.back().end;
        }
    }

    // Returns one byte for each sample, which is 0 if the sample is not tinted. The result is valid until the next
    // call.
    const std::uint8_t* Spread(std::uint32_t row) {
        const std::uint8_t* const cells = mMask.GetPixelAddress(0, row);
        const NmPixels::SmTarget marks{mMarks.data(), 0, mWidth, 1}, unused{marks.data + mWidth, 0, mWidth, 1};
        if (!mRuns.empty())
            SpreadRuns(cells);
        else if (mCells < mWidth)
            NmPixels::ExpandChroma({cells, 0, mCells, 1}, marks);
        else if (mCells > mWidth)
            NmPixels::SplitPairs({cells, 0, mWidth, 1}, marks, unused);
        else
            return cells;
        return marks.data;
    }

private:
    void SpreadRuns(const std::uint8_t* cells) {
        // Local copies, because the compiler must assume that writing bytes changes the members.
        std::uint8_t* const marks = mMarks.data();
        const std::uint64_t stride = mMask.pixelStride;
        for (const SmRun run : mRuns) {
            const std::uint64_t eight = run.column != NoCell && cells[run.column * stride] != 0 ? UINT64_MAX : 0;
            // The last write may go past the end of the run. The next run overwrites that.
            for (std::uint32_t x = run.begin; x < run.end; x += sizeof eight)
                std::memcpy(marks + x, &eight, sizeof eight);
        }
    }

    const CmPlane& mMask;
    const std::uint32_t mWidth, mCells;
    std::vector<SmRun> mRuns;          // Empty if a kernel expands the rows.
    std::vector<std::uint8_t> mMarks;  // Has room after the row for writes past its end, and for a second row.
};

void TintPlane(const CmPlane& mask, const CmPlane& source, const CmWriteablePlane& target, SmPixel pixel,
               const NmPixels::SmTint& tint) {
    const NmPixels::SmSource from = ToPixelRows(source, pixel);
    const NmPixels::SmTarget to = ToPixelRows(target, pixel);
    const auto cellRows = static_cast<std::uint32_t>(mask.height);
    CmMarks marks(mask, to.width, pixel != SmPixel::One);
    // Tints all rows that belong to the same mask row.
    for (std::uint32_t begin = 0, end; begin < to.height; begin = end) {
        const std::uint32_t row = begin * cellRows / to.height;
        end = ((row + 1) * to.height + cellRows - 1) / cellRows;
        const std::uint32_t rows = end - begin;
        NmPixels::Tint({from.Row(begin), from.step, from.width, rows}, {marks.Spread(row), 0, to.width, rows},
                       {to.Row(begin), to.step, to.width, rows}, pixel, tint);
    }
}

}  // namespace

void CmSemitransparentMaskOverlay::TintPlanes(const CmImage& input, CmImage& output,
                                              const NmPixels::SmTint& tint) const {
    const CmPlane& mask = mMask.Allocator().GetPlane(0);
    const SmColorFormat format = output.GetColorFormat();
    for (std::uint64_t i = 0; i < output.Allocator().GetPlaneCount(); ++i) {
        const CmWriteablePlane& target = output.Allocator().GetWriteablePlane(i);
        const CmPlane& source = input.Allocator().GetPlane(i);
        if (IsYCbCrOrGray(format)) {
            TintPlane(mask, source, target, SmPixel::One, {tint.weight, {tint.colour[i]}});
            continue;
        }
        // An unused fourth byte is tinted like the others, but alpha is kept.
        const SmPixel pixel = HasAlpha(format)          ? SmPixel::ThreeOfFour
                              : target.pixelStride == 4 ? SmPixel::Four
                                                        : SmPixel::Three;
        TintPlane(mask, source, target, pixel, tint);
    }
}

}  // namespace NmMediaProcessing
