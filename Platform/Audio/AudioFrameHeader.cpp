/*
 * Converts between the packed bits of MPEG audio and ADTS headers and plain format values, and
 * picks bit rates that such headers can express. The readers cut fields out of one integer and
 * look codes up in tables; the writers search the same tables for the index of a value. The
 * writers check nothing, so IsEncodable must accept the format and ChooseBitRate must supply the
 * bit rate first.
 */
#include "Platform/Audio/AudioFrameHeader.h"

#include <algorithm>
#include <iterator>

#include "Primitives/BitStream/ByteReader.h"

namespace NmPlatform {
namespace {

constexpr std::uint32_t SyncWord = 0xFFF;

// The position of a rate is its code in the header. MPEG-2 uses the same codes for half the rates,
// so code 0 is 44100 or 22050 Hz.
constexpr std::uint32_t MPEG1Rates[] = {44100, 48000, 32000};
constexpr std::uint32_t MonoMode = 3, StereoMode = 0, Layer1Code = 3, Layer2Code = 2;
// In kbit/s, for the indices 1 to 14. The tables are indexed by [is MPEG-1][is layer 2].
constexpr std::uint32_t BitRates[2][2][14] = {{{32, 48, 56, 64, 80, 96, 112, 128, 144, 160, 176, 192, 224, 256},
                                               {8, 16, 24, 32, 40, 48, 56, 64, 80, 96, 112, 128, 144, 160}},
                                              {{32, 64, 96, 128, 160, 192, 224, 256, 288, 320, 352, 384, 416, 448},
                                               {32, 48, 56, 64, 80, 96, 112, 128, 160, 192, 224, 256, 320, 384}}};

constexpr std::uint32_t AACRates[] = {96000, 88200, 64000, 48000, 44100, 32000, 24000,
                                      22050, 16000, 12000, 11025, 8000,  7350};
constexpr std::uint32_t LowComplexityProfile = 1, VariableBitRate = 0x7FF, MostAACBitsPerChannel = 6144;

// Returns the size of the table if the value is not in it.
std::uint32_t IndexOf(std::span<const std::uint32_t> table, std::uint32_t value) {
    return static_cast<std::uint32_t>(std::find(table.begin(), table.end(), value) - table.begin());
}

// Extracts a field whose least significant bit is at `shift`.
constexpr std::uint32_t Field(std::uint64_t bits, int shift, int width) {
    return static_cast<std::uint32_t>(bits >> shift) & ((1u << width) - 1);
}

// ISO/IEC 11172-3, 2.4.2.3 allows only some bit rates for each mode of layer 2.
bool IsAllowedInLayer2(std::uint32_t kilobits, std::uint32_t channels) {
    return channels == 1 ? kilobits <= 192 : kilobits == 64 || kilobits >= 96;
}

}  // namespace

// Leaves `header` untouched if its four bytes are incomplete or invalid. If only the rest of the
// frame is missing, `header` is filled in and the result is still Cut.
SmFrameState ReadMPEGHeader(std::span<const std::uint8_t> bytes, SmAudioFrameHeader& header) {
    std::uint32_t bits;
    if (!NmBitStream::CmBigEndianReader(bytes).Read(bits)) return SmFrameState::Cut;
    const std::uint32_t isMPEG1 = Field(bits, 19, 1), layer = Field(bits, 17, 2), bitRateIndex = Field(bits, 12, 4),
                        rateIndex = Field(bits, 10, 2), padding = Field(bits, 9, 1), mode = Field(bits, 6, 2);
    // The twelfth sync bit also shuts out MPEG-2.5, which clears it. Index 0 is the free format,
    // whose size does not follow from the header; bit rate index 15 and rate index 3 lie outside
    // the tables.
    if (Field(bits, 20, 12) != SyncWord || (layer != Layer1Code && layer != Layer2Code) || bitRateIndex == 0 ||
        bitRateIndex > std::size(BitRates[0][0]) || rateIndex >= std::size(MPEG1Rates))
        return SmFrameState::Invalid;

    const bool isLayer2 = layer == Layer2Code;
    const std::uint32_t bitRate = BitRates[isMPEG1][isLayer2][bitRateIndex - 1] * 1000, slotSize = isLayer2 ? 1 : 4;
    header.coding = isLayer2 ? SmAudioCoding::MPEGLayer2 : SmAudioCoding::MPEGLayer1;
    header.channels = mode == MonoMode ? 1 : 2;
    header.samplingRate = MPEG1Rates[rateIndex] / (isMPEG1 ? 1 : 2);
    // The division must round down to whole slots before the padding adds one. Layer 2 at 192000
    // bit/s and 44100 Hz gives 144 * 192000 / 44100 = 626 bytes, or 627 with padding.
    header.size =
        (GetSamplesPerFrame(header.coding) / 8 / slotSize * bitRate / header.samplingRate + padding) * slotSize;
    return header.size <= bytes.size() ? SmFrameState::Whole : SmFrameState::Cut;
}

SmFrameState ReadADTSHeader(std::span<const std::uint8_t> bytes, SmAudioFrameHeader& header) {
    std::uint32_t high;
    std::uint16_t middle;
    std::uint8_t low;
    if (!NmBitStream::CmBigEndianReader(bytes).Read(high, middle, low)) return SmFrameState::Cut;
    const std::uint64_t bits = std::uint64_t{high} << 24 | std::uint64_t{middle} << 8 | low;
    const std::uint32_t layer = Field(bits, 41, 2), rateIndex = Field(bits, 34, 4), size = Field(bits, 13, 13);
    // A size that covers only the header is refused, so skipping an accepted frame moves past more
    // than its header.
    if (Field(bits, 44, 12) != SyncWord || layer != 0 || rateIndex >= std::size(AACRates) || size <= ADTSHeaderSize)
        return SmFrameState::Invalid;
    header = {SmAudioCoding::AAC, Field(bits, 30, 3), AACRates[rateIndex], size};
    return size <= bytes.size() ? SmFrameState::Whole : SmFrameState::Cut;
}

std::uint32_t ChooseBitRate(SmAudioCoding coding, std::uint32_t channels, std::uint32_t samplingRate,
                            std::uint32_t limit) {
    if (coding == SmAudioCoding::AAC) {
        constexpr std::uint32_t lowestPerChannel = 8000;
        // 6144 bits for 1024 samples are 6 bits per sample, so stereo at 48000 Hz may have up to
        // 576000 bit/s.
        const std::uint32_t highestPerChannel = MostAACBitsPerChannel / GetSamplesPerFrame(coding) * samplingRate;
        return std::clamp(limit, lowestPerChannel * channels, highestPerChannel * channels);
    }
    const bool isLayer2 = coding == SmAudioCoding::MPEGLayer2;
    std::uint32_t chosen = 0;
    // The rates ascend, so the last match is the highest. The first permitted one is taken even
    // above the limit: stereo layer 2 starts at 64000, and a limit of 100000 raises that to 96000.
    for (const std::uint32_t kilobits : BitRates[1][isLayer2])
        if ((!isLayer2 || IsAllowedInLayer2(kilobits, channels)) && (chosen == 0 || kilobits * 1000 <= limit))
            chosen = kilobits * 1000;
    return chosen;
}

bool IsEncodable(SmAudioCoding coding, std::uint32_t channels, std::uint32_t samplingRate) {
    // Seven channels are refused because ADTS configuration 7 stands for eight.
    if (coding == SmAudioCoding::AAC)
        return ((channels >= 1 && channels <= 6) || channels == 8) &&
               IndexOf(AACRates, samplingRate) < std::size(AACRates);
    return (channels == 1 || channels == 2) && IndexOf(MPEG1Rates, samplingRate) < std::size(MPEG1Rates);
}

std::uint32_t MakeLayer1Header(std::uint32_t channels, std::uint32_t samplingRate, std::uint32_t bitRate, bool padded) {
    constexpr std::uint32_t isMPEG1 = 1 << 19, hasNoChecksum = 1 << 16;
    // The index is one above the table position because 0 is the free format. Mono at 32000 Hz and
    // 128000 bit/s without padding gives 0xFFFF48C0.
    return SyncWord << 20 | isMPEG1 | Layer1Code << 17 | hasNoChecksum |
           (IndexOf(BitRates[1][0], bitRate / 1000) + 1) << 12 | IndexOf(MPEG1Rates, samplingRate) << 10 |
           std::uint32_t{padded} << 9 | (channels == 1 ? MonoMode : StereoMode) << 6;
}

void WriteADTSHeader(std::uint32_t channels, std::uint32_t samplingRate, std::span<std::uint8_t> frame) {
    constexpr std::uint64_t hasNoChecksum = std::uint64_t{1} << 40;
    const std::uint64_t configuration = channels == 8 ? 7 : channels, rateIndex = IndexOf(AACRates, samplingRate);
    // The size field has 13 bits, so a frame above LargestADTSFrame would spill into the fields
    // above it.
    const std::uint64_t bits = std::uint64_t{SyncWord} << 44 | hasNoChecksum |
                               std::uint64_t{LowComplexityProfile} << 38 | rateIndex << 34 | configuration << 30 |
                               frame.size() << 13 | VariableBitRate << 2;
    for (std::size_t i = 0; i < ADTSHeaderSize; ++i)
        frame[i] = static_cast<std::uint8_t>(bits >> 8 * (ADTSHeaderSize - 1 - i));
}

void MarkADTSFrameAsMPEG2(std::span<std::uint8_t> frame) {
    constexpr std::uint8_t identifierBit = 0x08;
    frame[1] |= identifierBit;
}

}  // namespace NmPlatform
