// A thread that calls OnTimer again and again: first one interval after Start, then each time one interval after the
// call before returned, until Cancel or until a call answers false.
//
// A derived class cancels in its own destructor. Threads: Start, Cancel and the destructor belong to the owner, who
// must not cancel from OnTimer; SetInterval may be called by anybody. Failures: CmThreadTimerError. An error that
// leaves OnTimer ends the timer.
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
    CmCondition mWake{false, true};  // set when there is news for the waiting thread
    CmCriticalSection mLock;         // never held during a call
};

class CmThreadTimer : public CmThread, public CmThreadTimerOS {
public:
    // The callback, when there is one, is called instead of OnTimer.
    explicit CmThreadTimer(Function callback = nullptr) : mCallback(callback) {}
    ~CmThreadTimer() override;

    // A negative interval never ends. A timer that runs already is started anew, whatever a call in progress answers.
    void Start(const NmTimeStamp::CmTimeSpan& interval, void* argument);
    // Counts from the next wait on.
    void SetInterval(const NmTimeStamp::CmTimeSpan& interval);
    // Ends the waiting at once, a call in progress when it returns. Nothing happens when no timer was started.
    void Cancel();

protected:
    bool ThreadFunction(void* argument) override;
    // False ends the timer, as the default does.
    virtual bool OnTimer(void* argument);

private:
    struct SmSetting {
        NmTimeStamp::CmTimeSpan interval;
        void* argument = nullptr;
        std::uint64_t starts = 0;  // tells one start from the next
    };

    // False when the timer was cancelled or has ended.
    bool GetSetting(SmSetting& setting);

    const Function mCallback;
    SmSetting mSetting NM_GUARDED_BY(mLock);
    bool mRuns NM_GUARDED_BY(mLock) = false;  // until it is cancelled or a call ends it
};

}  // namespace NmThread
