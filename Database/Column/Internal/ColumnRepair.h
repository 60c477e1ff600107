// Rebuilds a column's indexes from its files.
//
// The secondary tables say where the records are, and the block files are asked whether that is true. Only the bytes
// that no entry covers are searched for records. A damage therefore costs the records that it hit. Records are never
// rewritten and no block file is deleted: a record that contradicts the others is only left out of the indexes.
//
// Everything is read before anything is changed. "pindex.idx" stops saying "CLOS" before any other file changes, so a
// repair that fails or is interrupted is started again by the next opening. In a bank that is not writable, no file
// changes, and the indexes are kept in memory until the column is closed.
//
// If the disk cannot read all block files, the repair tries again for some seconds before it leaves out their records.
#pragma once

#include "Database/Bank/RepairInfo.h"
#include "Database/Column/Internal/ColumnData.h"

namespace NmDatabase {

// Expects the column's lock, and no open file. Afterwards the bank has the folder's size and the records' time range.
// Throws NmError::CmError, also if the repair is cancelled.
void DoRepair(CmColumnData& data, SmRepairInfo& repairInfo, SmRepairDepth depth,
              SmUnsavedIndexes unsaved = SmUnsavedIndexes::Fail) NM_REQUIRES(ColumnLock);

}  // namespace NmDatabase
