/*
 * Replaces a folder's configuration file and maintains a second copy of it that ends with a
 * checksum line. A write goes through a temporary file, removes the copy, moves the new file into
 * place and then makes a new copy. Readers ask FindConfigFile which of the two to load, and
 * RestoreConfigFile turns a valid copy back into the main file. A copy counts only if
 * ReadConfigCopy finds its checksum correct.
 */
#include "Database/Bank/BankConfigurationHelper.h"

#include <boost/crc.hpp>
#include <cerrno>
#include <cstdio>
#include <optional>

#include "Database/Bank/BankFiles.h"
#include "Database/Bank/CountedChange.h"
#include "Database/Bank/KeyFile.h"
#include "Database/Formats/XmlCacheConfigHandler.h"
#include "Database/Storage/DatabaseStorage.h"
#include "Primitives/Error/Attempt.h"
#include "Primitives/File/FileHelpers.h"

using NmError::CmError;
using NmFile::CmDirectory;
using NmFile::CmFile;
using NmFile::CmFileError;

namespace NmDatabase {
namespace {

constexpr char WritingFailed[] = "Error writing configuration file 'config.xml' of bank!";

// The last line of a copy.
std::string MakeChecksumLine(std::string_view text) {
    boost::crc_32_type checksum;
    checksum.process_bytes(text.data(), text.size());
    // The line takes 24 characters and a terminator. It is an XML comment, so a copy can be loaded
    // as it is, without removing the line first.
    char line[32];
    std::snprintf(line, sizeof line, "\n<!-- crc32 %08X -->", static_cast<unsigned>(checksum.checksum()));
    return line;
}

// Returns the text without its checksum, or nothing if the copy is missing or damaged.
std::optional<std::string> ReadConfigCopy(const CmFile& copy) {
    try {
        if (!copy.IsRegular()) return std::nullopt;
        std::string text = CmDatabaseStorage::ReadFile(copy);
        // The last line break belongs to the checksum line, so one at the end of the configuration
        // itself is preserved. In a copy that was cut short, whatever follows the last break
        // doesn't match the checksum of the text before it.
        const std::size_t end = text.rfind('\n');
        if (end == std::string::npos) return std::nullopt;
        const std::string checksum = text.substr(end);
        text.resize(end);
        if (checksum == MakeChecksumLine(text)) return text;
    } catch (const CmError&) {
    }
    return std::nullopt;
}

// Other failures, such as a lack of descriptors, say nothing about the file.
bool IsReadError(const CmError& error) {
    const auto* const system = NmError::FindCause<NmError::CmSystemError>(error);
    return system != nullptr && system->GetErrorCode() == EIO;
}

}  // namespace

CmFile BankConfigurationHelper::FindConfigFile(const CmDirectory& directory) {
    const CmFile file(directory.GetPath(), ConfigFileName), copy(directory.GetPath(), ConfigCopyFileName);
    const std::optional<std::string> copied = ReadConfigCopy(copy);
    if (!copied) return file;
    // Equal contents settle the choice without parsing. If they differ, the main file still wins
    // as long as it loads. After an exception, only a read error of the disk leads to the copy,
    // since the main file may be intact otherwise.
    try {
        if (!file.IsRegular()) return copy;
        // A readable file counts however little it differs, because an earlier version changes it without its copy.
        return CmDatabaseStorage::ReadFile(file) == *copied || IsLoadableXmlFile(directory, ConfigFileName) ? file
                                                                                                            : copy;
    } catch (const CmError& error) {
        return IsReadError(error) ? copy : file;
    }
}

void BankConfigurationHelper::RestoreConfigFile(const CmDirectory& directory, IFileSpace& space) {
    const CmFile file(directory.GetPath(), ConfigFileName);
    const std::optional<std::string> copied = ReadConfigCopy(CmFile(directory.GetPath(), ConfigCopyFileName));
    // Without a valid copy nothing is touched, and the caller isn't told.
    if (!copied) return;
    RemoveSpecialFile(file);
    const CmCountedChange counted(space, file);
    NmFile::CmFileHelpers::SaveFile(file, *copied);
}

void BankConfigurationHelper::KeepConfigCopy(const CmDirectory& directory) {
    const CmFile copy(directory.GetPath(), ConfigCopyFileName);
    // On failure the copy is deleted rather than left alone, because an outdated one would still
    // have a correct checksum and could later be taken for the current settings.
    try {
        const std::string text = CmDatabaseStorage::ReadFile(CmFile(directory.GetPath(), ConfigFileName));
        // A missing or damaged copy gives no value, which equals no text, so it is written again.
        if (ReadConfigCopy(copy) == text) return;
        const std::string content = text + MakeChecksumLine(text);
        RemoveSpecialFile(copy);
        CreateKeyFile(copy, CmFile(directory.GetPath(), ConfigFileName));
        // It is not synced, because the checksum finds a file that is cut short.
        copy.OpenOutputFileStream(NmFile::SmOpenMode::CreateOrReplace)->Write(content.data(), content.size());
    } catch (const CmError&) {
        // A disk that refuses this too refuses everything.
        NmError::Attempt([&] { CmDatabaseStorage::DeleteFileIfExists(directory, ConfigCopyFileName); });
    }
}

void BankConfigurationHelper::WriteConfiguration(const CmDirectory& directory, SmDisplayNames displayNames,
                                                 const std::string& displayName, IFileSpace& space,
                                                 const Writer& writer, SmReplacement replacement) {
    // A failure to set the display name gets the same message as a failed write, although the new
    // configuration is already in place by then. So an exception doesn't prove that the old
    // settings are still in force.
    try {
        const CmCountedChange counted(space, CmFile(directory.GetPath(), ConfigFileName));
        WriteConfigFile(directory, writer, replacement);
        if (displayNames == SmDisplayNames::Off || displayName.empty()) return;
        const CmFile displayNameFile(directory.GetPath(), DisplayNameFileName);
        RemoveSpecialFile(displayNameFile);
        const CmCountedChange countedName(space, displayNameFile);
        directory.SetDisplayName(displayName);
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
        // This waits until the writer has succeeded, so a failed write leaves both the old file
        // and its copy. If the copy were deleted after the replacement, an interruption between
        // the two steps would leave old settings with a valid checksum beside the new file.
        CmDatabaseStorage::DeleteFileIfExists(directory, ConfigCopyFileName);
        if (replacement == SmReplacement::Durable)
            CmDatabaseStorage::ReplaceWithSyncedFile(directory, TemporaryConfigFileName, ConfigFileName);
        else
            RetryWithDelay([&] { temporary.MoveReplacing(CmFile(directory.GetPath(), ConfigFileName)); });
    } catch (const CmError&) {
        // The inner handler keeps a failed deletion from hiding the first error, which is the one
        // that is thrown again below.
        try {
            CmDatabaseStorage::DeleteFileIfExists(directory, TemporaryConfigFileName);
        } catch (const CmError&) {
            // The next write replaces it.
        }
        throw;
    }
    // This stays outside the block above, because the replacement has already succeeded and there
    // is no temporary file left to remove.
    KeepConfigCopy(directory);
}

}  // namespace NmDatabase
