#include "Database/ColumnBank/UnsyncedFiles.h"

#include <utility>

using NmFile::CmFileError;

namespace NmDatabase {

void CmUnsyncedFiles::Sync(const NmFile::CmDirectory& directory) {
    if (std::exchange(mLostWrite, false))
        NM_THROW(CmFileError, "Failed to write a file in '" + directory.GetPath() + "'!", CmFileError::WriteFile);
    if (mEverything) {
        directory.SyncTree();
    } else {
        for (const auto& each : mFiles) {
            // A file can be missing, because a repair deletes and renames files without noting it here.
            const NmFile::CmFile file(directory.GetPath(), each.first);
            if (file.IsRegular()) file.Sync();
        }
        if (mNamesChanged) directory.Sync();
    }
    std::erase_if(mFiles, [](const auto& each) { return each.second == SmState::Written; });
    mNamesChanged = mEverything = false;
}

}  // namespace NmDatabase
