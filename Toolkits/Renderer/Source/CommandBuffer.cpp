/*
 * Collects commands under one mutex and hands them out one at a time. Post looks up in a table of
 * type masks which waiting commands the new one removes, appends it and signals a waiting thread.
 * ExecuteNext and ReplayLastCommand pick their command under the lock and run it after releasing
 * it, so an action may itself post commands without a deadlock.
 */
#include "Toolkits/Renderer/Source/CommandBuffer.h"

#include <algorithm>
#include <utility>

namespace NmToolkit {
namespace {

using enum SmCommandType;
using NmThread::CmDeadline;
using NmThread::CmScopedMutexLock;

template <class... Types>
constexpr std::uint32_t MaskOf(Types... types) {
    return (static_cast<std::uint32_t>(types) | ...);
}

constexpr std::uint32_t ConnectionCommands = MaskOf(Connect, Disconnect);
constexpr std::uint32_t RelativeMoves = MaskOf(MoveNext, MovePrevious, MoveNextSequence, MovePreviousSequence);
constexpr std::uint32_t PlayCommands = MaskOf(DoPlayback, DoLive);
constexpr std::uint32_t ModeCommands = RelativeMoves | PlayCommands | MaskOf(MoveFirst, MoveLast, MoveTo);

// The first row that has the new command's type applies. Commands without a row supersede nothing.
constexpr struct {
    // The order of the rows matters for steps, which match the third and the fourth. The third
    // removes only playback and live, so MoveTo, MoveNext, MoveNext all stay. By the fourth, each
    // step would remove the one before it.
    std::uint32_t types, superseded;
} SupersedeRules[] = {
    {MaskOf(Disconnect), ~std::uint32_t{0}},
    {MaskOf(Connect), ConnectionCommands},
    {RelativeMoves, PlayCommands},
    {ModeCommands | MaskOf(ClearCache), ModeCommands},
    {MaskOf(UpdateRenderingParameters), MaskOf(UpdateRenderingParameters)},
    {MaskOf(SetImageSynchronizationTag), MaskOf(SetImageSynchronizationTag)},
    {MaskOf(SetDigitalZoomController), MaskOf(SetDigitalZoomController)},
};

bool IsOneOf(SmCommandType type, std::uint32_t mask) { return (MaskOf(type) & mask) != 0; }

std::uint32_t GetSupersededTypes(SmCommandType type) {
    for (const auto& rule : SupersedeRules)
        if (IsOneOf(type, rule.types)) return rule.superseded;
    return 0;
}

}  // namespace

bool IsRelativeMove(SmCommandType type) { return IsOneOf(type, RelativeMoves); }

void CmCommandBuffer::Post(SmCommandType type, std::function<void()> action) {
    const auto command = std::make_shared<SmCommand>(SmCommand{type, std::move(action)});
    const std::uint32_t superseded = GetSupersededTypes(type);
    const CmScopedMutexLock lock(mMutex);
    // Done before the new command is added, since many types supersede their own and it would
    // remove itself.
    std::erase_if(mQueue, [&](const CommandPtr& waiting) { return IsOneOf(waiting->type, superseded); });
    mQueue.push_back(command);
    // A mode stays remembered even if a later Disconnect removes it from the queue, so it can
    // still be replayed.
    if (IsOneOf(type, ModeCommands)) mLastModeCommand = command;
    mChanged.Signal();
}

void CmCommandBuffer::Interrupt() {
    const CmScopedMutexLock lock(mMutex);
    mIsInterrupted = true;
    mChanged.Signal();
}

void CmCommandBuffer::Stop() {
    const CmScopedMutexLock lock(mMutex);
    mIsStopped = true;
    mChanged.Signal();
}

bool CmCommandBuffer::IsStopped() const {
    const CmScopedMutexLock lock(mMutex);
    return mIsStopped;
}

bool CmCommandBuffer::HasMove(SmMoves which) const {
    const std::uint32_t types = which == SmMoves::All ? ModeCommands : ModeCommands & ~RelativeMoves;
    const CmScopedMutexLock lock(mMutex);
    return std::any_of(mQueue.begin(), mQueue.end(),
                       [&](const CommandPtr& command) { return IsOneOf(command->type, types); });
}

bool CmCommandBuffer::ShouldWake(SmWakeOn wakeOn) const {
    if (mIsStopped) return true;
    if (wakeOn == SmWakeOn::AnyCommand) return mIsInterrupted || !mQueue.empty();
    return wakeOn == SmWakeOn::ConnectionCommand &&
           std::any_of(mQueue.begin(), mQueue.end(),
                       [](const CommandPtr& command) { return IsOneOf(command->type, ConnectionCommands); });
}

bool CmCommandBuffer::Wait(std::int64_t milliseconds, SmWakeOn wakeOn) {
    // A zero wait returns false even if commands are waiting, and leaves a pending interruption
    // for the next wait.
    if (milliseconds == 0) return false;
    const CmDeadline deadline = CmDeadline::After(NmTimeStamp::CmTimeSpan::FromMilliseconds(milliseconds));
    const CmScopedMutexLock lock(mMutex);
    // The thread can wake for a command that does not count for this wait, so the condition is
    // checked again. The deadline is fixed, so such wakes do not prolong the wait.
    while (!ShouldWake(wakeOn) && mChanged.WaitUntil(mMutex, deadline)) {
    }
    const bool isWoken = ShouldWake(wakeOn);
    mIsInterrupted = false;
    return isWoken;
}

void CmCommandBuffer::ExecuteNext() {
    CommandPtr command;
    {
        const CmScopedMutexLock lock(mMutex);
        if (mQueue.empty() || mIsStopped) return;
        command = std::move(mQueue.front());
        mQueue.pop_front();
    }
    command->action();
}

void CmCommandBuffer::ReplayLastCommand() {
    CommandPtr command;
    {
        const CmScopedMutexLock lock(mMutex);
        // Post puts the same object in the queue and in mLastModeCommand, so comparing pointers is
        // enough. Before the first mode command the pointer is null and nothing runs.
        if (std::find(mQueue.begin(), mQueue.end(), mLastModeCommand) == mQueue.end()) command = mLastModeCommand;
    }
    if (command) command->action();
}

}  // namespace NmToolkit
