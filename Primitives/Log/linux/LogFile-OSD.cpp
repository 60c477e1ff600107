#include "Primitives/Log/LogFile.h"

#include <fcntl.h>
#include <sys/stat.h>

#include "Primitives/File/linux/FileCalls.h"
#include "Primitives/File/linux/FilesAt.h"

namespace NmLog {

void CmLogFile::Open(const NmFile::CmFile& file) {
    mPath = file.GetPath();
    // O_NONBLOCK: if the name belongs to a pipe that nobody reads, opening it must not block the logging threads.
    mFile.Reset(NmFile::CmFileCalls::Get().Open(AT_FDCWD, NmFile::SystemPath(mPath).c_str(),
                                                O_WRONLY | O_APPEND | O_CREAT | O_NONBLOCK, 0666));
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
