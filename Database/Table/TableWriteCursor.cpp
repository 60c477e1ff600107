/*
 * Checks each batch as a whole, then writes it record by record through one cursor per column.
 * With signing enabled, a record of the master column is also hashed, and pending hashes are
 * signed when due. The constructor fixes which cursor drives the commit sequence; a null
 * mSequenceCursor turns all sequence work off. The sequence is aligned with the last record on
 * opening and again on closing, while its cursor is still open.
 */
#include "Database/Table/TableWriteCursor.h"

#include "Database/Errors/CodedErrors.h"
#include "Database/Table/CursorSupport.h"
#include "Database/Table/HashSigning.h"
#include "Primitives/Common/Strings.h"

using NmError::CmError;
using NmTimeStamp::CmTimeSpan;

namespace NmDatabase {
namespace {

using CmCursorError = CmTableWriteCursorError;

// Whoever asks IsPausing does so every ten seconds, so a pause is signed before it has lasted 30.
constexpr CmTimeSpan ShortestPause = CmTimeSpan::FromSeconds(20);

// Used by CheckBatch and AddRecords alike, so a caller sees the same outer error whether a batch
// fails before or during the writing.
constexpr char AddRecordsFailed[] = "Error adding records of table write cursor!";
constexpr char GetColumnIdFailed[] = "Error getting column id for table column of table write cursor!";

}  // namespace

CmTableWriteCursor::CmTableWriteCursor(const CmCertificate& certificate, const CmNameMap<CmTableColumn*>& columns,
                                       const SmSpecialColumns& special, const bool& buffering, SmSigning signing,
                                       const CmTimeSlice& lastRecord)
    : mCertificate(certificate), mSpecial(special), mBuffering(buffering), mSigning(signing) {
    try {
        for (const auto& [name, column] : columns) {
            mColumns.push_back({name, column, std::make_unique<CmScopedWriteCursor>(*column)});
            if (signing == SmSigning::Disabled) continue;
            CmWriteCursor& cursor = **mColumns.back().cursor;
            // The pointer survives the growth of mColumns, because the vector moves only the
            // unique_ptr and not the cursor object it owns.
            if (column == special.commitSequence) mSequenceCursor = &cursor;
        }
        AlignSequenceColumn(lastRecord);
    } catch (const CmError& error) {
        NM_THROW(CmCursorError, "Error opening table write cursor!", CmCursorError::Open, error);
    }
}

std::unique_ptr<CmError> CmTableWriteCursor::Close() {
    try {
        const CmTimeSlice lastRecord = mSpecial.master != nullptr ? mSpecial.master->GetLastTimeSlice() : CmTimeSlice();
        if (lastRecord.IsValid()) AlignSequenceColumn(lastRecord);
    } catch (const CmError&) {
        // The next writer ends the sequence. A failure of the files is reported below.
    }
    // mSequenceCursor refers to one of these cursors, so the alignment above has to come first.
    // Each cursor is closed before its column is asked, which lets an error raised by closing
    // count too. The loop goes on after a failure, so that all cursors get closed.
    std::unique_ptr<CmError> failure;
    for (SmColumn& each : mColumns) {
        each.cursor.reset();
        if (!failure) failure = each.column->GetFatalError();
    }
    return failure;
}

void CmTableWriteCursor::CheckActive() const {
    if (!mActive) NM_THROW(CmCursorError, "Table write cursor has been deactivated!", CmCursorError::Deactivated);
}

const CmTableWriteCursor::SmColumn& CmTableWriteCursor::GetColumn(const std::string& name) const {
    for (const SmColumn& each : mColumns)
        if (each.name == name || NmCommon::EqualsNoCase(each.name, name)) return each;
    // An unknown name becomes the cause inside a GetColumnId error. In a batch, CheckBatch wraps
    // that once more as AddRecords.
    const CmCursorError missing(NM_LOCATION, "Specified column name '" + name + "' does not exist!",
                                CmCursorError::ColumnDoesNotExist);
    NM_THROW(CmCursorError, GetColumnIdFailed, CmCursorError::GetColumnId, missing);
}

std::string CmTableWriteCursor::GetColumnId(const std::string& name) const {
    try {
        CheckActive();
    } catch (const CmError& error) {
        NM_THROW(CmCursorError, GetColumnIdFailed, CmCursorError::GetColumnId, error);
    }
    // Stays outside the try block, because GetColumn already throws with the GetColumnId code and
    // would be wrapped twice.
    GetColumn(name);
    return name;
}

void CmTableWriteCursor::CheckBatch(CmColumnNames names, CmRecordsToWrite records) const {
    try {
        CheckActive();
        CheckSizesMatch(names.size(), records.size());
        for (const std::string& name : names) GetColumn(name);
    } catch (const CmError& error) {
        NM_THROW(CmCursorError, AddRecordsFailed, CmCursorError::AddRecords, error);
    }
}

void CmTableWriteCursor::AddRecords(CmColumnNames names, CmRecordsToWrite records, SmCommit commit) {
    // Runs before the first write, so a bad name late in the batch leaves nothing written.
    CheckBatch(names, records);
    try {
        for (std::size_t i = 0; i < names.size(); ++i) AddRecord(GetColumn(names[i]), records[i], commit);
    } catch (const CmError& error) {
        NM_THROW(CmCursorError, AddRecordsFailed, CmCursorError::AddRecords, error);
    }
}

void CmTableWriteCursor::AddRecord(const SmColumn& column, const SmRecordToWrite& record, SmCommit commit) {
    const bool hashed = mSigning == SmSigning::Enabled && column.column == mSpecial.master;
    const signing_algorithm_t hashing = hashed ? column.column->GetHashingAlgorithm() : signing_algorithm_t::None;
    (*column.cursor)->AddRecord(*record.record, {.state = record.state, .hashing = hashing, .commit = commit});
    UpdateSequenceForRecord(*column.column, *record.record);
    // Without a signature column the hash is still stored with the record, but nothing is signed
    // and mPauseBegin keeps its value.
    if (hashing == signing_algorithm_t::None || mSpecial.signature == nullptr) return;
    SignPendingHashes(*mSpecial.master, *mSpecial.signature, SmSignHashes::IfDue, mCertificate);
    // Each such record moves the deadline: with records at seconds 0 and 15, the pause begins at
    // 35 and not at 20.
    mPauseBegin = NmThread::CmDeadline::ExactlyAfter(ShortestPause);
}

void CmTableWriteCursor::UpdateSequenceForRecord(const CmTableColumn& column, const CmRecord& record) {
    // mBuffering refers to the table's own flag, so a change of it takes effect with the next
    // record.
    if (mSequenceCursor == nullptr || mBuffering) return;
    // The master column alone drives the sequence if there is one. Otherwise every column does
    // that is not a state column.
    const bool definesTimeLine = mSpecial.master != nullptr ? &column == mSpecial.master : !column.IsStateColumn();
    if (definesTimeLine) mSpecial.commitSequence->AddEndRecord(record.GetBeginTime(), *mSequenceCursor);
}

void CmTableWriteCursor::AlignSequenceColumn(const CmTimeSlice& lastRecord) {
    if (mSequenceCursor != nullptr) mSpecial.commitSequence->AlignOpenRecord(lastRecord, mSequenceCursor);
}

}  // namespace NmDatabase
