// The operations of CmBankManager on monitored banks and on the availability of added ones.
#include "Database/BankManager/BankManager.h"

#include <algorithm>
#include <chrono>
#include <iterator>

#include "Database/Bank/BankFiles.h"
#include "Database/Errors/DatabaseError.h"
#include "Primitives/Thread/Signals.h"

using NmError::CmError;
using NmFile::CmDirectory;
using NmThread::CmScopedCriticalSectionLock;

namespace NmDatabase {
namespace {

// How long all disks together may take to answer a question that takes them microseconds.
constexpr std::chrono::seconds Patience(2);

// The predicate refers to the caller's directory, so use it only while that lives. Paths are
// turned into CmDirectory to compare them by its rules, not as plain strings.
auto IsAt(const CmDirectory& directory) {
    return [&directory](const MonitoredBank& monitored) { return CmDirectory(monitored.info.path) == directory; };
}

// The bank is null if none is added at the directory.
bool IsAccessible(const CmDirectory& directory, const ImStorageBank* bank) {
    // An unmounted disk leaves an empty folder, which would pass the other checks. An added bank knows its folder.
    if (bank != nullptr && !bank->IsInPlace()) return false;
    // Either of the two files is enough, so a folder that holds only the temporary configuration
    // still counts as a bank.
    if (bank == nullptr && !CmDatabaseStorage::FileExists(directory, ConfigFileName) &&
        !CmDatabaseStorage::FileExists(directory, TemporaryConfigFileName))
        return false;
    if (bank != nullptr && bank->IsWritable()) return CmDatabaseStorage::CheckBankAccess(directory);
    try {
        // The result does not matter, only whether the folder can be read without a CmError. This
        // is the test for banks open for reading only and for folders without an added bank.
        CmDatabaseStorage::HasSubdirectories(directory);
        return true;
    } catch (const CmError&) {
        return false;
    }
}

// Returns an empty string if the bank can be used.
std::string GetReasonOfLoss(const ImStorageBank& bank) {
    // The specific reasons are checked before the general one, since a missing disk would also
    // fail the last check. IsAccessible asks IsInPlace again, so a disk that vanishes in between
    // yields the general reason.
    if (!bank.IsInPlace()) return "Its disk is missing, or another one has been mounted there.";
    // The bank is then opened again for reading only. As it is, each attempt to record would try to repair its tables.
    if (bank.IsWritable() && CmDatabaseStorage::IsOnReadOnlyDisk(bank.GetDirectory()))
        return "Its disk has become read-only.";
    return IsAccessible(bank.GetDirectory(), &bank) ? "" : "Its files cannot be reached.";
}

}  // namespace

// Takes no lock itself. The caller holds mLock for as long as it uses the iterator.
std::list<MonitoredBank>::iterator CmBankManager::FindMonitored(const CmDirectory& directory) {
    return std::find_if(mMonitored.begin(), mMonitored.end(), IsAt(directory));
}

// AddBankOpenedInBackground calls this with mLock held, so the lock must let the same thread enter
// twice.
bool CmBankManager::IsMonitored(const CmDirectory& directory) const {
    const CmScopedCriticalSectionLock lock(mLock);
    return std::any_of(mMonitored.begin(), mMonitored.end(), IsAt(directory));
}

// The check and the insertion share one lock, so of two threads adding the same directory one gets
// false. Retry starts as true even for GiveUp; the first failure corrects it in
// SetMonitoredBankError.
bool CmBankManager::AddBankOpenedInBackground(const SmBankInfo& info) {
    const CmScopedCriticalSectionLock lock(mLock);
    if (IsMonitored(info.path)) return false;
    mMonitored.push_back({.info = info, .retry = true, .opening = true, .errorText{}, .openedInBackground = true});
    return true;
}

// Call this only for a directory that is not monitored yet: it does not look for an entry, and
// FindMonitored would reach only the first of two. A GiveUp bank stays in the status list but is
// not tried again.
void CmBankManager::AddUnavailableBank(const SmBankInfo& info) {
    const CmScopedCriticalSectionLock lock(mLock);
    mMonitored.push_back(
        {.info = info, .retry = info.value != SmBankValue::GiveUp, .errorText{}, .attemptEnded = true});
}

// A directory that is not monitored gives false even with Refuse. Refuse throws before the erase,
// so the entry stays.
bool CmBankManager::RemoveMonitoredBank(const CmDirectory& directory, SmUnavailableBank unavailable) {
    const CmScopedCriticalSectionLock lock(mLock);
    const auto monitored = FindMonitored(directory);
    if (monitored == mMonitored.end()) return false;
    if (unavailable == SmUnavailableBank::Refuse)
        NM_THROW(CmDatabaseError, "Cannot remove contents of unavailable bank!", SmErrorKind::RemoveBank);
    mMonitored.erase(monitored);
    return true;
}

void CmBankManager::SetMonitoredBankError(const CmDirectory& directory, const CmError& error) {
    const CmScopedCriticalSectionLock lock(mLock);
    const auto monitored = FindMonitored(directory);
    // The bank may have been removed while the attempt ran; its error is then dropped.
    if (monitored == mMonitored.end()) return;
    monitored->retry = monitored->info.value != SmBankValue::GiveUp;
    monitored->hasError = true;
    monitored->errorText = error.GetDescription();
    monitored->opening = false;
    monitored->attemptEnded = true;
}

std::uint64_t CmBankManager::GetMonitoredBankCount() const {
    const CmScopedCriticalSectionLock lock(mLock);
    return mMonitored.size();
}

// Returns copies, so the caller can try to open the banks without the lock. Banks that are not
// retried are left out, though GetMonitoredBankCount includes them.
std::vector<MonitoredBank> CmBankManager::GetMonitoredBanks() const {
    std::vector<MonitoredBank> banks;
    const CmScopedCriticalSectionLock lock(mLock);
    std::copy_if(mMonitored.begin(), mMonitored.end(), std::back_inserter(banks),
                 [](const MonitoredBank& monitored) { return monitored.retry; });
    return banks;
}

bool CmBankManager::IsBankAccessible(const CmDirectory& directory) const {
    // Works on copied entries, so mLock is not held here while the disk is asked.
    for (const BankEntry& entry : CopyBanks())
        if (entry.bank->IsAtDirectory(directory)) return IsAccessible(entry.bank->GetDirectory(), entry.bank.get());
    return IsAccessible(directory, nullptr);
}

// --- Questions to all banks ---

bool CmBankManager::IsSilent(const ImStorageBank& bank) const {
    {
        // The lock covers only the map; the event below is posted after its release. As one thread
        // alone can erase the entry, the answer is announced once.
        const CmScopedCriticalSectionLock lock(mSilentLock);
        const auto silent = mSilentBanks.find(&bank);
        if (silent == mSilentBanks.end()) return false;
        // A wait of zero seconds only polls, so a disk that still hangs does not hold up the
        // caller.
        if (silent->second.wait_for(std::chrono::seconds(0)) != std::future_status::ready) return true;
        mSilentBanks.erase(silent);
    }
    mEvents.PostEvent(bank.CreateEvent(SmEventId::DiskNotAnswering, SmSeverity::Info,
                                       "The disk of bank '" + bank.GetPath() + "' answers again."));
    return false;
}

// Parks the future of an overdue question in mSilentBanks, where IsSilent polls it in later
// rounds. A future from std::async waits in its destructor, so dropping it in AskBanks would block
// there until the disk answers.
void CmBankManager::NoteSilence(const ImStorageBank& bank, std::future<void> answer) const {
    {
        const CmScopedCriticalSectionLock lock(mSilentLock);
        // Another thread may have noticed it too. The destructor of its future would wait for the disk.
        if (!mSilentBanks.try_emplace(&bank, std::move(answer)).second) return;
    }
    mEvents.PostEvent(bank.CreateEvent(SmEventId::DiskNotAnswering, SmSeverity::Error,
                                       "The disk of bank '" + bank.GetPath() +
                                           "' does not answer. The bank's limits are not enforced until it does."));
}

// Starts a thread for each bank first and collects the answers afterwards, so the waits overlap:
// ten hanging disks cost about 2 seconds together, not 20. A bank that is silent, late or fails
// with CmError is missing from the result, so callers must not take the result for the full list.
template <class Answer>
std::vector<std::pair<CmBankManager::BankEntry, Answer>> CmBankManager::AskBanks(
    const std::function<Answer(const ImStorageBank&)>& question) const {
    struct SmAsked {
        BankEntry entry;
        std::shared_ptr<std::optional<Answer>> answer;
        std::future<void> done;
    };
    std::vector<SmAsked> asked;
    for (BankEntry& entry : CopyBanks()) {
        // Otherwise each call would leave one more thread hanging on the same disk.
        if (IsSilent(*entry.bank)) continue;
        // Shared with the task, which may write its answer long after this function has returned.
        auto answer = std::make_shared<std::optional<Answer>>();
        // Must exist before the thread starts, because on POSIX a new thread inherits the signal
        // mask of its creator.
        const NmThread::CmBlockedSignals blocked;
        // The task owns copies of all it uses, and its share in the bank keeps that alive even if
        // the disk hangs. With a deferred launch the question would never run, as wait_until does
        // not start it.
        std::future<void> done =
            std::async(std::launch::async, [question, answer, bank = entry.bank] { *answer = question(*bank); });
        asked.push_back({std::move(entry), std::move(answer), std::move(done)});
    }
    // One deadline for all. If the first disk uses up the 2 seconds, the others are still
    // collected if they are ready, since waiting for a past time only polls.
    const auto deadline = std::chrono::steady_clock::now() + Patience;
    std::vector<std::pair<BankEntry, Answer>> answers;
    for (SmAsked& each : asked) {
        if (each.done.wait_until(deadline) != std::future_status::ready) {
            // Moving the future out leaves an empty one behind, so destroying the list does not
            // wait for this disk.
            NoteSilence(*each.entry.bank, std::move(each.done));
            continue;
        }
        try {
            // Rethrows what the question threw. It must come before the answer is read, because
            // the optional is empty in that case.
            each.done.get();
            answers.emplace_back(std::move(each.entry), std::move(**each.answer));
        } catch (const CmError&) {
            // The others go on without this bank.
        }
    }
    return answers;
}

// A disk that gives no answer is left out rather than listed with 0 bytes, which would look like a
// full disk. The plain pointers outlast the entries because banks live until Clear.
std::vector<SmBankDiskSpace> CmBankManager::GetBanksWithVolumes() const {
    std::vector<SmBankDiskSpace> spaces;
    for (const auto& [entry, available] :
         AskBanks<std::uint64_t>([](const ImStorageBank& bank) { return bank.GetAvailableDiskSpace(); }))
        spaces.push_back({entry.bank.get(), entry.volumeName, available});
    return spaces;
}

// A silent disk yields no reason and so does not make its bank a lost one; only an answer that
// names a reason does.
std::vector<SmLostBank> CmBankManager::GetUnavailableBanks() const {
    std::vector<SmLostBank> banks;
    for (const auto& [entry, reason] : AskBanks<std::string>(GetReasonOfLoss)) {
        if (reason.empty()) continue;
        const ImStorageBank& bank = *entry.bank;
        // Holds what is needed to open the bank again. The readOnly flag tells how it is open now,
        // so a bank lost because its disk became read-only still has false here.
        banks.push_back({{.path = bank.GetPath(),
                          .alternateId = bank.GetName(),
                          .password = bank.GetMasterPassword(),
                          .value = entry.value,
                          .readOnly = !bank.IsWritable()},
                         reason});
    }
    return banks;
}

std::vector<SmBankStatus> CmBankManager::GetBankStatusList() const {
    std::vector<SmBankStatus> list;
    // Both lists are read under one lock, so they belong to the same moment.
    const CmScopedCriticalSectionLock lock(mLock);
    // An added bank that is not complete counts as opening, not as available.
    for (const BankEntry& entry : mBanks)
        list.push_back({.directory = entry.bank->GetDirectory(),
                        .alternateId = entry.bank->GetName(),
                        .opening = !entry.isComplete,
                        .available = entry.isComplete,
                        .attemptEnded = entry.isComplete});
    for (const MonitoredBank& each : mMonitored)
        list.push_back({.directory = each.info.path,
                        .alternateId = each.info.alternateId,
                        .opening = each.opening,
                        .hasError = each.hasError,
                        .attemptEnded = each.attemptEnded});
    return list;
}

}  // namespace NmDatabase
