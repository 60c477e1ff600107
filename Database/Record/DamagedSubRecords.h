// Tells whether a record has lost sub-records to a damage. The record itself keeps only those before it.
#pragma once

#include "Database/Record/Record.h"

namespace NmDatabase {

// Returns true if what follows the sub-records found is damaged, and not only out of order: its headers do not lead to
// the end of the payload. Ask only about a record that was stored with sub-records.
bool HasDamagedSubRecords(const CmRecord& record);

}  // namespace NmDatabase
