// The thread class of the library. A derived class overrides the hooks, which run on the new thread in the order
// PreThreadFunction, ThreadFunction, PostThreadFunction; or a plain function is given, which runs instead of them.
//
// An NmError::CmError that leaves the body is written to std::cerr and ends only the thread; any other exception ends
// the process. A derived class must stop and join its thread in its own destructor: when the one of this class joins,
// the overridden hooks are gone.
//
// Threads: Run, Join and the destructor belong to the owner; IsRunning may be called by anybody.
// Failures: CmThreadError.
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

    // The hooks get the argument. Throws code 0 while there is a thread that was not joined.
    void Run(void* argument);
    // Waits for the end of the thread, which must be another one: else code 4. True when there is none.
    bool Join();
    // Whether a thread was started and not joined yet or, with startedOnly false, whether its work still goes on.
    bool IsRunning(bool startedOnly);

    static std::uint32_t GetCurrentThreadId();
    static void Sleep(std::uint32_t milliseconds);
    // Names the calling thread for debuggers, which see the first 15 bytes. Always true.
    static bool SetThreadName(const std::string& name);

protected:
    // Whether the caller runs on this object's thread.
    bool IsCurrent() const;

    // What throws here ends the thread at once and silently; neither of the other two runs then.
    virtual void PreThreadFunction(void* argument);
    // Runs after the body, however that ended. What throws here is dropped.
    virtual void PostThreadFunction(void* argument);
    // The body. Join returns its result, or false when it threw.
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
