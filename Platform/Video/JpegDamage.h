// Tells damaged JPEG pictures from those that are whole but not quite regular.
#pragma once

#include <cstdint>
#include <span>

namespace NmPlatform {

// Returns whether data of the picture itself is missing, invalid or overwritten with zeros. Many cameras leave out the
// end marker or write stray bytes before it. TurboJPEG warns about these in the same way, but they cost nothing of the
// picture.
//
// This decodes the picture again, at an eighth of its size and up to the first damage.
bool HasDamagedJpegData(std::span<const std::uint8_t> bytes);

}  // namespace NmPlatform
