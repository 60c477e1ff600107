// An event that threads can wait for. An auto-reset event lets one wait through each time it is set. A manual-reset
// event stays set until it is reset.
//
// Set releases the threads that are waiting at that moment, even if Reset follows immediately. An auto-reset event
// releases only one, in no particular order, and a wait that begins just afterwards may take its place, even on the
// setting thread. A released thread may destroy the event while Set is still running. Events with the same name share
// their state within the process. To wait for several events, or for events and sockets, see MultiWait.h.
//
// Thread-safe. The only failure is CmConditionVariableError for a negative time span.
#pragma once

#include <atomic>
#include <cstdint>
#include <memory>
#include <string>

#include "Primitives/Error/Error.h"
#include "Primitives/Thread/Deadline.h"

namespace NmThread {

class CmConditionVariableError : public NmError::CmCodedError<CmConditionVariableError> {
public:
    enum SmCode : std::uint32_t { WaitForConditionVariable = 2, WaitForCondition = 9 };
    using CmCodedError::CmCodedError;
};

// The state of an event. Events with the same name share one.
class CmEventState {
public:
    CmEventState(bool initiallySet, bool autoReset);
    ~CmEventState();
    CmEventState(const CmEventState&) = delete;
    CmEventState& operator=(const CmEventState&) = delete;

    void Set() {
        std::uint64_t state = mState.load(std::memory_order_acquire);
        if (!IsAlone(state) || !mState.compare_exchange_strong(state, state | SetBit)) SetForOthers();
    }
    // Returns true if the event was set.
    bool Reset() {
        std::uint64_t state = mState.load(std::memory_order_acquire);
        if (!IsAlone(state) || !mState.compare_exchange_strong(state, state & ~SetBit)) return ResetForOthers();
        return (state & SetBit) != 0;
    }
    // Performs a wait without blocking, and returns whether it succeeded.
    bool Take() { return (mState.load(std::memory_order_acquire) & SetBit) && (!mAutoReset || Reset()); }
    // Returns false if the deadline passes.
    bool Wait(const CmDeadline& deadline);
    int GetDescriptor();

private:
    struct SmMirror;

    // The lower half of the state is the futex word, and the upper half counts the waiters. The bits between the flags
    // and that count are the releases. For an auto-reset event they count waiters that have been released but have not
    // returned yet. For a manual-reset event they count calls to Set, so a waiter notices a Set that was already reset.
    static constexpr std::uint64_t SetBit = 1, MirroredBit = 2, OneRelease = 4, ReleasesMask = 0xFFFFFFFC,
                                   OneWaiter = std::uint64_t{1} << 32;

    // Returns true if there is no waiter and no mirror descriptor, so that only the set bit has to change.
    static bool IsAlone(std::uint64_t state) { return state < OneWaiter && !(state & MirroredBit); }
    void SetForOthers();
    bool ResetForOthers();
    std::uint64_t AfterSet(std::uint64_t state) const;
    // Returns the bits that changed.
    template <class Next>
    std::uint64_t Change(Next next);

    std::atomic<std::uint64_t> mState;
    const bool mAutoReset;
    std::unique_ptr<SmMirror> mMirror;  // Written once, before MirroredBit is set.
};

class CmConditionOS {
public:
    virtual ~CmConditionOS();
    CmConditionOS(const CmConditionOS&) = delete;
    CmConditionOS& operator=(const CmConditionOS&) = delete;

    // Returns a descriptor for poll that is readable while the event is set. The event owns it; never read from it.
    // Call IsSet after poll returns, which also resets an auto-reset event.
    int GetDescriptor() { return State().GetDescriptor(); }

protected:
    CmConditionOS(bool initiallySet, bool autoReset) : mOwn(initiallySet, autoReset) {}
    CmConditionOS(bool initiallySet, bool autoReset, const std::string& name);
    CmEventState& State() { return mNamed ? *mNamed : mOwn; }

private:
    CmEventState mOwn;
    std::shared_ptr<CmEventState> mNamed;  // Null for an unnamed event.
};

class CmCondition : public CmConditionOS {
public:
    CmCondition(bool initiallySet, bool autoReset) : CmConditionOS(initiallySet, autoReset) {}
    // If an event with exactly that name exists, this opens it and ignores the other arguments.
    CmCondition(bool initiallySet, bool autoReset, const std::string& name)
        : CmConditionOS(initiallySet, autoReset, name) {}

    void Set() { State().Set(); }
    void Reset() { State().Reset(); }
    // Does not block. If it returns true, an auto-reset event is reset.
    [[nodiscard]] bool IsSet() { return State().Take(); }
    void Wait() { State().Wait(CmDeadline::Never()); }
    // Returns false on timeout. The span is truncated to milliseconds, and 0xFFFFFFFF or more means no limit. A
    // negative span throws CmConditionVariableError (WaitForCondition).
    bool Wait(const NmTimeStamp::CmTimeSpan& span);
    bool WaitUntil(const CmDeadline& deadline) { return State().Wait(deadline); }
};

}  // namespace NmThread
