// Decides which archive tables leave a bank, and whether they are archived or deleted. See README.md for the rules.
//
// It touches no disk: it picks archives from the archive map and queues the work, together with the events that will
// report it. Live tables and read-only banks are never touched.
//
// The banks must not be destroyed meanwhile, but they and their archives may be removed: the workers check again. One
// thread may call EnforceLimits, and any thread the other methods. The caller should hold no lock that cameras need,
// because the work grows with the number of archives. Errors of the collaborators pass through; what was queued stays
// queued.
#pragma once

#include <cstdint>
#include <functional>
#include <list>
#include <map>
#include <optional>
#include <string>
#include <unordered_map>
#include <utility>
#include <vector>

#include "Database/ArchiveMap/DatabaseArchives.h"
#include "Database/BankManager/BankManager.h"
#include "Database/Events/EventSink.h"
#include "Database/Workers/ArchiveTaskManager.h"
#include "Primitives/Common/Stopwatch.h"
#include "Primitives/Lock/CriticalSection.h"
#include "Primitives/Thread/Deadline.h"

namespace NmDatabase {

struct SmRetentionLimits {
    NmTimeStamp::CmTimeSpan liveTableMaxDuration;
    // The free bytes of a volume below which its oldest archives are deleted or archived. Zero turns a limit off.
    std::uint64_t forceDeleteLimit = 0;
    std::uint64_t forceArchiveLimit = 0;
};

// All of these must outlive the archiver.
struct SmArchiverServices {
    const ImDatabaseArchives& archives;
    const SmRepairInfo& repairInfo;  // Its stop request ends EnforceLimits.
    ImEventSink& events;
    ImArchiveTaskManager& tasks;
    std::function<bool(const std::string& name)> hasTable;
    // Returns true if somebody is copying, moving or repairing the archive.
    std::function<bool(const std::string& name)> isBusy;
    // Returns the archives that count as part of the live table; see CmArchiveMap::GetNewestHour.
    std::function<std::vector<std::string>(const std::string& liveName)> getNewestHour;
    // Returns whether there is such a bank, it can be written, and its archive link does not lead back to it.
    std::function<bool(const NmFile::CmDirectory& directory)> canArchiveTo;
};

// If a bank has much less free space than others on its volume, its folder has a quota, and what is deleted elsewhere
// does not help it. So this gives it a volume name of its own.
void SeparateQuotas(std::vector<SmBankDiskSpace>& banks);

class CmDatabaseArchiver {
public:
    CmDatabaseArchiver(SmArchiverServices services, const SmRetentionLimits& limits)
        : mServices(std::move(services)), mLimits(limits) {}

    // Applies the limits of free space to each volume, and each bank's limits of age and size. Returns true if a stop
    // request ended it early.
    bool EnforceLimits(std::vector<SmBankDiskSpace> banks);
    // Reserves room on a volume for a copy, if that leaves `spare` bytes beside those that other copies will take.
    // Until ReturnRoom, these bytes count as used.
    [[nodiscard]] bool ReserveRoom(const std::wstring& volume, std::uint64_t available, std::uint64_t bytes,
                                   std::uint64_t spare);
    void ReturnRoom(const std::wstring& volume, std::uint64_t bytes);
    // Returns the free space below which the bank's archives are deleted. Without a destination, the archive limit also
    // deletes.
    std::uint64_t GetDeleteLimit(const ImStorageBank& bank) const;
    // Has the oldest archives of the volume's banks deleted, so that a copy to the first bank fits above its limit.
    // If it comes from another full disk, those of banks that archive to the same one count, too. Otherwise they would
    // keep their recordings for longer. Returns false, and deletes nothing, if that cannot be reached.
    [[nodiscard]] bool MakeRoom(const std::vector<SmBankDiskSpace>& banks, std::uint64_t bytes,
                                bool isFromFullDisk = false);

    // Call this after an archive was removed for that limit of free space, with what its bank's disk has now.
    void NoteDeletion(const SmBankDiskSpace& disk, std::uint64_t limit, bool hasFreedSpace);

    // Queues the archives that begin more than the age ago. Returns false if one of them was already queued or refused.
    bool ArchiveBank(const ImStorageBank& bank, NmTimeStamp::CmTimeSpan minimumAge);
    void MoveTable(const NmFile::CmDirectory& sourceBank, const std::string& storageId,
                   const NmFile::CmDirectory& destinationBank, const std::string& name,
                   const std::string& archiveSource);
    // A clock that jumps ahead makes every recording old at once. After a boot, or after an operator's mistake, it is
    // often corrected soon. So whatever goes by age waits until the clock has run evenly for ten minutes.
    bool IsClockTrusted();

private:
    struct SmBank;
    struct SmReason;
    // Those that have archives, by the recording place of the first one.
    using CmBanksByPlace = std::multimap<NmTimeStamp::CmTimeStamp, SmBank>;
    using CmCandidates = std::multimap<NmTimeStamp::CmTimeStamp, std::pair<const SmBank*, SmArchiveTableInfo>>;
    // How often limits have queued an archive that is still there.
    struct SmAttempts {
        unsigned count = 0;
        NmThread::CmDeadline next = NmThread::CmDeadline::ExactlyAfter({});
    };
    struct SmDeletion {
        const ImStorageBank* bank;  // Only compared.
        std::wstring volume;
        std::uint64_t size;
    };
    // A snapshot, a recycle bin or another program can hold what is deleted, and some disks free it late. So if an
    // archive was removed and its space has not appeared at once, the next round of deletions waits. The pause grows
    // with each such round until the disk has had the free space that the last one was for. See EndRounds, too.
    struct SmRounds {
        std::uint64_t wanted = 0;  // That free space.
        std::uint64_t before = 0;  // The free space when the round began.
        unsigned inVain = 0;
        bool isCounted = false;  // The last round is one of them.
        NmThread::CmDeadline next = NmThread::CmDeadline::ExactlyAfter({});
    };
    class CmCandidateFilter;
    enum class SmSpaceLimit { Delete, Archive };
    // Locked archives can only be archived. What is being archived is not deleted to make room for others. A bank may
    // exceed its maximum size by what could not be moved.
    enum class SmPurpose { Archive, ArchiveForBank, Delete, MakeRoom };

    void AddBank(CmBanksByPlace& banks, const SmBankDiskSpace& entry) const;
    struct SmPrediction {
        std::uint64_t available;
        bool isInVain;  // Several rounds of deletions have not helped.
    };
    SmPrediction PredictSpace(const SmBankDiskSpace& disk);
    // Returns zero while the last round of deletions may still help. Otherwise the limit may delete so many times what
    // is missing, because cameras would use up what appears late.
    unsigned BeginRound(const SmBankDiskSpace& disk, std::uint64_t limit, std::uint64_t wanted);
    void EndRounds(const std::wstring& volume, std::uint64_t available) NM_REQUIRES(mQueueing);
    std::uint64_t CountQueuedDeletions(const SmBank& bank) const;
    bool FreeSpace(const CmBanksByPlace& banks, SmSpaceLimit limit, std::uint64_t deficit);
    void DeleteForSpace(const SmBank& bank, const SmArchiveTableInfo& archive, SmSpaceLimit limit);
    void EnforceBankLimits(const SmBank& bank);
    void CheckDestination(const ImStorageBank& bank);
    std::optional<NmTimeStamp::CmTimeStamp> FindProvenTime() const;
    // Posts an event when a problem begins and when it ends.
    void ReportProblem(SmEventId id, const ImStorageBank& bank, bool exists, const std::string& begun,
                       const std::string& ended);
    // Each archive counts as `least` bytes or more.
    std::list<SmArchiveTableInfo> Select(const SmBank& bank, std::uint64_t bytes, NmTimeStamp::CmTimeStamp olderThan,
                                         SmPurpose purpose, std::uint64_t least = 0);
    // Returns archives of all banks in the order of recording, from the oldest to at least those that have the bytes.
    // If each bank were asked in its turn, one with few recordings would lose them all at once.
    CmCandidates SelectOldest(const CmBanksByPlace& banks, std::uint64_t bytes, SmPurpose purpose);
    bool IsOrphan(const std::string& archiveSource) const;
    bool IsPaused(const std::string& name, SmPurpose purpose) const;
    void NoteAttempt(const std::string& name, SmPurpose purpose) NM_REQUIRES(mQueueing);
    void ReportSkipped(std::size_t count);
    void Delete(const SmBank& bank, const SmArchiveTableInfo& archive, const SmReason& reason);
    bool ArchiveUrgently(const SmBank& bank, const SmArchiveTableInfo& archive, const SmReason& reason,
                         SmDropBuffered dropBuffered);
    bool ArchiveInTurn(const SmBank& bank, const SmArchiveTableInfo& archive);
    bool IsStopRequested() const { return mServices.repairInfo.IsStopRequested(); }

    const SmArchiverServices mServices;
    const SmRetentionLimits mLimits;
    // Only the thread of EnforceLimits uses it.
    NmTimeStamp::CmTimeSlice mSinceLastCheck{NmTimeStamp::CmTimeStamp(NmTimeStamp::SmStampKind::Now),
                                             NmTimeStamp::CmTimeStamp(NmTimeStamp::SmStampKind::Now)};
    NmThread::CmCriticalSection mClockLock;
    std::optional<NmTimeStamp::CmTimeStamp> mLastClockCheck NM_GUARDED_BY(mClockLock);
    NmCommon::CmStopwatch mSinceLastClockCheck NM_GUARDED_BY(mClockLock);
    NmTimeStamp::CmTimeStamp mClockIsTrustedFrom NM_GUARDED_BY(mClockLock);
    mutable NmThread::CmCriticalSection mQueueing;  // Held while an archive is queued unless it is queued already.
    // By the archive's name, and whether it was to be moved. One that cannot be moved can still be deleted.
    std::map<std::pair<std::string, bool>, SmAttempts> mAttempts NM_GUARDED_BY(mQueueing);
    // The queued ones, by the archive's name.
    std::unordered_map<std::string, SmDeletion> mDeletions NM_GUARDED_BY(mQueueing);
    std::map<std::wstring, std::uint64_t> mCopies NM_GUARDED_BY(mQueueing);  // See ReserveRoom.
    // By volume and limit, because moving archives can take too long to keep a disk from getting full.
    std::map<std::pair<std::wstring, std::uint64_t>, SmRounds> mRounds NM_GUARDED_BY(mQueueing);
};

}  // namespace NmDatabase
