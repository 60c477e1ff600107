/*
 * Fits an image to a mapped texture in stages: NV12 becomes planar 4:2:0, then the picture is
 * scaled to the size of plane 0, then it is copied or converted into the texture's format. The
 * first two stages call WriteTexturePixels again with their result, so later stages can rely on
 * what earlier ones settled. Gray and packed conversions get a view of the texture's memory as
 * their output. ReadTexturePixels goes the other way, plane by plane and without scaling.
 */
#include "MediaProcessing/DxSurface/TexturePixels.h"

#include "MediaProcessing/Image/Operations/ImageColorFormatConvert.h"
#include "MediaProcessing/Image/PlaneRows.h"
#include "MediaProcessing/Image/StaticImageAllocator.h"
#include "Primitives/PixelMemory/PixelMemory.h"

namespace NmMediaProcessing {

using NmPixels::SmPixel;
using NmPixels::SmSource;
using NmPixels::SmTarget;
using NmPlatform::SmTextureFormat;
using NmPlatform::TexturePlanes;

namespace {

constexpr std::uint64_t AnyAlignment = 0;

void ScaleRows(const SmSource& source, const SmTarget& target, SmPixel pixel) {
    // Linear scaling skips rows and columns when it shrinks a picture, which makes small text unreadable.
    const bool shrinks = target.width < source.width && target.height < source.height;
    const auto filter = shrinks ? NmPixels::SmFilter::Area : NmPixels::SmFilter::Linear;
    const NmPixels::CmPixelMemory scratch(
        NmPixels::ResizeScratch({source.width, source.height}, {target.width, target.height}, pixel, filter), 64);
    NmPixels::Resize(source, target, pixel, filter, scratch.GetData());
}

// Doubling the step visits every second row. Rounding gives field 0 the extra row of an odd
// height: of 5 rows it gets (5 + 1 - 0) / 2 = 3, and field 1 gets (5 + 1 - 1) / 2 = 2.
template <class Byte>
NmPixels::SmRows<Byte> GetField(const NmPixels::SmRows<Byte>& rows, std::uint32_t firstRow) {
    return {rows.Row(firstRow), 2 * rows.step, rows.width, (rows.height + 1 - firstRow) / 2};
}

// Scales plane by plane. Interleaved fields are scaled one by one, so that they do not mix.
CmImage Scale(const CmImage& image, std::uint32_t width, std::uint32_t height) {
    const SmInterlacing interlacing = image.GetAttributes().interlacing;
    const bool isInterleaved =
        interlacing == SmInterlacing::InterleavedTopFirst || interlacing == SmInterlacing::InterleavedBottomFirst;
    CmImage scaled;
    scaled.Allocate(width, height, image.GetColorFormat());
    // WriteTexturePixels later reads the sub colour format from this scaled copy, so the
    // attributes must travel with the pixels.
    scaled.SetAttributes(image.GetAttributes());
    for (std::uint64_t i = 0; i < scaled.Allocator().GetPlaneCount(); ++i) {
        const SmPixel pixel = GetWholePixelKind(image.Allocator().GetPlane(i)).value();
        const SmSource source = ToPixelRows(image.Allocator().GetPlane(i), pixel);
        const SmTarget target = ToPixelRows(scaled.Allocator().GetWriteablePlane(i), pixel);
        // A plane of one row is scaled whole, because its second field would have (1 + 1 - 1) / 2
        // = 0 rows.
        if (isInterleaved && source.height > 1 && target.height > 1) {
            ScaleRows(GetField(source, 0), GetField(target, 0), pixel);
            ScaleRows(GetField(source, 1), GetField(target, 1), pixel);
        } else {
            ScaleRows(source, target, pixel);
        }
    }
    return scaled;
}

// Plane 0 is copied as it is, and the two chroma planes are interleaved into plane 1. The
// conversion asks for BT601 because that is what the caller reports as written.
void WriteNV12(const CmImage& image, const TexturePlanes& planes) {
    CmImage planar;
    CmImageColorFormatConvert(SmColorFormat::YCbCr420_Planar, SmSubColorFormat::BT601, AnyAlignment)
        .Execute(image, planar);
    const ImImageMemoryAllocation& source = planar.Allocator();
    NmPixels::Copy(ToByteRows(source.GetPlane(0)), planes[0]);
    NmPixels::JoinPairs(ToByteRows(source.GetPlane(1)), ToByteRows(source.GetPlane(2)), planes[1]);
}

}  // namespace

CmImage ViewTexturePixels(SmColorFormat format, const SmTarget& plane) {
    return CmImage(std::make_unique<CmStaticImageAllocator>(plane.width, plane.height, format, plane.step, plane.data));
}

SmSubColorFormat WriteTexturePixels(const CmImage& image, SmTextureFormat format, const TexturePlanes& planes) {
    if (image.GetColorFormat() == SmColorFormat::NV12) {
        CmImage planar;
        CmImageColorFormatConvert(SmColorFormat::YCbCr420_Planar, AnyAlignment).Execute(image, planar);
        return WriteTexturePixels(planar, format, planes);
    }
    // Scaling comes first: the planes of a decoded picture have fewer bytes than its BGRA form.
    if (image.GetWidth() != planes[0].width || image.GetHeight() != planes[0].height)
        return WriteTexturePixels(Scale(image, planes[0].width, planes[0].height), format, planes);

    if (format == SmTextureFormat::NV12) {
        WriteNV12(image, planes);
        return SmSubColorFormat::BT601;
    }
    // Plane 0 of such an image already is the gray picture, so its values keep the image's sub
    // colour format.
    if (format == SmTextureFormat::Gray && IsYCbCrOrGray(image.GetColorFormat())) {
        NmPixels::Copy(ToByteRows(image.Allocator().GetPlane(0)), planes[0]);
        return image.GetAttributes().subColorFormat;
    }
    if (format == SmTextureFormat::Gray) {
        CmImage view = ViewTexturePixels(SmColorFormat::Gray, planes[0]);
        CmImageColorFormatConvert(SmColorFormat::Gray, SmSubColorFormat::JFIF, AnyAlignment).Execute(image, view);
        return SmSubColorFormat::JFIF;
    }
    // After NV12 and Gray, each format other than RGBA is written as BGRA.
    const SmColorFormat packed = format == SmTextureFormat::RGBA ? SmColorFormat::RGBA : SmColorFormat::BGRA;
    CmImage view = ViewTexturePixels(packed, planes[0]);
    CmImageColorFormatConvert(packed, AnyAlignment).Execute(image, view);
    return image.GetAttributes().subColorFormat;
}

void ReadTexturePixels(const TexturePlanes& planes, SmColorFormat format, CmImage& image) {
    // Images can share their planes, so shared ones are let go before the copies below could
    // change them for other holders.
    image.ResetIfShared();
    image.Allocate(planes[0].width, planes[0].height, format);
    for (std::uint64_t i = 0; i < image.Allocator().GetPlaneCount(); ++i) {
        const SmTarget target = ToByteRows(image.Allocator().GetWriteablePlane(i));
        // The extent comes from the image's plane in bytes, while planes[0].width counts pixels: a
        // BGRA row of 100 pixels copies 400 bytes.
        NmPixels::Copy({planes[i].data, planes[i].step, target.width, target.height}, target);
    }
}

}  // namespace NmMediaProcessing
