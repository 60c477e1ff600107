// Exchanges the folders of a live table and its new, empty archive with three renames. Before each one it writes the
// catalogue rows that tell recovery what to do if the process dies; see doc/database-recovery.md.
//
// Both tables must have released their files, and the caller holds their locks. One object serves one swap.
#pragma once

#include <string>
#include <utility>
#include <vector>

#include "Database/Engine/TableLifeCycle.h"

namespace NmDatabase {

class CmFolderSwap {
public:
    enum class SmState {
        Unchanged,
        Swapped,
        Stuck,  // A rename could not be taken back, so neither table may touch its folder again.
    };

    // The live table's folder has the temporary name for a moment. The caller has reserved it and no folder has it.
    CmFolderSwap(CmEngineContext& context, CmTableLifeCycle& lifeCycle, CmTable& live, CmTable& archive,
                 std::string temporaryName)
        : mContext(context),
          mLifeCycle(lifeCycle),
          mLive(live),
          mArchive(archive),
          mTemporaryName(std::move(temporaryName)) {}

    // Also stores the settings: `archived` in the folder with the records, and `continued` in the new one. Throws
    // NmError::CmError, also for a failure after the last rename. GetState tells where the folders are. A power cut can
    // undo the last rename until the bank's folder is synced.
    void Run(const SmTableBankCacheInformation& archived, const SmTableConfiguration& continued);
    SmState GetState() const { return mState; }

private:
    void Move(const NmFile::CmDirectory& source, const NmFile::CmDirectory& target);
    void Undo(const ImStorageBank& bank);

    CmEngineContext& mContext;
    CmTableLifeCycle& mLifeCycle;
    CmTable& mLive;
    CmTable& mArchive;
    const std::string mTemporaryName;
    SmState mState = SmState::Unchanged;
    std::vector<std::pair<NmFile::CmDirectory, NmFile::CmDirectory>> mMoves;
};

}  // namespace NmDatabase
