#include "MediaProcessing/VideoDecoderBase/PicturePlanes.h"

#include <algorithm>
#include <array>

#include "MediaProcessing/Image/PlaneRows.h"

namespace NmMediaProcessing {
namespace {

struct SmStretch {
    std::uint32_t start;  // In the target.
    std::uint32_t sourceLength, targetLength;
};

// Splits the width or height of a plane into two stretches. In the first, each target sample covers `divisor` source
// samples. The second is the last target sample if fewer source samples are left for it; otherwise it is empty.
std::array<SmStretch, 2> SplitSide(std::uint32_t source, std::uint32_t target, std::uint32_t divisor) {
    const std::uint32_t whole = std::min(source / divisor, target);
    return {{{0, whole * divisor, whole}, {whole, source - whole * divisor, target - whole}}};
}

}  // namespace

SmColorFormat ToColorFormat(NmPlatform::SmChroma chroma) {
    switch (chroma) {
        case NmPlatform::SmChroma::Planar420:
            return SmColorFormat::YCbCr420_Planar;
        case NmPlatform::SmChroma::Planar422:
            return SmColorFormat::YCbCr422_Planar;
        case NmPlatform::SmChroma::Planar444:
            return SmColorFormat::YCbCr444_Planar;
        case NmPlatform::SmChroma::Gray:
            break;
    }
    return SmColorFormat::Gray;
}

NmPixels::SmTargetPlanes AllocatePlanes(CmImage& image, std::uint32_t width, std::uint32_t height,
                                        SmColorFormat format) {
    image.ResetIfShared();
    image.Allocate(width, height, format, image.GetAlignmentToKeep());
    return GetWriteablePlanes(image);
}

NmPixels::SmTargetPlanes GetWriteablePlanes(CmImage& image) {
    ImImageMemoryAllocation& memory = image.Allocator();
    NmPixels::SmTargetPlanes planes;
    planes.y = ToByteRows(memory.GetWriteablePlane(0));
    if (memory.GetPlaneCount() == 1) return planes;
    planes.cb = ToByteRows(memory.GetWriteablePlane(1));
    planes.cr = ToByteRows(memory.GetWriteablePlane(2));
    return planes;
}

void CmPlaneScaler::Scale(const NmPixels::SmSource& source, const NmPixels::SmTarget& target) {
    using namespace NmPixels;
    if (source.width == target.width && source.height == target.height) return Copy(source, target);
    mScratch.resize(std::max(
        mScratch.size(),
        ResizeScratch({source.width, source.height}, {target.width, target.height}, SmPixel::One, SmFilter::Area)));
    Resize(source, target, SmPixel::One, SmFilter::Area, mScratch.data());
}

void CmPlaneScaler::ToImage(const NmPixels::SmSourcePlanes& planes, SmColorFormat format, std::uint32_t divisor,
                            SmMatrixChange change, CmImage& image) {
    const NmPixels::SmTargetPlanes targets =
        AllocatePlanes(image, std::max(planes.y.width / divisor, 1u), std::max(planes.y.height / divisor, 1u), format);
    const bool fullRange = change == SmMatrixChange::FromFullRangeBT709;
    const bool changes = change != SmMatrixChange::None && format != SmColorFormat::Gray;
    if (changes && divisor == 1) return NmPixels::ToBT601(planes, fullRange, targets);  // One pass instead of two.
    Reduce(planes.y, targets.y, divisor);
    if (format == SmColorFormat::Gray) return;
    Reduce(planes.cb, targets.cb, divisor);
    Reduce(planes.cr, targets.cr, divisor);
    if (changes) NmPixels::ToBT601(targets, fullRange, targets);
}

// Every target sample covers a square of divisor x divisor samples, or what the source has of it. Source samples beyond
// the last square are left out.
void CmPlaneScaler::Reduce(const NmPixels::SmSource& source, const NmPixels::SmTarget& target, std::uint32_t divisor) {
    for (const SmStretch& rows : SplitSide(source.height, target.height, divisor)) {
        for (const SmStretch& columns : SplitSide(source.width, target.width, divisor)) {
            if (rows.targetLength == 0 || columns.targetLength == 0) continue;
            Scale({source.Row(rows.start * divisor) + columns.start * divisor, source.step, columns.sourceLength,
                   rows.sourceLength},
                  {target.Row(rows.start) + columns.start, target.step, columns.targetLength, rows.targetLength});
        }
    }
}

}  // namespace NmMediaProcessing
