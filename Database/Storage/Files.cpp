// The functions of CmDatabaseStorage that read, write and replace files, and the marker files.
#include "Database/Errors/DatabaseError.h"
#include "Database/Storage/DatabaseStorage.h"
#include "Primitives/Xerces/Xerces.h"

namespace NmDatabase {

namespace {

using NmError::CmError;
using NmFile::CmFile;
using NmFile::CmFileError;
using NmFile::SmOpenMode;

constexpr int OpenAttempts = 6;
constexpr int WritabilityAttempts = 2;

// Opening a named pipe would block until another process opens it too.
void RefuseSpecialFile(const CmFile& file) {
    if (file.GetState() == NmFile::SmFileState::File && !file.IsRegular())
        NM_THROW(CmFileError, "'" + file.GetPath() + "' is not a regular file!", CmFileError::WrongKind);
}

// Returns the stream that `open` returns. If it never succeeds, the error's message starts with `failure`.
template <class Open>
auto OpenWithRetry(const CmFile& file, const char* failure, Open&& open) {
    decltype(open()) stream;
    try {
        RetryWithDelay(
            [&] {
                RefuseSpecialFile(file);
                stream = open();
            },
            OpenAttempts);
    } catch (const CmError& cause) {
        NM_THROW(CmFileError, failure + (" '" + file.GetPath() + "'!"), CmFileError::OpenFile, cause);
    }
    return stream;
}

bool IsXml(const std::string& text) {
    try {
        NmXerces::CmXmlWrapper::LoadXml(text);
        return true;
    } catch (const NmXerces::CmXmlError&) {
        return false;
    }
}

// Returns the system's wording for the failure, such as "Permission denied".
std::string GetReason(const CmError& error) {
    const CmError* innermost = &error;
    while (innermost->GetNestedError() != nullptr) innermost = innermost->GetNestedError();
    const std::string message = innermost->GetMessage();
    constexpr std::string_view separator = " : ";  // CmSystemError puts it in front of the system's text.
    const std::size_t position = message.rfind(separator);
    return position == std::string::npos ? message : message.substr(position + separator.size());
}

}  // namespace

bool CmDatabaseStorage::FileExists(const CmFile& file) { return file.IsRegular(); }

bool CmDatabaseStorage::FileExists(const CmDirectory& directory, const std::string& name) {
    return FileExists(CmFile(directory.GetPath(), name));
}

std::uint64_t CmDatabaseStorage::GetFileSize(const CmFile& file) { return file.GetSize(); }

std::string CmDatabaseStorage::ReadFile(const CmFile& file) {
    const auto stream = OpenWithRetry(file, "Error reading file", [&] { return file.OpenInputFileStream(); });
    try {
        // One byte more than the expected size shows whether the file has grown.
        std::string text(stream->GetSize() + 1, '\0');
        std::size_t size = stream->Read(text.data(), text.size());
        while (size == text.size()) {
            text.resize(2 * size);
            size += stream->Read(text.data() + size, text.size() - size);
        }
        text.resize(size);
        return text;
    } catch (const CmError& cause) {
        NM_THROW(CmFileError, "Error reading file '" + file.GetPath() + "'!", CmFileError::ReadFile, cause);
    }
}

std::uint64_t CmDatabaseStorage::WriteFile(const CmFile& file, std::string_view text) {
    const auto stream = OpenWithRetry(file, "Error writing file",
                                      [&] { return file.OpenOutputFileStream(SmOpenMode::CreateOrReplace); });
    try {
        stream->Write(text.data(), text.size());
        stream->Flush();  // This syncs, so a full disk shows here and not at the close, where nobody would see it.
    } catch (const CmError& cause) {
        NM_THROW(CmFileError, "Error writing file  '" + file.GetPath() + "'!", CmFileError::WriteFile, cause);
    }
    return text.size();
}

void CmDatabaseStorage::TouchFile(const CmDirectory& directory, const std::string& name) {
    CmFile(directory.GetPath(), name).Touch();
}

void CmDatabaseStorage::CopyFile(const CmFile& source, const CmFile& target) {
    try {
        source.Copy(target, /*overwrite=*/true);
    } catch (const CmError& cause) {
        NM_THROW(StorageError, "Error copying file" + source.GetPath() + " to " + target.GetPath(), cause);
    }
}

bool CmDatabaseStorage::DeleteFileIfExists(const CmDirectory& directory, const std::string& name) {
    const CmFile file(directory.GetPath(), name);
    if (!FileExists(file)) return false;
    file.Delete();
    return true;
}

void CmDatabaseStorage::DeleteFileWithRetry(const CmFile& file) {
    RetryWithDelay([&] { file.Delete(); });
}

void CmDatabaseStorage::RenameFile(const CmDirectory& directory, const std::string& sourceName,
                                   const std::string& targetName) {
    CmFile(directory.GetPath(), sourceName).Move(CmFile(directory.GetPath(), targetName));
}

void CmDatabaseStorage::ReplaceFile(const CmDirectory& directory, const std::string& sourceName,
                                    const std::string& targetName) {
    CmFile(directory.GetPath(), sourceName).Sync();
    ReplaceWithSyncedFile(directory, sourceName, targetName);
}

void CmDatabaseStorage::ReplaceWithSyncedFile(const CmDirectory& directory, const std::string& sourceName,
                                              const std::string& targetName) {
    const CmFile source(directory.GetPath(), sourceName), target(directory.GetPath(), targetName);
    RetryWithDelay([&] { source.MoveReplacing(target); });
    directory.Sync();
}

bool CmDatabaseStorage::RecoverTemporaryFile(const CmDirectory& directory, const std::string& name,
                                             const std::string& temporaryName) {
    try {
        const CmFile file(directory.GetPath(), name), temporary(directory.GetPath(), temporaryName);
        if (!FileExists(temporary)) return false;
        if (FileExists(file) && IsXml(ReadFile(file))) {
            temporary.Delete();
            return false;
        }
        ReplaceFile(directory, temporaryName, name);
        return true;
    } catch (const CmError& cause) {
        NM_THROW(CmDatabaseError, "Error while deleting or moving the temporary config file", cause);
    }
}

bool CmDatabaseStorage::RepairFileExists(const CmDirectory& directory) { return FileExists(directory, RepairFileName); }

std::string CmDatabaseStorage::ReadRepairFile(const CmDirectory& directory) {
    return ReadFile(CmFile(directory.GetPath(), RepairFileName));
}

std::uint64_t CmDatabaseStorage::WriteRepairFile(const CmDirectory& directory, std::string_view text) {
    const std::uint64_t size = WriteFile(CmFile(directory.GetPath(), RepairFileName), text);
    directory.Sync();
    return size;
}

std::uint64_t CmDatabaseStorage::DeleteRepairFile(const CmDirectory& directory) {
    const CmFile file(directory.GetPath(), RepairFileName);
    // An earlier attempt may have failed after it had deleted the file.
    const std::uint64_t size = FileExists(file) ? file.GetSize() : 0;
    DeleteFileIfExists(directory, RepairFileName);
    directory.Sync();
    return size;
}

void CmDatabaseStorage::MarkTemporary(const CmDirectory& directory) {
    RetryWithDelay([&] { TouchFile(directory, TemporaryFileName); });
    directory.Sync();
}

void CmDatabaseStorage::UnmarkTemporary(const CmDirectory& directory) {
    directory.SyncTree();
    CmDirectory(directory.GetParentPath()).Sync();
    RetryWithDelay([&] { DeleteFileIfExists(directory, TemporaryFileName); });
    directory.Sync();
}

void CanOpenForWrite(const CmFile& file, SmFilePresence presence) {
    // Only a file that this call has created exclusively is deleted. A file may have appeared since the caller looked,
    // and a failing disk can make one seem to be missing.
    bool created = false;
    try {
        RetryWithDelay(
            [&] {
                RefuseSpecialFile(file);
                created = presence == SmFilePresence::Missing && file.GetState() == NmFile::SmFileState::Missing;
                const auto mode = created ? SmOpenMode::CreateNew : SmOpenMode::OpenExisting;
                file.OpenFileStream(mode, {NmFile::SmStreamImplementation::System, NmFile::SmAccess::ReadWrite});
            },
            WritabilityAttempts);
    } catch (const CmError& error) {
        // On a full disk, some file systems create no files. Only an open bank can make room there.
        const auto* const cause = NmError::FindCause<NmError::CmSystemError>(error);
        if (cause != nullptr && (cause->GetErrorCode() == ENOSPC || cause->GetErrorCode() == EDQUOT)) return;
        NM_THROW(CmError, "While checking " + file.GetPath() + " for writability:" + GetReason(error));
    }
    try {
        if (created) file.Delete();
    } catch (const CmError& error) {
        NM_THROW(CmError, error.GetMessage());
    }
}

}  // namespace NmDatabase
