/*
 * Cuts an AAC payload into ADTS frames in one pass that checks and appends together, and falls
 * back to a single block with the whole payload when a frame proves bad.
 */
#include "Toolkits/Export/Matroska/AACBlocks.h"

#include <cmath>

#include "Platform/Audio/AudioFrameHeader.h"

namespace NmToolkit {
namespace {

using namespace NmPlatform;

// Returns false if the payload has anything but frames that hold exactly one raw data block (ISO/IEC 13818-7, 6.2).
bool AppendFrames(CmByteSpan payload, std::int64_t time, std::vector<SmBlock>& blocks) {
    constexpr std::uint8_t protectionAbsent = 0x01, furtherRawBlocks = 0x03;
    constexpr std::size_t checksumSize = 2;
    // The offset stays fractional and only the block's time is rounded, so errors do not add up:
    // frames of 1024 samples at 44100 Hz start at 0, 23, 46 and 70 ms.
    for (double offset = 0; !payload.empty();) {
        SmAudioFrameHeader header;
        if (ReadADTSHeader(payload, header) != SmFrameState::Whole) return false;
        const std::size_t headerSize = ADTSHeaderSize + ((payload[1] & protectionAbsent) != 0 ? 0 : checksumSize);
        if ((payload[ADTSHeaderSize - 1] & furtherRawBlocks) != 0 || header.size <= headerSize) return false;
        blocks.push_back(
            {.time = time + std::llround(offset), .bytes = {{payload.first(header.size).subspan(headerSize)}}});
        offset += 1000.0 * GetSamplesPerFrame(SmAudioCoding::AAC) / header.samplingRate;
        payload = payload.subspan(header.size);
    }
    return true;
}

}  // namespace

void AppendAACBlocks(CmByteSpan payload, std::int64_t time, std::vector<SmBlock>& blocks) {
    const std::size_t count = blocks.size();
    if (AppendFrames(payload, time, blocks)) return;
    // Takes back the frames added before the bad one and keeps the blocks that the caller already
    // had.
    blocks.resize(count);
    blocks.push_back({.time = time, .bytes = {{payload}}});
}

}  // namespace NmToolkit
