/*
 * Puts the CRC-32 of a file at its end, inside an XML comment of fixed length, and compares it
 * later. Writing and checking both build the comment with ComputeChecksum, so a check is one
 * comparison of texts. The sum covers just the bytes in front of the comment, so the size is taken
 * before appending, and Length is subtracted when checking.
 */
#include "Database/Formats/CacheFileChecksum.h"

#include <algorithm>
#include <array>
#include <boost/crc.hpp>
#include <cstdint>
#include <cstdio>
#include <string>
#include <vector>

#include "Primitives/File/RandomAccessFile.h"

namespace NmDatabase {
namespace {

constexpr std::string_view Begin = "\n<!-- crc32 ", End = " -->";
// 12 + 8 + 4 = 24 bytes, including the line feed that Begin starts with.
constexpr std::size_t Digits = 8, Length = Begin.size() + Digits + End.size();

std::string ComputeChecksum(const NmFile::CmRandomAccessFile& file, std::uint64_t size) {
    std::vector<char> buffer(256 * 1024);
    boost::crc_32_type crc;
    for (std::uint64_t at = 0; at < size;) {
        const std::size_t count = file.ReadAt(at, buffer.data(), std::min<std::uint64_t>(buffer.size(), size - at));
        // A short read only advances by its count, but an empty one would repeat forever.
        if (count == 0) break;
        crc.process_bytes(buffer.data(), count);
        at += count;
    }
    // snprintf also writes a terminating zero.
    std::array<char, Digits + 1> digits;
    std::snprintf(digits.data(), digits.size(), "%08x", static_cast<unsigned>(crc.checksum()));
    return std::string(Begin) + digits.data() + std::string(End);
}

}  // namespace

bool IsChecksum(std::string_view text) {
    return text.size() == Length && text.starts_with(Begin) && text.ends_with(End);
}

void AppendChecksum(const NmFile::CmFile& file) {
    const NmFile::CmRandomAccessFile opened(file.GetPath(), NmFile::SmOpenMode::OpenExisting,
                                            NmFile::SmAccess::ReadWrite);
    const std::uint64_t size = opened.GetSize();
    const std::string text = ComputeChecksum(opened, size);
    opened.WriteAt(size, text.data(), text.size());
    opened.Sync();
}

void VerifyChecksum(const NmFile::CmFile& file) {
    const NmFile::CmRandomAccessFile opened(file.GetPath(), NmFile::SmOpenMode::OpenExisting, NmFile::SmAccess::Read);
    const std::uint64_t size = opened.GetSize();
    if (size < Length) return;
    std::string stored(Length, '\0');
    stored.resize(opened.ReadAt(size - Length, stored.data(), Length));
    if (IsChecksum(stored) && stored != ComputeChecksum(opened, size - Length))
        NM_THROW(NmError::CmError, "The checksum of '" + file.GetPath() + "' does not fit its content!");
}

}  // namespace NmDatabase
