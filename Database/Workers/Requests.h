// The work that retention hands to the background pools. Plain values.
#pragma once

#include <cstdint>
#include <optional>
#include <string>

#include "Database/Configuration/DatabaseConfiguration.h"
#include "Database/Events/DatabaseEvent.h"

namespace NmDatabase {

// The events are prepared by the caller that decided on the work, and are posted when the work is done.
struct SmArchiveTableWork {
    CmDatabaseEvent begun, succeeded, failed;
    std::string name;
    std::string archiveSource;  // The live table, or empty if there is none.
    // The SmBankSettings::revision whose limits demand the work. After a change, the next disk check decides anew.
    std::optional<std::uint64_t> bankRevision{};
};

using SmArchiveTableDeletion = SmArchiveTableWork;

// Which of a table's buffered records are given up before it is archived.
enum class SmDropBuffered { Outdated, All };

struct SmArchiveRequest : SmArchiveTableWork {
    SmArchiveLink link;
    SmDropBuffered dropBuffered = SmDropBuffered::Outdated;
};

}  // namespace NmDatabase
