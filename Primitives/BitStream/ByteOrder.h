// Loads and stores integers at unaligned addresses in a given byte order. The caller guarantees that the bytes exist;
// use CmByteReader and CmByteWriter wherever that is not obvious. Nothing throws.
#pragma once

#include <bit>
#include <concepts>
#include <cstdint>
#include <cstring>

namespace NmBitStream {

// Converts between the machine's byte order and the given one.
template <std::endian Order, std::integral Number>
constexpr Number ConvertByteOrder(Number number) {
    static_assert(!std::same_as<Number, bool>, "Not every byte is a valid bool: read std::uint8_t instead");
    if constexpr (Order == std::endian::native || sizeof(Number) == 1)
        return number;
    else if constexpr (sizeof(Number) == 2)
        return static_cast<Number>(__builtin_bswap16(static_cast<std::uint16_t>(number)));
    else if constexpr (sizeof(Number) == 4)
        return static_cast<Number>(__builtin_bswap32(static_cast<std::uint32_t>(number)));
    else
        return static_cast<Number>(__builtin_bswap64(static_cast<std::uint64_t>(number)));
}

template <std::endian Order, std::integral Number>
Number Load(const void* bytes) {
    Number number;
    std::memcpy(&number, bytes, sizeof number);
    return ConvertByteOrder<Order>(number);
}

template <std::endian Order, std::integral Number>
void Store(void* bytes, Number number) {
    number = ConvertByteOrder<Order>(number);
    std::memcpy(bytes, &number, sizeof number);
}

}  // namespace NmBitStream
