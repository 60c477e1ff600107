/*
 * Chooses the archives that must leave their banks and queues the tasks that archive or delete
 * them. EnforceLimits goes through the volumes: it predicts the free space, begins a round of
 * freeing if there is too little, and then applies each bank's own size and age limits. Every
 * selection for these limits passes through CmCandidateFilter, which refuses archives that would
 * be counted twice or should wait. Code that copies tables reserves space with ReserveRoom and
 * gives it back with ReturnRoom. Rounds, attempts, queued deletions and reserved room are shared,
 * and are used under mQueueing.
 */
#include "Database/Retention/DatabaseArchiver.h"

#include <algorithm>
#include <cmath>
#include <map>
#include <unordered_map>

#include "Primitives/Common/TextEncoding.h"

namespace NmDatabase {
namespace {

using NmTimeStamp::CmTimeSlice;
using NmTimeStamp::CmTimeSpan;
using NmTimeStamp::CmTimeStamp;

// As an age limit, Never switches the age rule off, because no period begins before it. Forever
// asks for the newest arrival without an upper bound.
const CmTimeStamp Never(NmTimeStamp::SmStampKind::Minimum), Forever(NmTimeStamp::SmStampKind::Maximum);
// The newest archive of a site that records begins up to twice the usual split time ago.
constexpr CmTimeSpan IgnoredClockError = CmTimeSpan(0, 2), TimeToCorrectTheClock = CmTimeSpan::FromMinutes(10);

// A folder and a configuration, and for each column a folder, an index and a file with records.
constexpr std::uint64_t LeastFilesInArchive = 8;
// See SmRounds.
constexpr CmTimeSpan FirstPause = CmTimeSpan::FromSeconds(5);
// The pause is multiplied by this after each round in vain, which gives 5, 25, 125 and 625
// seconds.
constexpr int PauseGrowth = 5;
// A round that follows one in vain asks for four times the missing space. After four in vain, the
// volume is reported as one that gains nothing from deletions.
constexpr unsigned LaterRounds = 4, MostRoundsInVain = 4;
// If a round wanted 160 GB, 10 GB more than before it are enough to take back its count.
constexpr std::uint64_t EnoughGrowth = 16;  // This part of the space that a round was for.
// An archive that could not be moved is tried again at once, and then after pauses that grow to an hour.
constexpr unsigned MostDoublings = 12;
// This is 4096 seconds, about 68 minutes. EnforceLimits also uses it as the time for which an
// attempt is remembered after its pause.
constexpr CmTimeSpan LongestPause = CmTimeSpan::FromSeconds(1 << MostDoublings);
CmTimeSpan GetPauseAfter(unsigned attempts) {
    // The first attempt has no pause, the second 2 seconds, the third 4, and from the thirteenth
    // on it stays at 4096. The minimum also keeps the shift within the range of int.
    return attempts < 2 ? CmTimeSpan() : CmTimeSpan::FromSeconds(1 << std::min(attempts - 1, MostDoublings));
}

SmEventId GetBankLimitEvent(bool archive, bool tooOld, bool tooLarge) {
    if (tooOld && tooLarge)
        return archive ? SmEventId::ArchivingForTimeAndSizeLimit : SmEventId::DeletingForTimeAndSizeLimit;
    if (tooOld) return archive ? SmEventId::ArchivingForTimeLimit : SmEventId::DeletingForTimeLimit;
    return archive ? SmEventId::ArchivingForSizeLimit : SmEventId::DeletingForSizeLimit;
}

}  // namespace

// Banks on one volume can see different free space, for example because of a quota. If one sees
// 500 GB and another 100 GB, the second gets its path appended to the volume name and is then
// handled as a disk of its own. The maxima must be complete before the second loop changes names.
void SeparateQuotas(std::vector<SmBankDiskSpace>& banks) {
    constexpr std::uint64_t tolerance = 1 << 30;  // The disk is in use while one bank after the other asks it.
    std::map<std::wstring, std::uint64_t> most;
    for (const SmBankDiskSpace& each : banks)
        most[each.volumeName] = std::max(most[each.volumeName], each.availableSpace);
    for (SmBankDiskSpace& each : banks)
        if (each.availableSpace + tolerance < most[each.volumeName])
            each.volumeName += NmCommon::Utf8ToWide(each.bank->GetPath());
}

// Why an archive leaves its bank, for the events.
struct CmDatabaseArchiver::SmReason {
    SmEventId begun;
    std::uint64_t limitBytes = 0;
    const char* spaceLimitName = "";
    const char* text = "";
};

// A bank with a snapshot of its settings.
struct CmDatabaseArchiver::SmBank {
    explicit SmBank(const ImStorageBank& bank) : storage(&bank), settings(bank.GetSettings()) {
        // The archive requests carry this link, so the snapshot has to name the bank as its
        // source.
        settings.archiveLink.source = bank.GetDirectory();
    }
    bool HasDestination() const { return settings.archiveLink.HasDestination(); }
    // A maximum age of zero means that the bank has no age limit.
    bool HasMaxAge() const { return settings.maxTime > CmTimeSpan(); }
    // The description takes its values from the snapshot, together with the revision of the
    // settings that they came from.
    SmArchiveTableWork Describe(const SmArchiveTableInfo& archive, const SmReason& reason) const {
        return {{storage->GetDirectory(), storage->GetName(), archive.name, archive.archiveSource, settings.maxTime,
                 reason.limitBytes, reason.spaceLimitName, reason.text},
                reason.begun,
                settings.revision};
    }

    const ImStorageBank* storage;
    SmBankSettings settings;
    // Only AddBank sets this. A bank that is made directly, as in ArchiveBank, keeps false and
    // cannot be used with ArchiveUrgently.
    bool canArchive = false;  // It has a destination that can be used.
    std::wstring volume;
    CmTimeStamp earliestBegin;  // Of its archives' periods.
    std::uint64_t unusedSpace = 0;
    std::uint64_t leastArchive = 0;  // What each archive takes of the disk at least, because it has several files.
};

// A bank without archives is not added, since it has nothing to give. The key is the place of its
// earliest archive, so the banks are visited in that order and not in the order of the list.
void CmDatabaseArchiver::AddBank(CmBanksByPlace& banks, const SmBankDiskSpace& entry) const {
    const auto earliest = mServices.archives.GetEarliestInBank(entry.bank);
    if (!earliest) return;
    SmBank& bank = banks.emplace(earliest->recordingPlace, SmBank(*entry.bank))->second;
    bank.volume = entry.volumeName;
    bank.earliestBegin = earliest->begin;
    bank.unusedSpace = entry.unusedSpace;
    // With files of at least 4096 bytes, for example, each archive counts as 8 * 4096 = 32768
    // bytes or more.
    bank.leastArchive = entry.sizeOfFile * LeastFilesInArchive;
    bank.canArchive = bank.HasDestination() && mServices.canArchiveTo(bank.settings.archiveLink.destination);
}

// The sum can include deletions that have finished, because only PredictSpace removes those.
// EnforceLimits calls it for the volume before any bank of that volume gets here.
std::uint64_t CmDatabaseArchiver::CountQueuedDeletions(const SmBank& bank) const {
    const NmThread::CmScopedCriticalSectionLock lock(mQueueing);
    std::uint64_t bytes = 0;
    for (const auto& [name, deletion] : mDeletions)
        if (deletion.bank == bank.storage) bytes += deletion.size;
    return bytes;
}

// Predicts what will be available once the queued deletions are done and the running copies are complete.
CmDatabaseArchiver::SmPrediction CmDatabaseArchiver::PredictSpace(const SmBankDiskSpace& disk) {
    const std::wstring& volume = disk.volumeName;
    const NmThread::CmScopedCriticalSectionLock lock(mQueueing);
    // The rounds are judged by what the disk reports now, before queued deletions are added.
    // Otherwise a round would count as successful merely because its deletions are queued.
    EndRounds(volume, disk.availableSpace);
    std::uint64_t available = disk.availableSpace;
    // Deletions whose task is no longer queued must go first, because their space is either in
    // availableSpace already or was not freed.
    std::erase_if(mDeletions, [&](const auto& each) { return !mServices.tasks.IsDeleteTaskQueued(each.first); });
    for (const auto& [name, deletion] : mDeletions)
        if (deletion.volume == volume) available += deletion.size;
    // The minimum keeps the unsigned result at 0 if the copies have reserved more than there is.
    // With 50 GB free, 20 GB in queued deletions and 30 GB reserved, the prediction is 40 GB.
    return {available - std::min(available, mCopies[volume]), std::ranges::any_of(mRounds, [&](const auto& each) {
                return each.first.first == volume && each.second.inVain >= MostRoundsInVain;
            })};
}

// Returns the factor for the missing space: 0 while the pause after a round in vain lasts, 1 if
// none was in vain, and LaterRounds otherwise. Rounds are kept per volume and limit, so the delete
// limit and the archive limit have separate counts if they differ.
unsigned CmDatabaseArchiver::BeginRound(const SmBankDiskSpace& disk, std::uint64_t limit, std::uint64_t wanted) {
    const NmThread::CmScopedCriticalSectionLock lock(mQueueing);
    SmRounds& rounds = mRounds[{disk.volumeName, limit}];
    if (!rounds.next.IsOver()) return 0;
    rounds.wanted = wanted;
    rounds.before = disk.availableSpace;
    // The new round has not been counted as in vain yet, so the next deletion that frees nothing
    // can count it once.
    rounds.isCounted = false;
    return rounds.inVain == 0 ? 1 : LaterRounds;
}

// Cameras use up space that comes little by little before there is enough. So if some has appeared, the last round was
// not in vain. Those before it still count, because the temporary files of other programs come and go, too.
void CmDatabaseArchiver::EndRounds(const std::wstring& volume, std::uint64_t available) {
    const std::uint64_t copies = mCopies[volume];
    std::erase_if(mRounds, [&](const auto& each) {
        return each.first.first == volume && each.second.wanted + copies <= available;
    });
    for (auto& [disk, rounds] : mRounds) {
        if (disk.first != volume || rounds.before + rounds.wanted / EnoughGrowth > available) continue;
        // Only a round that was counted is taken back, and only once, so inVain cannot fall below
        // zero here. The pause that the count had caused ends as well.
        if (!std::exchange(rounds.isCounted, false)) continue;
        --rounds.inVain;
        rounds.next = NmThread::CmDeadline::ExactlyAfter({});
    }
}

// Takes the outcome of a deletion. If it freed nothing, the current round counts as in vain and
// the next one has to wait. A round can delete many archives, but isCounted lets only the first
// failure count.
void CmDatabaseArchiver::NoteDeletion(const SmBankDiskSpace& disk, std::uint64_t limit, bool hasFreedSpace) {
    const NmThread::CmScopedCriticalSectionLock lock(mQueueing);
    EndRounds(disk.volumeName, disk.availableSpace);
    // EndRounds can have erased the round just before, so it may be missing here.
    const auto found = mRounds.find({disk.volumeName, limit});
    if (hasFreedSpace || found == mRounds.end() || std::exchange(found->second.isCounted, true)) return;
    SmRounds& rounds = found->second;
    // The power uses the count before it is raised, so the first round in vain leads to FirstPause
    // itself.
    rounds.next = NmThread::CmDeadline::ExactlyAfter(FirstPause * std::pow(PauseGrowth, rounds.inVain++));
}

// Returns true if it was cut short by a request to stop. The list is a copy, because
// SeparateQuotas changes the volume names in it.
bool CmDatabaseArchiver::EnforceLimits(std::vector<SmBankDiskSpace> banks) {
    SeparateQuotas(banks);
    // If the clock was behind until now, the last check seems to be years ago.
    const CmTimeStamp now(NmTimeStamp::SmStampKind::Now);
    // The filter spares archives whose last record arrived within this slice. It begins where the
    // previous check ended, but no further back than IgnoredClockError.
    mSinceLastCheck = {std::max(mSinceLastCheck.GetEnd(), GoBack(IgnoredClockError, now)), now};
    {
        const NmThread::CmScopedCriticalSectionLock lock(mQueueing);
        // An attempt is kept for LongestPause beyond the end of its own pause. If it went as soon
        // as the pause was over, the count would start again at one and the pauses could not grow.
        std::erase_if(mAttempts, [](const auto& each) { return (each.second.next + LongestPause).IsOver(); });
    }
    std::map<std::wstring, std::vector<SmBankDiskSpace>> volumes;
    for (const SmBankDiskSpace& entry : banks) volumes[entry.volumeName].push_back(entry);

    for (auto& [name, entries] : volumes) {
        // This comes before the read-only banks are removed, so the old rounds and deletions of a
        // volume are tidied up even if none of its banks can be changed.
        const auto [available, isInVain] = PredictSpace(entries.front());
        std::erase_if(entries, [](const SmBankDiskSpace& entry) { return !entry.bank->IsWritable(); });
        if (entries.empty()) continue;
        // Banks come and go, so the one that has reported the disk's problem also reports its end.
        const auto reported = std::ranges::find_if(entries, [this](const SmBankDiskSpace& entry) {
            return mServices.events.GetProblems().Has(SmEventId::NothingToDelete, entry.bank->GetDirectory());
        });
        const ImStorageBank& reporter = *(reported == entries.end() ? entries.front() : *reported).bank;
        CmBanksByPlace banksByPlace;
        for (const SmBankDiskSpace& entry : entries) AddBank(banksByPlace, entry);
        // Below the delete limit, only that limit is the target. The archive limit gets its turn
        // in a later check, when the delete limit is met again.
        const bool mustDelete = available < mLimits.forceDeleteLimit;
        const std::uint64_t wanted = mustDelete ? mLimits.forceDeleteLimit : mLimits.forceArchiveLimit;
        bool underWay = false;
        if (available < wanted) {
            // With a limit of 100 GB and 70 GB predicted, the first round asks for 30 GB. One
            // after a round in vain would ask for 4 * 30 = 120 GB, and the outer minimum reduces
            // that to 100 GB.
            const std::uint64_t bytes =
                std::min(BeginRound(entries.front(), wanted, wanted) * (wanted - available), wanted);
            // Zero bytes mean that the pause of an earlier round still runs. That counts as work
            // under way, so the wait is not reported as a lack of archives.
            underWay =
                bytes == 0 || FreeSpace(banksByPlace, mustDelete ? SmSpaceLimit::Delete : SmSpaceLimit::Archive, bytes);
        }
        // A request to stop can end FreeSpace before it has queued anything, which would look as
        // if there were nothing to delete.
        if (!IsStopRequested()) {
            const std::string disk = "The disk of the bank '" + reporter.GetPath() + "' ";
            ReportProblem(
                SmEventId::NothingToDelete, reporter, isInVain || (mustDelete && !underWay),
                disk + (isInVain ? "gets no free space if archives are deleted, so no more are deleted for it! "
                                   "A snapshot, a recycle bin or another program holds the space."
                                 : "has less free space than the delete limit, and no archive that can be "
                                   "deleted!"),
                disk + "has enough free space again, or archives that can be deleted.");
        }
        // This loop takes the entries and not banksByPlace, which leaves out banks without
        // archives.
        for (const SmBankDiskSpace& entry : entries) CheckDestination(*entry.bank);
        for (const auto& [place, bank] : banksByPlace) {
            if (IsStopRequested()) return true;
            EnforceBankLimits(bank);
        }
        if (IsStopRequested()) return true;
    }
    return false;
}

bool CmDatabaseArchiver::ReserveRoom(const std::wstring& volume, std::uint64_t available, std::uint64_t bytes,
                                     std::uint64_t spare) {
    // The test and the reservation share one lock, so two copies cannot both count on the same
    // space.
    const NmThread::CmScopedCriticalSectionLock lock(mQueueing);
    EndRounds(volume, available);  // Once it is reserved, the room counts as used.
    std::uint64_t& reserved = mCopies[volume];
    // With 100 GB available, 30 GB reserved and 20 GB to spare, a copy of 50 GB just fits and one
    // of 51 GB is refused. After a refusal nothing is reserved, so there is nothing to return.
    if (available < reserved + bytes + spare) return false;
    reserved += bytes;
    return true;
}

// The volume and the size must be those of a successful ReserveRoom. The sum is unsigned and would
// wrap if more were returned than was reserved.
void CmDatabaseArchiver::ReturnRoom(const std::wstring& volume, std::uint64_t bytes) {
    const NmThread::CmScopedCriticalSectionLock lock(mQueueing);
    mCopies[volume] -= bytes;
}

// Without a destination, archives can only be deleted, so the archive limit works as a delete
// limit for such a bank, too.
std::uint64_t CmDatabaseArchiver::GetDeleteLimit(const ImStorageBank& bank) const {
    return bank.GetArchiveLink().HasDestination() ? mLimits.forceDeleteLimit
                                                  : std::max(mLimits.forceDeleteLimit, mLimits.forceArchiveLimit);
}

// Makes room in the first bank of the list, which must not be empty. Returns true if the predicted
// space is enough, if an earlier round may still free it, or if deletions for all that is missing
// have been queued.
bool CmDatabaseArchiver::MakeRoom(const std::vector<SmBankDiskSpace>& banks, std::uint64_t bytes, bool isFromFullDisk) {
    const std::uint64_t limit = GetDeleteLimit(*banks.front().bank), wanted = limit + bytes;
    const auto [predicted, isInVain] = PredictSpace(banks.front());
    if (predicted >= wanted) return true;
    // A limit of zero means that nothing is deleted to make room.
    if (limit == 0) return false;
    if (BeginRound(banks.front(), limit, wanted) == 0) return !isInVain;
    // Archives of a bank with a lower limit are not sacrificed for this one. The exception is a
    // bank that archives to this one, if the caller says that the table comes from a full disk.
    const auto competes = [&](const ImStorageBank& bank) {
        return GetDeleteLimit(bank) >= limit ||
               (isFromFullDisk && bank.GetArchiveLink().destination == banks.front().bank->GetDirectory());
    };
    CmBanksByPlace banksByPlace;
    for (const SmBankDiskSpace& each : banks)
        if (each.bank->IsWritable() && competes(*each.bank)) AddBank(banksByPlace, each);
    std::uint64_t missing = wanted - predicted;
    CmCandidates candidates = SelectOldest(banksByPlace, missing, SmPurpose::MakeRoom);
    auto end = candidates.begin();
    for (; missing != 0 && end != candidates.end(); ++end) missing -= std::min(missing, end->second.second.size);
    // It is all or nothing: if the candidates together are too small, none of them is deleted for
    // a table that would not fit anyway.
    if (missing != 0) return false;
    candidates.erase(end, candidates.end());
    // The limit named in the reason has to be the one that the round was begun with, because
    // rounds are found by their limit.
    const SmSpaceLimit reason = limit == mLimits.forceDeleteLimit ? SmSpaceLimit::Delete : SmSpaceLimit::Archive;
    for (const auto& [place, each] : candidates) DeleteForSpace(*each.first, each.second, reason);
    return true;
}

// If the clock was ahead at an earlier start, too, it agrees with what was recorded until somebody corrected it. So the
// first hours after a pause prove nothing.
std::optional<CmTimeStamp> CmDatabaseArchiver::FindProvenTime() const {
    const std::optional<CmTimeStamp> newest = mServices.archives.GetNewestArrival(Forever);
    if (!newest) return std::nullopt;
    const std::optional<CmTimeStamp> earlier = mServices.archives.GetNewestArrival(*newest - IgnoredClockError);
    // If recording paused for a week and began again minutes ago, the second query finds the last
    // arrival before the pause, and that is returned. If it has gone on for longer than
    // IgnoredClockError, the second query finds a recent arrival, the gap is small, and the newest
    // one counts.
    return earlier && *newest - *earlier > IgnoredClockError + IgnoredClockError ? earlier : newest;
}

// Compares the clock with the time that it should show: the last check plus the measured time
// since then, or at first the time that the records prove. A jump in either direction suspends
// trust for TimeToCorrectTheClock, so that a wrong clock does not make archives look too old at
// once.
bool CmDatabaseArchiver::IsClockTrusted() {
    const NmThread::CmScopedCriticalSectionLock lock(mClockLock);
    const CmTimeStamp now(NmTimeStamp::SmStampKind::Now);
    const std::optional<CmTimeStamp> expected =
        mLastClockCheck ? *mLastClockCheck + CmTimeSpan::FromMilliseconds(mSinceLastClockCheck.GetElapsedMilliseconds())
                        : FindProvenTime();
    // Nothing is stored in this case, so the next call asks the archives again.
    if (!expected) return true;
    if ((now < *expected ? *expected - now : now - *expected) > IgnoredClockError)
        mClockIsTrustedFrom = now + TimeToCorrectTheClock;
    // The next call starts from the clock as it is now, even after a jump. So one jump is noticed
    // once, and trust returns if the clock then runs evenly.
    mLastClockCheck = now;
    mSinceLastClockCheck = {};
    return now >= mClockIsTrustedFrom;
}

// The bank may have no archives, because they went before the problem ended.
void CmDatabaseArchiver::CheckDestination(const ImStorageBank& bank) {
    const SmArchiveLink archiveLink = bank.GetSettings().archiveLink;
    const std::string name = "The bank '" + bank.GetPath() + "' ";
    ReportProblem(SmEventId::ArchiveDestinationUnavailable, bank,
                  archiveLink.HasDestination() && !mServices.canArchiveTo(archiveLink.destination),
                  name + "archives to '" + archiveLink.destination.GetPath() +
                      "', which is not available, or part of a circle of links!",
                  name + "can archive again, or no longer has to.");
}

void CmDatabaseArchiver::ReportProblem(SmEventId id, const ImStorageBank& bank, bool exists, const std::string& begun,
                                       const std::string& ended) {
    // Nothing is posted while the recorded state agrees, so the caller can repeat its check at
    // will. The problem is kept per bank directory, so its end has to be reported for the same
    // bank as its beginning.
    if (mServices.events.GetProblems().Has(id, bank.GetDirectory()) != exists)
        mServices.events.PostEvent(
            bank.CreateEvent(id, exists ? SmSeverity::Error : SmSeverity::Info, exists ? begun : ended));
}

// Returns true if work is now queued or running that will free space.
bool CmDatabaseArchiver::FreeSpace(const CmBanksByPlace& banks, SmSpaceLimit limit, std::uint64_t deficit) {
    bool underWay = false;
    for (const auto& [place, candidate] :
         SelectOldest(banks, deficit, limit == SmSpaceLimit::Archive ? SmPurpose::Archive : SmPurpose::Delete)) {
        const auto& [bank, archive] = candidate;
        if (deficit == 0 || IsStopRequested()) break;
        // This choice must match the one in SelectOldest, which selects archives for deletion if
        // their bank has no destination.
        if (limit == SmSpaceLimit::Delete || !bank->HasDestination())
            DeleteForSpace(*bank, archive, limit);
        else if (!ArchiveUrgently(*bank, archive,
                                  {SmEventId::ArchivingForDiskSpace, mLimits.forceArchiveLimit, "archive"},
                                  SmDropBuffered::All))
            continue;
        underWay = true;
        deficit -= std::min(deficit, archive.size);
    }
    return underWay;
}

void CmDatabaseArchiver::DeleteForSpace(const SmBank& bank, const SmArchiveTableInfo& archive, SmSpaceLimit limit) {
    const CmTimeStamp ageLimit = GoBack(bank.settings.maxTime + mLimits.liveTableMaxDuration);
    // An archive that begins after this limit would have stayed if the disk had enough space, and
    // gets an event of its own. The limit includes the longest duration of a live table, as in
    // EnforceBankLimits.
    const bool early = bank.HasMaxAge() && archive.period.GetBegin() > ageLimit;
    const SmEventId id = early ? SmEventId::DeletingForDiskSpaceBeforeTimeLimit : SmEventId::DeletingForDiskSpace;
    if (limit == SmSpaceLimit::Delete)
        Delete(bank, archive, {id, mLimits.forceDeleteLimit, "delete"});
    else
        Delete(bank, archive,
               {id, mLimits.forceArchiveLimit, "archive",
                bank.HasDestination() ? "" : " It is deleted because the bank has no destination to archive to."});
}

void CmDatabaseArchiver::EnforceBankLimits(const SmBank& bank) {
    const std::uint64_t maxSize = bank.settings.maxSize, allocated = bank.storage->GetUsedSpace();
    // Space that is allocated but unused, or that a queued deletion will free, does not count.
    // Otherwise each check would remove further archives while the first deletions still wait.
    const std::uint64_t used = allocated - std::min(allocated, bank.unusedSpace + CountQueuedDeletions(bank));
    const CmTimeStamp beginLimit = GoBack(bank.settings.maxTime + mLimits.liveTableMaxDuration);
    const CmTimeStamp endLimit = GoBack(bank.settings.maxTime);
    const bool isClockTrusted = IsClockTrusted();  // Ask this after the limits were taken from the clock.
    const bool tooLarge = maxSize != 0 && used > maxSize;
    // With a maximum age of 30 days and live tables of up to a day, work begins when the earliest
    // archive began more than 31 days ago.
    const bool tooOld = bank.HasMaxAge() && bank.earliestBegin < beginLimit && isClockTrusted;
    if (!tooLarge && !tooOld) return;

    const bool archive = bank.HasDestination();
    const SmEventId id = GetBankLimitEvent(archive, tooOld, tooLarge);
    // An excess of zero leaves age as the only reason for removal, and the loop then skips
    // archives that are not entirely too old.
    std::uint64_t excess = tooLarge ? used - maxSize : 0;
    for (const SmArchiveTableInfo& candidate :
         Select(bank, excess, tooOld ? beginLimit : Never, archive ? SmPurpose::ArchiveForBank : SmPurpose::Delete)) {
        if (IsStopRequested()) break;
        // An archive can be longer than the split limit, so an old start does not prove that all of it is old.
        if (excess == 0 && candidate.period.GetEnd() >= endLimit) continue;
        if (archive)
            ArchiveUrgently(bank, candidate, {id, maxSize}, SmDropBuffered::Outdated);
        else
            Delete(bank, candidate, {id, maxSize});
        excess -= std::min(excess, candidate.size);
    }
}

// Archives whose live table is missing are reported and left alone, so they must not count toward the amount. Neither
// do those that could not be moved or deleted, such as evidence with a bad sector. A camera's newest hour only goes for
// its age.
class CmDatabaseArchiver::CmCandidateFilter final : public CmArchiveFilter {
public:
    // The filter serves a single selection. The answers that it keeps about live tables would
    // become outdated if it lived longer.
    CmCandidateFilter(const CmDatabaseArchiver& archiver, CmTimeStamp olderThan, SmPurpose purpose, std::uint64_t least)
        : mArchiver(archiver), mOlderThan(olderThan), mPurpose(purpose), mLeastArchive(least) {}

    bool Accept(const SmArchiveTableInfo& archive) const override {
        const bool isDeleted = mPurpose == SmPurpose::Delete || mPurpose == SmPurpose::MakeRoom;
        if (isDeleted && !mCanDelete.Accept(archive)) return false;
        // Many archives share one live table, so each source is looked up once.
        const auto [entry, isNew] = mSources.try_emplace(archive.archiveSource);
        SmSource& source = entry->second;
        if (isNew) source.isMissing = mArchiver.IsOrphan(archive.archiveSource);
        if (source.isMissing) {
            ++mSkipped;
            return false;
        }
        const ImArchiveTaskManager& tasks = mArchiver.mServices.tasks;
        // The space of a queued deletion is already part of the prediction. Accepting the archive
        // again would count it twice.
        if (isDeleted && tasks.IsDeleteTaskQueued(archive.name)) return false;
        if (mPurpose == SmPurpose::MakeRoom && tasks.IsArchiveTaskQueued(archive.name)) return false;
        if (isDeleted && mArchiver.mServices.isBusy(archive.name)) return false;
        // The bank's own limits ignore pauses here, but ArchiveUrgently checks them again before
        // it queues anything.
        if (mPurpose != SmPurpose::ArchiveForBank && mArchiver.IsPaused(archive.name, mPurpose)) return false;
        // An archive that is too old is accepted here, before the rules that spare recent ones.
        if (archive.period.GetBegin() < mOlderThan) return true;
        // If a live table is split just before a check, this can be nearly all that a small disk holds.
        // The times of its records tell only within seconds when the last one arrived.
        const CmTimeSlice& checks = mArchiver.mSinceLastCheck;
        const CmTimeSlice recent(checks.GetBegin(), checks.GetEnd() + CmTimeSpan::FromSeconds(10));
        if (mPurpose == SmPurpose::Delete && recent.Contains(archive.lastArrival)) return false;
        if (!archive.isReopened) return true;
        // This is asked only for reopened archives that got this far, and once for each source.
        if (!source.newestHour) source.newestHour = mArchiver.mServices.getNewestHour(archive.archiveSource);
        return std::ranges::count(*source.newestHour, archive.name) == 0;
    }
    std::uint64_t GetFreedBytes(const SmArchiveTableInfo& archive) const override {
        // A tiny archive still frees the space of its files, so it counts with the least size
        // instead of its own.
        return std::max(archive.size, mLeastArchive);
    }
    std::size_t CountSkipped() const { return mSkipped; }

private:
    const CmDatabaseArchiver& mArchiver;
    const CmTimeStamp mOlderThan;
    const SmPurpose mPurpose;
    const std::uint64_t mLeastArchive;
    const CmCanDeleteArchiveFilter mCanDelete;
    struct SmSource {
        bool isMissing = false;
        std::optional<std::vector<std::string>> newestHour;
    };

    // The store calls Accept on a const filter, so what it remembers and counts has to be mutable.
    mutable std::unordered_map<std::string, SmSource> mSources;  // The live tables that have been looked up.
    mutable std::size_t mSkipped = 0;
};

std::list<SmArchiveTableInfo> CmDatabaseArchiver::Select(const SmBank& bank, std::uint64_t bytes, CmTimeStamp olderThan,
                                                         SmPurpose purpose, std::uint64_t least) {
    const CmCandidateFilter filter(*this, olderThan, purpose, least);
    auto candidates = mServices.archives.GetArchivesToFreeSpace(bank.storage, bytes, olderThan, &filter);
    // Callers subtract these sizes from what is missing, so they must be the amounts that the
    // filter gave to the selection.
    for (SmArchiveTableInfo& each : candidates) each.size = filter.GetFreedBytes(each);
    ReportSkipped(filter.CountSkipped());
    return candidates;
}

// Each bank offers archives for the whole amount, because the oldest may all be in one of them.
// The result is ordered by recording place across the banks and can hold far more than was asked
// for, so the caller stops when it has enough. It points into `banks`, which must outlive it.
CmDatabaseArchiver::CmCandidates CmDatabaseArchiver::SelectOldest(const CmBanksByPlace& banks, std::uint64_t bytes,
                                                                  SmPurpose purpose) {
    CmCandidates candidates;
    for (const auto& [first, bank] : banks) {
        const bool isDeleted = purpose == SmPurpose::Archive && !bank.HasDestination();
        for (const SmArchiveTableInfo& each :
             Select(bank, bytes, Never, isDeleted ? SmPurpose::Delete : purpose, bank.leastArchive))
            candidates.emplace(each.recordingPlace, std::pair(&bank, each));
    }
    return candidates;
}

bool CmDatabaseArchiver::IsOrphan(const std::string& archiveSource) const {
    // An archive that names no source has no live table to miss, so it is not an orphan.
    return !archiveSource.empty() && !mServices.hasTable(archiveSource);
}

bool CmDatabaseArchiver::IsPaused(const std::string& name, SmPurpose purpose) const {
    const NmThread::CmScopedCriticalSectionLock lock(mQueueing);
    // Urgent archiving and deletion keep separate counts for the same table, so failed copies do
    // not delay its deletion.
    const auto attempts = mAttempts.find({name, purpose == SmPurpose::Archive});
    // A queued archive task lifts the pause, so ArchiveUrgently can go on and return true for it.
    return attempts != mAttempts.end() && !attempts->second.next.IsOver() && !mServices.tasks.IsArchiveTaskQueued(name);
}

// The caller holds mQueueing. Every queued task counts as an attempt, whatever becomes of it; the
// count matters only if the archive is still there to be selected again.
void CmDatabaseArchiver::NoteAttempt(const std::string& name, SmPurpose purpose) {
    SmAttempts& attempts = mAttempts[{name, purpose == SmPurpose::Archive}];
    attempts.next = NmThread::CmDeadline::ExactlyAfter(GetPauseAfter(++attempts.count));
}

void CmDatabaseArchiver::ReportSkipped(std::size_t count) {
    if (count == 0) return;
    mServices.events.PostEvent({SmEventId::LocalArchivesSkipped, SmSeverity::Info,
                                "Scheduling of " + std::to_string(count) +
                                    " local archive operations have been skipped due to missing live table."});
}

// What is queued can be selected again by each tick for hours. So the next three only describe what is new.

void CmDatabaseArchiver::Delete(const SmBank& bank, const SmArchiveTableInfo& archive, const SmReason& reason) {
    // The lock covers the task and its entry in mDeletions. PredictSpace drops entries without a
    // task, and so cannot run between the two steps.
    const NmThread::CmScopedCriticalSectionLock lock(mQueueing);
    if (mServices.tasks.IsDeleteTaskQueued(archive.name)) return;
    mServices.tasks.AddDeleteTask(bank.Describe(archive, reason));
    mDeletions.insert_or_assign(archive.name, SmDeletion{bank.storage, bank.volume, archive.size});
    NoteAttempt(archive.name, SmPurpose::Delete);
}

// Returns true if the table is queued afterwards, by this call or an earlier one.
bool CmDatabaseArchiver::ArchiveUrgently(const SmBank& bank, const SmArchiveTableInfo& archive, const SmReason& reason,
                                         SmDropBuffered dropBuffered) {
    if (!bank.canArchive || IsPaused(archive.name, SmPurpose::Archive)) return false;
    const NmThread::CmScopedCriticalSectionLock lock(mQueueing);
    if (mServices.tasks.IsArchiveTaskQueued(archive.name)) return true;
    // A refused task is not noted as an attempt, so it causes no pause.
    if (!mServices.tasks.AddHighPriorityArchiveTask(
            {bank.Describe(archive, reason), bank.settings.archiveLink, dropBuffered}))
        return false;
    NoteAttempt(archive.name, SmPurpose::Archive);
    return true;
}

// Returns false if the table was queued already, or refused.
bool CmDatabaseArchiver::ArchiveInTurn(const SmBank& bank, const SmArchiveTableInfo& archive) {
    const NmThread::CmScopedCriticalSectionLock lock(mQueueing);
    if (mServices.tasks.IsArchiveTaskQueued(archive.name)) return false;
    SmArchiveRequest request{bank.Describe(archive, {SmEventId::ArchivingTableBegun}), bank.settings.archiveLink};
    request.bankRevision.reset();  // The next run can be days away.
    return mServices.tasks.AddLowPriorityArchiveTask(request);
}

// Queues all archives of the minimum age at low priority, whatever space is left. Returns false if
// at least one was queued already or refused. Orphans are only counted for the event, and a bank
// that cannot archive has nothing to queue, which counts as success.
bool CmDatabaseArchiver::ArchiveBank(const ImStorageBank& storage, CmTimeSpan minimumAge) {
    const SmBank bank(storage);
    if (!bank.HasDestination() || !storage.IsWritable()) return true;
    bool allQueued = true;
    std::size_t skipped = 0;
    for (const SmArchiveTableInfo& candidate : mServices.archives.GetArchivesOlderThan(&storage, minimumAge)) {
        if (IsOrphan(candidate.archiveSource))
            ++skipped;
        else if (!ArchiveInTurn(bank, candidate))
            allQueued = false;
    }
    ReportSkipped(skipped);
    return allQueued;
}

// Queues the move of one named table between two given banks. It checks no limits, pauses or
// earlier tasks; those are left to the caller and the task manager.
void CmDatabaseArchiver::MoveTable(const NmFile::CmDirectory& sourceBank, const std::string& storageId,
                                   const NmFile::CmDirectory& destinationBank, const std::string& name,
                                   const std::string& archiveSource) {
    mServices.tasks.AddTableMoveTask({{{sourceBank, storageId, name, archiveSource}, SmEventId::MovingTableBegun},
                                      SmArchiveLink(sourceBank, destinationBank, /*onlyFirst=*/false, CmTimeSpan())});
}

}  // namespace NmDatabase
