#include "Primitives/Thread/ThreadTimer.h"

namespace NmThread {

CmThreadTimer::~CmThreadTimer() {
    try {
        Cancel();
    } catch (const NmError::CmError&) {
    }
}

void CmThreadTimer::Start(const NmTimeStamp::CmTimeSpan& interval, void* argument) {
    try {
        if (HasEnded()) Join();
        if (IsRunning(true)) NM_THROW(CmThreadError, "Error running thread!", 0);
        SetInterval(interval);
        mCancelled.Reset();
        {
            const CmScopedCriticalSectionLock call(mCall);
            mEnded = false;
        }
        Run(argument);
    } catch (const NmError::CmError& error) {
        NM_THROW(CmThreadTimerError, "Error starting thread timer!", 0, error);
    }
}

// Waits for a call in progress, since its answer may end the timer.
bool CmThreadTimer::HasEnded() {
    const CmScopedCriticalSectionLock call(mCall);
    return mEnded;
}

void CmThreadTimer::SetInterval(const NmTimeStamp::CmTimeSpan& interval) {
    const CmScopedCriticalSectionLock lock(mIntervalLock);
    mInterval = interval;
}

NmTimeStamp::CmTimeSpan CmThreadTimer::GetInterval() {
    const CmScopedCriticalSectionLock lock(mIntervalLock);
    return mInterval;
}

void CmThreadTimer::Cancel() {
    try {
        mCancelled.Set();
        Join();
    } catch (const NmError::CmError& error) {
        NM_THROW(CmThreadTimerError, "Error canceling thread timer!", 2, error);
    }
}

bool CmThreadTimer::ThreadFunction(void* argument) {
    while (!mCancelled.WaitUntil(CmDeadline::After(GetInterval()))) {
        const CmScopedCriticalSectionLock call(mCall);
        mEnded = true;  // unless the call answers otherwise
        mEnded = !(mCallback != nullptr ? mCallback(argument) : OnTimer(argument));
        if (mEnded) break;
    }
    return false;
}

bool CmThreadTimer::OnTimer(void*) { return false; }

}  // namespace NmThread
