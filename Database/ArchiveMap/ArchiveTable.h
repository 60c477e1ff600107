// What the archive map knows about one archive table, the results of its queries, and the filters that they take.
//
// All of these are plain values. The facts about a table are copied when it is registered, so that the map never has to
// lock a table or a bank.
#pragma once

#include <cstdint>
#include <list>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "Primitives/Common/Strings.h"
#include "Primitives/TimeStamp/TimeSlice.h"

namespace NmDatabase {

class CmTable;
class ImStorageBank;

// The first and the last record of a column that holds data.
struct SmArchiveColumnRange {
    NmTimeStamp::CmTimeSlice GetRange() const { return {first.GetBegin(), last.GetEnd()}; }

    std::string name;
    NmTimeStamp::CmTimeSlice first;
    std::uint64_t firstMetaData = 0;
    NmTimeStamp::CmTimeSlice last;
    std::uint64_t lastMetaData = 0;
};

struct SmArchiveTable {
    // Returns null if the column holds no data.
    const SmArchiveColumnRange* FindColumn(std::string_view column) const {
        for (const SmArchiveColumnRange& each : columns)
            if (NmCommon::EqualsNoCase(each.name, column)) return &each;
        return nullptr;
    }
    void AddColumn(SmArchiveColumnRange column) {
        slice = slice.Unite(column.GetRange());
        columns.push_back(std::move(column));
    }

    std::shared_ptr<CmTable> table;
    std::string name;
    std::string archiveSource;
    const ImStorageBank* bank = nullptr;  // Only compared, never dereferenced.
    std::string storageId;
    std::uint64_t size = 0;          // bytes
    NmTimeStamp::CmTimeSlice slice;  // Covers all columns; invalid if none holds data.
    // When it was recorded, by the server's clock. The slice follows the camera's clock, which can be wrong.
    NmTimeStamp::CmTimeStamp recordingTime;
    std::vector<SmArchiveColumnRange> columns;
    bool buffering = false;  // It holds buffered records that a commit of the live table must reach.
    bool locked = false;     // A sticker overlaps it.
};

// The archive source is empty for a live table.
struct SmArchiveTableEntry {
    bool operator==(const SmArchiveTableEntry&) const = default;

    std::string name;
    std::string archiveSource;
};

// The times of data that is ahead of the server's clock count as the time of the recording.
struct SmArchiveTableInfo {
    std::string name;
    std::string archiveSource;
    NmTimeStamp::CmTimeStamp dataBegin;
    NmTimeStamp::CmTimeStamp dataEnd;
    std::uint64_t size = 0;  // bytes
    bool locked = false;
};

struct SmArchiveBankUsage {
    std::uint64_t size = 0;        // bytes
    std::uint64_t lockedSize = 0;  // The part of `size` that stickers lock.
};

struct SmArchiveTableSelection {
    // The live table is selected, but some of its archives are not.
    bool incomplete = false;
    std::list<SmArchiveTableEntry> entries;
};

// The option bits of a request to delete a table. Clients send these numbers.
struct SmSelectTables {
    enum : std::uint16_t { Table = 1, ArchivesInSameBank = 2, ArchivesInOtherBanks = 4, IgnoreStickers = 16 };
};

// Accept is called without the map's lock, once for each archive.
class CmArchiveFilter {
public:
    virtual ~CmArchiveFilter() = default;
    virtual bool Accept(const SmArchiveTableInfo& archive) const = 0;
};

class CmCanDeleteArchiveFilter final : public CmArchiveFilter {
public:
    bool Accept(const SmArchiveTableInfo& archive) const override { return !archive.locked; }
};

}  // namespace NmDatabase
