// What the archive map knows about one archive table, the results of its queries, and the filters that they take.
//
// All of these are plain values. The facts about a table are copied when it is registered, so that the map never has to
// lock a table or a bank.
#pragma once

#include <cstddef>
#include <cstdint>
#include <list>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "Database/ColumnBank/ColumnNames.h"
#include "Database/TableRegistry/ArchiveTableBrowseSupport.h"
#include "Primitives/Common/Strings.h"
#include "Primitives/TimeStamp/TimeSlice.h"

namespace NmDatabase {

class CmTable;
class ImStorageBank;

// A key of the meta data; see OwnKeyPrefix. It has a value if the table was split off only because a recorder opened it
// again, or after a crash. Then it can be part of the camera's newest hour; see CmArchiveMap::GetNewestHour.
inline constexpr char ReopenedKey[] = "table:reopened";

// Where a table is played. Copies of an archive have the same place.
struct SmPlayingPlace {
    std::size_t number = 0;     // In playing order.
    std::size_t recording = 0;  // Equal for the tables of one recording.
};

// A table in the order of recording.
struct SmRecordedTable {
    NmTimeStamp::CmTimeStamp recordingPlace;  // See RecordingOrder.h.
    NmTimeStamp::CmTimeSlice slice;           // From its first picture to the end of its last sequence.
    NmTimeStamp::CmTimeStamp lastRecord;      // The start of the last one.
};

struct SmArchiveTable {
    // Returns null if the column holds no data.
    const SmArchiveColumnRange* FindColumn(std::string_view column) const {
        for (const SmArchiveColumnRange& each : columns)
            if (NmCommon::EqualsNoCase(each.name, column)) return &each;
        return nullptr;
    }
    // Returns the time of the media, or the whole slice if there are none. It tells whether two tables follow each
    // other.
    NmTimeStamp::CmTimeSlice GetMediaSlice() const {
        const SmArchiveColumnRange* const media = FindColumn(MediaColumnName);
        return media != nullptr ? media->GetRange() : slice;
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
    // See RecordingOrder.h. The slice follows the camera's clock, which can be wrong.
    NmTimeStamp::CmTimeStamp recordingPlace;
    bool isPlaceStored = true;  // Versions that knew no places have not stored any.
    NmTimeStamp::CmTimeStamp arrival;
    std::vector<SmArchiveColumnRange> columns;
    bool isReopened = false;  // See ReopenedKey.
    bool buffering = false;   // It holds buffered records that a commit of the live table must reach.
    bool locked = false;      // A sticker overlaps it.
    SmPlayingPlace place;     // Set by the timeline before it is needed.
};

// The archive source is empty for a live table.
struct SmArchiveTableEntry {
    bool operator==(const SmArchiveTableEntry&) const = default;

    std::string name;
    std::string archiveSource;
};

struct SmArchiveTableInfo {
    std::string name;
    std::string archiveSource;
    // From its first record to its last, by the server's clock or by the camera's, whichever is earlier.
    NmTimeStamp::CmTimeSlice period;
    NmTimeStamp::CmTimeStamp lastArrival;  // By the server's clock.
    std::uint64_t size = 0;                // bytes
    bool locked = false;
    bool isReopened = false;  // See ReopenedKey.
    NmTimeStamp::CmTimeStamp recordingPlace;
};

// What a live table holds, and when its first and last records arrived. Without records, the slices are invalid.
struct SmLivePart {
    NmTimeStamp::CmTimeSlice media, arrivals;
    std::uint64_t size = 0;  // bytes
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
    // Returns what the archive counts towards the amount of bytes that is wanted.
    virtual std::uint64_t GetFreedBytes(const SmArchiveTableInfo& archive) const { return archive.size; }
};

class CmCanDeleteArchiveFilter final : public CmArchiveFilter {
public:
    bool Accept(const SmArchiveTableInfo& archive) const override { return !archive.locked; }
};

}  // namespace NmDatabase
