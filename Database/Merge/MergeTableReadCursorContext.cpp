/*
 * Opens one cursor for each table name, puts a merging cursor over them when there are several,
 * and closes them all through the context that opened them.
 */
#include "Database/Merge/MergeTableReadCursorContext.h"

#include "Database/Merge/MergeTableReadCursor.h"

namespace NmDatabase {

CmMergeTableReadCursorContext::CmMergeTableReadCursorContext(std::unique_ptr<ImTableReadCursorContext> context,
                                                             const std::list<std::string>& tableNames,
                                                             bool includeArchives)
    : mContext(std::move(context)) {
    if (tableNames.empty()) NM_THROW(NmError::CmError, "No table to open cursors on");
    try {
        for (const std::string& name : tableNames)
            mTableCursors.push_back(mContext->OpenTableReadCursor(name, includeArchives));
        if (mTableCursors.size() > 1) mMergeCursor = std::make_unique<CmMergeTableReadCursor>(mTableCursors);
    } catch (...) {
        // The destructor does not run for an object whose constructor throws, so the cursors
        // opened so far are closed here.
        CloseCursors();
        throw;
    }
    mCursor = mMergeCursor ? mMergeCursor.get() : mTableCursors.front();
}

CmMergeTableReadCursorContext::~CmMergeTableReadCursorContext() { CloseCursors(); }

void CmMergeTableReadCursorContext::CloseCursors() {
    // The merging cursor borrows the table cursors, so it goes before they are closed.
    mMergeCursor.reset();
    for (ImTableReadCursor* cursor : mTableCursors) mContext->CloseTableReadCursor(cursor);
}

}  // namespace NmDatabase
