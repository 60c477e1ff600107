// The engine's registry of storage banks.
//
// It owns the added banks, and guards adding and removing one with a reservation. It also keeps the monitored banks,
// which are configured but not open, and the configuration updates that wait for their bank. Directories and alternate
// ids are compared ignoring case. A bank pointer stays valid until DeleteAllBanks, even after the bank was removed.
//
// Thread-safe. The lists are guarded by the engine's main lock, which is taken before any bank's lock. Queries for free
// space and availability work on a copy of the list without that lock, so that a dead disk does not stop every lookup.
// Those for all banks also ask each bank on a thread of its own, so that a disk that does not answer delays no other.
// Failures throw NmError::CmError and leave the lists unchanged.
#pragma once

#include <atomic>
#include <cstdint>
#include <functional>
#include <future>
#include <list>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <utility>
#include <vector>

#include "Database/Bank/BankConfigurationHelper.h"
#include "Database/Bank/BankInfo.h"
#include "Database/Bank/ImStorageBank.h"
#include "Database/BankManager/DirectoryLocation.h"
#include "Database/Events/EventSink.h"
#include "Database/Storage/Storage.h"
#include "Database/StorageBank/StorageBank.h"
#include "Primitives/Lock/CriticalSection.h"

namespace NmDatabase {

struct MonitoredBank {
    SmBankInfo info;
    bool retry = false;
    bool opening = false;
    bool hasError = false;
    std::string errorText;
    bool attemptEnded = false;
    bool openedInBackground = false;
};

struct SmBankDiskSpace {
    ImStorageBank* bank = nullptr;
    std::wstring volumeName;
    std::uint64_t availableSpace = 0;
    std::uint64_t unusedSpace = 0;  // The part of the bank's used space that is only preallocated, if the caller knows.
};

struct SmLostBank {
    SmBankInfo info;
    std::string reason;
};

struct SmVolumeBanks {
    std::string path;  // The first bank on the volume, or the volume's mount point if it has no bank.
    std::vector<ImStorageBank*> banks;
};
// The key is the volume name.
using CmBanksByVolume = std::map<std::wstring, SmVolumeBanks>;

struct SmArchiveSchedule {
    NmFile::CmDirectory bankDirectory;
    NmSchedule::CmSchedule schedule;
    NmTimeStamp::CmTimeStamp nextArchiveTime;
};

// What happens to a configuration update whose bank has not been added.
enum class SmMissingBank { Refuse, KeepUpdate };
// What happens when a bank that is to be removed is unavailable. Refuse it if its contents are to be deleted.
enum class SmUnavailableBank { Remove, Refuse };

class ImBankManager {
public:
    virtual ~ImBankManager() = default;
    // Returns the alternate id, or an empty string if there is no bank at the directory.
    virtual std::string GetBankName(const NmFile::CmDirectory& directory) const = 0;
    virtual std::optional<SmArchiveLink> GetBankArchiveLink(const ImStorageBank* bank) const = 0;
    virtual bool HasBank(const NmFile::CmDirectory& directory) const = 0;
    // Lists every volume that holds a bank, and every fixed volume.
    virtual CmBanksByVolume GetBanksByVolume() const = 0;
};

class CmBankManager final : public ImBankManager {
public:
    using CmDirectory = NmFile::CmDirectory;

    // Keeps others from adding the same directory or alternate id until it is committed or destroyed.
    class AddReservation {
    public:
        AddReservation(AddReservation&& other) noexcept
            : mManager(std::exchange(other.mManager, nullptr)), mDirectory(other.mDirectory) {}
        ~AddReservation();
        // Returns false if somebody else is adding the bank already.
        bool IsReserved() const { return mManager != nullptr; }

    private:
        friend CmBankManager;
        AddReservation(CmBankManager* manager, const CmDirectory& directory)
            : mManager(manager), mDirectory(directory) {}

        CmBankManager* mManager;
        CmDirectory mDirectory;
    };

    // Hides a bank from all lookups. Unless it is committed, its destructor puts the bank back at the end of the list.
    class RemoveReservation {
    public:
        RemoveReservation(RemoveReservation&& other) noexcept
            : mManager(other.mManager), mBank(std::exchange(other.mBank, nullptr)) {}
        ~RemoveReservation();
        // Returns null if the bank was only monitored, and after Commit.
        ImStorageBank* GetBank() const { return mBank; }
        void Commit() { mBank = nullptr; }

    private:
        friend CmBankManager;
        RemoveReservation(CmBankManager& manager, ImStorageBank* bank) : mManager(manager), mBank(bank) {}

        CmBankManager& mManager;
        ImStorageBank* mBank;
    };

    // Lets one availability check run at a time. A second caller skips its check instead of waiting.
    class AvailabilityCheckGuard {
    public:
        AvailabilityCheckGuard(const AvailabilityCheckGuard&) = delete;
        ~AvailabilityCheckGuard() {
            if (!mWasRunning) mRunning = false;
        }
        bool IsAnotherCheckRunning() const { return mWasRunning; }

    private:
        friend CmBankManager;
        explicit AvailabilityCheckGuard(std::atomic<bool>& running)
            : mRunning(running), mWasRunning(running.exchange(true)) {}

        std::atomic<bool>& mRunning;
        const bool mWasRunning;
    };

    // The lock and the event sink must outlive the manager, and the manager its reservations.
    CmBankManager(NmThread::CmCriticalSection& engineLock, ImEventSink& events) : mLock(engineLock), mEvents(events) {}
    CmBankManager(const CmBankManager&) = delete;
    CmBankManager& operator=(const CmBankManager&) = delete;

    // --- Lookups among the added banks. Without a match they return null, an empty string or 0. ---

    // Returns the absolute path for a path from a client or a document. A relative path goes on naming the bank that
    // was added by it, whatever the working directory is by now.
    CmDirectory Locate(const CmDirectory& given) const;
    ImStorageBank* FindBankByDirectory(const CmDirectory& directory) const;
    // Throws if there is none.
    ImStorageBank& FindExistingBank(const CmDirectory& directory) const;
    ImStorageBank* FindBankByAlternateId(const std::string& alternateId) const;
    std::vector<ImStorageBank*> FindBanksByArchiveDestination(const CmDirectory& destination) const;
    bool HasBank(const CmDirectory& directory) const override { return FindBankByDirectory(directory) != nullptr; }
    bool IsAlternateIdInUse(const std::string& alternateId) const {
        return FindBankByAlternateId(alternateId) != nullptr;
    }
    std::string GetBankName(const CmDirectory& directory) const override;
    std::string GetLocationByAlternateId(const std::string& alternateId) const;
    std::uint64_t GetAvailableSpaceByAlternateId(const std::string& alternateId) const;

    // These three accept null.
    std::optional<SmArchiveLink> GetBankArchiveLink(const ImStorageBank* bank) const override;
    static std::string GetMasterPasswordOfBank(const ImStorageBank* bank);
    static bool IsSameBankDirectory(const ImStorageBank* first, const ImStorageBank* second);

    std::vector<std::string> ListBankPaths() const;
    std::vector<SmArchiveSchedule> GetArchiveSchedules() const;
    // Leaves out a bank whose free space cannot be read, or whose disk does not answer.
    std::vector<SmBankDiskSpace> GetBanksWithVolumes() const;
    CmBanksByVolume GetBanksByVolume() const override;

    // --- Adding and removing ---

    // Returns the absolute path for a bank that is being added, and remembers it for Locate.
    std::string LocateNewBank(const std::string& given);
    // Returns a closed bank that is not added.
    static std::unique_ptr<ImStorageBank> CreateStorageBank(std::shared_ptr<ImStorage> storage,
                                                            const CmDirectory& directory, const std::string& name,
                                                            SmDisplayNames displayNames, SmBankAccess access,
                                                            ImEventSink& events);
    // Throws if an added bank has the alternate id, or is at the directory or overlaps it under any path.
    void VerifyDirectoryForAddBank(const CmDirectory& directory, const std::string& alternateId) const;
    // Returns true if the directory could hold a new bank. It creates and removes a probe file.
    bool VerifyDirectoryAsNewBank(const CmDirectory& directory, ImStorage& storage) const;
    [[nodiscard]] AddReservation ReserveBankForAdd(const CmDirectory& directory, const std::string& alternateId);
    // Adds the bank and stops monitoring its directory. If the reservation was not granted, it destroys the bank.
    void CommitBankAdd(AddReservation& reservation, std::unique_ptr<ImStorageBank> bank, SmBankValue value);
    // Until this is called, clients are told that the bank is being opened. Call it when they find the bank's tables.
    void CompleteBankAdd(const ImStorageBank& bank);
    void AddBank(std::unique_ptr<ImStorageBank> bank, SmBankValue value);
    [[nodiscard]] RemoveReservation ReserveBankForRemove(const CmDirectory& directory, SmUnavailableBank unavailable);
    // Destroys the added and the removed banks.
    void DeleteAllBanks();
    // Creates a directory with its parents, unless it lies inside a bank.
    void MakeDirectory(const CmDirectory& directory) const;

    // --- Configuration updates. Updates that wait for the same bank are merged; later settings win. ---

    // Writes to the bank, so the caller keeps it from being removed meanwhile, and does not hold the engine's lock.
    void ApplyConfiguration(const SmBankConfigurationUpdate& update, SmMissingBank missing);
    void StorePendingConfiguration(const CmDirectory& directory, const SmBankConfigurationUpdate& update);
    void ApplyPendingConfiguration(ImStorageBank& bank);

    // --- Monitored banks and availability, in BankMonitoring.cpp ---

    // Returns false if the directory is monitored already.
    bool AddBankOpenedInBackground(const SmBankInfo& info);
    void AddUnavailableBank(const SmBankInfo& info);
    // Returns false if the directory is not monitored.
    bool RemoveMonitoredBank(const CmDirectory& directory, SmUnavailableBank unavailable);
    void SetMonitoredBankError(const CmDirectory& directory, const NmError::CmError& error);
    bool IsMonitored(const CmDirectory& directory) const;
    std::uint64_t GetMonitoredBankCount() const;
    bool HasMonitoredBanks() const { return GetMonitoredBankCount() != 0; }
    // Returns the monitored banks that are to be tried again.
    std::vector<MonitoredBank> GetMonitoredBanks() const;

    // A bank whose configuration file is gone, as on an unmounted disk, is not accessible. Only an added bank that is
    // writable gets a probe file.
    bool IsBankAccessible(const CmDirectory& directory) const;
    // Returns the added banks that are not accessible, or whose folder is no longer the one that was opened. They stay
    // added. A bank whose disk does not answer is not among them.
    std::vector<SmLostBank> GetUnavailableBanks() const;
    [[nodiscard]] AvailabilityCheckGuard BeginAvailabilityCheck() { return AvailabilityCheckGuard(mCheckRunning); }
    // The added banks, followed by the monitored ones.
    std::vector<SmBankStatus> GetBankStatusList() const;

private:
    struct BankEntry {
        // Shared with the copies of the list, so that DeleteAllBanks cannot destroy a bank during a query.
        std::shared_ptr<ImStorageBank> bank;
        SmBankValue value;
        std::wstring volumeName;
        CmDirectoryLocation location;
        bool isComplete = true;
    };
    struct SmPendingAddition {
        CmDirectory directory;
        NmCommon::cistring_t alternateId;
        CmDirectoryLocation location;
    };

    // Puts a question to each added bank on a thread of its own. Returns the answers that came in time, in the order of
    // the banks. A disk that did not answer is not asked again until it has.
    template <class Answer>
    std::vector<std::pair<BankEntry, Answer>> AskBanks(
        const std::function<Answer(const ImStorageBank&)>& question) const;
    bool IsSilent(const ImStorageBank& bank) const;
    void NoteSilence(const ImStorageBank& bank, std::future<void> answer) const;

    static BankEntry MakeEntry(std::unique_ptr<ImStorageBank> bank, SmBankValue value);
    std::list<BankEntry> CopyBanks() const;
    template <class Predicate>
    std::shared_ptr<ImStorageBank> FindBank(const Predicate& matches) const;
    void VerifyLocation(const CmDirectory& directory, const std::string& alternateId,
                        const CmDirectoryLocation& location) const NM_REQUIRES(mLock);
    void EndAddition(const CmDirectory& directory) NM_REQUIRES(mLock);
    SmBankConfigurationUpdate TakePendingConfiguration(const CmDirectory& directory) NM_REQUIRES(mLock);
    std::list<MonitoredBank>::iterator FindMonitored(const CmDirectory& directory) NM_REQUIRES(mLock);

    NmThread::CmCriticalSection& mLock;
    ImEventSink& mEvents;
    std::list<BankEntry> mBanks NM_GUARDED_BY(mLock);
    std::list<BankEntry> mRemovedBanks NM_GUARDED_BY(mLock);
    std::list<SmPendingAddition> mPendingAdditions NM_GUARDED_BY(mLock);
    std::list<MonitoredBank> mMonitored NM_GUARDED_BY(mLock);
    std::map<CmDirectory, SmBankConfigurationUpdate> mPendingConfigurations NM_GUARDED_BY(mLock);
    std::map<CmDirectory, CmDirectory> mRelativePaths NM_GUARDED_BY(mLock);
    std::atomic<bool> mCheckRunning{false};
    // Keeps two callers of VerifyDirectoryAsNewBank from seeing each other's probe. No other lock is taken inside it.
    mutable NmThread::CmCriticalSection mProbeLock;
    // The banks whose disks have not answered yet, with the threads that wait for them. No other lock is taken inside
    // it.
    mutable NmThread::CmCriticalSection mSilentLock;
    mutable std::map<const ImStorageBank*, std::future<void>> mSilentBanks NM_GUARDED_BY(mSilentLock);
};

}  // namespace NmDatabase
