// A thread that runs calls handed to it by others, one at a time: those to run as soon as possible in the order in
// which they were posted, and delayed ones before them once they are due.
//
// Each call carries a tag by which it can be withdrawn. Before Start, calls are queued; after Stop, posting throws.
//
// Threads: anybody may post, withdraw and stop; a call on the pump cannot stop it.
// Failures: CmThreadError code 0 on a stopped pump. An exception that leaves a call ends the thread; the pump then
// runs nothing until it is stopped and started again.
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
    // Returns when the thread has ended, for every caller. What was still queued is dropped.
    void Stop();

    void CallThread(Call call, std::uint32_t tag);
    // Runs at that time of the wall clock, at most a second late when that is set forward; what is due already counts
    // as a plain call.
    void CallThreadAt(Call call, const NmTimeStamp::CmTimeStamp& due, std::uint32_t tag);
    void CallThreadIn(Call call, const NmTimeStamp::CmTimeSpan& delay, std::uint32_t tag);
    // Runs the call on the pump and waits for it; a call on the pump itself runs in place. Answers what the call
    // returned, or the exception that left it; CmThreadError code 0 when it was dropped before it ran.
    std::exception_ptr CallThreadBlocking(std::function<std::exception_ptr()> call);
    // Withdraws the queued and delayed calls with that tag. One that already runs is not affected.
    void RemoveCalls(std::uint32_t tag);

protected:
    bool ThreadFunction(void* argument) override;

private:
    struct SmCall {
        Call call;
        std::uint32_t tag;
    };

    enum class SmState {
        Open,     // calls are queued
        Stopped,  // posting throws
        Broken    // an exception ended the thread: calls are dropped, since none can run before the next Start
    };

    // False when the pump is stopped.
    bool Post(Call call, std::uint32_t tag);
    bool TakeCall(Call& call);
    void DropCalls();

    CmCriticalSection mStartStop;  // held until the thread has started or ended
    CmPlainLock mLock;
    CmConditionVariable mWake;  // for the pump's thread alone
    SmState mState NM_GUARDED_BY(mLock) = SmState::Open;
    std::deque<SmCall> mCalls NM_GUARDED_BY(mLock);
    std::multimap<CmDeadline, SmCall> mCallsIn NM_GUARDED_BY(mLock);
    std::multimap<NmTimeStamp::CmTimeStamp, SmCall> mCallsAt NM_GUARDED_BY(mLock);
};

}  // namespace NmThread
