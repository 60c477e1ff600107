// Makes the exports into one bank take turns, also across processes. Each runs a database engine of its own, and two
// engines would damage each other's tables and keys.
//
// The lock is an advisory lock on the bank's folder, and is held until the object is destroyed.
// Not thread-safe. Failures: NmError::CmError.
#pragma once

#include <filesystem>
#include <functional>
#include <string>
#include <vector>

#include "Primitives/File/FileHelpersOS.h"

namespace NmToolkit {

class CmBankLock {
public:
    explicit CmBankLock(const std::string& bankPath);

    // Creates the folder if necessary, and waits for the lock. Returns false as soon as isCancelled returns true.
    [[nodiscard]] bool Acquire(const std::function<bool()>& isCancelled);
    // If Acquire created the folder and no other export has used it, this deletes the folder with all that it holds,
    // and the parents that were created for it.
    void RemoveCreatedFolders();

private:
    void CreateFolders();
    bool TryLock();

    const std::filesystem::path mPath;
    NmFile::CmFileHandle mFolder;
    std::vector<std::filesystem::path> mCreatedFolders;  // The bank's own folder first.
};

}  // namespace NmToolkit
