// Compares the life of a packet with that of a GStreamer buffer: a new block of bytes is wrapped without copying it,
// read, and released. Reading is then also measured alone.
#include <gst/gst.h>

#include <cstdlib>
#include <cstring>
#include <thread>

#include "MediaProcessing/GenericByteData/GenericByteDataHelpers.h"
#include "MediaProcessing/GenericByteData/GenericByteDataSinglePacket.h"
#include "Primitives/CountedPtr/CountedPtr.h"
#include "benchmarks/Compare.h"

using namespace NmMediaProcessing;
using NmMeasure::Compare;
using NmMeasure::Keep;
using NmMeasure::Repeat;
using NmMeasure::Times;
using Packet = NmCountedPtr::CmCountedPtrTSFast<CmGenericByteData>;

namespace {

// Times the full life of a packet and of a GStreamer buffer, then reading alone from one block
// that both sides share. Both start from the same header, written here in front of the payload at
// byte 32, so that preparing the bytes costs the same on each side. Blocks have to be longer than
// 32 bytes, because the header is cleared whole and the first payload byte is read.
void WriteHeader(std::uint8_t* bytes, std::uint64_t size) {
    std::memset(bytes, 0, 32);
    bytes[1] = 0x10;
    // The size goes into bytes 2 to 5 with the highest byte first: 4096 becomes 00 00 10 00.
    for (int i = 0; i < 4; ++i) bytes[5 - i] = static_cast<std::uint8_t>(size >> (8 * i));
    bytes[7] = SmVideoCodec::H264;
    bytes[11] = 1;
}

void PacketLife(std::uint64_t size) {
    auto* const bytes = new std::uint8_t[size];
    WriteHeader(bytes, size);
    // The packet takes over the block. The reader below only points into it and, being declared
    // later, is gone before the packet releases the bytes.
    const Packet packet(new CmGenericByteData(std::unique_ptr<std::uint8_t[]>(bytes), size));
    const CmGenericVideoStreamDataPacket video(bytes, size, SmAttach::OneThread);
    Keep(video.GetEndTimeStamp());
    Keep(video.GetPayload()[0]);
}

void BufferLife(std::uint64_t size) {
    auto* const bytes = static_cast<std::uint8_t*>(std::malloc(size));
    WriteHeader(bytes, size);
    // GStreamer calls free on the block when the last reference goes, which is the unref below.
    // The mapping has to be undone before that.
    GstBuffer* const buffer = gst_buffer_new_wrapped_full(GstMemoryFlags(0), bytes, size, 0, size, bytes, std::free);
    GstMapInfo map;
    gst_buffer_map(buffer, &map, GST_MAP_READ);
    Keep(GST_BUFFER_PTS(buffer));
    Keep(map.data[32]);
    gst_buffer_unmap(buffer, &map);
    gst_buffer_unref(buffer);
}

}  // namespace

int main(int count, char** arguments) {
    gst_init(&count, &arguments);
    std::thread([] {}).join();  // The C library omits some locking until the process has had a second thread.
    Compare("packet of 4 KiB: wrap, read, release", Times, Repeat([] { PacketLife(4096); }), "GstBuffer",
            Repeat([] { BufferLife(4096); }));
    Compare("packet of 64 KiB", Times, Repeat([] { PacketLife(65536); }), "GstBuffer",
            Repeat([] { BufferLife(65536); }));

    std::uint8_t bytes[100];
    WriteHeader(bytes, sizeof bytes);
    const CmGenericVideoStreamDataPacket shared(bytes, sizeof bytes);
    // Without a release function GStreamer leaves the array alone, which it must, as the bytes are
    // on the stack. The buffer is released before the array goes out of scope.
    GstBuffer* const buffer = gst_buffer_new_wrapped_full(GstMemoryFlags(0), bytes, 100, 0, 100, nullptr, nullptr);
    const auto map = Repeat([&] {
        GstMapInfo info;
        gst_buffer_map(buffer, &info, GST_MAP_READ);
        Keep(info.data[32]);
        gst_buffer_unmap(buffer, &info);
    });
    Compare("description of a packet's video", Times,
            Repeat([&] { Keep(CmRawVideoByteDataAccess(shared, false, nullptr).payload); }),
            "map and unmap a GstBuffer", map);
    Compare("one field of a packet that threads share", Times, Repeat([&] { Keep(shared.IsKeyFrame()); }),
            "map and unmap a GstBuffer", map);
    gst_buffer_unref(buffer);
}
