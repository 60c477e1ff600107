// The work that retention hands to the background pools. Plain values.
#pragma once

#include <cstdint>
#include <optional>
#include <string>

#include "Database/Configuration/DatabaseConfiguration.h"
#include "Database/Events/DatabaseEvent.h"

namespace NmDatabase {

// What the events name that report the work; see Retention/RetentionEvents.h. Each uses only some of it.
struct SmRetentionSubject {
    NmFile::CmDirectory bank;
    std::string storageId;
    std::string name;
    std::string archiveSource;  // The live table, or empty if there is none.
    NmTimeStamp::CmTimeSpan maxAge{};
    std::uint64_t bytes = 0;          // The limit of size or of free space that was reached.
    const char* spaceLimitName = "";  // "delete" or "archive"
    const char* reason = "";          // A further sentence, after a blank.
};

// A limit can queue all archives of a bank at once, so this is small, and the events are made when they are posted.
struct SmArchiveTableWork : SmRetentionSubject {
    SmEventId begun{};  // The event that says why the work is done.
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
