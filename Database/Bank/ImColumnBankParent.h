// What a column bank needs from its table bank. Column banks call it from any thread, with none of their locks held.
#pragma once

#include <cstdint>
#include <string>

#include "Database/Configuration/Enumerations.h"
#include "Database/Events/EventId.h"
#include "Primitives/File/Directory.h"
#include "Primitives/TimeStamp/TimeSlice.h"

namespace NmDatabase {

// How a table encrypts its records. The size and the password are set only if it has an algorithm.
struct SmTableEncryptionRequest {
    encryption_algorithm_t algorithm = encryption_algorithm_t::Disabled;
    std::uint64_t sizeToEncrypt = 0;
    std::string password;
};

class ImColumnBankParent {
public:
    virtual ~ImColumnBankParent() = default;

    // The table folder.
    virtual NmFile::CmDirectory GetDirectory() const = 0;
    // The path by which the files of the table are opened. It may say nothing to people.
    virtual NmFile::CmDirectory GetOpenDirectory() const { return GetDirectory(); }
    // Reuses the memory of the request's password.
    virtual void GetTableEncryption(SmTableEncryptionRequest& request) const = 0;
    // Called before a file changes. See ImStorageBank::BeginChange.
    virtual void BeginChange() = 0;

    // The reports never throw.
    virtual void OnSpaceAllocated(std::uint64_t bytes) = 0;
    virtual void OnSpaceReleased(std::uint64_t bytes) = 0;
    virtual void OnTimeSliceExtended(const NmTimeStamp::CmTimeSlice& slice) = 0;
    // The column's time range shrank or was cleared.
    virtual void OnTimeSliceChanged() = 0;
    virtual void ReportColumnEvent(const std::string& columnName, SmEventId id, SmSeverity severity,
                                   const std::string& message) = 0;
};

}  // namespace NmDatabase
