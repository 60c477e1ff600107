// The frame headers of MPEG audio (ISO/IEC 11172-3, 2.4.1.3) and of AAC in ADTS (ISO/IEC 13818-7, 6.2).
//
// The readers accept any bytes. All functions are thread-safe, and nothing throws.
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>

namespace NmPlatform {

enum class SmAudioCoding { MPEGLayer1, MPEGLayer2, AAC };

struct SmAudioFrameHeader {
    SmAudioCoding coding = SmAudioCoding::AAC;
    std::uint32_t channels = 0;  // For AAC this is the channel configuration, and 0 leaves it to the frame.
    std::uint32_t samplingRate = 0;
    std::uint32_t size = 0;  // The size of the whole frame in bytes.
};

enum class SmFrameState {
    Whole,
    Cut,     // The bytes end within the header or the frame.
    Invalid  // The bytes do not begin with a header of a supported kind.
};

// Accepts layers 1 and 2, also at the halved rates of MPEG-2, but not the free format.
[[nodiscard]] SmFrameState ReadMPEGHeader(std::span<const std::uint8_t> bytes, SmAudioFrameHeader& header);
[[nodiscard]] SmFrameState ReadADTSHeader(std::span<const std::uint8_t> bytes, SmAudioFrameHeader& header);

constexpr std::uint32_t GetSamplesPerFrame(SmAudioCoding coding) {
    return coding == SmAudioCoding::MPEGLayer1 ? 384 : coding == SmAudioCoding::MPEGLayer2 ? 1152 : 1024;
}

// Returns the highest bit rate that the coding allows and that is not above the limit, or else the lowest one.
std::uint32_t ChooseBitRate(SmAudioCoding coding, std::uint32_t channels, std::uint32_t samplingRate,
                            std::uint32_t limit);
// Returns true if a header can describe the format. For MPEG audio, only the rates of MPEG-1 count.
bool IsEncodable(SmAudioCoding coding, std::uint32_t channels, std::uint32_t samplingRate);

// The writers take a format that is encodable, and a bit rate from ChooseBitRate.
std::uint32_t MakeLayer1Header(std::uint32_t channels, std::uint32_t samplingRate, std::uint32_t bitRate, bool padded);
inline constexpr std::size_t ADTSHeaderSize = 7, LargestADTSFrame = 8191;
// Writes the header of a low-complexity MPEG-4 frame at the start of `frame`, which is the whole frame.
void WriteADTSHeader(std::uint32_t channels, std::uint32_t samplingRate, std::span<std::uint8_t> frame);
void MarkADTSFrameAsMPEG2(std::span<std::uint8_t> frame);

}  // namespace NmPlatform
