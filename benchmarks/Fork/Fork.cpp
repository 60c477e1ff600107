// Measures a fork with eight branches, and a recorder that writes into a pipe, against GStreamer pipelines of the same
// shape. The packets are made beforehand, and each consumer has its own thread and must receive all of them.
#include <gst/app/gstappsink.h>
#include <gst/app/gstappsrc.h>
#include <gst/gst.h>

#include <ctime>
#include <thread>

#include "Primitives/Thread/Condition.h"
#include "Testing/IdleSource.h"
#include "Toolkits/Fork/ForksForTests.h"
#include "Toolkits/Fork/ItemsForTests.h"
#include "Toolkits/Framework/Errors/ToolkitErrors.h"
#include "Toolkits/ToolkitCreators.h"
#include "benchmarks/Compare.h"

using namespace NmTesting;
using namespace NmToolkit;

namespace {

constexpr int Packets = 50'000, Branches = 8, PacketSize = 256;

std::vector<CmItem> packets;
NmThread::CmCondition go(/*initiallySet=*/false, /*autoReset=*/false);

// Delivers the packets once `go` is set.
class CmMemorySource : public NmTesting::CmIdleLiveSource {
public:
    void Break() override { mBreak.Set(); }
    std::uint32_t GetLiveData(ImData*& data, std::int64_t) override {
        if (mNext == 0) go.Wait();
        if (mNext == packets.size()) {
            mBreak.Wait();
            throw CmBreakError<ImBreakError::Requested>();
        }
        data = packets[mNext++]->Clone();
        return StatusSuccess;
    }

private:
    std::size_t mNext = 0;
    NmThread::CmCondition mBreak{/*initiallySet=*/false, /*autoReset=*/true};
};

// One more key frame follows, which completes the recorder's last group.
void MakePackets(int groupLength) {
    packets.clear();
    for (int i = 0; i <= Packets; ++i)
        packets.push_back(MakePicture(1 + i * 40, 1 + (i - i % groupLength) * 40, SmMotion::No, 0, PacketSize));
}

const std::string memory = Describe("source", "memory", "");
const std::string longQueue = "<max_queue_length>" + std::to_string(Packets + 1) + "</max_queue_length>";

void Fork() {
    go.Reset();
    const CmNamedFork fork("fork", DescribeFork(longQueue + memory));
    std::vector<std::jthread> consumers;
    for (int i = 0; i < Branches; ++i)
        consumers.emplace_back([branch = fork.StartBranch()] {
            for (int n = 0; n < Packets; ++n) NmMeasure::Keep(Read(*branch)->GetDataPointer()[0]);
        });
    go.Set();
}

void Record() {
    go.Set();
    const CmNamedFork pipe("pipe", DescribeFork("<pipe/>" + longQueue));
    const auto branch = pipe.StartBranch();
    const auto recorder = Create<ImToolkit>(
        Describe("generic", "chrec", "<source>" + memory + "</source><sink>" + pipe.DescribeSink() + "</sink>"));
    for (int n = 0; n < Packets;) {
        const auto vector = Read(*branch);
        for (const ImMediaData* element : static_cast<ImMediaDataVector&>(*vector).GetMediaDataVector()) {
            NmMeasure::Keep(element->GetDataPointer()[0]);
            ++n;
        }
    }
}

// The pipeline's sinks are named out0, out1 and so on.
void RunPeer(const std::string& rest, int sinks) {
    GstElement* const pipeline = gst_parse_launch(("appsrc name=in max-bytes=0 ! " + rest).c_str(), nullptr);
    GstElement* const in = gst_bin_get_by_name(GST_BIN(pipeline), "in");
    gst_element_set_state(pipeline, GST_STATE_PLAYING);
    std::vector<std::jthread> consumers;
    for (int i = 0; i < sinks; ++i)
        consumers.emplace_back([out = gst_bin_get_by_name(GST_BIN(pipeline), ("out" + std::to_string(i)).c_str())] {
            for (int n = 0; n < Packets; ++n) {
                GstSample* const sample = gst_app_sink_pull_sample(GST_APP_SINK(out));
                GstBuffer* const buffer = gst_sample_get_buffer(sample);
                GstMapInfo map;
                gst_buffer_map(buffer, &map, GST_MAP_READ);
                NmMeasure::Keep(map.data[0]);
                gst_buffer_unmap(buffer, &map);
                gst_sample_unref(sample);
            }
            gst_object_unref(out);
        });
    for (int n = 0; n < Packets; ++n) {
        auto* const bytes = const_cast<std::uint8_t*>(packets[n]->GetDataPointer());
        gst_app_src_push_buffer(
            GST_APP_SRC(in),
            gst_buffer_new_wrapped_full(GST_MEMORY_FLAG_READONLY, bytes, PacketSize, 0, PacketSize, nullptr, nullptr));
    }
    consumers.clear();
    gst_element_set_state(pipeline, GST_STATE_NULL);
    gst_object_unref(in);
    gst_object_unref(pipeline);
}

void Compare(const char* name, void (*ours)(), const std::string& pipeline, int sinks) {
    double oursTime = 0, peerTime = 0, oursRuns = 0, peerRuns = 0;
    const auto timed = [](auto work, double& time, double& runs) {
        return [work, &time, &runs] {
            const std::clock_t start = std::clock();
            work();
            time += static_cast<double>(std::clock() - start);
            ++runs;
        };
    };
    NmMeasure::Compare(name, Packets, timed(ours, oursTime, oursRuns), "GStreamer",
                       timed([&] { RunPeer(pipeline, sinks); }, peerTime, peerRuns), 7);
    std::printf("  processor time: ratio %5.2f\n", oursTime / oursRuns / (peerTime / peerRuns));
}

}  // namespace

ImToolkit* CreateInstance(const char* description) {
    const std::string text = description, provider = text.substr(text.find("<provider>") + 10);
    if (provider.starts_with("memory")) return new CmMemorySource;
    if (provider.starts_with("chrec")) return CreateChRecCompositeToolkit(text);
    return provider.starts_with("qtd") ? CreateQTDToolkit(text) : CreateZFORKToolkit(text);
}
void DeleteInstance(ImToolkit* toolkit) { delete toolkit; }

int main() {
    gst_init(nullptr, nullptr);
    std::string tee = "tee name=fork";
    for (int i = 0; i < Branches; ++i) tee += " fork. ! queue ! appsink sync=false name=out" + std::to_string(i);
    const std::string line = "queue ! queue ! appsink sync=false name=out0";

    MakePackets(25);
    Compare("one source to 8 branches", Fork, tee, Branches);
    Compare("recorder into a pipe, groups of 25", Record, line, 1);
    MakePackets(1);
    Compare("recorder into a pipe, key frames only", Record, line, 1);
}
