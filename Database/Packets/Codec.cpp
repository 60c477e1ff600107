/*
 * Converts values to and from the fields of a packet. Numbers, times and lengths have fixed
 * offsets in a block, while texts, chunks and lists of slices lie outside it as plain bytes. The
 * reader takes the block in its constructor and then the bytes from the stream, so the calls must
 * come in the order in which the bytes were written. The writer does one half per call: it puts
 * the length into the block, or, if mInParts is set, writes the bytes.
 */
#include "Database/Packets/Codec.h"

#include <limits>

#include "Primitives/BitStream/ByteReader.h"

using NmError::CmIntegrityError;
using NmError::CmIntegrityErrorCode;
using NmTimeStamp::CmTimeSlice;
using NmTimeStamp::CmTimeStamp;

namespace NmDatabase {
namespace {

constexpr SmPacketLimit ChunkLimit{MaxChunkSize, "bytes are allowed in chunks!"};
constexpr std::size_t LengthSize = sizeof(std::uint32_t);
constexpr std::size_t TimeSize = sizeof(std::int64_t);
constexpr std::size_t SliceSize = 2 * TimeSize;

template <class Field>
Field ToLengthField(std::uint64_t length) {
    // A plain cast would drop the high bits: 65536 bytes in a 16-bit field would be announced as
    // 0, and the reader would take the bytes for the next field.
    if (length > std::numeric_limits<Field>::max())
        NM_THROW(CmIntegrityError, "A length of " + std::to_string(length) + " does not fit its field!",
                 CmIntegrityErrorCode::OutOfRange);
    return static_cast<Field>(length);
}

}  // namespace

CmFieldReader::CmFieldReader(CmPacketReader& reader, std::size_t blockSize) : mReader(reader) {
    reader.Read({mBlock.data(), blockSize});
}

void CmFieldReader::Time(std::size_t offset, CmTimeStamp& value) const {
    value = CmTimeStamp(Get<std::int64_t>(offset));
}

void CmFieldReader::OptionalTime(std::size_t flagOffset, std::size_t offset, std::optional<CmTimeStamp>& value) const {
    // A value that is used again must not keep its old time when the flag is 0. The time's own
    // bytes are then ignored.
    value.reset();
    if (Get<std::uint8_t>(flagOffset) != 0) Time(offset, value.emplace());
}

void CmFieldReader::Slice(std::size_t offset, CmTimeSlice& value) const {
    value = {CmTimeStamp(Get<std::int64_t>(offset)), CmTimeStamp(Get<std::int64_t>(offset + TimeSize))};
}

void CmFieldReader::Text(std::size_t offset, std::string& value, const SmPacketLimit& limit) {
    // The length of a text has 16 bits, that of Bytes has 32, so the two are not interchangeable
    // on the wire.
    const auto size = Get<std::uint16_t>(offset);
    mReader.Check(size, limit);
    value = mReader.ReadString(size);
}

void CmFieldReader::Bytes(std::size_t offset, std::string& value, const SmPacketLimit& limit) {
    PackedTexts(offset, {&value, 1}, limit);
}

void CmFieldReader::PackedTexts(std::size_t offset, std::span<std::string> values, const SmPacketLimit& limit) {
    // The sum has 64 bits because 32 could wrap: two lengths of 2147483648 would add up to 0 and
    // pass the limit. The limit holds for all texts together, and is checked before the first is
    // read.
    std::uint64_t sum = 0;
    for (std::size_t i = 0; i < values.size(); ++i) sum += Get<std::uint32_t>(offset + i * LengthSize);
    mReader.Check(sum, limit);
    for (std::size_t i = 0; i < values.size(); ++i)
        values[i] = mReader.ReadString(Get<std::uint32_t>(offset + i * LengthSize));
}

void CmFieldReader::Chunk(std::size_t offset, std::unique_ptr<CmChunk>& value) {
    const auto size = Get<std::uint32_t>(offset);
    mReader.Check(size, ChunkLimit);
    value.reset();
    // Size 0 stands for no chunk, so a chunk that was sent empty arrives as null.
    if (size == 0) return;
    value = std::make_unique<CmChunk>(size);
    mReader.Read({value->GetData(), size});
    value->SetSize(size);
}

void CmFieldReader::Slices(std::size_t offset, std::vector<CmTimeSlice>& values) {
    // The length counts bytes, not slices: three slices are announced as 48.
    const std::string bytes = mReader.ReadString(Get<std::uint32_t>(offset));
    NmBitStream::CmBigEndianReader reader(bytes.data(), bytes.size());
    values.clear();
    for (std::int64_t begin = 0, end = 0; reader.Read(begin, end);)
        values.emplace_back(CmTimeStamp(begin), CmTimeStamp(end));
}

void CmFieldReader::ExpectResponse(SmResponseId id) {
    if (SmResponseId{mReader.ReadHeader()} != id)
        NM_THROW(CmIntegrityError, "Response error: response type mismatch!", CmIntegrityErrorCode::Unexpected);
}

void CmFieldWriter::OptionalTime(std::size_t flagOffset, std::size_t offset, std::optional<CmTimeStamp> value) {
    ByteFlag(flagOffset, value.has_value());
    if (value) Time(offset, *value);
}

void CmFieldWriter::Slice(std::size_t offset, const CmTimeSlice& value) {
    Time(offset, value.GetBegin());
    Time(offset + TimeSize, value.GetEnd());
}

void CmFieldWriter::Length(std::size_t offset, std::uint64_t length) {
    Number(offset, ToLengthField<std::uint32_t>(length));
}

void CmFieldWriter::Text(std::size_t offset, const std::string& value, const SmPacketLimit&) {
    // The limit is left to the reader. Here only the width of the field bounds a text, to 65535
    // bytes.
    if (!mInParts) return Number(offset, ToLengthField<std::uint16_t>(value.size()));
    mWriter.Write(value.data(), value.size());
}

void CmFieldWriter::Bytes(std::size_t offset, const std::string& value, const SmPacketLimit&) {
    if (!mInParts) return Length(offset, value.size());
    mWriter.Write(value.data(), value.size());
}

void CmFieldWriter::PackedTexts(std::size_t offset, std::span<const std::string> values, const SmPacketLimit& limit) {
    // Each length has its own four bytes, so the third text's is at offset + 8. The bytes follow
    // each other without separators, and the reader can divide them only by these lengths.
    for (std::size_t i = 0; i < values.size(); ++i) Bytes(offset + i * LengthSize, values[i], limit);
}

void CmFieldWriter::Chunk(std::size_t offset, const std::unique_ptr<CmChunk>& value) {
    if (!value) return;
    if (!mInParts) return Length(offset, value->GetSize());
    mWriter.Write(value->GetData(), value->GetSize());
}

void CmFieldWriter::Slices(std::size_t offset, const std::vector<CmTimeSlice>& values) {
    if (!mInParts) return Length(offset, values.size() * SliceSize);
    for (const CmTimeSlice& each : values) {
        // A second writer lays out each slice in a block of its own, begin at 0 and end at 8, so
        // the outer block with the lengths is not overwritten.
        CmFieldWriter slice(mWriter);
        slice.Slice(0, each);
        mWriter.Write(slice.mBlock.data(), SliceSize);
    }
}

void ReadElement(CmPacketReader& reader, std::uint32_t& number) {
    reader.Charge(sizeof number);
    CmFieldReader(reader, sizeof number).Number(0, number);
}

void WriteElement(CmPacketWriter& writer, std::uint32_t number) {
    // Converts the parameter's copy, so the caller's number keeps its byte order. The number 1 is
    // sent as the bytes 0, 0, 0, 1.
    number = NmBitStream::ConvertByteOrder<std::endian::big>(number);
    writer.Write(&number, sizeof number);
}

}  // namespace NmDatabase
