// Keeps a copy of all stickers in every writable bank, so that they are in force again after a start.
//
// Thread-safe. The caller holds no lock. Nothing throws NmError::CmError: a bank that cannot be read or written is
// reported by an event, once until it works again, and SaveStickers tries again at the next call.
#pragma once

#include <cstdint>
#include <map>
#include <string>
#include <vector>

#include "Database/BankManager/BankManager.h"
#include "Database/Engine/BankWriteLocks.h"
#include "Database/Events/EventSink.h"
#include "Database/Stickers/Stickers.h"
#include "Database/Workers/BankThreads.h"
#include "Primitives/Lock/PlainLock.h"

namespace NmDatabase {

class CmStickerStore {
public:
    // All of these must outlive the store. Removing a bank waits for its lock.
    CmStickerStore(CmStickers& stickers, const CmBankManager& banks, ImEventSink& events,
                   CmBankWriteLocks& bankWriteLocks)
        : mStickers(stickers), mBanks(banks), mEvents(events), mBankWriteLocks(bankWriteLocks) {}

    // Puts the bank's stickers in force. Call it before the bank's archives are listed. The sync key is the one that
    // the bank had before it was opened.
    void LoadStickers(const ImStorageBank& bank, const std::string& previousSyncKey);
    // Returns false if all banks are open for reading only, so that the stickers would be lost at the end of the
    // server.
    bool CanStore() const;
    // Brings the copies in the banks up to date. A disk that does not answer is given some seconds. Its copy is then
    // written as soon as it answers.
    void SaveStickers();
    // Returns false if the bank's copy is still that of an earlier run, as in a read-only bank.
    bool HasStoredIn(const ImStorageBank& bank) const;
    // Waits for all disks. Call it before the banks are destroyed.
    void Finish() { mSaving.WaitForAll(); }
    // For closing the database.
    void ForgetBanks();

private:
    struct SmCopy {
        std::uint64_t revision = 0;  // See CmStickers::GetStickerRevision. It is 0 if the copy has to be written.
        bool failed = false;
    };

    // Returns false if the copy is missing or damaged too.
    bool RestoreCopy(const ImStorageBank& bank);
    std::vector<const ImStorageBank*> FindOutdatedBanks() const;
    void Save(const ImStorageBank& bank);
    // Keeps the outcome, and posts an event if the bank has failed now and not before.
    void Note(const ImStorageBank& bank, const SmCopy& copy, SmEventId id, const std::string& failure);

    CmStickers& mStickers;
    const CmBankManager& mBanks;
    ImEventSink& mEvents;
    CmBankWriteLocks& mBankWriteLocks;
    mutable NmThread::CmPlainLock mLock;
    std::map<const ImStorageBank*, SmCopy> mCopies NM_GUARDED_BY(mLock);
    CmBankThreads mSaving{"Saving stickers", mEvents};
};

}  // namespace NmDatabase
