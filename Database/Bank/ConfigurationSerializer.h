// Reads and writes the configuration files of banks and tables through Database/Formats. It adds the file's role to
// errors, and converts tables of format 1.1.
//
// Thread-safe. Failures throw NmError::CmError. The errors of a password converter pass through unchanged.
#pragma once

#include <string>

#include "Database/Configuration/DatabaseConfiguration.h"
#include "Primitives/File/File.h"

namespace NmDatabase {

class IPasswordConverter;

class ConfigurationSerializer {
public:
    static SmVersionedTableConfiguration ReadVersionedTableConfigFile(const NmFile::CmFile& file);
    // Without a converter, an encrypted table of format 1.1 gets selector 0, and password A as its encrypted password.
    static SmTableBankCacheInformation ReadTableConfigFile(const NmFile::CmFile& file, IPasswordConverter* converter);
    static SmTableBankCacheInformation ConvertTableCacheInformation(SmTableBankCacheInformationV11 table,
                                                                    IPasswordConverter& converter);
    // These write in place. BankConfigurationHelper replaces a file safely.
    static void WriteTableConfigFile(const NmFile::CmFile& file, const SmTableConfiguration& configuration);
    static void WriteTableConfigFileWithCache(const NmFile::CmFile& file, const SmTableBankCacheInformation& table);
    // Returns the data of the table's catalogue row.
    static std::string SerializeTableCacheInformation(const SmTableBankCacheInformation& table);
};

class CmCacheFileWriter {
public:
    static SmVersionedBankConfiguration ReadVersionedStorageBankConfigFile(const NmFile::CmFile& file);
    static void WriteStorageBankConfiguration(const NmFile::CmFile& file, const SmBankConfiguration& configuration);
};

}  // namespace NmDatabase
