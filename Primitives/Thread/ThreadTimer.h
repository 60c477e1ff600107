// A thread that calls OnTimer repeatedly. The first call is one interval after Start, and each later call is one
// interval after the previous one returned. It stops on Cancel or when a call returns false.
//
// A derived class must call Cancel in its own destructor.
//
// Threads: only the owner may call Start, Cancel and the destructor, and Cancel must not be called from OnTimer. Any
// thread may call SetInterval. Failures: CmThreadTimerError. If OnTimer throws, the timer stops.
#pragma once

#include <cstdint>

#include "Primitives/Error/Error.h"
#include "Primitives/Lock/CriticalSection.h"
#include "Primitives/Thread/Condition.h"
#include "Primitives/Thread/Thread.h"

namespace NmThread {

class CmThreadTimerError : public NmError::CmCodedError<CmThreadTimerError> {
public:
    enum SmCode : std::uint32_t { Start = 0, Cancel = 2 };
    using CmCodedError::CmCodedError;
};

class CmThreadTimerOS {
public:
    virtual ~CmThreadTimerOS() = default;

protected:
    CmCondition mWake{false, true};  // Set when the waiting thread must look at the settings again.
    CmCriticalSection mLock;         // Never held during a callback.
};

class CmThreadTimer : public CmThread, public CmThreadTimerOS {
public:
    // If a callback is given, it is called instead of OnTimer.
    explicit CmThreadTimer(Function callback = nullptr) : mCallback(callback) {}
    ~CmThreadTimer() override;

    // A negative interval never expires. A running timer is restarted, regardless of what a call in progress returns.
    void Start(const NmTimeStamp::CmTimeSpan& interval, void* argument);
    // Takes effect with the next wait.
    void SetInterval(const NmTimeStamp::CmTimeSpan& interval);
    // Ends a wait immediately, or waits for a call in progress to return. Does nothing if the timer was not started.
    void Cancel();

protected:
    bool ThreadFunction(void* argument) override;
    // Returning false stops the timer. The default implementation returns false.
    virtual bool OnTimer(void* argument);

private:
    struct SmSetting {
        NmTimeStamp::CmTimeSpan interval;
        void* argument = nullptr;
        std::uint64_t starts = 0;  // Distinguishes one start from the next.
    };

    // Returns false if the timer was cancelled or has stopped.
    bool GetSetting(SmSetting& setting);

    const Function mCallback;
    SmSetting mSetting NM_GUARDED_BY(mLock);
    bool mRuns NM_GUARDED_BY(mLock) = false;  // True until it is cancelled or a call stops it.
};

}  // namespace NmThread
