// The state that a column shares with its cursors, and the steps that several of their operations have in common.
#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <set>
#include <string>
#include <utility>

#include "Database/Column/ColumnLock.h"
#include "Database/Column/ColumnOwner.h"
#include "Database/Column/Internal/ColumnFiles.h"
#include "Database/Column/RepairDepth.h"
#include "Database/Column/TableColumnSlices.h"
#include "Primitives/Lock/CriticalSection.h"

namespace NmDatabase {

// How an operation reports a failure.
template <class Error>
struct SmOperation {
    typename Error::SmCode code;
    const char* message;
    const char* fatalMessage = nullptr;  // Null if the operation never stops the column.
};

enum class SmColumnEnd { First, Last };

class CmColumnData {
public:
    using CmTimeSlice = NmTimeStamp::CmTimeSlice;

    CmColumnData(ImColumnOwner& columnOwner, CmColumnBank& columnBank, const SmBlockFileSettings& fileSettings,
                 NmTimeStamp::CmTimeSpan bufferTimeSpan)
        : owner(columnOwner),
          bank(columnBank),
          kind(columnBank.GetKind()),
          settings(fileSettings),
          files(bank, settings),
          slices(kind, bufferTimeSpan) {}

    // Runs the body under the lock, and wraps what it throws in the operation's error. An error of that same class
    // means that the call was refused. Any other comes from the files and becomes the column's fatal error.
    template <class Error, class Body>
    auto Run(const std::string& location, const SmOperation<Error>& operation, const Body& body) {
        const CmColumnLock guard(lock);
        try {
            return body();
        } catch (const NmError::CmError& cause) {
            if (operation.fatalMessage != nullptr && dynamic_cast<const Error*>(&cause) == nullptr)
                SetFatalError(location, operation.fatalMessage, cause);
            throw Error(location, operation.message, operation.code, cause);
        }
    }
    // The same, but if the indexes turn out to be damaged, they are repaired, and the body runs again. Use it only
    // where no file is open but those of the cursors.
    template <class Error, class Body>
    auto RunAndRepair(const std::string& location, const SmOperation<Error>& operation, SmRepairDepth depth,
                      const Body& body) {
        return Run(location, operation, [&]() NM_REQUIRES(ColumnLock) {
            try {
                return body();
            } catch (const NmError::CmError& cause) {
                if (!RepairIndexes(cause, depth)) throw;
            }
            return body();
        });
    }
    // Returns false if the error says nothing about the indexes, or if they could not be repaired.
    bool RepairIndexes(const NmError::CmError& cause, SmRepairDepth depth) NM_REQUIRES(ColumnLock);
    // Keeps an error that is already pending.
    void SetFatalError(const std::string& location, const char* message, const NmError::CmError& cause)
        NM_REQUIRES(ColumnLock);
    void PostEvent(SmEventId id, SmSeverity severity, const std::string& message) const {
        owner.PostColumnEvent(bank.GetName(), id, severity, message);
    }

    // Names the table, the file and the offset. Each damage is reported once while the column is open.
    // `damage` continues the sentence that begins with the record.
    void ReportDamagedRecord(const SmSecondaryEntry& record, const std::string& damage, const std::string& details)
        NM_REQUIRES(ColumnLock);

    // These let a running sequence last until the table's reference time.
    CmTimeSlice AdjustTimeSlice(const CmTimeSlice& slice, SmVisibility visibility) const NM_REQUIRES(ColumnLock);
    CmTimeSlice GetTimeSlice(SmColumnEnd end, SmVisibility visibility) const NM_REQUIRES(ColumnLock);
    // The time at which a running sequence is ended if nobody names one. It gives the sequence a length.
    NmTimeStamp::CmTimeStamp GetEndOfRunningSequence() const NM_REQUIRES(ColumnLock);

    // Reads the first and the last record from the indexes. All records count as committed.
    void LoadRuns() NM_REQUIRES(ColumnLock);
    // These two need the indexes open for writing.
    // Changes a record's slice in its header, the three indexes and the runs. The first record may only get a new
    // begin.
    void Restamp(SmColumnEnd end, const CmTimeSlice& slice) NM_REQUIRES(ColumnLock);
    // Sets the bank's time range to that of the primary table.
    void UpdateTimeRange() NM_REQUIRES(ColumnLock);
    // The same if no record has changed. A running sequence has no end in the indexes, so it keeps the one in the bank.
    void RestoreTimeRange() NM_REQUIRES(ColumnLock);

    ImColumnOwner& owner;
    CmColumnBank& bank;
    const SmColumnKind kind;
    const SmBlockFileSettings settings;

    NmThread::CmCriticalSection lock{"Database::TableColumn"};
    std::unique_ptr<NmError::CmError> fatalError NM_GUARDED_BY(ColumnLock);
    // After a failed write, readers can continue if the indexes could be repaired in memory.
    bool StopsReaders() const NM_REQUIRES(ColumnLock) { return fatalError && !files.AreRemembered(); }
    // Provided by the column, which knows the cursors.
    std::function<void(SmRepairDepth)> handleFatalError NM_GUARDED_BY(ColumnLock);
    // Block numbers and offsets.
    std::set<std::pair<std::uint32_t, std::uint32_t>> reportedDamages NM_GUARDED_BY(ColumnLock);
    CmColumnFiles files NM_GUARDED_BY(ColumnLock);
    CmTableColumnSlices slices NM_GUARDED_BY(ColumnLock);
    // A column that is being copied is useless until it is complete, so its records need not reach the file one by one.
    bool writesInBatches NM_GUARDED_BY(ColumnLock) = false;
    // Reused, so that asking the bank allocates nothing.
    SmTableEncryptionRequest encryption NM_GUARDED_BY(ColumnLock);
};

}  // namespace NmDatabase
