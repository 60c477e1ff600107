// Finds the records in a part of a block file that no index describes. See doc/database-column-folder.md.
//
// Each header says where the next record begins. Behind a damaged one, the scan continues at the next place from which
// several headers follow each other. Bytes that the disk cannot read are treated as damaged.
#pragma once

#include <cstdint>
#include <vector>

#include "Database/ColumnBank/IndexFormat.h"
#include "Primitives/File/RandomAccessFile.h"

namespace NmDatabase {

// The bytes from `begin` up to but not including `end`.
struct SmByteRange {
    std::uint32_t begin = 0;
    std::uint32_t end = 0;
};

struct SmBlockScan {
    // In the order of the file. A damaged time can put a record out of order.
    std::vector<SmSecondaryEntry> records;
    // The parts that hold neither records nor the beginning of a record that was never finished.
    std::vector<SmByteRange> damages;
    // All bytes from here to the end of the area are zero.
    std::uint32_t usedEnd = 0;
    bool hasUnreadableBytes = false;
};

// The area must lie in the file. Throws nothing but std::bad_alloc.
SmBlockScan ScanBlockFile(const NmFile::CmRandomAccessFile& file, std::uint32_t block, SmByteRange area);

}  // namespace NmDatabase
