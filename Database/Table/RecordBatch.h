// The records that one call adds to a table: a list of column names and a list of records of the same length.
#pragma once

#include <span>
#include <string>

#include "Database/Record/Record.h"

namespace NmDatabase {

struct SmRecordToWrite {
    // Borrowed for the call, and never null. A column of the kind State may change its end time and flags.
    CmRecord* record = nullptr;
    // "On" or "off" in a column of the kind State. Other columns ignore it.
    bool state = false;
};

using CmColumnNames = std::span<const std::string>;
using CmRecordsToWrite = std::span<const SmRecordToWrite>;

// Whether a disk pre-buffer removes its outdated records after the batch is written.
enum class SmTrim { No, Yes };

}  // namespace NmDatabase
