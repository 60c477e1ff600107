#include "Database/Engine/StickerStore.h"

#include <algorithm>

#include "Database/Bank/BankFiles.h"
#include "Database/Engine/StickerFile.h"
#include "Database/Storage/DatabaseStorage.h"

using NmError::CmError;
using NmThread::CmScopedPlainLock;

namespace NmDatabase {

void CmStickerStore::LoadStickers(const ImStorageBank& bank) {
    try {
        const std::optional<SmStickerSet> stored = ReadStickerFile(bank.GetDirectory());
        if (!stored) return;
        mArchiveMap.RestoreStickers(*stored);
        Note(bank, {stored->version}, SmEventId::ReadingStickersFailed, {});
    } catch (const CmError& error) {
        mArchiveMap.RequireStickers();
        // The next copy must not replace what a person may still be able to read.
        if (bank.IsWritable()) {
            try {
                CmDatabaseStorage::ReplaceFile(bank.GetDirectory(), StickerFileName, CorruptStickerFileName);
            } catch (const CmError&) {
                // The event below says that the file is damaged.
            }
        }
        Note(bank, {{}, true}, SmEventId::ReadingStickersFailed,
             "The stickers that the bank '" + bank.GetPath() +
                 "' has stored cannot be read! Nothing is deleted until a client has sent its stickers.\n\n" +
                 error.GetDescription());
    }
}

bool CmStickerStore::IsOutdated(const SmStickerVersion& version) const {
    const std::vector<std::string> paths = mBanks.ListBankPaths();
    return std::any_of(paths.begin(), paths.end(), [&](const std::string& path) {
        const ImStorageBank* const bank = mBanks.FindBankByDirectory(path);
        if (bank == nullptr || !bank->IsWritable()) return false;
        const CmScopedPlainLock lock(mLock);
        const auto copy = mCopies.find(bank);
        return copy == mCopies.end() || copy->second.version != version;
    });
}

void CmStickerStore::SaveStickers() {
    const SmStickerVersion version = mArchiveMap.GetStickerVersion();
    if (version.number == 0 || !IsOutdated(version)) return;
    const NmThread::CmScopedCriticalSectionLock bankWriteLock(mBankWriteLock);
    const SmStickerSet stickers = mArchiveMap.GetStickerSet();
    for (const std::string& path : mBanks.ListBankPaths())
        if (const ImStorageBank* const bank = mBanks.FindBankByDirectory(path)) Save(*bank, stickers);
}

void CmStickerStore::Save(const ImStorageBank& bank, const SmStickerSet& stickers) {
    if (!bank.IsWritable()) return;
    try {
        if (!bank.IsInPlace()) return;  // Otherwise this could write into the mount point of a missing disk.
        WriteStickerFile(bank.GetDirectory(), stickers);
        Note(bank, {stickers.version}, SmEventId::StoringStickersFailed, {});
    } catch (const CmError& error) {
        Note(bank, {{}, true}, SmEventId::StoringStickersFailed,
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
}

void CmStickerStore::ForgetBanks() {
    const CmScopedPlainLock lock(mLock);
    mCopies.clear();
}

}  // namespace NmDatabase
