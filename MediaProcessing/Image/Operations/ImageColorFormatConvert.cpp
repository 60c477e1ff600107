/*
 * Converts images between packed RGB layouts, planar YCbCr and gray, and between YCbCr
 * sub-formats. Execute shares the pixels if they are already as wanted, changes them in place
 * where that is possible, and otherwise writes a new image. Where only one side has chroma of half
 * the height, GetGroups pairs the rows so that interlaced fields do not mix. The sub-format of the
 * input selects the matrix for reading, and mSubFormat the one for writing. A new image gets its
 * description after its pixels, and then the sub-format that the conversion gave it.
 */
#include "MediaProcessing/Image/Operations/ImageColorFormatConvert.h"

#include <string>

#include "MediaProcessing/Image/ImageBufferHelpers.h"
#include "MediaProcessing/Image/Operations/ChromaRows.h"
#include "MediaProcessing/Image/PlaneRows.h"
#include "MediaProcessing/Image/ReferenceCountingImageAllocator.h"
#include "Primitives/Error/Error.h"

namespace NmMediaProcessing {

using NmError::CmIntegrityError;
using NmError::CmIntegrityErrorCode;
using NmPixels::SmFourth;
using NmPixels::SmMatrix;
using NmPixels::SmPixel;
using NmPixels::SmSamples;
using CmPlane = ImImageMemoryAllocation::CmPlane;
using CmWriteablePlane = ImImageMemoryAllocation::CmWriteablePlane;

namespace {

// Also writes unused fourth bytes, because new images are made of recycled memory that still holds old pictures.
SmPixel GetPackedPixel(SmColorFormat format) { return HasFourBytePixels(format) ? SmPixel::Four : SmPixel::Three; }

// Relies on the enumerators from JFIF to FullRange being contiguous. NotApplicable has to lie
// outside of them.
bool IsSubFormat(SmSubColorFormat format) {
    return format >= SmSubColorFormat::JFIF && format <= SmSubColorFormat::FullRange;
}

// The cast needs both enumerations to use the same numbers. Callers check IsSubFormat first,
// because NotApplicable has no matrix.
SmMatrix GetMatrix(SmSubColorFormat format) { return static_cast<SmMatrix>(format); }

// Unless the chroma has half the height, all rows form one group.
std::vector<SmChromaGroup> GetGroups(const CmImage& image, bool hasHalfHeight) {
    const auto height = static_cast<std::uint32_t>(image.GetHeight());
    if (!hasHalfHeight) return {{{0, 1, height}, {0, 1, height}}};
    // The orientation matters for stacked fields with an odd number of rows: if the picture is
    // upside down, the shorter field is stored first.
    const CmStandardImageAttributes& attributes = image.GetAttributes();
    return GetChromaGroups(height, attributes.interlacing, attributes.orientation);
}

// Returns the rows of one group in all planes. Gray images have no chroma planes.
template <class Planes, class GetPlane>
Planes SelectPlanes(std::uint64_t planeCount, const SmChromaGroup& group, GetPlane getPlane) {
    // The planes returned for a gray image keep default chroma rows, so the conversions have to
    // accept planes without chroma.
    Planes planes;
    planes.y = SelectRows(ToPixelRows(getPlane(0), SmPixel::One), group.luma);
    if (planeCount == 1) return planes;
    planes.cb = SelectRows(ToPixelRows(getPlane(1), SmPixel::One), group.chroma);
    planes.cr = SelectRows(ToPixelRows(getPlane(2), SmPixel::One), group.chroma);
    return planes;
}

using RangeScaling = void (*)(const NmPixels::SmSource&, const NmPixels::SmTarget&, SmSamples) noexcept;

// Returns null if both ranges are the same, or if scaling the samples is not enough to convert them.
RangeScaling FindRangeScaling(SmSubColorFormat from, SmSubColorFormat to) {
    // Both sub-formats use the same matrix and differ only in their range, so each sample can be
    // scaled on its own. Other pairs have to go through RGB.
    if (from == SmSubColorFormat::BT601 && to == SmSubColorFormat::JFIF) return NmPixels::ExpandRange;
    if (from == SmSubColorFormat::JFIF && to == SmSubColorFormat::BT601) return NmPixels::CompressRange;
    return nullptr;
}

// Luma and chroma need different scaling, because BT.601 limits luma to 16 to 235 and chroma to 16
// to 240.
SmSamples GetSamples(std::uint64_t plane) { return plane == 0 ? SmSamples::Luma : SmSamples::Chroma; }

// Source and target may be the same plane, which is how samples are scaled in place.
void ScaleRange(RangeScaling scale, const CmPlane& source, const CmWriteablePlane& target, std::uint64_t index) {
    scale(ToPixelRows(source, SmPixel::One), ToPixelRows(target, SmPixel::One), GetSamples(index));
}

// Writes the chroma planes of an output of the same size and another subsampling.
void ResampleChroma(const CmImage& input, CmImage& output) {
    const SmColorFormat from = input.GetColorFormat(), to = output.GetColorFormat();
    const bool reduces = to == SmColorFormat::YCbCr420_Planar, expands = from == SmColorFormat::YCbCr420_Planar;
    // Rows have to be grouped only if exactly one side has chroma of half the height. Between
    // 4:2:2 and 4:4:4, the chroma rows correspond one to one.
    const std::vector<SmChromaGroup> groups = GetGroups(input, reduces != expands);
    // Starts after the luma, which the caller provides. A gray output has no further planes, so
    // nothing happens.
    for (std::uint64_t i = 1; i < output.Allocator().GetPlaneCount(); ++i) {
        const CmWriteablePlane& target = output.Allocator().GetWriteablePlane(i);
        if (from == SmColorFormat::Gray) {
            // 128 is the neutral chroma value, so the picture stays gray.
            CmImageBufferHelpers::FillPlaneContents(128, target);
            continue;
        }
        const NmPixels::SmSource all = ToPixelRows(input.Allocator().GetPlane(i), SmPixel::One);
        const NmPixels::SmTarget wanted = ToPixelRows(target, SmPixel::One);
        for (const SmChromaGroup& group : groups) {
            // The side with half the height uses the chroma rows of the group, and the other side
            // the luma rows. For 4:2:0 to 4:4:4, one source row thus serves two target rows.
            const NmPixels::SmSource source = SelectRows(all, expands ? group.chroma : group.luma);
            const NmPixels::SmTarget rows = SelectRows(wanted, reduces ? group.chroma : group.luma);
            // Compares the whole planes, not the rows of the group. One smaller dimension is
            // enough to expand: 4:2:0 to 4:2:2 keeps the width but needs more rows. Planes of
            // equal size go to ReduceChroma.
            if (all.width < wanted.width || all.height < wanted.height)
                NmPixels::ExpandChroma(source, rows);
            else
                NmPixels::ReduceChroma(source, rows);
        }
    }
}

// The location is passed in, so that the error names the conversion that was called and not this
// helper.
void RequireNoSubFormat(const CmImage& input, const std::string& location) {
    if (input.GetAttributes().subColorFormat != SmSubColorFormat::NotApplicable)
        throw CmIntegrityError(location, "Sub-color-format must be set to NotApplicable for RGB/BGR image types",
                               CmIntegrityErrorCode::Unexpected);
}

}  // namespace

// NotApplicable means that no sub-format is asked for, so YCbCr and gray images keep the one they
// have.
CmImageColorFormatConvert::CmImageColorFormatConvert(SmColorFormat format, std::uint64_t alignment)
    : CmImageColorFormatConvert(format, SmSubColorFormat::NotApplicable, alignment) {}

// RGB formats have no sub-format, so the argument is ignored for them. For YCbCr and gray,
// NotApplicable makes BT601 the sub-format of pictures that come from RGB, while mAdjustsSubFormat
// stays false and YCbCr inputs keep theirs.
CmImageColorFormatConvert::CmImageColorFormatConvert(SmColorFormat format, SmSubColorFormat subFormat,
                                                     std::uint64_t alignment)
    : mFormat(format),
      mSubFormat(!IsYCbCrOrGray(format)                         ? SmSubColorFormat::NotApplicable
                 : subFormat == SmSubColorFormat::NotApplicable ? SmSubColorFormat::BT601
                                                                : subFormat),
      mAlignment(alignment),
      mAdjustsSubFormat(IsYCbCrOrGray(format) && subFormat != SmSubColorFormat::NotApplicable) {}

std::unique_ptr<ImImageTransformation> CmImageColorFormatConvert::Clone() const {
    // Passing on the default BT601 would make the clone adjust sub-formats: it would convert a
    // JFIF image that this operation leaves in JFIF.
    const SmSubColorFormat subFormat = mAdjustsSubFormat ? mSubFormat : SmSubColorFormat::NotApplicable;
    return ReleaseClone(std::make_unique<CmImageColorFormatConvert>(mFormat, subFormat, mAlignment));
}

// If no sub-format was asked for, a YCbCr or gray image may have any except NotApplicable.
// Otherwise it must match exactly, which for RGB means NotApplicable.
bool CmImageColorFormatConvert::IsAsWanted(const CmImage& image) const {
    const SmSubColorFormat subFormat = image.GetAttributes().subColorFormat;
    return image.GetColorFormat() == mFormat &&
           (subFormat == mSubFormat ||
            (IsYCbCrOrGray(mFormat) && !mAdjustsSubFormat && subFormat != SmSubColorFormat::NotApplicable));
}

void CmImageColorFormatConvert::Execute(CmImage& image) {
    const SmColorFormat format = image.GetColorFormat();
    const SmSubColorFormat subFormat = image.GetAttributes().subColorFormat;
    // These checks come before the shortcut below, so that an image with a contradictory
    // description is refused even if its format is already the wanted one.
    if (subFormat != SmSubColorFormat::NotApplicable && IsRGB(format))
        NM_THROW(CmIntegrityError, "Sub-color-format must be set to NotApplicable for RGB images",
                 CmIntegrityErrorCode::Unexpected);
    if (subFormat == SmSubColorFormat::NotApplicable && IsYCbCrOrGray(format))
        NM_THROW(CmIntegrityError, "Sub-color-format must not be set to NotApplicable for YCbCr or Gray scale images",
                 CmIntegrityErrorCode::Unexpected);
    // Pixels can stay where they are only if their rows already have the wanted alignment.
    // Otherwise even an image of the right format has to be written anew.
    const bool hasPackedRows = CmImageBufferHelpers::HasPackedRows(image.Allocator(), mAlignment);
    if (hasPackedRows && (IsAsWanted(image) || ConvertInPlace(image))) return;
    CmBaseImageTransformation::Execute(image);
}

// Returns false, with the image unchanged, if a new image is needed. The caller has checked the
// sub-format and the alignment of the rows.
bool CmImageColorFormatConvert::ConvertInPlace(CmImage& image) const {
    const SmColorFormat format = image.GetColorFormat();
    // Here the bytes already are as wanted, as from RGBA to RGB32, and only the format changes.
    // The old alpha values stay in the unused fourth byte. No pixel is written, so this also works
    // for shared pixels.
    const bool losesOnlyAlpha = HasAlpha(format) && HasFourBytePixels(mFormat) && !HasAlpha(mFormat) &&
                                IsBlueFirst(format) == IsBlueFirst(mFormat);
    // Writing to shared pixels would copy them first, so converting into a new image is cheaper.
    if (!losesOnlyAlpha && image.IsShared()) return false;
    // Pixels of the same size can be rewritten where they are, such as RGB24 to BGR24. From three
    // to four bytes, the rows would not fit.
    if (IsRGB(format) && IsRGB(mFormat) && GetPackedPixel(format) == GetPackedPixel(mFormat)) {
        // Do this before changing any pixel, because it throws if the allocator cannot change its format.
        image.Allocator().ReinterpretFormat(mFormat);
        if (losesOnlyAlpha) return true;
        const SmPixel pixel = GetPackedPixel(format);
        const NmPixels::SmTarget rows = ToPixelRows(image.Allocator().GetWriteablePlane(0), pixel);
        const bool exchange = IsBlueFirst(format) != IsBlueFirst(mFormat);
        // Without alpha in the old format, the fourth byte means nothing, so it becomes opaque:
        // from RGB32 to RGBA, a leftover 0 would make the pixel transparent.
        NmPixels::Shuffle(rows, pixel, rows, pixel, exchange, HasAlpha(format) ? SmFourth::Copy : SmFourth::Opaque);
        return true;
    }
    // What remains is a change of range within the same format. A different chroma layout or
    // another matrix needs a new image.
    const RangeScaling scale = FindRangeScaling(image.GetAttributes().subColorFormat, mSubFormat);
    if (format != mFormat || !mAdjustsSubFormat || scale == nullptr) return false;
    for (std::uint64_t i = 0; i < image.Allocator().GetPlaneCount(); ++i) {
        const CmWriteablePlane& plane = image.Allocator().GetWriteablePlane(i);
        ScaleRange(scale, plane, plane, i);
    }
    // The pixels now have the new range. With the old sub-format, a second call would scale them
    // again.
    image.GetAttributes().subColorFormat = mSubFormat;
    return true;
}

void CmImageColorFormatConvert::Execute(const CmImage& input, CmImage& output) {
    // The conversions below read the input after allocating the output, so they must not get the
    // same object for both.
    if (&input == &output) return Execute(output);
    const SmColorFormat from = input.GetColorFormat();
    // NV12 is accepted only for this target. Its chroma already has the right size, so the pairs
    // just need to be split. Other targets have to be reached from the planar result in a second
    // step.
    if (from == SmColorFormat::NV12 && mFormat == SmColorFormat::YCbCr420_Planar) return UnpackNV12(input, output);
    if ((!IsRGB(from) && !IsYCbCrOrGray(from)) || (!IsRGB(mFormat) && !IsYCbCrOrGray(mFormat)))
        NM_THROW(CmIntegrityError,
                 "Unable to convert from color format " + std::to_string(static_cast<std::uint32_t>(from)) +
                     " to color format " + std::to_string(static_cast<std::uint32_t>(mFormat)) + "\n",
                 CmIntegrityErrorCode::Unexpected);
    if (IsAsWanted(input)) {
        // The assignment replaces a copy of the pixels. It is possible only if the rows also have
        // the wanted alignment. If not, the same pixels are copied into new rows.
        if (CmImageBufferHelpers::HasPackedRows(input.Allocator(), mAlignment)) {
            output = input;
            return;
        }
        AllocateOutput(input, output);
        CmImageBufferHelpers::CopyAllocatorContents(input.Allocator(), output.Allocator());
        output.CopyDescription(input);
        return;
    }
    if (IsRGB(from))
        return IsRGB(mFormat) ? PerformConversionRGB(input, output) : PerformConversionRGBToYCbCr(input, output);
    return IsRGB(mFormat) ? PerformConversionYCbCrToRGB(input, output) : PerformConversionYCbCr(input, output);
}

// An output that shares its pixels lets go of them first, so that the other images keep theirs.
// This even allows an output that shares its pixels with the input. Callers check the input before
// this, so a refused input leaves the output as it was.
void CmImageColorFormatConvert::AllocateOutput(const CmImage& input, CmImage& output) const {
    output.ResetIfShared();
    output.Allocate(input.GetWidth(), input.GetHeight(), mFormat, mAlignment);
}

void CmImageColorFormatConvert::PerformConversionRGB(const CmImage& input, CmImage& output) const {
    RequireNoSubFormat(input, NM_LOCATION);
    AllocateOutput(input, output);
    const SmColorFormat from = input.GetColorFormat();
    const SmPixel fromPixel = GetPackedPixel(from), toPixel = GetPackedPixel(mFormat);
    const NmPixels::SmTarget target = ToPixelRows(output.Allocator().GetWriteablePlane(0), toPixel);
    // The fourth byte is copied only if both formats have alpha. Otherwise it is made opaque,
    // which also replaces what the recycled memory held.
    NmPixels::Shuffle(ToPixelRows(input.Allocator().GetPlane(0), fromPixel), fromPixel, target, toPixel,
                      IsBlueFirst(from) != IsBlueFirst(mFormat),
                      HasAlpha(from) && HasAlpha(mFormat) ? SmFourth::Copy : SmFourth::Opaque);
    output.CopyDescription(input);
}

void CmImageColorFormatConvert::PerformConversionRGBToYCbCr(const CmImage& input, CmImage& output) const {
    RequireNoSubFormat(input, NM_LOCATION);
    // The constructor stores any sub-format it is given, so it is checked here before it is used
    // as a matrix.
    if (!IsSubFormat(mSubFormat))
        NM_THROW(CmIntegrityError, "Unable to convert from the given RGB format to the given YCbCr format",
                 CmIntegrityErrorCode::Unexpected);
    AllocateOutput(input, output);
    const SmColorFormat from = input.GetColorFormat();
    const SmPixel pixel = GetPackedPixel(from);
    ImImageMemoryAllocation& planes = output.Allocator();
    // For 4:2:0, two luma rows are combined into one chroma row. Grouping makes sure that both
    // belong to the same field. With other formats, there is a single group of all rows.
    for (const SmChromaGroup& group : GetGroups(input, mFormat == SmColorFormat::YCbCr420_Planar)) {
        const auto target = SelectPlanes<NmPixels::SmTargetPlanes>(
            planes.GetPlaneCount(), group, [&](std::uint64_t i) { return planes.GetWriteablePlane(i); });
        const NmPixels::SmSource source = ToPixelRows(input.Allocator().GetPlane(0), pixel);
        NmPixels::ToPlanar(SelectRows(source, group.luma), pixel, IsBlueFirst(from), GetMatrix(mSubFormat), target);
    }
    output.CopyDescription(input);
    // This must follow CopyDescription, which brings the input's NotApplicable along.
    output.GetAttributes().subColorFormat = mSubFormat;
}

void CmImageColorFormatConvert::PerformConversionYCbCrToRGB(const CmImage& input, CmImage& output) const {
    const SmSubColorFormat subFormat = input.GetAttributes().subColorFormat;
    if (!IsSubFormat(subFormat))
        NM_THROW(CmIntegrityError, "Sub-color-format must not be set to NotApplicable for YCbCr images",
                 CmIntegrityErrorCode::Unexpected);
    AllocateOutput(input, output);
    const SmPixel pixel = GetPackedPixel(mFormat);
    const NmPixels::SmTarget target = ToPixelRows(output.Allocator().GetWriteablePlane(0), pixel);
    const ImImageMemoryAllocation& planes = input.Allocator();
    // Each group is converted like a progressive picture of its own and writes only its own luma
    // rows of the target.
    for (const SmChromaGroup& group : GetGroups(input, input.GetColorFormat() == SmColorFormat::YCbCr420_Planar)) {
        const auto source = SelectPlanes<NmPixels::SmSourcePlanes>(planes.GetPlaneCount(), group,
                                                                   [&](std::uint64_t i) { return planes.GetPlane(i); });
        NmPixels::ToPacked(source, GetMatrix(subFormat), SelectRows(target, group.luma), pixel, IsBlueFirst(mFormat));
    }
    output.CopyDescription(input);
    // The copied description still has the sub-format of the input, which later conversions would
    // refuse for an RGB image.
    output.GetAttributes().subColorFormat = SmSubColorFormat::NotApplicable;
}

void CmImageColorFormatConvert::PerformConversionYCbCr(const CmImage& input, CmImage& output) const {
    const SmSubColorFormat from = input.GetAttributes().subColorFormat;
    if (from == SmSubColorFormat::NotApplicable)
        NM_THROW(CmIntegrityError, "Sub-color-format must not be set to NotApplicable for YCbCr images",
                 CmIntegrityErrorCode::Unexpected);
    // Without a request, the sub-format stays, and only the chroma layout changes.
    const SmSubColorFormat to = mAdjustsSubFormat ? mSubFormat : from;
    const RangeScaling scale = FindRangeScaling(from, to);
    if (from != to && scale == nullptr) return ConvertThroughRGB(input, output);
    const ImImageMemoryAllocation& planes = input.Allocator();
    const bool isCounted = dynamic_cast<const CmReferenceCountingImageAllocator*>(&planes) != nullptr;
    // Sharing needs luma that stays exactly as it is: no scaling, memory with reference counting,
    // and rows that already have the wanted alignment, where 0 accepts any.
    if (scale == nullptr && isCounted && (mAlignment == 0 || mAlignment == planes.GetAlignment()) &&
        CmImageBufferHelpers::HasPackedRows(planes, mAlignment)) {
        // Both images can share the luma plane.
        CmImage converted(input);
        // Gray has only the luma plane, so this step leaves the old chroma behind. ResampleChroma
        // then writes the chroma of the new format from the input, which still has its own.
        converted.Allocator().ReinterpretFormat(SmColorFormat::Gray);
        converted.Allocator().ReinterpretFormat(mFormat);
        ResampleChroma(input, converted);
        // The output is replaced only when the conversion is complete, so a failure before this
        // leaves it unchanged.
        output = converted;
        return;
    }
    AllocateOutput(input, output);
    const bool keepsChroma = input.GetColorFormat() == mFormat;
    if (!keepsChroma) ResampleChroma(input, output);
    // Without scaling, the format must differ, since Execute has already dealt with images that
    // are as wanted. The chroma is therefore written by now, and only the luma is missing.
    if (scale == nullptr)
        CmImageBufferHelpers::CopyPlaneContents(planes.GetPlane(0), output.Allocator().GetWriteablePlane(0));
    else
        for (std::uint64_t i = 0; i < output.Allocator().GetPlaneCount(); ++i) {
            const CmWriteablePlane& target = output.Allocator().GetWriteablePlane(i);
            // Resampled chroma is already in the target and is scaled there. Luma and unchanged
            // chroma still come from the input. From 4:2:0 in BT601 to 4:4:4 in JFIF, plane 0 is
            // read from the input and planes 1 and 2 from the target.
            ScaleRange(scale, i == 0 || keepsChroma ? planes.GetPlane(i) : target, target, i);
        }
    output.CopyDescription(input);
    output.GetAttributes().subColorFormat = to;
}

void CmImageColorFormatConvert::ConvertThroughRGB(const CmImage& input, CmImage& output) const {
    CmImage gray, packed;
    // Drop the colours first if only gray is wanted. Colours outside of the RGB range would change the luma.
    if (mFormat == SmColorFormat::Gray) CmImageColorFormatConvert(SmColorFormat::Gray, 0).Execute(input, gray);
    // The gray image keeps the sub-format of the input, because its conversion asks for none. So
    // this step still reads the luma with the right range.
    CmImageColorFormatConvert(SmColorFormat::RGB24, 0).Execute(gray.IsValid() ? gray : input, packed);
    // The packed image has no sub-format, as this method requires. Here mSubFormat and mAlignment
    // apply, while the temporary images use any alignment.
    PerformConversionRGBToYCbCr(packed, output);
}

void CmImageColorFormatConvert::UnpackNV12(const CmImage& input, CmImage& output) const {
    AllocateOutput(input, output);
    ImImageMemoryAllocation& planes = output.Allocator();
    CmImageBufferHelpers::CopyPlaneContents(input.Allocator().GetPlane(0), planes.GetWriteablePlane(0));
    const CmPlane& pairs = input.Allocator().GetPlane(1);
    // The rows are taken in their stored order without GetGroups. Both formats pair chroma with
    // luma in the same way, so the interlacing in the copied description stays valid.
    NmPixels::SplitPairs({pairs.GetData(), static_cast<std::ptrdiff_t>(pairs.rowStride),
                          static_cast<std::uint32_t>(pairs.width), static_cast<std::uint32_t>(pairs.height)},
                         ToPixelRows(planes.GetWriteablePlane(1), SmPixel::One),
                         ToPixelRows(planes.GetWriteablePlane(2), SmPixel::One));
    output.CopyDescription(input);
}

}  // namespace NmMediaProcessing
