// What went wrong in a call, for tests that expect it to fail.
#pragma once

#include <cstdint>
#include <optional>

namespace NmTesting {

// The code of the error of class E that the call throws; nothing when it throws none. Others pass through.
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
