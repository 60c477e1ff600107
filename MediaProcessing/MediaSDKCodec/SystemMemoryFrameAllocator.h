// Allocates NV12 frames in system memory, with rows aligned to 32 bytes. Threads and failures: as FrameAllocator.h.
#pragma once

#include <list>
#include <vector>

#include "MediaProcessing/MediaSDKCodec/FrameAllocator.h"

namespace NmMediaProcessing {

class CmSystemMemoryFrameAllocator final : public CmBaseFrameAllocator {
public:
    mfxStatus AllocFrames(mfxFrameAllocRequest* request, mfxFrameAllocResponse* response) override;
    // The frames are always accessible, so both only describe the frame.
    mfxStatus LockFrame(mfxMemId id, mfxFrameData* data) override;
    mfxStatus UnlockFrame(mfxMemId id, mfxFrameData* data) override { return LockFrame(id, data); }
    mfxStatus GetFrameHDL(mfxMemId, mfxHDL*) override { return MFX_ERR_UNSUPPORTED; }
    // Releases the frames of all requests.
    mfxStatus FreeFrames(mfxFrameAllocResponse* response) override;

private:
    std::list<std::vector<mfxMemId>> mIdArrays;
};

}  // namespace NmMediaProcessing
