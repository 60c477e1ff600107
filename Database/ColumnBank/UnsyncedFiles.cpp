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
    if (!hasRecords && !mDeleted && !mEverything) return;
    if (mEverything) {
        directory.SyncTree();
    } else {
        for (const auto& each : mFiles) {
            if (each.second == SmState::NewIndex) continue;
            // A file can be missing, because a repair deletes and renames files without noting it here.
            const NmFile::CmFile file(directory.GetPath(), each.first);
            if (file.IsRegular()) file.Sync();
        }
        if (mNamesChanged) directory.Sync();
    }
    std::erase_if(mFiles, [](const auto& each) { return each.second != SmState::Lent; });
    mNewBlocks.clear();
    mNamesChanged = mDeleted = mEverything = false;
}

}  // namespace NmDatabase
