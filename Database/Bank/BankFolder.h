// Which folder a bank was opened in, and which process may write to it.
//
// While a bank is open, its path can come to mean another folder, because a disk is mounted late, unmounted or
// exchanged. So the bank remembers the device and the inode of its folder, and compares them before it creates, changes
// or deletes anything.
//
// A bank that may be written has one owner. The owner holds a system lock on the file "bank_owner.txt" in the bank's
// folder, which names its process. The lock ends with the process, however that ends. Banks that are only read need
// none. Earlier versions took no lock, and some network file systems have none. So a bank is refused too if any process
// on this machine has a live table open for recording.
//
// IsInPlace and CheckInPlace are thread-safe. Call the other methods from one thread at a time.
#pragma once

#include <atomic>
#include <cstdint>

#include "Primitives/File/Directory.h"
#include "Primitives/File/FileHelpersOS.h"

namespace NmDatabase {

class CmBankFolder {
public:
    enum class SmOwnership { Granted, NotSupported };

    // The directory must outlive this object.
    explicit CmBankFolder(const NmFile::CmDirectory& directory) : mDirectory(directory) {}
    ~CmBankFolder() { Release(); }
    CmBankFolder(const CmBankFolder&) = delete;
    CmBankFolder& operator=(const CmBankFolder&) = delete;

    // Takes the folder that is at the path now for the bank's, if there is one.
    void Remember();
    bool IsRemembered() const { return mRemembered; }
    std::uint64_t GetInode() const { return mInode; }
    // Makes this object the owner, unless it is already. Throws CmDatabaseError if there is another owner, or if
    // somebody records into the bank.
    [[nodiscard]] SmOwnership Own();
    // Gives up the ownership and deletes the file.
    void Release();

    // Returns true as long as Remember has not been called.
    bool IsInPlace() const;
    // Throws CmDatabaseError unless the bank's folder is still at its path.
    void CheckInPlace() const;

private:
    bool TryOwn();
    void CheckNobodyRecords() const;

    const NmFile::CmDirectory& mDirectory;
    NmFile::CmFileHandle mOwnerFile;
    std::atomic<bool> mRemembered{false};
    std::atomic<std::uint64_t> mDevice{0}, mInode{0};
};

}  // namespace NmDatabase
