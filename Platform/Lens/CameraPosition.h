// How a camera with a panoramic lens is mounted. doc/panoramic-lens.md explains what follows for its views.
#pragma once

#include <cstdint>

namespace NmPlatform {

enum class SmCameraPosition : std::uint32_t { Wall = 0, Ceiling = 1, Ground = 2 };

}  // namespace NmPlatform
