#include "Database/Bank/KeyFile.h"

#include <fcntl.h>
#include <sys/stat.h>

#include "Primitives/Error/Error.h"
#include "Primitives/File/FileHelpersOS.h"
#include "Primitives/File/linux/FileCalls.h"

namespace NmDatabase {
namespace {

mode_t GetRights(const NmFile::CmFile& original) {
    struct stat info;
    // An empty file is the rest of an interrupted creation.
    if (::stat(NmFile::SystemPath(original.GetPath()).c_str(), &info) == 0 && info.st_size > 0)
        return info.st_mode & 0777;
    const bool isShared =
        ::stat(NmFile::SystemPath(original.GetDirectoryPath()).c_str(), &info) == 0 && (info.st_mode & 0007) == 0;
    return 0600 | (isShared ? info.st_mode & 0060 : 0);
}

}  // namespace

void CreateKeyFile(const NmFile::CmFile& file, const NmFile::CmFile& original) {
    const NmFile::CmFileHandle created(NmFile::CmFileCalls::Get().Open(
        AT_FDCWD, NmFile::SystemPath(file.GetPath()).c_str(), O_WRONLY | O_CREAT | O_TRUNC | O_NONBLOCK, 0600));
    if (!created) NM_THROW(NmError::CmSystemError, "Error creating file '" + file.GetPath() + "'!");
    // Some file systems have no rights. Then this fails, and writing the file must not.
    (void)!::fchmod(created.Get(), GetRights(original));
}

}  // namespace NmDatabase
