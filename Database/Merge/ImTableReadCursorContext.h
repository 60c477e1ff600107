// Opens read cursors on tables by name, and opens and closes the tables themselves as needed.
//
// A context serves one thread at a time. Its destructor closes whatever is still open.
#pragma once

#include <string>

#include "Database/Table/ImTableReadCursor.h"

namespace NmDatabase {

class ImTableReadCursorContext {
public:
    virtual ~ImTableReadCursorContext() = default;

    // The context owns the cursor until CloseTableReadCursor.
    virtual NmInterface::ImTableReadCursor* OpenTableReadCursor(const std::string& tableName, bool includeArchives) = 0;
    // Ignores null and cursors that this context did not open. Never throws.
    virtual void CloseTableReadCursor(NmInterface::ImTableReadCursor* cursor) = 0;
};

}  // namespace NmDatabase
