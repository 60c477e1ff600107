// Reads big-endian numbers and times from unaligned packet fields. The caller must have checked the bounds.
#pragma once

#include <bit>
#include <cstdint>
#include <cstring>

#include "Primitives/TimeStamp/TimeStamp.h"

namespace NmMediaProcessing {

// Converts between big-endian and native byte order, in either direction.
template <class T>
constexpr T SwapToNetwork(T value) {
    if constexpr (std::endian::native == std::endian::big || sizeof(T) == 1)
        return value;
    else if constexpr (sizeof(T) == 2)
        return __builtin_bswap16(value);
    else if constexpr (sizeof(T) == 4)
        return __builtin_bswap32(value);
    else
        return __builtin_bswap64(value);
}

template <class T>
T ReadNumber(const std::uint8_t* field) {
    T value;
    std::memcpy(&value, field, sizeof(T));
    return SwapToNetwork(value);
}

// Converts milliseconds since 1970, where earlier times have wrapped around. A time out of range becomes 1970.
constexpr NmTimeStamp::CmTimeStamp ToTimeStamp(std::uint64_t milliseconds) {
    // The result is built from ticks, because the constructor that takes milliseconds can throw.
    constexpr std::uint64_t ticks = NmTimeStamp::CmTimeSpan::TicksPerMillisecond;
    constexpr std::uint64_t from1601To1970 = NmTimeStamp::CmTimeStamp().GetTicks() / ticks;
    const std::uint64_t since1601 = milliseconds + from1601To1970;
    return since1601 > UINT64_MAX / ticks ? NmTimeStamp::CmTimeStamp()
                                          : NmTimeStamp::CmTimeStamp::FromTicks(since1601 * ticks);
}

}  // namespace NmMediaProcessing
