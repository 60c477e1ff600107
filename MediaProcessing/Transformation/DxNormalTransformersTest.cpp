/*
 * Checks the surface transformers on a test graphics platform that counts calls and can make them
 * fail. The main test sends pictures of many kinds through one object and compares the pixels with
 * those of the separate image operations. Others pin down exact rows for the deinterlacing
 * methods, gray values, display sizes, reuse of textures, a change of adapter and recovery after
 * errors. The fixture sets up the graphics, a device and the transformers afresh for each test.
 */
#include "MediaProcessing/Transformation/DxNormalTransformers.h"

#include <gmock/gmock.h>

#include <cstring>

#include "MediaProcessing/Image/ImageTesting.h"
#include "MediaProcessing/Image/Operations/ImageColorFormatConvert.h"
#include "MediaProcessing/Image/Operations/ImageResize.h"
#include "MediaProcessing/Image/Operations/NormalizeImage.h"
#include "Platform/Testing/TestGraphics.h"

namespace NmMediaProcessing {
namespace {

using NmPlatform::SmGraphicsStatus;
using Format = SmTextureFormat;
using enum SmInterlacing;

std::vector<std::uint8_t> PixelsOf(const DxSurfacePtr& surface) {
    CmImage image;
    surface->GetImage(image, false);
    return BytesOf(image.Allocator().GetPlane(0));
}

CmImage ToBGR(CmImage image) {
    if (image.GetColorFormat() == SmColorFormat::NV12)
        CmImageColorFormatConvert(SmColorFormat::YCbCr420_Planar, 0).Execute(image);
    CmImageColorFormatConvert(SmColorFormat::BGR24, 0).Execute(image);
    return image;
}

// NV12 gets one colour, because surfaces interpolate chroma and images repeat it.
CmImage MakePicture(SmSurfaceSize size, Format format) {
    if (format == Format::BGRA) return MakePatternImage(size.width, size.height, SmColorFormat::BGR32);
    CmImage image =
        MakePatternImage(size.width, size.height, format == Format::Gray ? SmColorFormat::Gray : SmColorFormat::NV12);
    if (format == Format::Gray) image.GetAttributes().subColorFormat = SmSubColorFormat::JFIF;
    if (format == Format::NV12) {
        const auto& luma = image.Allocator().GetWriteablePlane(0);
        // Luma runs through 50 to 199 without a regular ramp: for i = 5 it is 50 + 185 % 150 = 85.
        // The interleaved chroma repeats one pair of values.
        for (std::uint64_t i = 0; i < luma.GetDataSize(); ++i) luma.GetData()[i] = 50 + i * 37 % 150;
        const auto& chroma = image.Allocator().GetWriteablePlane(1);
        for (std::uint64_t i = 0; i < chroma.GetDataSize(); ++i) chroma.GetData()[i] = i % 2 == 0 ? 118 : 143;
    }
    return image;
}

// What the image operations make of the picture.
CmImage NormalizeAsImage(const CmImage& picture, SmSurfaceSize target) {
    CmImage image = ToBGR(picture);
    const SmImageOrientation orientation = image.GetAttributes().orientation;
    // Compared before deinterlacing, just as Process does, so both sides make the same choice when
    // that step changes the height.
    const bool needsScaling = image.GetWidth() != target.width || image.GetHeight() != target.height;
    // Images refuse to deinterlace a picture on its side.
    if (orientation.IsOnItsSide()) image.GetAttributes().orientation = {};
    CmNormalizeImage(false, image.GetAttributes().orientation).Execute(image);
    if (needsScaling) CmImageResize(target.width, target.height, true, true).Execute(image);
    // The orientation is put back after scaling, and the last step turns the picture upright. So
    // the target size applies to the unturned picture here too.
    image.GetAttributes().orientation = orientation;
    CmNormalizeImage(false, {}).Execute(image);
    return image;
}

class CmNormalizeTest : public testing::Test {
protected:
    DxSurfacePtr Upload(const CmImage& image, Format format, SmTextureKind kind = SmTextureKind::RenderTarget) const {
        auto surface = std::make_shared<CmDxSurface>(image.GetWidth(), image.GetHeight(), format, SmSubColorFormat{},
                                                     device, kind);
        surface->SetImage(image);
        return surface;
    }
    // Needs every pass: it is interlaced, NV12 and turned. Tests that use it therefore reach the
    // resources of all three.
    DxSurfacePtr MakeTurnedInterlacedNV12() const {
        const DxSurfacePtr surface = Upload(MakePicture({8, 6}, Format::NV12), Format::NV12);
        surface->SetInterlacingFormat(SeparateTopFirst);
        surface->SetOrientation({1});
        return surface;
    }
    static DX11DeviceInfoPtr CreateDevice(std::int32_t adapter) {
        return NmHardwareInformation::CmDX11Information::GetInstance().CreateDeviceByDX11Index(adapter);
    }

    // The order of these members matters: the graphics must be installed before a device is
    // created. The two entries are the adapters 0 and 1.
    NmPlatform::CmTestGraphics& graphics = NmPlatform::CmTestGraphics::Install({{}, {}});
    DX11DeviceInfoPtr device = CreateDevice(0);
    CmDxNormalTransformers transformers;
};

TEST_F(CmNormalizeTest, OneObjectAgreesWithTheImageOperationsOnEveryKindOfPicture) {
    // Pairs of source and target size, with odd sides, enlarging and shrinking. With 16
    // orientations, 7 interlacings and 3 formats they make 6 * 16 * 7 * 3 = 2016 pictures for the
    // same object, so state left by one would spoil the next.
    const SmSurfaceSize sizes[][2] = {{{12, 8}, {12, 8}}, {{7, 5}, {7, 5}},   {{2, 2}, {2, 2}},
                                      {{13, 9}, {5, 4}},  {{6, 3}, {17, 11}}, {{9, 7}, {2, 2}}};
    for (const auto& size : sizes)
        for (std::uint32_t orientation = 0; orientation < 16; ++orientation)
            for (std::uint32_t interlacing = 0; interlacing <= 6; ++interlacing)
                for (const Format format : {Format::Gray, Format::NV12, Format::BGRA}) {
                    SCOPED_TRACE(testing::Message() << size[0].width << " " << orientation << " " << interlacing << " "
                                                    << static_cast<int>(format));
                    CmImage picture = MakePicture(size[0], format);
                    // Splits the number into quarter turns and two flips: 13 gives 3 turns, false
                    // and true.
                    picture.GetAttributes().orientation = {orientation / 4, (orientation & 2) != 0,
                                                           (orientation & 1) != 0};
                    picture.GetAttributes().interlacing = SmInterlacing{interlacing};
                    DxSurfacePtr surface = Upload(picture, format);
                    transformers.SetTargetSize(size[1]);
                    transformers.Normalize(surface);

                    CmImage result;
                    surface->GetImage(result, false);
                    const CmImage expected = NormalizeAsImage(picture, size[1]);
                    ASSERT_EQ(surface->GetFormat(), Format::BGRA);
                    ASSERT_FALSE(transformers.NeedsRotation(surface) || transformers.IsInterlaced(surface));
                    // The sizes must agree first, because the loop below uses one index for both
                    // buffers.
                    ASSERT_EQ(SizeOf(result), SizeOf(expected));
                    const auto ours = BytesOf(ToBGR(result).Allocator().GetPlane(0));
                    const auto theirs = BytesOf(expected.Allocator().GetPlane(0));
                    for (std::size_t i = 0; i < ours.size(); ++i)
                        ASSERT_NEAR(ours[i], theirs[i], format == Format::NV12 ? 3 : 1) << i;
                }
}

TEST_F(CmNormalizeTest, DeinterlacesByEveryMethod) {
    using enum SmDeinterlacingMethod;
    // The input rows are 30, 210, 60, 240. Interleaved, the fields are 30, 60 and 210, 240;
    // separate, they are 30, 210 and 60, 240. Adaptive with InterleavedBottomFirst turns 210 into
    // (30 + 60) / 2 = 45, then averages three rows with the edges repeated: (30 + 30 + 45) / 3 =
    // 35 and (45 + 60 + 240) / 3 = 115.
    const struct {
        SmDeinterlacingMethod method;
        SmInterlacing interlacing;
        std::vector<std::uint8_t> rows;
    } cases[] = {
        {FirstField, InterleavedTopFirst, {30, 30, 60, 60}},
        {FirstField, InterleavedBottomFirst, {210, 210, 240, 240}},
        {SecondField, InterleavedTopFirst, {210, 210, 240, 240}},
        {SecondField, InterleavedBottomFirst, {30, 30, 60, 60}},
        {FirstField, SeparateTopFirst, {30, 30, 210, 210}},
        {FirstField, SeparateBottomFirst, {60, 60, 240, 240}},
        {SecondField, SeparateTopFirst, {60, 60, 240, 240}},
        {SecondField, SeparateBottomFirst, {30, 30, 210, 210}},
        {Adaptive, InterleavedBottomFirst, {35, 45, 115, 180}},  // The second row becomes 45 before the blur.
        {Adaptive, SeparateTopFirst, {60, 120, 190, 230}},
        {Adaptive, TopField, {30, 75, 165, 173, 98, 105, 195, 240}},
        {SmDeinterlacingMethod{4}, SeparateBottomFirst, {30, 60, 210, 240}},
    };
    CmImage picture = MakePicture({2, 4}, Format::Gray);
    const std::uint8_t rows[] = {30, 210, 60, 240};
    for (int y = 0; y < 4; ++y) std::memset(picture.Allocator().GetWriteablePlane(0).GetPixelAddress(0, y), rows[y], 2);
    // The four rows of a single TopField come out as eight and are not scaled back, since the size
    // matched at the start. The new rows are interpolated: (3 * 30 + 210) / 4 = 75.
    transformers.SetTargetSize({2, 4});
    transformers.SetOutputFormat(Format::Gray);
    for (const auto& c : cases) {
        picture.GetAttributes().interlacing = c.interlacing;
        DxSurfacePtr surface = Upload(picture, Format::Gray);
        transformers.SetMethod(c.method);
        transformers.Normalize(surface);
        const auto pixels = PixelsOf(surface);
        ASSERT_EQ(pixels.size(), 2 * c.rows.size());
        // Rows are two pixels wide, so 2 * y is the first pixel of row y. The pointer difference
        // prints the index of the case.
        for (std::size_t y = 0; y < c.rows.size(); ++y) EXPECT_NEAR(pixels[2 * y], c.rows[y], 1) << &c - cases;
    }
}

TEST_F(CmNormalizeTest, GrayOutputIsTheLuminanceAlsoWhenOnlyATurnIsNeeded) {
    CmImage red = MakePicture({2, 2}, Format::BGRA);
    // The fourth byte copied is the terminator of the literal. Pure red has a luminance of 0.299 *
    // 255, which rounds to 76.
    for (int i = 0; i < 4; ++i)
        std::memcpy(red.Allocator().GetWriteablePlane(0).GetPixelAddress(i % 2, i / 2), "\0\0\xFF", 4);
    red.GetAttributes().orientation = {2};
    DxSurfacePtr surface = Upload(red, Format::BGRA);
    transformers.SetTargetSize({2, 2});
    transformers.SetOutputFormat(Format::Gray);
    transformers.Normalize(surface);
    EXPECT_THAT(PixelsOf(surface), testing::ElementsAre(76, 76, 76, 76));
    EXPECT_EQ(surface->GetSubColorFormat(), SmSubColorFormat::JFIF);
}

TEST_F(CmNormalizeTest, QuarterTurnExchangesTheDisplaySize) {
    DxSurfacePtr surface = Upload(MakePicture({8, 6}, Format::BGRA), Format::BGRA);
    surface->SetImageSize({704, 576});
    surface->SetPixelAspectRatio(1.5);
    // The ratio of 1.5 has no effect until the aspect factor is set. Then the width becomes 704 *
    // 1.5 = 1056. The 8x6 texture plays no part in this.
    EXPECT_EQ(transformers.GetDisplaySize(surface), (SmSurfaceSize{704, 576}));
    surface->SetAspectFactor(1.5);
    EXPECT_EQ(transformers.GetDisplaySize(surface), (SmSurfaceSize{1056, 576}));
    surface->SetOrientation({3});
    transformers.SetTargetSize({8, 6});
    transformers.Normalize(surface);
    // The turn must exchange the sides and also invert the ratio, or the height would not come to
    // 704 * 1.5 = 1056.
    EXPECT_EQ(transformers.GetDisplaySize(surface), (SmSurfaceSize{576, 1056}));
}

TEST_F(CmNormalizeTest, NormalSurfaceCostsNoPassAndASteadyChainNoTexture) {
    transformers.SetTargetSize({8, 6});
    DxSurfacePtr surface = Upload(MakePicture({8, 6}, Format::BGRA), Format::BGRA);
    transformers.Normalize(surface);
    EXPECT_EQ(graphics.Calls().GetCount("Draw"), 0u);

    // The input is a render target that fits a later step, and must not be reused for it.
    const DxSurfacePtr input = surface;
    input->SetInterlacingFormat(SeparateTopFirst);
    input->SetOrientation({2});
    const auto pixels = PixelsOf(input);
    transformers.SetMethod(SmDeinterlacingMethod::Adaptive);
    for (int i = 0; i < 4; ++i) {
        // The first round may create textures. Counting starts after it, so the other three must
        // manage with those.
        if (i == 1) graphics.Calls().Reset();
        // Normalize replaces the pointer, so the untouched input has to be assigned again for
        // every round.
        transformers.Normalize(surface = input);
    }
    EXPECT_EQ(graphics.Calls().GetCount("CreateTexture"), 0u);
    EXPECT_EQ(PixelsOf(input), pixels);
}

TEST_F(CmNormalizeTest, FollowsTheSurfacesToAnotherAdapter) {
    transformers.SetTargetSize({4, 4});
    // Going back to adapter 0 shows that resources are also renewed for a device index used
    // before.
    for (const std::int32_t adapter : {0, 1, 0}) {
        device = CreateDevice(adapter);
        DxSurfacePtr surface = MakeTurnedInterlacedNV12();
        transformers.Normalize(surface);
        EXPECT_EQ(surface->GetDeviceInfo(), device);
    }
}

TEST_F(CmNormalizeTest, ThrowsWhicheverCallFailsAndGoesOnAfterwards) {
    transformers.SetTargetSize({4, 4});
    DxSurfacePtr expected = MakeTurnedInterlacedNV12();
    transformers.Normalize(expected);
    for (const char* call : {"FindProgram", "CreateTexture", "Draw"})
        for (std::uint64_t step = 0; step < 4; ++step) {
            SCOPED_TRACE(testing::Message() << call << " " << step);
            // A new object has no programs or textures yet, so the calls that are to fail really
            // take place. A failure is planned for each of the steps 0 to 3.
            CmDxNormalTransformers fresh;
            fresh.SetTargetSize({4, 4});
            DxSurfacePtr surface = MakeTurnedInterlacedNV12();
            graphics.Calls().Fail(call, SmGraphicsStatus::DeviceRemoved, 1, step);
            EXPECT_THROW(fresh.Normalize(surface), NmError::CmError);
            // Goes on with the surface as the failure left it, which may already have been through
            // some passes. The result must still match an undisturbed run.
            fresh.Normalize(surface);
            EXPECT_EQ(PixelsOf(surface), PixelsOf(expected));
        }
}

TEST_F(CmNormalizeTest, ErrorsHaveTheirTexts) {
    const auto throws = [](const std::string& text) { return testing::ThrowsMessage<NmError::CmError>(text); };
    DxSurfacePtr surface = MakeTurnedInterlacedNV12();
    EXPECT_THAT([&] { transformers.Process(surface); }, throws("Dx11Device info is not set"));
    // Normalize supplies the device that Process lacked above. The first conversion uses the
    // surface's own size, so the missing target shows up at the later one.
    EXPECT_THAT([&] { transformers.Normalize(surface); },
                throws("Failed to create surface, target width and target height not set"));
    // This status is not a failure, although its name may suggest one.
    EXPECT_NO_THROW(throw_if_fail(SmGraphicsStatus::False));
    EXPECT_THAT([] { throw_if_fail(static_cast<SmGraphicsStatus>(0x8000ABCD)); },
                throws("DirectX11 command failed. COM error = Unknown error 0x8000ABCD"));
}

}  // namespace
}  // namespace NmMediaProcessing
