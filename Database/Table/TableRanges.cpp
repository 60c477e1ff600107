// The operations of CmTable that remove records by time and describe the time that it covers.
#include "Database/Table/Table.h"

#include <algorithm>
#include <charconv>
#include <cstdint>

#include "Database/Errors/CodedErrors.h"
#include "Database/Table/PreBuffer.h"
#include "Primitives/Clock/Clock.h"

using NmError::CmError;
using NmThread::CmScopedCriticalSectionLock;
using NmTimeStamp::CmTimeSlice;
using NmTimeStamp::CmTimeSpan;
using NmTimeStamp::CmTimeStamp;
using NmTimeStamp::SmStampKind;

namespace NmDatabase {
namespace {

constexpr char RemoveFailed[] = "Error removing records from table!";

// Returns 1970 for a time that no clock says. A damaged table, or one from elsewhere, would otherwise leave no later
// place for those of all cameras.
CmTimeStamp ParseMilliseconds(const std::string& text) {
    // std::from_chars leaves the value at 0 when the text is empty, is not a number or overflows,
    // so its result needs no check. Text after the digits is ignored: "12ab" gives 12.
    std::int64_t milliseconds = 0;
    std::from_chars(text.data(), text.data() + text.size(), milliseconds);
    return CmTimeStamp(milliseconds < 0 || milliseconds > LatestPlace ? 0 : milliseconds);
}

// Moves each end of the slice inwards, past the master record that contains it.
CmTimeSlice SpareRecordsAtEnds(CmTableColumn& master, CmTimeSlice slice, SmVisibility visibility) {
    const CmScopedReadCursor cursor(master, visibility);
    // Nearest can stop at a record beside the time, hence the Contains test. The cursor stays on
    // the record that it found, and the two lines below read the new ends from it.
    const auto isInRecord = [&](CmTimeStamp time) {
        return cursor->MoveTo(time, SmMoveMode::Nearest) && cursor->GetTimeSlice().Contains(time);
    };
    // With master records 10 to 20 and 30 to 40, a slice from 15 to 35 becomes 20 to 30, so
    // neither record is cut. If one record contains both ends, as with 12 to 18, the begin is set
    // to 20 and the end to 10.
    if (isInRecord(slice.GetBegin())) slice.SetBegin(cursor->GetTimeSlice().GetEnd());
    if (isInRecord(slice.GetEnd())) slice.SetEnd(cursor->GetTimeSlice().GetBegin());
    return slice;
}

// Returns true if clients have stored something in the column. After a split, it can hold the start of a sequence that
// continues, which says nothing until more is recorded.
bool HoldsRecords(const CmTableColumn& column, SmEmptyTest test) {
    const SmColumnKind kind = column.GetType();
    // Commit sequences and signatures do not count, whatever they contain.
    if (kind == SmColumnKind::CommitSequence || kind == SmColumnKind::Signature || column.IsEmpty(test)) return false;
    // A damaged bank counts as holding records, so its summary is not consulted and the table is
    // not taken for empty.
    if (kind != SmColumnKind::State || column.GetColumnBank().IsDamaged()) return true;
    // A sequence that has begun here has its start as its meta data.
    const SmFirstAndLastRecord outer = column.GetCachedSummary();
    const CmTimeStamp begin = outer.firstRecord.GetBegin();
    // A record from 5000 to 5001 with meta data 3000 belongs to a sequence begun elsewhere and
    // does not count. It would count with meta data 5000, or with an end at 5002.
    return outer.lastMetaData == static_cast<std::uint64_t>(begin.GetAsMilliseconds()) ||
           outer.lastRecord.GetEnd() > begin + CmTimeSpan::FromMilliseconds(1);
}

// Spans from the begin of the first record to the end of the last, including gaps between records.
CmTimeSlice GetRange(const SmFirstAndLastRecord& outer) {
    return {outer.firstRecord.GetBegin(), outer.lastRecord.GetEnd()};
}

}  // namespace

// --- Removal ---

bool CmTable::RemoveRecordsInTimeSlice(const CmTimeSlice& slice, const SmRemoval& removal) {
    const CmScopedCriticalSectionLock lock(mLock);
    bool removed = false;
    try {
        std::vector<CmScopedColumn> columns;
        // All columns are opened before the first removal, so an error in opening leaves the
        // records of every column as they were.
        OpenAllColumns(columns);
        const SmVisibility visibility = removal.buffered ? SmVisibility::IncludeBuffered : SmVisibility::Committed;
        // The ends are adjusted once, by the master column, and the same slice then goes to every
        // column, so that they all lose the same time. Buffered master records are spared only if
        // the removal covers buffered records. Without a master, the slice is used as given.
        const CmTimeSlice inner =
            mSpecial.master != nullptr ? SpareRecordsAtEnds(*mSpecial.master, slice, visibility) : slice;
        for (const CmScopedColumn& column : columns) {
            const std::uint64_t before = column->GetNumberOfRecords(SmVisibility::IncludeBuffered);
            column->RemoveRecordsInTimeSlice(inner, removal);
            removed |= column->GetNumberOfRecords(SmVisibility::IncludeBuffered) < before;
        }
    } catch (const CmError& error) {
        NM_THROW(CmTableError, RemoveFailed, CmTableError::RemoveRecords, error);
    }
    // The scoped columns ended with the try block, so this call no longer holds any of them when
    // the table is asked whether it is idle.
    ReleaseKeptOpenIfIdle();
    return removed;
}

// A master record that contains the time stays whole: with a record from 10 to 20 and the time 15,
// the removal ends at 10.
bool CmTable::RemoveRecordsBefore(CmTimeStamp time) {
    return RemoveRecordsInTimeSlice({CmTimeStamp(SmStampKind::Minimum), time}, {.buffered = true, .committed = true});
}

void CmTable::RemoveAllRecords() {
    const CmScopedCriticalSectionLock lock(mLock);
    try {
        // The scoped column is a temporary, so each column is released before the next one is
        // opened. No slice is involved, so no record at an end is spared.
        for (const auto& [name, column] : mColumns) CmScopedColumn(*this, OpenTableColumn(name))->RemoveAllRecords();
    } catch (const CmError& error) {
        NM_THROW(CmTableError, RemoveFailed, CmTableError::RemoveRecords, error);
    }
    KeepOpen(false);
}

void CmTable::RemoveInheritedSequences() {
    const CmScopedCriticalSectionLock lock(mLock);
    // Goes on only if the table is not empty by IsEmpty and yet has no committed data by HasData.
    // Once data is committed, the sequences stay.
    if (IsEmpty() || HasData()) return;
    try {
        for (const auto& [name, column] : mColumns)
            if (column->IsStateColumn()) CmScopedColumn(*this, OpenTableColumn(name))->RemoveInheritedSequence();
    } catch (const CmError& error) {
        NM_THROW(CmTableError, RemoveFailed, CmTableError::RemoveRecords, error);
    }
}

// --- Ranges ---

SmFirstAndLastRecord CmTable::FindOuterRecords(const std::string& name) {
    const CmScopedCriticalSectionLock lock(mLock);
    try {
        return CmScopedColumn(*this, OpenTableColumn(name))->GetOuterRecords();
    } catch (const CmError&) {
        // A column that cannot be opened or read gives an empty summary, so FindRange can go on
        // with the other columns.
        return {};
    }
}

std::optional<CmTimeSlice> CmTable::FindRange(const std::string& column, SmRangeSource source) {
    // FindOuterRecords and HasData take this lock again, so it has to be re-entrant.
    const CmScopedCriticalSectionLock lock(mLock);
    CmTimeSlice range;
    if (!column.empty()) {
        // A named column decides alone, and the source is then ignored.
        range = GetRange(FindOuterRecords(column));
    } else if (source == SmRangeSource::Stored) {
        return GetStoredTimeSlice();
    } else if (HasData()) {
        // Columns that cover 10 to 20 and 15 to 40 give 10 to 40.
        for (const auto& [name, each] : mColumns) range = range.Unite(GetRange(FindOuterRecords(name)));
    }
    return range.IsValid() ? std::optional(range) : std::nullopt;
}

// --- The table's own records. Deactivated columns have forgotten theirs, and may have lost their banks. ---

CmTimeSlice CmTable::GetTimeSlice() const {
    const CmScopedCriticalSectionLock lock(mLock);
    return mSpecial.master != nullptr ? mSpecial.master->GetColumnTimeSlice() : GetStoredTimeSlice();
}

// False can also mean that the table is deactivated, so it does not prove that the table is empty.
// If there is a master column, only that one is asked, and other columns may still hold records.
bool CmTable::HasData() const {
    const CmScopedCriticalSectionLock lock(mLock);
    if (!mActive) return false;
    if (mSpecial.master != nullptr) return mSpecial.master->HasCommittedRecords();
    return std::any_of(mColumns.begin(), mColumns.end(),
                       [](const auto& each) { return each.second->HasCommittedRecords(); });
}

bool CmTable::IsEmptyOfRecords(SmEmptyTest test) const {
    const CmScopedCriticalSectionLock lock(mLock);
    if (!mActive || mColumns.empty()) return IsEmpty();  // A table has no columns before it is opened.
    return std::none_of(mColumns.begin(), mColumns.end(),
                        [test](const auto& each) { return HoldsRecords(*each.second, test); });
}

bool CmTable::HasOldData(CmTimeSpan age) const {
    // Tested before this function takes the lock, so tables that do not qualify cause no waiting
    // here.
    if (!GetMonitorLiveTableForOldData() || !IsLiveTable()) return false;
    const CmScopedCriticalSectionLock lock(mLock);
    // One broken table must not fail the search through all tables.
    if (!mActive || HasFatalError()) return false;
    return !IsEmptyOfRecords(SmEmptyTest::CommittedRecords) && IsOlderThan(age);
}

std::uint64_t CmTable::GetSize() const {
    const CmScopedCriticalSectionLock lock(mLock);
    return GetSizeUnlocked();
}

std::uint64_t CmTable::GetUnusedSize() const {
    const CmScopedCriticalSectionLock lock(mLock);
    std::uint64_t size = 0;
    for (const auto& each : mColumns) size += each.second->GetUnusedSize();
    // The sum over the columns is capped, so the unused part never exceeds the whole: 120 unused
    // of 100 gives 100.
    return std::min(size, GetSizeUnlocked());
}

void CmTable::NoteArrival(CmTimeStamp highestPlace) {
    const CmScopedCriticalSectionLock lock(mLock);
    const bool isWaiting = mBuffering && !HasData();
    // Only the first arrival is noted: the live table must be empty, or be buffering with nothing
    // committed yet.
    if (!IsLiveTable() || (!IsEmpty() && !isWaiting)) return;
    // A power cut can bring back an earlier arrival, so that retention would delete the new records too soon.
    constexpr CmTimeSpan harmless = CmTimeSpan::FromMinutes(60);
    // This must be worked out before the values below are overwritten, because IsOlderThan reads
    // them.
    const SmReplacement replacement = IsOlderThan(harmless) ? SmReplacement::Durable : SmReplacement::Eventual;
    const CmTimeStamp now(SmStampKind::Now);
    // The place never moves back, and it also lies past the highest place passed in.
    const CmTimeStamp place = std::max(GetRecordingPlace(), GetPlaceAfter(highestPlace));
    SetRecordingPlace(place);
    // The arrival is stored only if the place is ahead of the clock. At 1000 with place 1500,
    // "1000" is stored and GetNotedArrival returns 1000. With place 900, the empty value makes it
    // return 900.
    SetMetaDataValue(ArrivalKey, now < place ? std::to_string(now.GetAsMilliseconds()) : "");
    mBank->SaveConfiguration(replacement);
}

CmTimeStamp CmTable::GetRecordingPlace() const {
    const std::string stored = GetMetaDataValue(RecordingPlaceKey);
    return stored.empty() ? GetLastTimeStamp() : ParseMilliseconds(stored);
}

CmTimeStamp CmTable::GetNotedArrival() const {
    const std::string noted = GetMetaDataValue(ArrivalKey);
    return noted.empty() ? GetRecordingPlace() : std::min(GetRecordingPlace(), ParseMilliseconds(noted));
}

// Returns nothing if the arrival is later than the clock, as after the clock was set back.
std::optional<CmTimeStamp> CmTable::FindNotedArrival() const {
    const CmTimeStamp time = GetNotedArrival();
    return time <= CmTimeStamp(SmStampKind::Now) ? std::optional(time) : std::nullopt;
}

// An empty optional sorts before every value, so an arrival that is still ahead of the clock makes
// this true.
bool CmTable::IsOlderThan(CmTimeSpan age) const { return FindNotedArrival() < GoBack(age); }

void CmTable::SetRecordingPlace(CmTimeStamp place) {
    SetMetaDataValue(RecordingPlaceKey, std::to_string(place.GetAsMilliseconds()));
    // IsFromBackup later compares this id with that of the folder in use. Without a stored id it
    // returns false.
    if (IsLiveTable()) SetMetaDataValue(BankFolderKey, mBank->GetBankFolderId());
}

bool CmTable::IsFromBackup() const {
    const std::string folder = GetMetaDataValue(BankFolderKey);
    return !folder.empty() && folder != mBank->GetBankFolderId();
}

void CmTable::GetDataFiles(const CmTimeSlice& slice, CmDataFiles& files) const {
    const CmScopedCriticalSectionLock lock(mLock);
    try {
        // The files of all columns are added to the same collection. After an error it can already
        // hold those of earlier columns.
        for (const auto& [name, column] : mColumns) column->GetDataFiles(slice, files);
    } catch (const CmError& error) {
        NM_THROW(CmTableError, "Error getting data files of time slice in table!", CmTableError::GetDataFiles, error);
    }
}

CmTable::CmColumnSummaries CmTable::GetColumnSummaries() const {
    CmColumnSummaries summaries;
    const CmScopedCriticalSectionLock lock(mLock);
    for (const CmColumnBank* const bank : mBank->GetColumnBanks())
        summaries.emplace(bank->GetName(), bank->GetFirstAndLastRecord());
    return summaries;
}

// Opens each column to work out its summary, while GetColumnSummaries takes what the banks already
// have and opens none.
CmTable::CmColumnSummaries CmTable::ComputeColumnSummaries() {
    CmColumnSummaries summaries;
    const CmScopedCriticalSectionLock lock(mLock);
    for (const auto& [name, column] : mColumns)
        summaries.emplace(name, CmScopedColumn(*this, OpenTableColumn(name))->ComputeSummary());
    return summaries;
}

}  // namespace NmDatabase
