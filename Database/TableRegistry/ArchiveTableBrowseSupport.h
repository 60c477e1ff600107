// The questions that an archive cursor asks the archive map to find its way between a live table and its archives.
//
// A query returns the name of an archive, or an empty string if there is none. Implementations are thread-safe, and a
// cursor calls them with no table's lock held.
#pragma once

#include <cstdint>
#include <limits>
#include <optional>
#include <string>
#include <vector>

#include "Primitives/Thread/ReadWriteLock.h"
#include "Primitives/TimeStamp/TimeSlice.h"

namespace NmDatabase {

// Whether to pass over an archive that only continues the previous archive's record of a state column.
enum class SmContinuations { Include, Skip };

enum class SmSearchFrom { Earliest, Latest };

enum class SmPlayDirection {
    Backward,
    Forward,
    // Forward, for a player that has seen everything: to what was recorded next. When a recording ends, it can move to
    // a gap between earlier ones, and the playing order would lead from there to what the player has seen already.
    Following,
};

// The records of one column that a table holds. The slices are invalid if there are none.
struct SmPlayedTable {
    std::string name;
    NmTimeStamp::CmTimeSlice first, last;
};

// The live table's place among its archives. After a split, its first sequence continues the last one of an archive.
struct SmLivePlace {
    // The end of a table that is being recorded.
    static constexpr auto NotYet = NmTimeStamp::CmTimeStamp::FromTicks(std::numeric_limits<std::int64_t>::max());

    SmPlayedTable table;
    NmTimeStamp::CmTimeSlice firstSequence;
    std::uint64_t firstSequenceMetaData = 0;
    NmTimeStamp::CmTimeStamp end = NotYet;
};

class ImArchiveTableBrowseSupport {
public:
    using CmTimeSlice = NmTimeStamp::CmTimeSlice;
    using CmTimeStamp = NmTimeStamp::CmTimeStamp;

    virtual ~ImArchiveTableBrowseSupport() = default;

    // All cursors of a live table share one lock, which must stay valid until the last of them has released it.
    virtual NmThread::CmReadWriteLock& AcquireBrowseLock(const std::string& liveTable) = 0;
    virtual void ReleaseBrowseLock(const std::string& liveTable) = 0;

    virtual std::string GetFirstArchiveOfColumn(const std::string& liveTable, const std::string& column) = 0;
    virtual std::string GetLastArchiveOfColumn(const std::string& liveTable, const std::string& column) = 0;

    // One query for each move mode: After, Before, Nearest, AtOrBefore and AtOrAfter.
    virtual std::string GetNextArchiveOfColumn(const std::string& liveTable, const std::string& column,
                                               SmContinuations continuations, CmTimeStamp time) = 0;
    virtual std::string GetPreviousArchiveOfColumn(const std::string& liveTable, const std::string& column,
                                                   SmContinuations continuations, CmTimeStamp time) = 0;
    // Returns the live table's name if its first record is nearer than any archived one.
    virtual std::string GetNearestArchiveOfColumn(const std::string& liveTable, const std::string& column,
                                                  CmTimeStamp time, const CmTimeSlice& firstLiveRecord) = 0;
    virtual std::string GetArchiveOfColumnAtOrBefore(const std::string& liveTable, const std::string& column,
                                                     CmTimeStamp time) = 0;
    virtual std::string GetArchiveOfColumnAtOrAfter(const std::string& liveTable, const std::string& column,
                                                    CmTimeStamp time) = 0;

    // Returns an archive that may hold a record of the column that begins in the range, apart from the tables named
    // and their copies in other banks.
    virtual std::string GetArchiveOfColumnInRange(const std::string& liveTable, const std::string& column,
                                                  const CmTimeSlice& range, SmSearchFrom from,
                                                  const std::vector<std::string>& except) = 0;

    // Recordings overlap in time if a clock was set back or a camera repeated pictures. They are played one after
    // another, in the order in which they were recorded, and so are the tables into which each of them is divided. What
    // was recorded later to fill a gap is played there. Of an archive and its copy in another bank, only one is played.
    // Returns the next table that holds records of the column, or one without a name if there is none. Returns nothing
    // if `table` is not known. If `table` is empty, the result is the first table of all, or the last one if the
    // direction is Backward.
    virtual std::optional<SmPlayedTable> GetNeighbourInPlayingOrder(const std::string& column, const std::string& table,
                                                                    SmPlayDirection direction,
                                                                    const SmLivePlace& live) = 0;

    // Splits cut a running record of a state column into adjacent pieces with equal meta data. This returns the slice
    // of all pieces of the record that contains the time, or an invalid slice if no table begins or ends with one.
    virtual CmTimeSlice GetRecordTimeSliceInArchives(const std::string& liveTable, const std::string& column,
                                                     CmTimeStamp time, std::uint64_t metaData,
                                                     const CmTimeSlice& firstLiveRecord,
                                                     std::uint64_t firstLiveMetaData) = 0;
};

}  // namespace NmDatabase
