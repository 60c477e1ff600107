/*
 * Keeps the places that describe a column's ends in agreement: the runs in memory, the three
 * indexes, the record headers and the bank. LoadRuns fills the runs from the indexes, and Restamp
 * later changes a record at either end in all these places. When an operation meets damaged
 * indexes, RunAndRepair calls RepairIndexes, which hands the work to the column's own handler. A
 * pending fatalError prevents another such repair. All of this expects the column's lock to be
 * held.
 */
#include "Database/Column/Internal/ColumnData.h"

#include <cerrno>

#include "Database/Errors/CodedErrors.h"

using NmError::CmError;
using NmTimeStamp::CmTimeSlice;
using NmTimeStamp::CmTimeSpan;
using NmTimeStamp::CmTimeStamp;

namespace NmDatabase {
namespace {

// The table must have entries: for an empty one, the last index would wrap around. LoadRuns and
// Restamp rule that out before they ask.
template <class Table>
std::size_t GetIndexAt(const Table& table, SmColumnEnd end) {
    return end == SmColumnEnd::First ? 0 : table.GetEntries().size() - 1;
}

// Applies a record's new slice to the entry that covers the record.
template <class Table>
void RestampEntry(Table& table, SmColumnEnd end, const CmTimeSlice& before, const CmTimeSlice& after) {
    const std::size_t index = GetIndexAt(table, end);
    CmTimeSlice slice = table.GetEntries()[index].times.GetSlice();
    // The entry's begin belongs to this record only if the record is its first. If the last record
    // goes from [500,540] to [500,560], an entry [0,540] becomes [0,560] and keeps its begin.
    if (slice.GetBegin() == before.GetBegin()) slice.SetBegin(after.GetBegin());
    if (end == SmColumnEnd::Last) slice.SetEnd(after.GetEnd());
    table.SetTimeSlice(index, slice);
}

}  // namespace

namespace {

// An error that the indexes cause themselves, and not a lack of memory, file descriptors or rights.
bool IsIndexDamage(const CmError& cause) {
    // Looks through the causes too, so a table error that goes back to a lack of descriptors does
    // not set off a repair.
    const auto* const system = NmError::FindCause<NmError::CmSystemError>(cause);
    if (system != nullptr)
        for (const int shortage : {EMFILE, ENFILE, ENOMEM, EACCES, EPERM})
            if (system->GetErrorCode() == static_cast<std::uint32_t>(shortage)) return false;
    return dynamic_cast<const NmError::CmIntegrityError*>(&cause) != nullptr ||
           dynamic_cast<const CmPrimaryTableError*>(&cause) != nullptr ||
           dynamic_cast<const CmSecondaryTableError*>(&cause) != nullptr ||
           dynamic_cast<const CmCompoundTableError*>(&cause) != nullptr;
}

}  // namespace

bool CmColumnData::RepairIndexes(const CmError& cause, SmRepairDepth depth) {
    if (fatalError || !IsIndexDamage(cause)) return false;
    // Set before the repair, so that the error stays pending if the repair fails, and a later call
    // does not try again.
    SetFatalError(NM_LOCATION, "The indexes of the column are damaged!", cause);
    try {
        handleFatalError(depth);
        return true;
    } catch (const CmError&) {
        return false;  // The error stays pending, and an event has told why.
    }
}

void CmColumnData::ReportDamagedRecord(const SmSecondaryEntry& record, const std::string& damage,
                                       const std::string& details) {
    // Bounds the set and the number of events. Once 1000 damages are known, a new one is dropped
    // without an event.
    constexpr std::size_t limit = 1000;
    if (reportedDamages.size() == limit || !reportedDamages.emplace(record.blockNumber, record.beginOffset).second)
        return;
    PostEvent(SmEventId::DamagedRecords, SmSeverity::Error,
              "A record in column '" + bank.GetName() + "' of table '" + owner.GetTableName() + "' " + damage +
                  " All others are still available.\n\n" + bank.DescribeBlockFile(record.blockNumber) + ": offset " +
                  std::to_string(record.beginOffset) + " to " + std::to_string(record.endOffset) + "\n\n" + details);
}

void CmColumnData::SetFatalError(const std::string& location, const char* message, const CmError& cause) {
    if (!fatalError) fatalError = std::make_unique<CmError>(location, message, cause);
}

CmTimeSlice CmColumnData::AdjustTimeSlice(const CmTimeSlice& slice, SmVisibility visibility) const {
    // Only the last record can be running, and it is stored with its end equal to its begin. With
    // reference time 900, [500,500] becomes [500,900]. With 300 it stays as it is, because the end
    // must not precede the begin.
    const bool isRunning =
        IsStateColumn(kind) && slice.GetBegin() == slice.GetEnd() && slice == slices.GetLastTimeSlice(visibility);
    return isRunning ? CmTimeSlice(slice.GetBegin(), std::max(slice.GetEnd(), owner.GetReferenceTime())) : slice;
}

CmTimeSlice CmColumnData::GetTimeSlice(SmColumnEnd end, SmVisibility visibility) const {
    return AdjustTimeSlice(
        end == SmColumnEnd::First ? slices.GetFirstTimeSlice(visibility) : slices.GetLastTimeSlice(visibility),
        visibility);
}

CmTimeStamp CmColumnData::GetEndOfRunningSequence() const {
    // If the sequence begins at 500 and the reference time is not later, it would end at 500 with
    // no length, so it gets 501.
    const CmTimeSlice last = GetTimeSlice(SmColumnEnd::Last, SmVisibility::IncludeBuffered);
    return last.IsEmpty() ? last.GetEnd() + CmTimeSpan::FromMilliseconds(1) : last.GetEnd();
}

void CmColumnData::LoadRuns() {
    const CmIndexReader reader(files);
    const CmPrimaryTable& primary = files.GetPrimary();
    // Each primary entry stands for a secondary table with at least one record, so two entries
    // with a count of 1 conflict.
    if (primary.GetRecordCount() < primary.GetEntries().size() || (primary.IsEmpty() && primary.GetRecordCount() != 0))
        files.ThrowInconsistency(NM_LOCATION, "Record counter conflict in primary table!");
    if (primary.IsEmpty() != files.GetCompound().IsEmpty())
        files.ThrowInconsistency(NM_LOCATION, "Primary table and compound table out of sync!");
    // A repair may have failed only because the disk could not be read for a moment, or because of another column.
    const bool isBankOutdated = bank.IsDamaged() || (!bank.HasTimeSlice() && !primary.IsEmpty());
    if (isBankOutdated && !files.AreRemembered()) {
        RestoreTimeRange();
        bank.SetDamaged(false);
    }
    if (primary.IsEmpty()) return slices.Reset({}, {}, 0);

    const SmSecondaryEntry first = files.ReadSecondary(0)->GetEntries().front();
    const SmSecondaryEntry last = files.ReadSecondary(GetIndexAt(primary, SmColumnEnd::Last))->GetEntries().back();
    const CmTimeSlice firstSlice = first.times.GetSlice(), lastSlice = last.times.GetSlice();
    if (!firstSlice.IsValid() || !lastSlice.IsValid() || firstSlice.GetBegin() > lastSlice.GetBegin())
        files.ThrowInconsistency(NM_LOCATION, "Time slice data out of synchronization!");
    slices.Reset(firstSlice, lastSlice, primary.GetRecordCount());

    // The bank describes the column by the records at its ends, but a repair may have lost those.
    const SmFirstAndLastRecord known = bank.GetFirstAndLastRecord();
    if (!known.firstRecord.IsEmpty() && !known.lastRecord.IsEmpty()) return;
    bank.SetMetaDataOfFirstRecord(first.flags);
    // A sole record can be first and running at once, so its end may be the reference time. This
    // reads the runs, which must have been reset by now.
    bank.SetEndTimeOfFirstRecord(GetTimeSlice(SmColumnEnd::First, SmVisibility::IncludeBuffered).GetEnd());
    bank.SetMetaDataOfLastRecord(last.flags);
    bank.SetBeginTimeOfLastRecord(lastSlice.GetBegin());
}

void CmColumnData::Restamp(SmColumnEnd end, const CmTimeSlice& slice) {
    CmPrimaryTable& primary = files.GetPrimary();
    CmCompoundTable& compound = files.GetCompound();
    if (primary.IsEmpty()) files.ThrowInconsistency(NM_LOCATION, "Time slice data out of synchronization!");
    const std::size_t primaryIndex = GetIndexAt(primary, end);
    const CmReadOpen<CmSecondaryTable> entries = files.ReadSecondary(primaryIndex);
    const SmSecondaryEntry record = entries->GetEntries()[GetIndexAt(*entries, end)];
    const CmTimeSlice before = record.times.GetSlice();

    // A damaged index must not make us overwrite payload, or give the new slice to a record in the middle. If the disk
    // cannot read the header, only the indexes get the new slice.
    const SmCompoundEntry& block = files.VerifyRecord(record);
    // The record must be the one at that end of the runs, and a last record must also end where
    // the valid data of its block ends.
    const bool isAtEnd = end == SmColumnEnd::First
                             ? before == slices.GetFirstTimeSlice(SmVisibility::IncludeBuffered)
                             : before == slices.GetLastAddedTimeSlice() && record.endOffset == block.validDataSize;
    // Compares addresses: the record's block must itself be the first or last entry of the
    // compound table.
    if (!isAtEnd || &block != &compound.GetEntries()[GetIndexAt(compound, end)])
        files.ThrowInconsistency(NM_LOCATION, "Index files out of sync!");

    // Opened before anything changes, so a failure here leaves the header and the indexes as they
    // were.
    CmWriteOpen<CmSecondaryTable> secondary = files.WriteSecondary(entries->GetNumber());
    if (files.ReadBlock(record.blockNumber)->Check(record) == SmEntryCheck::Matches)
        files.GetBlock(record.blockNumber)->AdjustTimeSliceOfRecord(record, slice);
    RestampEntry(*secondary, end, before, slice);
    RestampEntry(primary, end, before, slice);
    RestampEntry(compound, end, before, slice);
    slices.ReplaceTimeSlice(before.GetBegin(), slice);
    UpdateTimeRange();
    secondary.Close();
}

void CmColumnData::UpdateTimeRange() {
    if (files.GetPrimary().IsEmpty())
        bank.ClearTimeSlice();
    else
        bank.SetTimeSlice(files.GetPrimary().GetTimeSlice());
}

void CmColumnData::RestoreTimeRange() {
    // Fetched before UpdateTimeRange changes the bank.
    const CmTimeSlice last = bank.GetFirstAndLastRecord().lastRecord;
    UpdateTimeRange();
    // The indexes end a running sequence where it begins. If they end at 500 and the bank knows
    // the last record as [500,900], the bank's range is extended to 900 again.
    if (IsStateColumn(kind) && last.IsValid() && !files.GetPrimary().IsEmpty() &&
        files.GetPrimary().GetTimeSlice().GetEnd() == last.GetBegin())
        bank.AddTimeSlice(last);
}

}  // namespace NmDatabase
