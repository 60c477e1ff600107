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

// Writes all of it, however little each call takes. False and errno when one fails.
[[nodiscard]] bool WriteAll(int file, const char* data, std::size_t count);

}  // namespace NmFile
