// Reads and writes the 16-bit samples of a raw audio block, whose data pointer need not be aligned.
#pragma once

#include <cstddef>
#include <cstdint>

#include "Primitives/BitStream/ByteOrder.h"

namespace NmMediaProcessing {

inline constexpr std::size_t BytesPerSample16 = 2;

inline std::int16_t LoadSample(const std::uint8_t* samples, std::size_t index) {
    return NmBitStream::Load<std::endian::little, std::int16_t>(samples + index * BytesPerSample16);
}

inline void StoreSample(std::uint8_t* samples, std::size_t index, int value) {
    NmBitStream::Store<std::endian::little>(samples + index * BytesPerSample16, static_cast<std::int16_t>(value));
}

}  // namespace NmMediaProcessing
