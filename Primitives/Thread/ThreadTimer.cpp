/*
 * Runs one thread that waits out an interval, makes a call and repeats. Start, SetInterval and
 * Cancel change the settings under a lock, and Start and Cancel also set an event that ends the
 * current wait. The thread copies the settings before each wait, so it makes the call without
 * holding the lock.
 */
#include "Primitives/Thread/ThreadTimer.h"

#include <exception>

namespace NmThread {

CmThreadTimer::~CmThreadTimer() {
    try {
        Cancel();
    } catch (const std::exception&) {
    }
}

void CmThreadTimer::Start(const NmTimeStamp::CmTimeSpan& interval, void* argument) {
    try {
        {
            const CmScopedCriticalSectionLock lock(mLock);
            mSetting = {interval, argument, mSetting.starts + 1};
            if (mRuns && IsRunning(false)) {  // If PreThreadFunction threw, the thread has ended.
                mWake.Set();
                return;
            }
        }
        // Must happen without the lock, because a thread that is just ending still needs it.
        Join();                                         // The previous thread may have ended by itself.
        const CmScopedCriticalSectionLock lock(mLock);  // The new thread waits for this lock.
        mWake.Reset();
        Run(argument);
        mRuns = true;
    } catch (const NmError::CmError& error) {
        NM_THROW(CmThreadTimerError, "Error starting thread timer!", CmThreadTimerError::Start, error);
    }
}

void CmThreadTimer::SetInterval(const NmTimeStamp::CmTimeSpan& interval) {
    const CmScopedCriticalSectionLock lock(mLock);
    mSetting.interval = interval;
}

void CmThreadTimer::Cancel() {
    try {
        {
            const CmScopedCriticalSectionLock lock(mLock);
            // Cleared before the event is set. A thread woken earlier could still find true and
            // wait for another whole interval.
            mRuns = false;
        }
        mWake.Set();
        Join();
    } catch (const NmError::CmError& error) {
        NM_THROW(CmThreadTimerError, "Error canceling thread timer!", CmThreadTimerError::Cancel, error);
    }
}

bool CmThreadTimer::GetSetting(SmSetting& setting) {
    const CmScopedCriticalSectionLock lock(mLock);
    setting = mSetting;
    return mRuns;
}

bool CmThreadTimer::ThreadFunction(void*) {
    for (SmSetting setting; GetSetting(setting);) {
        if (mWake.WaitUntil(CmDeadline::After(setting.interval))) continue;  // Cancelled or restarted.
        bool goesOn;
        try {
            goesOn = mCallback != nullptr ? mCallback(setting.argument) : OnTimer(setting.argument);
        } catch (const std::exception&) {
            const CmScopedCriticalSectionLock lock(mLock);
            mRuns = false;
            throw;
        }
        const CmScopedCriticalSectionLock lock(mLock);
        // If Start raised the number from 1 to 2 during the call, the false belongs to start 1 and
        // is ignored.
        if (!goesOn && mSetting.starts == setting.starts) mRuns = false;
    }
    return false;
}

bool CmThreadTimer::OnTimer(void*) { return false; }

}  // namespace NmThread
