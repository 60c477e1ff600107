// The host's requests to one source, waiting for the source's thread.
//
// A new command removes the waiting ones that it makes pointless, so a burst of requests collapses. The buffer also
// remembers the last command that chose a mode, which is replayed after a reconnection.
//
// Threads: any thread may call Post, Interrupt, Stop and IsStopped; the rest is for the source's thread. Commands run
// without the lock, and their errors pass through.
#pragma once

#include <cstdint>
#include <deque>
#include <functional>
#include <memory>

#include "Primitives/Thread/ConditionVariable.h"
#include "Primitives/Thread/Mutex.h"

namespace NmToolkit {

enum class SmCommandType : std::uint32_t {
    UpdateConfiguration = 0x1,
    UpdateConfigurationList = 0x2,
    UpdateRenderingParameters = 0x4,
    Connect = 0x8,
    Disconnect = 0x10,
    MoveFirst = 0x20,
    MoveLast = 0x40,
    MoveNext = 0x80,
    MovePrevious = 0x100,
    MoveNextSequence = 0x200,
    MovePreviousSequence = 0x400,
    MoveTo = 0x800,
    DoPlayback = 0x1000,
    DoLive = 0x2000,
    ClearCache = 0x4000,
    SetImageSynchronizationTag = 0x8000,
    ResetDecoder = 0x10000,
    SetDigitalZoomController = 0x20000,
};

// Returns true for the moves whose target depends on the current position.
bool IsRelativeMove(SmCommandType type);

enum class SmMoves { All, ToNewPosition };

class CmCommandBuffer {
public:
    // What ends a wait before its time. Stop always does.
    enum class SmWakeOn { AnyCommand, ConnectionCommand, StopOnly };

    void Post(SmCommandType type, std::function<void()> action);
    // Ends the current wait for any command, or else the next one.
    void Interrupt();
    // Ends all waits, now and later.
    void Stop();
    bool IsStopped() const;
    // Returns whether a move or a change of mode waits. Moves that start from the current position may not count.
    bool HasMove(SmMoves which) const;

    // A negative time means no limit. Returns false if the time has passed.
    bool Wait(std::int64_t milliseconds, SmWakeOn wakeOn);
    void ExecuteNext();
    // Does nothing if that command is still waiting, since it would otherwise run twice.
    void ReplayLastCommand();

private:
    struct SmCommand {
        SmCommandType type;
        std::function<void()> action;
    };
    using CommandPtr = std::shared_ptr<SmCommand>;

    bool ShouldWake(SmWakeOn wakeOn) const NM_REQUIRES(mMutex);

    mutable NmThread::CmMutex mMutex;
    NmThread::CmConditionVariable mChanged;
    std::deque<CommandPtr> mQueue NM_GUARDED_BY(mMutex);  // The oldest first.
    CommandPtr mLastModeCommand NM_GUARDED_BY(mMutex);
    bool mIsInterrupted NM_GUARDED_BY(mMutex) = false;
    bool mIsStopped NM_GUARDED_BY(mMutex) = false;
};

}  // namespace NmToolkit
