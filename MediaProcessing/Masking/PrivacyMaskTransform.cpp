#include "MediaProcessing/Masking/PrivacyMaskTransform.h"

#include <algorithm>
#include <utility>
#include <vector>

#include "MediaProcessing/Image/ImageBufferHelpers.h"
#include "MediaProcessing/Image/Operations/ImageColorFormatConvert.h"
#include "MediaProcessing/Image/PlaneRows.h"
#include "Primitives/Error/Error.h"
#include "Primitives/Pixels/Areas.h"

namespace NmMediaProcessing {
namespace {

using Blurry = CmPrivacyMaskGridDefinition::Blurry;
using Solid = CmPrivacyMaskGridDefinition::Solid;
using CmPlane = ImImageMemoryAllocation::CmPlane;
using NmPixels::SmBand;
using NmPixels::SmPixel;
using NmPixels::SmRange;

// The mask's grid as it lies over one plane of a stored picture.
class CmStoredGrid {
public:
    CmStoredGrid(const CmPrivacyMaskLayout& mask, SmImageOrientation orientation, const CmPlane& plane)
        : mUprightColumns(mask.GetSize().first),
          mUprightRows(mask.GetSize().second),
          mOrientation(orientation),
          mCellWidth(static_cast<double>(plane.width) / static_cast<double>(GetColumnCount())),
          mCellHeight(static_cast<double>(plane.height) / static_cast<double>(GetRowCount())) {}

    std::uint64_t GetColumnCount() const { return mOrientation.IsOnItsSide() ? mUprightRows : mUprightColumns; }
    std::uint64_t GetRowCount() const { return mOrientation.IsOnItsSide() ? mUprightColumns : mUprightRows; }

    SmMaskRectangle ToStored(const SmMaskRectangle& area) const {
        return NmMediaProcessing::ToStored(area, mUprightColumns, mUprightRows, mOrientation);
    }

    // These take inclusive bounds in stored cells. The result can be empty if there are more cells than pixels.
    SmRange GetPixelColumns(std::uint64_t left, std::uint64_t right) const { return Scale(left, right, mCellWidth); }
    SmRange GetPixelRows(std::uint64_t top, std::uint64_t bottom) const { return Scale(top, bottom, mCellHeight); }

private:
    static SmRange Scale(std::uint64_t first, std::uint64_t last, double cellSize) {
        const auto edge = [=](std::uint64_t cell) {
            return static_cast<std::uint32_t>(static_cast<double>(cell) * cellSize + 0.5);
        };
        return {edge(first), edge(last + 1)};
    }

    const std::uint64_t mUprightColumns, mUprightRows;
    const SmImageOrientation mOrientation;
    const double mCellWidth, mCellHeight;
};

SmPixel GetSupportedPixelKind(const CmPlane& plane) {
    const auto pixel = GetPixelKind(plane);
    if (!pixel) NM_THROW(NmError::CmError, "Unsupported image format");
    return *pixel;
}

// Returns the side of the square box to blur this plane with. Level 100 is a quarter of the picture's shorter side. The
// size is odd, so that the box has a centre.
std::uint32_t GetBoxSize(const Blurry& method, const CmImage& image, const CmPlane& plane) {
    const std::uint64_t width = image.GetWidth(), height = image.GetHeight();
    const std::uint64_t size = (method.GetLevel() * (std::min(width, height) / 4) / 100) | 1;
    // In a subsampled plane, the box must cover at least the same part of the picture in both directions.
    const auto scale = [size](std::uint64_t planeSide, std::uint64_t side) {
        return (size * planeSide + side - 1) / side;
    };
    return static_cast<std::uint32_t>(std::max(scale(plane.width, width), scale(plane.height, height)) | 1);
}

// Returns the pixels of a plane to blur for each box size, as one band for each row of cells. Box sizes with nothing to
// blur are left out.
std::map<std::uint32_t, std::vector<SmBand>> FindBlurredBands(const CmPrivacyMaskLayout& mask, bool skipRemovable,
                                                              const CmImage& image, const CmPlane& plane) {
    const CmStoredGrid grid(mask, image.GetAttributes().orientation, plane);
    std::map<std::uint32_t, std::vector<SmBand>> bandsBySize;
    for (const auto& method : mask.GetMethods(Blurry::Type, skipRemovable)) {
        const std::uint32_t boxSize = GetBoxSize(static_cast<const Blurry&>(*method), image, plane);
        if (boxSize == 1) continue;
        std::vector<SmBand>& bands = bandsBySize[boxSize];
        bands.resize(grid.GetRowCount());
        for (const SmMaskRectangle& upright : mask.GetAreas(method->GetSelector())) {
            const SmMaskRectangle area = grid.ToStored(upright);
            const SmRange columns = grid.GetPixelColumns(area.left, area.right);
            if (columns.GetLength() == 0) continue;
            for (std::uint64_t row = area.top; row <= area.bottom; ++row) {
                bands[row].rows = grid.GetPixelRows(row, row);
                bands[row].columns.push_back(columns);
            }
        }
    }
    for (auto& [boxSize, bands] : bandsBySize)
        std::erase_if(bands, [](const SmBand& band) { return band.rows.GetLength() == 0; });
    std::erase_if(bandsBySize, [](const auto& entry) { return entry.second.empty(); });
    return bandsBySize;
}

SmRange Unite(SmRange a, SmRange b) {
    return a.GetLength() == 0 ? b : SmRange{std::min(a.begin, b.begin), std::max(a.end, b.end)};
}

// Returns the first three components in the order of the format's bytes or planes, and an opaque fourth.
NmPixels::SmColor ConvertColor(const Solid& method, SmColorFormat format, SmSubColorFormat subFormat) {
    CmImage source, converted;
    source.Allocate(1, 1, SmColorFormat::RGB24);
    const std::uint8_t rgb[] = {method.GetRed(), method.GetGreen(), method.GetBlue()};
    std::copy_n(rgb, 3, source.Allocator().GetWriteablePlane(0).GetData());
    CmImageColorFormatConvert(format, 0).Execute(source, converted);

    NmPixels::SmColor color{0, 0, 0, 255};
    const ImImageMemoryAllocation& planes = converted.Allocator();
    if (planes.GetPlaneCount() > 1)
        for (std::uint64_t i = 0; i < 3; ++i) color[i] = *planes.GetPlane(i).GetData();
    else
        std::copy_n(planes.GetPlane(0).GetData(), planes.GetPlane(0).bytesPerPixel > 1 ? 3 : 1, color.begin());

    // The conversion always gives BT.601. Only black is corrected for the picture's own range.
    if (converted.GetAttributes().subColorFormat != subFormat && (rgb[0] | rgb[1] | rgb[2]) == 0)
        color[0] = subFormat == SmSubColorFormat::BT601 ? 16 : 0;
    return color;
}

}  // namespace

CmPrivacyMaskTransform::CmPrivacyMaskTransform(CmPrivacyMaskLayout mask, bool skipRemovable)
    : mMask(std::move(mask)), mSkipRemovable(skipRemovable) {}

std::unique_ptr<ImImageTransformation> CmPrivacyMaskTransform::Clone() const {
    return ReleaseClone(std::make_unique<CmPrivacyMaskTransform>(mMask, mSkipRemovable));
}

void CmPrivacyMaskTransform::Execute(CmImage& image) {
    if (!image.IsValid())
        NM_THROW(NmError::CmIntegrityError, "No valid source image data", NmError::CmIntegrityErrorCode::InvalidState);
    if (!mMask.HasAreas()) return;
    Blur(image);
    FillSolids(image);
}

void CmPrivacyMaskTransform::Blur(CmImage& image) {
    if (mMask.GetMethods(Blurry::Type, mSkipRemovable).empty()) return;
    if (image.GetColorFormat() == SmColorFormat::NV12) return BlurNV12(image);
    // Blurred luma does not hide a person if the colours of the clothes stay sharp.
    for (std::uint64_t index = 0; index < image.Allocator().GetPlaneCount(); ++index) BlurPlane(image, index);
}

// The kernels cannot blur the pairs of chroma samples, so this blurs a copy that has them in separate planes.
void CmPrivacyMaskTransform::BlurNV12(CmImage& image) {
    CmImage copy;
    CmImageColorFormatConvert(SmColorFormat::YCbCr420_Planar, 0).Execute(image, copy);
    Blur(copy);
    const ImImageMemoryAllocation& planes = copy.Allocator();
    CmImageBufferHelpers::CopyPlaneContents(planes.GetPlane(0), image.Allocator().GetWriteablePlane(0));
    const auto& pairs = image.Allocator().GetWriteablePlane(1);
    NmPixels::JoinPairs(ToPixelRows(planes.GetPlane(1), SmPixel::One), ToPixelRows(planes.GetPlane(2), SmPixel::One),
                        {pairs.GetData(), static_cast<std::ptrdiff_t>(pairs.rowStride),
                         static_cast<std::uint32_t>(pairs.width), static_cast<std::uint32_t>(pairs.height)});
}

void CmPrivacyMaskTransform::BlurPlane(CmImage& image, std::uint64_t index) {
    const auto bandsBySize = FindBlurredBands(mMask, mSkipRemovable, image, image.Allocator().GetPlane(index));
    if (bandsBySize.empty()) return;
    const SmPixel pixel = GetSupportedPixelKind(image.Allocator().GetPlane(index));
    const NmPixels::SmTarget plane = ToPixelRows(image.Allocator().GetWriteablePlane(index), pixel);

    // BoxMean must read the original pixels, not those that another box size has already blurred. All pixels that it
    // may read are therefore copied first.
    NmPixels::SmReach reach;
    for (const auto& [boxSize, bands] : bandsBySize) {
        const NmPixels::SmReach own = NmPixels::GetBoxMeanReach({plane.width, plane.height}, boxSize, bands);
        reach = {Unite(reach.columns, own.columns), Unite(reach.rows, own.rows)};
    }
    const std::uint64_t step = CmImageBufferHelpers::RoundUpToMultiple(plane.width * BytesPerPixel(pixel), 64);
    const std::uint32_t largestBox = bandsBySize.rbegin()->first;
    std::uint8_t* const memory =
        GetScratchBuffer(step * plane.height + NmPixels::BoxMeanScratch(plane.width, pixel, largestBox));
    const NmPixels::SmTarget original{memory, static_cast<std::ptrdiff_t>(step), plane.width, plane.height};
    const SmRange bytes{reach.columns.begin * BytesPerPixel(pixel), reach.columns.end * BytesPerPixel(pixel)};
    NmPixels::Copy(Crop(plane, SmPixel::One, bytes, reach.rows), Crop(original, SmPixel::One, bytes, reach.rows));

    for (const auto& [boxSize, bands] : bandsBySize)
        NmPixels::BoxMean(original, plane, pixel, boxSize, bands, memory + step * plane.height);
}

void CmPrivacyMaskTransform::FillSolids(CmImage& image) {
    const auto methods = mMask.GetMethods(Solid::Type, mSkipRemovable);
    if (methods.empty()) return;
    UpdateSolidColors(image.GetColorFormat(), image.GetAttributes().subColorFormat);
    for (std::uint64_t index = 0; index < image.Allocator().GetPlaneCount(); ++index) {
        const auto& plane = image.Allocator().GetWriteablePlane(index);
        const SmPixel pixel = GetSupportedPixelKind(plane);
        const NmPixels::SmTarget target = ToPixelRows(plane, pixel);
        const CmStoredGrid grid(mMask, image.GetAttributes().orientation, plane);
        for (const auto& method : methods) {
            NmPixels::SmColor color = mSolidColors.at(method->GetSelector());
            color[0] = color[index];
            for (const SmMaskRectangle& upright : mMask.GetAreas(method->GetSelector())) {
                const SmMaskRectangle area = grid.ToStored(upright);
                const SmRange columns = grid.GetPixelColumns(area.left, area.right);
                const SmRange rows = grid.GetPixelRows(area.top, area.bottom);
                if (columns.GetLength() != 0 && rows.GetLength() != 0)
                    NmPixels::FillPixels(Crop(target, pixel, columns, rows), pixel, color);
            }
        }
    }
}

void CmPrivacyMaskTransform::UpdateSolidColors(SmColorFormat format, SmSubColorFormat subFormat) {
    if (format == mColorFormat && subFormat == mSubColorFormat) return;
    std::map<std::uint8_t, NmPixels::SmColor> colors;
    for (const auto& method : mMask.GetMethods(Solid::Type, false))
        colors[method->GetSelector()] = ConvertColor(static_cast<const Solid&>(*method), format, subFormat);
    mSolidColors = std::move(colors);
    mColorFormat = format;
    mSubColorFormat = subFormat;
}

}  // namespace NmMediaProcessing
