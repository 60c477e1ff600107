/*
 * Runs each chosen scenario three times through the renderer and three times through a bare
 * decoding loop, both fed by Send on the same timetable, and prints their figures beside the
 * goals. A stopwatch notes when a packet leaves and when its picture appears, so OnSent has to
 * come before the packet is handed over. Each measurement runs in a forked child, which returns
 * its figures through shared memory, and the parent takes the medians. Inside a child, the threads
 * of the measured side must have ended before the figures are read, because that reading takes no
 * lock.
 */
#include "benchmarks/Renderer/Latency.h"

#include <Ostrakit/Ostrakit.h>
#include <sched.h>
#include <sys/mman.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <chrono>
#include <condition_variable>
#include <cstdio>
#include <deque>
#include <functional>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <thread>
#include <vector>

#include "Testing/RecordedSource.h"
#include "Testing/Require.h"
#include "Toolkits/Renderer/Queues/QueuesForTests.h"
#include "Toolkits/Renderer/Toolkit/VideoRendererToolkit.h"
#include "benchmarks/Compare.h"
#include "benchmarks/Libavcodec.h"

using namespace NmTesting;
using namespace NmToolkit;

namespace {

using Clock = std::chrono::steady_clock;

struct SmScenario {
    const char* name;
    // Only a reference, so the clip must outlive the scenario.
    const CmClip& clip;
    int cameras;
    // How many milliseconds a picture is later than in an even stream.
    std::function<double(std::size_t picture)> delay = [](std::size_t) { return 0.0; };
    bool hasOneCore = false;
};

// All in milliseconds, except the count.
struct SmFigures {
    // All are doubles, even the count, so that ComputeMedians can go through them with one type of
    // member pointer.
    double pictures, median, percentile99, worst, standstill;
};

double ToMilliseconds(Clock::duration duration) { return std::chrono::duration<double, std::milli>(duration).count(); }

// Notes when each picture was sent and shown. Thread-safe. The cameras share no lock, so that none waits for another.
class CmStopwatch {
public:
    // The cameras are built in place and their number stays fixed, because a mutex cannot be
    // moved. The send times get their full size here, so later calls only assign.
    CmStopwatch(int cameras, const CmClip& clip) : mCameras(cameras), mBeginTime(clip.front().time) {
        for (SmCamera& camera : mCameras) camera.sent.resize(clip.size());
    }

    void OnSent(int camera, std::int64_t time) {
        SmCamera& each = mCameras[camera];
        const std::lock_guard lock(each.mutex);
        each.sent[GetIndex(time)] = Clock::now();
        // The first standstill thus counts from the first packet, not from the first picture
        // shown.
        if (GetIndex(time) == 0) each.lastShown = each.sent[0];
    }
    void OnShown(int camera, std::int64_t time) {
        // Taken before the lock, so that waiting for it does not count as latency.
        const auto now = Clock::now();
        SmCamera& each = mCameras[camera];
        const std::lock_guard lock(each.mutex);
        each.latencies.push_back(ToMilliseconds(now - each.sent[GetIndex(time)]));
        each.standstill = std::max(each.standstill, ToMilliseconds(now - each.lastShown));
        each.lastShown = now;
    }
    // Call this after the last picture.
    SmFigures GetFigures() const {
        std::vector<double> latencies;
        double standstill = 0;
        for (const SmCamera& each : mCameras) {
            latencies.insert(latencies.end(), each.latencies.begin(), each.latencies.end());
            // Adds the gap from the last picture shown to the last one sent, which OnShown cannot
            // see if a camera stops. If the last picture did appear, the gap is negative and has
            // no effect.
            standstill = std::max({standstill, each.standstill, ToMilliseconds(each.sent.back() - each.lastShown)});
        }
        std::sort(latencies.begin(), latencies.end());
        const std::size_t count = latencies.size();
        Require(count != 0);
        // With 200 latencies these are the sorted values at 100 and 198. count * 99 / 100 stays
        // below count, so the index is valid even for one value.
        return {static_cast<double>(count), latencies[count / 2], latencies[count * 99 / 100], latencies.back(),
                standstill};
    }

private:
    struct SmCamera {
        std::mutex mutex;
        std::vector<Clock::time_point> sent;
        std::vector<double> latencies;
        Clock::time_point lastShown;
        double standstill = 0;
    };

    std::size_t GetIndex(std::int64_t time) const { return (time - mBeginTime) / FrameInterval; }

    std::vector<SmCamera> mCameras;
    const std::int64_t mBeginTime;
};

// Confines this thread, and the threads that it starts, to the first core.
class CmOneCore {
public:
    explicit CmOneCore(bool isConfined) {
        // Read even if nothing is confined, because the destructor restores it in both cases. Only
        // this thread gets its cores back: threads started meanwhile inherited the one core and
        // keep it.
        Require(sched_getaffinity(0, sizeof(mAll), &mAll) == 0);
        if (!isConfined) return;
        cpu_set_t first;
        CPU_ZERO(&first);
        for (int core = 0; CPU_COUNT(&first) == 0; ++core)
            if (CPU_ISSET(core, &mAll)) CPU_SET(core, &first);
        Require(sched_setaffinity(0, sizeof(first), &first) == 0);
    }
    ~CmOneCore() { Require(sched_setaffinity(0, sizeof(mAll), &mAll) == 0); }

private:
    cpu_set_t mAll;
};

// Sends the clip from all cameras, which are spread evenly over the time of one picture.
void Send(const SmScenario& scenario, CmStopwatch& stopwatch,
          const std::function<void(int camera, const SmClipPacket&)>& send) {
    struct SmEvent {
        double due;  // In milliseconds.
        int camera;
        std::size_t picture;
    };
    std::vector<SmEvent> events;
    for (int camera = 0; camera < scenario.cameras; ++camera) {
        double due = 0;
        for (std::size_t i = 0; i < scenario.clip.size(); ++i) {
            const double phase = static_cast<double>(camera) / scenario.cameras;
            // A picture is not due before its predecessor, even if its own delay is shorter, since
            // a decoder needs the packets in order.
            due = std::max(due, (static_cast<double>(i) + phase) * FrameInterval + scenario.delay(i));
            events.push_back({due, camera, i});
        }
    }
    // Stable, because the pictures of a burst are due at the same moment and must keep their
    // order.
    std::stable_sort(events.begin(), events.end(), [](const auto& a, const auto& b) { return a.due < b.due; });
    const Clock::time_point start = Clock::now();
    for (const SmEvent& event : events) {
        // Waiting for absolute times keeps a late send from shifting all that follow. Overdue
        // packets go out at once.
        std::this_thread::sleep_until(start + std::chrono::microseconds(static_cast<std::int64_t>(event.due * 1000)));
        stopwatch.OnSent(event.camera, scenario.clip[event.picture].time);
        send(event.camera, scenario.clip[event.picture]);
    }
    std::this_thread::sleep_for(std::chrono::milliseconds(500));  // The last pictures are still on their way.
}

struct SmWallHandler : ImRendererToolkit::ImRenderingHandler {
    explicit SmWallHandler(CmStopwatch& target) : stopwatch(target) {}
    void OnRendering(const ImRendererToolkit::RenderingInformationMap& sources) override {
        for (const auto& [id, each] : sources) {
            const auto& picture = dynamic_cast<const ImRendererToolkit::ImD3D9SurfaceRenderingInformation&>(*each);
            // The subtraction relies on a new renderer numbering its sources from 1 in the order
            // in which they were added.
            if (picture.GetImageStatus() == ImRendererToolkit::ImageStatus::LiveOrBlank)
                stopwatch.OnShown(id - 1, picture.GetImageTime());
        }
    }
    CmStopwatch& stopwatch;
};

SmFigures MeasureWall(const SmScenario& scenario) {
    CmStopwatch stopwatch(scenario.cameras, scenario.clip);
    std::vector<CmSourceScript> cameras(scenario.cameras);
    std::unique_ptr<CmVideoRendererToolkit> renderer;
    {
        // Ends with this block, so that the threads of the renderer stay on one core while the
        // sender gets all cores back.
        const CmOneCore core(scenario.hasOneCore);
        renderer = std::make_unique<CmVideoRendererToolkit>("<toolkit/>");
        renderer->Start();
        renderer->SetRenderingHandler(new SmWallHandler(stopwatch));
        for (const CmSourceScript& camera : cameras) {
            const auto parameters = std::make_shared<SmImageRenderingParameters>(MakeWindow(240, 136));
            const int id = renderer->AddSources({{camera.GetDescription(), parameters}}).front();
            renderer->ConnectSources({id});
            renderer->DoLive(id, ImRendererToolkit::UnlimitedFrameRate);
        }
        // Without this wait, the first packets could be timed while the sources are still
        // connecting.
        for (const CmSourceScript& camera : cameras) camera.AwaitCalls(SmCall::GetLiveData, 1);
    }
    Send(scenario, stopwatch, [&](int camera, const SmClipPacket& packet) { cameras[camera].PushLive(packet); });
    renderer.reset();
    return stopwatch.GetFigures();
}

// One camera of the peer, with a thread that decodes whatever has arrived.
class CmLoop {
public:
    CmLoop(int camera, CmStopwatch& stopwatch) : mThread([this, camera, &stopwatch] { Run(camera, stopwatch); }) {}
    ~CmLoop() {
        Push(nullptr);
        mThread.join();
    }
    void Push(const SmClipPacket* packet) {
        const std::lock_guard lock(mMutex);
        // Drops what still waits, so that the destructor waits for at most the picture being
        // decoded.
        if (packet == nullptr) mPackets.clear();
        mPackets.push_back(packet);
        mChanged.notify_one();
    }

private:
    void Run(int camera, CmStopwatch& stopwatch) {
        std::optional<NmMeasure::CmLibavcodec> decoder;  // Like the renderer's, it is made for the first packet.
        for (;;) {
            std::unique_lock lock(mMutex);
            mChanged.wait(lock, [&] { return !mPackets.empty(); });
            const SmClipPacket* const packet = mPackets.front();
            mPackets.pop_front();
            // Decoding runs without the lock, so Push does not wait for it and the sender keeps
            // its timetable.
            lock.unlock();
            if (packet == nullptr) return;
            if (!decoder) decoder.emplace();
            decoder->Decode(*packet);
            // The loop shows nothing, so a decoded picture counts as shown.
            stopwatch.OnShown(camera, packet->time);
        }
    }

    std::mutex mMutex;
    std::condition_variable mChanged;
    std::deque<const SmClipPacket*> mPackets;  // Null ends the thread.
    // Declared last, because the thread starts at once and uses the members above.
    std::thread mThread;
};

SmFigures MeasureLoop(const SmScenario& scenario) {
    CmStopwatch stopwatch(scenario.cameras, scenario.clip);
    std::vector<std::unique_ptr<CmLoop>> loops;
    {
        const CmOneCore core(scenario.hasOneCore);
        for (int camera = 0; camera < scenario.cameras; ++camera)
            loops.push_back(std::make_unique<CmLoop>(camera, stopwatch));
    }
    Send(scenario, stopwatch, [&](int camera, const SmClipPacket& packet) { loops[camera]->Push(&packet); });
    loops.clear();
    return stopwatch.GetFigures();
}

// Measures in a process of its own. The first pictures of a wall take much fresh memory, which costs less if the
// process has used and freed it before.
SmFigures MeasureAlone(SmFigures (*measure)(const SmScenario&), const SmScenario& scenario) {
    void* const shared = mmap(nullptr, sizeof(SmFigures), PROT_READ | PROT_WRITE, MAP_SHARED | MAP_ANONYMOUS, -1, 0);
    Require(shared != MAP_FAILED);
    const pid_t child = fork();
    Require(child >= 0);
    if (child == 0) {
        new (shared) SmFigures(measure(scenario));
        // _exit skips the destructors of static objects and does not write out buffered output
        // that the child inherited from the parent.
        _exit(0);
    }
    int status = 0;
    // A crash or another exit code counts as failure; otherwise zeros from the fresh mapping would
    // pass for figures.
    Require(waitpid(child, &status, 0) == child && status == 0);
    const SmFigures figures = *static_cast<const SmFigures*>(shared);
    munmap(shared, sizeof(SmFigures));
    return figures;
}

// Each figure is taken on its own, so the result may mix rounds: latencies of 4, 9 and 5 ms give
// 5, whichever round had the middle standstill.
SmFigures ComputeMedians(const std::vector<SmFigures>& rounds) {
    SmFigures medians{};
    for (double SmFigures::*const figure : {&SmFigures::pictures, &SmFigures::median, &SmFigures::percentile99,
                                            &SmFigures::worst, &SmFigures::standstill}) {
        std::vector<double> values;
        for (const SmFigures& round : rounds) values.push_back(round.*figure);
        medians.*figure = NmMeasure::Median(values);
    }
    return medians;
}

void Print(const char* name, const SmFigures& figures) {
    std::printf("   %-10s %6.0f pictures, latency %7.1f %7.1f %7.1f ms, longest standstill %6.0f ms\n", name,
                figures.pictures, figures.median, figures.percentile99, figures.worst, figures.standstill);
}

void Compare(const SmScenario& scenario) {
    constexpr int rounds = 3;
    constexpr double mostLatency = 10, mostStandstill = 300;
    std::vector<SmFigures> own, other;
    for (int i = 0; i < rounds; ++i) {
        own.push_back(MeasureAlone(MeasureWall, scenario));
        other.push_back(MeasureAlone(MeasureLoop, scenario));
    }
    const SmFigures renderer = ComputeMedians(own), loop = ComputeMedians(other);
    const double latency = renderer.median - loop.median, standstill = renderer.standstill - loop.standstill;
    std::printf("%s\n", scenario.name);
    Print("renderer", renderer);
    Print("libavcodec", loop);
    std::printf("   difference: latency %+.1f ms (goal %.0f, %s), standstill %+.0f ms (goal %.0f, %s)\n", latency,
                mostLatency, latency <= mostLatency ? "met" : "MISSED", standstill, mostStandstill,
                standstill <= mostStandstill ? "met" : "MISSED");
    std::fflush(stdout);
}

}  // namespace

void MeasureLatency(const std::string& filter) {
    const auto makeClip = [](int width, int height, int pictures) {
        return MakeVideoClip({.width = width,
                              .height = height,
                              .pictures = pictures,
                              .groupLength = 25,
                              .filters = "noise=alls=6:allf=t"});
    };
    const CmClip large = makeClip(1920, 1080, 200), small = makeClip(640, 360, 200);
    // Picture 0 is 2000 ms late, picture 100 is 1000 ms late and the last, 199, is 10 ms late.
    const auto catchUp = [](std::size_t picture) {
        return std::max(2000.0 - 10.0 * static_cast<double>(picture), 0.0);
    };
    // Gives 0, 14, 28, 11 and so on, between 0 and 30 ms. It looks irregular but is the same for
    // both sides.
    const auto jitter = [](std::size_t picture) { return static_cast<double>(picture * 7919 % 31); };
    // The delay shrinks by one interval per picture, from seven to none, so eight pictures fall
    // due together with the last of them.
    const auto bursts = [](std::size_t picture) { return static_cast<double>((7 - picture % 8) * FrameInterval); };
    const SmScenario scenarios[] = {
        {"1 camera of 1080p", large, 1},
        {"16 cameras of 640x360", small, 16},
        {"64 cameras of 640x360", small, 64},
        {"a start 2 s late, which is made up for in 8 s", small, 1, catchUp},
        {"jitter of 30 ms", small, 16, jitter},
        {"bursts of 300 ms, of which the renderer shows the newest picture", small, 16, bursts},
        {"64 cameras of 640x360 on one core", small, 64, [](std::size_t) { return 0.0; }, /*hasOneCore=*/true},
    };
    std::printf("Latency: median, 99th percentile and worst. The goals need a machine that does nothing else.\n");
    std::fflush(stdout);
    for (const SmScenario& scenario : scenarios) {
        // An empty filter is found in each name, so all scenarios run.
        if (std::string(scenario.name).find(filter) != std::string::npos) Compare(scenario);
    }
}
