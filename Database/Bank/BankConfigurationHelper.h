// Replaces the "config.xml" of a bank or a table, and keeps the folder's display name.
//
// The new file is written under a temporary name and renamed over the old one, so after any failure the folder holds
// the old configuration or the new one. Neither the temporary file nor the copy counts as used space.
//
// Without its settings, a table's records could neither be decrypted nor assigned to their camera. So each write leaves
// a copy with a checksum beside the file. The copy is deleted before the file is replaced, and is therefore never
// older.
//
// The caller serializes the writes to one folder. Failures throw NmFile::CmFileError.
#pragma once

#include <functional>
#include <string>

#include "Database/Bank/SpaceAndTime.h"
#include "Primitives/File/Directory.h"
#include "Primitives/File/File.h"

namespace NmDatabase {

// Says whether folders get a "desktop.ini" with their description.
enum class SmDisplayNames { Off, On };

// After a power cut, an eventual replacement can turn out not to have happened. The file is intact in either case.
enum class SmReplacement { Eventual, Durable };

class BankConfigurationHelper {
public:
    // Writes the file and syncs its content.
    using Writer = std::function<void(const NmFile::CmFile& file)>;

    // An empty display name leaves the old one. The change in size is reported even if the call throws.
    static void WriteConfiguration(const NmFile::CmDirectory& directory, SmDisplayNames displayNames,
                                   const std::string& displayName, IFileSpace& space, const Writer& writer,
                                   SmReplacement replacement = SmReplacement::Durable);
    // Writes the file only, and reports no space.
    static void WriteConfigFile(const NmFile::CmDirectory& directory, const Writer& writer,
                                SmReplacement replacement = SmReplacement::Durable);
    // Brings the copy up to date, or deletes it if that fails. Never throws NmError::CmError.
    static void KeepConfigCopy(const NmFile::CmDirectory& directory);
    // Returns the file to read the settings of a table from: "config.xml", or its copy if that is lost or damaged.
    static NmFile::CmFile FindConfigFile(const NmFile::CmDirectory& directory);
    // Restores "config.xml" from its copy.
    static void RestoreConfigFile(const NmFile::CmDirectory& directory, IFileSpace& space);
};

}  // namespace NmDatabase
