// Adds and removes banks, and takes a bank out of use while its disk is unavailable.
//
// A bank is loaded and recovered without the main lock. Then it is registered, followed by its archives in small
// portions, and in the end by all its live tables. Removal goes the other way: the bank is hidden, its tables are
// stopped and dropped, and the bank is closed last.
//
// Thread-safe. The caller must hold neither a lock nor a reservation. Failures throw NmError::CmError.
#pragma once

#include <atomic>
#include <chrono>
#include <cstdint>
#include <list>
#include <map>
#include <memory>
#include <set>
#include <string>
#include <vector>

#include "Database/Engine/ConfiguredBanks.h"
#include "Database/Engine/TableLifeCycle.h"
#include "Database/Engine/TableSplitter.h"
#include "Database/Workers/BankThreads.h"

namespace NmDatabase {

struct SmRecoveredBank;

struct SmAddBankResult {
    SmLoadSource source = SmLoadSource::Stopped;  // Stopped means that this call has not added the bank.
    bool repairsQueued = false;                   // False if the repair information has asked to stop.
    std::list<NmFile::CmDirectory> tablesToRepair;
};

class CmBankOperations {
public:
    using CmDirectory = NmFile::CmDirectory;

    CmBankOperations(CmEngineContext& context, CmTableLifeCycle& lifeCycle, CmTableSplitter& splitter)
        : mContext(context), mLifeCycle(lifeCycle), mSplitter(splitter) {}

    // --- In BankAdding.cpp ---

    // Does nothing if another thread is adding the same bank.
    SmAddBankResult AddBank(SmRepairInfo& repairInfo, SmBankInfo info);
    // For each disk check, with a bank whose disk answers. Loads the tables for which there was no room when the bank
    // was added, takes the bank out of use if another disk has been mounted in its place, and opens it anew if its disk
    // was read-only and no longer is.
    void OnDiskCheck(const SmBankDiskSpace& space);
    // Warns before the process runs out of descriptors.
    void CheckFileHandles();

    // If the bank is in the server's document, also keeps the password for the next start.
    void SetMasterPassword(const CmDirectory& directory, const std::string& password);

    // --- In BankOpening.cpp ---

    // For a start: adds the banks of the server's document one after the other, and throws if one cannot be added. If
    // the opening of a bank shows no sign of life for the given time, its disk does not answer. That bank is added when
    // its disk does, and the start goes on with the next one.
    void AddConfiguredBanks(const std::vector<std::string>& paths, std::chrono::milliseconds patience);
    // Leaves the bank to the availability monitor.
    void AddBankInBackground(SmBankInfo info);
    // Tries each monitored bank once, side by side.
    void OpenMonitoredBanks(SmRepairInfo& repairInfo, SmLateBanks late);
    // Waits for the banks that are being opened by the functions above.
    void Finish() { mOpenings.WaitForAll(); }

    // --- In BankRemoval.cpp ---

    // Throws, and leaves the bank as it is, if the files are to be deleted while stickers lock any of them or have not
    // been set yet.
    void RemoveBank(const CmDirectory& directory, SmBankFiles files);
    // Hands the banks that cannot be reached to the availability monitor. Never throws NmError::CmError.
    void CheckBankAvailability();
    // For closing the database: afterwards every bank may be created again.
    void ForgetOpenedBanks();

private:
    using CmNewTables = CmNameMap<std::unique_ptr<CmTable>>;
    enum class SmReason { Requested, DeleteFiles, Unavailable };
    enum class SmDuplicates { Refuse, Archive };
    enum class SmDisk { Answers, Silent };

    bool IsConfiguredBank(const CmDirectory& directory) const;
    void CompleteConfiguredBank(SmBankInfo& info);
    void KeepPasswordOfConfiguredBank(const SmBankInfo& info);
    CmMasterPasswordFile GetMasterPasswordFile(const std::string& bankPath, const std::string& bankId) const;
    SmAddBankResult AddBankInternal(SmRepairInfo& repairInfo, const SmBankInfo& info);
    std::unique_ptr<ImStorageBank> PrepareBank(const SmBankInfo& info);
    SmAddBankResult LoadBank(SmRepairInfo& repairInfo, const SmBankInfo& info, std::unique_ptr<ImStorageBank> bank,
                             CmBankManager::AddReservation& reservation);
    void UpdateCatalogue(ImStorageBank& bank, const SmRecoveredBank& recovered, bool populate);
    bool IsExpectedBank(const SmBankInfo& info) const;
    // If a camera was last recorded into the bank that is being added, its live table in another bank gives way to the
    // one in this bank: its records become an archive there. A table that is being recorded stays, and so does one for
    // which that fails.
    void RetireOlderTables(const ImStorageBank& bank, const SmRecoveredBank& recovered)
        NM_REQUIRES(mContext.newNamesLock);
    void RetireTable(const std::string& name, const ImStorageBank& successor);
    // Handles the tables whose names other banks have too. Empty live tables are deleted. For any other table, `Refuse`
    // throws, and `Archive` gives the table a new name, which stays reserved as long as `archiveNames` exists.
    void MakeTableNamesUnique(ImStorageBank& bank, SmRecoveredBank& recovered, SmDuplicates duplicates,
                              TableReservationsScope& archiveNames);
    std::string RenameDuplicate(ImStorageBank& bank, CmTable& table, const CmTable& other,
                                TableReservationsScope& archiveNames);
    void LoadRenamedTables(ImStorageBank& bank, SmRecoveredBank& recovered, const CmNameSet& names);
    void RegisterTables(const ImStorageBank& bank, SmRecoveredBank& recovered) NM_REQUIRES(mContext.newNamesLock);
    void AddTables(CmNewTables&& tables) NM_REQUIRES(mContext.mainLock);
    void ReopenIfWritable(const ImStorageBank& bank);
    void RecoverPostponedTables(ImStorageBank& bank);
    // Shows what the folders of postponed live tables hold, and writes nothing. The caller holds the bank's write lock.
    void PlayPostponedTables(ImStorageBank& bank, const CmNameSet& names);
    void StopPlaying(const CmNewTables& recovered);
    void PostponeTables(const ImStorageBank& bank, const CmNameSet& names) NM_REQUIRES(mContext.mainLock);
    SmDisk AddConfiguredBank(const SmBankInfo& info, std::chrono::milliseconds patience);
    void OpenMonitoredBank(SmRepairInfo& repairInfo, const SmBankInfo& info);
    void PostBankAvailableAgain(const SmBankInfo& info);

    void RemoveBankInternal(const CmDirectory& directory, SmReason reason);
    void CheckNothingIsLocked(const ImStorageBank& bank) const;
    void RetireBank(ImStorageBank& bank, SmReason reason);

    CmEngineContext& mContext;
    CmTableLifeCycle& mLifeCycle;
    CmTableSplitter& mSplitter;
    // Where these banks have no files, their disk is missing, so they must not be created again.
    std::set<CmDirectory> mOpenedBanks NM_GUARDED_BY(mContext.mainLock);
    std::atomic<bool> mFileHandlesScarce{false};
    // The paths of the banks of the server's document.
    std::set<CmDirectory> mConfiguredBanks NM_GUARDED_BY(mContext.mainLock);
    // These were to be writable, and are open for reading only until their disks allow more.
    std::map<CmDirectory, SmBankInfo> mBanksOnReadOnlyDisks NM_GUARDED_BY(mContext.mainLock);
    // These are hidden from the bank manager, but their tables may still write.
    std::set<CmDirectory> mRetiringBanks NM_GUARDED_BY(mContext.mainLock);
    CmBankThreads mOpenings{"Opening banks", mContext.events};
};

}  // namespace NmDatabase
