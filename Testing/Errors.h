// A helper for tests that expect a call to fail.
#pragma once

#include <cstdint>
#include <optional>

namespace NmTesting {

// Returns the code of the E that the call throws, or nothing if it does not throw. Other exceptions propagate.
template <class E, class Work>
std::optional<std::uint32_t> CodeOf(Work&& work) {
    try {
        work();
    } catch (const E& error) {
        return error.GetErrorCode();
    }
    return std::nullopt;
}

}  // namespace NmTesting
