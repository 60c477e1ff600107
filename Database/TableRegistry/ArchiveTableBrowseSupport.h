// The questions that an archive cursor asks the archive map to find its way through a live table and its archives.
//
// Tables that follow each other without a gap are one recording. Recordings are played whole, in the order of their
// start times, and the live one last. If a clock was set back, they overlap in time. While a cursor goes on from a
// search, the recordings that begin meanwhile follow the one that was live then.
//
// The map knows the archives, and the cursor describes the live table with each question. Implementations are
// thread-safe, and a cursor calls them with no table's lock held.
#pragma once

#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <optional>
#include <string>
#include <utility>
#include <vector>

#include "Database/Table/ImTableReadCursor.h"
#include "Primitives/Thread/ReadWriteLock.h"
#include "Primitives/TimeStamp/TimeSlice.h"

namespace NmDatabase {

enum class SmPlayDirection { Backward, Forward };

// Covering stands for the current recording, if that covers the time.
enum class SmRecordings { All, Current, Covering };

// Only the tables are played whose place lies between the two. Exports go through a time line in such parts.
struct SmRecordedSpan {
    using CmTimeStamp = NmTimeStamp::CmTimeStamp;
    using CmPlaces = std::pair<CmTimeStamp, CmTimeStamp>;

    bool operator==(const SmRecordedSpan&) const = default;
    bool Contains(CmTimeStamp recordingPlace) const {
        const auto contains = [recordingPlace](const CmPlaces& recordingPlaces) {
            return recordingPlaces.first <= recordingPlace && recordingPlace <= recordingPlaces.second;
        };
        return contains({first, last}) && (parts.empty() || std::ranges::any_of(parts, contains));
    }

    CmTimeStamp first{NmTimeStamp::SmStampKind::Minimum}, last{NmTimeStamp::SmStampKind::Maximum};
    std::vector<CmPlaces> parts = {};  // If there are any, only tables whose place lies in one of them.
    // For a cursor that replaces another one, because tables were split, moved or deleted. It starts where that one
    // was.
    std::optional<NmInterface::SmCursorPlace> start = {};
};

// The first and the last record of a column. The slices are invalid if there are none.
struct SmArchiveColumnRange {
    NmTimeStamp::CmTimeSlice GetRange() const { return {first.GetBegin(), last.GetEnd()}; }
    bool IsSingleRecord() const { return first.GetBegin() == last.GetBegin(); }

    std::string name;
    NmTimeStamp::CmTimeSlice first;
    std::uint64_t firstMetaData = 0;
    NmTimeStamp::CmTimeSlice last;
    std::uint64_t lastMetaData = 0;
};

// The column that a question is about, and what the map cannot know about the live table.
struct SmBrowsedColumn {
    bool isState = false;  // Splits cut its records into pieces, which have the same meta data.
    SmRecordedSpan recorded;
    NmTimeStamp::CmTimeStamp searchedAt{NmTimeStamp::SmStampKind::Maximum};  // See SmCursorPlace.
    std::string liveTable;
    NmTimeStamp::CmTimeStamp liveRecordingPlace;
    NmTimeStamp::CmTimeSlice liveSlice;  // The media's, or the whole table's if it has none.
    SmArchiveColumnRange live;           // Its name is that of the column.
    // For the recorded sequences, the column whose records they hold. A split can leave one that holds none.
    std::string media = {};
    bool liveHasMedia = true;
};

// A split or a move to another bank gives records another table, but of the same place.
struct SmTableKey {
    std::string name;  // Empty if there is no such table.
    NmTimeStamp::CmTimeStamp recordingPlace;
};

// A table that holds records of the column.
struct SmPlayedTable : SmTableKey {
    using CmTimeStamp = NmTimeStamp::CmTimeStamp;

    NmTimeStamp::CmTimeSlice first, last;
    bool continues = false;    // The first record is the rest of one that has begun in another table.
    CmTimeStamp end;           // The end of the whole last record, which can continue in another table.
    std::ptrdiff_t place = 0;  // In playing order, counted from the current table.
};

struct SmWholeRecord {
    NmTimeStamp::CmTimeSlice slice;
    SmPlayedTable begin;  // The table in which it begins.
};

class ImArchiveTableBrowseSupport {
public:
    using CmTimeSlice = NmTimeStamp::CmTimeSlice;
    using CmTimeStamp = NmTimeStamp::CmTimeStamp;

    virtual ~ImArchiveTableBrowseSupport() = default;

    // All cursors of a live table share one lock, which must stay valid until the last of them has released it.
    virtual NmThread::CmReadWriteLock& AcquireBrowseLock(const std::string& liveTable) = 0;
    virtual void ReleaseBrowseLock(const std::string& liveTable) = 0;

    // Returns the tables among which is the one with the nearest record, on each side of the time.
    virtual std::vector<SmPlayedTable> FindTablesAt(const SmBrowsedColumn& column, CmTimeStamp time,
                                                    const SmTableKey& current, SmRecordings recordings) = 0;
    // Returns the table in which the next record begins, for a cursor at the last record of the table. With Backward,
    // it returns that of the previous record, for a cursor at the first one. An empty name stands for the place before
    // or after everything. If the table was deleted, the neighbour is what was recorded next to it.
    virtual SmPlayedTable FindNeighbour(const SmBrowsedColumn& column, const SmTableKey& table,
                                        SmPlayDirection direction) = 0;
    // Joins the pieces of a record. The piece is the first or the last record of the table.
    virtual SmWholeRecord FindWholeRecord(const SmBrowsedColumn& column, const SmTableKey& table,
                                          const CmTimeSlice& piece) = 0;
};

}  // namespace NmDatabase
