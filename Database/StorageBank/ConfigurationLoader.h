// Finds and reads a bank's configuration in either format, and checks the master password against it.
// Thread-safe. Nothing is written.
#pragma once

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

}  // namespace NmDatabase
