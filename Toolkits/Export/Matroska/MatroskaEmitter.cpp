/*
 * Encodes IDs, sizes and values as EBML bytes, which all pass through Put; it advances mPosition
 * and either buffers them or hands large pieces straight to the stream. An element opened by Begin
 * gets a placeholder size that EndElement fills in, inside the buffer if the field is still there
 * and otherwise by seeking back. Clusters skip this, because their size is added up before the
 * first byte is written. After a failure the position keeps counting, but the stream is no longer
 * touched.
 */
#include "Toolkits/Export/Matroska/MatroskaEmitter.h"

#include <algorithm>
#include <bit>

#include "Primitives/BitStream/ByteOrder.h"
#include "Primitives/Error/Error.h"

namespace NmToolkit {
namespace {

// The buffer is small enough to stay in the processor's cache. Copying a larger piece costs more than a system call.
constexpr std::size_t BufferSize = 256 * 1024, DirectWriteSize = 64 * 1024;

// Sizes are variable-length integers (RFC 8794, section 4), of which only the shortest and the longest form are used.
constexpr std::uint64_t LargestShortSize = 126, ShortSizeMarker = 0x80, LongSizeMarker = std::uint64_t{1} << 56;
constexpr std::size_t LongSizeLength = 8;

constexpr std::size_t LengthPrefixLength = 4, BlockTimeLength = 2, BlockFlagsLength = 1;
constexpr std::uint8_t KeyFrameFlag = 0x80;

// Zero has no significant bits but still takes one byte. 255 takes one byte and 256, with 9 bits,
// takes two.
std::size_t GetNumberLength(std::uint64_t value) { return std::max<std::size_t>(1, (std::bit_width(value) + 7) / 8); }

std::size_t GetSizeLength(std::uint64_t size) { return size <= LargestShortSize ? 1 : LongSizeLength; }

// Must agree byte for byte with what WriteSimpleBlock puts after the size field, since both the
// block's and the cluster's size are written from it.
std::uint64_t GetBlockSize(std::uint64_t track, const SmBlock& block) {
    return GetSizeLength(track) + BlockTimeLength + BlockFlagsLength + block.bytes.GetSize();
}

std::size_t GetIdLength(SmElementId id) { return GetNumberLength(static_cast<std::uint32_t>(id)); }

}  // namespace

std::uint64_t SmFrameBytes::GetSize() const {
    std::uint64_t size = lengthPrefixed ? pieces.size() * LengthPrefixLength : 0;
    for (const CmByteSpan piece : pieces) size += piece.size();
    return size;
}

void CmMatroskaEmitter::SetPosition(std::uint64_t position) {
    // The buffered bytes belong before the old position, so they must reach the stream before it
    // seeks.
    Flush();
    mPosition = position;
    if (mOutput == nullptr || HasFailed()) return;
    try {
        mOutput->Seek(static_cast<std::int64_t>(position), NmFile::SmSeekOrigin::Begin);
    } catch (const NmError::CmError& error) {
        mFailure = error.GetDescription();
    }
}

void CmMatroskaEmitter::Flush() {
    WriteToStream(mBuffer);
    mBuffer.clear();
}

void CmMatroskaEmitter::Begin(Id id) {
    PutId(id);
    mOpenElements.push_back(mPosition);
    // The long form reserves eight bytes, so the final size can replace the zero without moving
    // the content.
    PutLongSize(0);
}

void CmMatroskaEmitter::EndElement() {
    const std::uint64_t end = mPosition, sizeField = mOpenElements.back(), size = end - sizeField - LongSizeLength;
    mOpenElements.pop_back();
    // The buffer ends at mPosition, so the size field is still in it if it lies no further back
    // than the buffer is long. With 12 bytes of content the field starts 20 bytes before the end,
    // and 12 is stored there.
    if (end - sizeField <= mBuffer.size()) {
        NmBitStream::Store<std::endian::big>(&mBuffer[mBuffer.size() - (end - sizeField)], LongSizeMarker | size);
        return;
    }
    // The field has already left the buffer. The second SetPosition flushes the new size before it
    // returns to the end.
    SetPosition(sizeField);
    PutLongSize(size);
    SetPosition(end);
}

void CmMatroskaEmitter::WriteEBMLHeader() {
    Begin(Id::EBML);
    WriteUnsigned(Id::EBMLVersion, 1);
    WriteUnsigned(Id::EBMLReadVersion, 1);
    WriteUnsigned(Id::EBMLMaxIDLength, sizeof(Id));
    WriteUnsigned(Id::EBMLMaxSizeLength, LongSizeLength);
    WriteString(Id::DocType, "matroska");
    WriteUnsigned(Id::DocTypeVersion, 2);
    WriteUnsigned(Id::DocTypeReadVersion, 2);
    EndElement();
}

void CmMatroskaEmitter::WriteVoid(std::uint64_t length) {
    const std::uint64_t end = mPosition + length;
    PutId(Id::Void);
    const std::uint64_t rest = end - mPosition;
    // The size field counts towards the total length. A length of 128 gives ID, one size byte and
    // 126 zeros; 129 gives ID, eight size bytes and 120 zeros.
    if (rest - 1 <= LargestShortSize)
        PutSize(rest - 1);
    else
        PutLongSize(rest - LongSizeLength);
    Put(std::vector<std::uint8_t>(end - mPosition));
}

void CmMatroskaEmitter::WriteCluster(std::uint64_t timecode, std::uint64_t track, std::span<const SmBlock> blocks) {
    const std::size_t timecodeLength = GetNumberLength(timecode);
    std::uint64_t size = GetIdLength(Id::Timecode) + GetSizeLength(timecodeLength) + timecodeLength;
    // Block sizes always use the long form, so each block adds a fixed eight bytes here, as in
    // WriteSimpleBlock.
    for (const SmBlock& block : blocks)
        size += GetIdLength(Id::SimpleBlock) + LongSizeLength + GetBlockSize(track, block);
    PutId(Id::Cluster);
    PutLongSize(size);
    WriteUnsigned(Id::Timecode, timecode);
    for (const SmBlock& block : blocks)
        WriteSimpleBlock(track, block.time - static_cast<std::int64_t>(timecode), block);
}

void CmMatroskaEmitter::WriteSimpleBlock(std::uint64_t track, std::int64_t relativeTime, const SmBlock& block) {
    PutId(Id::SimpleBlock);
    PutLongSize(GetBlockSize(track, block));
    // A track number is coded like a size, with the same length marker.
    PutSize(track);
    // Keeps the low two bytes of the two's complement, so a block 1 ms before the timecode is
    // stored as FF FF.
    PutNumber(static_cast<std::uint64_t>(relativeTime), BlockTimeLength);
    PutNumber(block.keyFrame ? KeyFrameFlag : 0, BlockFlagsLength);
    for (const CmByteSpan piece : block.bytes.pieces) {
        if (block.bytes.lengthPrefixed) PutNumber(piece.size(), LengthPrefixLength);
        Put(piece);
    }
}

void CmMatroskaEmitter::WriteUnsigned(Id id, std::uint64_t value) { WriteNumber(id, value, GetNumberLength(value)); }

void CmMatroskaEmitter::WriteNumber(Id id, std::uint64_t value, std::size_t length) {
    PutId(id);
    PutSize(length);
    PutNumber(value, length);
}

void CmMatroskaEmitter::WriteFloat(Id id, double value) {
    WriteNumber(id, std::bit_cast<std::uint64_t>(value), sizeof value);
}

void CmMatroskaEmitter::WriteString(Id id, std::string_view text) {
    WriteBinary(id, {reinterpret_cast<const std::uint8_t*>(text.data()), text.size()});
}

void CmMatroskaEmitter::WriteBinary(Id id, CmByteSpan bytes) {
    PutId(id);
    PutSize(bytes.size());
    Put(bytes);
}

void CmMatroskaEmitter::PutId(Id id) { PutNumber(static_cast<std::uint32_t>(id), GetIdLength(id)); }

// 127 in the short form would be the byte FF, which EBML reserves for an unknown size, so it
// already takes the long form.
void CmMatroskaEmitter::PutSize(std::uint64_t size) {
    if (size <= LargestShortSize)
        PutNumber(ShortSizeMarker | size, 1);
    else
        PutLongSize(size);
}

void CmMatroskaEmitter::PutLongSize(std::uint64_t size) { PutNumber(LongSizeMarker | size, LongSizeLength); }

void CmMatroskaEmitter::PutNumber(std::uint64_t value, std::size_t length) {
    std::uint8_t bytes[sizeof value];
    NmBitStream::Store<std::endian::big>(bytes, value);
    // The number is stored in eight bytes and only its last ones are written: 0x4286 with length 2
    // becomes 42 86. Higher bytes are dropped without notice, so the length must suffice.
    Put(CmByteSpan(bytes).last(length));
}

void CmMatroskaEmitter::Put(CmByteSpan bytes) {
    // Counts before the check for a stream, so that positions and sizes come out the same without
    // one.
    mPosition += bytes.size();
    if (mOutput == nullptr) return;
    const bool isLarge = bytes.size() >= DirectWriteSize;
    // Earlier bytes must go out before a large piece that bypasses the buffer, or the order in the
    // file would change.
    if (isLarge || mBuffer.size() + bytes.size() > BufferSize) Flush();
    if (isLarge)
        WriteToStream(bytes);
    else
        mBuffer.insert(mBuffer.end(), bytes.begin(), bytes.end());
}

void CmMatroskaEmitter::WriteToStream(CmByteSpan bytes) {
    // Without a stream the buffer stays empty, so a flush ends here. After a failure the first
    // cause is kept.
    if (bytes.empty() || HasFailed()) return;
    try {
        mOutput->Write(bytes.data(), bytes.size());
    } catch (const NmError::CmError& error) {
        mFailure = error.GetDescription();
    }
}

}  // namespace NmToolkit
