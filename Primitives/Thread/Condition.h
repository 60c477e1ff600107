// An event: threads wait until it is set. One with automatic reset lets a single wait through for each time that it
// is set; the other stays set until it is reset.
//
// Set releases the threads that wait at that moment, even if Reset follows at once. With automatic reset it releases
// one, in no order: a wait that begins just afterwards, even the setting thread's own, may take its place. The thread
// that a Set releases may destroy the event while that Set still runs. Events of one name share their state, within
// this process.
// To wait for several events, or for events and sockets, see MultiWait.h.
//
// Threads: that is what it is for. Failures: CmConditionVariableError, here only for a negative time span.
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

// The state of an event, which events of one name share.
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
    // True when it was set.
    bool Reset() {
        std::uint64_t state = mState.load(std::memory_order_acquire);
        if (!IsAlone(state) || !mState.compare_exchange_strong(state, state & ~SetBit)) return ResetForOthers();
        return (state & SetBit) != 0;
    }
    // Whether a wait would end now; it counts as that wait.
    bool Take() { return (mState.load(std::memory_order_acquire) & SetBit) && (!mAutoReset || Reset()); }
    // False when the deadline passed.
    bool Wait(const CmDeadline& deadline);
    int GetDescriptor();

private:
    struct SmMirror;

    // The lower half of the state is the word on which waiters sleep; the upper half counts them.
    // The releases between the flags and the count are, with automatic reset, the waiters that were let through and
    // have not left yet; else they number the Sets, so that a waiter sees one that was reset since.
    static constexpr std::uint64_t SetBit = 1, MirroredBit = 2, OneRelease = 4, ReleasesMask = 0xFFFFFFFC,
                                   OneWaiter = std::uint64_t{1} << 32;

    // Nobody waits and no mirror follows: a change of the set bit is all there is to do.
    static bool IsAlone(std::uint64_t state) { return state < OneWaiter && !(state & MirroredBit); }
    void SetForOthers();
    bool ResetForOthers();
    std::uint64_t AfterSet(std::uint64_t state) const;
    // Answers the bits that changed.
    template <class Next>
    std::uint64_t Change(Next next);

    std::atomic<std::uint64_t> mState;
    const bool mAutoReset;
    std::unique_ptr<SmMirror> mMirror;  // written once, before MirroredBit is set
};

class CmConditionOS {
public:
    virtual ~CmConditionOS();
    CmConditionOS(const CmConditionOS&) = delete;
    CmConditionOS& operator=(const CmConditionOS&) = delete;

    // A descriptor that is readable while the event is set, for poll. It stays the event's own; never read it.
    // Afterwards ask IsSet, which also lets an event with automatic reset know that somebody came through.
    int GetDescriptor() { return State().GetDescriptor(); }

protected:
    CmConditionOS(bool initiallySet, bool autoReset) : mOwn(initiallySet, autoReset) {}
    CmConditionOS(bool initiallySet, bool autoReset, const std::string& name);
    CmEventState& State() { return mNamed ? *mNamed : mOwn; }

private:
    CmEventState mOwn;
    std::shared_ptr<CmEventState> mNamed;  // null for an anonymous event
};

class CmCondition : public CmConditionOS {
public:
    CmCondition(bool initiallySet, bool autoReset) : CmConditionOS(initiallySet, autoReset) {}
    // Opens the event of exactly that name where there is one; the other arguments are then ignored.
    CmCondition(bool initiallySet, bool autoReset, const std::string& name)
        : CmConditionOS(initiallySet, autoReset, name) {}

    void Set() { State().Set(); }
    void Reset() { State().Reset(); }
    // Does not wait. True resets an event with automatic reset.
    [[nodiscard]] bool IsSet() { return State().Take(); }
    void Wait() { State().Wait(CmDeadline::Never()); }
    // Waits the span's whole milliseconds, without limit from 0xFFFFFFFF on; false on time-out. A negative span
    // throws code 9 over an integrity error.
    bool Wait(const NmTimeStamp::CmTimeSpan& span);
    bool WaitUntil(const CmDeadline& deadline) { return State().Wait(deadline); }
};

}  // namespace NmThread
