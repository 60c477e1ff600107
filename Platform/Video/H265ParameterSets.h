// Checks H.265 parameter sets before libavcodec gets them. Section numbers are those of ITU-T H.265.
//
// libavcodec reports an invalid number of buffers in the HRD parameters on standard error, whatever the decoder's log
// level. The sets are therefore read up to those parameters. Other flaws that libavcodec tolerates are tolerated too.
//
// The payload is what follows the NAL unit header. Any bytes are accepted; nothing throws.
#pragma once

#include <cstdint>
#include <optional>
#include <span>

#include "Platform/Video/PictureCutter.h"
#include "Primitives/BitStream/HeaderBits.h"

namespace NmPlatform {

// Reads the start of the VUI parameters, which H.264 has too, up to the video signal type. It sets the format's range
// and colour matrix.
void ReadVideoSignalType(NmBitStream::CmHeaderBits& bits, SmStreamFormat& format);

bool IsSoundH265VideoSet(std::span<const std::uint8_t> payload);

struct SmH265SequenceSet {
    std::uint32_t id = 0;  // Below 16.
    SmStreamFormat format;
};
// Returns nothing if the set is damaged.
std::optional<SmH265SequenceSet> ReadH265SequenceSet(std::span<const std::uint8_t> payload);

}  // namespace NmPlatform
