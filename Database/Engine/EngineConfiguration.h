// The settings with which the server constructs the database. A plain value.
#pragma once

#include <cstdint>

#include "Database/Bank/BankConfigurationHelper.h"
#include "Database/Configuration/BlockFileSettings.h"
#include "Database/Documents/ServerSections.h"
#include "Database/Signing/Certificate.h"

namespace NmDatabase {

struct SmDatabaseConfiguration {
    SmDisplayNames displayNames = SmDisplayNames::Off;
    SmBlockFileSettings diskUtilization;
    CmCertificate certificate;
    // With fewer free bytes than these on a volume, its oldest archives are deleted or archived.
    std::uint64_t forceDeleteLimit = 0;
    std::uint64_t forceArchiveLimit = 0;
    SmTableSplitSettings tableSplit;
    SmTableDatabaseSettings tableDatabase;
};

}  // namespace NmDatabase
