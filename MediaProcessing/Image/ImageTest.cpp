/*
 * Checks plane views, orientations, images that share pixels until one is written, and the two
 * ways to run an operation on an image. Most images are filled with bytes that count up from a
 * known start, so expected contents can be worked out by hand and a stray write shows up as a
 * changed byte. Expected failures are compared as text made of the error code and the message.
 * Sharing is observed through plane addresses and IsSharedPlane, and the threaded tests join their
 * threads before the final comparisons.
 */
#include "MediaProcessing/Image/Image.h"

#include <gtest/gtest.h>

#include <atomic>
#include <thread>
#include <utility>

#include "MediaProcessing/Image/BaseImageTransformation.h"
#include "MediaProcessing/Image/ImageTesting.h"
#include "MediaProcessing/Image/StaticImageAllocator.h"

using namespace NmMediaProcessing;
using CmPlane = ImImageMemoryAllocation::CmPlane;

namespace {

// The pattern starts at 0 and runs on through rows and planes, so a 4 by 2 gray image holds the
// bytes 0 to 7. Later expectations rely on these values.
CmImage MakeImage(std::uint64_t width, std::uint64_t height, SmColorFormat format) {
    CmImage image;
    image.Allocate(width, height, format);
    FillWithPattern(image.Allocator());
    return image;
}

TEST(Plane, StaysInsideWhateverIsAskedFor) {
    std::uint8_t bytes[100] = {};
    const CmPlane plane(10, 10, 1, 1, 10, bytes);
    // Both coordinates are outside here. The message names x because x is checked first.
    EXPECT_EQ(FailureOf([&] { plane.GetPixelAddress(10, 10); }), "2 Argument x out of range");
    EXPECT_EQ(FailureOf([&] { plane.GetPixelAddress(0, 10); }), "2 Argument y out of range");

    // This is 2^64 - 1. In the case with this width, x + width wraps to 0, and 10 - width wraps to
    // 11, which x = 1 does not exceed. So the direct comparison of the widths has to catch it.
    constexpr std::uint64_t nearlyAll = ~std::uint64_t(0);
    const struct {
        std::uint64_t x, y, width, height;
        const char* failure;
    } cases[] = {
        {0, 0, 0, 5, "2 Clipping region is empty"},
        {0, 0, 5, 0, "2 Clipping region is empty"},
        {8, 0, 3, 1, "3 Clipping region is outside plane"},
        {0, 8, 1, 3, "3 Clipping region is outside plane"},
        {nearlyAll, 0, 2, 1, "3 Clipping region is outside plane"},  // The sum wraps around to 1.
        {0, nearlyAll - 3, 1, 5, "3 Clipping region is outside plane"},
        {1, 1, nearlyAll, 1, "3 Clipping region is outside plane"},
        {2, 3, 8, 7, ""},
    };
    for (const auto& each : cases) {
        SCOPED_TRACE(testing::Message() << each.x << " " << each.y << " " << each.width << " " << each.height);
        CmPlane cropped = plane;
        EXPECT_EQ(FailureOf([&] { cropped.Crop(each.x, each.y, each.width, each.height); }), each.failure);
        // After a failure the view must still start at the same byte and have its old width. The
        // successful case moves it by 2 + 3 * 10 = 32 bytes.
        if (*each.failure != 0) {
            EXPECT_EQ(cropped.GetData(), bytes);
            EXPECT_EQ(cropped.width, 10);
        } else {
            EXPECT_EQ(cropped.GetData(), bytes + 32);
            EXPECT_EQ(cropped.height, 7);
        }
    }
}

TEST(ImageOrientation, FlipsAndTurnsMeanTheSameInAllForms) {
    EXPECT_EQ((SmImageOrientation{2, false, false}), (SmImageOrientation{0, true, true}));
    // Normalizing takes two turns from 3 and toggles both flags, which gives one turn with the
    // mirror set and the vertical flip cleared.
    EXPECT_EQ((SmImageOrientation{3, true, false}), (SmImageOrientation{1, false, true}));
    EXPECT_NE((SmImageOrientation{1, false, false}), (SmImageOrientation{3, false, false}));

    SmImageOrientation onItsSide{1, false, false};
    // With one quarter turn, the vertical flip toggles horizontalMirror and the horizontal flip
    // then toggles verticalFlip. One turn with both flags set equals three turns with none.
    onItsSide.FlipVertically();
    EXPECT_EQ(onItsSide, (SmImageOrientation{1, false, true}));
    onItsSide.FlipHorizontally();
    EXPECT_EQ(onItsSide, (SmImageOrientation{3, false, false}));
    // Five turns are ignored, not reduced to one. The single turn after that gives two turns with
    // both flags set, which cancel out to the default orientation.
    onItsSide.Rotate(5);
    EXPECT_EQ(onItsSide, (SmImageOrientation{3, false, false}));
    onItsSide.Rotate(1);
    EXPECT_EQ(onItsSide, SmImageOrientation());
}

struct SmNote : ImImageExtension {
    explicit SmNote(int noteValue) : value(noteValue) {}
    // Makes a separate object of equal value, so that a cloned extension can be told from a shared
    // one by its address.
    std::unique_ptr<ImImageExtension> Clone() const override { return std::make_unique<SmNote>(value); }
    int value;
};

TEST(Image, CopiesShareThePixelsAndAllThatDescribesThem) {
    CmImage image = MakeImage(5, 3, SmColorFormat::YCbCr420_Planar);
    image.GetAttributes().pixelAspectRatio = 1.5;
    image.SetDisplayWidth(7);
    image.SetExtension(std::make_unique<SmNote>(42));

    // Pixels must be at the same address in both images, while the extension must be a different
    // object with the same value. The display width of 7 differs from the real width of 5, so a
    // copy that lost it would be noticed.
    const auto check = [&](const CmImage& copy) {
        EXPECT_EQ(std::as_const(copy).Allocator().GetPlane(2).GetData(),
                  std::as_const(image).Allocator().GetPlane(2).GetData());
        EXPECT_EQ(copy.GetWidth(), 5);
        EXPECT_EQ(copy.GetDisplayWidth(), 7);
        EXPECT_EQ(copy.GetDisplayHeight(), 3);
        EXPECT_EQ(copy.GetAttributes().pixelAspectRatio, 1.5);
        // A failed ASSERT returns from the lambda, which keeps the dereference below from reaching
        // a null pointer.
        ASSERT_NE(copy.GetExtension(), nullptr);
        EXPECT_NE(copy.GetExtension(), image.GetExtension());
        EXPECT_EQ(dynamic_cast<const SmNote&>(*copy.GetExtension()).value, 42);
    };
    const CmImage copy(image);
    check(copy);
    // Starts with another size and format, so the assignment has old contents to replace.
    CmImage assigned = MakeImage(9, 9, SmColorFormat::Gray);
    assigned = image;
    check(assigned);
    // Self-assignment must not release the pixels or the extension before taking them over.
    assigned = *&assigned;
    check(assigned);

    // Assigning an empty image drops the pixels and the extension here, but the image they were
    // copied from keeps its own.
    assigned = CmImage();
    EXPECT_FALSE(assigned.IsValid());
    EXPECT_EQ(assigned.GetExtension(), nullptr);
    EXPECT_TRUE(image.IsValid());
}

TEST(Image, AllocateForgetsWhatDescribedTheOldPicture) {
    CmImage image;
    EXPECT_EQ(image.GetAlignment(), 32);
    EXPECT_EQ(FailureOf([&] { image.GetColorFormat(); }), "1 No valid image data");
    EXPECT_EQ(FailureOf([&] { image.Allocator(); }), "1 No valid image data");
    // Attributes and display size can be set before there is a picture. Allocate must discard
    // them, so the display height falls back to the real height of 2.
    image.GetAttributes().isKeyFrame = true;
    image.SetDisplayHeight(4);
    image.Allocate(6, 2, SmColorFormat::NV12, 4);
    EXPECT_FALSE(image.GetAttributes().isKeyFrame);
    EXPECT_EQ(image.GetDisplayHeight(), 2);
    EXPECT_EQ(image.GetAlignment(), 4);
    // A failure leaves everything as it was.
    image.SetDisplayHeight(4);
    // A width of 0 is refused. The display height of 4 differs from the real height, so a reset
    // before the failure would be visible.
    EXPECT_NE(FailureOf([&] { image.Allocate(0, 2, SmColorFormat::Gray); }), "");
    EXPECT_EQ(image.GetDisplayHeight(), 4);
    EXPECT_EQ(image.GetColorFormat(), SmColorFormat::NV12);
}

TEST(Image, AllocatorsMoveInAndOut) {
    CmImage image = MakeImage(4, 2, SmColorFormat::Gray);
    const std::uint8_t* const pixels = std::as_const(image).Allocator().GetPlane(0).GetData();
    std::unique_ptr<ImImageMemoryAllocation> detached = image.DetachAllocator();
    EXPECT_FALSE(image.IsValid());
    EXPECT_EQ(image.GetWidth(), 0);
    // An image can be allocated anew after its allocator was detached. SetAllocator then replaces
    // this 1 by 1 picture, and the unchanged address shows that the detached pixels were not
    // copied.
    image.Allocate(1, 1, SmColorFormat::BGRA);
    image.SetAllocator(std::move(detached));
    EXPECT_EQ(image.GetWidth(), 4);
    EXPECT_EQ(image.GetHeight(), 2);
    EXPECT_EQ(std::as_const(image).Allocator().GetPlane(0).GetData(), pixels);
}

TEST(Image, ResetIfSharedKeepsTheOtherCopy) {
    CmImage image = MakeImage(4, 2, SmColorFormat::Gray);
    // Without a second owner this does nothing. Once the copy exists, the same call empties the
    // image, and the copy still ends with byte 7 of the pattern 0 to 7.
    image.ResetIfShared();
    EXPECT_TRUE(image.IsValid());
    const CmImage copy(image);
    image.ResetIfShared();
    EXPECT_FALSE(image.IsValid());
    EXPECT_EQ(BytesOf(copy.Allocator().GetPlane(0)).back(), 7);
}

// Each thread repeatedly copies a picture, writes to its copy, and hands it back for others to copy.
TEST(Image, CopyOnWriteHoldsBetweenThreads) {
    const CmImage original = MakeImage(64, 8, SmColorFormat::YCbCr420_Planar);
    const std::vector<std::uint8_t> expected = BytesOf(original.Allocator().GetPlane(0));
    std::atomic<int> damaged{0};
    std::vector<std::thread> threads;
    // Numbers start at 1, so the threads' patterns differ from the original's, which starts at 0.
    // Each thread captures an own copy of the image, and the lambda is mutable so that it can
    // write to that copy.
    for (unsigned number = 1; number <= 8; ++number)
        threads.emplace_back([&, number, own = original]() mutable {
            for (unsigned round = 0; round < 500; ++round) {
                CmImage first = original, second = first;
                // At this point the block is shared with first and the original, so the write has
                // to go to a private copy. The comparisons below detect it if the shared block was
                // changed instead.
                FillWithPattern(second.Allocator(), number * 7 + round);
                const std::vector<std::uint8_t> written = BytesOf(second.Allocator().GetPlane(0));
                // The last owner of a block writes to it directly.
                FillWithPattern(own.Allocator(), number);
                // Shares the block just written with second, which goes away at the end of the
                // round. That leaves own as its last owner when the next round writes to it.
                own = second;
                // Each comparison adds 0 or 1 to the atomic counter, so a single mismatch in any
                // thread makes the final count nonzero.
                damaged += BytesOf(first.Allocator().GetPlane(0)) != expected;
                damaged += BytesOf(std::as_const(own).Allocator().GetPlane(0)) != written;
            }
        });
    for (std::thread& thread : threads) thread.join();
    EXPECT_EQ(damaged, 0);
    EXPECT_EQ(BytesOf(original.Allocator().GetPlane(0)), expected);
    // All copies are gone or have moved to other blocks by now. A block still reported as shared
    // would mean that an owner was not counted off.
    EXPECT_FALSE(original.Allocator().IsSharedPlane(0));
}

// Two threads repeatedly un-share the same block at the same time.
TEST(Image, BothOwnersMayWriteAtOnce) {
    for (int round = 0; round < 300; ++round) {
        // Both images are created anew in each round, so every round starts with one block that
        // has exactly two owners.
        CmImage first = MakeImage(16, 4, SmColorFormat::Gray), second = first;
        std::thread other([&] { FillWithPattern(second.Allocator(), 100); });
        FillWithPattern(first.Allocator(), 50);
        // Joining comes before the assertions, because a failed ASSERT returns from the test and
        // destroying a thread that was not joined terminates the program.
        other.join();
        ASSERT_EQ(BytesOf(first.Allocator().GetPlane(0)).front(), 50);
        ASSERT_EQ(BytesOf(second.Allocator().GetPlane(0)).front(), 100);
        ASSERT_FALSE(first.Allocator().IsSharedPlane(0) || second.Allocator().IsSharedPlane(0));
    }
}

// Operations that implement only one of the two forms of Execute. Both invert the first plane.
void Invert(ImImageMemoryAllocation& allocator) {
    // Inverts the byte at each pixel's address, which covers the whole plane for one-byte pixels.
    // Inverting twice restores the original, so an operation that ran twice by mistake would be
    // noticed.
    const ImImageMemoryAllocation::CmWriteablePlane& plane = allocator.GetWriteablePlane(0);
    for (std::uint64_t y = 0; y < plane.height; ++y)
        for (std::uint64_t x = 0; x < plane.width; ++x) *plane.GetPixelAddress(x, y) ^= 0xFF;
}

// Declaring one Execute hides the inherited overloads, hence the using declaration. The one for
// GetScratchBuffer makes it callable from the tests.
class CmInvertInPlace : public CmBaseImageTransformation<ImImageTransformation> {
public:
    using CmBaseImageTransformation::Execute;
    using CmBaseImageTransformation::GetScratchBuffer;
    void Execute(CmImage& image) override { Invert(image.Allocator()); }
    std::unique_ptr<ImImageTransformation> Clone() const override {
        return ReleaseClone(std::make_unique<CmInvertInPlace>());
    }
};

class CmInvertIntoOutput : public CmBaseImageTransformation<ImImageOverlayTransformation> {
public:
    using CmBaseImageTransformation::Execute;
    // The picture is completed in a separate image and assigned last, so input and output may be
    // the same object. The description is copied after Allocate, which would have reset it.
    void Execute(const CmImage& input, CmImage& output) override {
        CmImage result;
        result.Allocate(input.GetWidth(), input.GetHeight(), input.GetColorFormat());
        result.Allocator().Copy(input.Allocator());
        result.CopyDescription(input);
        Invert(result.Allocator());
        output = result;
    }
    // Forwards to CloneOverlay, so that both ways of cloning yield the same type and treat the
    // flags alike.
    std::unique_ptr<ImImageTransformation> Clone() const override { return CloneOverlay(); }
    std::unique_ptr<ImImageOverlayTransformation> CloneOverlay() const override {
        return ReleaseClone(std::make_unique<CmInvertIntoOutput>());
    }
};

// Runs each typed test below with both operations, since a caller must not be able to tell which
// form of Execute an operation implements.
template <class Operation>
class CmTransformation : public testing::Test {};
using Operations = testing::Types<CmInvertInPlace, CmInvertIntoOutput>;
TYPED_TEST_SUITE(CmTransformation, Operations);

// Covers a separate output, work in place, and one image as both source and target. Inverting 0 to
// 7 gives 255 down to 248. The input must still begin with 0, although the other two images
// started out sharing its pixels.
TYPED_TEST(CmTransformation, WorksInPlaceAndIntoAnother) {
    const CmImage input = MakeImage(4, 2, SmColorFormat::Gray);
    TypeParam operation;
    CmImage output, inPlace = input, aliased = input;
    input.TransformTo(operation, output);
    inPlace.Transform(operation);
    aliased.TransformTo(operation, aliased);
    const std::vector<std::uint8_t> expected{255, 254, 253, 252, 251, 250, 249, 248};
    EXPECT_EQ(BytesOf(output.Allocator().GetPlane(0)), expected);
    EXPECT_EQ(BytesOf(inPlace.Allocator().GetPlane(0)), expected);
    EXPECT_EQ(BytesOf(aliased.Allocator().GetPlane(0)), expected);
    EXPECT_EQ(BytesOf(input.Allocator().GetPlane(0)).front(), 0);

    // The result is written to the caller's memory.
    std::uint8_t bytes[8] = {};
    CmImage framed(std::make_unique<CmStaticImageAllocator>(4, 2, SmColorFormat::Gray, 4, bytes));
    framed.Transform(operation);
    EXPECT_EQ(bytes[7], 255);
}

TYPED_TEST(CmTransformation, ClonesTakeTheFlagsAlong) {
    TypeParam operation;
    // The original holds 4 and the clone ends with 6, so AddFlags adds to the copied flags, and
    // changing the clone leaves the original alone. The cast to a reference throws if the clone
    // has another type.
    operation.AddFlags(FastScaling);
    const std::unique_ptr<ImImageTransformation> clone = operation.Clone();
    clone->AddFlags(HighQualityScaling);
    EXPECT_EQ(dynamic_cast<TypeParam&>(*clone).GetFlags(), 6);
    EXPECT_EQ(operation.GetFlags(), 4);
}

// A smaller request returns the same block, which must start at a multiple of 64. Writing byte
// 99999 touches the end of the enlarged one. Requests for 2 GiB and for 2^64 - 1 bytes are refused
// with bad_alloc, and afterwards even a request for 0 bytes still yields a pointer.
TEST(Transformation, ScratchMemoryOnlyGrows) {
    CmInvertInPlace operation;
    std::uint8_t* const first = operation.GetScratchBuffer(200);
    EXPECT_EQ(reinterpret_cast<std::uintptr_t>(first) % 64, 0);
    EXPECT_EQ(operation.GetScratchBuffer(100), first);
    operation.GetScratchBuffer(100000)[99999] = 1;
    EXPECT_THROW(operation.GetScratchBuffer(0x80000000), std::bad_alloc);
    EXPECT_THROW(operation.GetScratchBuffer(~std::uint64_t(0)), std::bad_alloc);
    EXPECT_NE(operation.GetScratchBuffer(0), nullptr);
}

}  // namespace
