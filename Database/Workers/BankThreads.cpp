/*
 * Keeps one entry per bank with the future of its latest work, and judges by that future whether
 * new work may begin. Start replaces an entry only when its work has ended, so no bank has two
 * pieces of work at once. The waiting functions copy futures under the lock and wait without it,
 * so a stuck bank does not block Start for the others.
 */
#include "Database/Workers/BankThreads.h"

#include <system_error>
#include <utility>

#include "Database/Workers/WorkerSupport.h"
#include "Primitives/Thread/Signals.h"

namespace NmDatabase {
namespace {

using CmLock = NmThread::CmScopedCriticalSectionLock;

bool HasEnded(const std::shared_future<void>& work) {
    return !work.valid() || work.wait_for(std::chrono::seconds(0)) == std::future_status::ready;
}

}  // namespace

SmWorkStart CmBankThreads::Start(const NmFile::CmDirectory& bank, std::function<void()> work) {
    const CmLock lock(mLock);
    SmWork& entry = mWork[bank];
    if (!HasEnded(entry.end)) return entry.isLate ? SmWorkStart::Late : SmWorkStart::StillBusy;
    try {
        const NmThread::CmBlockedSignals blocked;
        auto end =
            std::async(std::launch::async, [this, work = std::move(work)] { RunAndLogFailure(mLogger, mName, work); });
        // The new entry also clears isLate. The old future has ended or is invalid, so dropping it
        // here does not block, as the last future of a running std::async would.
        entry = {std::move(end), std::chrono::steady_clock::now()};
        return SmWorkStart::Begun;
    } catch (const std::system_error&) {
        return SmWorkStart::NoThread;
    }
}

std::vector<std::shared_future<void>> CmBankThreads::GetUnfinished(SmLateWork late) const {
    std::vector<std::shared_future<void>> unfinished;
    const CmLock lock(mLock);
    for (const auto& [bank, work] : mWork)
        if (!HasEnded(work.end) && (late == SmLateWork::Include || !work.isLate)) unfinished.push_back(work.end);
    return unfinished;
}

void CmBankThreads::Wait(std::chrono::milliseconds patience) {
    const auto begin = std::chrono::steady_clock::now(), deadline = begin + patience;
    bool isLate = false;
    // All futures share one deadline: with a patience of 2 s, three stuck banks cost 2 s, not 6.
    for (const std::shared_future<void>& end : GetUnfinished(SmLateWork::Skip))
        isLate |= end.wait_until(deadline) != std::future_status::ready;
    if (!isLate) return;
    const CmLock lock(mLock);
    // Work that another thread began after this call did has not had the full patience, so it is
    // not marked.
    for (auto& [bank, work] : mWork) work.isLate |= work.begin <= begin && !HasEnded(work.end);
}

void CmBankThreads::WaitForAll() const {
    for (const std::shared_future<void>& end : GetUnfinished(SmLateWork::Include)) end.wait();
}

void CmBankThreads::WaitFor(const NmFile::CmDirectory& bank) const {
    std::shared_future<void> end;
    {
        const CmLock lock(mLock);
        if (const auto work = mWork.find(bank); work != mWork.end()) end = work->second.end;
    }
    if (end.valid()) end.wait();
}

}  // namespace NmDatabase
