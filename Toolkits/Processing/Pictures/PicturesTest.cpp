/*
 * Runs picture stages in short chains behind a scripted camera, and checks the pictures,
 * properties and errors that come out. Process covers the common case of one live item and one
 * pull, while tests that need several pictures or an update hold the chain themselves. Two tables
 * list the shapes that stages give and the settings that must be refused. The mask tests read
 * pixels back, because a mask in the wrong place still leaves a picture of the right shape.
 */
#include <gtest/gtest.h>

#include <algorithm>

#include "MediaProcessing/Image/ImageTesting.h"
#include "Testing/Errors.h"
#include "Toolkits/Framework/Configuration/ConfigurationHelpers.h"
#include "Toolkits/Framework/Data/ImageData.h"
#include "Toolkits/Framework/Properties/PrivacyMaskProperty.h"
#include "Toolkits/Processing/Testing/TestChain.h"

namespace {

using namespace NmMediaProcessing;
using namespace NmTesting;
using namespace NmToolkit;

// Takes the item by value and moves it into the script, so a caller that moves its item in keeps
// no share of the picture. The test of drawing in place relies on this.
CmItem Process(const std::string& stages, CmItem item, const std::set<std::string>& requested = {}) {
    CmSourceScript camera;
    camera.PushLive(std::move(item));
    return CmTestChain(camera, stages).Connect(requested).Start().Pull();
}

// Changes the item itself and returns it. The item must hold a picture, or the cast throws.
CmItem WithMask(CmItem item, const std::string& mask) {
    dynamic_cast<CmImageData&>(*item).GetPropertySet()->SetProperty(
        PropertyKeys::PrivacyMask, new CmPrivacyMaskProperty(1, PrivacyMaskFromString(mask)));
    return item;
}

// A width of 0 stands for a picture that was emptied by a failure. Its format is then not
// compared.
struct SmShapeCase {
    const char* name;
    const char* stage;
    std::uint64_t width, height;
    std::uint32_t format = ColorFormat::YCbCr420_Planar;
};
class CmPictureStage : public testing::TestWithParam<SmShapeCase> {};

TEST_P(CmPictureStage, GivesThisShapeAndKeepsTimeAndOriginalSize) {
    const SmShapeCase& c = GetParam();
    const CmItem item = Process(Nest({"set_property", c.stage}),
                                MakeImageItem(MakePatternImage(100, 60, SmColorFormat::YCbCr420_Planar)),
                                {PropertyKeys::OriginalWidth});
    EXPECT_EQ(AsImage(*item).GetWidth(), c.width);
    EXPECT_EQ(AsImage(*item).GetHeight(), c.height);
    if (c.width != 0) {
        EXPECT_EQ(AsImage(*item).GetColorFormat(), c.format);
    }
    EXPECT_EQ(item->GetBeginTimeStamp(), ClipBeginTime);
    // The original width stays 100 even where the stage has changed the real one.
    EXPECT_EQ(ValueOf<ImInt32Property>(*item, PropertyKeys::OriginalWidth), 100);
}
// The input is 100 by 60. Boxed into 50 by 50 it is halved to 50 by 30, while the filled resize
// adds borders up to 50 by 50. A crop that starts at 0.9 and is 0.5 wide would end at 1.4, yet it
// still gives 50 columns, because the rectangle is shifted back and not cut. A width of 0 is
// raised to one pixel, and a height of 2 is limited to the whole 60 rows.
INSTANTIATE_TEST_SUITE_P(
    , CmPictureStage,
    testing::Values(
        SmShapeCase{"Resize", "image_resize", 640, 480},
        SmShapeCase{"NoUpscaling", "image_resize allow_upscaling='no'", 100, 60},
        SmShapeCase{"EnableIsExact", "image_resize enable='True'", 100, 60},
        SmShapeCase{"Boxed", "image_boxed_resize width='50' height='50'", 50, 30},
        SmShapeCase{"Filled", "image_filled_resize width='50' height='50'", 50, 50, ColorFormat::YCbCr444_Planar},
        SmShapeCase{"Convert", "image_color_format_convert format='BGR24'", 100, 60, ColorFormat::BGR24},
        SmShapeCase{"UnknownFormatIsGray", "image_color_format_convert format='NV12'", 100, 60, ColorFormat::Gray},
        SmShapeCase{"Median", "median_filter", 100, 60, ColorFormat::YCbCr444_Planar},
        SmShapeCase{"Wiener", "wiener_filter", 100, 60, ColorFormat::RGB32},
        SmShapeCase{"CropIsLimited", "image_crop width='0' height='2'", 1, 60},
        SmShapeCase{"CropIsShifted", "image_crop offset_x='0.9' width='0.5'", 50, 60},
        SmShapeCase{"AbsoluteCrop", "image_crop relative='false'", 1, 1},
        SmShapeCase{"FailureEmptiesThePicture", "image_crop relative='false' offset_x='-3'", 0, 0},
        SmShapeCase{"Dewarp", "ptz_immer_vision width='64' height='48' camera_position='ceiling'", 64, 48,
                    ColorFormat::RGB24}),
    NameOfRow);

TEST(PictureStages, RefuseOtherItemsUnlessToldToPassThem) {
    const auto process = [](const std::string& stage) {
        CmSourceScript camera;
        camera.PushLive(MakeMetadataPacket("<a/>", ClipBeginTime));
        // The result is empty if nothing is thrown, which is what the loop below expects of a
        // stage that passes the item on.
        return CodeOf<ImInvalidOperationError>([&] { CmTestChain(camera, Nest({stage})).Start().Pull(); });
    };
    for (const std::string stage : {"image_resize", "jpeg_encoder", "apply_privacy_mask", "ptz_immer_vision"}) {
        EXPECT_EQ(process(stage), ImInvalidOperationError::WrongState) << stage;
        EXPECT_EQ(process(stage + " non_bitmap_pass_through='true'"), std::nullopt) << stage;
    }
    // A crop has no such option in effect: it refuses the item in spite of the setting.
    EXPECT_EQ(process("image_crop non_bitmap_pass_through='true'"), ImInvalidOperationError::WrongState);
}

TEST(PictureStages, DrawInPlaceUnlessThePictureIsShared) {
    const std::string stages =
        Nest({"time_stamp_overlay", "text_overlay overlay='Gate'", "apply_privacy_mask mask='2x1;01'"});
    CmItem input = MakeWhiteImageItem(320, 240);
    // The clone goes through the chain while the input is still held here, so the stages must copy
    // the pixels before they draw.
    const CmItem shared = Process(stages, CmItem(input->Clone()));
    const auto original = PixelsOf(*input);
    EXPECT_EQ(std::count(original.begin(), original.end(), 255), 320 * 240);

    // Noted before the input is moved away, to show afterwards that the result uses the same
    // memory.
    const std::uint8_t* const pixels = AsImage(*input).GetPlaneData(0);
    const CmItem own = Process(stages, std::move(input));
    EXPECT_EQ(AsImage(*own).GetPlaneData(0), pixels);
    EXPECT_EQ(PixelsOf(*own), PixelsOf(*shared));
    // Without this, stages that draw nothing would pass the comparisons above.
    EXPECT_NE(PixelsOf(*own), original);
}

TEST(TimeStampOverlay, FollowsTheTimeZone) {
    const auto draw = [](const std::string& zone, std::int64_t time) {
        return PixelsOf(
            *Process(Nest({"time_stamp_overlay time_zone='" + zone + "'"}), MakeWhiteImageItem(320, 40, time)));
    };
    // Tokyo is nine hours ahead of UTC all year, so its text equals that of UTC for a time
    // 32,400,000 ms later.
    constexpr std::int64_t nineHours = 9 * 3600 * 1000;
    EXPECT_EQ(draw("Asia/Tokyo", ClipBeginTime), draw("UTC", ClipBeginTime + nineHours));
    EXPECT_NE(draw("Asia/Tokyo", ClipBeginTime), draw("UTC", ClipBeginTime));
    EXPECT_EQ(draw("local", ClipBeginTime), draw("", ClipBeginTime));
}

struct SmRefusedSetting {
    const char* name;
    std::string stage;
};
class CmRefusedSetting : public testing::TestWithParam<SmRefusedSetting> {};

// The error must come from Connect already, before any picture is pulled, and its details must
// name the stage.
TEST_P(CmRefusedSetting, FailsWhereItIsSet) {
    CmSourceScript camera;
    const std::string& stage = GetParam().stage;
    try {
        CmTestChain(camera, Nest({stage})).Connect();
        ADD_FAILURE();
    } catch (const ImConfigurationError& error) {
        // The name of the stage is the text up to the first space, such as "jpeg_encoder" for
        // "jpeg_encoder quality='150'".
        EXPECT_NE(error.GetDetails().find(stage.substr(0, stage.find(' '))), std::string::npos) << error.GetDetails();
    }
}
// apply_privacy_mask is stricter than the resize above, which takes enable='True' as off: here a
// value other than true or false is refused, and so are misspelt names, since either could leave a
// picture without its mask.
INSTANTIATE_TEST_SUITE_P(, CmRefusedSetting,
                         testing::Values(SmRefusedSetting{"TimeZone", "time_stamp_overlay time_zone='Nowhere'"},
                                         SmRefusedSetting{"Quality", "jpeg_encoder quality='150'"},
                                         SmRefusedSetting{"NegativeQuality", "jpeg_encoder quality='-1'"},
                                         SmRefusedSetting{"ViewWithoutWidth", "ptz_immer_vision width='0'"},
                                         SmRefusedSetting{"ViewTooLarge", "ptz_immer_vision height='40000'"},
                                         SmRefusedSetting{"UnreadableMask", "apply_privacy_mask mask='x'"},
                                         SmRefusedSetting{"MisspeltMask", "apply_privacy_mask msak='1x1;1'"},
                                         SmRefusedSetting{"MisspeltKey", "apply_privacy_mask maks_update_key='mask'"},
                                         SmRefusedSetting{"NeitherTrueNorFalse", "apply_privacy_mask enable='yes'"}),
                         NameOfRow);

// The first two pictures are equal, so only the new pan can make their results differ. The third
// is smaller, and must look as if a fresh chain with that pan had made it. This proves that the
// running dewarper adapts to the new size and keeps its aim.
TEST(Dewarping, IsAimedByUpdatesAndFollowsTheSizeOfItsInput) {
    const auto picture = [](std::uint64_t size) {
        return MakeImageItem(MakePatternImage(size, size, SmColorFormat::Gray));
    };
    const std::string stage = "ptz_immer_vision width='64' height='48' camera_position='ceiling' pan_update_key='pan'";
    CmSourceScript camera;
    CmTestChain chain(camera, Nest({stage}));
    camera.PushLive(picture(200));
    camera.PushLive(picture(200));
    camera.PushLive(picture(120));
    const auto ahead = PixelsOf(*chain.Start().Pull());
    chain->UpdateConfiguration("pan", "0.2");
    EXPECT_NE(PixelsOf(*chain.Pull()), ahead);
    EXPECT_EQ(PixelsOf(*chain.Pull()), PixelsOf(*Process(Nest({stage + " pan='0.2'"}), picture(120))));
}

TEST(ApplyPrivacyMask, FollowsTheItemsEvenIfTheirIdentifierStaysOrAnUpdateIsRefused) {
    CmSourceScript camera;
    CmTestChain chain(camera, Nest({"apply_privacy_mask mask_update_key='mask'"}));
    // Samples the middle of the left and right halves and writes '#' for a dark one, so "#." means
    // that only the left half is covered. A null mask sends a picture without the property.
    const auto halves = [&](const char* mask) {
        camera.PushLive(mask != nullptr ? WithMask(MakeWhiteImageItem(16, 16), mask) : MakeWhiteImageItem(16, 16));
        const CmItem item = chain.Pull();
        EXPECT_EQ(item->GetProperty(PropertyKeys::PrivacyMask), nullptr);
        return std::string{SampleAt(*item, 0.25, 0.5) < 50 ? '#' : '.', SampleAt(*item, 0.75, 0.5) < 50 ? '#' : '.'};
    };
    chain.Start();
    EXPECT_TRUE(camera.GetRequestedProperties().contains(PropertyKeys::PrivacyMask));
    EXPECT_EQ(halves("2x1;10"), "#.");
    // Both masks carry the same first argument 1 from WithMask and differ only in their cells, so
    // the stage must notice the cells.
    EXPECT_EQ(halves("2x1;01"), ".#");
    EXPECT_EQ(halves(nullptr), "..");
    EXPECT_EQ(CodeOf<ImInvalidArgumentError>([&] { chain->UpdateConfiguration("mask", "2x1;2"); }),
              ImInvalidArgumentError::InvalidValue);
    // The refused update has changed nothing: the mask of the item still counts.
    EXPECT_EQ(halves("2x1;10"), "#.");
    chain->UpdateConfiguration("mask", "2x1;01");
    // An accepted update wins over the mask of the item, which would give "#.".
    EXPECT_EQ(halves("2x1;10"), ".#");
}

// The rows 100 and 101 are the top field, 102 and 103 the bottom one. In the scene they alternate
// as 100, 102, 101, 103. The mask covers the upper half of the scene, hence 100 and 102, and
// leaves 101 and 103. Masking the upper half of the memory would hide 100 and 101 instead.
TEST(ApplyPrivacyMask, CoversBothOfTwoStackedFields) {
    CmImage image;
    image.Allocate(1, 4, SmColorFormat::Gray);
    image.GetAttributes().interlacing = SmInterlacing::SeparateTopFirst;
    const auto& plane = image.Allocator().GetWriteablePlane(0);
    // Steps by the row stride, since a row in memory may be longer than its single pixel.
    for (std::uint8_t row = 0; row < 4; ++row) plane.GetData()[row * plane.rowStride] = 100 + row;
    const CmItem item = Process(Nest({"apply_privacy_mask"}), WithMask(MakeImageItem(image), "1x2;1;0"));
    const std::vector<std::uint8_t> pixels = PixelsOf(*item);
    EXPECT_EQ(pixels, (std::vector<std::uint8_t>{pixels[0], pixels[0], 101, 103}));
    EXPECT_LT(pixels[0], 50);
}

TEST(ApplyPrivacyMask, EmptiesAPictureThatItCannotMask) {
    CmImage image;
    image.Allocate(16, 16, SmColorFormat::NV12);
    const CmItem item = Process(Nest({"apply_privacy_mask"}), WithMask(MakeImageItem(image), "1x1;1"));
    // The pixels must be gone, as passing them on would show what the mask should hide. The item
    // itself still arrives with its time.
    EXPECT_EQ(AsImage(*item).GetPlaneData(0), nullptr);
    EXPECT_EQ(item->GetBeginTimeStamp(), ClipBeginTime);
}

TEST(PictureStages, DrawAMaskBeforeTheyMoveTheSceneUnderIt) {
    for (const std::string stage :
         {"image_crop offset_x='0.25' width='0.5'", "image_filled_resize width='64' height='8'",
          "ptz_immer_vision width='32' height='32'"}) {
        SCOPED_TRACE(stage);
        const auto process = [&](const std::string& mask) {
            return Process(Nest({"apply_privacy_mask", stage}), WithMask(MakeWhiteImageItem(32, 32), mask));
        };
        // The same two stages in the other order. Both orders must give the same picture, although
        // the stage moves the scene.
        const CmItem expected =
            Process(Nest({stage, "apply_privacy_mask"}), WithMask(MakeWhiteImageItem(32, 32), "2x1;10"));
        EXPECT_EQ(PixelsOf(*process("2x1;10")), PixelsOf(*expected));
        // An empty mask must give another picture, or the comparison above would prove nothing.
        EXPECT_NE(PixelsOf(*process("2x1;00")), PixelsOf(*expected));
    }
}

TEST(JPEGEncoder, WritesWhatFfmpegReads) {
    const CmItem item = Process(Nest({"jpeg_encoder quality='80.9'"}), MakeWhiteImageItem(32, 16));
    const auto& media = dynamic_cast<const ImMediaData&>(*item);
    const std::span payload(media.GetMediaBodyPointer(), media.GetMediaBodySize());
    // White survives the lossy encoding exactly, so all 32 * 16 = 512 gray values must come back
    // as 255.
    EXPECT_EQ(DecodeWithFfmpeg({MakeVideoPacket(SmVideoCodec::JPEG, payload, 0, 0)}, "gray").at(0),
              std::vector<std::uint8_t>(32 * 16, 255));
    EXPECT_EQ(item->GetBeginTimeStamp(), ClipBeginTime);
}

}  // namespace
