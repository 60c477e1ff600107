// The link between the test drivers and the test program that loads them. See ScriptedDriver.h.
#pragma once

#include <bit>
#include <cstdint>
#include <span>
#include <type_traits>

namespace NmTesting {

enum class SmDriverFault { None, ThrowsOwnClass, ThrowsInt };

struct SmDriverCall {
    const char* name;
    std::span<const std::uint64_t> arguments;
    std::int32_t result = 1;
    SmDriverFault fault = SmDriverFault::None;  // The driver throws this in place of returning.

    template <class Pointer = const char*>
    Pointer GetPointer(std::size_t index) const {
        return reinterpret_cast<Pointer>(arguments[index]);
    }
    std::int32_t GetNumber(std::size_t index) const { return static_cast<std::int32_t>(arguments[index]); }
};

template <class Argument>
std::uint64_t ToDriverArgument(Argument argument) {
    if constexpr (std::is_integral_v<Argument>)
        return static_cast<std::uint64_t>(argument);
    else
        return std::bit_cast<std::uint64_t>(argument);
}

}  // namespace NmTesting

// The test program exports this function.
extern "C" __attribute__((visibility("default"))) void OnTestDriverCall(NmTesting::SmDriverCall& call);
