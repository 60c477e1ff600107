// Runs work on several banks side by side, each on a thread of its own, so that a disk that does not answer holds up no
// other bank.
//
//     for (ImStorageBank* const bank : banks) (void)threads.Start(bank->GetDirectory(), [=] { Check(*bank); });
//     threads.Wait(std::chrono::seconds(2));
//
// Thread-safe, except that work must not wait for its own object. The destructor waits for all work. If work throws,
// the exception is logged.
#pragma once

#include <chrono>
#include <functional>
#include <future>
#include <map>
#include <vector>

#include "Database/Events/Logger.h"
#include "Primitives/File/Directory.h"
#include "Primitives/Lock/CriticalSection.h"

namespace NmDatabase {

// Whether a check of all banks returns while the work on some of them is still running.
enum class SmLateBanks { Leave, WaitFor };

// Late means that a call has waited in vain for the earlier work.
enum class SmWorkStart { Begun, StillBusy, Late, NoThread };

class CmBankThreads {
public:
    CmBankThreads(const char* name, ILogger& logger) : mName(name), mLogger(logger) {}
    ~CmBankThreads() { WaitForAll(); }
    CmBankThreads(const CmBankThreads&) = delete;
    CmBankThreads& operator=(const CmBankThreads&) = delete;

    // Does nothing if earlier work on the bank is still running, or if the system has no thread left.
    [[nodiscard]] SmWorkStart Start(const NmFile::CmDirectory& bank, std::function<void()> work);
    // Returns when the work that has been started has ended, or after the given time. Work that is not done by then is
    // late, and no further call waits for it.
    void Wait(std::chrono::milliseconds patience);
    void WaitForAll() const;
    void WaitFor(const NmFile::CmDirectory& bank) const;
    bool IsBusy() const { return !GetUnfinished(SmLateWork::Include).empty(); }

private:
    struct SmWork {
        std::shared_future<void> end;
        std::chrono::steady_clock::time_point begin;
        bool isLate = false;
    };
    enum class SmLateWork { Skip, Include };

    std::vector<std::shared_future<void>> GetUnfinished(SmLateWork late) const;

    const char* const mName;
    ILogger& mLogger;
    mutable NmThread::CmCriticalSection mLock;
    std::map<NmFile::CmDirectory, SmWork> mWork NM_GUARDED_BY(mLock);
};

}  // namespace NmDatabase
