#include "Database/Engine/FolderSwap.h"

using NmError::CmError;
using NmFile::CmDirectory;

namespace NmDatabase {
namespace {

constexpr std::size_t MovesInASwap = 3;

// Tells whether the folder was moved although the move threw an error. That happens if only the final sync failed.
bool HasMoved(const CmDirectory& source, const CmDirectory& target) {
    bool moved = false;
    Attempt([&] { moved = !CmDatabaseStorage::DirectoryExists(source) && CmDatabaseStorage::DirectoryExists(target); });
    return moved;
}

}  // namespace

void CmFolderSwap::Run() {
    ImStorageBank& bank = CmTableLifeCycle::GetBankOfTable(mLive);
    const CmDirectory temporary = bank.GetDirectory() + mTemporaryName;
    bank.BeginChange();
    mLifeCycle.AddToTableDatabase(bank, mTemporaryName, RecoveryAction::ResolveTemporary);
    try {
        mLifeCycle.UpdateTableDatabase(mLive, RecoveryAction::ResolveTemporary);
        MarkFolders();
        // The second move syncs the first one too.
        Move(mLive.GetDirectory(), temporary, SmReplacement::Eventual);
        Move(mArchive.GetDirectory(), mLive.GetDirectory(), SmReplacement::Durable);
        mLifeCycle.UpdateTableDatabaseState(mLive, RecoveryAction::Repair);
        mLifeCycle.UpdateTableDatabaseState(mArchive, RecoveryAction::Repair);
        Move(temporary, mArchive.GetDirectory(), SmReplacement::Durable);
    } catch (const CmError&) {
        if (mMoves.size() == MovesInASwap)
            mState = SmState::Swapped;
        else
            Undo(bank);
        throw;
    }
    mState = SmState::Swapped;
    mContext.catalogue.RemoveFromTableDatabase(bank.GetName(), mTemporaryName);
}

// Stores the live table's name as the archive source in both folders, so that recovery can tell them apart after a
// crash. The folder that is then at the live table's path names itself, which loading corrects. The other is an
// archive.
void CmFolderSwap::MarkFolders() {
    SmTableConfiguration settings = mLive.GetConfiguration();
    settings.archiveSource = mLive.GetName();
    mLive.GetTableBank()->SaveConfiguration(settings);
    // A client may have changed the settings since the archive's folder was made with them. That folder has the age of
    // the next live table already.
    const SmTableConfiguration made = mArchive.GetConfiguration();
    settings.metaData[RecordingTimeKey] = made.metaData.at(RecordingTimeKey);
    if (made != settings) mArchive.GetTableBank()->SaveConfiguration(settings);
}

void CmFolderSwap::Move(const CmDirectory& source, const CmDirectory& target, SmReplacement replacement) {
    try {
        if (replacement == SmReplacement::Durable)
            MoveDirectoryWithRetry(source, target);
        else
            RetryWithDelay([&] { source.Move(target); });
    } catch (const CmError&) {
        if (HasMoved(source, target)) mMoves.emplace_back(source, target);
        throw;
    }
    mMoves.emplace_back(source, target);
}

void CmFolderSwap::Undo(const ImStorageBank& bank) {
    if (!mMoves.empty()) Attempt([&] { mLifeCycle.UpdateTableDatabaseState(mLive, RecoveryAction::ResolveTemporary); });
    for (; !mMoves.empty(); mMoves.pop_back()) {
        const CmDirectory& original = mMoves.back().first;
        const CmDirectory& current = mMoves.back().second;
        if (!Attempt([&] { CmDatabaseStorage::MoveDirectory(current, original); }) && !HasMoved(current, original)) {
            mState = SmState::Stuck;
            return;
        }
    }
    Attempt([&] { mLive.SaveConfiguration(); });
    Attempt([&] { mContext.catalogue.RemoveFromTableDatabase(bank.GetName(), mTemporaryName); });
    Attempt([&] { mLifeCycle.UpdateTableDatabaseState(mLive, RecoveryAction::Repair); });
}

}  // namespace NmDatabase
