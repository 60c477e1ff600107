// The codecs that decoding hardware may support.
#pragma once

#include <cstdint>

namespace NmHardwareInformation {

enum class SmDecodingCodec : std::uint32_t { H264 = 0, H265 = 1, JPEG = 2 };

}  // namespace NmHardwareInformation
