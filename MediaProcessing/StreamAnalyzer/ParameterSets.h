// Finds the parameter sets that a decoder needs before a key picture: those of H.264 and H.265, and the headers of
// MPEG-2 and MPEG-4. Many cameras send them before each key picture, and some only once.
//
// Thread-safe. Any bytes are accepted.
#pragma once

#include <cstdint>
#include <span>
#include <vector>

namespace NmMediaProcessing {

struct SmParameterSets {
    // Returns true for a picture that cannot be decoded without the parameter sets of an earlier one.
    bool AreMissing() const { return hasPicture && !areComplete; }

    bool hasPicture = false;
    bool areComplete = false;           // Always true for codecs that need none.
    std::vector<std::uint8_t> content;  // With start codes.
};

// The codec is an SmVideoCodec value, and the payload is that of a key frame.
SmParameterSets ReadParameterSets(std::uint32_t codec, std::span<const std::uint8_t> payload);

}  // namespace NmMediaProcessing
