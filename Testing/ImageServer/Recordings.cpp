/*
 * Reads times and key-frame flags from packet headers, groups packets into records, and makes fake
 * packets and masks for tests. Make writes the same big-endian header that Read takes apart, so
 * the order and widths of the fields in the MakeFake functions must agree with the offsets below.
 */
#include "Testing/ImageServer/Recordings.h"

#include <initializer_list>

namespace NmTesting {
namespace {

enum SmType : std::uint16_t { LastBlockType = 0x0F, Video = 0x10, Audio = 0x20, Metadata = 0x30 };
constexpr std::size_t ShortestHeader = 32, AudioHeader = 42;
constexpr std::size_t FlagsOffset = 10, TimeOffset = 12, PictureTimeOffset = 20;
constexpr std::uint16_t KeyFrameFlag = 1, H264 = 0x0A, Pcm = 1, XmlMetadata = 1;

// The first byte is the highest: 01 02 gives 258. There is no bounds check, so callers first make
// sure through GetType that the header is there.
std::uint64_t Read(const ServedPacket& packet, std::size_t offset, std::size_t width) {
    std::uint64_t value = 0;
    for (std::size_t i = 0; i < width; ++i) value = value << 8 | packet[offset + i];
    return value;
}

// Gives 0 for a packet too short for a header. Since 0 matches no type, callers then read no
// fields; the furthest one they use ends at byte 28 of 32.
std::uint64_t GetType(const ServedPacket& packet) { return packet.size() < ShortestHeader ? 0 : Read(packet, 0, 2); }

struct SmField {
    // The template takes signed and unsigned numbers alike, which braces around a fixed type would
    // reject as narrowing.
    template <class T>
    SmField(int bytes, T number) : width(bytes), value(static_cast<std::uint64_t>(number)) {}
    int width;
    std::uint64_t value;
};

ServedPacket Make(SmType type, std::size_t headerSize, std::size_t payloadSize, std::int64_t time,
                  std::initializer_list<SmField> fields) {
    ServedPacket packet;
    const auto append = [&](const SmField& field) {
        for (int shift = 8 * (field.width - 1); shift >= 0; shift -= 8)
            packet.push_back(static_cast<std::uint8_t>(field.value >> shift));
    };
    append({2, type});
    // The length field covers header and payload together.
    append({4, headerSize + payloadSize});
    for (const SmField& field : fields) append(field);
    // Also fills the header with zeros where the fields end before `headerSize`: those of a video
    // packet take 28 of 32 bytes.
    packet.resize(headerSize + payloadSize);
    // The pattern depends on the time: for time 1000 the payload starts with 247, 3, 10.
    for (std::size_t i = 0; i < payloadSize; ++i)
        packet[headerSize + i] = static_cast<std::uint8_t>((static_cast<std::uint64_t>(time) + i * 7) % 251);
    return packet;
}

}  // namespace

std::int64_t GetPacketTime(const ServedPacket& packet, std::int64_t otherwise) {
    const std::uint64_t type = GetType(packet);
    // A video header holds the time of the key frame at TimeOffset and that of the picture itself
    // after it.
    if (type == Video) return static_cast<std::int64_t>(Read(packet, PictureTimeOffset, 8));
    if (type == Audio || type == Metadata || (type > 0 && type <= LastBlockType))
        return static_cast<std::int64_t>(Read(packet, TimeOffset, 8));
    return otherwise;
}

std::vector<SmServedRecord> GroupIntoRecords(const std::vector<ServedPacket>& packets, std::size_t packetsPerRecord) {
    std::vector<SmServedRecord> records;
    for (const ServedPacket& packet : packets) {
        // The first packet opens a record even if it is no key frame, so back() is valid below.
        // With two packets per record, five audio packets give records of 2, 2 and 1.
        const bool startsRecord =
            records.empty() || (GetType(packet) == Video ? (Read(packet, FlagsOffset, 2) & KeyFrameFlag) != 0
                                                         : records.back().packets.size() >= packetsPerRecord);
        if (startsRecord) records.push_back({.time = GetPacketTime(packet)});
        records.back().packets.push_back(packet);
    }
    return records;
}

ServedPacket MakeFakeVideoPacket(std::int64_t time, std::int64_t keyFrameTime, std::size_t payloadSize) {
    return Make(Video, ShortestHeader, payloadSize, time,
                {{2, H264}, {2, 0}, {2, time == keyFrameTime ? KeyFrameFlag : 0}, {8, keyFrameTime}, {8, time}});
}

ServedPacket MakeFakeAudioPacket(std::int64_t time, std::uint32_t milliseconds) {
    // 8000 Hz is 8 samples per millisecond: 20 ms give 160 samples, or 320 bytes.
    const std::uint32_t samples = 8 * milliseconds;
    return Make(Audio, AudioHeader, 2 * samples, time,
                {{2, Pcm}, {4, 0}, {8, time}, {4, samples}, {1, 1}, {1, 16}, {4, 8000}});
}

ServedPacket MakeFakeMetadataPacket(std::int64_t time, std::size_t payloadSize) {
    return Make(Metadata, ShortestHeader, payloadSize, time, {{2, XmlMetadata}, {4, 0}, {8, time}});
}

std::string MakeMaskXml(int size, int maskedRow) {
    std::string xml =
        "<mask><methods><solid removable=\"false\" value=\"1\"><red>0</red><green>0</green><blue>0</blue></solid>"
        "</methods><grid size=\"" +
        std::to_string(size) + "x" + std::to_string(size) + "\">";
    for (int row = 0; row < size; ++row) {
        xml += "<row index=\"" + std::to_string(row) + "\" values=\"";
        // Each cell takes two characters: size 2 with masked row 1 gives "0000" and "0101". A row
        // outside the grid masks nothing.
        for (int column = 0; column < size; ++column) xml += row == maskedRow ? "01" : "00";
        xml += "\"/>";
    }
    return xml + "</grid></mask>";
}

}  // namespace NmTesting
