// The write path: opening and closing write cursors, and adding records with the checks that a growing table needs.
//
// An ordinary write takes only its table's lock. Once in each period, of record time or of the server's time, it also
// checks the free space and whether the table is due to be split. By default, one table is split at a time. A split
// that would have to wait for another one, for the table's name or for the main lock is left to a later write, unless
// the table has grown to twice its limits.
//
// Thread-safe; the caller serializes the writes to one cursor. Failures throw NmError::CmError. A split that
// fails costs no record, and is reported by an event.
//
// A record that would stretch the table over a longer time than the limit begins a new table first, so what belongs
// together lies close together, and can be found and deleted by its time.
#pragma once

#include <memory>
#include <set>

#include "Database/Engine/TableSplitter.h"
#include "Database/Workers/BankThreads.h"

namespace NmDatabase {

class CmRecordWriter {
public:
    CmRecordWriter(CmEngineContext& context, CmTableLifeCycle& lifeCycle, CmTableSplitter& splitter)
        : mContext(context), mLifeCycle(lifeCycle), mSplitter(splitter) {}

    // Splits the table first, so that a crash puts only this cursor's records through a repair.
    CmTableWriteCursor* OpenTableWriteCursor(CmTable& table);
    // The cursor is closed even if this throws.
    void CloseTableWriteCursor(CmTable& table, CmTableWriteCursor* cursor);
    void AddRecords(SmWriteCheckState& state, CmTable& table, CmTableWriteCursor* cursor, CmColumnNames columns,
                    CmRecordsToWrite records);
    // Signs what recordings that pause have left unsigned. The work on each bank has a thread of its own. Call it every
    // ten seconds.
    void SignPausedRecordings(SmLateBanks late);
    void Finish() { mSignings.WaitForAll(); }

private:
    NmTimeStamp::CmTimeSpan GetLongestSpan(const SmWriteCheckState& state) const;
    template <class Split>
    void TrySplit(SmWriteCheckState& state, CmTable& table, const Split& split);
    void SplitIfStretched(SmWriteCheckState& state, CmTable& table, CmRecordsToWrite records);
    // Returns true if the periodic check was due.
    bool CheckDiskSpace(SmWriteCheckState& state, CmTable& table, CmRecordsToWrite records) const;
    // Posts a warning for each cursor whose media no toolkit can play.
    void CheckPackets(SmWriteCheckState& state, const CmTable& table, CmColumnNames columns,
                      CmRecordsToWrite records) const;
    void SplitIfDue(SmWriteCheckState& state, CmTable& table, bool checked);
    bool TryBeginSerialSplit(NmThread::CmCriticalSectionLock& oneAtATime);

    CmEngineContext& mContext;
    CmTableLifeCycle& mLifeCycle;
    CmTableSplitter& mSplitter;
    NmThread::CmCriticalSection mSerialSplits;  // Held during a split if the settings say `serialize`. Guards no field.
    NmThread::CmCriticalSection mWrittenLock;
    // Has each table from its first cursor on until SignPausedRecordings finds it without one.
    std::set<std::weak_ptr<CmTable>, std::owner_less<>> mWritten NM_GUARDED_BY(mWrittenLock);
    CmBankThreads mSignings{"Signing paused recordings", mContext.events};
};

}  // namespace NmDatabase
