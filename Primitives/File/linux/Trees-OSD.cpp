// Lists, copies and deletes whole directory trees.
#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>
#include <climits>
#include <utility>

#include "Primitives/File/Directory.h"
#include "Primitives/File/FileHelpersOS.h"
#include "Primitives/File/PathText.h"
#include "Primitives/File/linux/DirectoryReader.h"
#include "Primitives/File/linux/FileCalls.h"
#include "Primitives/File/linux/FilesAt.h"
#include "Primitives/File/linux/Status.h"

using NmError::CmError;
using NmError::CmSystemError;

namespace NmFile {
namespace {

using SmDetail = CmDirectoryReader::SmDetail;

// Calls `visit` for each entry. Stops and returns false as soon as it returns false.
template <class Visit>
bool VisitEntriesAt(int folder, const char* name, SmDetail detail, int flags, Visit visit) {
    // The block also covers the visitor. A CmError that it throws is therefore wrapped as a
    // listing error too, with the original as the cause.
    try {
        CmDirectoryReader reader(folder, name, detail, flags);
        SmEntry entry;
        while (reader.Next(entry))
            if (!visit(reader.GetFolder(), entry)) return false;
        return true;
    } catch (const CmError& cause) {
        NM_THROW(CmFileError, "Error listing directory!", CmFileError::ListDirectory, cause);
    }
}

bool EnumerateAt(int folder, const char* name, int flags, const std::string& path, bool recursive,
                 const CmFileHelpersOS::CmCallback& callback) {
    // The status is requested because the callback receives the file size.
    return VisitEntriesAt(folder, name, SmDetail::WithStatus, flags, [&](int at, const SmEntry& entry) {
        if (!HasPath(entry)) return true;
        if (!entry.isDirectory)
            return callback(path, entry.name, static_cast<std::uint64_t>(entry.info.st_size), false);
        // A directory is reported before its content, with size 0. If the callback returns false,
        // that result passes up through all levels and ends the whole walk.
        if (!callback(path, entry.name, 0, true)) return false;
        // Links to directories are reported but not entered, since they could lead in a circle.
        // O_NOFOLLOW covers a directory that is exchanged for a link after it was listed.
        return !recursive || entry.isLink ||
               EnumerateAt(at, entry.name, O_NOFOLLOW, JoinPath(path, entry.name), true, callback);
    });
}

void MakeFolderAt(int folder, const char* name) {
    try {
        if (CmFileCalls::Get().MakeFolder(folder, name) != 0) NM_THROW(CmSystemError, "");
    } catch (const CmError& cause) {
        NM_THROW(CmFileError, "Error making new directory!", CmFileError::MakeDirectory, cause);
    }
}

// The new link has the same target string as the original. An existing directory of that name is kept.
void CopyLinkAt(int sourceFolder, const char* name, int targetFolder) {
    struct stat info;
    // The link itself is examined, so a link to a directory does not count as an existing
    // directory.
    if (::fstatat(targetFolder, name, &info, AT_SYMLINK_NOFOLLOW) == 0 && S_ISDIR(info.st_mode)) return;
    // readlinkat does not write a terminating zero. The buffer is filled with zeros and its last
    // byte is held back, so the text ends correctly.
    std::string text(PATH_MAX, '\0');
    if (::readlinkat(sourceFolder, name, text.data(), text.size() - 1) < 0 ||
        ::symlinkat(text.c_str(), targetFolder, name) != 0)
        NM_THROW(CmSystemError, "");
}

// A link in the target of a copy must be replaced, because following it would write outside the target.
void RemoveIfLinkAt(int folder, const char* name) {
    // A missing name, a file or a real directory is left alone without an error.
    struct stat info;
    if (::fstatat(folder, name, &info, AT_SYMLINK_NOFOLLOW) == 0 && S_ISLNK(info.st_mode) &&
        CmFileCalls::Get().Remove(folder, name, 0) != 0)
        NM_THROW(CmSystemError, "");
}

// Returns true if the directory is `top` or lies below it.
bool IsInsideAt(int folder, const char* name, const struct stat& top) {
    CmFileCalls& calls = CmFileCalls::Get();
    // O_PATH gives a mere reference to the directory, which needs no permission to read it. Links
    // are followed, so the climb starts at the real location.
    CmFileHandle each(calls.Open(folder, name, O_PATH | O_DIRECTORY, 0));
    struct stat info;
    // Climbs through ".." and compares each level with top. For top /a and the directory /a/b/c,
    // it looks at c, b and then a, and returns true. If a level cannot be opened, the answer is
    // false.
    while (each && ::fstat(each.Get(), &info) == 0) {
        if (IsSameFile(info, top)) return true;
        CmFileHandle above(calls.Open(each.Get(), "..", O_PATH | O_DIRECTORY, 0));
        struct stat aboveInfo;
        // The parent of the root directory is the root itself, which ends the climb.
        const bool isRoot = above && ::fstat(above.Get(), &aboveInfo) == 0 && IsSameFile(aboveInfo, info);
        if (isRoot) return false;
        each = std::move(above);
    }
    return false;
}

// Returns the directory itself if it exists, otherwise its nearest existing parent.
std::string NearestExisting(const std::string& path) {
    // For x/y/z where only x exists, the loop goes from z over y to x. If nothing is left of a
    // relative path, the current directory is used.
    CmDirectory each(path);
    while (each.GetState() != SmDirectoryState::Directory && !each.GetPath().empty())
        each = CmDirectory(each.GetParentPath());
    return each.GetPath().empty() ? "." : SystemPath(each.GetPath());
}

// `top` is the root of the source tree.
bool CopyDirectoryAt(int sourceFolder, const char* source, int flags, int targetFolder, const char* target,
                     const struct stat& top, const CmFileHelpersOS::CmCopyCallback& callback) {
    // The target may contain links that lead back into the source.
    if (IsInsideAt(targetFolder, target, top))
        NM_THROW(CmFileError, "Error copying directory!", CmFileError::CopyDirectory);
    try {
        // An existing directory is kept, so the source is merged into it.
        if (!IsDirectoryAt(targetFolder, target)) MakeFolderAt(targetFolder, target);
        // The entries are created relative to this handle, so renaming the target or replacing it
        // with a link during the copy does not divert them. Below the top level, the flags also
        // refuse a link here.
        const CmFileHandle to(CmFileCalls::Get().Open(targetFolder, target, O_PATH | O_DIRECTORY | flags, 0));
        if (!to) NM_THROW(CmSystemError, "");
        return VisitEntriesAt(sourceFolder, source, SmDetail::KindOnly, flags, [&](int from, const SmEntry& entry) {
            if (!entry.isDirectory) {
                RemoveIfLinkAt(to.Get(), entry.name);
                CopyFileAt(from, entry.name, to.Get(), entry.name, true);
                // For files the callback runs after the copy, so returning false keeps the file
                // just copied and stops before the next one.
                return callback(false);
            }
            // For directories and links to them the callback runs first, so returning false leaves
            // this entry uncopied.
            if (!callback(true)) return false;
            RemoveIfLinkAt(to.Get(), entry.name);
            // A real directory is copied with its content. A link to a directory is recreated as a
            // link, and its content is not visited.
            if (!entry.isLink)
                return CopyDirectoryAt(from, entry.name, O_NOFOLLOW, to.Get(), entry.name, top, callback);
            CopyLinkAt(from, entry.name, to.Get());
            return true;
        });
    } catch (const CmError& cause) {
        NM_THROW(CmFileError, "Error copying directory!", CmFileError::CopyDirectory, cause);
    }
}

void DeleteEntriesAt(int folder, const char* name) {
    // The status is needed for the write protection test below.
    VisitEntriesAt(folder, name, SmDetail::WithStatus, O_NOFOLLOW, [](int at, const SmEntry& entry) {
        const bool isFolder = entry.isDirectory && !entry.isLink;
        // The content must go first, because the system removes only empty directories.
        if (isFolder) DeleteEntriesAt(at, entry.name);
        // Only the permissions of files are checked here, not those of links and directories. No
        // system call has failed at this point, so errno is set by hand for the exception. Entries
        // that were already deleted stay deleted.
        if (!isFolder && !entry.isLink && IsWriteProtected(entry.info)) {
            errno = EACCES;
            NM_THROW(CmSystemError, "");
        }
        // A link to a directory is removed like a file, which leaves its target untouched.
        if (CmFileCalls::Get().Remove(at, entry.name, isFolder ? AT_REMOVEDIR : 0) != 0) NM_THROW(CmSystemError, "");
        return true;
    });
}

}  // namespace

bool CmFileHelpersOS::Enumerate(const std::string& directory, bool recursive, const CmCallback& callback) {
    // The system form of the path is used for opening, while the callback gets the path as the
    // caller wrote it. With flags of 0, a link given as the starting directory is followed.
    return EnumerateAt(AT_FDCWD, SystemPath(directory).c_str(), 0, directory, recursive, callback);
}

bool CmFileHelpersOS::CopyDirectory(const std::string& source, const std::string& target,
                                    const CmCopyCallback& callback) {
    const std::string from = SystemPath(source);
    struct stat top {};
    // Copying /a to /a/b would keep finding its own output. The target may not exist yet, so its
    // nearest existing parent is tested, before anything is created. Copying a directory onto
    // itself is refused as well.
    if (::stat(from.c_str(), &top) == 0 && IsInsideAt(AT_FDCWD, NearestExisting(target).c_str(), top))
        NM_THROW(CmFileError, "Error copying directory!", CmFileError::CopyDirectory);
    return CopyDirectoryAt(AT_FDCWD, from.c_str(), 0, AT_FDCWD, SystemPath(target).c_str(), top, callback);
}

void CmFileHelpersOS::EnsureFolder(const std::string& path) {
    const CmDirectory directory(path);
    if (directory.GetState() == SmDirectoryState::Directory) return;
    try {
        directory.Make(true);
    } catch (const CmFileError&) {
        // Another process may have created the folder after the first check. The error counts only
        // if the folder is still missing.
        if (directory.GetState() != SmDirectoryState::Directory) throw;
    }
}

void CmFileHelpersOS::CreateFolder(const std::string& path, bool recursive) {
    const std::string parent = CmDirectory(path).GetParentPath();
    // Parents may already exist, which EnsureFolder accepts. The last folder goes straight to
    // MakeFolderAt without such a check.
    if (recursive && !parent.empty()) EnsureFolder(parent);
    MakeFolderAt(AT_FDCWD, SystemPathOfEntry(path).c_str());
}

void CmFileHelpersOS::DeleteDirectory(const std::string& path) {
    const std::string name = SystemPathOfEntry(path);
    // If the path is a link to a directory, only the link is removed and the content of its target
    // stays.
    const bool isLink = IsLinkToDirectoryAt(AT_FDCWD, name.c_str());
    if (!isLink) DeleteEntriesAt(AT_FDCWD, name.c_str());
    // This must follow DeleteEntriesAt, since AT_REMOVEDIR fails on a directory that still has
    // entries.
    if (CmFileCalls::Get().Remove(AT_FDCWD, name.c_str(), isLink ? 0 : AT_REMOVEDIR) != 0) NM_THROW(CmSystemError, "");
}

void CmFileHelpersOS::FileCopy(const std::string& sourceDirectory, const std::string& targetDirectory,
                               const std::string& name, bool overwrite) {
    CopyFileAt(AT_FDCWD, SystemPath(JoinPath(sourceDirectory, name)).c_str(), AT_FDCWD,
               SystemPath(JoinPath(targetDirectory, name)).c_str(), overwrite);
}

}  // namespace NmFile
