/*
 * Packs properties and whole files into memory buffers and unpacks them again. A chunk starts with
 * its type as a 32-bit big-endian number, followed by strings that each have their length in
 * front; in a file chunk the raw content follows the name and runs to the end. Writers allocate
 * the exact size first, fill the buffer and finish with SetSize, which rewinds it for reading.
 * Parsers use a reader of their own, so they leave the chunk's read position alone.
 */
#include "Database/Chunks/Chunk.h"

#include <algorithm>
#include <cctype>
#include <cstring>
#include <limits>
#include <string_view>

#include "Database/Storage/DatabaseStorage.h"
#include "Database/Storage/Retry.h"
#include "Primitives/BitStream/ByteReader.h"
#include "Primitives/File/RandomAccessFile.h"

namespace NmDatabase {
namespace {

using NmBitStream::CmBigEndianReader;
using NmError::CmError;
using NmFile::CmFileError;

// Being 64 bits wide, it keeps the size calculations below in 64 bits as well.
constexpr std::uint64_t NumberSize = sizeof(std::uint32_t);

// Rejects what does not fit in 32 bits: a length of 4294967296 would otherwise be stored as 0. The
// result of Write is ignored, so the caller must have allocated enough room.
void PutNumber(CmChunk& chunk, std::uint64_t number) {
    if (number > std::numeric_limits<std::uint32_t>::max())
        NM_THROW(NmError::CmIntegrityError, "String is too long for a chunk!",
                 NmError::CmIntegrityErrorCode::OutOfRange);
    const auto bytes = NmBitStream::ConvertByteOrder<std::endian::big>(static_cast<std::uint32_t>(number));
    chunk.Write(&bytes, sizeof bytes);
}

void PutString(CmChunk& chunk, const std::string& string) {
    PutNumber(chunk, string.size());
    chunk.Write(string.data(), string.size());
}

// Also returns false if the chunk is too short to hold a type.
bool ReadType(CmBigEndianReader& reader, SmChunkType expected) {
    std::uint32_t type = 0;
    return reader.Read(type) && SmChunkType{type} == expected;
}

// The view points into the chunk's buffer, so copy the string before the chunk is changed or
// freed.
bool ReadString(CmBigEndianReader& reader, std::string_view& string) {
    std::uint32_t size = 0;
    return reader.Read(size) && reader.ReadString(size, string);
}

// Both slash and backslash separate components, as everywhere in NmFile.
bool StaysBelowDirectory(std::string_view name) {
    // "C:" at the start would select a drive instead of a path below the directory. The cast is
    // needed because isalpha is undefined for negative char values.
    const bool namesDrive = name.size() >= 2 && name[1] == ':' && std::isalpha(static_cast<unsigned char>(name[0]));
    // System calls end a path at the first null character, so the name opened would differ from
    // the name checked.
    if (namesDrive || name.find('\0') != std::string_view::npos) return false;
    // Takes one component per round. "a/b.txt" passes "a" at depth 1 and ends with "b.txt" at
    // depth 2.
    for (int depth = 1; depth <= CmFileChunk::MaxDepth; ++depth) {
        const std::size_t end = name.find_first_of("/\\");
        const std::string_view component = name.substr(0, end);
        // An empty first component means an absolute path such as "/a". Later empty ones, as in
        // "a//b", are accepted but count towards the depth.
        if (component == ".." || (component.empty() && depth == 1)) return false;
        // The last component has to name a file, so "a/" and "a/." are refused.
        if (end == std::string_view::npos) return !component.empty() && component != ".";
        name.remove_prefix(end + 1);
    }
    // Reached when the name has more than MaxDepth components.
    return false;
}

}  // namespace

std::size_t CmChunk::Read(void* buffer, std::size_t count, std::uint32_t) {
    // Reads at most what is left, so the result is 0 at the end. The subtraction needs
    // mReadPosition to be no greater than mSize.
    count = std::min(count, mSize - mReadPosition);
    // The buffer is null when the capacity is 0, and memcpy must not get a null pointer even for
    // zero bytes.
    if (count != 0) std::memcpy(buffer, mData.get() + mReadPosition, count);
    mReadPosition += count;
    return count;
}

std::size_t CmChunk::Write(const void* data, std::size_t count, std::uint32_t) {
    // Clips instead of failing: with capacity 10 and position 8, writing 5 bytes stores 2 and
    // returns 2.
    count = std::min(count, mCapacity - mWritePosition);
    if (count != 0) std::memcpy(mData.get() + mWritePosition, data, count);
    mWritePosition += count;
    mSize = std::max(mSize, mWritePosition);
    return count;
}

void CmChunk::Allocate(std::uint64_t capacity) {
    // Free the old buffer before allocating the new one, so that a dump never holds two files in memory.
    mData.reset();
    // Cleared before the allocation, so that a chunk is empty but consistent if the allocation
    // throws. The capacity is set only after it has succeeded.
    mCapacity = mSize = mReadPosition = mWritePosition = 0;
    if (capacity != 0) mData = std::make_unique_for_overwrite<std::uint8_t[]>(capacity);
    mCapacity = capacity;
}

// Needed after the buffer was filled directly through GetData, which does not move the size. Both
// positions return to the start.
void CmChunk::SetSize(std::uint64_t size) {
    if (size > mCapacity)
        NM_THROW(NmError::CmIntegrityError, "Chunk size exceeds its capacity!",
                 NmError::CmIntegrityErrorCode::OutOfRange);
    mSize = size;
    mReadPosition = mWritePosition = 0;
}

SmChunkType CmChunk::GetType() const {
    std::uint32_t number = 0;
    if (!CmBigEndianReader(GetData(), GetSize()).Read(number))
        NM_THROW(CmError, "Error getting type of chunk. The chunk is not a valid chunk!");
    const SmChunkType type{number};
    if (type != SmChunkType::File && type != SmChunkType::Property)
        NM_THROW(CmError, "Error getting type of chunk. The chunk type is unknown!");
    return type;
}

void CmPropertyChunk::SetKeyAndValue(CmChunk& chunk, const std::string& key, const std::string& value) {
    // Room for three numbers, the type and two lengths. Key "ab" and value "xyz" take 12 + 2 + 3 =
    // 17 bytes.
    chunk.Allocate(3 * NumberSize + key.size() + value.size());
    PutNumber(chunk, static_cast<std::uint32_t>(SmChunkType::Property));
    PutString(chunk, key);
    PutString(chunk, value);
    // The size does not change here; the call is made to rewind the positions.
    chunk.SetSize(chunk.GetSize());
}

// Returns copies, so the pair does not depend on the chunk. Bytes after the value are ignored.
std::pair<std::string, std::string> CmPropertyChunk::GetKeyAndValue(const CmChunk& chunk) {
    CmBigEndianReader reader(chunk.GetData(), chunk.GetSize());
    if (!ReadType(reader, SmChunkType::Property))
        NM_THROW(CmError, "Error getting key and value of property chunk. The chunk is not a valid property chunk!");
    std::string_view key, value;
    if (!ReadString(reader, key) || !ReadString(reader, value))
        NM_THROW(CmError, "Error getting key and value of property chunk!");
    return {std::string(key), std::string(value)};
}

void CmFileChunk::ReadFromFile(CmChunk& chunk, const NmFile::CmDirectory& directory, const NmFile::CmFile& file,
                               const SmBlockFileSettings& settings) {
    const NmFile::CmFile source = directory + file;
    const std::string name = file.GetPath();
    const auto fail = [&] {
        NM_THROW(CmFileError, "Error reading file into chunk. Reading from file '" + source.GetPath() + "'!",
                 CmFileError::ReadFile);
    };
    // The type, the name's length and the name come before the content. For "a/b.txt" that is 8 +
    // 7 = 15 bytes, so the content starts at offset 15.
    const std::uint64_t headerSize = 2 * NumberSize + name.size(), contentSize = source.GetSize();
    if (!source.IsRegular()) fail();  // Opening a pipe would wait forever.

    chunk.Allocate(headerSize + contentSize);
    PutNumber(chunk, static_cast<std::uint32_t>(SmChunkType::File));
    PutString(chunk, name);
    NmFile::CmRandomAccessFile input(source.GetPath(), NmFile::SmOpenMode::OpenExisting, NmFile::SmAccess::Read);
    input.SetTransferLimits(settings.chunkFiles.read, 0);
    // Reads straight into the buffer behind the header, without a second copy. A file that has
    // shrunk since its size was taken gives a short read and fails; if it has grown, the extra
    // bytes are left out.
    if (input.ReadAt(0, chunk.GetData() + headerSize, contentSize) != contentSize) fail();
    chunk.SetSize(headerSize + contentSize);
}

void CmFileChunk::WriteToFile(const CmChunk& chunk, const NmFile::CmDirectory& directory,
                              const SmBlockFileSettings& settings) {
    CmBigEndianReader reader(chunk.GetData(), chunk.GetSize());
    if (!ReadType(reader, SmChunkType::File))
        NM_THROW(CmFileError, "Error writing chunk to file. The given chunk is not a valid file chunk!",
                 CmFileError::WriteFile);
    std::string_view name;
    // The name comes from the chunk, so it is checked before a path is built or anything on disk
    // is touched.
    if (!ReadString(reader, name) || !StaysBelowDirectory(name))
        NM_THROW(CmFileError, "Error writing chunk to file. The given chunk does not contain a valid file name!",
                 CmFileError::WriteFile);

    const NmFile::CmFile target = directory + NmFile::CmFile(std::string(name));
    const NmFile::CmDirectory folder(target.GetDirectoryPath());
    if (!CmDatabaseStorage::DirectoryExists(folder)) RetryWithDelay([&] { folder.Make(/*recursive=*/true); });
    NmFile::CmRandomAccessFile output(target.GetPath(), NmFile::SmOpenMode::CreateOrReplace, NmFile::SmAccess::Write);
    output.SetTransferLimits(0, settings.chunkFiles.write);
    // An empty file has no bytes to write, but opening it has already created it or emptied an
    // existing one.
    if (!reader.IsAtEnd()) output.WriteAt(0, reader.GetRest().data(), reader.GetRemaining());
    output.StartWriteBack();
    output.Close();
}

}  // namespace NmDatabase
