// The start-code search that all codecs share. It is vectorized, and the only work that splitters do per byte.
//
// Thread-safe. Nothing throws.
#pragma once

#include <cstdint>
#include <span>

namespace NmBitStream {

// The three-byte patterns that can be searched for.
enum class SmStartCode {
    Prefix,       // 00 00 01: H.264, H.265 and MPEG-4.
    H263Picture,  // 00 00 followed by the bits 100000: H.263 and MPEG-4 short headers.
    Either,
    ThreeZeros  // No start code. Inside a unit of H.264 or H.265, no encoder writes them.
};

constexpr std::uint64_t StartCodeLength = 3;

// Returns the offset of the first start code at or after `from`, or the size of `bytes` if there is none.
std::uint64_t FindStartCode(std::span<const std::uint8_t> bytes, std::uint64_t from, SmStartCode kind);

// A NAL unit of an H.264 or H.265 Annex B byte stream, including its start code.
struct SmAnnexBUnit {
    std::uint64_t offset = 0;
    std::uint64_t size = 0;  // Zero if there is no unit.
};

// Returns the first unit at or after `from`. One zero byte before 00 00 01 is part of the start code; any further
// zero bytes stay with the preceding unit.
SmAnnexBUnit FindAnnexBUnit(std::span<const std::uint8_t> bytes, std::uint64_t from);

}  // namespace NmBitStream
