// A code consists of a sign bit, a segment of three bits and a step of four bits (G.711, tables 1 and 2).
#include "MediaProcessing/AudioCodecs/G711.h"

#include <algorithm>
#include <array>
#include <bit>
#include <cstdlib>

#include "MediaProcessing/RawAudio/Samples.h"

namespace NmMediaProcessing {
namespace {

constexpr int SignBit = 0x80;
// The bits that are inverted for transmission.
constexpr int MuLawInversion = 0xFF, ALawInversion = 0x55;
// Adding the bias makes every mu-law segment begin at a power of two.
constexpr int MuLawBias = 0x84;

// Undoes the inversion, scales the biased step by the segment and removes the bias. Code 0x80
// becomes 0x7F, and (120 + 132) << 7 less 132 gives 32124; code 0xFF gives 0.
constexpr int ExpandMuLaw(int code) {
    code ^= MuLawInversion;
    const int magnitude = ((((code & 15) << 3) + MuLawBias) << (code >> 4 & 7)) - MuLawBias;
    return code & SignBit ? -magnitude : magnitude;
}

// The 8 selects the middle of a step. Segments 0 and 1 share the step size 16, hence the special
// case. Unlike in mu-law, a set sign bit means positive: 0xD5 becomes 0x80 and gives 8.
constexpr int ExpandALaw(int code) {
    code ^= ALawInversion;
    const int segment = code >> 4 & 7, middle = ((code & 15) << 4) + 8;
    const int magnitude = segment == 0 ? middle : (middle + 256) << (segment - 1);
    return code & SignBit ? magnitude : -magnitude;
}

// Counts the bits above the lowest eight: 0 to 255 give segment 0, 256 to 511 give 1, and 16384 to
// 32767 give 7.
int GetSegment(int magnitude) { return static_cast<int>(std::bit_width(static_cast<unsigned>(magnitude) >> 8)); }

int CompressMuLaw(int sample) {
    // Without the limit, -32768 would reach 32900 and segment 8, which spills into the sign bit. A
    // sample of 1000 becomes 1132, segment 3 and step 1, so the code is 0x31 ^ 0xFF = 0xCE, which
    // expands to 988.
    const int magnitude = std::min(std::abs(sample) + MuLawBias, INT16_MAX), segment = GetSegment(magnitude);
    return ((sample < 0 ? SignBit : 0) | segment << 4 | (magnitude >> (segment + 3) & 15)) ^ MuLawInversion;
}

int CompressALaw(int sample) {
    // The complement maps -32768 to 32767, so no limit is needed. A sample of 1000 has segment 2
    // and step 15, so the code is 0xAF ^ 0x55 = 0xFA, which expands to 1008.
    const int magnitude = sample < 0 ? ~sample : sample, segment = GetSegment(magnitude);
    return ((sample < 0 ? 0 : SignBit) | segment << 4 | (magnitude >> (std::max(segment, 1) + 3) & 15)) ^ ALawInversion;
}

constexpr std::array<std::int16_t, 256> MakeLevels(int (*expand)(int)) {
    std::array<std::int16_t, 256> levels{};
    for (int code = 0; code < 256; ++code) levels[code] = static_cast<std::int16_t>(expand(code));
    return levels;
}
constexpr auto MuLawLevels = MakeLevels(ExpandMuLaw), ALawLevels = MakeLevels(ExpandALaw);

}  // namespace

void ExpandG711(SmG711Law law, const std::uint8_t* codes, std::size_t count, std::uint8_t* pcm) {
    const auto& levels = law == SmG711Law::MuLaw ? MuLawLevels : ALawLevels;
#pragma GCC unroll 8
    // The output takes two bytes for each code, so expanding in place would overwrite codes that
    // are still unread.
    for (std::size_t i = 0; i < count; ++i) StoreSample(pcm, i, levels[codes[i]]);
}

void CompressG711(SmG711Law law, const std::uint8_t* pcm, std::size_t count, std::uint8_t* codes) {
    for (std::size_t i = 0; i < count; ++i) {
        const int sample = LoadSample(pcm, i);
        codes[i] = static_cast<std::uint8_t>(law == SmG711Law::MuLaw ? CompressMuLaw(sample) : CompressALaw(sample));
    }
}

}  // namespace NmMediaProcessing
