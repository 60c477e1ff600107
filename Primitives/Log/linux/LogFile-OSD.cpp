#include "Primitives/Log/LogFile.h"

#include <fcntl.h>
#include <sys/stat.h>

#include "Primitives/File/linux/FileCalls.h"
#include "Primitives/File/linux/FilesAt.h"

namespace NmLog {
namespace {

// Does nothing if the file belongs to another user, or has been in use already.
void ShareNewFileLikeItsFolder(int file, const std::string& folder) {
    struct stat ours, parent;
    if (::fstat(file, &ours) == 0 && S_ISREG(ours.st_mode) && ours.st_size == 0 &&
        ::stat(NmFile::SystemPath(folder).c_str(), &parent) == 0)
        (void)!::fchmod(file, 0600 | (parent.st_mode & 0060));
}

}  // namespace

void EnsureLogFolder(const std::string& path) {
    const std::string name = NmFile::SystemPath(path);
    struct stat info;
    if (::stat(name.c_str(), &info) == 0 && S_ISDIR(info.st_mode)) return;
    NmFile::CmFileHelpersOS::EnsureFolder(path);
    (void)!::chmod(name.c_str(), 0700);
}

void CmLogFile::Open(const NmFile::CmFile& file) {
    mPath = file.GetPath();
    // O_NONBLOCK: if the name belongs to a pipe that nobody reads, opening it must not block the logging threads.
    mFile.Reset(NmFile::CmFileCalls::Get().Open(AT_FDCWD, NmFile::SystemPath(mPath).c_str(),
                                                O_WRONLY | O_APPEND | O_CREAT | O_NONBLOCK, 0600));
    if (IsOpen()) ShareNewFileLikeItsFolder(mFile.Get(), file.GetDirectoryPath());
    Check();
}

void CmLogFile::Check() {
    struct stat info;
    if (!IsOpen() || ::fstat(mFile.Get(), &info) != 0 || info.st_nlink == 0)
        mFile.Close();
    else
        mSize = static_cast<std::uint64_t>(info.st_size);
}

void CmLogFile::Write(const std::string& bytes) {
    if (NmFile::WriteAll(mFile.Get(), bytes.data(), bytes.size()))
        mSize += bytes.size();
    else
        Check();
}

}  // namespace NmLog
