// The part of a storage bank that its table banks use. They can outlive the bank, so they share ownership of it.
#pragma once

#include <atomic>
#include <cstdint>
#include <string>
#include <utility>

#include "Database/Bank/BankConfigurationHelper.h"
#include "Database/Bank/BankFolder.h"
#include "Database/Bank/CacheState.h"
#include "Database/Events/EventSink.h"
#include "Primitives/File/Directory.h"
#include "Primitives/Lock/CriticalSection.h"

namespace NmDatabase {

class ImStorageBank;

struct SmSharedBankState {
    // The event sink must outlive the bank and its table banks.
    SmSharedBankState(const NmFile::CmDirectory& bankDirectory, std::string bankName, SmDisplayNames names,
                      bool writable, ImEventSink& sink)
        : directory(bankDirectory),
          name(std::move(bankName)),
          displayNames(names),
          events(sink),
          folder(directory),
          cache(directory, writable) {}

    // Comes before every change of the bank's files. Throws if another folder has taken the place of the bank's, or if
    // "cache.xml" cannot be deleted.
    void BeginChange() {
        folder.CheckInPlace();
        cache.BeginChange();
    }

    const NmFile::CmDirectory directory;
    const std::string name;
    const SmDisplayNames displayNames;
    ImEventSink& events;

    // Guards the bank's table list, settings and passwords. Recording never takes it.
    NmThread::CmCriticalSection lock{"Database::StorageBank"};
    // The bank's destructor clears it under the lock.
    std::atomic<ImStorageBank*> bank{nullptr};
    std::atomic<std::uint64_t> usedSpace{0};
    CmBankFolder folder;
    CmCacheState cache;
};

}  // namespace NmDatabase
