#include "Database/Engine/FolderSwap.h"

#include "Database/Recovery/RepairNames.h"

using NmError::CmError;
using NmFile::CmDirectory;

namespace NmDatabase {
namespace {

constexpr std::size_t MovesInASwap = 3;

// A move that throws has still happened if only its sync failed.
bool HasMoved(const CmDirectory& source, const CmDirectory& target) {
    bool moved = false;
    Attempt([&] { moved = !CmDatabaseStorage::DirectoryExists(source) && CmDatabaseStorage::DirectoryExists(target); });
    return moved;
}

}  // namespace

void CmFolderSwap::Run() {
    ImStorageBank& bank = CmTableLifeCycle::GetBankOfTable(mLive);
    // A folder of that name may be a client's table, or hold the records of an interrupted split.
    const std::string temporaryName = FindFreeName(mLive.GetName(), SplitSuffix, [&](const std::string& name) {
        return mContext.tables.HasTable(name) ||
               (bank.GetDirectory() + name).GetState() != NmFile::SmDirectoryState::Missing;
    });
    const CmDirectory temporary = bank.GetDirectory() + temporaryName;
    bank.BeginChange();
    mLifeCycle.AddToTableDatabase(bank, temporaryName, RecoveryAction::ResolveTemporary);
    try {
        mLifeCycle.UpdateTableDatabase(mLive, RecoveryAction::ResolveTemporary);
        MarkLiveFolder();
        Move(mLive.GetDirectory(), temporary);
        Move(mArchive.GetDirectory(), mLive.GetDirectory());
        mLifeCycle.UpdateTableDatabaseState(mLive, RecoveryAction::Repair);
        mLifeCycle.UpdateTableDatabaseState(mArchive, RecoveryAction::Repair);
        Move(temporary, mArchive.GetDirectory());
    } catch (const CmError&) {
        if (mMoves.size() == MovesInASwap)
            mState = SmState::Swapped;
        else
            Undo(bank, temporaryName);
        throw;
    }
    mState = SmState::Swapped;
    mContext.catalogue.RemoveFromTableDatabase(bank.GetName(), temporaryName);
}

// From here on both folders name the live table as their archive source. Whichever of them a crash leaves at the live
// table's path then names itself, which loading corrects, and the other one is an archive.
void CmFolderSwap::MarkLiveFolder() {
    CmTableBank& tableBank = *mLive.GetTableBank();
    tableBank.SetArchiveSource(mLive.GetName());
    try {
        tableBank.SaveConfiguration();
    } catch (...) {
        tableBank.SetArchiveSource({});
        throw;
    }
    tableBank.SetArchiveSource({});
}

void CmFolderSwap::Move(const CmDirectory& source, const CmDirectory& target) {
    try {
        MoveDirectoryWithRetry(source, target);
    } catch (const CmError&) {
        if (HasMoved(source, target)) mMoves.emplace_back(source, target);
        throw;
    }
    mMoves.emplace_back(source, target);
}

void CmFolderSwap::Undo(const ImStorageBank& bank, const std::string& temporaryName) {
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
    Attempt([&] { mContext.catalogue.RemoveFromTableDatabase(bank.GetName(), temporaryName); });
    Attempt([&] { mLifeCycle.UpdateTableDatabaseState(mLive, RecoveryAction::Repair); });
}

}  // namespace NmDatabase
