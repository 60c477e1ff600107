// Steps that the cursors of tables and of archives have in common.
#pragma once

#include <cstddef>
#include <string>

#include "Database/Errors/CodedErrors.h"
#include "Database/Table/ImTableReadCursor.h"

namespace NmDatabase {

// Runs the work, and makes any NmError::CmError the cause of a CmTableReadCursorError. Pass NM_LOCATION.
template <class Work>
auto WrapReadErrors(const std::string& location, CmTableReadCursorError::SmCode code, const char* message,
                    const Work& work) {
    try {
        return work();
    } catch (const NmError::CmError& error) {
        throw CmTableReadCursorError(location, message, code, error);
    }
}

inline void CheckSizesMatch(std::size_t columns, std::size_t records) {
    if (columns != records)
        NM_THROW(NmError::CmIntegrityError, "Array of column ids and records must match in size!",
                 NmError::CmIntegrityErrorCode::InvalidState);
}

inline void CheckColumnIdInRange(CmColumnId id, std::size_t count) {
    if (id >= count)
        NM_THROW(CmTableReadCursorError, "Error getting column id for archive table column of table read cursor!",
                 CmTableReadCursorError::GetColumnId);
}

inline NmTimeStamp::CmTimeStamp GetInitialCursorTime() { return {1970, 1, 1, 0, 0, 0, 0, false}; }

inline void ClearRecordRequest(SmRecordRequest& request) {
    request.record.reset();
    if (request.previousSlice != nullptr) *request.previousSlice = {};
    if (request.nextSlice != nullptr) *request.nextSlice = {};
}

}  // namespace NmDatabase
