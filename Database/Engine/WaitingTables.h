// The tables of the banks that nobody can use yet: they wait until their bank is complete, for the next disk
// check, or for their repair. Code that deletes recordings, or reports that there are none, must ask here too.
//
// A table that waits for its repair is a folder that recovery has moved aside. It becomes an archive of the camera
// whose records it holds.
//
// Thread-safe. No other lock is taken inside, and nothing touches a disk.
#pragma once

#include <cstddef>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "Database/Bank/RepairInfo.h"
#include "Database/Table/NameOrder.h"
#include "Primitives/File/Directory.h"
#include "Primitives/Lock/PlainLock.h"
#include "Primitives/Thread/Deadline.h"
#include "Primitives/TimeStamp/TimeStamp.h"

namespace NmDatabase {

class CmTable;

enum class SmTableWait {
    ForBank,       // The bank is not complete yet.
    ForDiskCheck,  // The next disk check tries to bring the table into use.
    ForRepair,
    Unreadable,  // Only a server that may write can do something about it.
};

struct SmWaitingTable {
    SmTableWait wait = SmTableWait::ForDiskCheck;
    std::string camera{};                    // Only for an archive or a repair. Empty if the folder does not tell.
    std::shared_ptr<CmTable> open{};         // Only for a table that has lost its name to one of another bank.
    std::shared_ptr<SmRepairInfo> repair{};  // While it is being repaired.
    unsigned failures = 0;                   // So many repairs have failed.
    NmThread::CmDeadline nextRepair = NmThread::CmDeadline::ExactlyAfter({});
};

struct SmRepair {
    NmFile::CmDirectory folder;
    std::string camera;
    std::shared_ptr<SmRepairInfo> info;  // Asks to stop if the table is no longer wanted.
    unsigned failures = 0;
    bool beginsBatch = false;
};

// Counts the repairs since the last time when there was none. Those that have failed once are not waited for.
struct SmRepairProgress {
    std::size_t done = 0, left = 0;
    NmTimeStamp::CmTimeStamp beginTime;
};

enum class SmRepairEnd { Done, Failed, Stopped };

class CmWaitingTables {
public:
    using CmDirectory = NmFile::CmDirectory;
    using CmTables = CmNameMap<SmWaitingTable>;

    void Add(const CmDirectory& bank, const std::string& name, SmWaitingTable table);
    // Both stop the repairs that are under way. Such a repair may still use its folder as long as the folder's name is
    // reserved.
    void Remove(const CmDirectory& bank, const std::string& name);
    void RemoveBank(const CmDirectory& bank);

    CmTables GetTables(const CmDirectory& bank, SmTableWait wait) const;
    // Returns true if the table waits for its bank or for the next disk check.
    bool HasTable(const std::string& name) const;
    // Returns true if there is such a live table in a bank that is not complete yet.
    bool IsArriving(const std::string& name) const;
    // Returns the folders that wait for a repair and hold records of the camera.
    std::vector<CmDirectory> FindRepairs(const std::string& camera) const;

    // --- For CmTableRepair ---

    std::vector<CmDirectory> GetBanks() const;
    // Returns nothing if all tables of the bank are done, are under repair or wait for another attempt.
    std::optional<SmRepair> BeginRepair(const CmDirectory& bank, const SmRepairInfo& whole);
    // Returns true if it was the last one. A repair that has failed is due again after a pause that grows.
    bool EndRepair(const SmRepair& repair, SmRepairEnd end);
    void EndPauses();
    SmRepairProgress GetProgress() const;

private:
    template <class Predicate>
    bool IsAny(const std::string& name, const Predicate& matches) const;
    std::size_t CountRepairsLeft() const NM_REQUIRES(mLock);

    mutable NmThread::CmPlainLock mLock;
    std::map<CmDirectory, CmTables> mBanks NM_GUARDED_BY(mLock);
    std::size_t mRepairsDone NM_GUARDED_BY(mLock) = 0;
    std::optional<NmTimeStamp::CmTimeStamp> mBeginTime NM_GUARDED_BY(mLock);  // Nothing if there is no repair.
};

}  // namespace NmDatabase
