// Compares the path of a live packet to the host with GStreamer: a received buffer is wrapped, passed on, read and
// released, first on one thread and then across two. No payload is copied, so 64 KiB must take no longer than 4 KiB.
#include <gst/app/gstappsink.h>
#include <gst/app/gstappsrc.h>
#include <gst/gst.h>

#include <atomic>
#include <cstdlib>
#include <cstring>
#include <thread>

#include "Toolkits/Framework/Data/ToolkitMediaDataFactory.h"
#include "Toolkits/Framework/Live/LiveDataQueue.h"
#include "Toolkits/Framework/Playback/PlaybackCache.h"
#include "Toolkits/Framework/Playback/RecordsForTests.h"
#include "benchmarks/Compare.h"

using namespace NmToolkit;
using NmMeasure::Compare;
using NmMeasure::Keep;
using NmTimeStamp::CmTimeSpan;

namespace {

constexpr int Packets = 20000, InFlight = 200;

void WriteHeader(std::uint8_t* bytes, std::uint64_t size) {
    std::memset(bytes, 0, 32);
    bytes[1] = 0x10;
    for (int i = 0; i < 4; ++i) bytes[5 - i] = static_cast<std::uint8_t>(size >> (8 * i));
    bytes[7] = NmMediaProcessing::SmVideoCodec::H264;
    bytes[11] = 1;  // The key frame flag.
}

// What a connection receives and queues. The host's thread makes a data object of it.
struct SmReceived {
    CmSharedByteBuffer packet;
    std::unique_ptr<ImPropertySet> properties;
};
using CmQueue = CmLiveDataQueue<SmReceived>;

void Receive(CmQueue& queue, std::uint64_t size, int properties) {
    CmMediaDataFactory::Bytes bytes(new std::uint8_t[size]);
    WriteHeader(bytes.get(), size);
    std::unique_ptr<CmPropertySet> set;
    if (properties > 0) set = std::make_unique<CmPropertySet>();
    for (int i = 0; i < properties; ++i)
        set->SetProperty(std::string(1, static_cast<char>('a' + i)), new CmInt64Property(i));
    const auto packet = CmMediaDataByteBufferFactory::CreateMediaDataByteBuffer(std::move(bytes), size);
    queue.Push({packet, std::move(set)}, packet);
}

// Does what a source and its host do: makes the data object, reads the first byte of its payload, and deletes it.
void Read(CmMediaDataFactory& factory, SmReceived& received) {
    const auto data = factory.CreateMediaDataFromPacket(received.packet, {}, std::move(received.properties));
    Keep(static_cast<const ImMediaData&>(*data).GetMediaBodyPointer()[0]);
}

void OursOnOneThread(std::uint64_t size, int properties) {
    CmMediaDataFactory factory;
    CmQueue queue(InFlight);
    for (int i = 0; i < Packets; ++i) {
        Receive(queue, size, properties);
        SmReceived received;
        if (queue.WaitForItem(received, CmTimeSpan())) Read(factory, received);
    }
}

void OursOnTwoThreads(std::uint64_t size) {
    CmQueue queue(InFlight);
    std::atomic<int> taken{0};
    std::thread host([&] {
        CmMediaDataFactory factory;
        SmReceived received;
        while (taken < Packets) {
            if (queue.WaitForItem(received, CmTimeSpan::FromSeconds(1))) Read(factory, received);
            ++taken;
            taken.notify_one();
        }
    });
    for (int i = 0; i < Packets; ++i) {
        // Push never waits for the reader, so this loop limits the number of packets in the queue.
        for (int done = taken; i - done >= InFlight; done = taken) taken.wait(done);
        Receive(queue, size, 0);
    }
    host.join();
}

GstBuffer* MakeBuffer(std::uint64_t size) {
    auto* const bytes = static_cast<std::uint8_t*>(std::malloc(size));
    WriteHeader(bytes, size);
    return gst_buffer_new_wrapped_full(GstMemoryFlags(0), bytes, size, 0, size, bytes, std::free);
}

void ReadBuffer(GstBuffer* buffer) {
    GstMapInfo map;
    gst_buffer_map(buffer, &map, GST_MAP_READ);
    Keep(map.data[32]);
    gst_buffer_unmap(buffer, &map);
}

GstFlowReturn Chain(GstPad*, GstObject*, GstBuffer* buffer) {
    ReadBuffer(buffer);
    gst_buffer_unref(buffer);
    return GST_FLOW_OK;
}

class CmPadPair {
public:
    CmPadPair() : mSource(gst_pad_new("src", GST_PAD_SRC)), mSink(gst_pad_new("sink", GST_PAD_SINK)) {
        gst_pad_set_chain_function(mSink, Chain);
        gst_pad_set_active(mSource, TRUE);
        gst_pad_set_active(mSink, TRUE);
        gst_pad_link(mSource, mSink);
        gst_pad_push_event(mSource, gst_event_new_stream_start("measure"));
        GstSegment segment;
        gst_segment_init(&segment, GST_FORMAT_TIME);
        gst_pad_push_event(mSource, gst_event_new_segment(&segment));
    }
    void Push(std::uint64_t size) {
        for (int i = 0; i < Packets; ++i) gst_pad_push(mSource, MakeBuffer(size));
    }

private:
    GstPad *mSource, *mSink;
};

void PeerOnTwoThreads(std::uint64_t size) {
    GstElement* const pipeline = gst_parse_launch(
        "appsrc name=in block=true max-buffers=200 max-bytes=0 ! appsink name=out sync=false max-buffers=200", nullptr);
    GstElement* const in = gst_bin_get_by_name(GST_BIN(pipeline), "in");
    GstElement* const out = gst_bin_get_by_name(GST_BIN(pipeline), "out");
    gst_element_set_state(pipeline, GST_STATE_PLAYING);
    std::thread host([&] {
        while (GstSample* const sample = gst_app_sink_pull_sample(GST_APP_SINK(out))) {
            ReadBuffer(gst_sample_get_buffer(sample));
            gst_sample_unref(sample);
        }
    });
    for (int i = 0; i < Packets; ++i) gst_app_src_push_buffer(GST_APP_SRC(in), MakeBuffer(size));
    gst_app_src_end_of_stream(GST_APP_SRC(in));
    host.join();
    gst_element_set_state(pipeline, GST_STATE_NULL);
    gst_object_unref(in);
    gst_object_unref(out);
    gst_object_unref(pipeline);
}

void StepBackAndForth(ImPlaybackSourceToolkit& source) {
    for (const bool back : {true, false}) {
        back ? source.MovePrevious() : source.MoveNext();
        ImData* data = nullptr;
        source.GetData(data);
        delete data;
    }
}

}  // namespace

int main(int count, char** arguments) {
    gst_init(&count, &arguments);
    CmPadPair pads;
    Compare(
        "live packet, one thread, 4 KiB", Packets, [] { OursOnOneThread(4096, 0); }, "gst_pad_push",
        [&] { pads.Push(4096); });
    Compare(
        "the same with 64 KiB", Packets, [] { OursOnOneThread(65536, 0); }, "gst_pad_push", [&] { pads.Push(65536); });
    Compare(
        "the same with three properties", Packets, [] { OursOnOneThread(4096, 3); }, "gst_pad_push",
        [&] { pads.Push(4096); });
    Compare(
        "live packet, two threads, 200 in flight", Packets, [] { OursOnTwoThreads(4096); }, "appsrc to appsink",
        [] { PeerOnTwoThreads(4096); });

    NmTesting::CmRecordedSource source({{100}, {200}, {300}, {400}}), bare(source.records);
    CmPlaybackCache cache(&source);
    cache.MoveTo(300, MoveToMode::Time);
    bare.MoveTo(300, MoveToMode::Time);
    Compare(
        "held record: step and read", 2, [&] { StepBackAndForth(cache); }, "the source in memory",
        [&] { StepBackAndForth(bare); });
    cache.SetPlaybackRate(1.0);
    Compare(
        "the same, each step wakes the fill thread", 2, [&] { StepBackAndForth(cache); }, "the source in memory",
        [&] { StepBackAndForth(bare); });
}
