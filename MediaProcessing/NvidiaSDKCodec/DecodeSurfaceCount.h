// How many decode surfaces a card needs for a stream. Thread-safe; any bytes are accepted.
#pragma once

#include <cstdint>
#include <optional>
#include <span>

#include "MediaProcessing/HardwareInformation/DecodingCodec.h"

namespace NmMediaProcessing {

// For streams without reference pictures, and for key frames that do not tell.
constexpr std::uint32_t LeastDecodeSurfaces = 2, DefaultDecodeSurfaces = 10;

// Returns the number of reference pictures plus 2, and at most 18. Returns nothing if an H.264 key frame has no
// readable sequence parameter set, or an H.265 key frame no video parameter set.
std::optional<std::uint32_t> GetDecodeSurfaceCount(NmHardwareInformation::SmDecodingCodec codec,
                                                   std::span<const std::uint8_t> keyFrame);

}  // namespace NmMediaProcessing
