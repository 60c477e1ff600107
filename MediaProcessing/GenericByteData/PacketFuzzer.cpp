// Reads and rewrites the input through every packet class and view. All pointers that they return must be inside the
// input. The sanitizers detect other errors.
#include <vector>

#include "MediaProcessing/GenericByteData/GenericByteDataBlock.h"
#include "MediaProcessing/GenericByteData/GenericByteDataHelpers.h"
#include "MediaProcessing/GenericByteData/GenericByteDataMultiPacket.h"
#include "MediaProcessing/GenericByteData/GenericByteDataSinglePacket.h"
#include "Testing/Require.h"

using NmTesting::Require;
using namespace NmMediaProcessing;
using NmTimeStamp::CmTimeStamp;

namespace {

// Also reads the first and the last byte.
void RequireInside(const std::vector<std::uint8_t>& bytes, const void* data, std::uint64_t length) {
    // Null is accepted whatever the length is, so a class may answer "no data" that way. Such a
    // length is not checked here.
    if (data == nullptr) return;
    const auto* begin = static_cast<const std::uint8_t*>(data);
    // The length is compared before it is subtracted, because `bytes.size() - length` would wrap
    // for a longer one. With 10 bytes and a length of 4, `begin` may be at most 6 bytes after the
    // start.
    Require(begin >= bytes.data() && length <= bytes.size() && begin <= bytes.data() + (bytes.size() - length));
    // Being volatile keeps the compiler from dropping the reads, so a sanitizer sees both ends of
    // the range being touched.
    [[maybe_unused]] volatile std::uint8_t read;
    if (length != 0) read = static_cast<std::uint8_t>(begin[0] ^ begin[length - 1]);
}

// Checks what all packet classes have in common, then returns a packet that is attached anew, so
// that the caller works with the bytes as SetDataType left them. The result points into `bytes`,
// which must outlive it.
template <class Packet>
Packet Attach(std::vector<std::uint8_t>& bytes, std::uint32_t otherType) {
    Packet packet(bytes.data(), bytes.size());
    RequireInside(bytes, packet.GetData(), packet.GetLength());
    RequireInside(bytes, packet.GetPayload(), packet.GetPayloadLength());
    Require(packet.IsEmpty() || packet.GetPayloadLength() > 0);
    // Another type can mean another header, so the payload has to be checked again after the
    // change.
    if (packet.SetDataType(otherType)) RequireInside(bytes, packet.GetPayload(), packet.GetPayloadLength());
    Packet copy(packet);
    Require(copy.GetLength() == packet.GetLength() && copy.GetDataType() == packet.GetDataType());
    return Packet(bytes.data(), bytes.size(), SmAttach::OneThread);
}

// Writes back what was read. Values that a getter has accepted must be accepted by the setter too.
template <class Packet>
void UsePicture(Packet& packet) {
    bool interlaced, topFieldFirst;
    std::uint32_t fieldMode, orientation;
    if (packet.GetInterlacing(interlaced, topFieldFirst, fieldMode))
        Require(packet.SetInterlacing(interlaced, topFieldFirst, fieldMode));
    if (packet.GetOrientation(orientation)) Require(packet.SetOrientation(orientation));
    // The two times are swapped. If both setters succeed, the begin time must still read as the
    // old end time, so the second write must not disturb the first.
    const CmTimeStamp begin = packet.GetBeginTimeStamp(), end = packet.GetEndTimeStamp();
    if (packet.SetBeginTimeStamp(end) && packet.SetEndTimeStamp(begin)) Require(packet.GetBeginTimeStamp() == end);
}

template <class Packet>
void UseSequence(Packet& packet) {
    if (packet.SetSequenceNumber(packet.GetPreviousSequenceNumber())) packet.SetTimeStamp(packet.GetTimeStamp());
}

void UseBlock(CmGenericVideoByteDataBlock block) {
    CmTimeStamp time;
    const std::uint64_t images = block.GetNumberOfImages();
    // The last index must be refused. Without images, `images - 1` wraps to the largest 64-bit
    // number, which tests an index far outside. With one image the list is 0, 0, 0, 1.
    for (const std::uint64_t index : {std::uint64_t{0}, images / 2, images - 1, images})
        if (block.GetTimeStampForImage(index, time))
            Require(index < images && time >= block.GetBeginTimeStamp() && time <= block.GetEndTimeStamp());
    block.HasValidTiming();
    block.SetEndTimeStampExclusive(!block.IsEndTimeStampExclusive());
    // Each word gets the value of its successor, so the header is overwritten with other data from
    // the input before UsePicture reads it again.
    for (std::uint64_t index = 0; index < 5; ++index) block.SetHeaderWord(index, block.GetHeaderWord(index + 1));
    UsePicture(block);
}

// The loop ends only when FindPacket returns false, so the search must come to an end for each
// input, even if a nested packet claims an odd length.
void UseMulti(std::vector<std::uint8_t>& bytes, const CmGenericByteDataMultiPacket& multi, std::uint32_t type) {
    void* data;
    std::uint64_t length;
    for (std::uint64_t index = 0; multi.FindPacket(type, index, data, length); ++index)
        RequireInside(bytes, data, length);
}

// Must leave the bytes as they are, because ReadHeader uses the same buffer afterwards.
void Describe(const std::vector<std::uint8_t>& bytes, const CmGenericByteData& packet) {
    for (const bool lenient : {false, true}) {
        const CmRawVideoByteDataAccess video(packet, lenient, nullptr);
        RequireInside(bytes, video.payload, video.payloadLength);
        CmTimeStamp time;
        if (video.numberOfImages > 0) (void)video.GetTimeStampForImage(video.numberOfImages - 1, time);
    }
    const CmRawAudioByteDataAccess audio(packet, nullptr);
    RequireInside(bytes, audio.payload, audio.payloadLength);
}

// SmStreamPacketHeader must give the same result as the packet's own class.
template <class Packet>
void RequireSame(const SmStreamPacketHeader& header, const Packet& packet, const CmTimeStamp& time) {
    Require(header.payload == packet.GetPayload() && header.payloadLength == packet.GetPayloadLength());
    Require(header.packetLength == packet.GetLength() && header.timeStamp == time);
}

void ReadHeader(const std::vector<std::uint8_t>& bytes) {
    const SmStreamPacketHeader header(bytes.data(), bytes.size());
    const CmGenericVideoStreamDataPacket video(bytes.data(), bytes.size());
    const CmGenericAudioStreamDataPacket audio(bytes.data(), bytes.size());
    const CmGenericMetaDataStreamPacket metaData(bytes.data(), bytes.size());
    // The header must be valid exactly when one of the three classes recognises the packet, so
    // neither side may be stricter than the other.
    Require(header.IsValid() == (video.IsVideoPacket() || audio.IsAudioPacket() || metaData.IsMetadataPacket()));
    // Compared for other kinds of packets as well, so both sides must also agree there.
    Require(header.keyFrame == video.IsKeyFrame());
    // A video packet has two times, and the header carries the end time. The other two kinds have
    // a single one.
    if (video.IsVideoPacket()) RequireSame(header, video, video.GetEndTimeStamp());
    if (audio.IsAudioPacket()) RequireSame(header, audio, audio.GetTimeStamp());
    if (metaData.IsMetadataPacket()) RequireSame(header, metaData, metaData.GetTimeStamp());
}

}  // namespace

// libFuzzer calls this once for each input. The input also chooses the type that is written and
// searched for: bytes 6 and 7, high byte first, so 01 02 gives 258. Inputs shorter than 8 bytes
// use 0.
extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
    std::vector<std::uint8_t> given(data, data + size);
    Describe(given, CmGenericByteData(given.data(), given.size()));
    ReadHeader(given);

    // Each class gets a fresh copy of the input, because setters change it.
    const std::uint32_t type = size < 8 ? 0 : static_cast<std::uint32_t>(data[6] << 8 | data[7]);
    // The copy lives until `use` returns, so the packets that Attach returns may point into it.
    const auto with = [&](auto&& use) {
        std::vector<std::uint8_t> bytes(data, data + size);
        use(bytes);
    };
    with([&](auto& bytes) { Attach<CmGenericByteData>(bytes, type); });
    with([&](auto& bytes) { Attach<CmGenericByteDataBlock>(bytes, type).GetFlags(type); });
    with([&](auto& bytes) { Attach<CmGenericByteDataSinglePacket>(bytes, type).IsVideoPacket(); });
    with([&](auto& bytes) { UseBlock(Attach<CmGenericVideoByteDataBlock>(bytes, type)); });
    with([&](auto& bytes) { UseMulti(bytes, Attach<CmGenericByteDataMultiPacket>(bytes, type), type); });
    with([&](auto& bytes) {
        auto video = Attach<CmGenericVideoStreamDataPacket>(bytes, type);
        // The type has at most 16 bits. A codec that is accepted must read back without being cut.
        if (video.SetCodec(type)) Require(video.GetCodec() == type);
        video.SetKeyFrame(!video.IsKeyFrame());
        UsePicture(video);
    });
    with([&](auto& bytes) {
        auto audio = Attach<CmGenericAudioStreamDataPacket>(bytes, type);
        // Must hold for each sample count and rate that the input can contain.
        Require(!audio.GetDuration().IsNegative());
        // Values of one field are written to another, which gives the setters numbers that depend
        // on the input.
        audio.SetSampleRate(audio.GetNumberOfSamples());
        audio.SetNumberOfChannels(audio.GetBitsPerSample());
        UseSequence(audio);
    });
    with([&](auto& bytes) {
        auto metaData = Attach<CmGenericMetaDataStreamPacket>(bytes, type);
        metaData.SetMetadataKind(type);
        UseSequence(metaData);
    });
    return 0;
}
