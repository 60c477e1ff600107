/*
 * Turns the noted changes of a column folder into sync steps. Sync runs them in turn, while
 * CmJointSave takes them from ListSyncs and runs them itself. Either way NoteSynced must follow
 * only after all steps succeeded, because the notes are what makes a later attempt sync the files
 * again.
 */
#include "Database/ColumnBank/UnsyncedFiles.h"

using NmFile::CmFileError;

namespace NmDatabase {

void CmUnsyncedFiles::CheckForLostWrite(const NmFile::CmDirectory& directory) const {
    if (mLostWrite)
        NM_THROW(CmFileError, "The disk has lost records that were written to a file in '" + directory.GetPath() + "'!",
                 CmFileError::WriteFile);
}

void CmUnsyncedFiles::Sync(const NmFile::CmDirectory& directory, bool hasRecords) {
    CheckForLostWrite(directory);
    // Returning here keeps the notes, so a later call with records still syncs these files.
    if (!hasRecords && !mDeleted && !mEverything) return;
    for (const std::function<void()>& sync : ListSyncs(directory)) sync();
    NoteSynced();
}

std::vector<std::function<void()>> CmUnsyncedFiles::ListSyncs(const NmFile::CmDirectory& directory) const {
    if (mEverything) return {[directory] { directory.SyncTree(); }};
    std::vector<std::function<void()>> syncs;
    for (const auto& each : mFiles) {
        if (each.second == SmState::NewIndex) continue;
        // A file can be missing, because a repair deletes and renames files without noting it here.
        const NmFile::CmFile file(directory.GetPath(), each.first);
        if (file.IsRegular()) syncs.emplace_back([file] { file.Sync(); });
    }
    if (mNamesChanged) syncs.emplace_back([directory] { directory.Sync(); });
    return syncs;
}

void CmUnsyncedFiles::NoteSynced() {
    // A lent file may be written again after this sync, so it stays listed for the next one.
    std::erase_if(mFiles, [](const auto& each) { return each.second != SmState::Lent; });
    mNewBlocks.clear();
    mNamesChanged = mDeleted = mEverything = false;
}

}  // namespace NmDatabase
