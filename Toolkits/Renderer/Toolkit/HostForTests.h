// A host that records what a renderer tells it. It uses only the public headers, and whichever CreateInstance the test
// program has.
#pragma once

#include <Ostrakit/Ostrakit.h>

#include <algorithm>
#include <chrono>
#include <condition_variable>
#include <functional>
#include <mutex>
#include <stdexcept>

#include "Toolkits/Renderer/Common/PicturesForTests.h"

namespace NmTesting {

// Copied in full, so that it can be examined after the callback. The inherited size is that of the
// visible rectangle, while imageWidth and imageHeight are what GetImageSize reports.
struct SmShownPicture : SmTestPicture {
    std::int64_t time = 0, imageWidth = 0, imageHeight = 0;
    std::uint32_t status = 0, tag = 0;
    bool isLive = false;
    std::string codec;
};

struct SmTile {
    // Looks at the latest picture alone: one that has since been replaced does not count, and a
    // blank after it changes nothing.
    bool Shows(std::int64_t time) const { return !pictures.empty() && pictures.back().time == time; }

    std::vector<SmShownPicture> pictures;  // Without the blanks.
    bool isBlank = false;                  // A blank has come since the last picture.
    std::uint32_t status = 0;              // The status of the latest picture or blank.
    std::string states;                    // One digit for each change.
    std::uint32_t flags = 0;
    std::string outOfBand;  // '+' for data and '-' for null.
    std::map<std::string, std::string> diagnostics;
};

class CmTestHost {
public:
    using Renderer = NmToolkit::ImRendererToolkit;

    explicit CmTestHost(const std::string& description = "<toolkit type='renderer'><provider>vr</provider></toolkit>")
        : mRenderer(&dynamic_cast<Renderer&>(*CreateInstance(description.c_str())), DeleteInstance) {
        mRenderer->Start();
        SetNewHandlers();
    }

    Renderer* operator->() const { return mRenderer.get(); }
    void Delete() { mRenderer.reset(); }

    // Each handler throws after it has done its work, which must not matter.
    void SetNewHandlers() {
        // The host keeps no pointer to the handlers and does not delete them. What they record is
        // in the host, so it survives their replacement in the middle of a test.
        mRenderer->SetRenderingHandler(new SmHandler(*this));
        mRenderer->SetDiagnosticsHandler(new SmHandler(*this));
        mRenderer->SetOutOfBandHandler(new SmHandler(*this));
        mRenderer->SetSourceStateHandler(new SmHandler(*this));
    }

    // With this latency a short clip is buffered whole, so no picture is dropped for being early.
    static std::shared_ptr<Renderer::SmImageRenderingParameters> MakeParameters(int width = 88, int height = 72) {
        auto parameters = std::make_shared<Renderer::SmImageRenderingParameters>();
        parameters->windowWidth = width;
        parameters->windowHeight = height;
        parameters->keepAspectRatio = true;
        parameters->latency = 10'000;
        return parameters;
    }
    int Connect(const std::string& source,
                std::shared_ptr<Renderer::ImRenderingParameters> parameters = MakeParameters()) {
        const int id = mRenderer->AddSources({{source, parameters}}).at(0);
        mRenderer->ConnectSources({id});
        return id;
    }

    // Returns a copy of the tile once the condition holds. `whileWaiting` runs about once a millisecond.
    SmTile Await(
        int id, const std::function<bool(const SmTile&)>& condition,
        const std::function<void()>& whileWaiting = [] {}) {
        // This is real time, which a CmManualClock does not move, so a stuck test ends even if its
        // own clock stands still.
        const auto end = std::chrono::steady_clock::now() + std::chrono::minutes(2);
        std::unique_lock lock(mMutex);
        // The index creates an empty tile for an id that has not reported yet. The condition and
        // whileWaiting run with the mutex held, so neither may call Await or wait for a handler,
        // which needs the same mutex to record.
        while (!condition(mTiles[id])) {
            if (std::chrono::steady_clock::now() > end) throw std::runtime_error("Timeout in " + mTiles[id].states);
            whileWaiting();
            // Goes round after a millisecond even without a callback, because a condition may
            // depend on something other than the tile, and whileWaiting may be what brings the
            // awaited change about.
            mChanged.wait_for(lock, std::chrono::milliseconds(1));
        }
        return mTiles[id];
    }
    SmTile AwaitPicture(int id, std::int64_t time) {
        return Await(id, [&](const SmTile& tile) { return tile.Shows(time); });
    }
    // Tests for a prefix: "12" is also met by "1245", and an empty string returns the present tile
    // at once.
    SmTile AwaitStates(int id, const std::string& states) {
        return Await(id, [&](const SmTile& tile) { return tile.states.starts_with(states); });
    }

    SmTestPicture GetCurrentImage(int id) {
        std::uint32_t width = 0, height = 0, pitch = 0;
        std::uint8_t* pixels = nullptr;
        mRenderer->GetCurrentImage(id, width, height, pitch, pixels);
        // The temporary pointer frees the array at the end of this statement, after the picture
        // has been constructed from it.
        return {std::unique_ptr<std::uint8_t[]>(pixels).get(), pitch, width, height};
    }

private:
    struct SmHandler : Renderer::ImRenderingHandler,
                       Renderer::ImDiagnosticsHandler,
                       Renderer::ImOutOfBandHandler,
                       Renderer::ImSourceStateHandler {
        explicit SmHandler(CmTestHost& owner) : host(owner) {}

        void OnRendering(const Renderer::RenderingInformationMap& sources) override {
            Record([&] {
                for (const auto& [id, each] : sources)
                    Add(host.mTiles[id], dynamic_cast<const Renderer::ImD3D9SurfaceRenderingInformation&>(*each));
            });
        }
        void OnDiagnostics(int id, const std::map<std::string, std::string>& values) override {
            Record([&] { host.mTiles[id].diagnostics = values; });
        }
        void OnOutOfBandData(int id, NmToolkit::ImOutOfBandData* data) override {
            // Takes the data over before anything can throw, so it is freed while Record's
            // exception passes.
            const std::unique_ptr<NmToolkit::ImData> owned(data);
            Record([&] { host.mTiles[id].outOfBand += owned ? '+' : '-'; });
        }
        void OnSourceStateChanged(int id, int state, std::uint32_t flags) override {
            Record([&] {
                SmTile& tile = host.mTiles[id];
                // A report that repeats the state and changes just the flags adds no digit.
                if (!tile.states.ends_with(std::to_string(state))) tile.states += std::to_string(state);
                tile.flags = flags;
            });
        }

        static void Add(SmTile& tile, const Renderer::ImD3D9SurfaceRenderingInformation& information) {
            const NmToolkit::ImPresentSurface* surface = information.GetD3D9Surface();
            std::int64_t left, top, right, bottom;
            information.GetVisibleRectangle(left, top, right, bottom);
            // A visible rectangle one pixel wide counts as a blank too. Its status is kept, but it
            // adds no picture.
            tile.isBlank = surface == nullptr || right - left == 1;
            tile.status = information.GetImageStatus();
            if (tile.isBlank) return;
            SmShownPicture& picture = tile.pictures.emplace_back();
            // Starts at the first visible pixel, with 4 bytes a pixel: for a stride of 400, left 2
            // and top 3 give offset 1208. The stride remains that of the whole surface, since it
            // still separates the rows.
            static_cast<SmTestPicture&>(picture) = {surface->GetData() + top * surface->GetRowStride() + left * 4,
                                                    surface->GetRowStride(), right - left, bottom - top};
            information.GetImageSize(picture.imageWidth, picture.imageHeight);
            picture.time = information.GetImageTime();
            picture.status = information.GetImageStatus();
            picture.tag = information.GetImageSynchronizationTag();
            picture.isLive = information.IsLive();
            picture.codec = information.GetCodecName();
        }
        // Changes the tiles under the lock, wakes Await and then throws. An int is not a
        // std::exception, so a renderer that caught just those would not survive it. Unwinding
        // releases the lock.
        void Record(const std::function<void()>& change) {
            const std::lock_guard lock(host.mMutex);
            change();
            host.mChanged.notify_all();
            throw 1;
        }

        CmTestHost& host;
    };

    std::mutex mMutex;
    std::condition_variable mChanged;
    std::map<int, SmTile> mTiles;
    // Declared last and so destroyed first: handlers may run until the renderer is gone, and they
    // use the members above.
    std::unique_ptr<Renderer, decltype(&DeleteInstance)> mRenderer;
};

}  // namespace NmTesting
