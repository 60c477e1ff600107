// The operations of CmTable that hand out cursors and add records.
#include "Database/Table/Table.h"

#include <algorithm>
#include <exception>

#include "Database/Errors/CodedErrors.h"
#include "Database/Table/PreBuffer.h"

using NmError::CmError;
using NmThread::CmScopedCriticalSectionLock;
using NmTimeStamp::CmTimeSlice;

namespace NmDatabase {

// --- Reading ---

std::unique_ptr<CmTableReadCursor> CmTable::CreateTableReadCursor() const {
    return std::make_unique<CmTableReadCursor>(mCertificate, mLock);
}

ImServerTableReadCursor* CmTable::OpenTableReadCursor(std::unique_ptr<ImServerTableReadCursor> cursor) {
    if (!cursor) cursor = CreateTableReadCursor();
    ImServerTableReadCursor* const opened = cursor.get();
    try {
        CmNameMap<CmTableColumn*> columns;
        {
            // The cursor is listed before it is opened, so that it cannot miss a Deactivate.
            const CmScopedCriticalSectionLock lock(mLock);
            auto& reader = mReadCursors.emplace_back();
            reader.cursor = std::move(cursor);
            columns = OpenAllColumns(reader.columns);
            if (!mActive) opened->Deactivate();
        }
        opened->Open(columns);
        return opened;
    } catch (const CmTableReadCursorError&) {
        CloseTableReadCursor(opened);
        throw;
    } catch (const CmError& error) {
        CloseTableReadCursor(opened);
        NM_THROW(CmTableReadCursorError, "Error opening table read cursor for table!", CmTableReadCursorError::Open,
                 error);
    }
}

bool CmTable::CloseTableReadCursor(const NmInterface::ImTableReadCursor* cursor) {
    CmReadCursors closing;
    {
        const CmScopedCriticalSectionLock lock(mLock);
        const auto found = std::find_if(mReadCursors.begin(), mReadCursors.end(),
                                        [cursor](const auto& each) { return each.cursor.get() == cursor; });
        if (found == mReadCursors.end()) return false;
        closing.splice(closing.end(), mReadCursors, found);
        ++mOpenCount;  // Keeps the columns alive while the lock is released.
    }
    closing.front().cursor->Close();
    closing.clear();
    Close();
    return true;
}

// --- Writing ---

CmScopedTableWriteCursor::~CmScopedTableWriteCursor() {
    try {
        Close();
    } catch (const std::exception&) {
        // The column keeps its fatal error.
    }
}

CmTimeSlice CmTable::GetWriteStartSlice() const {
    if (mSpecial.master != nullptr) return mSpecial.master->GetLastTimeSlice();
    return IsEmpty() ? CmTimeSlice() : GetStoredTimeSlice();
}

CmTableWriteCursor* CmTable::OpenWriteCursor(SmSigning signing) {
    const CmScopedCriticalSectionLock lock(mLock);
    if (!mWriter.cursor) {
        try {
            ThrowIfNotActive();
            SmOpenCursor<CmTableWriteCursor> writer;
            const CmNameMap<CmTableColumn*> columns = OpenAllColumns(writer.columns);
            writer.cursor = std::make_unique<CmTableWriteCursor>(mCertificate, columns, mSpecial, mBuffering, signing,
                                                                 GetWriteStartSlice());
            mWriter = std::move(writer);
        } catch (const CmTableWriteCursorError&) {
            throw;
        } catch (const CmError& error) {
            NM_THROW(CmTableWriteCursorError, "Error opening table write cursor for table!",
                     CmTableWriteCursorError::Open, error);
        }
    }
    ++mWriterCount;
    return mWriter.cursor.get();
}

void CmTable::CloseWriteCursor(CmTableWriteCursor* handle) {
    const CmScopedCriticalSectionLock lock(mLock);
    CmTableWriteCursor& cursor = HandleToInternal(handle);
    if (--mWriterCount != 0) return CommitSignature();
    // On disk, the columns drop their buffered records themselves.
    if (mPrebufferMode == pre_buffer_mode_t::Memory) mPrebuffer->ClearBuffer(SmClearBuffer::Everything);
    mPrebuffer->ForgetStates();
    const std::unique_ptr<CmError> failure = cursor.Close();
    mWriter.cursor.reset();
    mWriter.columns.clear();
    CommitSignature();
    CloseIfUnused();
    if (failure) throw CmError(*failure);
}

CmTableWriteCursor& CmTable::HandleToInternal(const CmTableWriteCursor* handle) const {
    if (handle == nullptr || handle != mWriter.cursor.get())
        NM_THROW(NmError::CmIntegrityError, "Wrong cursor ID provided", NmError::CmIntegrityErrorCode::OutOfRange);
    return *mWriter.cursor;
}

std::string CmTable::GetColumnIdOfWriteCursor(CmTableWriteCursor* handle, const std::string& name) const {
    const CmScopedCriticalSectionLock lock(mLock);
    return HandleToInternal(handle).GetColumnId(name);
}

void CmTable::CheckBatch(CmTableWriteCursor* handle, CmColumnNames names, CmRecordsToWrite records) const {
    const CmScopedCriticalSectionLock lock(mLock);
    HandleToInternal(handle).CheckBatch(names, records);
}

void CmTable::AddRecords(CmTableWriteCursor* handle, CmColumnNames names, CmRecordsToWrite records, SmTrim trim) {
    const CmScopedCriticalSectionLock lock(mLock);
    ThrowIfNotActive();
    mPrebuffer->AddRecords(handle, names, records, trim);
}

void CmTable::AddRecordsToWriteCursor(CmTableWriteCursor* handle, CmColumnNames names, CmRecordsToWrite records,
                                      SmCommit commit) {
    const CmScopedCriticalSectionLock lock(mLock);
    HandleToInternal(handle).AddRecords(names, records, commit);
}

}  // namespace NmDatabase
