// The system calls behind CmDirectory.
#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>
#include <filesystem>

#include "Primitives/Common/TextEncoding.h"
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

// Calls visit for the entries of one directory, without descending. Entries that fail HasPath are
// left out silently, whereas removing and syncing read the directory themselves and do handle
// them. The same entry object is filled again for each step, so visit must copy what it wants to
// keep.
template <class Visit>
void VisitEntries(const std::string& path, SmDetail detail, Visit visit) {
    CmDirectoryReader reader(AT_FDCWD, SystemPath(path).c_str(), detail);
    SmEntry entry;
    while (reader.Next(entry))
        if (HasPath(entry)) visit(entry);
}

// Needs an entry that was read with SmDetail::WithStatus, because the size and the time come from
// its status.
SmFileInfo InfoOf(const std::string& path, const SmEntry& entry) {
    SmFileInfo info;
    info.file = CmFile(path, entry.name);
    info.size = static_cast<std::uint64_t>(entry.info.st_size);
    try {
        info.lastWrite = LastWriteOf(entry.info);
    } catch (const CmError&) {
        // CmTimeStamp cannot represent the time, so the default value stays.
    }
    return info;
}

// Declared ahead because RemoveAt and RemoveEntriesAt call each other, one level deeper each time.
void RemoveAt(int folder, const char* name, const std::string& path, bool recursive, std::uint64_t overwritePasses);

// Empties a directory but leaves the directory itself. Entries are addressed by name relative to
// the open folder, so renaming a parent meanwhile cannot lead the removal elsewhere. The reader of
// each level stays alive while the levels below it are removed.
void RemoveEntriesAt(int folder, const char* name, const std::string& path, std::uint64_t overwritePasses) {
    // O_NOFOLLOW makes the opening fail if the directory has been replaced by a link since
    // RemoveAt looked at it. Otherwise the entries of the link's target would be deleted.
    CmDirectoryReader reader(folder, name, SmDetail::KindOnly, O_NOFOLLOW);
    SmEntry entry;
    while (reader.Next(entry)) {
        const std::string entryPath = JoinPath(path, entry.name);
        if (entry.isDirectory)
            RemoveAt(reader.GetFolder(), entry.name, entryPath, true, overwritePasses);
        else
            DeleteFileAt(reader.GetFolder(), entry.name, entryPath, overwritePasses);
    }
}

// Removes a directory, with its content if recursive is set. Each level wraps the failure of the
// level below, so an error in a/b/c arrives as a chain that names a, then a/b, then a/b/c.
void RemoveAt(int folder, const char* name, const std::string& path, bool recursive, std::uint64_t overwritePasses) {
    CmFileCalls& calls = CmFileCalls::Get();
    try {
        // A link to a directory is removed as a link, and the directory it points to keeps its
        // content. AT_REMOVEDIR would fail on a link.
        if (IsLinkToDirectoryAt(folder, name)) {
            if (calls.Remove(folder, name, 0) != 0) NM_THROW(CmSystemError, "");
            return;
        }
        if (recursive) RemoveEntriesAt(folder, name, path, overwritePasses);
        if (calls.Remove(folder, name, AT_REMOVEDIR) == 0) return;
        if (!recursive || errno != ENOTEMPTY) NM_THROW(CmSystemError, "");
        // New entries have appeared, or the file system skipped some while others were being removed.
        RemoveEntriesAt(folder, name, path, overwritePasses);
        // There is no third attempt, so a process that keeps adding entries causes an error and
        // not an endless loop.
        if (calls.Remove(folder, name, AT_REMOVEDIR) != 0) NM_THROW(CmSystemError, "");
    } catch (const CmError& cause) {
        NM_THROW(CmFileError, "Error removing directory '" + path + "'!", CmFileError::RemoveDirectory, cause);
    }
}

// Syncs the content before the folder that holds it, level by level. The flags apply to the
// opening of this folder: SyncTree passes 0, so its own path may be a link, while the levels below
// use O_NOFOLLOW to stay inside the tree.
void SyncTreeAt(int folder, const char* name, int flags) {
    CmDirectoryReader reader(folder, name, SmDetail::WithStatus, flags);
    SmEntry entry;
    while (reader.Next(entry)) {
        // Must come before the directory check, so that links cannot lead out of the tree or round
        // in a circle.
        if (entry.isLink) continue;
        if (entry.isDirectory)
            SyncTreeAt(reader.GetFolder(), entry.name, O_NOFOLLOW);
        else if (S_ISREG(entry.info.st_mode) && !SyncFileAt(reader.GetFolder(), entry.name))
            NM_THROW(CmSystemError, std::string("Error syncing '") + entry.name + "'!");
    }
    // Stores the names of the entries, which syncing the files does not cover.
    if (CmFileCalls::Get().Sync(reader.GetFolder()) != 0) NM_THROW(CmSystemError, "FlushFileBuffers");
}

// One query yields both numbers, and total selects the result as well as the wording of the error.
std::uint64_t Space(const std::string& path, bool total) {
    try {
        SmSpace space;
        if (CmFileCalls::Get().GetSpace(SystemPath(path).c_str(), space) != 0)
            NM_THROW(CmSystemError, "Error getting file-system information");
        return total ? space.total : space.available;
    } catch (const CmError& cause) {
        NM_THROW(CmFileError,
                 std::string("Error getting ") + (total ? "total" : "available") + " space on file-system of '" + path +
                     "'!",
                 CmFileError::GetSpace, cause);
    }
}

}  // namespace

int CmDirectory::GetStateOfDirectory(const std::string& path) {
    // KindOf follows links, so a link to a directory counts as a directory and a broken link as
    // Other.
    const SmKind kind = KindOf(path);
    return kind == SmKind::Missing     ? SmDirectoryState::Missing
           : kind == SmKind::Directory ? SmDirectoryState::Directory
                                       : SmDirectoryState::Other;
}

void CmDirectory::InitFromConstant(std::uint32_t constant) {
    if (constant != Temporary)
        NM_THROW(NmError::CmIntegrityError, "No directory has the constant " + std::to_string(constant) + "!",
                 NmError::CmIntegrityErrorCode::OutOfRange);
    // The error code replaces the exception of the standard library, so the failure can be
    // reported as CmFileError. The object is assigned last and stays unchanged on failure.
    std::error_code error;
    const std::filesystem::path path = std::filesystem::temp_directory_path(error);
    if (error) NM_THROW(CmFileError, "Unable to make temporary directory!", CmFileError::GetTemporaryDirectory);
    *this = CmDirectory(path.string());
}

// Tries to create a file instead of looking at permissions, which also detects a read-only file
// system. O_TMPFILE creates a file without a name, so nothing is left behind when the handle
// closes.
bool CmDirectory::IsWritable() const {
    if (GetState() != SmDirectoryState::Directory) return false;
    std::string probe = SystemPath(mPath);
    if (CmFileHandle(CmFileCalls::Get().Open(AT_FDCWD, probe.c_str(), O_WRONLY | O_TMPFILE, 0600))) return true;
    // These errors can mean that O_TMPFILE is not supported, and the named file below decides. Any
    // other error, such as EACCES, is the answer.
    if (errno != EOPNOTSUPP && errno != EISDIR && errno != EINVAL) return false;
    probe += "/.writable-XXXXXX";
    // Replaces the six X in probe with the name it chose, so the removal below finds the right
    // file. A directory in which the file cannot be removed again counts as not writable.
    const CmFileHandle file(::mkostemp(probe.data(), O_CLOEXEC));
    return file && CmFileCalls::Get().Remove(AT_FDCWD, probe.c_str(), 0) == 0;
}

// Clears both lists first. If reading fails midway, they hold the entries found up to then. The
// same goes for ListFilter and Index.
void CmDirectory::List(std::list<SmFileInfo>& files, std::list<CmDirectory>& subdirectories) const {
    files.clear();
    subdirectories.clear();
    try {
        VisitEntries(mPath, SmDetail::WithStatus, [&](const SmEntry& entry) {
            if (entry.isDirectory)
                subdirectories.emplace_back(mPath, entry.name);
            else
                files.push_back(InfoOf(mPath, entry));
        });
    } catch (const CmError& cause) {
        NM_THROW(CmFileError, "Error listing directory '" + mPath + "'!", CmFileError::ListDirectory, cause);
    }
}

void CmDirectory::List(std::list<CmFile>& files, std::list<CmDirectory>& subdirectories) const {
    ListFilter(files, subdirectories, [](const std::string&, bool) { return true; });
}

// The filter gets the bare name, without the path, and whether the entry is a directory. A CmError
// thrown by the filter is reported as a failed listing; other exceptions pass through unchanged.
void CmDirectory::ListFilter(const std::string& path, std::list<CmFile>& files, std::list<CmDirectory>& subdirectories,
                             const CmFilter& filter) {
    files.clear();
    subdirectories.clear();
    try {
        VisitEntries(path, SmDetail::KindOnly, [&](const SmEntry& entry) {
            if (!filter(entry.name, entry.isDirectory)) return;
            if (entry.isDirectory)
                subdirectories.emplace_back(path, entry.name);
            else
                files.emplace_back(path, entry.name);
        });
    } catch (const CmError& cause) {
        NM_THROW(CmFileError, "Error listing directory '" + path + "'!", CmFileError::ListDirectory, cause);
    }
}

// The keys are bare names, and both containers are sorted, so two directories can be compared
// entry by entry. Whatever is not a directory is indexed as a file.
void CmDirectory::Index(std::map<std::string, std::uint64_t>& files, std::set<std::string>& subdirectories) const {
    files.clear();
    subdirectories.clear();
    try {
        VisitEntries(mPath, SmDetail::WithStatus, [&](const SmEntry& entry) {
            if (entry.isDirectory)
                subdirectories.insert(entry.name);
            else
                files[entry.name] = static_cast<std::uint64_t>(entry.info.st_size);
        });
    } catch (const CmError& cause) {
        NM_THROW(CmFileError, "Error indexing directory '" + mPath + "'!", CmFileError::IndexDirectory, cause);
    }
}

// Only the parents may exist already: for a/b/c, EnsureFolder takes care of a/b, and making c
// fails if it is there. An error from EnsureFolder is passed on without the message below, and
// parents already made stay.
void CmDirectory::Make(bool recursive) const {
    const std::string parent = GetParentPath();
    if (recursive && !parent.empty()) CmFileHelpersOS::EnsureFolder(parent);
    try {
        if (CmFileCalls::Get().MakeFolder(AT_FDCWD, SystemPathOfEntry(mPath).c_str()) != 0) NM_THROW(CmSystemError, "");
    } catch (const CmError& cause) {
        NM_THROW(CmFileError, "Error making new directory '" + mPath + "'!", CmFileError::MakeDirectory, cause);
    }
}

void CmDirectory::Move(const std::string& source, const std::string& target) {
    try {
        // Lets a missing source through, so that the move itself fails and supplies the system's
        // reason. Either way the caller sees MoveDirectory, with WrongKind or the system error as
        // the cause.
        if (GetStateOfDirectory(source) == SmDirectoryState::Other)
            NM_THROW(CmFileError, "'" + source + "' is not a directory!", CmFileError::WrongKind);
        if (!MoveWithoutReplacing(SystemPathOfEntry(source).c_str(), SystemPathOfEntry(target).c_str()))
            NM_THROW(CmSystemError, "");
    } catch (const CmError& cause) {
        NM_THROW(CmFileError, "Error moving directory '" + source + "' to '" + target + "'!",
                 CmFileError::MoveDirectory, cause);
    }
}

void CmDirectory::Remove(bool recursive, std::uint64_t overwritePasses) const {
    // AT_FDCWD resolves a relative path from the working directory. The levels below are resolved
    // from their open parent folder.
    RemoveAt(AT_FDCWD, SystemPathOfEntry(mPath).c_str(), mPath, recursive, overwritePasses);
}

// Makes created, renamed and removed entries of this directory durable, but not the content of its
// files, for which SyncTree exists.
void CmDirectory::Sync() const {
    try {
        if (!SyncFolder(mPath.empty() ? "." : SystemPath(mPath).c_str())) NM_THROW(CmSystemError, "FlushFileBuffers");
    } catch (const CmError& cause) {
        NM_THROW(CmFileError, "Error syncing directory '" + mPath + "'!", CmFileError::Flush, cause);
    }
}

void CmDirectory::SyncTree() const {
    try {
        // SyncTreeAt does not wrap errors on its way up, so the message names the top directory
        // and the cause may name the file.
        SyncTreeAt(AT_FDCWD, SystemPath(mPath).c_str(), 0);
    } catch (const CmError& cause) {
        NM_THROW(CmFileError, "Error syncing directory '" + mPath + "'!", CmFileError::Flush, cause);
    }
}

void CmDirectory::SyncFileSystem() const {
    try {
        CmFileCalls& calls = CmFileCalls::Get();
        const std::string path = mPath.empty() ? "." : SystemPath(mPath);
        // The system call needs some open file on the file system to be synced, and the directory
        // serves as that. O_DIRECTORY rejects a path that is something else.
        const CmFileHandle folder(calls.Open(AT_FDCWD, path.c_str(), O_RDONLY | O_DIRECTORY, 0));
        if (!folder && errno == EACCES) return;  // As for Sync.
        if (!folder || calls.SyncFileSystem(folder.Get()) != 0) NM_THROW(CmSystemError, "FlushFileBuffers");
    } catch (const CmError& cause) {
        NM_THROW(CmFileError, "Error syncing the disk of '" + mPath + "'!", CmFileError::Flush, cause);
    }
}

std::uint64_t CmDirectory::GetAvailableSpace(const std::string& path) { return Space(path, false); }

std::uint64_t CmDirectory::GetTotalSpace(const std::string& path) { return Space(path, true); }

// Stores the name in desktop.ini, which the Windows shell reads, and returns by how many bytes
// that file has grown. A first name "A" takes 62 UTF-16 units and returns 124; changing it to
// "Bank" then returns 6. An empty name deletes the file and returns its negative size, or 0 if
// there was none.
std::int64_t CmDirectory::SetDisplayName(const std::string& name) const {
    const CmFile file(mPath, "desktop.ini");
    try {
        const bool exists = file.GetState() == SmFileState::File;
        // Has to be read before O_TRUNC empties the file below.
        const std::int64_t oldSize = exists ? static_cast<std::int64_t>(file.GetSize()) : 0;
        if (name.empty()) {
            if (exists) file.Delete();
            return -oldSize;
        }
        // Little-endian UTF-16 with a byte order mark.
        std::string bytes;
        // Writes the low byte of each unit first, whatever the byte order of the machine: the mark
        // U+FEFF becomes FF FE.
        for (const char16_t unit : u"\uFEFF[.ShellClassInfo]\r\nConfirmFileOp=0\r\nLocalizedResourceName=" +
                                       NmCommon::Utf8ToUtf16(name) + u"\r\n")
            bytes.append(1, static_cast<char>(unit)).append(1, static_cast<char>(unit >> 8));
        const CmFileHandle handle(
            CmFileCalls::Get().Open(AT_FDCWD, SystemPath(file.GetPath()).c_str(), O_WRONLY | O_CREAT | O_TRUNC, 0666));
        if (!handle) NM_THROW(CmSystemError, "Error creating file '" + file.GetPath() + "'!");
        if (!WriteAll(handle.Get(), bytes.data(), bytes.size()))
            NM_THROW(CmSystemError, "Error writing to file '" + file.GetPath() + "'!");
        return static_cast<std::int64_t>(bytes.size()) - oldSize;
    } catch (const CmError& cause) {
        NM_THROW(CmFileError, "Error setting display name of folder '" + mPath + "'!", CmFileError::SetDisplayName,
                 cause);
    }
}

SmKind KindOf(const std::string& path) {
    const std::string name = SystemPath(path);
    struct stat info;
    // Follows links, and reports pipes, devices and everything else that is not a directory as
    // File.
    if (::stat(name.c_str(), &info) == 0) return S_ISDIR(info.st_mode) ? SmKind::Directory : SmKind::File;
    // Looks at the link itself, so a broken link counts as a File and not as Missing. Missing also
    // covers a path that cannot be examined, for example for lack of permission.
    return ::lstat(name.c_str(), &info) == 0 ? SmKind::File : SmKind::Missing;
}

}  // namespace NmFile
