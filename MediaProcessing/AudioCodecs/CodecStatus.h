// What the frame codecs and their adapters, CmUMCDecoder and CmUMCEncoder, exchange.
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>

namespace NmMediaProcessing {

enum class SmCodecStatus : std::int32_t {
    Success = 0,
    Refused = -899,        // The format is not supported.
    NotEnoughData = -996,  // The input does not hold a frame, or the output has no room for one.
    NotInitialized = -998,
    Failed = -999,
};

// A codec removes what it has read or written from the front of these.
using CmCodecInput = std::span<const std::uint8_t>;
using CmCodecOutput = std::span<std::uint8_t>;

// The size in bytes of the smallest unit that a codec handles.
struct SmFrameSizes {
    std::size_t pcm = 0;
    std::size_t coded = 0;  // The largest size, if it varies.
};

}  // namespace NmMediaProcessing
