// The cameras that were deleted, or handed to another live table, while a bank was away. Their recordings in the bank
// go the same way when it returns.
//
// Not thread-safe.
#pragma once

#include <set>
#include <string>
#include <vector>

#include "Database/Stickers/StickerSet.h"
#include "Primitives/File/Directory.h"

namespace NmDatabase {

class CmDeletedCameras {
public:
    using CmCameras = std::set<SmDeletedCamera>;
    using CmDirectory = NmFile::CmDirectory;

    // The successor is empty for a camera that was deleted.
    void Add(const std::string& camera, const std::string& successor, const std::vector<std::string>& missingBanks,
             NmTimeStamp::CmTimeStamp place);
    // Several banks have stored the list of a run, which only grows. The longest one is complete.
    void Restore(const CmCameras& stored) {
        if (stored.size() > mCameras.size()) mCameras = stored;
    }
    void Remove(const std::vector<SmDeletedCamera>& cameras);
    // Returns true if there were any.
    bool RemoveAllOf(const CmDirectory& bank);
    void Clear() { mCameras.clear(); }

    const CmCameras& GetAll() const { return mCameras; }
    // They are in the order in which it happened.
    std::vector<SmDeletedCamera> GetAllOf(const CmDirectory& bank) const;

private:
    CmCameras mCameras;
};

}  // namespace NmDatabase
