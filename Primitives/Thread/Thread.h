// The library's thread class. Either override the hooks, which run on the new thread in the order PreThreadFunction,
// ThreadFunction, PostThreadFunction, or pass a plain function that runs instead.
//
// If the body throws a std::exception, the error is printed and only the thread ends. Any other exception ends the
// process. A derived class must stop and join the thread in its own destructor, because its overrides no
// longer exist when ~CmThread joins.
//
// Threads: only the owner may call Run, Join and the destructor. Any thread may call IsRunning. Failures:
// CmThreadError.
#pragma once

#include <pthread.h>

#include <atomic>
#include <cstdint>
#include <string>

#include "Primitives/Error/Error.h"
#include "Primitives/Thread/Condition.h"

namespace NmThread {

class CmThreadError : public NmError::CmCodedError<CmThreadError> {
public:
    enum SmCode : std::uint32_t {
        Run = 0,  // Starting a thread, or calling a message pump that has stopped.
        Join = 4,
    };
    using CmCodedError::CmCodedError;
};

class CmThreadOS {
public:
    virtual ~CmThreadOS() = default;

protected:
    CmThreadOS() = default;
    pthread_t mHandle{};
};

class CmThread : public CmThreadOS {
public:
    using Function = bool (*)(void* argument);

    explicit CmThread(Function function = nullptr) : mFunction(function) {}
    ~CmThread() override;
    CmThread(const CmThread&) = delete;
    CmThread& operator=(const CmThread&) = delete;

    // Starts the thread and passes the argument to the hooks. Throws if the previous thread has not been joined.
    void Run(void* argument);
    // Waits for the thread to end and returns its result, or true if none was started. Throws if the thread calls it
    // itself.
    bool Join();
    // If startedOnly is true, returns whether the thread was started and has not been joined. Otherwise returns whether
    // it is still working.
    bool IsRunning(bool startedOnly);

    // Returns whether the caller runs on a thread that this class has started, as the handlers of a host do.
    static bool IsCallerOnOne();
    static std::uint32_t GetCurrentThreadId();
    static void Sleep(std::uint32_t milliseconds);
    // Names the calling thread for debuggers, which show the first 15 bytes. Always returns true.
    static bool SetThreadName(const std::string& name);

protected:
    // Returns whether the caller is running on this object's thread.
    bool IsCurrent() const;

    // If this throws, the thread ends silently and the other two hooks do not run.
    virtual void PreThreadFunction(void* argument);
    // Runs after the body, even if the body threw. Exceptions from this hook are ignored.
    virtual void PostThreadFunction(void* argument);
    // The thread's body. Join returns its result, or false if it threw.
    virtual bool ThreadFunction(void* argument);

private:
    static void* ThreadProcedure(void* self);
    bool RunHooks();
    bool RunBody(Function function);

    const Function mFunction;
    void* mArgument = nullptr;
    std::atomic<bool> mStarted{false};
    CmCondition mFinished{false, false};
};

}  // namespace NmThread
