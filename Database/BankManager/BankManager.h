// The engine's registry of storage banks: one record for each bank's folder, with the bank's state.
//
//     Absent, Unavailable --BeginOpening--> Opening --PutIntoUse--> Arriving --CompleteArrival--> InUse
//     Arriving, InUse --BeginRemoval--> Leaving --EndRemoval--> Absent or Unavailable
//
// Directories and alternate ids are compared ignoring case. A pointer to a bank stays valid until Clear, even after the
// bank was removed.
//
// Thread-safe. The records are guarded by the engine's main lock, which is taken before any bank's lock. Nothing waits
// for a disk with that lock held. Failures throw NmError::CmError and leave the records unchanged.
#pragma once

#include <cstdint>
#include <functional>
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
#include "Database/Table/NameOrder.h"
#include "Primitives/Lock/CriticalSection.h"

namespace NmDatabase {

enum class SmBankState {
    Absent,       // Nobody wants it. The record keeps what is needed if it comes back.
    Unavailable,  // It cannot be opened. The availability monitor tries again.
    Opening,      // A thread opens it.
    Arriving,     // It is in use, but some of its tables cannot be found yet.
    InUse,
    Leaving,  // It can no longer be found, but a thread may still work in its folder.
};

struct SmBankDiskSpace {
    ImStorageBank* bank = nullptr;
    std::wstring volumeName;
    std::uint64_t availableSpace = 0;
    std::uint64_t sizeOfFile = 0;   // The share of the volume that each file takes at least.
    std::uint64_t unusedSpace = 0;  // The part of the bank's used space that is only preallocated, if the caller knows.
};

struct SmVolumeBanks {
    std::string path;  // The volume's mount point, or the first bank on it if it is no fixed disk.
    std::vector<ImStorageBank*> banks;
    bool isSilent = false;  // The disk does not answer, so do not ask it.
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

class CmBankManager {
    struct SmRecord;

public:
    using CmDirectory = NmFile::CmDirectory;

    // The right to open a bank. Nobody else opens the same folder or alternate id as long as it exists. Its repair
    // information asks to stop if the bank is removed meanwhile.
    class CmOpening {
    public:
        CmOpening(CmOpening&& other) noexcept
            : mManager(other.mManager),
              mRecord(std::exchange(other.mRecord, nullptr)),
              mPreviousInfo(std::move(other.mPreviousInfo)),
              mRepairInfo(std::move(other.mRepairInfo)) {}
        ~CmOpening();
        SmRepairInfo& GetRepairInfo() const { return *mRepairInfo; }

    private:
        friend CmBankManager;
        CmOpening(CmBankManager& manager, SmRecord& record, SmBankInfo previousInfo,
                  std::unique_ptr<SmRepairInfo> repairInfo)
            : mManager(manager),
              mRecord(&record),
              mPreviousInfo(std::move(previousInfo)),
              mRepairInfo(std::move(repairInfo)) {}

        CmBankManager& mManager;
        SmRecord* mRecord;
        SmBankInfo mPreviousInfo;  // A client's attempt with a wrong password must not replace what the document says.
        std::unique_ptr<SmRepairInfo> mRepairInfo;
    };

    // The lock and the sink must outlive the manager, and the manager its openings.
    CmBankManager(NmThread::CmCriticalSection& engineLock, ImEventSink& events) : mLock(engineLock), mEvents(events) {}
    CmBankManager(const CmBankManager&) = delete;
    CmBankManager& operator=(const CmBankManager&) = delete;

    // --- Look-ups among the banks in use. Without a match they return null, an empty string or 0. ---

    // Returns the absolute path for a path from a client or a document. A relative path keeps naming the bank that
    // was added by it, whatever the working directory is by now.
    CmDirectory Locate(const CmDirectory& given) const;
    ImStorageBank* FindBankByDirectory(const CmDirectory& directory) const;
    // Throws if there is none.
    ImStorageBank& FindExistingBank(const CmDirectory& directory) const;
    std::vector<ImStorageBank*> FindBanksByArchiveDestination(const CmDirectory& destination) const;
    bool HasBank(const CmDirectory& directory) const { return FindBankByDirectory(directory) != nullptr; }
    bool IsAlternateIdInUse(const std::string& alternateId) const;
    std::string GetBankName(const CmDirectory& directory) const;
    std::string GetLocationByAlternateId(const std::string& alternateId) const;
    std::uint64_t GetAvailableSpaceByAlternateId(const std::string& alternateId) const;

    std::vector<std::string> ListBankPaths() const;
    std::vector<SmArchiveSchedule> GetArchiveSchedules() const;
    // The caller fills in the space.
    std::vector<SmBankDiskSpace> GetBanks() const;
    // Lists every volume that holds a bank, and every fixed volume.
    CmBanksByVolume GetBanksByVolume() const;
    // Returns true if the directory could hold a new bank. It creates and removes a probe file.
    bool VerifyDirectoryAsNewBank(const CmDirectory& directory, ImStorage& storage) const;
    // Creates a directory with its parents, unless it lies inside a bank.
    void MakeDirectory(const CmDirectory& directory) const;

    // --- Banks that are wanted but not in use ---

    // Returns the absolute path for a bank that is being added, and remembers it for Locate.
    std::string LocateNewBank(const std::string& given);
    // Leaves the bank to the availability monitor. Returns false if it is wanted already.
    bool WantBank(const SmBankInfo& info);
    bool IsWanted(const CmDirectory& directory) const;
    std::vector<std::string> ListUnavailableBanks() const;
    // Returns those that the availability monitor is to try now.
    std::vector<SmBankInfo> GetBanksToOpen() const;
    // Returns nothing if the bank is not unavailable.
    std::optional<SmBankInfo> FindBankToOpen(const CmDirectory& directory) const;
    // Call this whenever a wanted bank cannot be used, without a lock. An event tells the reason if it is a new one. A
    // reason that contains the last one is not new.
    void SetOpeningError(const CmDirectory& directory, const std::string& reason,
                         SmSeverity severity = SmSeverity::Error);
    // The banks in use, followed by the others that are wanted.
    std::vector<SmBankStatus> GetBankStatusList() const;

    // --- Changing the state ---

    // Returns nothing if another thread is opening the same bank. Throws if the bank is in use or being removed, if its
    // alternate id is taken, or if its folder overlaps another bank's, whatever links lead there. A stop request to
    // the repair information of the whole start also stops the opening.
    [[nodiscard]] std::optional<CmOpening> BeginOpening(const SmBankInfo& info, const SmRepairInfo& whole);
    // Throws if the bank has been removed since the opening began.
    void PutIntoUse(CmOpening& opening, std::unique_ptr<ImStorageBank> bank);
    // Call this when clients find the bank's tables.
    void CompleteArrival(const ImStorageBank& bank);
    // Hides the bank from all look-ups. Returns null if it was not in use. Throws if it is not wanted.
    ImStorageBank* BeginRemoval(const CmDirectory& directory, SmBankState next);
    void EndRemoval(const ImStorageBank& bank);
    // Destroys all banks and records.
    void Clear();

    // --- What outlasts a removal ---

    // Returns true if the bank was in use since the start and no client has removed it.
    bool WasInUse(const CmDirectory& directory) const;
    // Call this if the bank's folder has files, or may have some because its disk does not answer.
    void NoteFiles(const CmDirectory& directory);
    // Returns true if the wanted bank had files. If it has none by now, its disk is missing, so it must not be created.
    bool HadFiles(const CmDirectory& directory) const;
    // Returns true if the server's document names the bank.
    bool IsInDocument(const CmDirectory& directory) const;
    // Returns true if the bank is open for reading only because its disk was read-only.
    bool IsToBeWritable(const ImStorageBank& bank) const;
    // Notes whether the bank's disk answers. Returns true if that has changed.
    bool NoteSilence(const ImStorageBank& bank, bool isSilent);

    // --- Configuration updates. Updates that wait for the same bank are merged; later settings win. ---

    // Returns the way from the bank back to it, if its archive link leads there, also through other banks, or an empty
    // string. Archives would be copied round and round, and limits would free nothing. The updates count as applied.
    std::string FindCircleOfLinks(const NmFile::CmDirectory& directory,
                                  const std::vector<SmBankConfigurationUpdate>& updates = {}) const;
    // Throws if one of the updates would make such a circle.
    void CheckArchiveLinks(const std::vector<SmBankConfigurationUpdate>& updates) const;
    // Writes to the bank, so the caller keeps it from being removed meanwhile, and does not hold the engine's lock.
    void ApplyConfiguration(const SmBankConfigurationUpdate& update, SmMissingBank missing);
    void ApplyPendingConfiguration(ImStorageBank& bank);

private:
    struct SmRecord {
        CmDirectory directory;
        SmBankState state = SmBankState::Absent;
        SmBankState next = SmBankState::Absent;  // What follows when an opening has failed or a removal has ended.
        SmBankInfo info{};
        std::shared_ptr<ImStorageBank> bank{};  // While it is in use.
        SmRepairInfo* opening = nullptr;        // While it is opened.
        std::optional<CmDirectoryLocation> location{};
        std::wstring volumeName{};
        bool wasTried = false;
        std::string error{};  // Why it cannot be used, as the last event has said.
        bool hadFiles = false;
        bool wasInUse = false;
        std::uint64_t absences = 0;
        bool isInDocument = false;
        bool isSilent = false;
        std::string givenPath{};
        SmBankConfigurationUpdate pendingConfiguration{};

        bool IsAt(const CmDirectory& other, const CmDirectoryLocation& place) const;
        bool Overlaps(const CmDirectory& other, const CmDirectoryLocation& place) const;
        bool IsInUse() const { return state == SmBankState::Arriving || state == SmBankState::InUse; }
        bool IsUnavailable() const {
            return state == SmBankState::Unavailable || (!IsInUse() && next == SmBankState::Unavailable);
        }
    };

    // Returns null if there is none.
    const SmRecord* FindRecord(const CmDirectory& directory) const NM_REQUIRES(mLock);
    // Makes one if there is none.
    SmRecord& GetRecord(const CmDirectory& directory) NM_REQUIRES(mLock);
    // Copies of the records of the banks in use. They keep their banks alive.
    std::list<SmRecord> CopyBanks() const;
    template <class Predicate>
    std::shared_ptr<ImStorageBank> FindBank(const Predicate& matches) const;
    void CheckPlace(const SmBankInfo& info, const CmDirectoryLocation& location) const NM_REQUIRES(mLock);

    NmThread::CmCriticalSection& mLock;
    ImEventSink& mEvents;
    std::list<SmRecord> mRecords NM_GUARDED_BY(mLock);  // Records stay where they are until Clear.
    std::vector<std::shared_ptr<ImStorageBank>> mRemovedBanks NM_GUARDED_BY(mLock);
    // Keeps two callers of VerifyDirectoryAsNewBank from seeing each other's probe. No other lock is taken inside it.
    mutable NmThread::CmCriticalSection mProbeLock;
};

}  // namespace NmDatabase
