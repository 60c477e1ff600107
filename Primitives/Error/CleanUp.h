// Runs a step of cleaning up that may fail, for example because there is no memory. A destructor must let no exception
// out, or the host's process ends.
#pragma once

#include <exception>
#include <utility>

namespace NmError {

template <class Step>
void CleanUpQuietly(Step&& step) noexcept {
    try {
        std::forward<Step>(step)();
    } catch (const std::exception&) {
        // Nobody could do anything about it.
    }
}

}  // namespace NmError
