/*
 * Implements events on one 64-bit atomic state that holds the set bit, a count of releases, a bit
 * for the mirror and, topmost, the number of waiters. Wait() registers itself in the state and
 * sleeps on its lower half; setting the event grants releases there and wakes sleepers. Once
 * GetDescriptor() has been called, an eventfd follows the set bit so that poll() can watch it.
 * Named events share one state through a table of weak pointers.
 */
#include <sys/eventfd.h>

#include <bit>
#include <climits>
#include <map>

#include "Primitives/Lock/PlainLock.h"
#include "Primitives/Thread/Condition.h"
#include "Primitives/Thread/linux/Futex.h"

namespace NmThread {

static_assert(std::endian::native == std::endian::little, "the word to sleep on is the first half of the state");

// Makes the event's state visible to poll(). Once a mirror exists, the set bit only changes under the mirror's lock.
struct CmEventState::SmMirror {
    ~SmMirror() { close(descriptor); }
    void Show(bool set) {
        eventfd_t value;
        set ? eventfd_write(descriptor, 1) : eventfd_read(descriptor, &value);
    }

    const int descriptor = eventfd(0, EFD_CLOEXEC | EFD_NONBLOCK);
    CmPlainLock lock;
};

CmEventState::CmEventState(bool initiallySet, bool autoReset)
    : mState(initiallySet ? SetBit : 0), mAutoReset(autoReset) {}

CmEventState::~CmEventState() {
    // The Set that woke the destroying thread may still be using the mirror.
    if (mState.load(std::memory_order_acquire) & MirroredBit) const CmScopedPlainLock lock(mMirror->lock);
}

// Applies next atomically and returns the bits that changed. It may call next several times, so
// next must have no side effects. A failed exchange reloads the state, so a mirror that appears
// meanwhile ends the first loop.
template <class Next>
std::uint64_t CmEventState::Change(Next next) {
    std::uint64_t before = mState.load(std::memory_order_acquire);
    while (!(before & MirroredBit)) {
        const std::uint64_t after = next(before);
        if (mState.compare_exchange_weak(before, after)) return before ^ after;
    }
    SmMirror& mirror = *mMirror;
    const CmScopedPlainLock lock(mirror.lock);
    std::uint64_t after;
    do after = next(before);
    while (!mState.compare_exchange_weak(before, after));
    // Still under the lock, so the descriptor changes in the same order as the state.
    if ((before ^ after) & SetBit) mirror.Show((after & SetBit) != 0);
    return before ^ after;
}

std::uint64_t CmEventState::AfterSet(std::uint64_t state) const {
    const std::uint64_t waiters = state / OneWaiter, releases = (state & ReleasesMask) / OneRelease;
    // One release goes to one waiter, and the set bit is used only when none is left. With 2
    // waiters and 1 release, the next call makes it 2 releases, and the one after that sets the
    // bit.
    if (mAutoReset) return waiters > releases ? state + OneRelease : state | SetBit;
    // One step of the counter releases all present waiters, as each compares it with its value at
    // entry. They get away even if the event is reset before they run.
    if (waiters > 0 && !(state & SetBit))
        state = (state & ~ReleasesMask) | ((state + OneRelease) & ReleasesMask);  // The counter may wrap around.
    return state | SetBit;
}

void CmEventState::SetForOthers() {
    const void* const word = &mState;
    const int wakes = mAutoReset ? 1 : INT_MAX;
    const std::uint64_t changed = Change([this](std::uint64_t state) { return AfterSet(state); });
    // From here on, a released thread may already have destroyed this object.
    if (changed & ReleasesMask) FutexWake(word, wakes);
}

bool CmEventState::ResetForOthers() {
    return (Change([](std::uint64_t state) { return state & ~SetBit; }) & SetBit) != 0;
}

bool CmEventState::Wait(const CmDeadline& deadline) {
    std::uint64_t state;
    do {
        if (Take()) return true;
        if (deadline.IsOver()) return false;
        // Registering succeeds only if the state is unchanged since it was seen unset, so a Set in
        // between is not missed.
        state = mState.load(std::memory_order_acquire);
    } while ((state & SetBit) || !mState.compare_exchange_weak(state, state + OneWaiter));

    // With auto-reset, a waiter may take any pending release, so it compares with zero.
    const std::uint64_t atEntry = mAutoReset ? 0 : state & ReleasesMask;
    state += OneWaiter;
    for (bool inTime = true;;) {
        const bool released = (state & ReleasesMask) != atEntry;
        if (released || !inTime) {
            // Deregisters and uses up the release in one step. If the exchange fails, the new
            // state is examined again, so a release that arrives just after the timeout still
            // counts as success.
            const std::uint64_t left = state - OneWaiter - (released && mAutoReset ? OneRelease : 0);
            if (mState.compare_exchange_weak(state, left)) return released;
        } else {
            inTime = FutexWait(&mState, static_cast<std::uint32_t>(state), deadline);
            state = mState.load(std::memory_order_acquire);
        }
    }
}

int CmEventState::GetDescriptor() {
    if (!(mState.load(std::memory_order_acquire) & MirroredBit)) {
        static CmPlainLock creating;
        const CmScopedPlainLock lock(creating);
        // Another thread may have created the mirror while this one waited for the lock.
        if (!mMirror) {
            auto mirror = std::make_unique<SmMirror>();
            if (mirror->descriptor < 0) NM_THROW(NmError::CmSystemError, "Creating event handle failed!");
            mMirror = std::move(mirror);
            const CmScopedPlainLock mirrorLock(mMirror->lock);
            // The mirror's lock is held before the bit appears, so later changes wait until the
            // present state has been shown.
            if (mState.fetch_or(MirroredBit) & SetBit) mMirror->Show(true);
        }
    }
    return mMirror->descriptor;
}

namespace {

// The named events. An event exists as long as any object refers to it.
class CmNamedEvents {
public:
    std::shared_ptr<CmEventState> Open(const std::string& name, bool initiallySet, bool autoReset) {
        const CmScopedPlainLock lock(mLock);
        std::weak_ptr<CmEventState>& known = mEvents[name];
        std::shared_ptr<CmEventState> event = known.lock();
        // The two flags matter only for the first opener; later ones get the existing event as it
        // is.
        if (!event) known = event = std::make_shared<CmEventState>(initiallySet, autoReset);
        return event;
    }
    void RemoveUnused() {
        const CmScopedPlainLock lock(mLock);
        std::erase_if(mEvents, [](const auto& each) { return each.second.expired(); });
    }

private:
    CmPlainLock mLock;
    std::map<std::string, std::weak_ptr<CmEventState>> mEvents NM_GUARDED_BY(mLock);
};

CmNamedEvents& NamedEvents() {
    static CmNamedEvents* const events =
        new CmNamedEvents;  // Never freed, because static objects may use events until the process ends.
    return *events;
}

}  // namespace

CmConditionOS::CmConditionOS(bool initiallySet, bool autoReset, const std::string& name)
    : mOwn(false, false), mNamed(NamedEvents().Open(name, initiallySet, autoReset)) {}

CmConditionOS::~CmConditionOS() {
    if (!mNamed) return;
    // The own reference must go first, or the entry would not yet count as expired.
    mNamed.reset();
    NamedEvents().RemoveUnused();
}

bool CmCondition::Wait(const NmTimeStamp::CmTimeSpan& span) {
    try {
        return State().Wait(CmDeadline::Within(span));
    } catch (const NmError::CmError& error) {
        NM_THROW(CmConditionVariableError, "Error waiting for condition!", CmConditionVariableError::WaitForCondition,
                 error);
    }
}

}  // namespace NmThread
