// Copies, scales and converts NV12 pictures on the card.
//
// The work is queued on the stream, and the caller synchronizes it. The card's context must be current. Failures are
// returned as a status, except where stated.
#pragma once

#include <cstdint>

#include "MediaProcessing/NvidiaSDKCodec/NvidiaDxSurface.h"

namespace NmMediaProcessing {

// An NV12 picture of any size in card memory that belongs to somebody else.
class CmDeviceSurface {
public:
    CmDeviceSurface(const SmCardRows& memory, SmSurfaceSize size) : mMemory(memory), mSize(size) {}

    SmCardRows GetLuma() const { return mMemory.GetPart(0, 0, mSize.width, mSize.height); }
    SmCardRows GetChroma() const {
        return mMemory.GetPart(0, mSize.height, mSize.width + mSize.width % 2, (mSize.height + 1) / 2);
    }

private:
    SmCardRows mMemory;
    SmSurfaceSize mSize;
};

// The destination has the source's size, rounded up to even. An added row or column repeats the one before it.
SmCudaStatus CopyNV12Surface(SmCudaStream stream, const CmDeviceSurface& source, CmNvidiaDxSurface& destination);
// Filters bilinearly, at the top left corners of the destination's samples.
SmCudaStatus ScaleNV12Surface(SmCudaStream stream, const CmDeviceSurface& source, CmNvidiaDxSurface& destination);

class CmNvidiaImageTransformer {
public:
    // Returns InvalidValue if the sizes differ, and LaunchFailure if the source has no sub colour format.
    static SmCudaStatus ConvertNV12SurfaceToBGRA(SmCudaStream stream, const CmNvidiaDxSurface& source,
                                                 CmNvidiaDxSurface& destination);
    // Throws NmError::CmIntegrityError if the copy fails.
    static void ConvertNV12SurfaceToGrayscale(SmCudaStream stream, const CmNvidiaDxSurface& source,
                                              CmNvidiaDxSurface& destination);
};

}  // namespace NmMediaProcessing
