/*
 * Locks the bank directory for one holder and creates it if it is missing. Acquire repeats
 * CreateFolders and TryLock until it has the lock or is cancelled; each round needs both, since
 * another holder can delete the folder in between. mCreatedFolders keeps what RemoveCreatedFolders
 * may delete.
 */
#include "Toolkits/Storage/Export/BankLock.h"

#include <fcntl.h>
#include <sys/file.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>
#include <cstdint>

#include "Primitives/File/Directory.h"
#include "Primitives/Thread/Thread.h"

using NmError::CmSystemError;
using NmFile::CmDirectory;

namespace NmToolkit {
namespace {

// A blocking flock could not be cancelled.
constexpr std::uint32_t PollMilliseconds = 20;

}  // namespace

CmBankLock::CmBankLock(const std::string& bankPath) : mPath(NmFile::SystemPathOfEntry(bankPath)) {}

bool CmBankLock::Acquire(const std::function<bool()>& isCancelled) {
    while (!isCancelled()) {
        CreateFolders();
        if (TryLock()) {
            // Files in the folder belong to somebody else, so forgetting the list keeps
            // RemoveCreatedFolders from deleting them.
            if (!std::filesystem::is_empty(mPath)) mCreatedFolders.clear();
            return true;
        }
        NmThread::CmThread::Sleep(PollMilliseconds);
    }
    return false;
}

void CmBankLock::CreateFolders() {
    std::vector<std::filesystem::path> missing;
    // The deepest folder comes first: for /a/b/c where only /a exists, the list is /a/b/c, /a/b.
    // Removal relies on this order.
    for (auto path = mPath; path.has_relative_path(); path = path.parent_path()) {
        if (CmDirectory::GetStateOfDirectory(path) != NmFile::SmDirectoryState::Missing) break;
        missing.push_back(path);
    }
    if (missing.empty()) return;
    NmFile::CmFileHelpersOS::EnsureFolder(mPath);
    mCreatedFolders = std::move(missing);
}

bool CmBankLock::TryLock() {
    NmFile::CmFileHandle folder(::open(mPath.c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC));
    // The folder vanished after CreateFolders, so another round can help. It cannot for a dangling
    // link or an empty path, and those throw.
    if (!folder && errno == ENOENT && !std::filesystem::is_symlink(mPath) && !mPath.empty()) return false;
    if (!folder) NM_THROW(CmSystemError, "Could not open the bank directory '" + mPath.string() + "'!");
    if (::flock(folder.Get(), LOCK_EX | LOCK_NB) != 0) {
        if (errno == EWOULDBLOCK) return false;
        NM_THROW(CmSystemError, "Could not lock the bank directory '" + mPath.string() + "'!");
    }
    // The previous holder may have discarded its export, and the folder with it.
    struct stat locked, named;
    // The lock belongs to the opened inode, not to the name. If the folder was created anew
    // meanwhile, others would lock a different inode.
    if (::fstat(folder.Get(), &locked) != 0 || ::stat(mPath.c_str(), &named) != 0 || locked.st_ino != named.st_ino)
        return false;
    mFolder = std::move(folder);
    return true;
}

void CmBankLock::RemoveCreatedFolders() {
    if (mCreatedFolders.empty()) return;
    CmDirectory::RemoveTree(mPath);
    // A parent folder that is no longer empty stays.
    for (std::size_t i = 1; i < mCreatedFolders.size(); ++i) ::rmdir(mCreatedFolders[i].c_str());
    mCreatedFolders.clear();
}

}  // namespace NmToolkit
