// The choices of a column's repair.
#pragma once

namespace NmDatabase {

// How thoroughly the indexes are checked before they are rewritten. A normal repair keeps the secondary indexes that
// fit the block files. A full one checks every entry.
enum class SmRepairDepth { Normal, Full };

// What to do if the disk refuses the repaired indexes. Kept in memory, they still serve readers, and a fatal error
// stops the writers.
enum class SmUnsavedIndexes { Fail, KeepInMemory };

}  // namespace NmDatabase
