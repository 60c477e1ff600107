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

bool CmBankThreads::Start(const NmFile::CmDirectory& bank, std::function<void()> work) {
    const CmLock lock(mLock);
    SmWork& entry = mWork[bank];
    if (!HasEnded(entry.end)) return false;
    try {
        const NmThread::CmBlockedSignals blocked;
        auto end =
            std::async(std::launch::async, [this, work = std::move(work)] { RunAndLogFailure(mLogger, mName, work); });
        entry = {std::move(end), std::chrono::steady_clock::now()};
        return true;
    } catch (const std::system_error&) {
        return false;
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
    for (const std::shared_future<void>& end : GetUnfinished(SmLateWork::Skip))
        isLate |= end.wait_until(deadline) != std::future_status::ready;
    if (!isLate) return;
    const CmLock lock(mLock);
    for (auto& [bank, work] : mWork) work.isLate |= work.begin <= begin && !HasEnded(work.end);
}

void CmBankThreads::WaitForAll() const {
    for (const std::shared_future<void>& end : GetUnfinished(SmLateWork::Include)) end.wait();
}

}  // namespace NmDatabase
