#include "Database/Packets/RecordPackets.h"

#include <algorithm>

#include "Database/Packets/Codec.h"

using NmError::CmError;

namespace NmDatabase {
namespace {

constexpr SmPacketLimit SubRecordLimit{MaxRecordCount,
                                       "sub records are allowed to be packed within a single request / response!"};
constexpr SmPacketLimit LevelLimit{MaxRecordLevels, "levels of records are allowed to be nested!"};

// The fields of the blocks of both directions.
struct SmRecordBlock {
    NmTimeStamp::CmTimeSlice slice;
    std::uint64_t flags = 0;
    std::uint32_t size = 0;  // With sub-records, the capacity that holds them and their stored headers.
    std::uint32_t subRecordCount = 0;
    bool state = false;
    NmTimeStamp::CmTimeSlice previous{};
    NmTimeStamp::CmTimeSlice next{};
};

struct SmRequestFormat {
    static constexpr auto Id = static_cast<std::uint16_t>(SmRequestId::AddRecord);
    static constexpr SmLayout Layout{40, "add record request!"};
    static constexpr char WrongId[] = "Expected to receive an add record request, but something else arrived!";
    static void Fields(auto& p, auto& f) {
        f.Slice(0, p.slice);
        f.Number(16, p.flags);
        f.Number(28, p.size);
        f.Number(32, p.subRecordCount);
        f.Flag(36, p.state);
    }
};

struct SmResponseFormat {
    static constexpr auto Id = static_cast<std::uint16_t>(SmResponseId::Record);
    static constexpr SmLayout Layout{64, "record response!"};
    static constexpr char WrongId[] = "Expected to receive a record response, but something else arrived!";
    static void Fields(auto& p, auto& f) {
        f.Slice(0, p.slice);
        f.Slice(16, p.previous);
        f.Slice(32, p.next);
        f.Number(48, p.flags);
        f.Number(56, p.size);
        f.Number(60, p.subRecordCount);
    }
};

// The payload of a stored record may end in sub-records that are out of order, which are not sent.
std::uint32_t GetSentSize(const CmRecord& record) {
    if (record.GetSubRecords().empty()) return record.GetDataSize();
    std::uint32_t size = 0;
    for (const CmRecord& each : record.GetSubRecords())
        size += static_cast<std::uint32_t>(SmRecordHeader::Size) + each.GetDataSize();
    return size;
}

SmRecordBlock GetBlock(const CmRecord& record) {
    return {record.GetTimeSlice(), record.GetFlags(), GetSentSize(record), record.GetNumberOfSubRecords()};
}

template <class Format>
void WriteRecord(CmPacketWriter& writer, const CmRecord& record, const SmRecordBlock& block) {
    try {
        CmFieldWriter fields(writer);
        Format::Fields(block, fields);
        writer.WriteHead(Format::Id, fields.GetBlock(Format::Layout.blockSize));
        if (block.subRecordCount == 0) writer.Write(record.GetData(), block.size);
        for (const CmRecord& each : record.GetSubRecords()) WriteRecord<Format>(writer, each, GetBlock(each));
    } catch (const CmError& cause) {
        writer.ThrowSendError(Format::Layout.name, cause);
    }
}

// Builds a record's stored form from its packets. A `place` is the room for one stored header and its payload.
template <class Format>
class CmRecordReader {
public:
    explicit CmRecordReader(CmPacketReader& reader) : mReader(reader) {}

    void ExpectHeader() {
        if (mReader.ReadHeader() != Format::Id) mReader.ThrowMalformed(NM_LOCATION, Format::WrongId);
    }

    SmRecordBlock ReadBody(CmRecord& record) {
        try {
            const SmRecordBlock block = ReadBlock();
            // The memory is not touched before the bytes arrive.
            mReader.Charge(PacketHeaderSize + Format::Layout.blockSize + block.size);
            record.ReadSerialized(SmRecordHeader::Size + block.size, [&](std::span<std::uint8_t> place) {
                ReadContent(block, place, 1).Store(place.data());
            });
            return block;
        } catch (const CmError& cause) {
            mReader.ThrowReceiveError(Format::Layout.name, cause);
        }
    }

private:
    SmRecordBlock ReadBlock() {
        SmRecordBlock block;
        CmFieldReader fields(mReader, Format::Layout.blockSize);
        Format::Fields(block, fields);
        if (block.size > MaxRecordSize)
            mReader.ThrowMalformed(NM_LOCATION,
                                   "No record larger than " + std::to_string(MaxRecordSize) + " bytes is allowed!");
        mReader.Check(block.subRecordCount, SubRecordLimit);
        return block;
    }

    // Fills the payload, and returns the header for the caller to store.
    SmRecordHeader ReadContent(const SmRecordBlock& block, std::span<std::uint8_t> place, int level) {
        const bool plain = block.subRecordCount == 0;
        if (place.size() < SmRecordHeader::Size + (plain ? block.size : 0))
            mReader.ThrowMalformed(NM_LOCATION,
                                   "Error adding sub record. It is too big to be contained in allocated buffer!");
        const std::span<std::uint8_t> payload =
            place.subspan(SmRecordHeader::Size, std::min<std::size_t>(block.size, place.size() - SmRecordHeader::Size));
        SmRecordHeader header{block.slice.GetBegin(), block.slice.GetEnd(), block.flags};
        if (plain) {
            mReader.Read(payload);
            header.dataSize = block.size;
            return header;
        }

        mReader.Check(level + 1, LevelLimit);
        for (std::uint32_t i = 0; i < block.subRecordCount; ++i) {
            // The protocol allows one more than a stored header can count.
            mReader.Check(i + 1, {CmRecord::MaxSubRecords, "sub records can be stored in a record!"});
            ExpectHeader();
            const SmRecordHeader subRecord = ReadSubRecord(payload.subspan(header.dataSize), level + 1);
            if (i == 0) header.begin = subRecord.begin;
            header.end = subRecord.end;
            header.dataSize += static_cast<std::uint32_t>(subRecord.GetTotalSize());
            ++header.subRecordCount;
        }
        return header;
    }

    SmRecordHeader ReadSubRecord(std::span<std::uint8_t> place, int level) {
        try {
            SmRecordHeader header = ReadContent(ReadBlock(), place, level);
            header.subRecordCount = 0;  // Stored sub-records do not nest, so deeper levels become plain payload.
            header.Store(place.data());
            return header;
        } catch (const CmError& cause) {
            mReader.ThrowReceiveError(Format::Layout.name, cause);
        }
    }

    CmPacketReader& mReader;
};

}  // namespace

void ReadElement(CmPacketReader& reader, SmAddRecordRequest& packet) {
    CmRecordReader<SmRequestFormat> recordReader(reader);
    recordReader.ExpectHeader();
    packet.state = recordReader.ReadBody(packet.record).state;
}

void WriteElement(CmPacketWriter& writer, const SmAddRecordRequest& packet) {
    SmRecordBlock block = GetBlock(packet.record);
    block.state = packet.state;
    WriteRecord<SmRequestFormat>(writer, packet.record, block);
}

void ReadElement(CmPacketReader& reader, SmRecordResponse& packet) {
    const SmResponseId id{reader.ReadHeader()};
    if (id == SmResponseId::Empty) return;
    if (id != SmResponseId::Record)
        reader.ThrowMalformed(NM_LOCATION,
                              "Expected to receive a empty or record response, but something else arrived!");
    auto record = std::make_shared<CmRecord>();
    const SmRecordBlock block = CmRecordReader<SmResponseFormat>(reader).ReadBody(*record);
    packet = {std::move(record), block.previous, block.next};
}

void WriteElement(CmPacketWriter& writer, const SmRecordResponse& packet) {
    if (!packet.record) return writer.WriteHead(static_cast<std::uint16_t>(SmResponseId::Empty), {});
    SmRecordBlock block = GetBlock(*packet.record);
    block.previous = packet.previous;
    block.next = packet.next;
    WriteRecord<SmResponseFormat>(writer, *packet.record, block);
}

}  // namespace NmDatabase
