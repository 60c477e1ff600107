// Saves a whole file atomically: writes a new file in the same folder and renames it over the old one.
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

using SmSync = CmFileHelpers::SmSync;

// The temporary file with the new content. The destructor removes it unless it has replaced the target.
class CmNewFile {
public:
    CmNewFile(const std::string& target, mode_t rights) {
        // The target's name may already have the maximum length, so it is not part of this one.
        mPath = target.substr(0, target.rfind('/') + 1) + ".new-" + std::to_string(std::random_device()());
        mFile.Reset(CmFileCalls::Get().Open(AT_FDCWD, mPath.c_str(), O_WRONLY | O_CREAT | O_EXCL, rights));
    }
    ~CmNewFile() {
        if (mFile) (void)CmFileCalls::Get().Remove(AT_FDCWD, mPath.c_str(), 0);
    }
    CmNewFile(const CmNewFile&) = delete;
    CmNewFile& operator=(const CmNewFile&) = delete;

    explicit operator bool() const { return static_cast<bool>(mFile); }
    void Fill(std::string_view content, const struct stat* old, SmSync sync) {
        if (old != nullptr) KeepRights(*old);
        if (!WriteAll(mFile.Get(), content.data(), content.size()) ||
            (sync == SmSync::Yes && CmFileCalls::Get().Sync(mFile.Get()) != 0))
            NM_THROW(CmSystemError, "WriteFile");
    }
    bool MoveTo(const std::string& target) {
        if (CmFileCalls::Get().Rename(mPath.c_str(), target.c_str(), 0) != 0) return false;
        mFile.Close();
        return true;
    }

private:
    void KeepRights(const struct stat& old) {
        // Only root can change the owner. If the group cannot be kept either, the new group must not get the
        // permissions of the old one.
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

// Returns true if no new file can be created or renamed here, although the old one may still be writable. This happens
// in a folder of another user, or if the file is a mount point.
bool OnlyInPlace(int reason) { return reason == EACCES || reason == EPERM || reason == EROFS || reason == EBUSY; }

// Returns false if this file can only be written in place.
bool SaveBeside(const std::string& path, std::string_view content, SmSync sync) {
    const std::string target = ResolveLinks(path);
    struct stat old;
    const bool exists = ::stat(target.c_str(), &old) == 0;
    // Opening a broken link for writing creates the file that it points to.
    if (exists ? !S_ISREG(old.st_mode) : CmFileHelpersOS::IsLink(path)) return false;
    if (exists && IsWriteProtected(old)) {
        errno = EACCES;  // Renaming a file over it would work without write permission.
        NM_THROW(CmSystemError, "CreateFile");
    }
    if (exists && ::faccessat(AT_FDCWD, target.c_str(), W_OK, AT_EACCESS) != 0) NM_THROW(CmSystemError, "CreateFile");
    // Start without access for others. A process that opened the file before its permissions are set could continue
    // reading.
    CmNewFile file(target, exists ? 0600 : 0666);
    if (!file) {
        if (exists && OnlyInPlace(errno)) return false;
        NM_THROW(CmSystemError, "CreateFile");
    }
    file.Fill(content, exists ? &old : nullptr, sync);
    if (!file.MoveTo(target)) {
        if (exists && OnlyInPlace(errno)) return false;
        NM_THROW(CmSystemError, "MoveFile");
    }
    if (sync == SmSync::Yes) SyncFolderOf(target);
    return true;
}

}  // namespace

void CmFileHelpers::SaveFile(const CmFile& file, std::string_view content, SmSync sync) {
    const std::string path = file.GetPath();
    try {
        if (SaveBeside(SystemPath(path), content, sync)) return;
        const auto stream = file.OpenOutputFileStream(SmOpenMode::CreateOrReplace);
        stream->Write(content.data(), content.size());
        // Devices and pipes have no size, and cannot be flushed.
        if (sync == SmSync::Yes && stream->GetSize() != 0) stream->Flush();
    } catch (const CmError& cause) {
        NM_THROW(CmFileError, "Failed to write to file '" + path + "'!", CmFileError::WriteFile, cause);
    }
}

}  // namespace NmFile
