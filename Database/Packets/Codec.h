// Reads and writes any packet from its layout.
//
// A packet's body is a fixed block followed by variable parts, whose lengths are in the block. Its structure declares
// the block as `Layout`, and has a function `Fields` that names each member with its offset, the variable parts in the
// order in which they are sent:
//
//     static constexpr SmLayout Layout{8, "get column type request!"};
//     static void Fields(auto& p, auto& f) {
//         f.Number(0, p.table);
//         f.Text(4, p.column, ColumnNameLimit);
//     }
//
// ReadBody calls Fields with a CmFieldReader and WritePacket with a CmFieldWriter, so both directions always agree.
// Threads and failures are as in PacketStream.h. A packet whose reading failed is partly filled.
#pragma once

#include <array>
#include <concepts>
#include <cstdint>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <vector>

#include "Database/Chunks/Chunk.h"
#include "Database/Packets/PacketStream.h"
#include "Primitives/BitStream/ByteOrder.h"
#include "Primitives/TimeStamp/TimeSlice.h"

namespace NmDatabase {

struct SmLayout {
    std::size_t blockSize;
    const char* name;  // Follows "Error sending " and "Error receiving " in error messages.
};

inline constexpr SmPacketLimit LongTextLimit{MaxLongTextSize, "characters are allowed in strings!"};
inline constexpr SmPacketLimit ByteArrayLimit{MaxByteArraySize, "characters are allowed in byte arrays!"};
inline constexpr SmPacketLimit RecordCountLimit{MaxRecordCount,
                                                "records are allowed to be packed within a single request / response!"};

// Offsets are constants of the layouts and never come from the stream.
class CmFieldReader {
public:
    // Reads the block.
    CmFieldReader(CmPacketReader& reader, std::size_t blockSize);

    template <std::integral T>
    T Get(std::size_t offset) const {
        return NmBitStream::Load<std::endian::big, T>(&mBlock[offset]);
    }

    // The width of a number is that of its member.
    template <std::integral T>
    void Number(std::size_t offset, T& value) const {
        value = Get<T>(offset);
    }
    void Flag(std::size_t offset, bool& value) const { value = Get<std::uint16_t>(offset) != 0; }
    void ByteFlag(std::size_t offset, bool& value) const { value = Get<std::uint8_t>(offset) != 0; }
    // These three throw NmTimeStamp::CmTimeError for a time that is out of range.
    void Time(std::size_t offset, NmTimeStamp::CmTimeStamp& value) const;
    void OptionalTime(std::size_t flagOffset, std::size_t offset, std::optional<NmTimeStamp::CmTimeStamp>& value) const;
    void Slice(std::size_t offset, NmTimeStamp::CmTimeSlice& value) const;

    // For variable parts, the offset is that of the length. A text's length has 16 bits, and all others have 32.
    void Text(std::size_t offset, std::string& value, const SmPacketLimit& limit = LongTextLimit);
    void Bytes(std::size_t offset, std::string& value, const SmPacketLimit& limit);
    // The lengths follow each other, and the limit applies to their sum.
    void PackedTexts(std::size_t offset, std::span<std::string> values, const SmPacketLimit& limit);
    // An empty chunk is null.
    void Chunk(std::size_t offset, std::unique_ptr<CmChunk>& value);
    // The length counts bytes.
    void Slices(std::size_t offset, std::vector<NmTimeStamp::CmTimeSlice>& values);
    // The length counts elements. Each type of element has its own ReadElement and WriteElement.
    template <class Element>
    void List(std::size_t offset, std::vector<Element>& values, const SmPacketLimit& limit) {
        const auto count = Get<std::uint32_t>(offset);
        mReader.Check(count, limit);
        values.clear();
        while (values.size() < count) ReadElement(mReader, values.emplace_back());
    }
    // A complete response with its own header.
    template <class Response>
    void Nested(Response& value) {
        ExpectResponse(Response::Id);
        ReadBody(mReader, value);
    }

private:
    void ExpectResponse(SmResponseId id);

    CmPacketReader& mReader;
    std::array<std::uint8_t, MaxBlockSize> mBlock;
};

// Sees the fields twice: first to fill the block, and after StartParts to write the variable parts. It does not check
// limits, but throws NmError::CmIntegrityError for a length that does not fit its field.
class CmFieldWriter {
public:
    explicit CmFieldWriter(CmPacketWriter& writer) : mWriter(writer) {}

    std::span<const std::uint8_t> GetBlock(std::size_t size) const { return {mBlock.data(), size}; }
    void StartParts() { mInParts = true; }

    template <std::integral T>
    void Number(std::size_t offset, T value) {
        NmBitStream::Store<std::endian::big>(&mBlock[offset], value);
    }
    void Flag(std::size_t offset, bool value) { Number<std::uint16_t>(offset, value); }
    void ByteFlag(std::size_t offset, bool value) { Number<std::uint8_t>(offset, value); }
    void Time(std::size_t offset, NmTimeStamp::CmTimeStamp value) { Number(offset, value.GetAsMilliseconds()); }
    void OptionalTime(std::size_t flagOffset, std::size_t offset, std::optional<NmTimeStamp::CmTimeStamp> value);
    void Slice(std::size_t offset, const NmTimeStamp::CmTimeSlice& value);

    void Text(std::size_t offset, const std::string& value, const SmPacketLimit& = LongTextLimit);
    void Bytes(std::size_t offset, const std::string& value, const SmPacketLimit&);
    void PackedTexts(std::size_t offset, std::span<const std::string> values, const SmPacketLimit& limit);
    void Chunk(std::size_t offset, const std::unique_ptr<CmChunk>& value);
    void Slices(std::size_t offset, const std::vector<NmTimeStamp::CmTimeSlice>& values);
    template <class Element>
    void List(std::size_t offset, const std::vector<Element>& values, const SmPacketLimit&) {
        if (!mInParts) return Length(offset, values.size());
        for (const Element& each : values) WriteElement(mWriter, each);
    }
    template <class Response>
    void Nested(const Response& value) {
        if (mInParts) WritePacket(mWriter, Response::Id, value);
    }

private:
    void Length(std::size_t offset, std::uint64_t length);

    CmPacketWriter& mWriter;
    std::array<std::uint8_t, MaxBlockSize> mBlock{};
    bool mInParts = false;
};

// The caller has read the header.
template <class Packet>
void ReadBody(CmPacketReader& reader, Packet& packet) {
    static_assert(Packet::Layout.blockSize <= MaxBlockSize);
    try {
        CmFieldReader fields(reader, Packet::Layout.blockSize);
        Packet::Fields(packet, fields);
    } catch (const NmError::CmError& cause) {
        reader.ThrowReceiveError(Packet::Layout.name, cause);
    }
}

// Does not flush the stream.
template <class Id, class Packet>
void WritePacket(CmPacketWriter& writer, Id id, const Packet& packet) {
    try {
        CmFieldWriter fields(writer);
        Packet::Fields(packet, fields);
        writer.WriteHead(static_cast<std::uint16_t>(id), fields.GetBlock(Packet::Layout.blockSize));
        fields.StartParts();
        Packet::Fields(packet, fields);
    } catch (const NmError::CmError& cause) {
        writer.ThrowSendError(Packet::Layout.name, cause);
    }
}

// The elements of lists that are not packets: plain numbers, and structures that have a block but no header.
void ReadElement(CmPacketReader& reader, std::uint32_t& number);
void WriteElement(CmPacketWriter& writer, std::uint32_t number);

template <class Element>
void ReadWithoutHeader(CmPacketReader& reader, Element& element) {
    CmFieldReader fields(reader, Element::BlockSize);
    Element::Fields(element, fields);
}

template <class Element>
void WriteWithoutHeader(CmPacketWriter& writer, const Element& element) {
    CmFieldWriter fields(writer);
    Element::Fields(element, fields);
    writer.Write(fields.GetBlock(Element::BlockSize).data(), Element::BlockSize);
    fields.StartParts();
    Element::Fields(element, fields);
}

}  // namespace NmDatabase
