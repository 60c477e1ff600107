// A thread that calls OnTimer again and again: first one interval after Start, then each time one interval after the
// call before returned, until Cancel or until a call answers false.
//
// A derived class cancels in its own destructor. Threads: Start, Cancel and the destructor belong to the owner, who
// must not call them from OnTimer; SetInterval may be called by anybody. Failures: CmThreadTimerError.
#pragma once

#include "Primitives/Error/Error.h"
#include "Primitives/Thread/Condition.h"
#include "Primitives/Thread/CriticalSection.h"
#include "Primitives/Thread/Thread.h"

namespace NmThread {

// Codes: 0 starting, 2 cancelling.
class CmThreadTimerError : public NmError::CmCodedError<CmThreadTimerError> {
    using CmCodedError::CmCodedError;
};

class CmThreadTimerOS {
public:
    virtual ~CmThreadTimerOS() = default;

protected:
    CmCondition mCancelled{false, false};
    CmCriticalSection mIntervalLock;
};

class CmThreadTimer : public CmThread, public CmThreadTimerOS {
public:
    // The callback, when there is one, is called instead of OnTimer.
    explicit CmThreadTimer(Function callback = nullptr) : mCallback(callback) {}
    ~CmThreadTimer() override;

    // A negative interval never ends. Throws code 0 while the timer runs; one that ended by itself can be started.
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
    bool HasEnded();
    NmTimeStamp::CmTimeSpan GetInterval();

    const Function mCallback;
    NmTimeStamp::CmTimeSpan mInterval NM_GUARDED_BY(mIntervalLock);
    CmCriticalSection mCall;                   // held from before a call until its answer is known
    bool mEnded NM_GUARDED_BY(mCall) = false;  // by itself
};

}  // namespace NmThread
