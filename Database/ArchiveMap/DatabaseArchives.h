// The archive map as retention sees it: the archives of one bank, over all live tables.
//
// For space, archives go by their places in the order of recording, so wrong clocks push out nothing. For their age,
// their arrival or their own times count, whichever are earlier. See Table/RecordingOrder.h.
//
// Thread-safe. The results are snapshots, and nothing here touches the disk or fails.
#pragma once

#include <cstdint>
#include <list>
#include <optional>

#include "Database/ArchiveMap/ArchiveTable.h"
#include "Database/Table/RecordingOrder.h"

namespace NmDatabase {

class ImDatabaseArchives {
public:
    virtual ~ImDatabaseArchives() = default;

    struct SmEarliest {
        NmTimeStamp::CmTimeStamp recordingPlace;
        NmTimeStamp::CmTimeStamp begin;  // Of a period. It can be that of another archive.
    };
    // Returns nothing if the bank has no archive.
    virtual std::optional<SmEarliest> GetEarliestInBank(const ImStorageBank* bank) const = 0;
    // Returns the latest arrival of all banks before the time, or nothing if there is none.
    virtual std::optional<NmTimeStamp::CmTimeStamp> GetNewestArrival(NmTimeStamp::CmTimeStamp before) const = 0;
    // Returns the accepted archives that were recorded first and together reach the byte amount, followed by further
    // accepted ones whose period begins before `olderThan`. A null filter accepts every archive.
    virtual std::list<SmArchiveTableInfo> GetArchivesToFreeSpace(const ImStorageBank* bank, std::uint64_t bytes,
                                                                 NmTimeStamp::CmTimeStamp olderThan,
                                                                 const CmArchiveFilter* filter) const = 0;
    virtual std::list<SmArchiveTableInfo> GetArchivesOlderThan(const ImStorageBank* bank,
                                                               NmTimeStamp::CmTimeSpan maximumAge) const = 0;
};

}  // namespace NmDatabase
