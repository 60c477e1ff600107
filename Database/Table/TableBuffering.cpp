// The operations of CmTable that buffer, commit and sign records.
#include "Database/Table/Table.h"

#include <algorithm>

#include "Database/Errors/CodedErrors.h"
#include "Database/Signing/Signature.h"
#include "Database/Table/HashSigning.h"
#include "Database/Table/PreBuffer.h"
#include "Primitives/Error/Attempt.h"

using NmError::CmError;
using NmThread::CmScopedCriticalSectionLock;
using NmTimeStamp::CmTimeSpan;
using NmTimeStamp::CmTimeStamp;
using NmTimeStamp::SmStampKind;

namespace NmDatabase {
namespace {

constexpr char CommitFailed[] = "Error committing records of table!";
constexpr char ClearFailed[] = "Error clearing buffer of table!";

}  // namespace

// --- The pre-buffer ---

pre_buffer_mode_t CmTable::GetPrebufferMode() const {
    const CmScopedCriticalSectionLock lock(mLock);
    return mPrebufferMode;
}

CmTimeSpan CmTable::GetBufferKeepTime() const {
    const CmScopedCriticalSectionLock lock(mLock);
    return mPrebuffer->GetPreBufferTime();
}

bool CmTable::SetPrebufferConfiguration(pre_buffer_mode_t mode, CmTimeSpan keepTime) {
    const CmScopedCriticalSectionLock lock(mLock);
    if (mode == pre_buffer_mode_t::Disabled) keepTime = {};
    if (mode == mPrebufferMode) {
        if (keepTime == GetBufferKeepTime()) return false;
        mPrebuffer->SetPreBufferTime(keepTime);
        return true;
    }
    try {
        mPrebuffer->AbandonBuffer();
        mPrebuffer = CmPreBufferBase::Create(mode, *this, keepTime);
        mPrebufferMode = mode;
        // Without this, new records would be stored as committed until the next BeginBufferingRecords.
        if (mBuffering) mPrebuffer->BeginBufferingRecords();
    } catch (const CmError&) {
        mPrebuffer = std::make_unique<CmNoPrebuffer>(*this, keepTime);
        mPrebufferMode = pre_buffer_mode_t::Disabled;
        throw;
    }
    return true;
}

void CmTable::SetBufferTimeSpan(CmTimeSpan span) {
    const CmScopedCriticalSectionLock lock(mLock);
    for (const auto& [name, column] : mColumns) column->SetBufferTimeSpan(span);
}

// --- Buffering ---

void CmTable::BeginBufferingRecords() {
    const CmScopedCriticalSectionLock lock(mLock);
    try {
        mPrebuffer->BeginBufferingRecords();
        for (const auto& [name, column] : mColumns) column->EndOpenRecordNow();
        if (mSpecial.commitSequence != nullptr) mSpecial.commitSequence->AlignOpenRecord(GetWriteStartSlice());
    } catch (const CmError& error) {
        NM_THROW(CmTableError, "Error buffering records of table!", CmTableError::BufferRecords, error);
    }
    mBuffering = true;
    CommitSignature();
}

void CmTable::BeginBufferingOfOpenColumns() {
    const CmScopedCriticalSectionLock lock(mLock);
    for (const auto& [name, column] : mColumns)
        if (column->IsOpen() && IsBufferable(*column)) column->BeginBufferingRecords();
}

bool CmTable::IsBuffering() const {
    const CmScopedCriticalSectionLock lock(mLock);
    return mBuffering;
}

bool CmTable::HasBufferedRecords() const {
    const CmScopedCriticalSectionLock lock(mLock);
    return std::any_of(mColumns.begin(), mColumns.end(),
                       [](const auto& each) { return each.second->HasBufferedRecords(); });
}

// --- Committing ---

CmTimeStamp CmTable::LimitToKeepTime(CmTimeStamp from) const {
    const CmTimeSpan keepTime = GetBufferKeepTime();
    if (mSpecial.master == nullptr) return keepTime == CmTimeSpan() ? from : std::max(from, GoBack(keepTime));
    // A buffered run is committed as a whole, so the other columns have to start where it does.
    if (const CmTimeSlice run = mSpecial.master->GetBufferedTimeSliceAt(from); run.IsValid()) from = run.GetBegin();
    const CmTimeSlice latest = mSpecial.master->GetLatestRawTimeSlice();
    return latest.IsValid() ? std::max(from, GoBack(keepTime, latest.GetEnd())) : from;
}

bool CmTable::CommitRecords(CmTimeStamp from, SmCommitKind kind) {
    const CmScopedCriticalSectionLock lock(mLock);
    try {
        if (kind == SmCommitKind::LimitToKeepTime) from = LimitToKeepTime(from);
        CmTimeSlice committed, committedInMaster;
        for (const auto& [name, column] : mColumns) {
            if (!column->IsOpen() || !IsBufferable(*column)) continue;
            const CmTimeSlice first = column->CommitRecords(from);
            if (first.IsValid()) committed = committed.Unite(first);
            if (column.get() == mSpecial.master) committedInMaster = first;
        }

        if (CmTableColumn* const sequences = mSpecial.commitSequence) {
            const CmTimeSlice& start = mSpecial.master != nullptr ? committedInMaster : committed;
            if (kind == SmCommitKind::LimitToKeepTime && start.IsValid()) sequences->CommitState(start.GetBegin());
            if (kind == SmCommitKind::RecordsWritten) sequences->CommitState(from);
        }
        mBuffering = false;
        // Only the memory knows which records were not committed. After a kill, they would be played.
        for (const auto& [name, column] : mColumns)
            NmError::Attempt([&, &each = *column] { each.ClearBufferIfOpen({}, SmClearBuffer::Everything); });
        ReleaseKeptOpenIfIdle();
        return committed.IsValid();
    } catch (const CmError& error) {
        NM_THROW(CmTableError, CommitFailed, CmTableError::CommitRecords, error);
    }
}

bool CmTable::CommitPreBuffer(CmTimeStamp from, SmSequence sequence) {
    // A record that arrived between beginning and committing could be dropped, so the lock spans both.
    const CmScopedCriticalSectionLock lock(mLock);
    if (sequence == SmSequence::Break) BeginBufferingRecords();
    return mPrebuffer->CommitRecords(from);
}

// --- Dropping buffered records ---

void CmTable::EndBuffering() {
    const CmScopedCriticalSectionLock lock(mLock);
    if (!mBuffering) return;
    mPrebuffer->ClearBuffer(SmClearBuffer::Everything);
    CommitRecords(CmTimeStamp(SmStampKind::Maximum), SmCommitKind::NothingWritten);
}

void CmTable::EndBufferingWithoutWriter() {
    const CmScopedCriticalSectionLock lock(mLock);
    if (!HasWriteCursor()) EndBuffering();
}

void CmTable::ClearBuffer(SmClearBuffer clear) {
    const CmScopedCriticalSectionLock lock(mLock);
    try {
        for (const auto& [name, column] : mColumns) column->ClearBufferIfOpen(GetBufferKeepTime(), clear);
    } catch (const CmError& error) {
        NM_THROW(CmTableError, ClearFailed, CmTableError::ClearBuffer, error);
    }
    ReleaseKeptOpenIfIdle();
}

bool CmTable::ClearPreBuffer(SmClearBuffer clear) {
    const CmScopedCriticalSectionLock lock(mLock);
    mPrebuffer->ClearBuffer(clear);
    ReleaseKeptOpenIfIdle();
    return mPrebufferMode == pre_buffer_mode_t::Disk;
}

void CmTable::RemoveOutdatedBufferedRecords() {
    const CmScopedCriticalSectionLock lock(mLock);
    ThrowIfNotActive();
    const CmTimeSpan keepTime = GetBufferKeepTime();
    if (keepTime != CmTimeSpan()) RemoveOutdatedBufferedRecordsTS(GoBack(keepTime));
}

void CmTable::RemoveOutdatedBufferedRecordsTS(CmTimeStamp cutoff) {
    const CmScopedCriticalSectionLock lock(mLock);
    try {
        if (mSpecial.master != nullptr) cutoff = mSpecial.master->RemoveOutdatedBufferedRecordsOnMaster(cutoff);
        for (const auto& [name, column] : mColumns)
            if (column.get() != mSpecial.master) column->RemoveOutdatedBufferedRecordsOnNonMaster(cutoff);
    } catch (const CmError& error) {
        NM_THROW(CmTableError, "Error removing records from table!", CmTableError::RemoveRecords, error);
    }
    ReleaseKeptOpenIfIdle();
}

bool CmTable::DiscardBufferedRecords() {
    const CmScopedCriticalSectionLock lock(mLock);
    KeepOpen(false);
    const CmTimeSlice always{CmTimeStamp(SmStampKind::Minimum), CmTimeStamp(SmStampKind::Maximum)};
    return HasBufferedRecords() && RemoveRecordsInTimeSlice(always, {.buffered = true, .zeroLength = true});
}

// --- Signing ---

void CmTable::CommitSignature() {
    const CmScopedCriticalSectionLock lock(mLock);
    if (mActive && mSpecial.master != nullptr && mSpecial.signature != nullptr)
        SignPendingHashes(*mSpecial.master, *mSpecial.signature, SmSignHashes::All, mCertificate);
}

void CmTable::CommitSignatureInPause() {
    const CmScopedCriticalSectionLock lock(mLock);
    if (mWriter.cursor && mWriter.cursor->IsPausing()) CommitSignature();
}

std::string CmTable::GetOpenChainLink() const {
    const CmScopedCriticalSectionLock lock(mLock);
    if (mSpecial.signature == nullptr) return {};
    try {
        const CmScopedReadCursor cursor(*mSpecial.signature, SmVisibility::Committed);
        if (!cursor->IsValid()) return {};
        CmRecord record;
        cursor->GetRecord(record);
        CmSignature last;
        last.DeserializeFromRecord(&record);
        return last.IsUnchained() ? std::string() : last.GetHashOfHashes();
    } catch (const CmError&) {
        return {};  // Nothing can continue from a signature that cannot be read.
    }
}

void CmTable::ContinueChain(const std::string& link) {
    const CmScopedCriticalSectionLock lock(mLock);
    if (link.empty() || mSplitCount != 0 || !mActive) return;
    if (!mOpen) {
        if (IsEmpty()) mInheritedChainLink = link;
    } else if (mSpecial.master != nullptr && mSpecial.signature != nullptr && mSpecial.signature->IsBankEmpty() &&
               mSpecial.master->GetSignatureHash().empty()) {
        mSpecial.master->SetSignatureHash(link);
    }
}

CmHashLists CmTable::GetPendingHashLists() const {
    const CmScopedCriticalSectionLock lock(mLock);
    return mSpecial.master != nullptr ? mSpecial.master->GetPendingHashLists() : CmHashLists();
}

void CmTable::EnableSigning() {
    const CmScopedCriticalSectionLock lock(mLock);
    CreateTableColumns({SignatureColumnName});
    mBank->SetSigningAlgorithm(signing_algorithm_t::Sha2);
}

}  // namespace NmDatabase
