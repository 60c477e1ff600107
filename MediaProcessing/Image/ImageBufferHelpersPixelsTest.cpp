// Tests the argument checks of blending, filters and geometry, and their results for a few pixels. Primitives/Pixels
// tests the kernels with whole pictures.
#include <gtest/gtest.h>

#include <functional>

#include "MediaProcessing/Image/ImageBufferHelpers.h"
#include "MediaProcessing/Image/ImageTesting.h"
#include "MediaProcessing/Image/ReferenceCountingImageAllocator.h"
#include "Primitives/IPP/IPP.h"

using namespace NmMediaProcessing;
using CmHelpers = CmImageBufferHelpers;
using CmPlane = ImImageMemoryAllocation::CmPlane;
using CmWriteablePlane = ImImageMemoryAllocation::CmWriteablePlane;
using CmBytes = std::vector<std::uint8_t>;
using NmPixels::SmAxis;
using NmPixels::SmComparison;
using NmPixels::SmComposition;
using NmPixels::SmFilter;

namespace {

// The two numbers differ for pixels with an unused byte: ThreeOfFour has three bytes of samples,
// but its pixels are four bytes apart.
struct SmKind {
    std::uint64_t bytesPerPixel, pixelStride;
};
constexpr SmKind One{1, 1}, Pair{2, 2}, Three{3, 3}, ThreeOfFour{3, 4}, Four{4, 4};

// A plane that owns its bytes.
struct SmPlane {
    CmBytes bytes;
    // Points into bytes, so an SmPlane must not be copied: the view of the copy would still show
    // the bytes of the first plane.
    CmWriteablePlane view;

    // Rows follow each other without padding. Pixels that are not given are filled with 9, and
    // surplus ones are cut off, so tests can list just the bytes that matter and recognise
    // untouched ones by their 9.
    SmPlane(std::uint64_t width, std::uint64_t height, SmKind kind, CmBytes pixels = {}) : bytes(std::move(pixels)) {
        bytes.resize(width * height * kind.pixelStride, 9);
        // The address is taken after resize, which may move the bytes.
        view = {width, height, kind.bytesPerPixel, kind.pixelStride, width * kind.pixelStride, bytes.data()};
    }
    // Lets a test pass an SmPlane directly to the helpers. Even a const SmPlane can be a
    // destination, because the view holds a pointer to writeable bytes.
    operator const CmWriteablePlane&() const { return view; }
};

// Every call breaks one rule, and the expected text shows which check reports it. Where the
// formats do not fit, they are named although the scratch pointer of the Resize calls is null as
// well, so the order of the checks matters here.
TEST(PlaneOperations, RefuseWhatDoesNotFitBeforeWriting) {
    // The planes differ from one in a single respect where possible: small in its width, low in
    // its height, and the others in their pixels.
    const SmPlane one(4, 4, One), small(3, 4, One), low(4, 3, One), pair(4, 4, Pair), three(4, 4, Three);
    const SmPlane threeOfFour(4, 4, ThreeOfFour), four(4, 4, Four), smallFour(3, 4, Four), target(4, 4, One),
        pairs(4, 4, Pair);
    // The first member is the number of quarter turns, so turned is a rotated picture without a
    // flip.
    const SmImageOrientation upright, turned{1, false, false};
    using enum SmInterlacing;
    const auto over = SmComposition::PremultipliedOver;
    // The calls are stored as functions, so that they run in the loop below and not while the
    // table is built. The digit before each message is the error code: 3 for InvalidInput and 1
    // for InvalidState in the filter and geometry calls.
    const struct {
        std::function<void()> call;
        const char* failure;
    } cases[] = {
        {[&] { CmHelpers::AlphaBlend(over, four, four, smallFour); }, "3 Planes have different dimensions"},
        {[&] { CmHelpers::AlphaBlend(over, threeOfFour, four, four); }, "2 Source planes have invalid pixel format"},
        {[&] { CmHelpers::AlphaBlend(over, four, four, threeOfFour); }, "2 Destination plane has invalid pixel format"},
        {[&] { CmHelpers::BitwiseAndPlaneContents(one, three); }, "3 Planes have different pixel strides"},
        {[&] { CmHelpers::BitwiseOrPlaneContents(one, small); }, "3 Planes have different dimensions"},
        {[&] { CmHelpers::ColorKeyOverlay(three, {}, one, three); },
         "3 Planes have different number of bytes per pixel"},
        {[&] { CmHelpers::ColorKeyOverlay(three, {}, threeOfFour, three); }, "3 Planes have different pixel strides"},
        {[&] { CmHelpers::ColorKeyOverlay(one, {}, low); }, "3 Planes have different dimensions"},
        {[&] { CmHelpers::ColorKeyOverlay(pair, {}, pairs); },
         "1 Colour key overlay is not supported for the given pixel stride"},
        {[&] { CmHelpers::Compare(three, {}, SmComparison::Equal, small); }, "3 Planes have different dimensions"},
        {[&] { CmHelpers::Compare(three, {}, SmComparison::Equal, three); }, "3 Destination plane must be monochrome"},
        {[&] { CmHelpers::Compare(pair, {}, SmComparison::Equal, target); },
         "1 Colour comparison is not supported for the given pixel stride"},
        {[&] { CmHelpers::CopyPlaneMasked(one, one, three); }, "3 Planes have different number of bytes per pixel"},
        {[&] { CmHelpers::CopyPlaneMasked(three, one, threeOfFour); }, "3 Pixel strides do not match"},
        {[&] { CmHelpers::CopyPlaneMasked(one, small, target); }, "3 Plane widths do not match"},
        {[&] { CmHelpers::CopyPlaneMasked(one, low, target); }, "3 Plane heights do not match"},
        {[&] { CmHelpers::CopyPlaneMasked(one, three, target); }, "2 Cannot copy with composite plane masks"},
        {[&] { CmHelpers::CopyPlaneMasked(pair, one, pairs); },
         "1 Masked copy is not supported for the given pixel stride"},
        {[&] { CmHelpers::Resize(one, three, SmFilter::Linear, false, nullptr); },
         "3 Planes have different number of bytes per pixel"},
        {[&] { CmHelpers::Resize(three, threeOfFour, SmFilter::Linear, false, nullptr); },
         "3 Planes have different pixel strides"},
        {[&] { CmHelpers::Resize(pair, pairs, SmFilter::Linear, false, nullptr); },
         "1 Resizing is not supported for the given pixel stride"},
        {[&] { CmHelpers::Resize(pair, pairs, SmFilter::Linear, true, nullptr); },
         "1 Resizing (super sampling) is not supported for the given pixel stride"},
        {[&] { CmHelpers::MedianFilter(one, small); },
         "3 Source and destination planes must have identical sizes for median filtering"},
        {[&] { CmHelpers::WienerFilter(three, threeOfFour); }, "3 Planes have different pixel strides"},
        {[&] { CmHelpers::FlipPlaneContents(one, small, SmAxis::Vertical); },
         "1 Source and destination planes must have the same dimensions for mirroring"},
        {[&] { CmHelpers::FlipPlaneContents(pairs, SmAxis::Both); },
         "1 Mirroring is not supported for the given pixel stride"},
        {[&] { CmHelpers::Transpose(three, threeOfFour, false, false); }, "3 Planes have different pixel strides"},
        {[&] { CmHelpers::Transpose(low, low, false, false); }, "3 Planes have incompatible dimensions"},
        {[&] { CmHelpers::Transpose(pair, pairs, false, false); },
         "1 Transposition is not supported for the given pixel stride"},
        {[&] {
             // A length of 0 is refused as an empty region, although its start lies inside the
             // plane.
             CmHelpers::GetCroppedPlane(one, {0, 0, 0, 4});
         },
         "3 Cropping region (ROI) is empty or outside of plane area"},
        {[&] {
             // In 32 bits the sum of start and length would overflow to -2 and seem to lie inside.
             // The check adds in 64 bits and finds the end far behind column 4.
             CmHelpers::GetCroppedPlane(one, {0x7FFFFFFF, 0, 0x7FFFFFFF, 4});
         },
         "3 Cropping region (ROI) is empty or outside of plane area"},
        {[&] { CmHelpers::GetFieldPlane(one, Progressive, upright, SmField::Top); },
         "1 The image is progressive, and has no fields"},
        {[&] { CmHelpers::GetFieldPlane(one, InterleavedTopFirst, turned, SmField::Top); },
         "1 Can not get an interleaved field from a rotated image"},
        {[&] { CmHelpers::GetFieldPlane(one, SeparateTopFirst, turned, SmField::Top); },
         "1 Can not get a separate field from a rotated image"},
        {[&] { CmHelpers::GetFieldPlane(one, TopField, turned, SmField::Bottom); },
         "1 The image does not contain a bottom field"},
        {[&] { CmHelpers::GetFieldPlane(one, BottomField, upright, SmField::Top); },
         "1 The image does not contain a top field"},
    };
    for (const auto& each : cases) EXPECT_EQ(FailureOf(each.call), each.failure);
    // All planes were filled with 9 by their constructor, so any other value shows that a call
    // wrote before it checked its arguments.
    for (const SmPlane* plane : {&one, &low, &three, &threeOfFour, &four, &target, &pairs})
        EXPECT_EQ(plane->bytes, CmBytes(plane->bytes.size(), 9));
}

// Errors of this group must arrive as CmIPPError with the exact status, not as the integrity
// errors of the test above.
TEST(PlaneOperations, HandPrimitivesFailuresOn) {
    const SmPlane one(4, 4, One), large(5, 4, One), four(1, 1, Four);
    // One plane has a valid size but no data, the other has data but no width, so that each can
    // fail for one reason only.
    const CmWriteablePlane none(4, 4, 1, 1, 4, nullptr), empty(0, 4, 1, 1, 4, one.view.GetData());
    // One byte is enough, because enlarging from 4 to 5 columns with super sampling is refused
    // before scratch memory is used.
    std::uint8_t scratch[1];
    // The casts produce values outside of the enumerations, to show that unknown filters, axes and
    // compositions are rejected as well.
    const struct {
        std::function<void()> call;
        IppStatus status;
    } cases[] = {
        {[&] { CmHelpers::BitwiseNotPlaneContents(none); }, NmPixels::NullPointer},
        {[&] { CmHelpers::BitwiseNotPlaneContents(empty); }, NmPixels::WrongSize},
        {[&] { CmHelpers::GetResizeBufferSize(one, empty, 1, SmFilter::Linear, false); }, NmPixels::WrongSize},
        {[&] { CmHelpers::GetResizeBufferSize(one, large, 1, static_cast<SmFilter>(3), false); },
         NmPixels::WrongFilter},
        {[&] { CmHelpers::Resize(one, large, SmFilter::Area, true, scratch); }, NmPixels::WrongSize},
        {[&] { CmHelpers::FlipPlaneContents(one, static_cast<SmAxis>(3)); }, NmPixels::WrongAxis},
        {[&] { CmHelpers::AlphaBlend(static_cast<SmComposition>(12), four, four, four); }, NmPixels::WrongComposition},
    };
    for (const auto& each : cases) {
        // The status has to be read from the exception, so the test catches it itself. An
        // exception of another type is not caught here and fails the test too.
        try {
            each.call();
            // Reached only if the call returned normally.
            ADD_FAILURE() << "no failure, but " << each.status << " expected";
        } catch (const NmIPP::CmIPPError& error) {
            EXPECT_EQ(error.GetStatus(), each.status);
        }
    }
}

// The result is the first picture plus the second one times (255 - alpha) / 255. Alpha 255 keeps
// the first picture and alpha 0 the second. For the third pixel the factor is 127 / 255: 100 + 200
// * 127 / 255 gives 200, 0 + 50 gives 50, and 255 + 25 is limited to 255.
TEST(AlphaBlend, PutsAPremultipliedPictureOverAnother) {
    const SmPlane first(3, 1, Four, {10, 20, 30, 255, 0, 0, 0, 0, 100, 0, 255, 128});
    const SmPlane second(3, 1, Four, {1, 2, 3, 4, 5, 6, 7, 8, 200, 100, 50, 255}), result(3, 1, Four);
    CmHelpers::AlphaBlend(SmComposition::PremultipliedOver, first, second, result);
    EXPECT_EQ(result.bytes, (CmBytes{10, 20, 30, 255, 5, 6, 7, 8, 200, 50, 255, 255}));
}

TEST(ColorKeyOverlay, LetsTheSecondPictureThrough) {
    const SmPlane gray(3, 1, One, {0, 5, 0}), under(3, 1, One, {7, 8, 9});
    // Pixels that equal the key 0 leave the lower picture as it is, so 7 and 9 remain and only the
    // 5 is copied.
    CmHelpers::ColorKeyOverlay(gray, {0}, under);
    EXPECT_EQ(under.bytes, (CmBytes{7, 5, 9}));
    // The unused fourth byte is compared too.
    const SmPlane padded(2, 1, ThreeOfFour, {0, 0, 0, 7, 0, 0, 0, 0}), paddedUnder(2, 1, ThreeOfFour);
    CmHelpers::ColorKeyOverlay(padded, {0, 0, 0, 0}, paddedUnder);
    EXPECT_EQ(paddedUnder.bytes, (CmBytes{0, 0, 0, 7, 9, 9, 9, 9}));
}

// A mask byte becomes 255 only if the relation holds for all three channels, otherwise 0.
TEST(Compare, WantsTheRelationOfEveryChannel) {
    const SmPlane pixels(2, 1, ThreeOfFour, {10, 20, 30, 1, 10, 20, 31, 2}), mask(2, 1, One);
    // Returns a copy of the mask, so the next comparison can overwrite the plane.
    const auto compare = [&](const NmPixels::SmColor& constant, SmComparison comparison) {
        CmHelpers::Compare(pixels, constant, comparison, mask);
        return mask.bytes;
    };
    // The fourth byte of the constant, 99, differs from the 1 in the pixel and has no effect here,
    // unlike in the colour key overlay.
    EXPECT_EQ(compare({10, 20, 30, 99}, SmComparison::Equal), (CmBytes{255, 0}));
    // The second pixel fails in its last channel alone, as 31 is not less than 31.
    EXPECT_EQ(compare({11, 21, 31}, SmComparison::Less), (CmBytes{255, 0}));
    EXPECT_EQ(compare({10, 20, 31}, SmComparison::GreaterOrEqual), (CmBytes{0, 255}));
}

TEST(CopyAllocatorMasked, TakesOneMaskForAllPlanesOrOneForEach) {
    CmReferenceCountingImageAllocator source, target, mask;
    // Fills plane i of the source with i + 1 and the target with 9, so the result shows for each
    // pixel which plane it came from or that it was left alone.
    const auto copy = [&](SmColorFormat format, SmColorFormat maskFormat) {
        source.Allocate(2, 1, format);
        target.Allocate(2, 1, format);
        mask.Allocate(2, 1, maskFormat);
        for (std::uint64_t i = 0; i < source.GetPlaneCount(); ++i) {
            CmHelpers::FillPlaneContents(static_cast<std::uint8_t>(i + 1), source.GetWriteablePlane(i));
            CmHelpers::FillPlaneContents(9, target.GetWriteablePlane(i));
        }
        // Clears the first mask byte, then sets the last pixel of the row. The order matters for
        // planes of one column: both are the same pixel there, and it must end up as 1.
        for (std::uint64_t i = 0; i < mask.GetPlaneCount(); ++i)
            mask.GetWriteablePlane(i).GetData()[0] = 0,
            mask.GetWriteablePlane(i).GetPixelAddress(mask.GetPlane(i).width - 1, 0)[0] = 1;
        CmHelpers::CopyAllocatorMasked(source, mask, target);
    };
    using enum SmColorFormat;
    // One gray mask serves all three planes: the first pixel keeps its 9 and the second takes 1 or
    // 3.
    copy(YCbCr444_Planar, Gray);
    EXPECT_EQ(BytesOf(target.GetPlane(0)), (CmBytes{9, 1}));
    EXPECT_EQ(BytesOf(target.GetPlane(2)), (CmBytes{9, 3}));
    // The chroma planes are one pixel wide here, and their own mask planes select that pixel.
    copy(YCbCr420_Planar, YCbCr420_Planar);
    EXPECT_EQ(BytesOf(target.GetPlane(1)), (CmBytes{2}));
    // The mask selects whole pixels, but the unused fourth byte of the target keeps its 9 even in
    // the copied one.
    copy(RGB32, Gray);
    EXPECT_EQ(BytesOf(target.GetPlane(0)), (CmBytes{9, 9, 9, 9, 1, 1, 1, 9}));
    // A single mask has the size of the full picture, so it does not fit the narrower chroma
    // planes.
    EXPECT_EQ(FailureOf([&] { copy(YCbCr422_Planar, Gray); }),
              "3 Monochrome masks cannot be used to copy subsampled formats");
    EXPECT_EQ(FailureOf([&] { copy(YCbCr444_Planar, YCbCr422_Planar); }),
              "3 If a planar copy mask is specified, its color format must match the image data");
}

// The middle pixel becomes the median of itself and its four direct neighbours: 1, 2, 3, 4, 9
// gives 3. The large corner values reveal a filter that uses all nine pixels, since that would
// give 9.
TEST(MedianFilter, LeavesTheOutermostPixels) {
    const SmPlane from(3, 3, One, {50, 1, 60, 2, 9, 3, 70, 4, 80}), to(3, 3, One);
    CmHelpers::MedianFilter(from, to);
    EXPECT_EQ(to.bytes, (CmBytes{50, 1, 60, 2, 3, 3, 70, 4, 80}));
    // Planes that are too small for the filter are copied, whatever their pixels are.
    const SmPlane pairs(2, 5, Pair, {1, 2, 3, 4}), copy(2, 5, Pair);
    CmHelpers::MedianFilter(pairs, copy);
    EXPECT_EQ(copy.bytes, pairs.bytes);
    const SmPlane largePairs(3, 3, Pair, {1, 2, 3, 4}), largeCopy(3, 3, Pair);
    EXPECT_EQ(FailureOf([&] { CmHelpers::MedianFilter(largePairs, largeCopy); }),
              "1 Median filtering is not supported for the given pixel stride");
    // The copy is made before the error is thrown, and this checks that callers can rely on it.
    EXPECT_EQ(largeCopy.bytes, largePairs.bytes);
}

// Each target pixel is the mean of 2 by 2 source pixels. The first channel of the left one is (0 +
// 2 + 4 + 6) / 4 = 3, and the last channel of the right one is (0 + 4 + 0 + 4) / 4 = 2.
TEST(Resize, ReducesToMeans) {
    const SmPlane from(4, 2, Three,
                       {0, 10, 20, 2, 10, 20, 100, 0, 0, 100, 0, 4, 4, 10, 20, 6, 10, 20, 100, 0, 0, 100, 0, 4});
    const SmPlane to(2, 1, Three);
    // The size must be asked for with the same planes, filter and super sampling as the Resize
    // call that uses the memory.
    CmBytes scratch(CmHelpers::GetResizeBufferSize(from, to, 1, SmFilter::Area, true));
    CmHelpers::Resize(from, to, SmFilter::Area, true, scratch.data());
    EXPECT_EQ(to.bytes, (CmBytes{3, 10, 20, 100, 0, 2}));
}

TEST(FlipPlaneContents, MirrorsInPlaceAndAcross) {
    // Besides pictures of two rows, the cases cover single rows and columns. Some of these do not
    // change at all and take the copying path, such as 1 by 6 with Vertical.
    const struct {
        std::uint64_t width, height;
        SmAxis axis;
        CmBytes result;
    } cases[] = {
        {3, 2, SmAxis::Horizontal, {4, 5, 6, 1, 2, 3}}, {3, 2, SmAxis::Vertical, {3, 2, 1, 6, 5, 4}},
        {3, 2, SmAxis::Both, {6, 5, 4, 3, 2, 1}},       {1, 6, SmAxis::Vertical, {1, 2, 3, 4, 5, 6}},
        {1, 6, SmAxis::Both, {6, 5, 4, 3, 2, 1}},       {6, 1, SmAxis::Both, {6, 5, 4, 3, 2, 1}},
        {6, 1, SmAxis::Horizontal, {1, 2, 3, 4, 5, 6}},
    };
    for (const auto& each : cases) {
        // The planes are made anew for each case, because mirroring in place changes the pixels.
        const SmPlane plane(each.width, each.height, One, {1, 2, 3, 4, 5, 6}), other(each.width, each.height, One);
        // Mirroring into the other plane comes first, while the source still has its first
        // content.
        CmHelpers::FlipPlaneContents(plane, other, each.axis);
        EXPECT_EQ(other.bytes, each.result);
        CmHelpers::FlipPlaneContents(plane, each.axis);
        EXPECT_EQ(plane.bytes, each.result);
    }
}

TEST(Transpose, TurnsWithBottomUpRows) {
    // The source rows are 1 2, 3 4 and 5 6. Reading them bottom-up puts 5 3 1 in the first result
    // row. Writing bottom-up exchanges the two result rows instead, and with both flags the first
    // row is 6 4 2.
    const struct {
        bool flipSource, flipDestination;
        CmBytes result;
    } cases[] = {{false, false, {1, 3, 5, 2, 4, 6}},
                 {true, false, {5, 3, 1, 6, 4, 2}},
                 {false, true, {2, 4, 6, 1, 3, 5}},
                 {true, true, {6, 4, 2, 5, 3, 1}}};
    // The target has the sides exchanged. It can be reused, since each transposition writes all
    // six pixels.
    const SmPlane from(2, 3, One, {1, 2, 3, 4, 5, 6}), to(3, 2, One);
    for (const auto& each : cases) {
        CmHelpers::Transpose(from, to, each.flipSource, each.flipDestination);
        EXPECT_EQ(to.bytes, each.result);
    }
}

// Returns the rows of the top and the bottom field of a picture in which each row holds its own number.
TEST(GetFieldPlane, StaysInsideOfThePlane) {
    using enum SmInterlacing;
    // Odd heights matter most, as the fields then differ in length. In the last case the top field
    // of a flipped picture starts at row 5 / 2 = 2 and has 3 rows, which ends exactly with the
    // plane.
    const struct {
        SmInterlacing interlacing;
        bool isFlipped;
        std::uint64_t height;
        CmBytes top, bottom;
    } cases[] = {
        {InterleavedTopFirst, false, 4, {0, 2}, {1, 3}},    {InterleavedBottomFirst, true, 4, {1, 3}, {0, 2}},
        {InterleavedTopFirst, false, 5, {0, 2, 4}, {1, 3}}, {InterleavedTopFirst, true, 5, {0, 2, 4}, {1, 3}},
        {SeparateTopFirst, false, 5, {0, 1, 2}, {3, 4}},    {SeparateBottomFirst, true, 5, {2, 3, 4}, {0, 1}},
    };
    for (const auto& each : cases) {
        // The list has five rows. For a height of 4 the constructor cuts off the last one.
        const SmPlane plane(1, each.height, One, {0, 1, 2, 3, 4});
        const SmImageOrientation orientation{0, each.isFlipped, false};
        EXPECT_EQ(BytesOf(CmHelpers::GetFieldPlane(plane.view, each.interlacing, orientation, SmField::Top)), each.top);
        EXPECT_EQ(BytesOf(CmHelpers::GetFieldPlane(plane.view, each.interlacing, orientation, SmField::Bottom)),
                  each.bottom);
    }
    const SmPlane field(1, 3, One, {0, 1, 2});
    // The orientation has a quarter turn, which is accepted because a plane with a single field is
    // returned unchanged.
    EXPECT_EQ(BytesOf(CmHelpers::GetFieldPlane(field.view, TopField, {1, false, false}, SmField::Top)), field.bytes);
}

}  // namespace
