// Runs a step whose failure must not end what the caller does: one of cleaning up, in a destructor, or on behalf of a
// host's or plug-in's object. Returns true if it succeeded. The handler runs while the exception is being handled.
#pragma once

#include <utility>

namespace NmError {

template <class Step, class Handler>
bool Attempt(Step&& step, Handler&& onError) noexcept {
    try {
        std::forward<Step>(step)();
        return true;
    } catch (...) {
        std::forward<Handler>(onError)();
        return false;
    }
}

template <class Step>
bool Attempt(Step&& step) noexcept {
    return Attempt(std::forward<Step>(step), [] {});
}

}  // namespace NmError
