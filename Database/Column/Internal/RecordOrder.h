// Finds the records that contradict the others. Records follow each other in time, so a record with a damaged time
// stands out of the order that the others agree on.
#pragma once

#include <vector>

#include "Database/ColumnBank/IndexFormat.h"

namespace NmDatabase {

// Sorts the records of all blocks, and moves those that contradict the others to `dropped`, which is as few as
// possible. What remains is in time order without overlaps, and so are the blocks that it lies in.
void DropContradictions(std::vector<SmSecondaryEntry>& records, std::vector<SmSecondaryEntry>& dropped);

}  // namespace NmDatabase
