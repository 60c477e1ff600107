// Operations on a file that is named relative to an open directory. Tree walks use them so that a link which is created
// during the walk cannot redirect it. Pass AT_FDCWD as the folder to use ordinary paths.
#pragma once

#include <cstddef>
#include <cstdint>
#include <string>

namespace NmFile {

class CmFileHandle;

// Copies the content, permissions and modification time. Throws CmSystemError on failure, or if both are the same file.
void CopyFileAt(int sourceFolder, const char* source, int targetFolder, const char* target, bool overwrite);

// Works like CmFile::Delete. The path is used only in error messages.
void DeleteFileAt(int folder, const char* name, const std::string& path, std::uint64_t overwritePasses);

// Writes the content of the file to the disk. Returns false and sets errno on failure.
[[nodiscard]] bool SyncFileAt(int folder, const char* name);

// Writes the directory's entries to the disk. Returns false and sets errno on failure. A directory that is writable but
// not readable cannot be synced, and neither can any on some shared folders of virtual machines. Both count as success.
[[nodiscard]] bool SyncFolder(const char* path);

// Writes all of the data, continuing after short writes. Returns false and sets errno on failure.
[[nodiscard]] bool WriteAll(int file, const char* data, std::size_t count);

// Closes the file if it is open. Throws CmFileError if the system reports only now that a write has failed. The path is
// used only in the error message.
void CloseFile(CmFileHandle& file, const std::string& path);

}  // namespace NmFile
