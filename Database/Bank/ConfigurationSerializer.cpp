/*
 * Passes configuration files to and from CmXmlCacheConfigHandler and wraps its errors in a CmError
 * that says which kind of file was concerned. Table files are read in two steps: first into a
 * structure tagged with its version, then, for format 1.1, through Convert into the current
 * structure. The conversion runs outside the try blocks, so a converter's errors are not mistaken
 * for read errors. Nothing is kept between calls.
 */
#include "Database/Bank/ConfigurationSerializer.h"

#include <utility>

#include "Database/Bank/ImStorageBank.h"
#include "Database/Formats/XmlCacheConfigHandler.h"

using NmError::CmError;
using NmFile::CmFile;
using NmFile::CmFileError;

namespace NmDatabase {
namespace {

// Carries a format 1.1 configuration over to the current one. An unencrypted table returns early
// with an undefined selection, so the converter is not called and adds no password to the bank's
// list.
SmTableConfiguration Convert(const SmTableConfigurationV11& old, IPasswordConverter* converter) {
    SmTableConfiguration configuration{old, {}};
    configuration.passwordSelection = password_selection_t::Undefined;
    if (old.encryptionAlgorithm == encryption_algorithm_t::Disabled) return configuration;
    // This is the result without a converter. With one, both old passwords are handed over and its
    // answer replaces this value; a returned selector of 3 becomes the selection 3 by a plain
    // cast.
    SmConvertedPassword password{0, old.passwordA};
    if (converter != nullptr) password = converter->ConvertTablePassword(old.passwordA, old.passwordB);
    configuration.passwordSelection = static_cast<password_selection_t>(password.selector);
    configuration.encryptedPassword = std::move(password.cipherText);
    return configuration;
}

}  // namespace

SmVersionedTableConfiguration ConfigurationSerializer::ReadVersionedTableConfigFile(const CmFile& file) {
    try {
        // Opening a named pipe would block until another process opens it too.
        if (!file.IsRegular())
            NM_THROW(CmFileError, "'" + file.GetPath() + "' is not a regular file!", CmFileError::WrongKind);
        SmVersionedTableConfiguration result;
        CmXmlCacheConfigHandler::ReadVersionedTableConfigFile(file, result);
        return result;
    } catch (const CmError& cause) {
        // The original error stays in the chain as the cause, so checks such as IsSystemFailure
        // can still find it. This also wraps the WrongKind error from above.
        NM_THROW(CmError, "Error reading table config.xml file!", cause);
    }
}

SmTableBankCacheInformation ConfigurationSerializer::ReadTableConfigFile(const CmFile& file,
                                                                         IPasswordConverter* converter) {
    SmVersionedTableConfiguration read = ReadVersionedTableConfigFile(file);
    // The explicit move is needed because a member of a local variable would otherwise be copied,
    // including its columns.
    if (read.version == BankConfigurationVersion::V12) return std::move(read.v12);
    // From a format 1.1 file only the configuration is filled in. The name, size and columns keep
    // their defaults, so the caller must get them elsewhere.
    SmTableBankCacheInformation table;
    table.configuration = Convert(read.v11, converter);
    return table;
}

// Takes the table by value so that its name and columns can be moved on. The converter is a
// reference, so the fallback of Convert for a missing one cannot apply here.
SmTableBankCacheInformation ConfigurationSerializer::ConvertTableCacheInformation(SmTableBankCacheInformationV11 table,
                                                                                  IPasswordConverter& converter) {
    return {std::move(table.name), table.size, std::move(table.columns), Convert(table.configuration, &converter)};
}

void ConfigurationSerializer::WriteTableConfigFile(const CmFile& file, const SmTableConfiguration& configuration) {
    try {
        CmXmlCacheConfigHandler::WriteTableConfigFile(file, configuration);
    } catch (const CmError& cause) {
        NM_THROW(CmError, "Error writing table config.xml file with columns!", cause);
    }
}

void ConfigurationSerializer::WriteTableConfigFileWithCache(const CmFile& file,
                                                            const SmTableBankCacheInformation& table) {
    try {
        CmXmlCacheConfigHandler::WriteTableConfigFileWithCache(file, table);
    } catch (const CmError& cause) {
        NM_THROW(CmError, "Error writing table config.xml file with columns!", cause);
    }
}

// Produces a string and touches no file, so there is no file role to add and errors of the handler
// pass through as they are.
std::string ConfigurationSerializer::SerializeTableCacheInformation(const SmTableBankCacheInformation& table) {
    return CmXmlCacheConfigHandler::WriteTableCacheInformation(table);
}

// Returns the configuration in the version that the file has. Unlike ReadTableConfigFile it
// converts nothing, so the caller must look at the version.
SmVersionedBankConfiguration CmCacheFileWriter::ReadVersionedStorageBankConfigFile(const CmFile& file) {
    try {
        SmVersionedBankConfiguration result;
        CmXmlCacheConfigHandler::ReadVersionedStorageConfiguration(file, result);
        return result;
    } catch (const CmError& cause) {
        NM_THROW(CmError, "Error reading storage config.xml file!", cause);
    }
}

void CmCacheFileWriter::WriteStorageBankConfiguration(const CmFile& file, const SmBankConfiguration& configuration) {
    try {
        CmXmlCacheConfigHandler::WriteStorageConfigFile(file, configuration);
    } catch (const CmError& cause) {
        NM_THROW(CmError, "Error writing storage config.xml file!", cause);
    }
}

}  // namespace NmDatabase
