// The two companding laws of ITU-T G.711. PCM is little-endian and 16 bits wide. Thread-safe; nothing throws.
#pragma once

#include <cstddef>
#include <cstdint>

namespace NmMediaProcessing {

// The values are the codec parameters of doc/packets.md.
enum class SmG711Law : std::uint16_t { MuLaw = 1, ALaw = 2 };

void ExpandG711(SmG711Law law, const std::uint8_t* codes, std::size_t count, std::uint8_t* pcm);
void CompressG711(SmG711Law law, const std::uint8_t* pcm, std::size_t count, std::uint8_t* codes);

}  // namespace NmMediaProcessing
