// The names, headers and entries of a column's files. doc/database-index-files.md describes the index files.
//
// The structures are read and written as they lie in memory. Times are CmTimeStamp ticks.
#pragma once

#include <bit>
#include <cstdint>
#include <string>

#include "Primitives/TimeStamp/TimeSlice.h"

namespace NmDatabase {

static_assert(std::endian::native == std::endian::little, "index files are little-endian");

inline constexpr char PrimaryIndexFileName[] = "pindex.idx";
inline constexpr char CompoundIndexFileName[] = "cindex.idx";
inline std::string GetSecondaryIndexFileName(std::uint32_t number) {
    return "sindex" + std::to_string(number) + ".idx";
}
inline std::string GetBlockFileName(std::uint32_t block) { return "block" + std::to_string(block) + ".blk"; }
inline constexpr char TemporaryBlockSuffix[] = ",tmp";

// The last four bytes of every index file.
inline constexpr char OpenMarker[] = "OPEN";
inline constexpr char ClosedMarker[] = "CLOS";
inline constexpr std::uint32_t MarkerSize = 4;
// Every disk writes at least this many aligned bytes either completely or not at all.
inline constexpr std::uint64_t SectorSize = 512;

// The two times of an entry. It is packed because primary entries are not aligned, so it returns copies.
struct [[gnu::packed]] SmIndexTimes {
    using CmTimeStamp = NmTimeStamp::CmTimeStamp;

    static SmIndexTimes Of(const NmTimeStamp::CmTimeSlice& slice) {
        return {slice.GetBegin().GetTicks(), slice.GetEnd().GetTicks()};
    }
    CmTimeStamp GetBegin() const { return CmTimeStamp::FromTicks(beginTicks); }
    CmTimeStamp GetEnd() const { return CmTimeStamp::FromTicks(endTicks); }
    NmTimeStamp::CmTimeSlice GetSlice() const { return {GetBegin(), GetEnd()}; }
    void SetBegin(CmTimeStamp time) { beginTicks = time.GetTicks(); }
    void SetEnd(CmTimeStamp time) { endTicks = time.GetTicks(); }
    bool operator==(const SmIndexTimes& other) const { return GetSlice() == other.GetSlice(); }

    std::uint64_t beginTicks = 0;
    std::uint64_t endTicks = 0;
};

struct SmPrimaryHeader {
    std::uint32_t recordCount = 0;
    std::uint32_t count = 0;
};

// One secondary index file.
struct SmPrimaryEntry {
    bool operator==(const SmPrimaryEntry&) const = default;

    std::uint32_t secondaryNumber = 0;
    SmIndexTimes times;
};

struct SmSecondaryHeader {
    std::uint32_t count = 0;
};

// One record.
struct SmSecondaryEntry {
    bool operator==(const SmSecondaryEntry&) const = default;

    SmIndexTimes times;
    std::uint64_t flags = 0;
    std::uint32_t blockNumber = 0;
    std::uint32_t beginOffset = 0;
    std::uint32_t endOffset = 0;
    std::uint32_t subRecordCount = 0;
};

struct SmCompoundHeader {
    // Files of the old form begin with their count instead, which is never negative.
    static constexpr std::int32_t CurrentVersion = -1;

    std::int32_t version = CurrentVersion;
    std::uint32_t count = 0;
};

// One block file.
struct SmCompoundEntry {
    bool operator==(const SmCompoundEntry&) const = default;

    std::uint32_t blockNumber = 0;
    std::uint32_t validDataSize = 0;
    SmIndexTimes times;
};

struct SmOldCompoundEntry {
    std::uint32_t blockNumber = 0;
    SmIndexTimes times;
};

static_assert(sizeof(SmPrimaryHeader) == 8 && sizeof(SmPrimaryEntry) == 20);
static_assert(sizeof(SmSecondaryHeader) == 4 && sizeof(SmSecondaryEntry) == 40);
static_assert(sizeof(SmCompoundHeader) == 8 && sizeof(SmCompoundEntry) == 24 && sizeof(SmOldCompoundEntry) == 20);

// The size of an index file without entries.
template <class Header>
inline constexpr std::uint64_t EmptyIndexSize = sizeof(Header) + MarkerSize;

}  // namespace NmDatabase
