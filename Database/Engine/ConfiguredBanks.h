// What the server has to remember about the banks of its document, which names only their folders.
//
// A bank keeps the id under which the catalogue knows it, because its own configuration holds that id. If a client
// gives the bank another master password, the next start needs that too. It is stored in the catalogue's folder, apart
// from the recordings that it protects, or in the bank if there is no catalogue. It is encrypted as all passwords of
// documents are. What was stored before the host had a passphrase of its own can still be read.
//
// Thread-safe for different banks. Failures: NmError::CmError.
#pragma once

#include <string>
#include <vector>

#include "Database/Bank/BankInfo.h"

namespace NmDatabase {

// Returns an empty string for a new bank and for one whose configuration cannot be read.
std::string ReadIdOfBank(const NmFile::CmDirectory& bankDirectory);

class CmMasterPasswordFile {
public:
    // The catalogue's folder may be empty. The bank must have its id.
    CmMasterPasswordFile(const std::string& catalogueFolder, const std::string& bankPath, const std::string& bankId);

    // Returns the stored password that opens the bank, or an empty string if none does.
    std::string FindPassword(const NmFile::CmDirectory& bankDirectory) const;
    // Returns true if the file stores this password alone, protected with the passphrase that is in use.
    bool Holds(const std::string& password) const;
    // While a password is being changed, the file holds the new and the old one. Empty passwords are left out.
    void Save(const std::vector<std::string>& passwords) const;

private:
    std::vector<std::string> ReadLines() const;

    const NmFile::CmFile mFile;
};

}  // namespace NmDatabase
