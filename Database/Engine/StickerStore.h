// Keeps a copy of all stickers in every writable bank, so that they are in force again after a start.
//
// Thread-safe. The caller holds no lock. Nothing throws NmError::CmError: a bank that cannot be read or written is
// reported by an event, once until it works again, and SaveStickers tries again at the next call.
#pragma once

#include <map>

#include "Database/ArchiveMap/ArchiveMap.h"
#include "Database/BankManager/BankManager.h"
#include "Database/Events/EventSink.h"
#include "Primitives/Lock/PlainLock.h"

namespace NmDatabase {

class CmStickerStore {
public:
    // All of these must outlive the store. Removing a bank waits for the lock.
    CmStickerStore(CmArchiveMap& archiveMap, const CmBankManager& banks, ImEventSink& events,
                   NmThread::CmCriticalSection& bankWriteLock)
        : mArchiveMap(archiveMap), mBanks(banks), mEvents(events), mBankWriteLock(bankWriteLock) {}

    // Puts the bank's stickers in force. Call it before the bank's archives are listed.
    void LoadStickers(const ImStorageBank& bank);
    // Brings the copies in the banks up to date.
    void SaveStickers();
    // For closing the database.
    void ForgetBanks();

private:
    struct SmCopy {
        SmStickerVersion version;
        bool failed = false;
    };

    bool IsOutdated(const SmStickerVersion& version) const;
    void Save(const ImStorageBank& bank, const SmStickerSet& stickers);
    // Keeps the outcome, and posts an event if the bank has failed now and not before.
    void Note(const ImStorageBank& bank, const SmCopy& copy, SmEventId id, const std::string& failure);

    CmArchiveMap& mArchiveMap;
    const CmBankManager& mBanks;
    ImEventSink& mEvents;
    NmThread::CmCriticalSection& mBankWriteLock;
    mutable NmThread::CmPlainLock mLock;
    std::map<const ImStorageBank*, SmCopy> mCopies NM_GUARDED_BY(mLock);
};

}  // namespace NmDatabase
