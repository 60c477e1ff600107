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

    // The successor is empty for a camera that was deleted. The entry gets a later time than all others: names can be
    // exchanged or used again, so their order matters.
    void Add(const std::string& camera, const std::string& successor, const std::vector<std::string>& missingBanks,
             NmTimeStamp::CmTimeStamp time);
    // Several banks have stored the list of a run, which only grows. The longest one is complete.
    void Restore(const CmCameras& stored) {
        if (stored.size() > mCameras.size()) mCameras = stored;
    }
    // Corrects times in the future, which are from before the clock was set back. Returns true if there were any. The
    // order stays.
    bool CorrectTimes();
    void Remove(const std::vector<SmDeletedCamera>& cameras);
    // Returns true if there were any.
    bool RemoveAllOf(const CmDirectory& bank);
    void Clear() { mCameras.clear(); }

    const CmCameras& GetAll() const { return mCameras; }
    // They are in the order of time.
    std::vector<SmDeletedCamera> GetAllOf(const CmDirectory& bank) const;

private:
    CmCameras mCameras;
};

}  // namespace NmDatabase
