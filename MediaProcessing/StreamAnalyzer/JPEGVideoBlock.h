// Wraps a bare JPEG image in a video block of one picture. Thread-safe. Only memory exhaustion throws.
#pragma once

#include <cstdint>

#include "MediaProcessing/GenericByteData/GenericByteDataBlock.h"

namespace NmMediaProcessing {

// The value that header word 2 has in every block whose header holds a picture size.
constexpr std::uint16_t SizedBlockHeaderWord2 = 3;

enum class SmJPEGSize { Analyze, LeaveZero };

// Makes `block` own a copy of the image. Returns false, with `block` empty, if the data is not a JPEG image or if its
// size is wanted and cannot be read.
[[nodiscard]] bool CreateJPEGVideoBlock(const std::uint8_t* data, std::uint64_t size,
                                        CmGenericVideoByteDataBlock& block, const NmTimeStamp::CmTimeStamp& time,
                                        SmJPEGSize sizeMode = SmJPEGSize::Analyze);

}  // namespace NmMediaProcessing
