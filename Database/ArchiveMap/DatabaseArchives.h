// The archive map as retention sees it: the archives of one bank, over all live tables.
//
// For space, archives go in the order in which this server has recorded them, because a camera with a wrong clock must
// not push out what others have recorded. For their age, the earlier of that time and their own times counts.
//
// Thread-safe. The results are snapshots, and nothing here touches the disk or fails.
#pragma once

#include <cstdint>
#include <list>
#include <optional>

#include "Database/ArchiveMap/ArchiveTable.h"

namespace NmDatabase {

class ImDatabaseArchives {
public:
    virtual ~ImDatabaseArchives() = default;

    struct SmAges {
        NmTimeStamp::CmTimeStamp oldest;  // When the first archive was recorded.
        NmTimeStamp::CmTimeStamp period;  // The earliest begin of a period. It can be that of another archive.
    };
    // Returns nothing if the bank has no archive.
    virtual std::optional<SmAges> GetAgesInBank(const ImStorageBank* bank) const = 0;
    // Returns when the last archive of all banks was recorded before the time, or nothing if there is none.
    virtual std::optional<NmTimeStamp::CmTimeStamp> GetNewestArrival(NmTimeStamp::CmTimeStamp before) const = 0;
    // Returns the accepted archives that were recorded first and together reach the byte amount, followed by further
    // accepted ones whose period begins before `olderThan`. A null filter accepts every archive.
    virtual std::list<SmArchiveTableInfo> GetArchivesToFreeSpace(const ImStorageBank* bank, std::uint64_t bytes,
                                                                 NmTimeStamp::CmTimeStamp olderThan,
                                                                 const CmArchiveFilter* filter) const = 0;
    virtual std::list<SmArchiveTableInfo> GetArchivesOlderThan(const ImStorageBank* bank,
                                                               NmTimeStamp::CmTimeSpan maximumAge) const = 0;
};

// Returns the current time minus the span, or the minimum time stamp if the span reaches back further than that.
inline NmTimeStamp::CmTimeStamp GetTimeAgo(NmTimeStamp::CmTimeSpan span) {
    const NmTimeStamp::CmTimeStamp now(NmTimeStamp::SmStampKind::Now);
    const NmTimeStamp::CmTimeStamp minimum(NmTimeStamp::SmStampKind::Minimum);
    return span < now - minimum ? now - span : minimum;
}

}  // namespace NmDatabase
