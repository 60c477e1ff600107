// Allocates NV12 frames as textures of a graphics device, for hardware sessions that deliver surfaces.
//
// Threads and failures: as FrameAllocator.h.
#pragma once

#include <list>
#include <vector>

#include "MediaProcessing/DxSurface/DxSurface.h"
#include "MediaProcessing/MediaSDKCodec/FrameAllocator.h"

namespace NmMediaProcessing {

class CmVideoMemoryFrameAllocator final : public CmBaseFrameAllocator {
public:
    // Until it has a device, the allocator refuses all requests.
    mfxStatus Init(DX11DeviceInfoPtr device);
    const DX11DeviceInfoPtr& GetDevice() const { return mDevice; }

    // Identifiers begin at 1 and continue after the largest one in use.
    mfxStatus AllocFrames(mfxFrameAllocRequest* request, mfxFrameAllocResponse* response) override;
    mfxStatus LockFrame(mfxMemId id, mfxFrameData* data) override;
    mfxStatus UnlockFrame(mfxMemId id, mfxFrameData* data) override;
    // The handle points to an mfxHDLPair, which receives the NmPlatform::ImTexture and subresource 0.
    mfxStatus GetFrameHDL(mfxMemId id, mfxHDL* handle) override;
    // Releases only the frames of this response.
    mfxStatus FreeFrames(mfxFrameAllocResponse* response) override;

private:
    // Returns null for an unknown identifier.
    CmDxSurface* FindSurface(mfxMemId id) const;

    DX11DeviceInfoPtr mDevice;
    std::list<std::vector<mfxMemId>> mIdArrays;
};

}  // namespace NmMediaProcessing
