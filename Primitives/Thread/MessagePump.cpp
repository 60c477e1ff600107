#include "Primitives/Thread/MessagePump.h"

#include <algorithm>
#include <exception>
#include <limits>
#include <memory>
#include <string>
#include <utility>

#include "Primitives/Thread/DebugLine.h"

namespace NmThread {
namespace {

constexpr char StoppedText[] = "Called function on stopped thread.";
constexpr std::uint32_t NoTag = 0xFFFFFFFF;
constexpr NmTimeStamp::CmTimeSpan Longest =
    NmTimeStamp::CmTimeSpan::FromTicks(std::numeric_limits<std::int64_t>::max());
// While a call waits for a wall-clock time, the pump checks the clock this often, because it is not notified when the
// clock is set.
constexpr NmTimeStamp::CmTimeSpan ClockInterval = NmTimeStamp::CmTimeSpan::FromSeconds(1);

// Returns the time until a delayed call is due. It is negative if the call is overdue.
NmTimeStamp::CmTimeSpan TimeUntil(const CmDeadline& due) { return due - CmDeadline::ExactlyAfter({}); }
NmTimeStamp::CmTimeSpan TimeUntil(const NmTimeStamp::CmTimeStamp& due) {
    const NmTimeStamp::CmTimeStamp now(NmTimeStamp::SmStampKind::Now);
    const NmTimeStamp::CmTimeSpan span = due - now;
    return due > now && span.IsNegative() ? Longest : span;  // The difference of distant time stamps overflows.
}
template <class Calls>
NmTimeStamp::CmTimeSpan TimeUntilFirst(const Calls& calls) {
    return calls.empty() ? Longest : TimeUntil(calls.begin()->first);
}

}  // namespace

CmMessagePump::~CmMessagePump() {
    try {
        Stop();
    } catch (const std::exception&) {
    }
}

void CmMessagePump::Start() {
    // Throws, since the thread is running. Locking mStartStop could deadlock with a Stop that waits for this call.
    if (IsCurrent()) Run(nullptr);
    const CmScopedCriticalSectionLock whole(mStartStop);
    const CmScopedPlainLock lock(mLock);  // The new thread takes this lock before its first call.
    Run(nullptr);
    mState = SmState::Open;
}

void CmMessagePump::Stop() {
    if (IsCurrent()) Join();  // Throws, because a thread cannot join itself.
    const CmScopedCriticalSectionLock whole(mStartStop);
    {
        const CmScopedPlainLock lock(mLock);
        mState = SmState::Stopped;
    }
    mWake.Signal();
    Join();
    DropCalls();
}

void CmMessagePump::DropCalls() {
    // Destroy the calls without the lock, because the destructors of captured objects may post.
    decltype(mCalls) calls;
    decltype(mCallsIn) callsIn;
    decltype(mCallsAt) callsAt;
    const CmScopedPlainLock lock(mLock);
    calls.swap(mCalls);
    callsIn.swap(mCallsIn);
    callsAt.swap(mCallsAt);
}

bool CmMessagePump::Post(Call call, std::uint32_t tag) {
    CmConditionVariable::CmWakeUps next;
    const CmScopedPlainLock lock(mLock);
    if (mState == SmState::Stopped) return false;
    if (mState == SmState::Broken) return true;
    mCalls.push_back({std::move(call), tag});
    next.Signal(mWake);
    return true;
}

void CmMessagePump::CallThread(Call call, std::uint32_t tag) {
    if (!Post(std::move(call), tag)) NM_THROW(CmThreadError, StoppedText, CmThreadError::Run);
}

void CmMessagePump::CallThreadAt(Call call, const NmTimeStamp::CmTimeStamp& due, std::uint32_t tag) {
    if (due <= NmTimeStamp::CmTimeStamp(NmTimeStamp::SmStampKind::Now)) {
        if (!Post(std::move(call), tag)) NM_THROW(CmThreadError, StoppedText, CmThreadError::Run);
        return;
    }
    std::size_t count;
    {
        CmConditionVariable::CmWakeUps next;
        const CmScopedPlainLock lock(mLock);
        if (mState == SmState::Stopped) NM_THROW(CmThreadError, StoppedText, CmThreadError::Run);
        if (mState == SmState::Broken) return;
        mCallsAt.emplace(due, SmCall{std::move(call), tag});
        count = mCallsAt.size() + mCallsIn.size();
        next.Signal(mWake);
    }
    if (count > 1) WriteDebugDetail("m_delayedCallBacks.size() = " + std::to_string(count));
}

void CmMessagePump::CallThreadIn(Call call, const NmTimeStamp::CmTimeSpan& delay, std::uint32_t tag) {
    if (delay <= NmTimeStamp::CmTimeSpan()) {
        if (!Post(std::move(call), tag)) NM_THROW(CmThreadError, StoppedText, CmThreadError::Run);
        return;
    }
    CmConditionVariable::CmWakeUps next;
    const CmScopedPlainLock lock(mLock);
    if (mState == SmState::Stopped) NM_THROW(CmThreadError, StoppedText, CmThreadError::Run);
    if (mState == SmState::Broken) return;
    mCallsIn.emplace(CmDeadline::ExactlyAfter(delay), SmCall{std::move(call), tag});
    next.Signal(mWake);
}

std::exception_ptr CmMessagePump::CallThreadBlocking(std::function<std::exception_ptr()> call) {
    std::exception_ptr result;
    bool ran = false;
    const auto run = [&] {
        ran = true;
        try {
            result = call();
        } catch (...) {
            result = std::current_exception();
        }
    };
    if (IsCurrent()) {
        run();
        return result;
    }
    CmCondition gone(false, false);
    // Set when the posted call is destroyed, after it has run or was dropped.
    std::shared_ptr<CmCondition> atEnd(&gone, [](CmCondition* event) { event->Set(); });
    if (!Post([&run, atEnd = std::move(atEnd)] { run(); }, NoTag))
        NM_THROW(CmThreadError, StoppedText, CmThreadError::Run);
    gone.Wait();
    return ran ? result : std::make_exception_ptr(CmThreadError(NM_LOCATION, StoppedText, CmThreadError::Run));
}

void CmMessagePump::RemoveCalls(std::uint32_t tag) {
    std::size_t left;  // Ends the loop even if the destructors of removed calls post new ones.
    {
        const CmScopedPlainLock lock(mLock);
        left = mCalls.size() + mCallsIn.size() + mCallsAt.size();
    }
    // They are removed one at a time, because a container for them would have to allocate memory.
    for (bool found = true; found && left > 0; --left) {
        Call removed;  // Destroyed after the lock is released.
        const CmScopedPlainLock lock(mLock);
        const auto removeFrom = [&](auto& calls, auto getCall) {
            const auto each =
                std::find_if(calls.begin(), calls.end(), [&](auto& entry) { return getCall(entry).tag == tag; });
            if (each == calls.end()) return false;
            removed = std::move(getCall(*each).call);
            calls.erase(each);
            return true;
        };
        const auto getDelayed = [](auto& entry) -> SmCall& { return entry.second; };
        found = removeFrom(mCalls, [](SmCall& call) -> SmCall& { return call; }) || removeFrom(mCallsIn, getDelayed) ||
                removeFrom(mCallsAt, getDelayed);
    }
}

bool CmMessagePump::TakeCall(Call& call) {
    const auto takeFirst = [&call](auto& delayed) {
        call = std::move(delayed.begin()->second.call);
        delayed.erase(delayed.begin());
    };
    const CmScopedPlainLock lock(mLock);
    while (mState != SmState::Stopped) {
        const NmTimeStamp::CmTimeSpan in = TimeUntilFirst(mCallsIn), at = TimeUntilFirst(mCallsAt),
                                      next = std::min(in, at);
        if (next <= NmTimeStamp::CmTimeSpan()) {
            in <= at ? takeFirst(mCallsIn) : takeFirst(mCallsAt);
            return true;
        }
        if (!mCalls.empty()) {
            call = std::move(mCalls.front().call);
            mCalls.pop_front();
            return true;
        }
        mWake.WaitUntil(mLock, CmDeadline::ExactlyAfter(mCallsAt.empty() ? next : std::min(next, ClockInterval)));
    }
    return false;
}

bool CmMessagePump::ThreadFunction(void*) {
    try {
        for (Call call; TakeCall(call); call = nullptr)
            if (call) call();
    } catch (const std::exception&) {
        {
            const CmScopedPlainLock lock(mLock);
            if (mState == SmState::Open) mState = SmState::Broken;
        }
        DropCalls();  // Other threads may be waiting for these calls.
        throw;
    }
    return true;
}

}  // namespace NmThread
