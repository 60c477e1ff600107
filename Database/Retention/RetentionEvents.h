// The events that report the work of retention. All of their strings are in one table.
#pragma once

#include "Database/Events/DatabaseEvent.h"
#include "Database/Workers/Requests.h"
#include "Primitives/Error/Error.h"

namespace NmDatabase {

// The id in `work` must be that of an event that begins an archiving, a move or a deletion.
CmDatabaseEvent DescribeBegin(const SmArchiveTableWork& work);
CmDatabaseEvent DescribeSuccess(const SmArchiveTableWork& work);
CmDatabaseEvent DescribeFailure(const SmArchiveTableWork& work, const NmError::CmError& error);

}  // namespace NmDatabase
