// Reads and writes the XML that banks and tables store: a bank's config.xml and cache.xml, a table's config.xml, and
// the compact table text that the catalogue keeps. doc/database-files.md describes all of them.
//
// Every function is thread-safe and keeps no state. Invalid content throws NmError::CmError, and the structure that
// was being filled may then be partly changed. File errors pass through unless a comment says otherwise.
#pragma once

#include <functional>
#include <string>

#include "Database/Configuration/DatabaseConfiguration.h"
#include "Primitives/File/Directory.h"
#include "Primitives/File/File.h"

namespace NmDatabase {

class CmXmlCacheConfigHandler {
public:
    // A bank's config.xml. Formats 1.1 and 1.2 are read, and 1.2 is written. A file error is thrown as the cause of a
    // CmError.
    static void ReadVersionedStorageConfiguration(const NmFile::CmFile& file, SmVersionedBankConfiguration& result);
    static void WriteStorageConfigFile(const NmFile::CmFile& file, const SmBankConfiguration& configuration);

    // A table's config.xml. It holds neither the table's name and size nor its encrypted password. The writers
    // overwrite the file in place.
    static void ReadVersionedTableConfigFile(const NmFile::CmFile& file, SmVersionedTableConfiguration& result);
    static void WriteTableConfigFile(const NmFile::CmFile& file, const SmTableConfiguration& configuration);
    static void WriteTableConfigFileWithCache(const NmFile::CmFile& file, const SmTableBankCacheInformation& table);

    // Calls `callback` for each table of a bank's cache.xml, in file order, without holding the file in memory. Pass
    // the text to ReadTableCacheInformation or ReadTableCacheInformationV11 according to the version; the callback may
    // overwrite it. If the file is damaged, the tables before the damage may already have been delivered. Errors of
    // the callback pass through.
    using TableTextCallback = std::function<void(BankConfigurationVersion version, std::string& text)>;
    static void ReadStorageBankCacheFile(const NmFile::CmFile& file, TableTextCallback callback);

    // Writes a bank's cache.xml and syncs it. The supplier fills a fresh structure with the next table and returns
    // true, or returns false at the end. After an error the incomplete file is left for the caller to delete.
    using TableSupplier = std::function<bool(SmTableBankCacheInformation& table)>;
    static void WriteStorageBankCacheFile(const NmFile::CmFile& file, const TableSupplier& supplier);

    // Reads one table in format 1.2 (from cache.xml) or 1.3 (from the catalogue). The columns are replaced; other
    // fields that the text lacks keep their values. The text is parsed in place and is garbage afterwards.
    static void ReadTableCacheInformation(std::string& text, SmTableBankCacheInformation& table);
    static void ReadTableCacheInformation(std::string&& text, SmTableBankCacheInformation& table) {
        ReadTableCacheInformation(text, table);
    }
    static void ReadTableCacheInformationV11(const std::string& text, SmTableBankCacheInformationV11& table);
    // Returns the table in format 1.3.
    static std::string WriteTableCacheInformation(const SmTableBankCacheInformation& table);
};

// Returns true if the file can be read and is well-formed XML.
bool IsLoadableXmlFile(const NmFile::CmDirectory& directory, const std::string& fileName);

}  // namespace NmDatabase
