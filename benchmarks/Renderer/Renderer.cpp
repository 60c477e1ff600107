// Compares showing a wall of cameras with decoding alone, and with libavfilter's scale and xstack. A wall runs at the
// cameras' pace, so this compares processor time. The peers are paced too, because a core that has slept is slower.
#include <Ostrakit/Ostrakit.h>

#include <condition_variable>
#include <ctime>
#include <functional>
#include <mutex>
#include <thread>

extern "C" {
#include <libavfilter/avfilter.h>
#include <libavfilter/buffersink.h>
#include <libavfilter/buffersrc.h>
}

#include "Testing/RecordedSource.h"
#include "Testing/Require.h"
#include "Toolkits/Framework/Errors/ToolkitErrors.h"
#include "Toolkits/Framework/Playback/PlaybackCache.h"
#include "Toolkits/Renderer/Queues/ImageQueuePause.h"
#include "Toolkits/Renderer/Queues/ImageQueuePlayback.h"
#include "Toolkits/Renderer/Queues/QueuesForTests.h"
#include "Toolkits/Renderer/Toolkit/VideoRendererToolkit.h"
#include "benchmarks/Compare.h"
#include "benchmarks/Libavcodec.h"
#include "benchmarks/Renderer/Latency.h"

using namespace NmTesting;
using namespace NmToolkit;
using NmMeasure::CmLibavcodec;

// Outside the unnamed namespace, unlike the helpers below, so that code in other translation units
// can link to them.
ImToolkit* CreateInstance(const char* description) { return CreateScriptedSource(description); }
void DeleteInstance(ImToolkit* toolkit) { delete toolkit; }

namespace {

// The noise changes from picture to picture, so each one gives the codec something to do. Key
// frames come every groupLength pictures.
CmClip MakeClip(int width, int height, int pictures, int groupLength) {
    return MakeVideoClip({.width = width,
                          .height = height,
                          .pictures = pictures,
                          .groupLength = groupLength,
                          .filters = "noise=alls=6:allf=t"});
}

struct SmWall {
    // Only a reference. In main it binds to a temporary clip, which lives until the call of
    // MeasureWall ends.
    const CmClip& clip;
    int width, height, columns;
    SmPixelSize window;
    int GetCount() const { return columns * columns; }
};

// Returns the processor time for one picture in nanoseconds. The first round only warms up.
double MeasureRounds(const SmWall& wall, const std::function<void(const SmClipPacket&)>& round) {
    round(wall.clip.front());
    // std::clock counts the processor time of all threads of the process, so the renderer's own
    // threads are included and sleeping costs nothing.
    const std::clock_t start = std::clock();
    auto due = std::chrono::steady_clock::now();
    for (std::size_t i = 1; i < wall.clip.size(); ++i) {
        std::this_thread::sleep_until(due += std::chrono::milliseconds(FrameInterval + 1));
        round(wall.clip[i]);
    }
    // The first picture is left out: 26 pictures on 16 tiles give 25 * 16 = 400 pictures to divide
    // by.
    return 1e9 * static_cast<double>(std::clock() - start) / CLOCKS_PER_SEC /
           static_cast<double>((wall.clip.size() - 1) * wall.GetCount());
}

class CmTimeKeeper : public ImRendererToolkit::ImRenderingHandler {
public:
    void OnRendering(const ImRendererToolkit::RenderingInformationMap& sources) override {
        const std::lock_guard lock(mMutex);
        // A set for each time counts a source once, even if its picture is rendered again. Entries
        // stay, so a rendering before Await begins is not lost.
        for (const auto& [id, each] : sources)
            mShown[dynamic_cast<const ImRendererToolkit::ImImageRenderingInformation&>(*each).GetImageTime()].insert(
                id);
        mChanged.notify_one();
    }
    void Await(std::int64_t time, int sources) {
        std::unique_lock lock(mMutex);
        Require(mChanged.wait_for(lock, std::chrono::minutes(1), [&] { return std::ssize(mShown[time]) == sources; }));
    }

private:
    std::mutex mMutex;
    std::condition_variable mChanged;
    std::map<std::int64_t, std::set<int>> mShown;
};

// Each round waits for all tiles, so no picture is dropped.
double MeasureRenderer(const SmWall& wall, bool isBlurred) {
    NmMediaProcessing::CmPrivacyMaskGridDefinition quarter(8, 8);
    quarter.AddBlurryMethod(1, false, 50);
    // Fills the 4 by 4 cells in one corner of the 8 by 8 grid, 16 of 64 and so a quarter: cell 7,
    // for example, is at 1, 3.
    for (int cell = 0; cell < 16; ++cell) quarter.SetCell(cell / 4, cell % 4, 1);

    std::vector<CmSourceScript> cameras(wall.GetCount());
    CmVideoRendererToolkit renderer("<toolkit/>");
    renderer.Start();
    auto* const handler = new CmTimeKeeper;
    renderer.SetRenderingHandler(handler);
    const auto parameters =
        std::make_shared<SmImageRenderingParameters>(MakeWindow(wall.window.width, wall.window.height));
    // scale stretches the pictures of the peer to the whole tile, so the renderer must fill its
    // window too: 640x360 at a width of 240 would otherwise give 135 rows, not 136.
    parameters->keepAspectRatio = false;
    for (CmSourceScript& camera : cameras) {
        if (isBlurred) camera.SetMask(0, 1, quarter);
        const int id = renderer.AddSources({{camera.GetDescription(), parameters}}).front();
        renderer.ConnectSources({id});
        renderer.DoLive(id, ImRendererToolkit::UnlimitedFrameRate);
    }
    return MeasureRounds(wall, [&](const SmClipPacket& packet) {
        for (CmSourceScript& camera : cameras) camera.PushLive(packet);
        handler->Await(packet.time, wall.GetCount());
    });
}

double MeasureDecoding(const SmWall& wall) {
    std::vector<CmLibavcodec> decoders(wall.GetCount());
    return MeasureRounds(wall, [&](const SmClipPacket& packet) {
        for (CmLibavcodec& decoder : decoders) decoder.Decode(packet);
    });
}

double MeasureFilters(const SmWall& wall) {
    using std::to_string;
    std::string text, tiles;
    for (int i = 0; i < wall.GetCount(); ++i) {
        const std::string tile = "[t" + to_string(i) + "]";
        // For tile 0 of the first wall this gives
        // buffer@0=video_size=1920x1080:pix_fmt=yuv420p:time_base=1/1000,scale=480:270,format=bgra[t0];
        // and the name with the @ lets the rounds below find the source again.
        text += "buffer@" + to_string(i) + "=video_size=" + to_string(wall.width) + "x" + to_string(wall.height) +
                ":pix_fmt=yuv420p:time_base=1/1000,scale=" + to_string(wall.window.width) + ":" +
                to_string(wall.window.height) + ",format=bgra" + tile + ";";
        tiles += tile;
    }
    text += tiles + "xstack=grid=" + to_string(wall.columns) + "x" + to_string(wall.columns) + ",buffersink@wall";
    AVFilterGraph* graph = avfilter_graph_alloc();
    // Has to be set before any filters join the graph.
    graph->nb_threads = 1;
    Require(avfilter_graph_parse_ptr(graph, text.c_str(), nullptr, nullptr, nullptr) >= 0 &&
            avfilter_graph_config(graph, nullptr) >= 0);

    std::vector<CmLibavcodec> decoders(wall.GetCount());
    AVFrame* result = av_frame_alloc();
    const double time = MeasureRounds(wall, [&](const SmClipPacket& packet) {
        // av_buffersrc_add_frame takes over the references of the decoder's frame and leaves it
        // empty, so the frame must not be read after this.
        for (int i = 0; i < wall.GetCount(); ++i)
            Require(av_buffersrc_add_frame(avfilter_graph_get_filter(graph, ("buffer@" + to_string(i)).c_str()),
                                           decoders[i].Decode(packet)) >= 0);
        // xstack yields a picture once all inputs have one. The loop takes what is ready until the
        // sink returns a negative code, as it does when it needs more input, and so the filters do
        // their work within the round.
        while (av_buffersink_get_frame(avfilter_graph_get_filter(graph, "buffersink@wall"), result) >= 0)
            av_frame_unref(result);
    });
    av_frame_free(&result);
    avfilter_graph_free(&graph);
    return time;
}

void Print(const char* name, double own, const char* peerName, double other) {
    std::printf("%-44s %12.1f ns   %-32s %12.1f ns   ratio %5.2f\n", name, own, peerName, other, own / other);
    std::fflush(stdout);
}

void MeasureWall(const char* name, const SmWall& wall, const char* blurredName = nullptr) {
    std::vector<double> own, decoding, filters, blurred;
    // The sides take turns in each round, so that drift of the machine affects them alike, and the
    // median drops an outlier.
    for (int round = 0; round < 3; ++round) {
        own.push_back(MeasureRenderer(wall, /*isBlurred=*/false));
        decoding.push_back(MeasureDecoding(wall));
        filters.push_back(MeasureFilters(wall));
        if (blurredName != nullptr) blurred.push_back(MeasureRenderer(wall, /*isBlurred=*/true));
    }
    using NmMeasure::Median;
    Print(name, Median(own), "libavcodec", Median(decoding));
    Print(name, Median(own), "with scale and xstack", Median(filters));
    // Here the unmasked wall is the peer, so the ratio shows what blurring adds.
    if (blurredName != nullptr) Print(blurredName, Median(blurred), "without masks", Median(own));
}

void MeasureSteps(const char* name, int groupLength) {
    const CmClip clip = MakeClip(1920, 1080, 250, groupLength);
    CmSourceScript camera;
    camera.AddRecords(clip);
    // The cache gets only a raw pointer, so the source is declared first and goes last. The other
    // recorded measurements are built in the same order.
    const auto source = camera.CreateSource();
    CmPlaybackCache cache(source.get());
    cache.ConnectSimple(0);
    SmTestQueueObserver observer;
    CmImageQueuePause queue(std::make_shared<CmVideoDataProvider>(cache), {MakeWindow(480, 270)}, observer, 0,
                            CmImageQueuePause::SmFollows::Other);
    CmLibavcodec decoder;

    // The two alternate picture by picture, so that noise on the machine affects both.
    std::clock_t own = 0, other = 0;
    for (const SmClipPacket& packet : clip) {
        const std::clock_t start = std::clock();
        &packet == &clip.front() ? queue.MoveFirst() : queue.MoveNext();
        // value throws if the step produced no image, and the comparison ensures that it is the
        // picture that the peer decodes next.
        Require(TakeImage(queue).value().time == packet.time);
        const std::clock_t middle = std::clock();
        decoder.Decode(packet);
        own += middle - start;
        other += std::clock() - middle;
    }
    // Turns clock ticks into nanoseconds for one picture: with a million ticks a second and 250
    // pictures, a tick counts for 4 ns.
    const double scale = 1e9 / CLOCKS_PER_SEC / static_cast<double>(clip.size());
    Print(name, static_cast<double>(own) * scale, "libavcodec", static_cast<double>(other) * scale);
}

// The peer keeps the last pictures of a pass through the group in as much memory, and decodes it again for those
// before.
void MeasureStepsBack(const char* name, int groupLength) {
    constexpr int steps = 250;
    constexpr std::uint64_t memory = 150 << 20;
    const SmImageRenderingParameters window = MakeWindow(960, 540);
    // Counts pictures of the window's size in 4:2:0: 157286400 / 777600 gives 202.
    const int kept = static_cast<int>(memory / (std::uint64_t{960} * 540 * 3 / 2));
    // At least 250 pictures, so that with groups of 25 there are enough to step back through.
    const CmClip clip = MakeClip(1920, 1080, std::max(groupLength, steps), groupLength);
    CmSourceScript camera;
    camera.AddRecords(clip);
    const auto source = camera.CreateSource();
    CmPlaybackCache cache(source.get());
    cache.ConnectSimple(0);
    SmTestQueueObserver observer;
    CmImageQueuePause queue(std::make_shared<CmVideoDataProvider>(cache), {window}, observer, 0,
                            CmImageQueuePause::SmFollows::Other);
    const int last = static_cast<int>(clip.size()) - 1;
    const std::clock_t start = std::clock();
    queue.MoveLast();
    for (int i = last; i > last - steps; --i) {
        Require(TakeImage(queue).value().time == clip[i].time);
        if (i > last - steps + 1) queue.MovePrevious();
    }
    const std::clock_t middle = std::clock();
    CmLibavcodec decoder;
    // With groups of 25, each pass decodes one group and moves to the end of the one before. With
    // one group of 250, the first pass decodes pictures 0 to 249 and keeps 48 to 249, and the
    // second decodes 0 to 47. With 1500, the passes decode 0 to 1499 and 0 to 1297, and these two
    // suffice for the last 250.
    for (int i = last; i > last - steps;) {
        const int key = i - i % groupLength;
        for (int j = key; j <= i; ++j) decoder.Decode(clip[j]);
        i = std::max(key - 1, i - kept);
    }
    const double scale = 1e9 / CLOCKS_PER_SEC / steps;
    Print(name, static_cast<double>(middle - start) * scale, "libavcodec, the same memory",
          static_cast<double>(std::clock() - middle) * scale);
}

// The user drags the time line to the end of a group of a minute, and then back to its start.
void MeasureDragging() {
    constexpr int groupLength = 1500, wanted = 10;
    struct SmDraggingObserver : SmTestQueueObserver {
        // The loop below catches the ImBreakError that a MoveTo may throw while this is true.
        bool HasNewerRequest() const override { return isDragging; }
        bool isDragging = false;
    };
    const CmClip clip = MakeClip(1920, 1080, groupLength, groupLength);
    CmSourceScript camera;
    camera.AddRecords(clip);
    const auto source = camera.CreateSource();
    CmPlaybackCache cache(source.get());
    cache.ConnectSimple(0);
    SmDraggingObserver observer;
    CmImageQueuePause queue(std::make_shared<CmVideoDataProvider>(cache), {MakeWindow(960, 540)}, observer, 0,
                            CmImageQueuePause::SmFollows::Other);
    std::clock_t own = 0, other = 0;
    constexpr int rounds = 10;
    for (int round = 0; round < rounds; ++round) {
        const std::clock_t start = std::clock();
        observer.isDragging = true;
        for (int i = 1; i <= 5; ++i) {
            try {
                // Asks for pictures 1490, 1480, 1470, 1460 and 1450. A request that is broken off
                // is expected, and so its error is dropped.
                queue.MoveTo(clip[groupLength - 10 * i].time);
            } catch (const ImBreakError&) {
            }
        }
        // Cleared first, because the last request has to yield its picture.
        observer.isDragging = false;
        queue.MoveTo(clip[wanted + round].time);
        Require(TakeImage(queue).value().time == clip[wanted + round].time);
        const std::clock_t middle = std::clock();
        CmLibavcodec decoder;
        // The peer gets only the final request. It decodes from the key frame, 11 pictures in the
        // first round and 20 in the last.
        for (int i = 0; i <= wanted + round; ++i) decoder.Decode(clip[i]);
        own += middle - start;
        other += std::clock() - middle;
    }
    const double scale = 1e9 / CLOCKS_PER_SEC / rounds;
    Print("dragging through a group of 1500", static_cast<double>(own) * scale, "libavcodec, the last request",
          static_cast<double>(other) * scale);
}

// From a picture far from its key frame.
void MeasurePlayAfterPause() {
    const CmClip clip = MakeClip(1920, 1080, 250, 250);
    CmSourceScript camera;
    camera.AddRecords(clip);
    const auto source = camera.CreateSource();
    CmPlaybackCache cache(source.get());
    cache.ConnectSimple(0);
    SmTestQueueObserver observer;
    CmLibavcodec decoder;
    // Brings the decoder past the key frame and its start-up, so that it then decodes pictures 10
    // to 29 in sequence, one a round.
    for (int i = 0; i < 10; ++i) decoder.Decode(clip[i]);
    std::vector<double> own, other;
    CmImageQueuePause pause(std::make_shared<CmVideoDataProvider>(cache), {MakeWindow(480, 270)}, observer, 0,
                            CmImageQueuePause::SmFollows::Other);
    for (int i = 10; i < 30; ++i) {
        // Outside the measured time. The targets are pictures 200 to 219, far after the only key
        // frame at 0.
        pause.MoveTo(clip[i + 190].time);
        const std::clock_t start = std::clock();
        // Making the queue is part of the measured time, and it works with the provider that the
        // pause has used.
        CmImageQueuePlayback queue(pause.GetProvider(), {MakeWindow(480, 270)}, observer);
        queue.SetSpeed(1);
        queue.Synchronize(clip[i + 190].time, 0);
        while (!TakeImage(queue)) queue.DecodeStep();
        const std::clock_t middle = std::clock();
        decoder.Decode(clip[i]);
        own.push_back(1e9 / CLOCKS_PER_SEC * static_cast<double>(middle - start));
        other.push_back(1e9 / CLOCKS_PER_SEC * static_cast<double>(std::clock() - middle));
    }
    Print("play after a pause, groups of 250", NmMeasure::Median(own), "libavcodec, one picture",
          NmMeasure::Median(other));
}

// Compares the time between two pictures with that between two key frames.
void MeasureFastPlayback() {
    constexpr int speed = 16, groupLength = 250;
    const CmClip clip = MakeClip(1920, 1080, 3 * groupLength, groupLength);
    CmSourceScript camera;
    camera.AddRecords(clip);
    const auto source = camera.CreateSource();
    CmPlaybackCache cache(source.get());
    cache.ConnectSimple(0);
    SmTestQueueObserver observer;
    CmImageQueuePlayback queue(std::make_shared<CmVideoDataProvider>(cache), {MakeWindow(480, 270)}, observer);
    queue.SetSpeed(speed);
    queue.Synchronize(clip.front().time, 0);
    // Times are in milliseconds, so this is the length of the clip at 16 times, in nanoseconds.
    const double duration = 1e6 * static_cast<double>(clip.back().time - clip.front().time) / speed;
    const auto end = std::chrono::steady_clock::now() + std::chrono::nanoseconds(static_cast<std::int64_t>(duration));
    int shown = 0;
    while (std::chrono::steady_clock::now() < end) {
        if (queue.DecodeStep() > 0) std::this_thread::sleep_for(std::chrono::milliseconds(1));
        shown += TakeImage(queue).has_value();
    }
    // The 750 pictures hold three key frames. A ratio below 1 means that more pictures appeared
    // than showing key frames alone would give.
    Print("playback at 16 times, groups of 250", duration / shown, "time between key frames", duration / 3);
}

}  // namespace

int main(int argc, char** argv) {
    // For work on a part alone: measure_Renderer latency [PART OF A NAME], measure_Renderer wall or recorded
    const std::string part = argc > 1 ? argv[1] : "";
    if (part == "latency") return MeasureLatency(argc > 2 ? argv[2] : ""), 0;
    if (part != "recorded") {
        // Comes first because it forks, and the walls start threads. An unknown word, such as a
        // misspelt part, runs everything.
        if (part != "wall") MeasureLatency();
        // With groups of 25, the measured pictures 1 to 25 include one key frame, at 25, which is
        // the share that a long stream has. The 51 pictures of the second wall give two in 50.
        MeasureWall("16 streams of 1080p, windows 480x270", {MakeClip(1920, 1080, 26, 25), 1920, 1080, 4, {480, 270}},
                    "the same, a quarter blurred");
        MeasureWall("64 streams of 640x360, windows 240x136", {MakeClip(640, 360, 51, 25), 640, 360, 8, {240, 136}});
    }
    if (part == "wall") return 0;
    MeasureSteps("a step forward in pause, groups of 25", 25);
    MeasureSteps("a step forward in pause, groups of 250", 250);
    MeasureStepsBack("a step back in pause, groups of 25", 25);
    MeasureStepsBack("a step back in pause, groups of 250", 250);
    MeasureStepsBack("a step back in pause, groups of 1500", 1500);
    MeasureDragging();
    MeasurePlayAfterPause();
    MeasureFastPlayback();
}
