// How thoroughly a column's indexes are checked before they are written anew.
#pragma once

namespace NmDatabase {

// A normal repair keeps the secondary indexes that fit the block files. A full one checks every entry.
enum class SmRepairDepth { Normal, Full };

}  // namespace NmDatabase
