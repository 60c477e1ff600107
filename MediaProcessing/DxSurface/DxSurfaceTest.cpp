/*
 * Tests surfaces and their pool on simulated graphics with two adapters and a clock that is moved
 * by hand. The fixture makes plain surfaces directly and takes image surfaces from its pool. Tests
 * write a picture, read it back and compare the bytes with the same conversion done on the image
 * alone. Injected failures and the counts of platform calls show what happens on errors and when
 * textures are really created.
 */
#include <gmock/gmock.h>

#include <cstring>
#include <thread>

#include "MediaProcessing/DxSurface/DxSurfacePool.h"
#include "MediaProcessing/HardwareInformation/DX9Information.h"
#include "MediaProcessing/Image/ImageTesting.h"
#include "MediaProcessing/Image/Operations/ImageColorFormatConvert.h"
#include "MediaProcessing/Image/Operations/ImageResize.h"
#include "Platform/Testing/TestGraphics.h"
#include "Testing/Errors.h"
#include "Testing/ManualClock.h"

namespace NmMediaProcessing {
namespace {

using NmHardwareInformation::CmDX11Information;
using NmPlatform::SmGraphicsStatus;
using NmTimeStamp::CmTimeSpan;
using NmTimeStamp::CmTimeStamp;
using Format = SmTextureFormat;
constexpr auto Kind = SmTextureKind::ShaderResource;
constexpr auto NoSubFormat = SmSubColorFormat::NotApplicable;

CmImage Converted(CmImage image, SmColorFormat format) {
    CmImageColorFormatConvert(format, 0).Execute(image);
    return image;
}

std::vector<std::uint8_t> Pixels(const CmImage& image, std::uint64_t plane = 0) {
    return BytesOf(image.Allocator().GetPlane(plane));
}

CmImage ImageOf(CmDxSurface& surface, bool toPlanar420 = false) {
    CmImage image;
    surface.GetImage(image, toPlanar420);
    return image;
}

// The order of the members matters: the clock and the graphics must be in place before the device
// and the pool are created, and they outlive both.
class CmSurfaceTest : public testing::Test {
protected:
    static DX11DeviceInfoPtr CreateDevice(std::int32_t adapter) {
        return CmDX11Information::GetInstance().CreateDeviceByDX11Index(adapter);
    }
    // Makes a surface outside the pool, on the fixture's device unless another is given. Releasing
    // it destroys it.
    DxSurfacePtr Make(std::uint64_t width, std::uint64_t height, Format format, DX11DeviceInfoPtr on = {}) const {
        return std::make_shared<CmDxSurface>(width, height, format, NoSubFormat, on ? on : device, Kind);
    }
    // The height is fixed at 4, so tests tell pool surfaces apart by width and format.
    DxSurfacePtr Acquire(std::uint64_t width = 4, Format format = Format::BGRA) const {
        DxSurfacePtr surface;
        pool->AcquireSurface(surface, width, 4, format, SmSubColorFormat::JFIF, Kind);
        return surface;
    }
    // Checks after each test that no mapping was left open, including on the paths that threw.
    void TearDown() override { EXPECT_EQ(graphics.GetMappingCount(), 0); }

    NmTesting::CmManualClock clock;
    NmPlatform::CmTestGraphics& graphics = NmPlatform::CmTestGraphics::Install({{}, {}});
    const DX11DeviceInfoPtr device = CreateDevice(0);
    std::shared_ptr<CmDxSurfacePool> pool = CmDxSurfacePool::Create(std::make_shared<CmImageDxSurfaceFactory>(device));
};

TEST_F(CmSurfaceTest, TakesEveryColorFormatIntoEveryTextureFormat) {
    using enum SmColorFormat;
    for (const SmColorFormat format : {Gray, RGB24, BGR32, RGBA, YCbCr420_Planar, YCbCr422_Planar, NV12}) {
        SCOPED_TRACE(static_cast<int>(format));
        const CmImage image = MakePatternImage(7, 5, format);
        // The expected values for NV12 start from its planar form, while the other formats are
        // compared directly.
        const CmImage source = format == NV12 ? Converted(image, YCbCr420_Planar) : image;
        const auto roundTrip = [&](Format textureFormat, bool toPlanar420) {
            const DxSurfacePtr surface = Make(7, 5, textureFormat);
            surface->SetImage(image);
            return ImageOf(*surface, toPlanar420);
        };
        for (const Format packed : {Format::BGRA, Format::RGBA})
            EXPECT_EQ(Pixels(Converted(roundTrip(packed, false), RGB24)), Pixels(Converted(source, RGB24)));
        // NV12 has two planes in the texture, but the planar result has three, so each of them is
        // compared.
        for (const std::uint64_t plane : {0, 1, 2})
            EXPECT_EQ(Pixels(roundTrip(Format::NV12, true), plane), Pixels(Converted(source, YCbCr420_Planar), plane));
        EXPECT_EQ(roundTrip(Format::BGRA, true).GetColorFormat(), YCbCr420_Planar);

        // Gray stays gray even when planar output is requested. The texture may hold another range
        // than the image did, so the expected picture is built with the sub colour format that the
        // surface reports.
        const CmImage gray = roundTrip(Format::Gray, true);
        CmImage expected;
        CmImageColorFormatConvert(Gray, gray.GetAttributes().subColorFormat, 0).Execute(source, expected);
        EXPECT_NE(gray.GetAttributes().subColorFormat, NoSubFormat);
        EXPECT_EQ(Pixels(gray), Pixels(expected));
    }
}

TEST_F(CmSurfaceTest, ScalesInterleavedFieldsApart) {
    CmImage image = MakePatternImage(8, 8, SmColorFormat::Gray);
    image.GetAttributes().interlacing = SmInterlacing::InterleavedTopFirst;
    for (int y = 0; y < 8; ++y)
        std::memset(image.Allocator().GetWriteablePlane(0).GetPixelAddress(0, y), y % 2 * 200, 8);
    const DxSurfacePtr surface = Make(1, 3, Format::Gray);
    surface->SetImage(image);
    // The three lines come from the top, bottom and top field in turn. Scaling across both fields
    // would mix 0 and 200 into values between them.
    EXPECT_THAT(Pixels(ImageOf(*surface)), testing::ElementsAre(0, 200, 0));
    EXPECT_EQ(surface->GetImageSize(), (SmSurfaceSize{1, 3}));
}

TEST_F(CmSurfaceTest, AShrunkPictureKeepsItsThinLines) {
    CmImage image = MakePatternImage(8, 8, SmColorFormat::Gray);
    for (int y = 0; y < 8; ++y)
        std::memset(image.Allocator().GetWriteablePlane(0).GetPixelAddress(0, y), y % 4 == 0 ? 200 : 0, 8);
    const DxSurfacePtr surface = Make(2, 2, Format::Gray);
    surface->SetImage(image);
    // Each result line covers four source lines, one of them bright: (200 + 0 + 0 + 0) / 4 = 50.
    // Sampling single lines would lose the bright ones or exaggerate them.
    EXPECT_THAT(Pixels(ImageOf(*surface)), testing::Each(50));
}

TEST_F(CmSurfaceTest, MapsOnceAtATime) {
    const DxSurfacePtr surface = Make(6, 4, Format::NV12);
    EXPECT_EQ(FailureOf([&] { surface->MappingData(); }), "1 Cannot get mapping data for a surface that is not mapped");
    EXPECT_EQ(FailureOf([&] { surface->Unmap({}); }), "1 Cannot unmap surface that is not mapped");
    // A failed Map must leave the surface unmapped; otherwise the next Map would be refused as a
    // second one.
    graphics.Calls().Fail("Map", SmGraphicsStatus::OutOfMemory);
    EXPECT_EQ(NmTesting::CodeOf<NmError::CmSystemError>([&] { surface->Map(SmMapAccess::Read); }), 0x8007000E);
    surface->Map(SmMapAccess::Read);
    const auto& planes = surface->MappingData();
    // The second NV12 plane starts right after the four lines of the first. The distance counts in
    // row strides, which may be larger than the width of 6.
    EXPECT_EQ(planes.at(1).data, planes[0].data + 4 * planes[0].rowStride);
    EXPECT_EQ(FailureOf([&] { surface->Map(SmMapAccess::Read); }), "1 Cannot map surface twice");
    // This constructor turns the side of 0 into 1 but makes no texture, so there is nothing to
    // map.
    EXPECT_EQ(FailureOf([&] { CmDxSurface(0, 5).Map(SmMapAccess::Read); }), "1 Cannot map empty surface");
    EXPECT_EQ(FailureOf([&] { Make(2, 2, Format{29})->Map({}); }), "1 Unsupported surface format (DXGI 29)");
    EXPECT_THROW(Make(2, 2, Format::BGRA)->SetImage(CmImage()), NmError::CmError);
}

TEST_F(CmSurfaceTest, SyncPointFollowsTheFence) {
    const DxSurfacePtr surface = Make(2, 2, Format::BGRA);
    graphics.HoldFences();
    graphics.Calls().Fail("SetFence", SmGraphicsStatus::Failed);
    // A fence that cannot be set does not throw. No sync point is pending then, so the next check
    // reports it as reached even though fences are held.
    surface->SetSyncPoint();
    EXPECT_TRUE(surface->IsSyncPointReached());
    surface->SetSyncPoint();
    EXPECT_FALSE(surface->IsSyncPointReached());
    // The fences may be released before or during the wait; both orders must end it. The thread
    // joins at the end of the test.
    const std::jthread releaser([&] { graphics.ReleaseFences(); });
    surface->WaitForSyncPoint();
    EXPECT_TRUE(surface->IsSyncPointReached());
}

TEST_F(CmSurfaceTest, CopiesToOtherDevicesAndAdapters) {
    const DxSurfacePtr source = Make(5, 3, Format::BGRA);
    source->SetImage(MakePatternImage(5, 3, SmColorFormat::BGRA));
    source->SetPacketTime(CmTimeStamp(7));
    // Adapter 0 gives a second device on the source's adapter, and adapter 1 a device on the other
    // one. The pixels and attributes must arrive in both cases.
    for (const std::int32_t adapter : {0, 1}) {
        const DxSurfacePtr target = Make(5, 3, Format::BGRA, CreateDevice(adapter));
        source->CopyDevice2Device(target);
        EXPECT_EQ(Pixels(ImageOf(*target)), Pixels(ImageOf(*source)));
        EXPECT_EQ(target->GetPacketTime(), CmTimeStamp(7));
        // One target is a line too short, one has another format, and the last is on the source's
        // own device.
        for (const DxSurfacePtr& unfit : {Make(5, 2, Format::BGRA, CreateDevice(adapter)),
                                          Make(5, 3, Format::Gray, CreateDevice(adapter)), Make(5, 3, Format::BGRA)})
            EXPECT_THROW(source->CopyDevice2Device(unfit), NmError::CmSystemError);

        DxSurfacePtr result;
        CmDxSurfacePool::Create(std::make_shared<CmDxSurfaceFactory>(CreateDevice(adapter)))
            ->CopyToDevice(result, source, false);
        // A pool on the source's adapter hands back the source itself; the other pool has to make
        // a copy.
        EXPECT_EQ(result == source, adapter == 0);
        EXPECT_EQ(Pixels(ImageOf(*result)), Pixels(ImageOf(*source)));
    }
    graphics.Calls().Fail("Map", SmGraphicsStatus::Failed, 1, 1);
    EXPECT_THROW(source->CopyDevice2Device(Make(5, 3, Format::BGRA, CreateDevice(1))), NmError::CmSystemError);
    DxSurfacePtr result;
    // The surface is on the pool's own adapter and would need no copy, but the format is checked
    // first.
    EXPECT_THROW(pool->CopyToDevice(result, Make(2, 2, Format::NV12), false), NmError::CmSystemError);
}

TEST_F(CmSurfaceTest, HostReadsTheTextureWithoutACopy) {
    const auto display = NmHardwareInformation::CmDX9Information::GetInstance().CreateDeviceByAdapterId(0);
    const DxSurfacePtr surface = Make(5, 3, Format::BGRA);
    const NmToolkit::ImPresentSurface* presented = surface->D3D9Surface(*display->Device);
    surface->Map(SmMapAccess::Read);
    // Equal addresses and strides show that the host sees the texture's own memory.
    EXPECT_EQ(presented->GetData(), surface->MappingData()[0].data);
    EXPECT_EQ(presented->GetRowStride(), surface->MappingData()[0].rowStride);
    EXPECT_EQ(surface->D3D9Surface(*display->Device), presented);
    // Only a BGRA texture on the presenter's adapter can be opened; each of these two breaks one
    // of the conditions.
    EXPECT_THROW(Make(5, 3, Format::Gray)->D3D9Surface(*display->Device), NmError::CmError);
    EXPECT_THROW(Make(5, 3, Format::BGRA, CreateDevice(1))->D3D9Surface(*display->Device), NmError::CmError);
}

TEST_F(CmSurfaceTest, ImageSurfaceUploadsLateAndKeepsItsAttributes) {
    CmImage image = MakePatternImage(8, 8, SmColorFormat::YCbCr420_Planar);
    // The pool's factory makes image surfaces, so this 4 x 4 surface can hold the 8 x 8 image
    // without scaling it yet.
    const DxSurfacePtr surface = Acquire();
    surface->SetImage(image);
    surface->SetEndTime(CmTimeStamp(9));
    surface->SetPixelAspectRatio(1.5);
    surface->SetKeyFrame(true);
    const CmImage held = ImageOf(*surface);
    // The same address means that the image's memory is shared, not copied. The attributes set
    // after SetImage must still replace the image's own.
    EXPECT_EQ(held.Allocator().GetPlane(0).GetData(), image.Allocator().GetPlane(0).GetData());
    EXPECT_EQ(held.GetAttributes().pixelAspectRatio, 1.5);
    EXPECT_TRUE(held.GetAttributes().isKeyFrame);
    EXPECT_EQ(graphics.Calls().GetCount("CreateTexture"), 0u);

    // The first round fails while creating the texture, the second while writing to it. Neither
    // may lose the held image, because the next GetTexture has to upload it.
    for (const char* call : {"CreateTexture", "Map"}) {
        graphics.Calls().Fail(call, SmGraphicsStatus::OutOfMemory);
        EXPECT_THROW(surface->GetTexture(), NmError::CmSystemError);
    }
    surface->GetTexture();
    const CmImage uploaded = ImageOf(*surface);
    // The upload scales first and converts to BGRA afterwards, so the expected picture is built in
    // that order.
    CmImageResize(4, 4, true, true).Execute(image);
    EXPECT_EQ(Pixels(uploaded), Pixels(Converted(image, SmColorFormat::BGRA)));
    // The picture size stays 8 although the texture is 4 wide. A plain surface would have taken
    // the texture size.
    EXPECT_EQ(uploaded.GetDisplayWidth(), 8u);
    EXPECT_EQ(uploaded.GetAttributes().pixelAspectRatio, 1.5);
    EXPECT_EQ(surface->GetEndTime(), CmTimeStamp(9));
}

TEST_F(CmSurfaceTest, PoolReusesTheLatestMatchWithoutItsPicture) {
    CmImage image = MakePatternImage(4, 4, SmColorFormat::Gray);
    image.GetAttributes().orientation.quarterTurns = 1;
    image.GetAttributes().interlacing = SmInterlacing::TopField;
    image.GetAttributes().skip = image.GetAttributes().isKeyFrame = true;
    DxSurfacePtr earlier = Acquire(), latest = Acquire();
    const CmDxSurface* const address = latest.get();
    latest->SetImage(image);
    latest->SetFrameTag(5);
    // The surface in `latest` is returned second, which puts it at the front of the free list.
    earlier.reset();
    latest.reset();
    // Returning the surface dropped the image it held, so the test's image is the sole owner of
    // its pixels again.
    EXPECT_FALSE(image.IsShared());

    // The gray request must not get a BGRA surface. Both temporaries here go back to the front of
    // the list, and the next request has to skip them.
    EXPECT_NE(Acquire(4, Format::Gray).get(), address);
    EXPECT_EQ(Acquire(0)->GetTextureSize(), (SmSurfaceSize{2, 4}));
    const DxSurfacePtr reused = Acquire();
    EXPECT_EQ(reused.get(), address);
    EXPECT_EQ(reused->GetOrientation(), SmImageOrientation());
    EXPECT_EQ(reused->GetInterlacingFormat(), SmInterlacing::Progressive);
    // This value comes from the new request; the attributes around it are back at their defaults.
    EXPECT_EQ(reused->GetSubColorFormat(), SmSubColorFormat::JFIF);
    EXPECT_FALSE(reused->GetMarkerFlag() || reused->IsKeyFrame() || reused->GetFrameTag() != 0);
}

// Relies on the pool's defaults: an idle time of 200 ms, a trim interval of 300 ms and a minimum
// of one free surface.
TEST_F(CmSurfaceTest, PoolTrimsOneIdleSurfacePerIntervalDownToItsMinimum) {
    const auto countMissingOfThree = [&] {
        const std::uint64_t before = graphics.Calls().GetCount("CreateTexture");
        // The list holds all three surfaces until the loop ends, so none is reused within it.
        // GetTexture is needed because image surfaces create their texture late; the ones that
        // still have theirs add nothing to the count.
        for (const DxSurfacePtr& surface : {Acquire(), Acquire(), Acquire()}) surface->GetTexture();
        return graphics.Calls().GetCount("CreateTexture") - before;
    };
    // Kept until the end, so that the surfaces of width 9 never enter the free list and leave the
    // three under test alone.
    std::vector<DxSurfacePtr> others;
    const auto requestAfter = [&](int milliseconds) {
        clock.Advance(CmTimeSpan::FromMilliseconds(milliseconds));
        others.push_back(Acquire(9));
    };
    EXPECT_EQ(countMissingOfThree(), 3u);
    // At 299 ms the interval has not passed, so nothing is trimmed. The count that follows returns
    // the three surfaces at 299.
    requestAfter(299);
    EXPECT_EQ(countMissingOfThree(), 0u);
    // At 499 ms a trim is due, but the surfaces have been idle for exactly 200 ms, which does not
    // exceed the limit.
    requestAfter(200);
    EXPECT_EQ(countMissingOfThree(), 0u);
    // At 799 ms one surface goes after 300 ms of idling. The request after 0 ms falls within the
    // new interval and removes none.
    requestAfter(300);
    requestAfter(0);
    EXPECT_EQ(countMissingOfThree(), 1u);
    // Three surfaces are free again. The first two requests remove one each, and the last two find
    // the minimum of one and stop, so two are missing.
    for (int i = 0; i < 4; ++i) requestAfter(300);
    EXPECT_EQ(countMissingOfThree(), 2u);
    pool->ReleaseFreeSurfaces();
    EXPECT_EQ(countMissingOfThree(), 3u);
}

TEST_F(CmSurfaceTest, PoolLivesUntilOtherThreadsReleaseItsLastSurface) {
    const std::weak_ptr<CmDxSurfacePool> alive = pool;
    DxSurfacePtr last = Acquire();
    {
        std::vector<std::jthread> threads;
        // Each thread drops the only reference to its surface as soon as GetTexture returns, so
        // the surfaces come back from several threads while the owner lets go of the pool.
        for (int i = 0; i < 8; ++i)
            threads.emplace_back([surface = Acquire()]() mutable { std::exchange(surface, nullptr)->GetTexture(); });
        pool.reset();
    }
    // All threads have joined here, and `last` alone keeps the pool alive.
    EXPECT_FALSE(alive.expired());
    // The weak pointer keeps the deleter alive after the surface is gone. The pool can expire only
    // because the deleter gives up its reference when it runs.
    const std::weak_ptr<CmDxSurface> observer = last;
    last.reset();
    EXPECT_TRUE(alive.expired());
    // The pool's free list went with it, and with the list the textures the threads created.
    EXPECT_EQ(graphics.GetLiveTextureCount(), 0u);
}

}  // namespace
}  // namespace NmMediaProcessing
