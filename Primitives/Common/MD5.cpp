/*
 * Computes MD5 digests of data that arrives in pieces. Update counts the bits, keeps an incomplete
 * block of 64 bytes in mBuffer and hands complete ones to Transform, which mixes them into mState.
 * Finalize sends the padding and the message length through Update as well, so that the last block
 * takes the same path. It then wipes the state, and Reset must be called before the next message.
 */
#include "Primitives/Common/MD5.h"

#include <algorithm>
#include <bit>
#include <cstring>

#include "Primitives/Common/Fips.h"
#include "Primitives/Error/Error.h"

namespace NmCommon {
namespace {

// The length and the digest in Finalize are copied in memory order too.
static_assert(std::endian::native == std::endian::little, "words of a block are read as they stand in memory");

// The integer part of 2^32 * |sin(i + 1)| for each i (RFC 1321, section 3.4).
constexpr std::uint32_t Sines[64] = {
    0xd76aa478, 0xe8c7b756, 0x242070db, 0xc1bdceee, 0xf57c0faf, 0x4787c62a, 0xa8304613, 0xfd469501,
    0x698098d8, 0x8b44f7af, 0xffff5bb1, 0x895cd7be, 0x6b901122, 0xfd987193, 0xa679438e, 0x49b40821,
    0xf61e2562, 0xc040b340, 0x265e5a51, 0xe9b6c7aa, 0xd62f105d, 0x02441453, 0xd8a1e681, 0xe7d3fbc8,
    0x21e1cde6, 0xc33707d6, 0xf4d50d87, 0x455a14ed, 0xa9e3e905, 0xfcefa3f8, 0x676f02d9, 0x8d2a4c8a,
    0xfffa3942, 0x8771f681, 0x6d9d6122, 0xfde5380c, 0xa4beea44, 0x4bdecfa9, 0xf6bb4b60, 0xbebfbc70,
    0x289b7ec6, 0xeaa127fa, 0xd4ef3085, 0x04881d05, 0xd9d4d039, 0xe6db99e5, 0x1fa27cf8, 0xc4ac5665,
    0xf4292244, 0x432aff97, 0xab9423a7, 0xfc93a039, 0x655b59c3, 0x8f0ccc92, 0xffeff47d, 0x85845dd1,
    0x6fa87e4f, 0xfe2ce6e0, 0xa3014314, 0x4e0811a1, 0xf7537e82, 0xbd3af235, 0x2ad7d2bb, 0xeb86d391};

// One round of sixteen steps. They read the block's words in steps of `Stride`, starting with the word `First`. `mix`
// adds the round's function of b, c and d to a sum. This way, most of a step can run before b, the result of the
// previous step, is known.
template <int Round, int First, int Stride, int R0, int R1, int R2, int R3, class Mix>
inline void DoRound(std::uint32_t (&s)[4], const std::uint32_t (&words)[16], Mix mix) {
    // In the second round, First 1 and Stride 5 select the words 1, 6, 11, 0 and so on. The
    // strides are odd, so each round uses all sixteen words once.
    const auto step = [&](int i, std::uint32_t& a, std::uint32_t b, std::uint32_t c, std::uint32_t d, int rotation)
        __attribute__((always_inline)) {
        a = b + std::rotl(mix(a + words[(First + Stride * i) % 16] + Sines[Round * 16 + i], b, c, d), rotation);
    };
    // The roles of the four words rotate instead of their values. Each step's b is the word that
    // the step before has just written, and after four steps the roles are back where they began.
    const auto fourSteps = [&](int i) __attribute__((always_inline)) {
        step(i, s[0], s[1], s[2], s[3], R0);
        step(i + 1, s[3], s[0], s[1], s[2], R1);
        step(i + 2, s[2], s[3], s[0], s[1], R2);
        step(i + 3, s[1], s[2], s[3], s[0], R3);
    };
    fourSteps(0);
    fourSteps(4);
    fourSteps(8);
    fourSteps(12);
}

}  // namespace

void CmMD5::Reset() {
    constexpr std::uint32_t initial[4] = {0x67452301, 0xefcdab89, 0x98badcfe, 0x10325476};
    std::copy(std::begin(initial), std::end(initial), mState);
    mBitCount = 0;
    std::fill(std::begin(mBuffer), std::end(mBuffer), std::uint8_t{0});
    // The mode is sampled here; Update checks only this stored value.
    mFips = IsFipsModeEnabled();
}

void CmMD5::Update(const std::uint8_t* data, std::uint32_t length) {
    if (mFips) NM_THROW(NmError::CmError, "Using MD5 on a FIPS enabled machine violates FIPS compliancy.");
    if (length == 0) return;
    // Must be computed before the count grows. After 70 bytes, 6 are pending.
    const std::size_t pending = mBitCount / 8 % 64;
    mBitCount += std::uint64_t{length} * 8;
    std::size_t left = length;
    if (pending != 0) {
        const std::size_t taken = std::min(left, 64 - pending);
        std::memcpy(mBuffer + pending, data, taken);
        data += taken;
        left -= taken;
        // The block is still incomplete, and all input has been consumed.
        if (pending + taken < 64) return;
        Transform(mBuffer, 1);
    }
    // Complete blocks are read directly from the caller's memory. The buffer holds nothing pending
    // by now, so the remainder goes to its start.
    Transform(data, left / 64);
    if (left % 64 != 0) std::memcpy(mBuffer, data + left / 64 * 64, left % 64);
}

void CmMD5::Finalize(std::uint8_t digest[16]) {
    // Copied first, because the padding passed to Update increases mBitCount.
    const std::uint64_t bitCount = mBitCount;
    constexpr std::uint8_t padding[64] = {0x80};
    const auto pending = static_cast<std::uint32_t>(bitCount / 8 % 64);
    // Pads to 56 bytes modulo 64, which leaves 8 for the length. With 3 bytes pending it adds 53,
    // with 60 it adds 60, and with 56 the maximum of 64, the size of the array.
    Update(padding, pending < 56 ? 56 - pending : 120 - pending);
    std::uint8_t count[8];
    std::memcpy(count, &bitCount, 8);
    // Completes the block, so Update transforms it and mState holds the result.
    Update(count, 8);
    std::memcpy(digest, mState, 16);
    std::fill(std::begin(mState), std::end(mState), 0u);
    std::fill(std::begin(mBuffer), std::end(mBuffer), std::uint8_t{0});
    mBitCount = 0;
}

std::string CmMD5::GetHexDigest() {
    std::uint8_t digest[16];
    Finalize(digest);
    std::string text;
    for (const std::uint8_t byte : digest) {
        text += "0123456789abcdef"[byte >> 4];
        text += "0123456789abcdef"[byte & 15];
    }
    return text;
}

void CmMD5::Transform(const std::uint8_t* blocks, std::size_t count) {
    using Word = std::uint32_t;
    for (; count > 0; --count, blocks += 64) {
        Word words[16], s[4];
        std::memcpy(words, blocks, sizeof words);
        std::memcpy(s, mState, sizeof s);
        DoRound<0, 0, 1, 7, 12, 17, 22>(s, words,
                                        [](Word a, Word b, Word c, Word d) { return a + (d ^ (b & (c ^ d))); });
        // The two terms never share a set bit, so adding them equals an OR, and the one without b
        // can be added early.
        DoRound<1, 1, 5, 5, 9, 14, 20>(s, words, [](Word a, Word b, Word c, Word d) { return a + (c & ~d) + (b & d); });
        DoRound<2, 5, 3, 4, 11, 16, 23>(s, words, [](Word a, Word b, Word c, Word d) { return a + (b ^ (c ^ d)); });
        DoRound<3, 0, 7, 6, 10, 15, 21>(s, words, [](Word a, Word b, Word c, Word d) { return a + (c ^ (b | ~d)); });
        // The block's result is added to the state from before it, which is why the rounds work on
        // a copy.
        for (int i = 0; i < 4; ++i) mState[i] += s[i];
    }
}

}  // namespace NmCommon
