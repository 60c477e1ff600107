/*
 * Compares masking on the device with CmPrivacyMaskTransform, which does the same in memory, and
 * checks failures and the lifetime of resources. The fixture installs test graphics that can count
 * calls and make them fail, and uploads pictures as surfaces. Its Draw runs one Execute and reads
 * the result back, either on a transform that the test keeps, to see what carries over between
 * calls, or on a fresh one. The target size lives in the shared helper, so a test sets it before
 * it draws.
 */
#include "MediaProcessing/MaskingDx/PrivacyMaskTransformDx.h"

#include <gmock/gmock.h>

#include <algorithm>

#include "MediaProcessing/Masking/MasksForTests.h"
#include "MediaProcessing/Masking/PrivacyMaskTransform.h"
#include "Platform/Testing/TestGraphics.h"

namespace NmMediaProcessing {
namespace {

using Bytes = std::vector<std::uint8_t>;

// Every selector has one cell. Odd ones are solid, even ones blur with levels from 0 to 100, and every third is
// removable.
CmPrivacyMaskLayout MakeCrowdedMask() {
    CmPrivacyMaskGridDefinition grid(15, 20);
    for (int selector = 1; selector <= 255; ++selector) {
        // From selector 6 on, the blur level lies between 30 and 100: selector 70 gives 100 and
        // selector 142 gives 30. Selectors 2 and 4 get level 0.
        if (selector % 2 != 0)
            grid.AddSolidMethod(selector, selector % 3 == 0, selector - 1, selector / 2, (selector - 1) * 7);
        else
            grid.AddBlurryMethod(selector, selector % 3 == 0, selector <= 4 ? 0 : 30 + selector % 71);
        // The step of 7 shares no factor with the 300 cells, so no two selectors meet and 45 cells
        // stay without one. Selector 50 gives 350 % 300 = 50, which is row 2, column 10.
        grid.SetCell(selector * 7 % 300 / 20, selector * 7 % 20, selector);
    }
    return CmPrivacyMaskLayout(grid);
}

class CmMaskingDx : public testing::Test {
protected:
    CmMaskingDx() { helper->SetDevice(device); }

    DxSurfacePtr Upload(const CmImage& image) const {
        auto surface = std::make_shared<CmDxSurface>(image.GetWidth(), image.GetHeight(), SmTextureFormat::BGRA,
                                                     SmSubColorFormat{}, device, SmTextureKind::RenderTarget);
        surface->SetImage(image);
        return surface;
    }
    // Uses one surface as input and output. The pointer comes by value, so if Execute puts another
    // surface in it, the caller still holds its input.
    static CmImage Draw(CmPrivacyMaskTransformDx& transform, DxSurfacePtr surface) {
        transform.Execute(surface, surface);
        CmImage image;
        surface->GetImage(image, false);
        return image;
    }
    CmImage Draw(const CmPrivacyMaskLayout& mask, const DxSurfacePtr& surface, bool skipRemovable = false) const {
        CmPrivacyMaskTransformDx transform(helper, mask, skipRemovable);
        return Draw(transform, surface);
    }
    static Bytes PixelsOf(const CmImage& image) { return BytesOf(image.Allocator().GetPlane(0)); }

    // The order of these members matters: the test graphics must be in place before the device is
    // created, and both the device and the helper must exist when the constructor's body joins
    // them.
    NmPlatform::CmTestGraphics& graphics = NmPlatform::CmTestGraphics::Install();
    DX11DeviceInfoPtr device = NmHardwareInformation::CmDX11Information::GetInstance().CreateDeviceByDX11Index(0);
    std::shared_ptr<CmDxTransformationHelper> helper = std::make_shared<CmDxTransformationHelper>();
};

TEST_F(CmMaskingDx, HidesTheSameCellsAsTheTransformInMemory) {
    struct SmCase {
        const char* name;
        SmSurfaceSize input, target;
        bool skipRemovable;
    };
    // One transform goes through the cases in this order, and each case after the first changes
    // either the skip flag or the target size. A mask texture or targets wrongly kept from the
    // case before would show.
    const SmCase cases[] = {{"SameSize", {160, 120}, {160, 120}, false},
                            {"Lifted", {160, 120}, {160, 120}, true},
                            {"LargerInput", {160, 120}, {133, 101}, true},
                            {"NoLongerLifted", {160, 120}, {133, 101}, false},
                            {"SmallerInput", {160, 120}, {213, 171}, false}};
    const CmPrivacyMaskLayout mask = MakeCrowdedMask();
    CmPrivacyMaskTransformDx transform(helper, mask, false);
    for (const SmCase& c : cases) {
        SCOPED_TRACE(c.name);
        const DxSurfacePtr input = Upload(MakeSpeckledImage(c.input.width, c.input.height, SmColorFormat::BGR32));
        helper->SetTargetSize(c.target.width, c.target.height);
        transform.SetSkipRemovable(c.skipRemovable);
        // The reference masks a picture that the device has already scaled, by drawing it with an
        // empty mask. Differences between two ways of scaling therefore cannot fail the test.
        const CmImage ours = Draw(transform, input),
                      scaled = Draw(CmPrivacyMaskLayout(CmPrivacyMaskGridDefinition()), input);
        CmImage theirs;
        CmPrivacyMaskTransform(mask, c.skipRemovable).Execute(scaled, theirs);

        // Compares the pixels of each cell, except for its border.
        for (std::uint32_t cell = 0; cell < 300; ++cell) {
            // A width of 133 does not divide evenly into 20 columns. Column 1 runs from 133 / 20 =
            // 6 up to 266 / 20 = 13, and only pixels 7 to 12 are compared, so that an edge rounded
            // differently does not count. Copying three bytes leaves out the fourth of each pixel.
            const auto inside = [&](const CmImage& image) {
                Bytes bytes;
                const std::uint32_t row = cell / 20, column = cell % 20;
                for (auto y = row * c.target.height / 15 + 1; y < (row + 1) * c.target.height / 15; ++y)
                    for (auto x = column * c.target.width / 20 + 1; x < (column + 1) * c.target.width / 20; ++x)
                        std::copy_n(image.Allocator().GetPlane(0).GetPixelAddress(x, y), 3, std::back_inserter(bytes));
                return bytes;
            };
            const int selector = mask.GetGrid().GetCell(cell / 20, cell % 20);
            // Solid cells, and cells that the transform in memory left as they were, must match to
            // the byte.
            if (selector % 2 != 0 || inside(theirs) == inside(scaled))
                ASSERT_EQ(inside(ours), inside(theirs)) << "selector " << selector;
            else  // A blur brings the samples of 20 and 220 close to their mean.
                ASSERT_THAT(inside(ours), testing::Each(testing::AllOf(testing::Gt(55), testing::Lt(185))))
                    << "selector " << selector;
        }
    }
}

TEST_F(CmMaskingDx, NeverBlursLessThanACellAsks) {
    const auto makeMask = [](const std::vector<std::uint32_t>& levels) {
        CmPrivacyMaskGridDefinition methods;
        for (std::size_t i = 0; i < levels.size(); ++i) methods.AddBlurryMethod(i + 1, false, levels[i]);
        return MakeLayout(methods, {"123456"});
    };
    const CmImage picture = MakeSpeckledImage(120, 80, SmColorFormat::BGR32);
    helper->SetTargetSize(120, 80);
    // Four different levels above 0 have to share two blur slots, so some cells get a stronger
    // blur than they ask for: 20 becomes 40 and 60 becomes 90. Rounding down instead would leave a
    // cell easier to recognise than its method allows.
    const Bytes ours = PixelsOf(Draw(makeMask({0, 40, 20, 60, 90, 40}), Upload(picture)));
    CmImage expected;
    CmPrivacyMaskTransform(makeMask({0, 40, 40, 90, 90, 40}), false).Execute(picture, expected);
    const Bytes theirs = PixelsOf(expected);
    // A difference of 1 allows for rounding. The fourth byte of each pixel is skipped. Byte 484
    // belongs to pixel 121, which is column 1 of the second row.
    for (std::size_t i = 0; i < ours.size(); ++i)
        if (i % 4 != 3) {
            ASSERT_NEAR(ours[i], theirs[i], 1) << "column " << i / 4 % 120;
        }
}

TEST_F(CmMaskingDx, KernelSizeIsNotRoundedDown) {
    // 84 percent of 150 is exactly 126, which makes a box of 127. Only a box that wide reaches the white edge.
    CmPrivacyMaskGridDefinition methods;
    methods.AddBlurryMethod(1, false, 84);
    CmImage picture = MakePatternImage(600, 600, SmColorFormat::BGR32);
    const auto& plane = picture.Allocator().GetWriteablePlane(0);
    for (std::uint64_t y = 0; y < plane.height; ++y)
        for (std::uint64_t x = 0; x < plane.width; ++x)
            std::fill_n(plane.GetData() + y * plane.rowStride + x * plane.pixelStride, 3, x == 0 ? 255 : 0);
    helper->SetTargetSize(600, 600);
    const CmImage blurred = Draw(MakeLayout(methods, {"1"}), Upload(picture));
    // A box of 127 reaches 63 pixels to each side. At column 63 it takes in column 0 once, and 255
    // / 127 gives 2. At column 64 it starts from column 1 and finds only black. A narrower box
    // would give 0 at both places.
    EXPECT_EQ(*blurred.Allocator().GetPlane(0).GetPixelAddress(63, 300), 2);
    EXPECT_EQ(*blurred.Allocator().GetPlane(0).GetPixelAddress(64, 300), 0);
}

TEST_F(CmMaskingDx, ThrowsOrMasksFullyWhicheverCallFails) {
    const CmPrivacyMaskLayout mask = MakeCrowdedMask();
    const DxSurfacePtr input = Upload(MakeSpeckledImage(40, 30, SmColorFormat::BGR32));
    const auto configure = [&](int step) {
        helper->SetTargetSize(step == 0 ? 40 : 60, 30);
        return step < 2;  // The last step stops lifting the removable methods.
    };
    // The references come from fresh transforms, before any failure is planned.
    std::vector<Bytes> expected;
    for (int step = 0; step < 3; ++step) expected.push_back(PixelsOf(Draw(mask, input, configure(step))));

    // Each round moves the single failure one call further, through the building of resources and
    // the drawing in all three steps. The loop ends with the first round in which nothing throws.
    for (const char* call : {"FindProgram", "CreateTexture", "Draw"})
        for (int failAt = 0, failures = 1; failures != 0; ++failAt) {
            SCOPED_TRACE(testing::Message() << call << " " << failAt);
            graphics.Calls().Reset();
            graphics.Calls().Fail(call, NmPlatform::SmGraphicsStatus::OutOfMemory, 1, failAt);
            CmPrivacyMaskTransformDx transform(helper, mask, false);
            failures = 0;
            for (int step = 0; step < 3; ++step) {
                transform.SetSkipRemovable(configure(step));
                try {
                    ASSERT_EQ(PixelsOf(Draw(transform, input)), expected[step]);
                } catch (const NmError::CmError&) {
                    ++failures;
                    // The one planned failure is used up, so the same transform has to recover
                    // without being released first.
                    ASSERT_EQ(PixelsOf(Draw(transform, input)), expected[step]);
                }
            }
            // Failing at the very first call must throw exactly once. Otherwise a call that is not
            // made at all would pass unnoticed.
            ASSERT_TRUE(failAt != 0 || failures == 1);
        }
}

TEST_F(CmMaskingDx, KeepsItsResourcesUntilTheyAreReleased) {
    CmPrivacyMaskTransformDx transform(helper, MakeCrowdedMask(), false);
    EXPECT_TRUE(transform.HasMask());
    const DxSurfacePtr input = Upload(MakeSpeckledImage(40, 30, SmColorFormat::BGR32));
    input->SetFrameTag(7);
    helper->SetTargetSize(40, 30);
    DxSurfacePtr output;
    transform.Execute(input, output);
    EXPECT_EQ(output->GetFrameTag(), 7u);

    // From here on only the second Execute is counted, which finds its resources and the output
    // surface in place.
    graphics.Calls().Reset();
    transform.Execute(input, output);
    EXPECT_EQ(graphics.Calls().GetCount("CreateTexture"), 0u);
    // Two passes for each of the two blurs, one for the solid colours and one for the plain copy
    // make six, which leaves no draw for marking the pixels again.
    EXPECT_EQ(graphics.Calls().GetCount("Draw"), 6u);
    const std::size_t textures = graphics.GetLiveTextureCount();
    transform.ReleaseResources();
    // The test still holds the input and output surfaces, so the drop of two comes from what the
    // transform itself owned.
    EXPECT_EQ(graphics.GetLiveTextureCount(), textures - 2);

    input->SetOrientation({0, true, false});
    EXPECT_THAT([&] { transform.Execute(input, output); },
                testing::ThrowsMessage<NmError::CmError>(
                    testing::HasSubstr("Can not apply privacy masking on an image that has a different orientation.")));
}

}  // namespace
}  // namespace NmMediaProcessing
