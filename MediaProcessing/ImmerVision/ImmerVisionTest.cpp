/*
 * Checks the dewarper against ffmpeg's v360 filter, against itself and against bad input. Paint
 * makes a gray picture from a formula, RunFilter bends it into a fisheye or a reference view,
 * Dewarp draws the same view with the code under test, and FirstChannel turns both into packed
 * bytes that can be compared. FindSpot then measures where the light lies, for the tests that look
 * for dots. The surface tests run on a replaced graphics layer that counts calls and can make them
 * fail.
 */
#include <gmock/gmock.h>

#include <cmath>
#include <fstream>
#include <numbers>
#include <tuple>

#include "MediaProcessing/Image/ImageTesting.h"
#include "MediaProcessing/ImmerVision/ImmerVisionTransformation.h"
#include "Platform/Testing/TestGraphics.h"
#include "Primitives/Xerces/Xerces.h"
#include "Testing/Program.h"
#include "Testing/TemporaryFolder.h"

namespace NmMediaProcessing {
namespace {

using enum SmCameraPosition;
using testing::DoubleNear;
using testing::ElementsAre;
using Bytes = std::vector<std::uint8_t>;

// Takes the Surface implementation because it dewarps images as well, so one helper serves the
// tests for both.
std::unique_ptr<CmImmerVisionTransformation> MakeDewarper(SmCameraPosition position, std::uint64_t width = 320,
                                                          std::uint64_t height = 240) {
    auto dewarper = std::make_unique<CmImmerVisionTransformation>(SmViewType::Flat, position, SmDewarper::Surface);
    dewarper->SetOutputSize(width, height);
    return dewarper;
}

std::list<double> PositionsOf(const CmImmerVisionTransformation& dewarper) {
    std::list<double> positions;
    dewarper.GetPositions(positions);
    return positions;
}

// The shade gets the centre of each pixel, so x runs from 0.5 to width - 0.5.
template <class Shade>
CmImage Paint(std::uint64_t width, std::uint64_t height, Shade shade) {
    CmImage image;
    image.Allocate(width, height, SmColorFormat::Gray);
    // JFIF luma uses the full range from 0 to 255, as the shades do.
    image.GetAttributes().subColorFormat = SmSubColorFormat::JFIF;
    const auto& plane = image.Allocator().GetWriteablePlane(0);
    // The order matters: RunFilter passes a shade that ignores its coordinates and takes the next
    // byte of a file, so pixels must be visited row by row from the top left.
    for (std::uint64_t y = 0; y < height; ++y)
        for (std::uint64_t x = 0; x < width; ++x) plane.GetData()[y * plane.rowStride + x] = shade(x + 0.5, y + 0.5);
    return image;
}

CmImage Dewarp(CmImmerVisionTransformation& dewarper, const CmImage& input) {
    CmImage output;
    dewarper.Execute(input, output);
    return output;
}

// Drops the padding at the end of rows, so that pixel x, y is found at y * width + x. A view of a
// gray picture is gray too, so one channel of its RGB output is enough.
Bytes FirstChannel(const CmImage& image) {
    const auto& plane = image.Allocator().GetPlane(0);
    Bytes bytes;
    for (std::uint64_t y = 0; y < plane.height; ++y)
        for (std::uint64_t x = 0; x < plane.width; ++x)
            bytes.push_back(plane.GetData()[y * plane.rowStride + x * plane.pixelStride]);
    return bytes;
}

// The files are raw bytes without a header, so ffmpeg has to be told size and format. The output
// size is appended as further options with a colon, so the filter must already come with at least
// one option of its own.
CmImage RunFilter(const CmImage& gray, const std::string& filter, int width, int height) {
    const NmTesting::CmTemporaryFolder folder;
    const std::string from = folder / "in", to = folder / "out";
    const Bytes input = FirstChannel(gray);
    // The stream is a temporary and closes at the end of this statement, so the file is complete
    // before ffmpeg opens it.
    std::ofstream(from, std::ios::binary).write(reinterpret_cast<const char*>(input.data()), std::ssize(input));
    NmTesting::CmProgram ffmpeg({"ffmpeg", "-v", "error", "-nostdin", "-f", "rawvideo", "-pix_fmt", "gray", "-s",
                                 SizeOf(gray), "-i", from, "-vf",
                                 filter + ":w=" + std::to_string(width) + ":h=" + std::to_string(height), "-f",
                                 "rawvideo", "-pix_fmt", "gray", to});
    // At this log level ffmpeg prints nothing but errors, so any text is a failure.
    EXPECT_EQ(ffmpeg.ReadAll(), "");
    EXPECT_EQ(ffmpeg.Wait(), 0);
    std::ifstream result(to, std::ios::binary);
    return Paint(width, height, [&](double, double) { return result.get(); });
}

// While FindSpot adds up, x and y are sums of coordinates weighted by light; in its result they
// are the centre. A single pixel of 255 in column 10 and row 4 gives 10.5, 4.5 and a weight of
// 255.
struct SmSpot {
    double x = 0, y = 0, weight = 0;
};

// The centre of the light in a square of a picture.
SmSpot FindSpot(const Bytes& pixels, int width, int left, int top, int right, int bottom) {
    SmSpot spot;
    for (int y = top; y < bottom; ++y)
        for (int x = left; x < right; ++x) {
            const double light = pixels[y * width + x];
            spot = {spot.x + light * (x + 0.5), spot.y + light * (y + 0.5), spot.weight + light};
        }
    // A black square gives 0 / 0, and so NaN. Every comparison with NaN is false, so a dot that is
    // missing fails the EXPECT_LT and ASSERT_LT checks instead of slipping through.
    return {spot.x / spot.weight, spot.y / spot.weight, spot.weight};
}

TEST(Dewarping, ShowsAGridWhereAnIndependentFilterDoes) {
    // Dots of radius 4 with centres at 20, 60, 100 and so on: x = 62.5 leaves 22.5, which is 2.5
    // from the middle of its cell.
    const CmImage grid = Paint(800, 800, [](double x, double y) {
        return std::hypot(std::fmod(x, 40) - 20, std::fmod(y, 40) - 20) < 4 ? 255 : 0;
    });
    // The grid is taken as a flat view 130 degrees wide and bent into a fisheye of 180 degrees,
    // which both programs then have to flatten.
    const CmImage fisheye = RunFilter(grid, "v360=flat:fisheye:ih_fov=130:iv_fov=130:h_fov=180:v_fov=180", 1000, 1000);
    const auto dewarper = MakeDewarper(Wall, 400, 300);
    for (const std::list<double>& view : {std::list<double>{0, 0, 90}, {25, -15, 60}, {-20, 30, 45}}) {
        dewarper->SetPositions(view);
        // The zoom is the horizontal angle, but the filter wants the vertical one too. The sides
        // of the view relate as the tangents of the half angles: at 90 degrees and 4:3, atan(0.75
        // * tan 45) is 36.9, which makes 73.7 degrees.
        const double verticalZoom =
            std::atan(0.75 * std::tan(view.back() * std::numbers::pi / 360)) * 360 / std::numbers::pi;
        const Bytes ours = FirstChannel(Dewarp(*dewarper, fisheye));
        const Bytes theirs = FirstChannel(
            RunFilter(fisheye,
                      "v360=fisheye:flat:ih_fov=180:iv_fov=180:yaw=" + std::to_string(view.front()) +
                          ":pitch=" + std::to_string(*++view.begin()) + ":h_fov=" + std::to_string(view.back()) +
                          ":v_fov=" + std::to_string(verticalZoom),
                      400, 300));
        int spots = 0;
        // The middles go up to 380 and 280, so the squares of 32 pixels end at 396 and 296, inside
        // the 400 x 300 picture.
        for (int y = 16; y < 284; y += 4)
            for (int x = 16; x < 384; x += 4) {
                // Use the squares that hold one whole dot in their middle.
                const SmSpot expected = FindSpot(theirs, 400, x - 16, y - 16, x + 16, y + 16);
                // A neighbour or a cut dot in the square pulls the centre of light away from the
                // middle, so squares that are more than 3 pixels off are left out.
                if (theirs[y * 400 + x] < 200 || std::hypot(expected.x - x, expected.y - y) > 3) continue;
                const SmSpot found = FindSpot(ours, 400, x - 16, y - 16, x + 16, y + 16);
                ASSERT_LT(std::hypot(found.x - expected.x, found.y - expected.y), 1)
                    << view.front() << " " << x << "," << y;
                ++spots;
            }
        // Without this the test would pass if all squares were skipped. A dot can count more than
        // once: one at 102, 102 is 2.8 pixels from four of the middles.
        EXPECT_GT(spots, 10);
    }
}

TEST(Dewarping, CeilingAndGroundViewsAreUprightAndNotMirrored) {
    // A panorama of the whole sphere, without any symmetry.
    const CmImage room = Paint(720, 360, [](double x, double y) {
        // The waves add up to 120 at most, so the values stay between 8 and 248. The first repeats
        // every 90 pixels, eight times across the width, so the left and right edges of the
        // panorama join without a seam.
        return 128 + 60 * std::sin(x * std::numbers::pi / 45 + y / 11) + 60 * std::sin(y * y / 2000);
    });
    // The axis is the pitch of the camera in the room, and the tilt adds to it: the ceiling camera
    // looks down at -90, so a tilt of 50 shows the room at -40. For the ground camera it is 90 -
    // 50 = 40. The pan is the yaw in both cases.
    for (const auto& [position, axis, tilt] : {std::tuple{Ceiling, -90, 50}, {Ground, 90, -50}}) {
        const CmImage fisheye =
            RunFilter(room, "v360=e:fisheye:h_fov=180:v_fov=180:pitch=" + std::to_string(axis), 600, 600);
        const auto dewarper = MakeDewarper(position, 120, 120);
        dewarper->SetPositions({70, static_cast<double>(tilt), 60});
        const Bytes ours = FirstChannel(Dewarp(*dewarper, fisheye));
        const Bytes theirs = FirstChannel(
            RunFilter(room, "v360=e:flat:h_fov=60:v_fov=60:yaw=70:pitch=" + std::to_string(axis + tilt), 120, 120));
        for (std::size_t i = 0; i < ours.size(); ++i) ASSERT_NEAR(ours[i], theirs[i], 10) << axis << " " << i;
    }
}

TEST(Dewarping, MoveViewAndZoomToRectangleBringAPointToTheCentre) {
    const CmImage fisheye =
        Paint(600, 600, [](double x, double y) { return std::hypot(x - 380, y - 190) < 12 ? 255 : 0; });
    for (const SmCameraPosition position : {Wall, Ceiling, Ground})
        for (const bool flip : {false, true}) {
            SCOPED_TRACE(testing::Message() << static_cast<int>(position) << " " << flip);
            const auto dewarper = MakeDewarper(position, 200, 200);
            dewarper->SetFlipVertical(flip);
            // Without this, the first ZoomToRectangle would do nothing. It has to follow
            // SetFlipVertical, since a changed setting makes the lens wait for a new set-up.
            dewarper->Initialize(fisheye);
            // Gives the dot in coordinates from 0 to 1 of the upright view, whatever the flip, as
            // MoveView and ZoomToRectangle get them below. The weight becomes the share of the 200
            // x 200 view that the dot covers.
            const auto findDot = [&] {
                const CmImage view = Dewarp(*dewarper, fisheye);
                EXPECT_EQ(view.GetAttributes().orientation.verticalFlip, flip);
                const SmSpot spot = FindSpot(FirstChannel(view), 200, 0, 0, 200, 200);
                return SmSpot{spot.x / 200, flip ? 1 - spot.y / 200 : spot.y / 200, spot.weight / 255 / 40000};
            };
            const auto distance = [](const SmSpot& dot) { return std::hypot(dot.x - 0.5, dot.y - 0.5); };

            // The square around the dot: 380 and 190, plus and minus its radius of 12, as parts of
            // 600.
            dewarper->ZoomToRectangle(368 / 600.0, 392 / 600.0, 178 / 600.0, 202 / 600.0, true);
            EXPECT_LT(distance(findDot()), 0.02);
            // A circle that touches all sides of a square covers pi / 4, or 0.79, of it. A share
            // above 0.35 shows that the view has closed in on the dot.
            EXPECT_GT(findDot().weight, 0.35);

            const std::list<double> onTheDot = PositionsOf(*dewarper);
            dewarper->SetPositions({onTheDot.front() - 20, *++onTheDot.begin() + 10, 70});
            // Read back instead of reusing the numbers above, because a lens that is set up may
            // correct a view as it is set.
            const std::list<double> beside = PositionsOf(*dewarper);
            const SmSpot dot = findDot();
            dewarper->MoveView(dot.x, dot.y);
            // MoveView need not centre the point in one step, but it has to take off at least 30
            // percent of the distance.
            EXPECT_LT(distance(findDot()), 0.7 * distance(dot));

            dewarper->SetPositions(beside);
            // A circle that covers the share w of the view has the radius sqrt(w / pi): 0.0314
            // gives 0.1, and 0.11 with the margin. The square then has sides of 2.2 radii, of
            // which a perfect circle would fill 0.65, within the limits checked below.
            const double radius = std::sqrt(dot.weight / std::numbers::pi) * 1.1;
            dewarper->ZoomToRectangle(dot.x - radius, dot.x + radius, dot.y - radius, dot.y + radius, false);
            EXPECT_LT(distance(findDot()), 0.06);
            EXPECT_THAT(findDot().weight, DoubleNear(0.55, 0.2));
        }
}

TEST(Dewarping, KeepsItsViewAfterBadInput) {
    const CmImage fisheye = MakePatternImage(64, 64, SmColorFormat::NV12);
    const auto dewarper = MakeDewarper(Ceiling);
    // The first round meets a lens that is not set up. The Dewarp at its end sets it up, so the
    // second round repeats the calls where views are corrected and rectangles are looked at.
    for (int round = 0; round < 2; ++round) {
        EXPECT_EQ(FailureOf([&] { dewarper->SetPositions({NAN, 0, 60}); }), "2 Error setting view position");
        EXPECT_EQ(FailureOf([&] { dewarper->SetPositions({0, 1e300, 60}); }), "2 Error setting view position");
        // Ignored, because a position needs exactly three numbers.
        dewarper->SetPositions({1, 2});
        // Even the nearest point of this corner is 0.64 from the middle, outside a circle of
        // radius 0.5, so no view fits.
        dewarper->ZoomToRectangle(0, 0.05, 0, 0.05, true);
        dewarper->ZoomToRectangle(NAN, 1, 0, 1, false);
        // The view that the constructor chose for Ceiling: the middle of the pan and tilt ranges
        // and the widest zoom.
        EXPECT_THAT(PositionsOf(*dewarper), ElementsAre(0, 45, 120));
        EXPECT_EQ(Dewarp(*dewarper, fisheye).GetColorFormat(), SmColorFormat::RGB24);
    }

    CmImage interlaced = fisheye;
    interlaced.GetAttributes().interlacing = SmInterlacing::TopField;
    EXPECT_EQ(FailureOf([&] { Dewarp(*dewarper, interlaced); }),
              "2 ImmerVision transformation cannot handle interlaced images");
    EXPECT_EQ(FailureOf([&] { Dewarp(*dewarper, CmImage()); }), "2 Input image invalid");
    for (const std::uint64_t width : {std::uint64_t{0}, ~std::uint64_t{0}}) {
        // Any width is accepted here; the error comes when the next picture sets the lens up.
        dewarper->SetOutputSize(width, 4);
        EXPECT_EQ(FailureOf([&] { Dewarp(*dewarper, fisheye); }), "2 Error setting transformation parameters");
    }
    dewarper->SetOutputSize(321, 241);
    EXPECT_EQ(SizeOf(Dewarp(*dewarper, fisheye)), "324x244");

    CmImmerVision plain;
    EXPECT_EQ(FailureOf([&] { plain.SetPosition(0, 0, 60, 5); }), "2 viewIndex out of allowed range");
    EXPECT_EQ(FailureOf([&] { plain.SetZoomLimits(90, 30); }), "2 Error setting zoom limits");
    EXPECT_EQ(FailureOf([&] { plain.SetLensRPL(""); }), "2 Error setting lens RPL. Error code: 1");
    // Stored without a check, like the sizes above, and refused when the lens is set up.
    plain.SetViewType(SmViewType::Reserved1);
    EXPECT_EQ(FailureOf([&] { plain.InitializeTransform(fisheye); }), "2 Error setting transformation parameters");
}

TEST(Dewarping, NormalizedPositionsAreClampedAndNotCloned) {
    const auto dewarper = MakeDewarper(Wall);
    dewarper->SetNormalizedPosition(1.5, -1, 0.5);
    // The pan is clamped to 1, so -90 + 180 = 90, and the tilt to 0, so -90. The zoom is halfway
    // between the limits of 6 and 120: 6 + 0.5 * 114 = 63.
    EXPECT_THAT(PositionsOf(*dewarper), ElementsAre(90, -90, 63));
    double pan, tilt, zoom;
    dewarper->GetNormalizedPosition(pan, tilt, zoom);
    EXPECT_THAT((std::vector{pan, tilt, zoom}), ElementsAre(1, 0, 0.5));
    EXPECT_THAT(PositionsOf(dynamic_cast<CmImmerVisionTransformation&>(*dewarper->Clone())), ElementsAre(0, 0, 120));
}

TEST(Dewarping, FieldOfViewCountsOnlyForTheGenericLens) {
    const CmImage fisheye = MakePatternImage(64, 64, SmColorFormat::BGR24);
    const auto draw = [&](const std::string& code, const std::string& fieldOfView) {
        const auto document = NmXerces::CmXmlWrapper::LoadXml(
            "<panoramiclens><enabled>yes</enabled><cameramount>ceiling</cameramount><type>immervision</type>"
            "<immervision><lensprofile><rpl>" +
            code + "</rpl><fovangle>" + fieldOfView + "</fovangle></lensprofile></immervision></panoramiclens>");
        std::string error;
        EXPECT_EQ(LoadTransformation(*document, true, error), nullptr);
        const auto dewarper = LoadTransformation(*document, false, error);
        EXPECT_THAT(PositionsOf(*dewarper), ElementsAre(0, 45, 120));
        return FirstChannel(Dewarp(*dewarper, fisheye));
    };
    // A0IFV ignores the 220 and draws as the generic lens does at 180. The next check shows that
    // the generic lens does react to the angle, without which this one would prove little.
    EXPECT_EQ(draw("A0IFV", "220"), draw("Generic", "180"));
    EXPECT_NE(draw("Generic", "220"), draw("Generic", "180"));
    EXPECT_EQ(FailureOf([&] { draw("Generic", "0"); }), "2 Error setting transformation parameters");
}

class CmSurfaceDewarping : public testing::Test {
protected:
    DxSurfacePtr Upload(const CmImage& image, SmTextureFormat format) const {
        auto surface = std::make_shared<CmDxSurface>(image.GetWidth(), image.GetHeight(), format, SmSubColorFormat{},
                                                     device, SmTextureKind::ShaderResource);
        surface->SetImage(image);
        return surface;
    }

    // Declared before the device, because members are initialised in this order and the device has
    // to be created on the test graphics.
    NmPlatform::CmTestGraphics& graphics = NmPlatform::CmTestGraphics::Install();
    const DX11DeviceInfoPtr device = NmHardwareInformation::CmDX11Information::GetInstance().CreateDeviceByDX11Index(0);
};

TEST_F(CmSurfaceDewarping, AgreesWithTheImageDewarper) {
    const CmImage fisheye = Paint(641, 483, [](double x, double y) { return static_cast<int>(x * y) % 256; });
    const auto dewarper = MakeDewarper(Ground);
    for (const auto& [format, size] : {std::pair(SmTextureFormat::BGRA, SmSurfaceSize{3840, 2160}),
                                       std::pair(SmTextureFormat::Gray, SmSurfaceSize{100, 36})}) {
        dewarper->SetOutputSize(size.width, size.height);
        dewarper->SetFlipVertical(format == SmTextureFormat::Gray);
        dewarper->SetPositions({size.height / 7.0, -60, 100});
        DxSurfacePtr surface = Upload(fisheye, format);
        // Forgets the calls made by the upload, so that the count below covers the transformation
        // alone.
        graphics.Calls().Reset();
        dewarper->TransformSurface(surface);
        // Direct3D gives the processor access to texture memory through Map, so no call means that
        // no pixels were read back.
        EXPECT_EQ(graphics.Calls().GetCount("Map"), 0u);
        CmImage fromSurface;
        surface->GetImage(fromSurface, false);
        const CmImage fromImage = Dewarp(*dewarper, fisheye);
        // Byte for byte, with no tolerance: both ways must draw the same picture from the same
        // settings.
        EXPECT_TRUE(FirstChannel(fromSurface) == FirstChannel(fromImage));
        EXPECT_EQ(surface->GetOrientation(), fromImage.GetAttributes().orientation);
    }
}

TEST_F(CmSurfaceDewarping, LeavesASurfaceThatItCannotDraw) {
    const CmImage fisheye = MakePatternImage(16, 16, SmColorFormat::BGRA);
    const auto dewarper = MakeDewarper(Wall);
    const DxSurfacePtr nv12 = Upload(fisheye, SmTextureFormat::NV12), bgra = Upload(fisheye, SmTextureFormat::BGRA);
    DxSurfacePtr surface = nv12;
    dewarper->TransformSurface(surface);
    EXPECT_EQ(surface, nv12);
    surface = bgra;
    // One call fails before there is an output and the other while it is drawn; in both cases the
    // caller must keep its surface.
    for (const char* call : {"CreateTexture", "DrawMesh"}) {
        graphics.Calls().Fail(call, NmPlatform::SmGraphicsStatus::OutOfMemory);
        EXPECT_THROW(dewarper->TransformSurface(surface), NmError::CmError);
        EXPECT_EQ(surface, bgra);
    }
    dewarper->SetImplementation(SmDewarper::Processor);
    EXPECT_THAT(FailureOf([&] { dewarper->TransformSurface(surface); }), testing::StartsWith("1 "));
}

}  // namespace
}  // namespace NmMediaProcessing
