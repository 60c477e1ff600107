// Interrupts a call into a toolkit that may not have begun yet.
//
// A source discards a Break that arrives just before Connect, StartLiveStream or StopLiveStream. A single Break
// followed by a join can therefore hang. These functions repeat the Break until the call or thread has ended. Set the
// worker's own stop flag first, so that it does not begin another call.
//
// The last Break may still be pending in the toolkit afterwards. The pauses between attempts use the system's clock,
// so they also end while a test holds the settable clock still.
//
// Threads: any thread but the one that is to be interrupted. Do not hold a lock that the other thread needs in order to
// finish. Failures: only those of the callbacks and of CmThread::Join.
#pragma once

#include <Ostrakit/Toolkit.h>

#include <functional>

#include "Primitives/Thread/Thread.h"

namespace NmToolkit {

// Calls sendBreak until hasEnded returns true, and not at all if it is true already. Use this overload if the toolkit
// can be replaced meanwhile, or to interrupt several toolkits at once.
void BreakUntil(const std::function<void()>& sendBreak, const std::function<bool()>& hasEnded);

inline void BreakUntil(ImToolkit& toolkit, const std::function<bool()>& hasEnded) {
    BreakUntil([&] { toolkit.Break(); }, hasEnded);
}

// Interrupts the toolkit until the thread has ended, and returns the result of joining it.
inline bool BreakAndJoin(ImToolkit& toolkit, NmThread::CmThread& thread) {
    BreakUntil(toolkit, [&] { return !thread.IsRunning(/*startedOnly=*/false); });
    return thread.Join();
}

}  // namespace NmToolkit
