// The Media SDK's calls on the library's own decoders, for simulated cards and for runtimes that misbehave.
//
// Decodes 8-bit 4:2:0 H.264, H.265 and JPEG into the caller's NV12 frames, one coded picture per call. Every call has
// finished when it returns: the picture is written into the work frame, which is also the output frame, and no frame
// stays locked.
#pragma once

#include "Platform/Video/MediaSdkRuntime.h"

namespace NmPlatform {

const SmMediaSdkRuntime& GetSoftwareMediaSdk();

}  // namespace NmPlatform
