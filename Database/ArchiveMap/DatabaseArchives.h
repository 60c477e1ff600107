// The archive map as retention sees it: the archives of one bank, over all live tables and oldest first.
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

    // Returns nothing if the bank holds no archives.
    virtual std::optional<NmTimeStamp::CmTimeStamp> GetEarliestArchiveTimeOfBank(const ImStorageBank* bank) const = 0;
    // Returns the oldest accepted archives that together reach the byte amount, followed by further accepted ones that
    // begin before `olderThan`. A null filter accepts every archive.
    virtual std::list<SmArchiveTableInfo> GetArchivesToFreeSpace(const ImStorageBank* bank, std::uint64_t bytes,
                                                                 NmTimeStamp::CmTimeStamp olderThan,
                                                                 const CmArchiveFilter* filter) const = 0;
    // Returns the archives that begin earlier than `maximumAge` before now.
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
