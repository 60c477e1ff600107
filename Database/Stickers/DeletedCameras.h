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

    // The successor is empty for a camera that was deleted. What had been handed to the camera before follows it.
    void Add(const std::string& camera, const std::string& successor, const std::vector<std::string>& missingBanks,
             NmTimeStamp::CmTimeStamp time);
    void Restore(const CmCameras& stored) { mCameras.insert(stored.begin(), stored.end()); }
    // Corrects times in the future, which are from before the clock was set back. Returns true if there were any.
    bool CorrectTimes();
    void Remove(const std::vector<SmDeletedCamera>& cameras);
    // Returns true if there were any.
    bool RemoveAllOf(const CmDirectory& bank);
    void Clear() { mCameras.clear(); }

    const CmCameras& GetAll() const { return mCameras; }
    // They are in the order of time, because a camera can have been handed to the name of one that was handed over
    // before.
    std::vector<SmDeletedCamera> GetAllOf(const CmDirectory& bank) const;

private:
    CmCameras mCameras;
};

}  // namespace NmDatabase
