// The assertion of fuzz targets and benchmarks, which do not link GoogleTest. It is active in every build.
#pragma once

#include <cstdio>
#include <cstdlib>

namespace NmTesting {

// Prints where it was called and aborts, unless the condition holds.
inline void Require(bool condition, const char* what = "A check", const char* file = __builtin_FILE(),
                    int line = __builtin_LINE()) {
    if (condition) return;
    std::fprintf(stderr, "%s:%d: %s failed\n", file, line, what);
    std::abort();
}

}  // namespace NmTesting
