#include "Database/Bank/BankConfigurationHelper.h"

#include "Database/Bank/BankFiles.h"
#include "Database/Formats/XmlCacheConfigHandler.h"
#include "Database/Storage/DatabaseStorage.h"

using NmError::CmError;
using NmFile::CmDirectory;
using NmFile::CmFile;
using NmFile::CmFileError;

namespace NmDatabase {
namespace {

constexpr char WritingFailed[] = "Error writing configuration file 'config.xml' of bank!";

// Runs a step that changes the file, and reports the change in size whether or not the step succeeds.
template <class Step>
void ChangeFile(const CmFile& file, IFileSpace& space, const Step& step) {
    const std::uint64_t oldSize = GetSizeIfPresent(file);
    try {
        step();
    } catch (...) {
        space.ReportResize(oldSize, GetSizeIfPresent(file));
        throw;
    }
    space.ReportResize(oldSize, GetSizeIfPresent(file));
}

}  // namespace

void BankConfigurationHelper::WriteConfiguration(const CmDirectory& directory, SmDisplayNames displayNames,
                                                 const std::string& displayName, IFileSpace& space,
                                                 const Writer& writer, SmReplacement replacement) {
    try {
        ChangeFile(CmFile(directory.GetPath(), ConfigFileName), space,
                   [&] { WriteConfigFile(directory, writer, replacement); });
        if (displayNames == SmDisplayNames::Off || displayName.empty()) return;
        const CmFile displayNameFile(directory.GetPath(), DisplayNameFileName);
        RemoveSpecialFile(displayNameFile);
        ChangeFile(displayNameFile, space, [&] { directory.SetDisplayName(displayName); });
    } catch (const CmError& cause) {
        NM_THROW(CmFileError, WritingFailed, CmFileError::ReadFile, cause);
    } catch (const std::exception&) {
        NM_THROW(CmFileError, WritingFailed, CmFileError::ReadFile);
    }
}

void BankConfigurationHelper::WriteConfigFile(const CmDirectory& directory, const Writer& writer,
                                              SmReplacement replacement) {
    const CmFile temporary(directory.GetPath(), TemporaryConfigFileName);
    RemoveSpecialFile(temporary);
    // If an earlier save was interrupted, its temporary file may be the only configuration, so it is kept if it is
    // complete.
    if (temporary.IsRegular() && IsLoadableXmlFile(directory, TemporaryConfigFileName))
        CmDatabaseStorage::RecoverTemporaryFile(directory, ConfigFileName, TemporaryConfigFileName);
    try {
        writer(temporary);
        if (replacement == SmReplacement::Durable)
            CmDatabaseStorage::ReplaceWithSyncedFile(directory, TemporaryConfigFileName, ConfigFileName);
        else
            RetryWithDelay([&] { temporary.MoveReplacing(CmFile(directory.GetPath(), ConfigFileName)); });
    } catch (const CmError&) {
        try {
            CmDatabaseStorage::DeleteFileIfExists(directory, TemporaryConfigFileName);
        } catch (const CmError&) {
            // The next write replaces it.
        }
        throw;
    }
}

}  // namespace NmDatabase
