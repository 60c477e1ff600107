// Adds and removes banks, and takes a bank out of use while its disk is unavailable.
//
// A bank is loaded and recovered without the main lock. Then it is registered, followed by its archives in small
// portions, and in the end by all its live tables. Removal goes the other way: the bank is hidden, its tables are
// stopped and dropped, and the bank is closed last. CmBankManager has the states.
//
// Thread-safe. The caller must hold neither a lock nor a reservation. Failures throw NmError::CmError.
#pragma once

#include <atomic>
#include <chrono>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "Database/BankLoader/TableDatabaseScope.h"
#include "Database/Engine/ConfiguredBanks.h"
#include "Database/Engine/TableChanges.h"
#include "Database/Engine/TableLifeCycle.h"
#include "Database/Engine/TableRepair.h"
#include "Database/Recovery/BankRecovery.h"
#include "Database/Workers/BankThreads.h"

namespace NmDatabase {

class CmBankOperations {
public:
    using CmDirectory = NmFile::CmDirectory;

    CmBankOperations(CmEngineContext& context, CmTableLifeCycle& lifeCycle, CmTableChanges& changes,
                     CmTableRepair& repair)
        : mContext(context), mLifeCycle(lifeCycle), mChanges(changes), mRepair(repair) {}

    // --- In BankAdding.cpp ---

    // Returns false if another thread is adding the bank, if it was removed meanwhile, or if the server is stopping.
    bool AddBank(const SmRepairInfo& whole, SmBankInfo info);
    // For a client, who may know a password that the availability monitor lacks.
    void AddBankNow(SmBankInfo info);
    // If the bank is in the server's document, also keeps the password for the next start.
    void SetMasterPassword(const CmDirectory& directory, const std::string& password);
    // Call this before a client deletes a camera or hands it to another. Tables in banks that have returned may still
    // have its name, but belong to a camera that had the name before. Throws if they cannot follow that one yet.
    void FollowCamerasOf(const std::string& name);
    // Hands a table to the camera that owns its recordings by now, or deletes it with its camera. The changes are those
    // that its bank has missed; see CmStickers::GetDeletedCameras.
    void FollowCamera(const CmTable& table, const std::vector<SmDeletedCamera>& changes);

    // --- In BankOpening.cpp ---

    // For a start: adds the banks of the server's document one after the other. One that cannot be added is left to the
    // availability monitor. So is one whose opening shows no sign of life for the given time, because its disk does not
    // answer.
    void AddConfiguredBanks(const std::vector<std::string>& paths, std::chrono::milliseconds patience);
    // Leaves the bank to the availability monitor.
    void AddBankInBackground(SmBankInfo info);
    // Tries each unavailable bank once, side by side.
    void OpenMonitoredBanks(SmRepairInfo& repairInfo, SmLateBanks late);
    // Waits for all work on banks.
    void Finish();
    // Returns true if the opening of a bank does not end within a second.
    bool IsOpeningBanks();

    // --- In BankFollowing.cpp ---

    // Another server may record into the banks that this one only reads. This brings their tables up to date before a
    // client opens the one that is named. It doesn't wait for disks that don't answer.
    void FollowBanks(const std::string& table);

    // --- In BankRemoval.cpp ---

    // Throws, and leaves the bank as it is, if the files are to be deleted while stickers lock any of them or have not
    // been set yet.
    void RemoveBank(const CmDirectory& directory, SmBankFiles files);

    // Removes all banks that are in use.
    void ReleaseBanks();

    // --- In BankChecks.cpp ---

    // Asks all disks side by side, and returns the banks whose disks answer. A bank that cannot be used is taken out of
    // use until its disk is back, one whose disk was read-only is reopened when it no longer is, and tables that wait
    // for this check are tried again.
    std::vector<SmBankDiskSpace> CheckBanks(SmLateBanks late);
    // Call it after a failure. Never throws NmError::CmError.
    void CheckBankAvailability();
    // Warns before the process runs out of descriptors.
    void CheckFileHandles();

private:
    using CmNewTables = CmNameMap<std::unique_ptr<CmTable>>;
    enum class SmDisk { Answers, Silent };
    struct SmAnswer;

    // --- BankAdding.cpp ---
    void CompleteConfiguredBank(SmBankInfo& info);
    void KeepPasswordOfConfiguredBank(const SmBankInfo& info);
    CmMasterPasswordFile GetMasterPasswordFile(const std::string& bankPath, const std::string& bankId) const;
    bool AddBankInternal(const SmRepairInfo& whole, const SmBankInfo& info);
    std::unique_ptr<ImStorageBank> PrepareBank(const SmBankInfo& info);
    // Returns nothing if the repair information asks to stop.
    std::optional<SmRecoveredBank> LoadTables(ImStorageBank& bank, const SmBankInfo& info,
                                              TableDatabaseScope& catalogue, SmRepairInfo& repairInfo);
    void DeleteCamerasOf(const ImStorageBank& bank);
    void UpdateCatalogue(ImStorageBank& bank, const SmRecoveredBank& recovered, bool populate);
    void CheckNamesAreFree(const SmRecoveredBank& recovered) const;
    void AnnounceTables(const ImStorageBank& bank, const SmRecoveredBank& recovered);
    // Adds the tables that wait for a disk check or their repair to the list.
    void QueueTables(const ImStorageBank& bank, const SmRecoveredBank& recovered);
    void RegisterTables(ImStorageBank& bank, SmRecoveredBank& recovered);
    // Returns the tables that clients can find now. One whose name is taken is left to RecoverTables.
    CmTableList AddTables(ImStorageBank& bank, CmNewTables&& tables);

    // --- TableRecovery.cpp ---
    // Tries the tables that wait for the bank's disk again, and decides between tables of two banks with one name.
    void RecoverTables(ImStorageBank& bank);
    bool GivesWay(const CmTablePtr& table, const CmTable& successor, CmNameMap<CmDirectory>& losers);
    bool GiveUpName(ImStorageBank& bank, CmTable& table, const CmTable& other, unsigned failures,
                    TableReservationsScope& scope);
    void DeleteDuplicate(ImStorageBank& bank, const CmTable& table);
    void PlayWaitingTables(ImStorageBank& bank);
    void StopPlaying(const ImStorageBank& bank, const std::string& name);
    bool IsInUse(const ImStorageBank& bank, const std::string& name) const;

    // --- BankOpening.cpp ---
    // Adds a wanted bank. An event says why that fails. Returns false in that case, and also if AddBank does.
    bool TryToOpen(const SmRepairInfo& repairInfo, const SmBankInfo& info);
    SmDisk AddConfiguredBank(const SmBankInfo& info, std::chrono::milliseconds patience);
    void PostBankAvailableAgain(const SmBankInfo& info);

    // --- BankFollowing.cpp ---
    bool IsFollowed(const ImStorageBank& bank);
    // Call this before the bank's folder is listed. From then on, the bank is followed.
    void NoteListing(const ImStorageBank& bank);
    void FollowBank(ImStorageBank& bank, const std::string& table);
    void ListIfChanged(ImStorageBank& bank, const std::string& table);
    bool UpdateTables(ImStorageBank& bank);
    bool HasChanged(const ImStorageBank& bank, const std::string& table) const;
    std::unique_ptr<CmTable> OpenAnew(ImStorageBank& bank, const CmTable& table);
    void ReplaceLiveTable(ImStorageBank& bank, const CmTablePtr& old, std::unique_ptr<CmTable> table);
    void Retire(CmTableList tables);

    // --- BankRemoval.cpp ---
    void RemoveBankInternal(const CmDirectory& directory, SmBankState next, SmBankFiles files);
    void CheckNothingIsLocked(const ImStorageBank& bank) const;
    void RetireBank(ImStorageBank& bank, SmBankState next, SmBankFiles files);

    // --- BankChecks.cpp --- Returns the banks that can be used, and reopens the others, each on a thread of its own.
    // The caller holds mCheckLock.
    std::vector<SmBankDiskSpace> AskBanks(SmLateBanks late);
    void AskDisk(SmBankDiskSpace space, SmAnswer& answer);
    std::uint64_t GetUnusedSpace(const ImStorageBank& bank) const;
    void ReportSilence(const ImStorageBank& bank, bool isSilent);
    void Reopen(const ImStorageBank& bank, const std::string& loss);

    CmEngineContext& mContext;
    CmTableLifeCycle& mLifeCycle;
    CmTableChanges& mChanges;
    CmTableRepair& mRepair;
    std::atomic<bool> mFileHandlesScarce{false};
    NmThread::CmCriticalSection mCheckLock;  // Comes before all other locks.
    // The last listing of a bank that is only read.
    struct SmListing {
        std::int64_t changed = 0;  // When the folder had changed by then, in milliseconds since 1970.
        std::int64_t time = 0;
        NmThread::CmDeadline next = NmThread::CmDeadline::ExactlyAfter({});
    };
    NmThread::CmCriticalSection mListingsLock;
    std::map<const ImStorageBank*, SmListing> mListings NM_GUARDED_BY(mListingsLock);
    // Tables that somebody may still read as they were, by their names.
    std::multimap<std::string, std::weak_ptr<CmTable>> mRenewedTables NM_GUARDED_BY(mListingsLock);
    // Questions that a disk answers at once, the opening and removing of banks, and RecoverTables.
    CmBankThreads mQuestions{"Disk check", mContext.events}, mOpenings{"Opening banks", mContext.events},
        mRecoveries{"Recovering tables", mContext.events}, mFollowers{"Following a bank", mContext.events};
};

}  // namespace NmDatabase
