/*
 * Runs either a given function or the overridable hooks on a POSIX thread. Run() starts
 * ThreadProcedure, which notes its object in a thread-local pointer, runs the body and then sets
 * mFinished. Join() waits for the end, fetches the result and clears mStarted, after which Run()
 * may be called again. Errors in the body are printed and become a false result.
 */
#include <sched.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <exception>

#include "Primitives/Clock/Clock.h"
#include "Primitives/Error/Print.h"
#include "Primitives/Thread/Signals.h"
#include "Primitives/Thread/Thread.h"

namespace NmThread {
namespace {

// The CmThread object of the current thread, or null.
constinit thread_local const CmThread* currentThread = nullptr;

}  // namespace

CmThread::~CmThread() {
    try {
        // Waits without a limit for a thread that still runs. Errors are dropped, because a
        // destructor must not throw.
        Join();
    } catch (const std::exception&) {
    }
}

void CmThread::PreThreadFunction(void*) {}
void CmThread::PostThreadFunction(void*) {}
bool CmThread::ThreadFunction(void*) { return true; }

void CmThread::Run(void* argument) {
    if (mStarted) NM_THROW(CmThreadError, "Error running thread!", CmThreadError::Run);
    mArgument = argument;
    mFinished.Reset();
    mStarted = true;
    // The new thread inherits this mask, so signals sent to the process go to other threads. The
    // caller's own mask returns at the end of the scope.
    const CmBlockedSignals blocked;
    if (pthread_create(&mHandle, nullptr, ThreadProcedure, this) != 0) {
        mStarted = false;
        NM_THROW(CmThreadError, "Error running thread!", CmThreadError::Run);
    }
}

void* CmThread::ThreadProcedure(void* self) {
    auto* const thread = static_cast<CmThread*>(self);
    currentThread = thread;
    const bool result = thread->mFunction != nullptr ? thread->RunBody(thread->mFunction) : thread->RunHooks();
    thread->mFinished.Set();
    // Join() only tests this pointer for null, so it carries the bool.
    return result ? self : nullptr;
}

bool CmThread::RunHooks() {
    try {
        PreThreadFunction(mArgument);
    } catch (const std::exception&) {
        // After a failed start hook, neither the body nor PostThreadFunction runs.
        return false;
    }
    const bool result = RunBody(nullptr);
    try {
        PostThreadFunction(mArgument);
    } catch (const std::exception&) {
    }
    return result;
}

bool CmThread::RunBody(Function function) {
    try {
        try {
            return function != nullptr ? function(mArgument) : ThreadFunction(mArgument);
        } catch (const NmError::CmError& error) {
            NmError::PrintToError(error.GetDescription());
        } catch (const std::exception& error) {
            NmError::PrintToError(std::string("A thread ended with an unexpected error: ") + error.what());
        }
    } catch (const std::exception&) {
        // There is no memory for the description.
    }
    return false;
}

bool CmThread::Join() {
    if (!mStarted) return true;
    void* result = nullptr;
    // A thread that joined itself would wait for its own end. pthread_join returns its error
    // instead of setting errno, so it is stored there. After a failure mStarted stays true.
    errno = IsCurrent() ? EDEADLK : pthread_join(mHandle, &result);
    if (errno != 0)
        NM_THROW(CmThreadError, "Error joining thread!", CmThreadError::Join, NmError::CmSystemError(NM_LOCATION, ""));
    mStarted = false;
    return result != nullptr;
}

bool CmThread::IsCurrent() const { return currentThread == this; }

bool CmThread::IsCallerOnOne() { return currentThread != nullptr; }

// With startedOnly, a thread that has finished still counts until it is joined.
bool CmThread::IsRunning(bool startedOnly) { return mStarted && (startedOnly || !mFinished.IsSet()); }

std::uint32_t CmThread::GetCurrentThreadId() {
    // Cached, because every log entry needs it.
    static thread_local pid_t id = 0;
    // A forked child copies the cached id although its thread has a new one, so the handler clears
    // it.
    [[maybe_unused]] static const int forgottenByChildren = pthread_atfork(nullptr, nullptr, [] { id = 0; });
    if (id == 0) id = gettid();
    return static_cast<std::uint32_t>(id);
}

void CmThread::Sleep(std::uint32_t milliseconds) {
    if (milliseconds == 0) {
        sched_yield();
        return;
    }
    CmClock::Sleep(std::chrono::milliseconds(milliseconds));
}

bool CmThread::SetThreadName(const std::string& name) {
    // Linux allows 15 bytes and a terminator. With 14 ASCII letters before a two-byte character,
    // byte 15 is a continuation byte, so the length drops to 14.
    std::size_t length = std::min<std::size_t>(name.size(), 15);
    // Do not cut a UTF-8 character in half.
    while (length > 0 && length < name.size() && (name[length] & 0xC0) == 0x80) --length;
    pthread_setname_np(pthread_self(), name.substr(0, length).c_str());
    return true;
}

}  // namespace NmThread
