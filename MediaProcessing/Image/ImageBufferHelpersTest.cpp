/*
 * Tests how the helpers copy, frame, pad and convert images, on pictures of a few pixels whose
 * bytes can be listed in full. Buffers are usually filled with a marker value before a call, so
 * the checks find missing writes as well as writes into bytes that must stay untouched. Refused
 * calls are compared with a text made of the error code and the message. MakePixel supplies the
 * images of one pixel for the channel tests.
 */
#include "MediaProcessing/Image/ImageBufferHelpers.h"

#include <gtest/gtest.h>

#include <algorithm>

#include "MediaProcessing/Image/ImageTesting.h"
#include "MediaProcessing/Image/ReferenceCountingImageAllocator.h"
#include "Primitives/IPP/IPP.h"

using namespace NmMediaProcessing;
using enum SmColorFormat;
using CmHelpers = CmImageBufferHelpers;
using CmPlane = ImImageMemoryAllocation::CmPlane;
using CmWriteablePlane = ImImageMemoryAllocation::CmWriteablePlane;
using CmBytes = std::vector<std::uint8_t>;

namespace {

TEST(CopyPlaneContents, CopiesWholePixelsAndNothingBehindThem) {
    // Rows hold 12 bytes of pixels in both planes, but start every 16 bytes in the destination.
    // The 99s mark the four bytes between them.
    CmBytes source(24), destination(32, 99);
    for (std::uint8_t i = 0; i < 24; ++i) source[i] = i;
    CmHelpers::CopyPlaneContents(CmPlane(3, 2, 3, 4, 12, source.data()),
                                 CmWriteablePlane(3, 2, 3, 4, 16, destination.data()));
    // The range covers bytes 3, 7 and 11, so the unused fourth bytes are copied with their pixels.
    EXPECT_TRUE(std::equal(source.begin(), source.begin() + 12, destination.begin()));
    EXPECT_TRUE(std::equal(source.begin() + 12, source.end(), destination.begin() + 16));
    EXPECT_EQ(destination[12], 99);
    EXPECT_EQ(destination[31], 99);
}

TEST(CopyPlaneContents, RefusesPlanesThatDiffer) {
    CmBytes bytes(100);
    const CmWriteablePlane to(4, 4, 3, 4, 16, bytes.data());
    // The first plane differs in both bytes per pixel and stride, which shows that the bytes per
    // pixel are checked first.
    const struct {
        CmPlane from;
        const char* failure;
    } cases[] = {
        {{4, 4, 1, 1, 4, bytes.data()}, "3 Planes have different number of bytes per pixel"},
        {{4, 4, 3, 3, 12, bytes.data()}, "3 Pixel strides do not match"},
        {{3, 4, 3, 4, 12, bytes.data()}, "3 Plane widths do not match"},
        {{4, 3, 3, 4, 16, bytes.data()}, "3 Plane heights do not match"},
    };
    for (const auto& each : cases)
        EXPECT_EQ(FailureOf([&] { CmHelpers::CopyPlaneContents(each.from, to); }), each.failure);
    // Failures of CopyRows arrive as CmIPPError, not as the integrity errors above.
    EXPECT_THROW(CmHelpers::CopyRows(nullptr, 4, bytes.data(), 4, 4, 4), NmIPP::CmIPPError);
    EXPECT_THROW(CmHelpers::CopyRows(bytes.data(), 3, bytes.data() + 50, 4, 4, 4), NmIPP::CmIPPError);
}

TEST(CopyAllocatorContents, UnsharesTheTargetFirst) {
    CmReferenceCountingImageAllocator source;
    source.Allocate(4, 2, NV12);
    FillWithPattern(source);
    // The copied allocator shares its planes with the source, so copying the contents must first
    // give the target memory of its own.
    CmReferenceCountingImageAllocator destination(source);
    CmHelpers::CopyAllocatorContents(source, destination);
    EXPECT_FALSE(source.IsSharedPlane(1));
    EXPECT_EQ(BytesOf(source.GetPlane(1)), BytesOf(destination.GetPlane(1)));
    destination.Allocate(4, 2, Gray);
    EXPECT_EQ(FailureOf([&] { CmHelpers::CopyAllocatorContents(source, destination); }),
              "2 Allocators have different formats");
}

TEST(CopyPlaneAndFill, FramesThePictureAndStaysInside) {
    CmBytes source{1, 2, 3, 4}, destination(20, 99);
    // Rows are 5 bytes apart for 4 pixels. The fifth byte must keep its 99 throughout.
    const CmWriteablePlane to(4, 4, 1, 1, 5, destination.data());
    const CmPlane from(2, 2, 1, 1, 2, source.data());
    EXPECT_EQ(FailureOf([&] { CmHelpers::CopyPlaneAndFill(from, 0, 3, 1, to); }), "3 Clipping region is outside plane");
    // Adding the width of 2 to the largest 64-bit number wraps around to 1, which a plain
    // comparison of the sum would accept.
    EXPECT_EQ(FailureOf([&] { CmHelpers::CopyPlaneAndFill(from, 0, ~std::uint64_t(0), 1, to); }),
              "3 Clipping region is outside plane");
    EXPECT_EQ(destination, CmBytes(20, 99));
    CmHelpers::CopyPlaneAndFill(from, 0, 1, 1, to);
    EXPECT_EQ(destination, (CmBytes{0, 0, 0, 0, 99, 0, 1, 2, 0, 99, 0, 3, 4, 0, 99, 0, 0, 0, 0, 99}));
    // At column 2 the picture ends exactly at the right border, 2 + 2 = 4, which is still inside.
    // The fill value replaces what the previous call left around it.
    CmHelpers::CopyPlaneAndFill(from, 7, 2, 0, to);
    EXPECT_EQ(destination, (CmBytes{7, 7, 1, 2, 99, 7, 7, 3, 4, 99, 7, 7, 7, 7, 99, 7, 7, 7, 7, 99}));
}

TEST(FillPaddingBytes, SetsAllThatIsNoSample) {
    CmReferenceCountingImageAllocator allocator;
    // Three pixels take 12 bytes, and the alignment of 16 adds 4 more. Both these and the fourth
    // byte of each pixel count as padding.
    allocator.Allocate(3, 2, BGR32, 16);
    const CmWriteablePlane& plane = allocator.GetWriteablePlane(0);
    std::fill_n(plane.GetData(), 32, 99);
    CmHelpers::FillPaddingBytes(0, allocator);
    const CmBytes row{99, 99, 99, 0, 99, 99, 99, 0, 99, 99, 99, 0, 0, 0, 0, 0};
    EXPECT_EQ(CmBytes(plane.GetData(), plane.GetData() + 16), row);
    EXPECT_EQ(CmBytes(plane.GetData() + 16, plane.GetData() + 32), row);
}

// Copies as many bytes as a pixel of plane 0 takes, so callers can pass four bytes for smaller
// formats too. The list must not be shorter than that, and other planes are not set.
CmReferenceCountingImageAllocator MakePixel(SmColorFormat format, const CmBytes& bytes) {
    CmReferenceCountingImageAllocator allocator;
    allocator.Allocate(1, 1, format);
    std::copy(bytes.begin(), bytes.begin() + allocator.GetPlane(0).pixelStride,
              allocator.GetWriteablePlane(0).GetData());
    return allocator;
}

// The first and third byte change places whatever the format is called. The fourth byte stays, and
// the image keeps its format.
TEST(SwapChannels, ExchangesRedAndBlueInPlace) {
    const struct {
        SmColorFormat format;
        CmBytes result;
    } cases[] = {{RGB24, {30, 20, 10}}, {BGR24, {30, 20, 10}}, {RGB32, {30, 20, 10, 40}}, {BGRA, {30, 20, 10, 40}}};
    for (const auto& each : cases) {
        CmReferenceCountingImageAllocator image = MakePixel(each.format, {10, 20, 30, 40});
        CmHelpers::SwapChannels(image);
        EXPECT_EQ(BytesOf(image.GetPlane(0)), each.result);
        EXPECT_EQ(image.GetColorFormat(), each.format);
    }
    CmReferenceCountingImageAllocator gray = MakePixel(Gray, {1});
    EXPECT_EQ(FailureOf([&] { CmHelpers::SwapChannels(gray); }), "0 Unable to swap color channels in the given format");
    EXPECT_EQ(FailureOf([&] { CmHelpers::SetAlphaChannel(gray, 1); }),
              "1 The given colour format doesn't have an alpha channel");
}

// What happens to the fourth byte, with a row for each source format and a column for each target format. K: kept. A:
// copied from the source. O: set to 255. -: the target has none. .: the conversion is refused.
TEST(SwapChannels, KnowsEveryPairOfFormats) {
    // Rows and columns of the table below follow this order, so both must be changed together.
    const SmColorFormat formats[] = {Gray, RGB24, BGR24, RGB32, BGR32, YCbCr444_Planar, RGBA, BGRA, NV12};
    const char* const expected[] = {
        ".........",  // Gray
        "..-.K..O.",  // RGB24
        ".-.K..O..",  // BGR24
        "..-.K..O.",  // RGB32
        ".-.K..O..",  // BGR32
        ".........",  // YCbCr444_Planar
        "..-.K..A.",  // RGBA
        ".-.K..A..",  // BGRA
        ".........",  // NV12
    };
    for (std::size_t from = 0; from < std::size(formats); ++from) {
        for (std::size_t to = 0; to < std::size(formats); ++to) {
            SCOPED_TRACE(testing::Message() << from << " to " << to);
            const CmReferenceCountingImageAllocator source = MakePixel(formats[from], {10, 20, 30, 40});
            // The fourth byte tells the cases apart: 4 was in the target, 40 comes from the
            // source, and 255 is set by the conversion.
            CmReferenceCountingImageAllocator target = MakePixel(formats[to], {1, 2, 3, 4});
            const std::string failure = FailureOf([&] { CmHelpers::SwapChannels(source, target); });
            const char kind = expected[from][to];
            if (kind == '.') {
                EXPECT_EQ(failure, "3 Unable to swap color channels between the given formats");
                // A refused pair has no result to compare.
                continue;
            }
            // If a supported pair were refused, the target would still hold 1, 2, 3 and fail this
            // comparison.
            CmBytes pixel{30, 20, 10};
            if (kind != '-') pixel.push_back(kind == 'K' ? 4 : kind == 'A' ? 40 : 255);
            EXPECT_EQ(BytesOf(target.GetPlane(0)), pixel);
        }
    }
    CmReferenceCountingImageAllocator source, target = MakePixel(BGR24, {1, 2, 3});
    // This pair of formats is supported, so only the width of 2 against 1 can cause the error.
    source.Allocate(2, 1, RGB24);
    EXPECT_EQ(FailureOf([&] { CmHelpers::SwapChannels(source, target); }),
              "3 Unable to swap color channels between the given allocator dimensions");
}

// Ten pixels of 3 bytes take 30 bytes, which the alignment of 16 extends to 32. Rows are therefore
// packed for 16, but not for 1, where 30 would be expected. An allocator without an image has no
// packed rows.
TEST(HasPackedRows, ComparesWithTheAlignment) {
    CmReferenceCountingImageAllocator allocator;
    EXPECT_FALSE(CmHelpers::HasPackedRows(allocator, 0));
    allocator.Allocate(10, 2, RGB24, 16);
    EXPECT_TRUE(CmHelpers::HasPackedRows(allocator, 0));
    EXPECT_TRUE(CmHelpers::HasPackedRows(allocator, 16));
    EXPECT_FALSE(CmHelpers::HasPackedRows(allocator, 1));
}

}  // namespace
