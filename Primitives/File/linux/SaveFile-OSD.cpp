// Saving a file as a whole: beside it first, then over it in one step.
#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>
#include <cstdlib>
#include <memory>
#include <random>

#include "Primitives/File/FileHelpers.h"
#include "Primitives/File/FileHelpersOS.h"
#include "Primitives/File/linux/FileCalls.h"
#include "Primitives/File/linux/FilesAt.h"
#include "Primitives/File/linux/Status.h"

using NmError::CmError;
using NmError::CmSystemError;

namespace NmFile {
namespace {

// The new content in a file of its own, which goes away unless it was moved into its place.
class CmNewFile {
public:
    CmNewFile(const std::string& target, mode_t rights) {
        // Not named after the target, whose name may be as long as names can be.
        mPath = target.substr(0, target.rfind('/') + 1) + ".new-" + std::to_string(std::random_device()());
        mFile.Reset(CmFileCalls::Get().Open(AT_FDCWD, mPath.c_str(), O_WRONLY | O_CREAT | O_EXCL, rights));
    }
    ~CmNewFile() {
        if (mFile) (void)CmFileCalls::Get().Remove(AT_FDCWD, mPath.c_str(), 0);
    }
    CmNewFile(const CmNewFile&) = delete;
    CmNewFile& operator=(const CmNewFile&) = delete;

    explicit operator bool() const { return static_cast<bool>(mFile); }
    void Fill(std::string_view content, const struct stat* old) {
        if (old != nullptr) KeepRights(*old);
        if (!WriteAll(mFile.Get(), content.data(), content.size()) || CmFileCalls::Get().Sync(mFile.Get()) != 0)
            NM_THROW(CmSystemError, "WriteFile");
    }
    bool MoveTo(const std::string& target) {
        if (CmFileCalls::Get().Rename(mPath.c_str(), target.c_str(), 0) != 0) return false;
        mFile.Close();
        return true;
    }

private:
    void KeepRights(const struct stat& old) {
        // Only root gives files away. Where not even the group can stay, another group must not take over its rights.
        const bool sameGroup = ::fchown(mFile.Get(), old.st_uid, old.st_gid) == 0 ||
                               ::fchown(mFile.Get(), static_cast<uid_t>(-1), old.st_gid) == 0;
        if (::fchmod(mFile.Get(), old.st_mode & (sameGroup ? 0777 : 0707)) != 0) NM_THROW(CmSystemError, "");
    }

    std::string mPath;
    CmFileHandle mFile;
};

std::string ResolveLinks(const std::string& path) {
    const std::unique_ptr<char, decltype(&::free)> real(::realpath(path.c_str(), nullptr), &::free);
    return real ? real.get() : path;
}

void SyncFolderOf(const std::string& path) {
    const std::size_t slash = path.rfind('/');
    const std::string folder = slash == std::string::npos ? "." : path.substr(0, slash + 1);
    if (!SyncFolder(folder.c_str())) NM_THROW(CmSystemError, "FlushFileBuffers");
}

// The folder belongs to somebody else, or the file is a mount point of its own: it may still be ours to write.
bool OnlyInPlace(int reason) { return reason == EACCES || reason == EPERM || reason == EROFS || reason == EBUSY; }

// False when this file can only be written in place.
bool SaveBeside(const std::string& path, std::string_view content) {
    const std::string target = ResolveLinks(path);
    struct stat old;
    const bool exists = ::stat(target.c_str(), &old) == 0;
    // Opening a link that leads nowhere yet makes the file where it leads.
    if (exists ? !S_ISREG(old.st_mode) : CmFileHelpersOS::IsLink(path)) return false;
    if (exists && IsWriteProtected(old)) {
        errno = EACCES;  // Replacing it needs no right to write it.
        NM_THROW(CmSystemError, "CreateFile");
    }
    if (exists && ::faccessat(AT_FDCWD, target.c_str(), W_OK, AT_EACCESS) != 0) NM_THROW(CmSystemError, "CreateFile");
    // Whoever opened it before it has the old file's rights could go on reading it afterwards.
    CmNewFile file(target, exists ? 0600 : 0666);
    if (!file) {
        if (exists && OnlyInPlace(errno)) return false;
        NM_THROW(CmSystemError, "CreateFile");
    }
    file.Fill(content, exists ? &old : nullptr);
    if (!file.MoveTo(target)) {
        if (exists && OnlyInPlace(errno)) return false;
        NM_THROW(CmSystemError, "MoveFile");
    }
    SyncFolderOf(target);
    return true;
}

}  // namespace

void CmFileHelpers::SaveFile(const CmFile& file, std::string_view content) {
    const std::string path = file.GetPath();
    try {
        if (SaveBeside(SystemPath(path), content)) return;
        const auto stream = file.OpenOutputFileStream(SmOpenMode::CreateOrReplace);
        stream->Write(content.data(), content.size());
        if (stream->GetSize() != 0) stream->Flush();  // Devices and pipes have no size, and cannot be flushed.
    } catch (const CmError& cause) {
        NM_THROW(CmFileError, "Failed to write to file '" + path + "'!", CmFileError::WriteFile, cause);
    }
}

}  // namespace NmFile
