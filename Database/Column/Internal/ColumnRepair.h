// Rebuilds a column's indexes from its block files.
//
// Secondary tables that still fit the block files are kept, and only the bytes that none of them covers are scanned.
// Records are never rewritten. "pindex.idx" stops saying "CLOS" before any other file changes, so a repair that fails
// or is interrupted is started again by the next opening.
#pragma once

#include "Database/Bank/RepairInfo.h"
#include "Database/Column/Internal/ColumnData.h"
#include "Database/Column/TableColumn.h"

namespace NmDatabase {

// Expects the column's lock, and no open file. Afterwards the bank has the folder's size and the records' time range.
// Throws NmError::CmError, also if the repair is cancelled.
void DoRepair(CmColumnData& data, SmRepairInfo& repairInfo, SmRepairDepth depth);

}  // namespace NmDatabase
