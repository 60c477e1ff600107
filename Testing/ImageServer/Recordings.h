// The devices and recordings that the stand-in image server serves. All types are plain values.
//
// Packets have the format of doc/packets.md. Times are milliseconds since 1970.
#pragma once

#include <cstdint>
#include <functional>
#include <optional>
#include <string>
#include <vector>

namespace NmTesting {

using ServedPacket = std::vector<std::uint8_t>;

enum class SmServedMedia { Video, Audio, Metadata };

// What the server returns for one move. A video record is a key frame and the pictures that depend on it.
struct SmServedRecord {
    std::int64_t time = 0;
    std::vector<ServedPacket> packets = {};
    std::int64_t sequence = 0;    // Neighboring records with the same number form a sequence.
    std::string motion = {};      // One '0' or '1' for each packet; empty if unknown.
    std::string signatures = {};  // Empty if the record is not signed.
    // Privacy-mask XML, or the text form if the server's mask version is 0. Empty for no mask.
    std::string mask = {};
};

enum class SmLivePace {
    FullSpeed,  // as fast as the client reads
    RealTime    // as far apart as the packets' time stamps
};
enum class SmLiveStart { FirstRecord, NextAddedRecord };

// An endless live stream that stores nothing. Each packet is made and sent when the system clock reaches its time.
struct SmLiveFeed {
    std::int64_t interval = 40;
    std::int64_t phase = 0;  // The packets' times are this plus the multiples of the interval.
    // Runs on the connection's thread. Nothing is sent for an empty packet.
    std::function<ServedPacket(std::int64_t time)> makePacket = {};
};

// The live stream of a device consists of the packets of its records. It continues when records are added.
struct SmServedDevice {
    std::string id = "00112233-4455-6677-8899-aabbccddeeff";
    SmServedMedia media = SmServedMedia::Video;
    std::vector<SmServedRecord> records = {};  // in order of time
    SmLivePace pace = SmLivePace::FullSpeed;
    SmLiveStart liveStart = SmLiveStart::FirstRecord;
    std::size_t statusInterval = 0;       // A status package follows every so many live packets; 0 for none.
    std::string cameraXml = {};           // The content of the "camera" element in the connect response.
    std::optional<SmLiveFeed> feed = {};  // Takes the place of the records in the live stream.
};

// The time in the header of a stream packet or block. Returns `otherwise` for anything else, such as a bare JPEG.
std::int64_t GetPacketTime(const ServedPacket& packet, std::int64_t otherwise = 0);

// Starts a record at each video key frame, and puts audio and metadata into records of `packetsPerRecord` packets.
std::vector<SmServedRecord> GroupIntoRecords(const std::vector<ServedPacket>& packets,
                                             std::size_t packetsPerRecord = 1);
// The same for a clip of Testing/Clips.h.
template <class ClipPacket>
std::vector<SmServedRecord> GroupIntoRecords(const std::vector<ClipPacket>& clip, std::size_t packetsPerRecord = 1) {
    std::vector<ServedPacket> packets;
    for (const ClipPacket& packet : clip) packets.push_back(packet.bytes);
    return GroupIntoRecords(packets, packetsPerRecord);
}

// Packets with a valid header and a payload that cannot be decoded but differs for each time.
ServedPacket MakeFakeVideoPacket(std::int64_t time, std::int64_t keyFrameTime, std::size_t payloadSize = 16);
ServedPacket MakeFakeAudioPacket(std::int64_t time, std::uint32_t milliseconds);  // PCM, 8000 Hz, 16 bits, mono
ServedPacket MakeFakeMetadataPacket(std::int64_t time, std::size_t payloadSize = 16);

// A privacy mask of `size` by `size` cells in which the cells of one row are black.
std::string MakeMaskXml(int size, int maskedRow);

}  // namespace NmTesting
