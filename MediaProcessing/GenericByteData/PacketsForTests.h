// Builds packets byte by byte for tests, independent of the classes under test.
#pragma once

#include <cstdint>
#include <initializer_list>
#include <vector>

namespace NmMediaProcessing {

using Bytes = std::vector<std::uint8_t>;

// A big-endian number of this many bytes.
struct SmNumber {
    // From 1 to 8. The bytes above this width are cut off.
    int width;
    std::uint64_t value;
};

// Writes the highest byte of each field first. {2, 0x10} becomes 00 10, and {2, 0x12345} becomes
// 23 45. `rest` follows unchanged.
inline Bytes Join(std::initializer_list<SmNumber> fields, const Bytes& rest = {}) {
    Bytes bytes;
    for (const SmNumber& field : fields)
        for (int shift = 8 * (field.width - 1); shift >= 0; shift -= 8)
            bytes.push_back(static_cast<std::uint8_t>(field.value >> shift));
    bytes.insert(bytes.end(), rest.begin(), rest.end());
    return bytes;
}

inline Bytes operator+(Bytes left, const Bytes& right) {
    left.insert(left.end(), right.begin(), right.end());
    return left;
}

// The fields add up to 32 bytes. The length field counts them too, so the default payload of one
// byte gives 33.
inline Bytes VideoPacket(std::uint64_t codec, std::uint64_t number, std::uint64_t flags, const Bytes& payload = {7}) {
    return Join(
        {{2, 0x10}, {4, 32 + payload.size()}, {2, codec}, {2, number}, {2, flags}, {8, 1000}, {8, 2000}, {4, 0}},
        payload);
}

// Here the header has 42 bytes, again counted in the length field.
inline Bytes AudioPacket(std::uint64_t samples, std::uint64_t rate, const Bytes& payload = {8}) {
    return Join({{2, 0x20},
                 {4, 42 + payload.size()},
                 {2, 1},
                 {2, 5},
                 {2, 0},
                 {8, 3000},
                 {4, samples},
                 {1, 2},
                 {1, 16},
                 {4, rate},
                 {2, 9},
                 {8, 0},
                 {2, 0}},
                payload);
}

// Unlike in the packets above, the length field counts only the payload, without the 36 bytes
// before it.
inline Bytes Block(std::uint64_t type, std::uint64_t flags, std::uint64_t begin, std::uint64_t end,
                   std::uint64_t images, const Bytes& payload = {9}) {
    return Join({{2, type},
                 {2, 0},
                 {4, flags},
                 {4, payload.size()},
                 {8, begin},
                 {8, end},
                 {2, 640},
                 {2, 480},
                 {2, 3},
                 {2, images}},
                payload);
}

// The length includes the 16 bytes of this header. `count` is written as given and not derived
// from `packets`, so a test can also state a number that does not match.
inline Bytes MultiPacket(std::uint64_t count, const Bytes& packets) {
    return Join({{2, 0xFEF0}, {4, 16 + packets.size()}, {2, count}, {8, 0}}, packets);
}

}  // namespace NmMediaProcessing
