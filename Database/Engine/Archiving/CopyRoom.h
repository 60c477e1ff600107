// Room for one archive on the disk that it is copied to.
//
// An archive disk is normally full, and cameras may record on it. So the oldest archives are deleted before the copy
// begins, and while it runs, the limits of free space count what it has not written yet as used.
//
// One object serves one copy on one thread. The caller holds no lock and no reservation.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "Database/Engine/EngineContext.h"
#include "Database/Retention/DatabaseArchiver.h"
#include "Database/Workers/ImDatabase.h"

namespace NmDatabase {

// Returns the banks on the disk of the given one, which comes first, with the space that is available there.
std::vector<SmBankDiskSpace> AskDisk(const CmBankManager& manager, const ImStorageBank& bank);

class CmCopyRoom final : public ImArchiveProgressCallback {
public:
    // Waits for the deletions. `isForSpace` tells that the archive's own disk is full. Throws if there is no room for
    // the archive, or if the progress asks to stop.
    CmCopyRoom(CmEngineContext& context, CmDatabaseArchiver& retention, const NmFile::CmDirectory& destination,
               const CmTable& archive, ImArchiveProgressCallback& progress, bool isForSpace);
    ~CmCopyRoom() override { mRetention.ReturnRoom(mVolume, mReserved); }
    CmCopyRoom(const CmCopyRoom&) = delete;
    CmCopyRoom& operator=(const CmCopyRoom&) = delete;

    // The progress of the copy, which passes it on.
    void OnBegin() override { mProgress.OnBegin(); }
    bool OnProgress(double percent) override;
    void OnEnd() override { mProgress.OnEnd(); }

private:
    CmDatabaseArchiver& mRetention;
    ImArchiveProgressCallback& mProgress;
    const std::uint64_t mBytes;
    std::uint64_t mReserved = 0;
    std::wstring mVolume;
};

}  // namespace NmDatabase
