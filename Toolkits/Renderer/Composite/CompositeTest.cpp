/*
 * Checks the packing, the layout and the whole renderer, from fixed examples through random steps
 * to full frames. The frame tests drive Tick by hand on test graphics and a manual clock instead
 * of starting the render thread. A fake source holds one picture at a time, the handler stores the
 * delivered frame, and Describe turns a source's entry into a short text with the visible size and
 * one byte of a pixel. The value given to Show thus tells which picture arrived.
 */
#include <gtest/gtest.h>

#include <cstring>
#include <future>
#include <random>

#include "MediaProcessing/DxSurface/DxSurface.h"
#include "Platform/Testing/TestGraphics.h"
#include "Testing/ManualClock.h"
#include "Toolkits/Renderer/Composite/CompositeRenderer.h"

namespace {

using namespace NmMediaProcessing;
using namespace NmToolkit;
using NmPlatform::SmGraphicsStatus;
using NmPlatform::SmSessionEvent;
using Information = ImRendererToolkit::ImD3D9SurfaceRenderingInformation;

bool Overlap(const SmBackBufferArea& a, const SmBackBufferArea& b) {
    return a.backBuffer == b.backBuffer && a.left < b.left + b.size.width && b.left < a.left + a.size.width &&
           a.top < b.top + b.size.height && b.top < a.top + a.size.height;
}

TEST(Packing, ChoosesTheSmallestBackBufferAndSplitsWhatDoesNotFit) {
    using Sizes = std::vector<SmPixelSize>;
    // 40x10, 20x20 and 10x40 have 400 pixels each, and 30x20 has 600. The widest is tried first.
    EXPECT_EQ(PackAreas(Sizes(4, {10, 10})).backBuffers, Sizes({{40, 10}})) << "Of equal areas the widest wins.";
    EXPECT_EQ(PackAreas({{10, 5}, {20, 20}, {10, 5}}).backBuffers, Sizes({{20, 25}}));
    // Two side by side would take 10000 pixels, more than 8192, so they are stacked.
    EXPECT_EQ(PackAreas(Sizes(3, {5000, 2000})).backBuffers, Sizes({{5000, 6000}}));
    // The second one would start at 8192 and end at 16384, so the list is split.
    EXPECT_EQ(PackAreas(Sizes(2, {8192, 8192})).backBuffers, Sizes(2, {8192, 8192}));
}

TEST(Layout, NeverLetsTwoPicturesShareAPixel) {
    // The fixed seed makes a failing step repeatable.
    std::mt19937 random(1);
    const auto size = [&] {
        // 8190 is the longest side that fits with its border, 9000 is too long, and windows may
        // have sides of zero or less.
        constexpr std::int32_t sides[] = {-5, 0, 2, 100, 270, 480, 3000, 8190, 9000};
        return SmPixelSize{sides[random() % 9], sides[random() % 9]};
    };
    CmBackBufferLayout layout;
    std::map<int, SmPixelSize> pictures;
    std::vector<SmPixelSize> backBuffers;
    for (int step = 0; step < 5000; ++step) {
        const int id = static_cast<int>(random() % 12);
        if (pictures.emplace(id, SmPixelSize()).second) {
            layout.Add(id, size());
        } else if (random() % 3 == 0) {
            layout.Remove(id);
            pictures.erase(id);
        } else if (random() % 2 == 0) {
            layout.SetWindowSize(id, size());
        } else if (const SmPixelSize picture = size(); picture.width > 0 && picture.height > 0) {
            pictures[id] = picture;
            if (!layout.AllocateArea(id, picture))
                layout.Relayout([&](SmPixelSize buffer) {
                    backBuffers.push_back(buffer);
                    return static_cast<std::uint32_t>(backBuffers.size() - 1);
                });
            // After either way of finding room, a picture lacks an area just when it is large.
            ASSERT_EQ(layout.GetPictureArea(id).has_value(), !IsLargePicture(picture));
        }

        std::vector<SmBackBufferArea> areas;
        for (const auto& [each, picture] : pictures) {
            const auto area = layout.GetPictureArea(each);
            // A width of zero marks a source that has shown nothing yet, for which the layout
            // still takes the window as the picture.
            if (!area || picture.width == 0) continue;
            // Strictly less, because a pixel of border must remain on the right and below.
            ASSERT_LT(area->left + picture.width, backBuffers.at(area->backBuffer).width);
            ASSERT_LT(area->top + picture.height, backBuffers.at(area->backBuffer).height);
            for (const SmBackBufferArea& other : areas) ASSERT_FALSE(Overlap(*area, other)) << step;
            areas.push_back(*area);
        }
    }
}

struct SmFakeSource : ImCompositeSource {
    bool GetNextImage(CmImageDetails& image) override {
        if (fails) throw 1;
        if (next) image = *next;
        return std::exchange(next, std::nullopt).has_value();
    }
    bool IsLive() const override { return true; }
    CmDiagnosticsLogger& GetDiagnostics() override { return logger; }
    void OnDeviceReset() override { ++resets; }

    // All bytes of the picture have that value.
    void Show(SmPixelSize size, std::uint8_t value) {
        next.emplace();
        next->surface = std::make_shared<CmDxSurface>(
            size.width, size.height, SmTextureFormat::BGRA, SmSubColorFormat::NotApplicable,
            NmHardwareInformation::CmDX11Information::GetInstance().CreateDeviceWithMostDisplaysAttached(),
            SmTextureKind::RenderTarget);
        next->surface->Map(SmMapAccess::Overwrite);
        const auto plane = next->surface->MappingData().front();
        for (int y = 0; y < size.height; ++y) std::memset(plane.data + y * plane.rowStride, value, size.width * 4);
        next->surface->Unmap(SmMapOutcome::Written);
    }

    std::optional<CmImageDetails> next;
    CmDiagnosticsLogger logger;
    bool fails = false;
    int resets = 0;
};

class CmComposite : public testing::Test {
protected:
    struct SmHandler : ImRendererToolkit::ImRenderingHandler {
        explicit SmHandler(ImRendererToolkit::RenderingInformationMap& target) : frame(target) {}
        void OnRendering(const ImRendererToolkit::RenderingInformationMap& sources) override {
            frame = sources;
            // Thrown after the frame is stored, so each delivery also shows that the exception
            // does not leave Tick.
            throw "A host's failure is its own.";
        }
        ImRendererToolkit::RenderingInformationMap& frame;
    };

    CmComposite() { mComposite.SetRenderingHandler(new SmHandler(mFrame)); }

    SmFakeSource& Add(int id, SmPixelSize window) {
        const auto source = std::make_shared<SmFakeSource>();
        mComposite.AddSourceRenderers({{id, {source, window}}});
        // The renderer holds the source from here on, first in the queued command and then in its
        // list, so the reference stays valid until the source is removed.
        return *source;
    }
    void Render() {
        // Without this, a frame from an earlier turn would look like a new delivery.
        mFrame.clear();
        mComposite.Tick();
    }
    // Returns the visible size and the first byte of the last visible pixel.
    std::string Describe(int id) const {
        if (!mFrame.contains(id)) return "absent";
        const auto& information = dynamic_cast<const Information&>(*mFrame.at(id));
        const ImPresentSurface* surface = information.GetD3D9Surface();
        if (surface == nullptr) return "no surface";
        std::int64_t left, top, right, bottom;
        information.GetVisibleRectangle(left, top, right, bottom);
        return std::to_string(right - left) + "x" + std::to_string(bottom - top) + " " +
               std::to_string(surface->GetData()[(bottom - 1) * surface->GetRowStride() + (right - 1) * 4]);
    }

    NmPlatform::CmTestGraphics& mGraphics = NmPlatform::CmTestGraphics::Install();
    NmTesting::CmManualClock mClock;
    ImRendererToolkit::RenderingInformationMap mFrame;
    // Comes last, so that the test graphics are in place when its context is created, and so that
    // it is destroyed before mFrame, to which its handler refers.
    CmCompositeRenderer mComposite;
};

TEST_F(CmComposite, PublishesNewPicturesWhateverTheOtherSourcesDo) {
    mComposite.UpdateRenderingWindows({{99, {5, 5}}});
    mComposite.RemoveSourceRenderer(99);
    Add(1, {64, 48}).fails = true;
    Add(2, {64, 48}).Show({64, 48}, 20);
    Add(3, {63, 48}).Show({64, 48}, 30);
    // 8192 is over the limit of 8190, so the entry comes without a surface.
    Add(4, {100'000, 4}).Show({8192, 2}, 40);
    Add(5, {-1, -1}).next.emplace();
    Add(6, {64, 48}).next.emplace().isLive = false;
    Render();
    EXPECT_EQ(Describe(1), "absent");
    EXPECT_EQ(Describe(2), "64x48 20");
    EXPECT_EQ(Describe(3), "63x48 30");
    EXPECT_EQ(Describe(4), "no surface");
    EXPECT_EQ(Describe(5), "1x1 0");
    EXPECT_EQ(Describe(6), "absent");
    Render();
    EXPECT_TRUE(mFrame.empty());
}

TEST_F(CmComposite, ALargePictureKeepsItsSurfaceSoThatNobodyWaitsForACopy) {
    // 4096x4096 is about 16.8 million pixels, above the limit of 8294400, but its sides are within
    // 8190.
    Add(1, {-1, -1}).Show({4096, 4096}, 10);
    Add(2, {64, 48}).Show({64, 48}, 20);
    Render();
    EXPECT_EQ(Describe(1), "4096x4096 10");
    EXPECT_EQ(Describe(2), "64x48 20");
    const auto getPixels = [&](int id) { return dynamic_cast<const Information&>(*mFrame.at(id)).GetD3D9Surface(); };
    EXPECT_EQ(getPixels(1)->GetWidth(), 4096u);
    // The small picture takes 66x50 with its border, and beside the 3x3 blank cell the layout asks
    // for a width of 69.
    EXPECT_LT(getPixels(2)->GetWidth(), 200u);
}

TEST_F(CmComposite, KeepsAnOldBackBufferForItsHolderAndRecoversFromAFailedLayout) {
    SmFakeSource& source = Add(1, {16, 16});
    source.Show({16, 16}, 10);
    Render();
    const auto held = mFrame;

    source.Show({32, 32}, 20);
    // Set after Show, so that the failure hits the new back buffer and not the source's picture.
    mGraphics.Calls().Fail("CreateTexture", SmGraphicsStatus::OutOfMemory);
    Render();
    EXPECT_EQ(Describe(1), "no surface");
    source.Show({32, 32}, 30);
    Render();
    EXPECT_EQ(Describe(1), "32x32 30");
    mFrame = held;
    EXPECT_EQ(Describe(1), "16x16 10");
}

TEST_F(CmComposite, RestsWhileTheDesktopIsLockedAndResetsItsSourcesWithTheDevice) {
    SmFakeSource& source = Add(1, {16, 16});
    source.Show({16, 16}, 10);
    mGraphics.SendSessionEvent(SmSessionEvent::Lock);
    Render();
    EXPECT_EQ(Describe(1), "absent");

    for (const auto event : {SmSessionEvent::RemoteDisconnect, SmSessionEvent::RemoteConnect, SmSessionEvent::Unlock})
        mGraphics.SendSessionEvent(event);
    // Tick pauses for 1000 ms after a device reset, and the manual clock stands still, so it needs
    // a thread of its own while this one moves the clock.
    auto frame = std::async(std::launch::async, [&] { Render(); });
    mClock.AdvanceToNextDeadline();
    frame.get();
    EXPECT_EQ(source.resets, 1);
    // The picture was shown before the lock and stayed with its source.
    EXPECT_EQ(Describe(1), "16x16 10");
}

TEST_F(CmComposite, EachRendererReportsOnceASecond) {
    struct SmCounter : ImRendererToolkit::ImDiagnosticsHandler {
        explicit SmCounter(int& target) : count(target) {}
        void OnDiagnostics(int, const std::map<std::string, std::string>&) override { ++count; }
        int& count;
    };
    int reports[2] = {};
    CmCompositeRenderer other;
    Add(1, {16, 16});
    other.AddSourceRenderers({{1, {std::make_shared<SmFakeSource>(), {16, 16}}}});
    mComposite.SetDiagnosticsHandler(new SmCounter(reports[0]));
    other.SetDiagnosticsHandler(new SmCounter(reports[1]));
    EXPECT_THROW(other.SetDiagnosticsHandler(nullptr), NmError::CmIntegrityError);
    // 3500 ms in total give reports after 1000, 2000 and 3000 ms. The second renderer has no
    // rendering handler, but Tick reports before it checks for one.
    for (int step = 0; step < 35; ++step) {
        mClock.Advance(NmTimeStamp::CmTimeSpan::FromMilliseconds(100));
        mComposite.Tick();
        other.Tick();
    }
    EXPECT_EQ(reports[0], 3);
    EXPECT_EQ(reports[1], 3);
}

}  // namespace
