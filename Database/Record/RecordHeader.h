// The 32 bytes in front of every stored record and sub-record. See doc/database-record.md.
#pragma once

#include <bit>
#include <cstddef>
#include <cstdint>
#include <cstring>
#include <type_traits>

#include "Primitives/TimeStamp/TimeSlice.h"

namespace NmDatabase {

struct SmRecordHeader {
    static constexpr std::size_t Size = 32;

    // Sub-records are not aligned, so a header is always copied in and out. Both need Size bytes at the address.
    static SmRecordHeader Load(const std::uint8_t* bytes) {
        SmRecordHeader header;
        std::memcpy(&header, bytes, Size);
        return header;
    }
    void Store(std::uint8_t* bytes) const { std::memcpy(bytes, this, Size); }

    std::uint64_t GetTotalSize() const { return Size + std::uint64_t{dataSize} + paddingCount; }

    NmTimeStamp::CmTimeStamp begin = NmTimeStamp::CmTimeSlice().GetBegin();
    NmTimeStamp::CmTimeStamp end = NmTimeStamp::CmTimeSlice().GetEnd();
    std::uint64_t flags = 0;
    std::uint32_t dataSize = 0;
    std::uint16_t subRecordCount = 0;
    // Records are aligned to one byte, so new ones have no padding. Readers step over whatever count is stored.
    std::uint8_t paddingCount = 0;
    std::uint8_t reserved = 0;
};

static_assert(sizeof(SmRecordHeader) == SmRecordHeader::Size && std::is_trivially_copyable_v<SmRecordHeader>);
static_assert(std::endian::native == std::endian::little, "The header is stored as it lies in memory.");

}  // namespace NmDatabase
