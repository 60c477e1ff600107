// The database's one retry policy, for file operations that may be blocked for a moment.
#pragma once

#include <functional>

namespace NmDatabase {

inline constexpr int DefaultAttempts = 5;

// Runs the step until it succeeds, sleeping 200 ms on the settable clock between attempts. The NmError::CmError of the
// last attempt propagates; any other exception propagates at once.
//
// Do not retry a sync: after a failure the system may drop the unwritten data and report success the second time.
void RetryWithDelay(const std::function<void()>& step, int attempts = DefaultAttempts);

}  // namespace NmDatabase
