// Operations on one file that is named within an open folder. Walks over trees use them, so that a link which somebody
// puts in their way cannot lead them elsewhere. AT_FDCWD as the folder takes whole paths.
#pragma once

#include <cstddef>
#include <cstdint>
#include <string>

namespace NmFile {

// Copies content, access rights and time of the last write. Throws CmSystemError, also when both are the same file.
void CopyFileAt(int sourceFolder, const char* source, int targetFolder, const char* target, bool overwrite);

// As CmFile::Delete. The path serves the error messages.
void DeleteFileAt(int folder, const char* name, const std::string& path, std::uint64_t overwritePasses);

// Writes the content of the file to the disk. Returns false and sets errno on failure.
[[nodiscard]] bool SyncFileAt(int folder, const char* name);

// Brings the names of its entries safely to the disk. False and errno when that fails. A folder that may be changed but
// not read cannot be asked for it, which is no failure.
[[nodiscard]] bool SyncFolder(const char* path);

// Writes all of it, however little each call takes. False and errno when one fails.
[[nodiscard]] bool WriteAll(int file, const char* data, std::size_t count);

}  // namespace NmFile
