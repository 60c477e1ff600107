// Reads the document with which a client changes the settings of existing banks and tables and installs certificates.
// doc/database-documents.md lists its keys.
//
// Thread-safe. Every failure throws NmError::CmError, so a document is either read completely or not at all.
#pragma once

#include <string>
#include <vector>

#include "Database/Configuration/DatabaseConfiguration.h"
#include "Database/Configuration/OfflineConfigurationHelper.h"
#include "Database/Signing/Certificate.h"

namespace NmDatabase {

// Each list is in document order.
struct SmDatabaseConfigurationUpdate {
    std::vector<CmCertificate> certificates;
    std::vector<SmBankConfigurationUpdate> banks;
    std::vector<SmTableConfigurationUpdate> tables;
};

class CmXmlReaders {
public:
    // Each table's update starts from the settings that `offlineHelper` keeps for it. The helper is not changed.
    static SmDatabaseConfigurationUpdate XMLReadDatabaseConfiguration(const std::string& text,
                                                                      ImOfflineConfigurationHelper& offlineHelper);
};

}  // namespace NmDatabase
