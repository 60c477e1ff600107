// Shows a camera live, then its recording, and then the camera again, in one tile: tile SOURCE.xml BANK TABLE
//
// The tile only counts its pictures. The camera wall shows how to draw them.
#include <atomic>
#include <chrono>
#include <filesystem>
#include <fstream>
#include <iostream>
#include <iterator>
#include <thread>

#include "Host.h"

using namespace NmExamples;
using namespace NmToolkit;

namespace {

// The renderer has two sources for the tile, and only the connected one costs anything.
class CmTile {
public:
    // Gives both sources to one renderer but connects neither; Switch does that later. The ids are
    // expected in the order of the list, so the first is the live source and the last the recorded
    // one.
    CmTile(const std::string& live, const std::string& recorded) {
        mWall->Start();
        mWall->SetRenderingHandler(new CmHandler(*this));
        const auto parameters = std::make_shared<ImRendererToolkit::SmImageRenderingParameters>();
        parameters->windowWidth = 320;
        parameters->windowHeight = 180;
        const std::vector<int> ids = mWall->AddSources({{live, parameters}, {recorded, parameters}});
        mLive = ids.front();
        mRecorded = ids.back();
    }

    void ShowLive() {
        Switch(mLive, mRecorded);
        mWall->DoLive(mLive, ImRendererToolkit::UnlimitedFrameRate);
    }
    // The time is an absolute time stamp in milliseconds, not an offset into the recording. main
    // passes the begin of the first record.
    void ShowRecorded(std::int64_t time) {
        Switch(mRecorded, mLive);
        mWall->DoPlayback(mRecorded, time, /*speed=*/1);
    }

    // Counts the pictures since the last Switch, so call it after ShowLive or ShowRecorded.
    // Timeout limits the whole wait, not the gap between two pictures: with 5000 it would give up
    // after 500 rounds of 10 ms.
    void AwaitPictures(int count) const {
        for (int i = 0; mPictures < count; ++i) {
            if (i == Timeout / Pause) throw std::runtime_error("The source shows nothing. " + Advice);
            std::this_thread::sleep_for(std::chrono::milliseconds(Pause));
        }
    }

private:
    static constexpr int Pause = 10;

    class CmHandler : public ImRendererToolkit::ImRenderingHandler {
    public:
        explicit CmHandler(CmTile& tile) : mTile(tile) {}
        // A picture of the other source may still be on its way after the switch.
        void OnRendering(const ImRendererToolkit::RenderingInformationMap& sources) override {
            const auto shown = sources.find(mTile.mShown);
            if (shown == sources.end()) return;
            const auto* picture =
                dynamic_cast<const ImRendererToolkit::ImD3D9SurfaceRenderingInformation*>(shown->second.get());
            // A connected source can be reported before it has a picture. Counting that would let
            // AwaitPictures return too early.
            if (picture->GetImageStatus() != ImRendererToolkit::ImageStatus::NoPictureYet) ++mTile.mPictures;
        }

    private:
        CmTile& mTile;
    };

    // The order matters. mShown changes before the counter is reset, because otherwise a late
    // picture of the old source could still be counted for the new one. The new source connects
    // last, so none of its pictures is lost to the reset. In the first call, the source to
    // disconnect has never been connected.
    void Switch(int to, int from) {
        mWall->DisconnectSources({from});
        mShown = to;
        mPictures = 0;
        mWall->ConnectSources({to});
    }

    // The handler reads mShown and raises mPictures while the thread of the caller sets and polls
    // them, hence the atomics.
    std::atomic<int> mShown = 0, mPictures = 0;
    int mLive = 0, mRecorded = 0;
    // Declared last and so destroyed first: the handler refers to this tile, and the members it
    // uses outlive the renderer.
    const CmToolkit<ImRendererToolkit> mWall{"<toolkit type='renderer'><provider>vr</provider></toolkit>"};
};

}  // namespace

int main(int argc, char** argv) try {
    if (argc != 4) throw std::invalid_argument("Usage: tile SOURCE.xml BANK TABLE");
    std::ifstream file(argv[1]);
    if (!file) throw std::runtime_error("Cannot read " + std::string(argv[1]));
    const std::string camera(std::istreambuf_iterator<char>(file), {}), bank = std::filesystem::absolute(argv[2]);
    const std::string recording =
        Describe("source", "qvks",
                 "<table><name>" + Escape(argv[3]) + "</name><bank><path>" + Escape(bank) + "</path></bank></table>");
    const CmToolkit<ImPlaybackSourceToolkit> source(recording);
    source->ConnectSimple(Timeout);
    if (source->MoveFirst() != StatusSuccess) throw std::runtime_error("There is no recording. " + Advice);
    const std::int64_t begin = GetData(source)->GetBeginTimeStamp();

    CmTile tile(camera, recording);
    for (const bool isLive : {true, false, true}) {
        isLive ? tile.ShowLive() : tile.ShowRecorded(begin);
        tile.AwaitPictures(10);
        std::cout << (isLive ? "Live" : "Recorded") << ": 10 pictures.\n";
    }
    return 0;
} catch (const ImToolkitError& error) {
    std::cerr << error.GetDescription() << '\n';
    return 1;
} catch (const std::exception& error) {
    std::cerr << error.what() << '\n';
    return 1;
}
