// Finds and reads a bank's configuration in either format, and checks the master password against it.
// Thread-safe. Nothing is written.
#pragma once

#include <cstdint>
#include <optional>
#include <string>

#include "Database/Configuration/DatabaseConfiguration.h"
#include "Primitives/File/Directory.h"

namespace NmDatabase {

struct SmLoadedBankConfiguration {
    SmBankConfiguration configuration;
    // Which of a format 1.1 table's two passwords is tried first.
    password_selection_t passwordSelection = password_selection_t::PasswordA;
};

// Returns "config.xml" if it is well-formed, and otherwise the temporary file of an interrupted replacement. Throws
// CmDatabaseError if there is neither.
NmFile::CmFile FindBankConfigurationFile(const NmFile::CmDirectory& bankDirectory);

// Throws CryptographicError for a wrong password, and NmError::CmError if the file cannot be read.
SmLoadedBankConfiguration LoadBankConfiguration(const NmFile::CmFile& file, const std::string& masterPassword);

// What a bank's "config.xml" holds, and what its copy holds. A bank replaces the copy after each change of the file, so
// that it can continue if somebody loses the file or puts an old one in its place. An earlier version of this program
// changes only the file, so the copy never replaces a file that can be read.
struct SmBankConfigurationWithCopy {
    SmLoadedBankConfiguration loaded;
    std::uint64_t fileSize = 0;
    std::optional<SmLoadedBankConfiguration> copy;  // Empty if there is none that the password opens.
    std::string problem;  // Why `loaded` comes from the copy. Empty if it comes from the file.
};

// Fails like the two functions above, with the failure of the file itself, if the copy cannot be read either.
SmBankConfigurationWithCopy LoadBankConfigurationWithCopy(const NmFile::CmDirectory& bankDirectory,
                                                          const std::string& masterPassword);

}  // namespace NmDatabase
