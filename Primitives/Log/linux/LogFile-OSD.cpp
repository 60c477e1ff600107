#include "Primitives/Log/linux/LogFile.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include "Primitives/File/linux/FileCalls.h"
#include "Primitives/File/linux/FilesAt.h"

namespace NmLog {

bool CmLogFile::Open(const NmFile::CmFile& file) {
    mPath = file.GetPath();
    mFile.Reset(NmFile::CmFileCalls::Get().Open(AT_FDCWD, NmFile::SystemPath(mPath).c_str(),
                                                O_WRONLY | O_APPEND | O_CREAT, 0666));
    return IsOpen();
}

std::optional<std::uint64_t> CmLogFile::GetSize() const {
    struct stat info;
    if (::fstat(mFile.Get(), &info) != 0 || info.st_nlink == 0) return std::nullopt;
    return static_cast<std::uint64_t>(info.st_size);
}

bool CmLogFile::Write(const std::string& bytes) { return NmFile::WriteAll(mFile.Get(), bytes.data(), bytes.size()); }

std::uint32_t GetThreadId() { return static_cast<std::uint32_t>(::gettid()); }

}  // namespace NmLog
