/*
 * Exchanges the folders of a live table and an archive in three moves through a temporary name.
 * The table database is marked before the first move, so that an interrupted swap can be resolved
 * later. Each completed move is noted in mMoves, from which Undo restores the old places after an
 * error.
 */
#include "Database/Engine/FolderSwap.h"

using NmError::CmError;
using NmFile::CmDirectory;

namespace NmDatabase {
namespace {

constexpr std::size_t MovesInASwap = 3;

// Tells whether the folder was moved although the move threw an error, as it can on a network disk.
bool HasMoved(const CmDirectory& source, const CmDirectory& target) {
    // Stays false if the check itself throws, or if the source still exists beside the target.
    bool moved = false;
    Attempt([&] { moved = !CmDatabaseStorage::DirectoryExists(source) && CmDatabaseStorage::DirectoryExists(target); });
    return moved;
}

}  // namespace

// An error is thrown on even if the folders were exchanged, so mState tells the outcome, not the
// exception.
void CmFolderSwap::Run(const SmTableBankCacheInformation& archived, const SmTableConfiguration& continued) {
    ImStorageBank& bank = CmTableLifeCycle::GetBankOfTable(mLive);
    const CmDirectory temporary = bank.GetDirectory() + mTemporaryName;
    bank.BeginChange();
    mLifeCycle.AddToTableDatabase(bank, mTemporaryName, RecoveryAction::ResolveTemporary);
    try {
        mLifeCycle.UpdateTableDatabase(mLive, RecoveryAction::ResolveTemporary);
        mLive.GetTableBank()->SaveConfigurationWithCache(archived);
        Move(mLive.GetDirectory(), temporary);
        Move(mArchive.GetDirectory(), mLive.GetDirectory());
        // Otherwise a power cut could leave the live table's settings in a folder with the archive's name.
        bank.GetDirectory().Sync();
        mArchive.GetTableBank()->SaveConfigurationOf(*mLive.GetTableBank(), continued);
        mLifeCycle.UpdateTableDatabaseState(mLive, RecoveryAction::Repair);
        mLifeCycle.UpdateTableDatabaseState(mArchive, RecoveryAction::Repair);
        Move(temporary, mArchive.GetDirectory());
    } catch (const CmError&) {
        // Three noted moves mean that the last one threw but took place. The swap is then complete
        // and must not be undone.
        if (mMoves.size() == MovesInASwap)
            mState = SmState::Swapped;
        else
            Undo(bank);
        throw;
    }
    mState = SmState::Swapped;
    mContext.catalogue.RemoveFromTableDatabase(bank.GetName(), mTemporaryName);
}

void CmFolderSwap::Move(const CmDirectory& source, const CmDirectory& target) {
    try {
        RetryWithDelay([&] { source.Move(target); });
    } catch (const CmError&) {
        // Noted in spite of the error, or Undo would miss this move.
        if (HasMoved(source, target)) mMoves.emplace_back(source, target);
        throw;
    }
    mMoves.emplace_back(source, target);
}

void CmFolderSwap::Undo(const ImStorageBank& bank) {
    if (!mMoves.empty()) Attempt([&] { mLifeCycle.UpdateTableDatabaseState(mLive, RecoveryAction::ResolveTemporary); });
    // Goes backwards, because the live name must be free before the temporary folder can return to
    // it.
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
