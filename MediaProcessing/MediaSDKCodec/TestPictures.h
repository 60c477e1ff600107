// One small coded picture for each codec, with which a session is tried out.
#pragma once

#include <cstdint>
#include <vector>

#include "MediaProcessing/HardwareInformation/DecodingCodec.h"

namespace NmMediaProcessing {

// Returns a gray 4:2:0 key picture of 320 x 240 pixels with all its headers.
std::vector<std::uint8_t> GetTestPicture(NmHardwareInformation::SmDecodingCodec codec);

}  // namespace NmMediaProcessing
