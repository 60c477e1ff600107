// A thread that runs calls posted by other threads, one at a time. Immediate calls run in the order in which they were
// posted. Delayed calls take priority once they are due.
//
// Each call has a tag by which it can be removed. Calls that are posted before Start are queued; posting after Stop
// throws.
//
// Threads: any thread may post, remove and stop, except that a call on the pump cannot stop it. Failures: CmThreadError
// (Run) on a stopped pump. If a call throws, the thread ends and the pump runs nothing until it is stopped and started
// again.
#pragma once

#include <cstdint>
#include <deque>
#include <exception>
#include <functional>
#include <map>

#include "Primitives/Lock/CriticalSection.h"
#include "Primitives/Lock/PlainLock.h"
#include "Primitives/Thread/ConditionVariable.h"
#include "Primitives/Thread/Deadline.h"
#include "Primitives/Thread/Thread.h"
#include "Primitives/TimeStamp/TimeStamp.h"

namespace NmThread {

class CmMessagePump : public CmThread {
public:
    using Call = std::function<void()>;

    CmMessagePump() = default;
    ~CmMessagePump() override;

    void Start();
    // Returns when the thread has ended, even with several concurrent callers. Queued calls are dropped.
    void Stop();

    void CallThread(Call call, std::uint32_t tag);
    // Runs the call at a wall clock time, at most a second late if the clock is set forward. A call that is already due
    // is treated as an immediate call.
    void CallThreadAt(Call call, const NmTimeStamp::CmTimeStamp& due, std::uint32_t tag);
    void CallThreadIn(Call call, const NmTimeStamp::CmTimeSpan& delay, std::uint32_t tag);
    // Runs the call on the pump and waits for it. On the pump's own thread, it runs directly. Returns the call's result
    // or the exception that it threw, or a CmThreadError (Run) if the call was dropped.
    std::exception_ptr CallThreadBlocking(std::function<std::exception_ptr()> call);
    // Removes the queued and delayed calls with that tag. A call that is already running is not affected. Allocates
    // nothing, so that it can clean up after std::bad_alloc.
    void RemoveCalls(std::uint32_t tag);

protected:
    bool ThreadFunction(void* argument) override;

private:
    struct SmCall {
        Call call;
        std::uint32_t tag;
    };

    enum class SmState {
        Open,     // Calls are queued.
        Stopped,  // Posting throws.
        Broken    // An exception ended the thread. Calls are dropped until the next Start.
    };

    // Returns false if the pump is stopped.
    bool Post(Call call, std::uint32_t tag);
    bool TakeCall(Call& call);
    void DropCalls();

    CmCriticalSection mStartStop;  // Held until the thread has started or ended.
    CmPlainLock mLock;
    CmConditionVariable mWake;  // Only the pump's thread waits on this.
    SmState mState NM_GUARDED_BY(mLock) = SmState::Open;
    std::deque<SmCall> mCalls NM_GUARDED_BY(mLock);
    std::multimap<CmDeadline, SmCall> mCallsIn NM_GUARDED_BY(mLock);
    std::multimap<NmTimeStamp::CmTimeStamp, SmCall> mCallsAt NM_GUARDED_BY(mLock);
};

}  // namespace NmThread
