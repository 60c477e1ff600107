// The tables' side of a split, which turns everything that a live table has stored into an archive by swapping the two
// folders. Open cursors of the live table stay usable, and buffered records can still be committed in the archive.
//
//     CmTableSplit split(live, archive);                  // both are open, and the archive has no records
//     ... swap the two folders ...
//     split.ExchangeStorage();
//     archive.CopyConfigurationFrom(live, live.GetName());
//     split.Resume(SmContinuity::ContinueSequences);
//     ... register the archive, so that readers find the records when they get the locks ...
//
// The object holds the locks of both tables and all their columns for its lifetime, so it belongs to one thread, and
// both tables must stay open that long. To undo a split, move the folders back and destroy the object without calling
// ExchangeStorage. Failures throw NmError::CmError.
#pragma once

#include <cstdint>
#include <list>
#include <optional>
#include <string>
#include <vector>

#include "Database/ColumnBank/JointSave.h"
#include "Database/Table/Table.h"

namespace NmDatabase {

// Whether a running sequence continues in the live table, with the same meta data.
enum class SmContinuity { EndSequences, ContinueSequences };

class CmTableSplit {
public:
    // Signs what is pending, ends running sequences, gives the archive the live table's columns, and stores and
    // releases the files of both.
    CmTableSplit(CmTable& live, CmTable& archive);
    // Resumes with ContinueSequences if Resume was not called, and ignores failures.
    ~CmTableSplit();
    CmTableSplit(const CmTableSplit&) = delete;
    CmTableSplit& operator=(const CmTableSplit&) = delete;

    // Lets sizes, times, buffered runs and hashes follow the folders. If the archive gets buffered records, it keeps
    // itself open (CmTable::KeepOpen).
    void ExchangeStorage();
    // Gives the cursors their files again. A failure after ExchangeStorage deactivates the live table; the archive is
    // complete anyway.
    void Resume(SmContinuity continuity);
    // The columns that the archive does not need. Delete them from it after this object is destroyed. While it has
    // buffered records, it needs the commit sequence and signature columns even if they are empty.
    std::vector<std::string> GetEmptyColumns() const;

private:
    struct SmEndedSequence {
        NmTimeStamp::CmTimeStamp end;
        std::uint64_t metaData = 0;
    };
    struct SmColumnPair {
        SmColumnPair(CmTable& liveTable, CmTable& archiveTable, const std::string& name);

        CmScopedColumn live;
        CmScopedColumn archive;
        bool empty = false;
        bool suspended = false;
        std::optional<SmEndedSequence> sequence;
    };

    void Suspend(SmColumnPair& pair, const NmTimeStamp::CmTimeSlice& stored, CmJointSave& save);
    void ResumeQuietly();

    CmTable& mLive;
    CmTable& mArchive;
    const NmThread::CmCriticalSectionLock mLiveLock;
    const NmThread::CmCriticalSectionLock mArchiveLock;
    const bool mHasBufferedRecords;
    std::list<SmColumnPair> mPairs;
    std::list<NmThread::CmCriticalSectionLock> mColumnLocks;  // Released before the columns are closed.
    bool mExchanged = false;
    bool mResumed = false;
};

}  // namespace NmDatabase
