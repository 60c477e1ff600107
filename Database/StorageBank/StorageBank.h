// The storage bank. ImStorageBank documents its operations, and doc/database-bank-folder.md its files.
//
// One recursive lock guards the table list, the settings and the passwords. It is held while the bank opens, and while
// its configuration is saved. Recording does not need it: the table banks report to an
// atomic counter and to the cache state, which they share with the bank.
#pragma once

#include <atomic>
#include <cstdint>
#include <limits>
#include <memory>
#include <string>

#include "Database/Bank/ImStorageBank.h"
#include "Database/Bank/SharedBankState.h"
#include "Database/BankLoader/StorageBankLoader.h"
#include "Database/Storage/Storage.h"
#include "Database/StorageBank/DefaultBankPassword.h"
#include "Database/StorageBank/PasswordManager.h"
#include "Database/StorageBank/TableBankList.h"

namespace NmDatabase {

enum class SmBankAccess { ReadWrite, ReadOnly };

class CmStorageBank final : public ImStorageBank, private IStorageBankLoaderSink {
public:
    // Does not touch the disk. The event sink must outlive the bank and its table banks.
    CmStorageBank(std::shared_ptr<ImStorage> storage, const CmDirectory& directory, const std::string& name,
                  SmDisplayNames displayNames, SmBankAccess access, ImEventSink& events);
    // Closes the bank and writes its cache file, if that is enabled.
    ~CmStorageBank() override;
    CmStorageBank(const CmStorageBank&) = delete;
    CmStorageBank& operator=(const CmStorageBank&) = delete;

    // Returns false for a wrong password and for a directory without a configuration. Other failures throw.
    static bool CheckMasterPassword(const std::string& masterPassword, const CmDirectory& bankDirectory);

    // --- StorageBank.cpp ---
    std::string GetName() const override { return mShared->name; }
    const CmDirectory& GetDirectory() const override { return mShared->directory; }
    bool RefersToSameLocation(const CmDirectory& directory, const char* probeName) const override;
    bool HasBankContents() const override;
    void EnsureParentDirectory() override;
    void CheckWritable() override;
    bool IsWritable() const override { return mWritable; }
    bool IsInPlace() const override { return mShared->folder.IsInPlace(); }
    LoadResult OpenNew(const std::string& password) override;
    LoadResult OpenExisting(const std::string& password, ITableDatabase& catalogue, SmRepairInfo* repairInfo) override;
    void Close(SmWriteCacheFile writeCacheFile) override;
    std::string ReadStorageSyncKey() const override;
    void WriteStorageSyncKey(const std::string& key) override;
    void AllocateSpace(std::uint64_t bytes) override;
    void ReleaseSpace(std::uint64_t bytes) override;
    // The sum wraps below zero if more was released than allocated, and must then not look like a full bank.
    std::uint64_t GetUsedSpace() const override {
        const std::uint64_t used = mShared->usedSpace;
        return used > std::numeric_limits<std::int64_t>::max() ? 0 : used;
    }
    std::uint64_t GetAvailableDiskSpace() const override;
    std::uint64_t GetFreeSpace() const override;

    // --- StorageBankTables.cpp ---
    void EnableCacheFile(SmWriteCacheFile writeNow) override;
    void BeginChange() override { mShared->BeginChange(); }
    std::shared_ptr<CmTableBank> CreateTableBank(const std::string& name, const std::string& description,
                                                 const std::string& group, const std::string& deviceType) override;
    std::shared_ptr<CmTableBank> AddTableBank(SmTableBankCacheInformation information) override;
    LoadedTableEntry OpenTableBankForRepair(const std::string& name, SmRepairInfo* repairInfo,
                                            SmRegisterTable registerTable) override;
    std::shared_ptr<CmTableBank> CreateTableBankFromRepair(const std::string& name) override;
    std::shared_ptr<CmTableBank> OpenTableBankForReading(const std::string& folder, const std::string& name) override;
    void AttachTableBank(std::shared_ptr<CmTableBank> tableBank) override;
    void DetachTableBank(const std::string& name) override;
    void RemoveTableBank(const std::string& name) override;
    bool AreAllTableBanksEmpty() const override;

    // --- StorageBankSettings.cpp ---
    std::string GetMasterPassword() const override;
    void ChangeMasterPassword(const std::string& password) override;
    std::uint32_t AddPassword(const std::string& password) override;
    SmConvertedPassword ConvertTablePassword(const std::string& passwordA, const std::string& passwordB) override;
    void ApplyConfiguration(const SmBankConfigurationUpdate& update) override;
    void SetLastSuccessfulArchiveRun(NmTimeStamp::CmTimeStamp time) override;
    void SetNextArchiveTime(NmTimeStamp::CmTimeStamp time) override { mNextArchiveTime = time; }
    NmTimeStamp::CmTimeStamp GetNextArchiveTime() const override { return mNextArchiveTime; }
    SmBankSettings GetSettings() const override;

private:
    // --- IStorageBankLoaderSink ---
    void ClearTableBanks() override;
    void CacheFileRead() override { mShared->cache.MarkRead(); }
    void TableSkipped() override { mTablesSkipped = true; }

    void Post(SmEventId id, SmSeverity severity, const std::string& message) const;
    void NoteChange();
    // Remembers the folder, and for a writable bank becomes its owner. Does nothing the second time.
    void ClaimFolder();
    void Reset(const std::string& masterPassword) NM_REQUIRES(mLock);
    void LoadConfiguration(const std::string& masterPassword) NM_REQUIRES(mLock);
    // Returns the password with which to open the bank, which may be empty in the request.
    static std::string ChooseMasterPassword(const std::string& password, const CmDirectory& bankDirectory);
    LoadResult LoadTables(ITableDatabase& catalogue, SmRepairInfo* repairInfo) NM_REQUIRES(mLock);
    void RemoveLeftovers() NM_REQUIRES(mLock);
    void RestoreConfiguration() NM_REQUIRES(mLock);
    void CheckFipsCompliance() const NM_REQUIRES(mLock);

    std::shared_ptr<CmTableBank> MakeTableBank(std::string name) const;
    // Throws CmDatabaseError if the bank does not know the password.
    void ApplyTablePassword(CmTableBank& table) const;
    std::shared_ptr<CmTableBank> TakeTableBank(const std::string& name);
    void FlushCacheFile() NM_REQUIRES(mLock);
    void WriteCacheFile(const CmTableBankList::CmList& tables) const;

    void SetSettings(SmBankSettings settings);
    // Saves the settings and the passwords, and takes them over once "config.xml" holds them.
    void SaveConfiguration(const SmBankSettings& settings, const CmPasswordManager& passwords) NM_REQUIRES(mLock);

    const std::shared_ptr<ImStorage> mStorage;
    const std::shared_ptr<SmSharedBankState> mShared;
    std::atomic<bool> mWritable;
    // A table folder is missing from the list, so neither the cache file nor the catalogue may vouch for the list.
    std::atomic<bool> mTablesSkipped{false};

    NmThread::CmCriticalSection& mLock = mShared->lock;
    CmTableBankList mTables NM_GUARDED_BY(mLock);
    // Settings change with both locks held. This one is never held while a disk is accessed, so that retention can read
    // the settings of a bank whose disk does not answer.
    mutable NmThread::CmCriticalSection mSettingsLock;
    SmBankSettings mSettings NM_GUARDED_BY(mSettingsLock);
    std::atomic<NmTimeStamp::CmTimeStamp> mNextArchiveTime{NmTimeStamp::CmTimeStamp()};
    // Mutable, because a look for a missing password reserves its selector.
    mutable CmPasswordManager mPasswords NM_GUARDED_BY(mLock){GetDefaultBankPassword()};
    password_selection_t mPasswordSelection NM_GUARDED_BY(mLock) = password_selection_t::PasswordA;
    tablepasswordsfipsstate_t mFipsState NM_GUARDED_BY(mLock) = tablepasswordsfipsstate_t::Undetermined;
    // Without this, mPasswords lacks the stored passwords, and a save would destroy them.
    bool mConfigurationLoaded NM_GUARDED_BY(mLock) = false;
    // Why "config.xml" has to be written again with what its copy has kept. Empty if it does not.
    std::string mRestoredFromCopy NM_GUARDED_BY(mLock);
    // The last save failed, so "config.xml" may not be durable.
    bool mSaveFailed NM_GUARDED_BY(mLock) = false;
    bool mCacheFileEnabled NM_GUARDED_BY(mLock) = false;
    bool mOpen NM_GUARDED_BY(mLock) = false;
};

}  // namespace NmDatabase
