/*
 * Runs the allocators for reference-counted memory, for a caller's memory and for a Windows
 * canvas, and compares their layouts, addresses, bytes and errors. Layouts and failures are turned
 * into text, so that a table row can state the expected result. A failure reads as its error code
 * and message, and is empty if nothing was thrown. Pattern fills show where a pixel came from
 * after a crop, copy or swap. The last section pairs the kinds with each other.
 */
#include <gtest/gtest.h>

#include "MediaProcessing/Error/MediaProcessingError.h"
#include "MediaProcessing/Image/ImageTesting.h"
#include "MediaProcessing/Image/ReferenceCountingImageAllocator.h"
#include "MediaProcessing/Image/StaticImageAllocator.h"
#include "MediaProcessing/Image/WindowsGDIAllocator.h"

using namespace NmMediaProcessing;
using enum SmColorFormat;
using CmPlane = ImImageMemoryAllocation::CmPlane;

namespace {

const std::uint8_t* DataOf(const ImImageMemoryAllocation& allocator, std::uint64_t plane = 0) {
    return allocator.GetPlane(plane).GetData();
}

// "width x height, bytes per pixel / pixel stride" of each plane.
std::string LayoutOf(const ImImageMemoryAllocation& allocator) {
    std::string text;
    for (std::uint64_t i = 0; i < allocator.GetPlaneCount(); ++i) {
        const CmPlane& plane = allocator.GetPlane(i);
        text += (i > 0 ? ", " : "") + std::to_string(plane.width) + "x" + std::to_string(plane.height) + " " +
                std::to_string(plane.bytesPerPixel) + "/" + std::to_string(plane.pixelStride);
    }
    return text;
}

// --- Reference-counted planes ---

TEST(ReferenceCountingImageAllocator, LaysOutEveryFormat) {
    // The odd size shows the rounding: halved chroma sizes round up, so 5x3 gives 3x2. YCbCr422
    // halves only the width.
    const struct {
        SmColorFormat format;
        const char* layout;
    } cases[] = {
        {Gray, "5x3 1/1"},
        {RGB24, "5x3 3/3"},
        {BGR24, "5x3 3/3"},
        {RGB32, "5x3 3/4"},
        {BGR32, "5x3 3/4"},
        {YCbCr420_Planar, "5x3 1/1, 3x2 1/1, 3x2 1/1"},
        {YCbCr422_Planar, "5x3 1/1, 3x3 1/1, 3x3 1/1"},
        {YCbCr444_Planar, "5x3 1/1, 5x3 1/1, 5x3 1/1"},
        {RGBA, "5x3 4/4"},
        {BGRA, "5x3 4/4"},
        {NV12, "5x3 1/1, 3x2 2/2"},
    };
    CmReferenceCountingImageAllocator allocator;
    for (const auto& each : cases) {
        allocator.Allocate(5, 3, each.format);
        EXPECT_EQ(LayoutOf(allocator), each.layout);
        EXPECT_EQ(allocator.GetColorFormat(), each.format);
        FillWithPattern(allocator);
    }
}

TEST(ReferenceCountingImageAllocator, RowsStartOnTheAlignment) {
    // An alignment of 0 stands for 32 here: 101 pixels of 3 bytes need 303 bytes, which become
    // 320, or 304 with an alignment of 4. Rows of 400 bytes become 416. The last case uses the
    // largest alignment that is accepted.
    const struct {
        std::uint64_t width, alignment;
        SmColorFormat format;
        std::uint64_t stride;
    } cases[] = {{101, 0, BGR24, 320}, {101, 4, BGR24, 304}, {100, 0, RGB32, 416}, {7, 65536, Gray, 65536}};
    for (const auto& each : cases) {
        CmReferenceCountingImageAllocator allocator;
        allocator.Allocate(each.width, 2, each.format, each.alignment);
        EXPECT_EQ(allocator.GetPlane(0).rowStride, each.stride);
        EXPECT_EQ(reinterpret_cast<std::uintptr_t>(DataOf(allocator)) % allocator.GetAlignment(), 0);
    }
}

TEST(ReferenceCountingImageAllocator, RefusesWhatIsOutOfRangeAndKeepsItsImage) {
    CmReferenceCountingImageAllocator allocator;
    EXPECT_EQ(FailureOf([&] { allocator.GetPlane(0); }), "1 No image is allocated");
    allocator.Allocate(4, 4, Gray);
    const std::uint8_t* const data = DataOf(allocator);
    // Cases with more than one bad argument fix the order of the checks: width, then height, then
    // alignment, then format.
    const struct {
        std::uint64_t width, height;
        SmColorFormat format;
        std::uint64_t alignment;
        const char* failure;
    } cases[] = {
        {0, 0, Gray, 0, "2 Image width is out of range"},
        {32768, 1, Gray, 0, "2 Image width is out of range"},
        {1, 32768, Gray, 65537, "2 Image height is out of range"},
        {1, 1, None, 65537, "2 Image alignment is out of range"},
        {1, 1, SmColorFormat(11), 0, "2 Unsupported color format"},
    };
    for (const auto& each : cases)
        EXPECT_EQ(FailureOf([&] { allocator.Allocate(each.width, each.height, each.format, each.alignment); }),
                  each.failure);
    // Each side is within its range, but the image needs about 4 GiB. The old image must outlive
    // this failure, so memory for the new one has to be obtained before the old is given up.
    EXPECT_THROW(allocator.Allocate(32767, 32767, RGBA), std::bad_alloc);
    EXPECT_EQ(DataOf(allocator), data);
    EXPECT_EQ(FailureOf([&] { allocator.GetWriteablePlane(1); }), "2 Plane index out of range");
    allocator.Allocate(32767, 1, Gray);
}

TEST(ReferenceCountingImageAllocator, KeepsItsMemoryWhileTheLayoutStays) {
    CmReferenceCountingImageAllocator allocator;
    allocator.Allocate(8, 4, RGB24);
    const CmReferenceCountingImageAllocator copy(allocator);
    const std::uint8_t* const data = DataOf(allocator);
    // Exchanging the order of the colors leaves the layout alone, so the memory is kept, even
    // though the copy shares it. The format belongs to the allocator and not to the memory, so the
    // copy still reports RGB24 at the end.
    allocator.Allocate(8, 4, BGR24);
    EXPECT_EQ(DataOf(allocator), data);
    EXPECT_TRUE(allocator.IsSharedPlane(0));
    allocator.Allocate(8, 4, BGR24, 4);  // A row now has 24 bytes instead of 32.
    EXPECT_FALSE(allocator.IsSharedPlane(0));
    EXPECT_EQ(copy.GetColorFormat(), RGB24);
}

TEST(ReferenceCountingImageAllocator, ACroppedPlaneStaysCroppedWhenItIsUnshared) {
    CmReferenceCountingImageAllocator whole;
    whole.Allocate(6, 6, YCbCr420_Planar);
    FillWithPattern(whole);
    CmReferenceCountingImageAllocator cropped(whole);
    cropped.Crop(1, 1, 3, 3);
    EXPECT_EQ(LayoutOf(cropped), "3x3 1/1, 2x2 1/1, 2x2 1/1");
    // The default alignment makes rows of 32 bytes, so pixel (1, 1) lies 33 bytes in. The chroma
    // offset is 1 / 2 = 0, so those planes still start where they did.
    EXPECT_EQ(DataOf(cropped), DataOf(whole) + 32 + 1);
    EXPECT_EQ(DataOf(cropped, 2), DataOf(whole, 2));
    const std::vector<std::uint8_t> before = BytesOf(cropped.GetPlane(0));
    EXPECT_EQ(before.front(), 7);
    // Asking for write access separates plane 0 alone. The original is then the single owner of
    // its plane 0, while the chroma planes stay shared.
    cropped.GetWriteablePlane(0);
    EXPECT_FALSE(whole.IsSharedPlane(0) || cropped.IsSharedPlane(0));
    EXPECT_TRUE(whole.IsSharedPlane(1));
    EXPECT_EQ(BytesOf(cropped.GetPlane(0)), before);
    FillWithPattern(cropped, 200);
    EXPECT_EQ(BytesOf(whole.GetPlane(0)).at(7), 7);
}

TEST(ReferenceCountingImageAllocator, CropsChromaAlongOrChangesNothing) {
    // For the 2x1 region at (5, 0), one chroma column from 2 fits, but luma would end at 7 of 6.
    // Luma is therefore cropped before the chroma planes, so that its failure leaves the image as
    // it was. In the last case, clamping moves the NV12 chroma origin from 4 to 2, and again it is
    // luma that refuses.
    const struct {
        SmColorFormat format;
        std::uint64_t x, y, width, height;
        const char* layout;
    } cases[] = {
        {YCbCr422_Planar, 1, 1, 3, 3, "3x3 1/1, 2x3 1/1, 2x3 1/1"},
        {YCbCr444_Planar, 1, 1, 3, 3, "3x3 1/1, 3x3 1/1, 3x3 1/1"},
        {NV12, 5, 5, 1, 1, "1x1 1/1, 1x1 2/2"},
        {YCbCr420_Planar, 6, 0, 1, 1, "6x6 1/1, 3x3 1/1, 3x3 1/1"},
        {YCbCr420_Planar, 5, 0, 2, 1, "6x6 1/1, 3x3 1/1, 3x3 1/1"},  // Only the luma region is outside.
        {NV12, 9, 9, 1, 1, "6x6 1/1, 3x3 2/2"},
    };
    for (const auto& each : cases) {
        CmReferenceCountingImageAllocator allocator;
        allocator.Allocate(6, 6, each.format);
        const std::string failure = FailureOf([&] { allocator.Crop(each.x, each.y, each.width, each.height); });
        EXPECT_EQ(LayoutOf(allocator), each.layout);
        EXPECT_EQ(failure, allocator.GetPlane(0).width == 6 ? "3 Clipping region is outside plane" : "");
    }
}

TEST(ReferenceCountingImageAllocator, ReinterpretsWhereTheBytesAllowIt) {
    // RGB24 cannot become RGB32 because its pixels are 3 bytes apart and not 4. Gray can become
    // planar because the chroma planes are simply added to it.
    const struct {
        SmColorFormat from, to;
        const char* result;
    } cases[] = {
        {BGR24, RGB24, "3x3 3/3"},
        {RGBA, BGR32, "3x3 3/4"},
        {RGB32, BGRA, "3x3 4/4"},
        {YCbCr420_Planar, Gray, "3x3 1/1"},
        {Gray, YCbCr420_Planar, "3x3 1/1, 2x2 1/1, 2x2 1/1"},
        {Gray, YCbCr422_Planar, "3x3 1/1, 2x3 1/1, 2x3 1/1"},
        {Gray, YCbCr444_Planar, "3x3 1/1, 3x3 1/1, 3x3 1/1"},
        {NV12, NV12, "3x3 1/1, 2x2 2/2"},
        {RGB24, RGB32, "2 Invalid color format conversion"},
        {NV12, Gray, "2 Invalid color format conversion"},
        {YCbCr420_Planar, YCbCr422_Planar, "2 Invalid color format conversion"},
        {Gray, NV12, "2 Unknown color format"},
        {Gray, SmColorFormat(11), "2 Unknown color format"},
    };
    for (const auto& each : cases) {
        CmReferenceCountingImageAllocator allocator;
        allocator.Allocate(3, 3, each.from);
        const std::string failure = FailureOf([&] { allocator.ReinterpretFormat(each.to); });
        EXPECT_EQ(failure.empty() ? LayoutOf(allocator) : failure, each.result);
        // A refused conversion must leave the old format in place, and the image must be writable
        // in either case.
        EXPECT_EQ(allocator.GetColorFormat(), failure.empty() ? each.to : each.from);
        FillWithPattern(allocator);
    }
}

TEST(ReferenceCountingImageAllocator, APlaneTakesNoDimensionsThatDontFit) {
    CmReferenceCountingImageAllocator::CmAllocatedPlane plane;
    EXPECT_EQ(FailureOf([&] { plane.Reinterpret(1, 1, 1, 1); }), "1 No image is allocated");
    // A row of 10 bytes occupies 32 with the default alignment, and this padding may be used: 8
    // pixels at a stride of 4 fit exactly, while 9 need 36.
    plane = CmReferenceCountingImageAllocator::CmAllocatedPlane({10, 4, 1, 1}, 0);
    const char* const tooSmall = "2 Previous plane is too small for new interpretation";
    EXPECT_EQ(FailureOf([&] { plane.Reinterpret(10, 5, 1, 1); }), tooSmall);
    EXPECT_EQ(FailureOf([&] { plane.Reinterpret(9, 4, 4, 4); }), tooSmall);
    // In 64 bits, 2^62 * 4 wraps to 0, so a plain product would seem to fit.
    EXPECT_EQ(FailureOf([&] { plane.Reinterpret(std::uint64_t(1) << 62, 4, 4, 4); }), tooSmall);
    plane.Reinterpret(8, 4, 3, 4);
    EXPECT_EQ(plane.width, 8);
}

// --- Memory of a caller ---

struct SmFrame {
    // The allocators keep pointers into this buffer, so the frame must outlive them. Planes start
    // 10000 bytes apart, and a planar test image must not need more than that for one plane.
    std::vector<std::uint8_t> bytes = std::vector<std::uint8_t>(100000);
    CmStaticImageAllocator Make(std::uint64_t width, std::uint64_t height, SmColorFormat format, std::uint64_t stride) {
        return {width, height, format, stride, bytes.data()};
    }
    CmStaticImageAllocator MakePlanar(std::uint64_t width, std::uint64_t height, SmColorFormat format) {
        std::vector<CmStaticImageAllocator::SmPlaneMemory> planes{
            {width, bytes.data()}, {(width + 1) / 2, bytes.data() + 10000}, {(width + 1) / 2, bytes.data() + 20000}};
        // NV12 keeps both chroma values in one plane. A row of them takes two bytes for each pair
        // of columns, which is as much as the luma row when the width is even.
        if (format == NV12) {
            planes.pop_back();
            planes[1].rowStride = width;
        }
        return {width, height, format, planes};
    }
};

TEST(StaticImageAllocator, FindsTheAlignmentBehindTheRowStride) {
    SmFrame frame;
    // The result is the smallest power of two that rounds a packed row up to the stride: 1923
    // becomes 1924 with 2. No power of two turns 1920 into 2000, so there the stride itself is
    // returned.
    EXPECT_EQ(frame.Make(640, 4, BGR24, 1920).GetDefaultAlignment(), 1);
    EXPECT_EQ(frame.Make(641, 4, BGR24, 1924).GetDefaultAlignment(), 2);
    EXPECT_EQ(frame.Make(640, 4, BGR24, 2000).GetDefaultAlignment(), 2000);
    CmStaticImageAllocator cropped = frame.MakePlanar(8, 4, YCbCr420_Planar);
    cropped.Crop(0, 0, 2, 2);
    // Luma now uses 2 bytes of an 8-byte row and chroma 1 of 4. No single alignment produces both
    // strides.
    EXPECT_THROW(cropped.GetAlignment(), CmStaticImageAllocationError);
}

TEST(StaticImageAllocator, AllocateOnlyVerifies) {
    SmFrame frame;
    CmStaticImageAllocator packed = frame.Make(640, 4, BGR24, 1920);
    CmStaticImageAllocator planar = frame.MakePlanar(5, 3, YCbCr420_Planar);
    CmStaticImageAllocator pairs = frame.MakePlanar(4, 4, NV12);
    // An alignment fits if it leaves the stride at 1920. That is 15 * 128, while 256 would need
    // 2048. The first row must stay first: it sets the alignment of 128, which the refused calls
    // after it must not change.
    const struct {
        CmStaticImageAllocator* allocator;
        std::uint64_t width, height;
        SmColorFormat format;
        std::uint64_t alignment;
        const char* failure;
    } cases[] = {
        {&packed, 640, 4, BGR24, 128, ""},
        {&packed, 640, 4, BGR24, 256, "2 Alignment doesn't match the static buffer row stride"},
        {&packed, 640, 5, BGR24, 0, "2 Image size cannot be changed during allocation"},
        {&packed, 640, 4, RGB24, 0, "2 Color format cannot be changed during allocation"},
        {&planar, 5, 4, YCbCr420_Planar, 0, "2 Plane size cannot be changed during allocation"},
        {&planar, 5, 3, YCbCr420_Planar, 0, ""},
        {&pairs, 4, 4, NV12, 0, "2 Unsupported color format"},
    };
    for (const auto& each : cases) {
        SCOPED_TRACE(each.failure);
        EXPECT_EQ(FailureOf([&] { each.allocator->Allocate(each.width, each.height, each.format, each.alignment); }),
                  each.failure);
    }
    EXPECT_EQ(packed.GetAlignment(), 128);
    // The memory belongs to the caller, so the plane survives Release. What is forgotten is the
    // requested alignment, which falls back to the one behind the stride, here 1.
    packed.Release();
    EXPECT_EQ(packed.GetAlignment(), 1);
    EXPECT_EQ(packed.GetPlaneCount(), 1);
    try {
        packed.Allocate(1, 1, Gray);
        FAIL();
    } catch (const CmStaticImageAllocationError& error) {
        EXPECT_NE(error.GetDescription().find(": error code 1: base error code 2"), std::string::npos);
    }
}

TEST(StaticImageAllocator, RefusesMemoryThatCannotHoldTheImage) {
    std::uint8_t bytes[100];
    const auto make = [&](std::uint64_t width, std::uint64_t height, SmColorFormat format, std::uint64_t stride,
                          std::uint8_t* data) {
        return FailureOf([&] { CmStaticImageAllocator(width, height, format, stride, data); });
    };
    EXPECT_EQ(make(5, 5, NV12, 5, bytes), "2 Specifed color format has more than one plane");
    EXPECT_EQ(make(5, 5, SmColorFormat(12), 5, bytes), "2 Unknown image color format");
    EXPECT_EQ(make(5, 5, Gray, 5, nullptr), "2 Static buffer pointer cannot be NULL");
    EXPECT_EQ(make(0, 5, Gray, 5, bytes), "2 Image width is out of range");
    EXPECT_EQ(make(5, 32768, Gray, 5, bytes), "2 Image height is out of range");
    EXPECT_EQ(make(5, 5, RGB24, 14, bytes), "3 Row stride is too small for width and color format");
    EXPECT_EQ(FailureOf([&] {
                  CmStaticImageAllocator(4, 4, YCbCr420_Planar, {{4, bytes}, {2, bytes}});
              }),
              "3 Plane count doesn't match color format");
    CmStaticImageAllocator allocator(4, 4, Gray, 4, bytes);
    EXPECT_EQ(FailureOf([&] { allocator.AddPlane(4, 4, 3, 2, 8, bytes); }),
              "3 Pixel stride is too small for color format");
}

TEST(StaticImageAllocator, WritesWhereItsOwnerLooks) {
    CmReferenceCountingImageAllocator owner;
    owner.Allocate(5, 3, YCbCr420_Planar);
    FillWithPattern(owner);
    const CmReferenceCountingImageAllocator before(owner);
    // The copy above shares the owner's memory. Wrapping the owner for writing must first separate
    // the two, or the patch would show in the copy as well.
    CmStaticImageAllocator region(owner);
    region.Allocate(5, 3, YCbCr420_Planar);
    region.Crop(1, 1, 3, 2);
    EXPECT_EQ(LayoutOf(region), "3x2 1/1, 2x1 1/1, 2x1 1/1");
    CmReferenceCountingImageAllocator patch;
    patch.Allocate(3, 2, YCbCr420_Planar);
    FillWithPattern(patch, 100);
    region.Copy(patch);  // This works although the region's rows are no longer aligned.
    // Rows have five pixels, so the patch starts at index 1 * 5 + 1 = 6, and its second row at 11.
    EXPECT_EQ(BytesOf(owner.GetPlane(0)),
              (std::vector<std::uint8_t>{0, 1, 2, 3, 4, 5, 100, 101, 102, 9, 10, 103, 104, 105, 14}));
    EXPECT_EQ(BytesOf(before.GetPlane(0)).at(6), 6);
}

TEST(StaticImageAllocator, ReinterpretsOnlyPackedFormats) {
    SmFrame frame;
    CmStaticImageAllocator allocator = frame.Make(4, 4, RGBA, 16);
    allocator.ReinterpretFormat(BGR32);
    EXPECT_EQ(LayoutOf(allocator), "4x4 3/4");
    EXPECT_EQ(FailureOf([&] { allocator.ReinterpretFormat(RGB24); }), "2 Invalid color format conversion");
    EXPECT_EQ(FailureOf([&] { allocator.ReinterpretFormat(YCbCr444_Planar); }), "2 Invalid color format conversion");
    EXPECT_EQ(FailureOf([&] { allocator.ReinterpretFormat(NV12); }), "2 Unknown color format");
}

// The chroma size is rounded down, and nothing past the chroma plane may be read.
TEST(StaticImageAllocator, OddNV12CanBeCroppedAndCopied) {
    std::uint8_t luma[15], chroma[4] = {1, 2, 3, 4};
    CmStaticImageAllocator allocator(5, 3, NV12, {{5, luma}, {4, chroma}});
    EXPECT_EQ(LayoutOf(allocator), "5x3 1/1, 2x1 2/2");
    FillWithPattern(allocator, 1);
    CmStaticImageAllocator corner = allocator;
    // The chroma position would be (2, 1), past the plane. It is moved back to (1, 0), the pair at
    // byte 2.
    corner.Crop(4, 2, 1, 1);
    EXPECT_EQ(BytesOf(corner.GetPlane(1)), BytesOf(CmPlane(1, 1, 2, 2, 4, chroma + 2)));
    allocator.Crop(0, 0, 5, 3);
    EXPECT_EQ(LayoutOf(allocator), "5x3 1/1, 2x1 2/2");

    CmReferenceCountingImageAllocator copy;
    copy.Copy(allocator);
    // The copy has a chroma plane of the rounded-up size, so the missing column and row are filled
    // by repeating the last ones: a row becomes a, b, c, d, c, d, and occurs twice.
    EXPECT_EQ(LayoutOf(copy), "5x3 1/1, 3x2 2/2");
    const std::uint8_t a = chroma[0], b = chroma[1], c = chroma[2], d = chroma[3];
    EXPECT_EQ(BytesOf(copy.GetPlane(1)), (std::vector<std::uint8_t>{a, b, c, d, c, d, a, b, c, d, c, d}));
}

// --- Canvas ---

TEST(WindowsGDIAllocator, TakesWhatA32BitDisplayTakes) {
    CmWindowsGDIAllocator allocator;
    allocator.Release();
    EXPECT_EQ(allocator.GetPlaneCount(), 0);
    EXPECT_EQ(FailureOf([&] { allocator.GetColorFormat(); }), "1 No image is allocated");
    EXPECT_EQ(FailureOf([&] { allocator.Allocate(0, 1, BGRA); }), "2 Image width is out of range");
    allocator.Allocate(100, 10, BGRA);
    EXPECT_EQ(LayoutOf(allocator), "100x10 4/4");
    EXPECT_EQ(allocator.GetPlane(0).rowStride, 400);
    EXPECT_EQ(allocator.GetAlignment(), 4);
    EXPECT_THROW(allocator.Allocate(100, 10, BGR24), CmVideoProcessingError);
    EXPECT_THROW(allocator.Allocate(100, 10, BGRA, 32), CmVideoProcessingError);
    EXPECT_EQ(FailureOf([&] { allocator.ReinterpretFormat(RGBA); }), "1 Cannot change color format on this device");
    EXPECT_EQ(FailureOf([&] { allocator.GetPlane(1); }), "2 Plane index out of range");
    const std::uint8_t* const data = DataOf(allocator);
    // 100 pixels take 400 bytes, which is 25 * 16, so the alignment can be raised to 16 without
    // new memory. With 32 the row would need 416, which is refused above.
    allocator.Allocate(100, 10, BGRA, 16);
    EXPECT_EQ(DataOf(allocator), data);
    EXPECT_EQ(allocator.GetAlignment(), 16);

    CmWindowsGDIAllocator copy;
    copy.Copy(allocator);
    EXPECT_EQ(copy.GetAlignment(), 16);
    // A row of 99 pixels has 396 bytes, which is not a multiple of 16, so the copy falls back to
    // an alignment of 4.
    allocator.Crop(0, 0, 99, 10);
    copy.Copy(allocator);
    EXPECT_EQ(copy.GetAlignment(), 4);
}

TEST(WindowsGDIAllocator, TheCanvasCountsRowsFromTheTop) {
    CmWindowsGDIAllocator allocator;
    allocator.Allocate(3, 4, CmWindowsGDIAllocator::GetRecommendedColorFormat());
    const SmCanvas canvas = allocator.GetHandle();
    // The plane counts rows from the other end: of its four rows, row 3 is row 0 of the canvas,
    // and the plane's data begins at canvas row 3.
    EXPECT_EQ(canvas.Row(0), allocator.GetPlane(0).GetPixelAddress(0, 3));
    EXPECT_EQ(canvas.Row(3), DataOf(allocator));
    // Cropping changes the plane and not the canvas, whose handle still starts at the same row.
    allocator.Crop(1, 1, 1, 1);
    EXPECT_EQ(allocator.GetHandle().Row(0), canvas.Row(0));
    allocator.Allocate(1, 1, BGR32);  // This must not return the cropped region of the old image.
    EXPECT_EQ(allocator.GetHandle().height, 1);
}

// --- All allocators ---

TEST(Allocators, SwapAcrossKinds) {
    const auto fill = [](ImImageMemoryAllocation& allocator, unsigned first) {
        // A static allocator already has its planes, so just the empty ones are allocated here,
        // and later rounds reuse what an earlier swap left.
        if (allocator.GetPlaneCount() == 0) allocator.Allocate(4, 2, BGRA);
        FillWithPattern(allocator, first);
    };
    SmFrame frame, otherFrame;
    CmReferenceCountingImageAllocator counting, otherCounting;
    CmStaticImageAllocator fixed = frame.Make(4, 2, BGRA, 16), otherFixed = otherFrame.Make(4, 2, BGRA, 20);
    CmWindowsGDIAllocator canvas, otherCanvas;
    ImImageMemoryAllocation* const firsts[] = {&counting, &fixed, &canvas};
    ImImageMemoryAllocation* const seconds[] = {&otherCounting, &otherFixed, &otherCanvas};
    for (ImImageMemoryAllocation* first : firsts) {
        for (ImImageMemoryAllocation* second : seconds) {
            fill(*first, 10);
            fill(*second, 90);
            first->Swap(*second);
            EXPECT_EQ(BytesOf(first->GetPlane(0)).front(), 90);
            EXPECT_EQ(BytesOf(second->GetPlane(0)).front(), 10);
            // Swapping or copying an image with itself must keep its bytes. The 4x2 image has 32
            // of them, so the last is 90 + 31.
            first->Swap(*first);
            first->Copy(*first);
            EXPECT_EQ(BytesOf(first->GetPlane(0)).back(), 90 + 31);
            second->Copy(*first);
            EXPECT_EQ(BytesOf(second->GetPlane(0)).back(), 90 + 31);
        }
    }
}

TEST(Allocators, AStaticFrameTakesNothingThatDoesntFit) {
    SmFrame frame;
    CmStaticImageAllocator fixed = frame.Make(4, 2, Gray, 4);
    FillWithPattern(fixed, 10);
    CmReferenceCountingImageAllocator larger;
    larger.Allocate(4, 3, Gray);
    FillWithPattern(larger, 90);
    // The frame cannot grow to three rows, so the swap must fail whichever side starts it, and
    // before either image has changed.
    EXPECT_THROW(fixed.Swap(larger), CmStaticImageAllocationError);
    EXPECT_THROW(larger.Swap(fixed), CmStaticImageAllocationError);
    EXPECT_EQ(BytesOf(fixed.GetPlane(0)).front(), 10);
    EXPECT_EQ(BytesOf(larger.GetPlane(0)).size(), 12);
}

}  // namespace
