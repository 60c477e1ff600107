#include "Database/Engine/StickerStore.h"

#include <algorithm>
#include <chrono>
#include <utility>

#include "Database/Bank/BankFiles.h"
#include "Database/Engine/StickerFile.h"
#include "Database/Storage/DatabaseStorage.h"

using NmError::CmError;
using NmThread::CmScopedPlainLock;

namespace NmDatabase {
namespace {

// How long a client that changes stickers waits for a disk that does not answer.
constexpr std::chrono::seconds Patience(5);

}  // namespace

bool CmStickerStore::RestoreCopy(const ImStorageBank& bank) {
    try {
        const std::optional<SmStickerSet> stored = ReadStickerFile(bank.GetDirectory(), StickerCopyFileName);
        if (stored) mStickers.RestoreStickers(*stored);
        return stored.has_value();
    } catch (const CmError&) {
        return false;
    }
}

void CmStickerStore::LoadStickers(const ImStorageBank& bank, const std::string& previousSyncKey) {
    try {
        const std::optional<SmStickerSet> stored = ReadStickerFile(bank.GetDirectory(), StickerFileName);
        if (!stored && CmDatabaseStorage::FileExists(bank.GetDirectory(), StickerCopyFileName))
            NM_THROW(CmError, "The file '" + std::string(StickerFileName) + "' is missing.");
        // A program that stores no stickers may have been told of some.
        const std::string knownSyncKey = stored ? stored->syncKey.value_or(previousSyncKey) : std::string();
        if (!previousSyncKey.empty() && knownSyncKey != previousSyncKey) mStickers.AwaitStickers();
        if (!stored) return;
        mStickers.RestoreStickers(*stored);
        Note(bank, {}, SmEventId::ReadingStickersFailed, {});
    } catch (const CmError& error) {
        const bool restored = RestoreCopy(bank);
        // If there was no sticker, a client may say so again.
        if (!restored) HadNoStickers(bank.GetDirectory()) ? mStickers.AwaitStickers() : mStickers.RequireStickers();
        if (bank.IsWritable()) {
            try {
                // The next copy must not replace what a person may still be able to read.
                CmDatabaseStorage::ReplaceFile(bank.GetDirectory(), StickerFileName, CorruptStickerFileName);
            } catch (const CmError&) {
                // The event below says that the file is damaged.
            }
        }
        Note(bank, {.failed = true}, SmEventId::ReadingStickersFailed,
             "The stickers that the bank '" + bank.GetPath() + "' has stored cannot be read! " +
                 (restored ? "Their copy is in force." : "Nothing is deleted until a client has sent its stickers.") +
                 "\n\n" + error.GetDescription());
    }
}

std::vector<const ImStorageBank*> CmStickerStore::FindOutdatedBanks() const {
    const std::uint64_t revision = mStickers.GetStickerRevision();
    std::vector<const ImStorageBank*> banks;
    if (revision == 0) return banks;
    for (const std::string& path : mBanks.ListBankPaths()) {
        const ImStorageBank* const bank = mBanks.FindBankByDirectory(path);
        if (bank == nullptr || !bank->IsWritable()) continue;
        const CmScopedPlainLock lock(mLock);
        const auto copy = mCopies.find(bank);
        if (copy == mCopies.end() || copy->second.revision != revision) banks.push_back(bank);
    }
    return banks;
}

bool CmStickerStore::CanStore() const {
    const std::vector<std::string> paths = mBanks.ListBankPaths();
    return paths.empty() || std::ranges::any_of(paths, [&](const std::string& path) {
               const ImStorageBank* const bank = mBanks.FindBankByDirectory(path);
               return bank != nullptr && bank->IsWritable();
           });
}

bool CmStickerStore::HasStoredIn(const ImStorageBank& bank) const {
    const CmScopedPlainLock lock(mLock);
    const auto copy = mCopies.find(&bank);
    return copy != mCopies.end() && copy->second.revision != 0;
}

void CmStickerStore::SaveStickers() {
    std::vector<const ImStorageBank*> banks = FindOutdatedBanks();
    // If another thread is writing to a bank, that copy may lack the latest change, so another one follows it.
    for (int round = 0; round < 2 && !banks.empty(); ++round) {
        std::erase_if(banks, [this](const ImStorageBank* bank) {
            return mSaving.Start(bank->GetDirectory(), [this, bank] { Save(*bank); }) == SmWorkStart::Begun;
        });
        mSaving.Wait(Patience);
    }
}

void CmStickerStore::Save(const ImStorageBank& bank) {
    const NmThread::CmScopedCriticalSectionLock bankWriteLock(mBankWriteLocks.Get(bank.GetDirectory()));
    if (mBanks.FindBankByDirectory(bank.GetDirectory()) != &bank) return;
    const std::uint64_t revision = mStickers.GetStickerRevision();  // The set may already be newer.
    SmStickerSet stickers = mStickers.GetStickerSet();
    stickers.syncKey = bank.ReadStorageSyncKey();
    try {
        if (!bank.IsInPlace()) return;  // Otherwise this could write into the mount point of a missing disk.
        WriteStickerFile(bank.GetDirectory(), stickers);
        Note(bank, {revision}, SmEventId::StoringStickersFailed, {});
    } catch (const CmError& error) {
        Note(bank, {.failed = true}, SmEventId::StoringStickersFailed,
             "The stickers cannot be stored in the bank '" + bank.GetPath() +
                 "'! They are in force until the server stops. It goes on trying to store them.\n\n" +
                 error.GetDescription());
    }
}

void CmStickerStore::Note(const ImStorageBank& bank, const SmCopy& copy, SmEventId id, const std::string& failure) {
    bool failedBefore = false;
    {
        const CmScopedPlainLock lock(mLock);
        failedBefore = std::exchange(mCopies[&bank], copy).failed;
    }
    if (copy.failed && !failedBefore) mEvents.PostEvent(bank.CreateEvent(id, SmSeverity::Error, failure));
    if (copy.failed || id != SmEventId::StoringStickersFailed) return;
    // The second one is the problem that no bank could store them.
    for (const NmFile::CmDirectory& each : {bank.GetDirectory(), NmFile::CmDirectory()})
        if (mEvents.GetProblems().Has(id, each))
            mEvents.PostEvent(
                {id, SmSeverity::Info, "The stickers are stored in the bank '" + bank.GetPath() + "'.", each});
}

void CmStickerStore::ForgetBanks() {
    const CmScopedPlainLock lock(mLock);
    mCopies.clear();
}

}  // namespace NmDatabase
