/*
 * Appends records to a column and moves the end of its latest one, turning on and off signals into
 * sequences where the column holds states. The appender stands for the open files: TakeFiles
 * creates it, Suspend gives it up, and adding or extending is refused without it. An added record
 * first passes the state and lateness rules, then goes to the block file and last to the list of
 * time slices. Operations run through the column data, which turns failures into this cursor's
 * errors, and a stored fatal error blocks further use. Users are counted, so the files stay open
 * until the last one closes.
 */
#include "Database/Column/WriteCursor.h"

#include <algorithm>
#include <exception>
#include <string>
#include <utility>

#include "Database/Column/Internal/ColumnData.h"
#include "Database/Column/Internal/RecordAppender.h"

using NmError::CmError;
using NmTimeStamp::CmTimeSlice;
using NmTimeStamp::CmTimeSpan;
using NmTimeStamp::CmTimeStamp;
using NmTimeStamp::SmStampKind;

namespace NmDatabase {
namespace {

using SmWrite = SmOperation<CmWriteCursorError>;

constexpr SmWrite Opening{CmWriteCursorError::Open, "Error opening write cursor!",
                          "Fatal error occurred while opening a write cursor!"};

std::string Describe(const CmTimeSlice& slice) {
    const auto text = [](CmTimeStamp time) {
        try {
            return time.GetAsRFC3339String(true);
        } catch (const CmError&) {
            // The record is only dropped, so a time that has no calendar date must not cause an error here.
            return std::to_string(time.GetAsMilliseconds());
        }
    };
    return "(time slice: [" + text(slice.GetBegin()) + ";" + text(slice.GetEnd()) + "])";
}

}  // namespace

CmWriteCursor::CmWriteCursor(CmColumnData& data, SmColumnKind kind) : mData(data), mKind(kind) {}

CmWriteCursor::~CmWriteCursor() = default;

// Deactivation is reported first because it is final. A pending fatal error is attached as the
// cause, so the caller learns what went wrong earlier.
void CmWriteCursor::CheckUsable(const char* action) const {
    if (!mActive) NM_THROW(CmWriteCursorError, "Write cursor has been deactivated!", CmWriteCursorError::Deactivated);
    if (mData.fatalError)
        NM_THROW(CmWriteCursorError,
                 std::string("Previously occurred fatal error must be dealt with before ") + action + "!",
                 CmWriteCursorError::PendingFatalError, *mData.fatalError);
}

void CmWriteCursor::CheckOpen(const char* action) const {
    CheckUsable(action);
    if (!mAppender) NM_THROW(CmWriteCursorError, "Write cursor has not been opened!", CmWriteCursorError::NotOpen);
}

void CmWriteCursor::TakeFiles() {
    CheckUsable("opening a write cursor");
    if (!mData.bank.IsWritable())
        NM_THROW(CmWriteCursorError,
                 "Cannot open write cursor because the bank '" + mData.bank.GetPath() + "' is not writable!",
                 CmWriteCursorError::NotWritable);
    // The checks above also apply when the files are already taken, so a further user cannot open
    // a cursor on a failed column.
    if (mAppender) return;
    mAppender = std::make_unique<CmRecordAppender>(mData);
    // Takes the state from the stored records, so that a cursor which was suspended during a
    // sequence continues it instead of starting another.
    mState = mData.slices.IsLastRecordOpen();
}

void CmWriteCursor::Open() {
    mData.RunAndRepair(NM_LOCATION, Opening, SmRepairDepth::Normal, [&]() NM_REQUIRES(ColumnLock) {
        TakeFiles();
        // A sequence found running by the first user was left over from before, so it is ended.
        // This needs the appender, hence the order. The count rises last and stays correct if
        // anything here fails.
        if (mOpenCount == 0) EndRunningSequence();
        ++mOpenCount;
    });
}

void CmWriteCursor::Close() {
    // A surplus call finds the count at zero and does nothing.
    if (mOpenCount != 0 && --mOpenCount == 0) EndSequenceAndSuspend();
}

void CmWriteCursor::Deactivate() {
    // Must come before the flag is cleared, because ending a sequence extends a record, and that
    // is refused on an inactive cursor.
    EndSequenceAndSuspend();
    mActive = false;
}

// Lets no standard exception out, so the files are given up even if the sequence could not be
// ended.
void CmWriteCursor::EndSequenceAndSuspend() {
    if (!mAppender) return;
    try {
        EndRunningSequence();
    } catch (const CmError&) {
        // The failure has already been stored as the column's fatal error.
    } catch (const std::exception& error) {
        mData.SetFatalError(NM_LOCATION, "Fatal error occurred while ending a sequence!",
                            CmError(NM_LOCATION, error.what()));
    }
    Suspend();
}

void CmWriteCursor::Suspend() {
    // Moved out first, so the cursor counts as closed on every path, even when closing fails.
    // After a fatal error the appender is destroyed without being closed properly.
    const std::unique_ptr<CmRecordAppender> appender = std::move(mAppender);
    if (!appender || mData.fatalError) return;
    try {
        appender->Close();
    } catch (const CmError& cause) {
        mData.SetFatalError(NM_LOCATION, "Fatal error occurred while closing a write cursor!", cause);
    } catch (const std::exception& error) {
        mData.SetFatalError(NM_LOCATION, "Fatal error occurred while closing a write cursor!",
                            CmError(NM_LOCATION, error.what()));
    }
}

// Counterpart of Suspend. It neither counts a user nor ends a running sequence, since the users of
// the cursor have not changed.
void CmWriteCursor::Reopen() {
    try {
        mData.Run(NM_LOCATION, Opening, [&]() NM_REQUIRES(ColumnLock) { TakeFiles(); });
    } catch (const CmError&) {
        // The cursor stays suspended, and its next operation reports why.
    }
}

void CmWriteCursor::EndRunningSequence() {
    if (mKind != SmColumnKind::State || !mData.slices.IsLastRecordOpen()) return;
    mState = false;
    ExtendRecord(mData.GetEndOfRunningSequence());
}

void CmWriteCursor::AddRecord(CmRecord& record, const SmAddOptions& options) {
    static constexpr SmWrite Operation{CmWriteCursorError::AddRecord, "Error adding record to write cursor!",
                                       "Fatal error occurred while adding record to write cursor!"};
    mData.RunAndRepair(NM_LOCATION, Operation, SmRepairDepth::Normal, [&]() NM_REQUIRES(ColumnLock) {
        CheckOpen("adding a record");
        const CmTimeSlice slice = record.GetTimeSlice();
        if (!slice.IsValid())
            NM_THROW(CmWriteCursorError, "Cannot add record with end time stamp later than begin time stamp!",
                     CmWriteCursorError::InvalidTimeSlice);
        // A running sequence needs no further record, and neither does a pause.
        if (mKind == SmColumnKind::State && options.state == mState) return;
        if (mKind == SmColumnKind::State && !options.state) {
            mState = false;
            // After a split, the sequence continues in a new table, and can have ended by then. It keeps a millisecond
            // there, because a record of zero length counts as running.
            const CmTimeStamp begin = mData.slices.GetLastAddedTimeSlice().GetBegin();
            return ExtendRecord(std::max(slice.GetBegin(), begin + CmTimeSpan::FromMilliseconds(1)));
        }
        if (DropIfLate(slice)) return;
        if (mKind == SmColumnKind::State) {
            // Zero length marks the sequence as running until a record with the opposite state or
            // a close gives it an end.
            record.SetEndTime(slice.GetBegin());
            if (!options.keepFlags) record.SetFlags(static_cast<std::uint64_t>(slice.GetBegin().GetAsMilliseconds()));
        }
        Write(record, options);
        // Set only after the record has been written. If writing fails, the next record with this
        // state is not mistaken for a repetition.
        mState = true;
        ReportCommittedRangeOnce();
    });
}

// With a latest record from 100 to 200, a begin of 150 is late and 200 is accepted. If the latest
// lasts from 200 to 200, another begin at 200 is refused, so no two records begin at the same
// time.
bool CmWriteCursor::DropIfLate(const CmTimeSlice& slice) {
    const CmTimeSlice latest = mData.slices.GetLastAddedTimeSlice();
    if (!latest.IsValid() || (slice.GetBegin() >= latest.GetEnd() && slice.GetBegin() != latest.GetBegin()))
        return false;
    // If a damaged index gives the latest record a time in the future, every new record would be dropped. This compares
    // the index with the block file and fails if they differ.
    mAppender->TakeLastFiles();
    const char* const reason = slice.GetBegin() < latest.GetEnd() ? " that was earlier than the end time stamp"
                                                                  : " that matches both the begin and end time stamp";
    mData.PostEvent(SmEventId::RecordIgnored, SmSeverity::Warning,
                    "Ignoring record! It could not be added to column " + mData.bank.GetName() + " of table " +
                        mData.owner.GetTableName() + " since it had a begin time stamp " + Describe(slice) + reason +
                        " of the latest added record " + Describe(latest) + ".");
    return true;
}

void CmWriteCursor::Write(const CmRecord& record, const SmAddOptions& options) {
    // A repair treats a header whose end time is zero as the end of the records in the block file.
    if (record.GetEndTime().GetTicks() == 0)
        NM_THROW(CmWriteCursorError, "Cannot add record that ends at the minimum time stamp!",
                 CmWriteCursorError::InvalidTimeSlice);

    const CmRecord* stored = &record;
    SmTableEncryptionRequest& encryption = mData.encryption;
    mData.bank.ForwardTableEncryptionRequest(encryption);
    // A record without data has nothing to encrypt and is stored as it is. The buffer is created
    // when first needed and then reused.
    if (encryption.algorithm != encryption_algorithm_t::Disabled && record.GetDataSize() != 0) {
        if (!mEncryptionBuffer) mEncryptionBuffer.emplace();
        record.EncryptRecord(encryption.password, *mEncryptionBuffer, encryption.algorithm, encryption.sizeToEncrypt);
        stored = &*mEncryptionBuffer;
    }
    // Checks the form that will be stored, whose size may differ from that of the plain record.
    if (stored->GetTotalSize() > CmBlock::MaxDataSize)
        NM_THROW(CmWriteCursorError, "Cannot add record that is too large for a block file!",
                 CmWriteCursorError::AddRecord);

    // Signatures are verified after decryption, so the plain record is hashed.
    CmRecordHashes hashes;
    if (options.hashing != signing_algorithm_t::None) hashes = CalculateRecordHashes(record, options.hashing);
    // The file comes first. If appending fails, the list does not name a record that the block
    // lacks.
    mAppender->Append(*stored);
    mData.slices.AddRecord(record.GetTimeSlice(), options.commit, std::move(hashes));
}

void CmWriteCursor::ReportCommittedRangeOnce() {
    // Buffered records do not count, so the report waits until something has been committed.
    if (mCommittedRangeReported || mData.slices.GetCommittedCount() == 0) return;
    mCommittedRangeReported = true;
    const CmTimeStamp begin = mData.GetTimeSlice(SmColumnEnd::First, SmVisibility::Committed).GetBegin();
    const CmTimeStamp end = mData.GetTimeSlice(SmColumnEnd::Last, SmVisibility::Committed).GetEnd();
    mData.PostEvent(SmEventId::ColumnWritten, SmSeverity::Internal,
                    std::to_string(begin.GetAsMilliseconds()) + "," + std::to_string(end.GetAsMilliseconds()));
}

void CmWriteCursor::ExtendRecord(CmTimeStamp end) {
    static constexpr SmWrite Operation{CmWriteCursorError::ExtendRecord, "Error extending record of write cursor!",
                                       "Fatal error occurred while extending record of write cursor!"};
    try {
        mData.RunAndRepair(NM_LOCATION, Operation, SmRepairDepth::Normal, [&]() NM_REQUIRES(ColumnLock) {
            CheckOpen("extending a record");
            const CmTimeSlice last = mData.slices.GetLastAddedTimeSlice();
            // Records are only ever lengthened here, so an end that is not later is ignored
            // without an error. The maximum time stamp passes this test and, in a commit sequence,
            // sets the record back to zero length, which means running.
            if (!last.IsValid() || end <= last.GetEnd()) return;
            if (mKind == SmColumnKind::CommitSequence && end == CmTimeStamp(SmStampKind::Maximum))
                end = last.GetBegin();
            mAppender->TakeLastFiles();
            mData.Restamp(SmColumnEnd::Last, {last.GetBegin(), end});
        });
    } catch (const CmWriteCursorError& error) {
        // A failure of the files has a message of its own.
        const CmError& cause = *error.GetNestedError();
        // The cursor's own errors, such as not being open, already explain themselves and are
        // passed on unchanged.
        if (dynamic_cast<const CmWriteCursorError*>(&cause) != nullptr) throw;
        NM_THROW(CmWriteCursorError, "Error extending record to write cursor!", Operation.code, cause);
    }
}

// Has no records of its own to write. It only reports a cursor that is closed, deactivated or
// blocked by an earlier fatal error.
void CmWriteCursor::Flush() {
    static constexpr SmWrite Operation{CmWriteCursorError::Flush, "Error flushing cached records!"};
    mData.RunAndRepair(NM_LOCATION, Operation, SmRepairDepth::Normal,
                       [&]() NM_REQUIRES(ColumnLock) { CheckOpen("adding a record"); });
}

}  // namespace NmDatabase
