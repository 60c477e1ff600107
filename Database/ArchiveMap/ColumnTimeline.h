// One column of a time line: the tables that hold records of it, in playing order, the live one last.
//
// Splits cut a running record of a state column into pieces, one for each table. All of them have the same meta data,
// and each begins where the one before it ends. For each table, the object knows where its first record begins.
//
// It borrows the archives, and is made again when they change. The live table is set before each question.
// Not thread-safe. Nothing throws.
#pragma once

#include <cstddef>
#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "Database/ArchiveMap/ArchiveTable.h"

namespace NmDatabase {

struct SmPlacedArchive {
    const SmArchiveTable* archive;
    SmPlayingPlace place;
};

class CmColumnTimeline {
public:
    using CmTimeSlice = NmTimeStamp::CmTimeSlice;
    using CmTimeStamp = NmTimeStamp::CmTimeStamp;

    // The archives are in playing order.
    CmColumnTimeline(const std::vector<SmPlacedArchive>& archives, const SmBrowsedColumn& column);

    bool IsOf(const SmBrowsedColumn& column) const {
        return mRecorded == column.recorded && NmCommon::EqualsNoCase(mColumn, column.live.name);
    }
    void SetLive(const SmBrowsedColumn& column, const SmPlayingPlace& place);

    // See ImArchiveTableBrowseSupport. Without a recording, all count.
    std::vector<SmPlayedTable> FindTablesAt(CmTimeStamp time, std::optional<std::size_t> recording) const;
    // The place before all tables is NoPlace, and so is that after them.
    static constexpr std::size_t NoPlace = static_cast<std::size_t>(-1);
    SmPlayedTable FindNeighbour(std::size_t place, SmPlayDirection direction) const;
    // Returns what was recorded next to a table of that place, after it or before it.
    SmPlayedTable FindRecorded(CmTimeStamp recordingPlace, SmPlayDirection direction) const;
    SmWholeRecord FindWholeRecord(std::size_t place, const CmTimeSlice& piece) const;

private:
    struct SmEntry {
        const std::string* table;
        CmTimeStamp recordingPlace;
        SmPlayingPlace place;
        const SmArchiveColumnRange* records;
        std::size_t begin;  // The entry in which the first record begins.
    };

    void Add(SmEntry entry, bool isEmpty);
    SmPlayedTable Describe(std::size_t entry) const;
    // Returns the first entry at the place or after it.
    std::size_t Find(std::size_t place) const;
    // These tell where the last record of the entry begins, and where it ends.
    std::size_t FindBeginOfLast(std::size_t entry) const;
    std::size_t FindEndOfLast(std::size_t entry) const;
    CmTimeStamp FindWholeEnd(std::size_t entry) const;
    std::size_t FindPieceAt(std::size_t entry, CmTimeStamp time) const;
    bool HasNew(std::size_t entry) const;
    std::size_t FindEntry(CmTimeStamp recordingPlace, SmPlayDirection direction) const;

    const std::string mColumn;
    const SmRecordedSpan mRecorded;
    const bool mIsState;
    std::vector<SmEntry> mEntries;
    std::size_t mArchives = 0;  // How many of the entries are archives.
    std::string mLiveTable;
    SmArchiveColumnRange mLiveRecords;
    // The archives in which a record begins, in the order of their first record, with the greatest end up to each. So
    // every search starts by bisection, although they may overlap.
    struct SmBegun {
        std::size_t entry;
        CmTimeStamp greatestEnd;
    };
    std::vector<SmBegun> mByBegin;
};

}  // namespace NmDatabase
