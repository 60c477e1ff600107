// The frames that a Media SDK session decodes into, and the base of the allocators that own them.
//
// An allocator is also the callback table that a runtime calls. Not thread-safe. Operations return an mfxStatus.
#pragma once

#include <mfxvideo.h>

#include <map>
#include <memory>

namespace NmMediaProcessing {

class CmBaseFrame {
public:
    virtual ~CmBaseFrame() = default;

    mfxFrameSurface1 surface{};  // Its address is the work surface that the runtime gets.
};

// While a copy of the handle exists outside the allocator, the frame is not handed out again.
using FrameHandle = std::shared_ptr<CmBaseFrame>;

// Turns the callbacks of mfxFrameAllocator into virtual calls.
class CmFrameAllocationRedirector : public mfxFrameAllocator {
public:
    CmFrameAllocationRedirector();
    CmFrameAllocationRedirector(const CmFrameAllocationRedirector&) = delete;
    CmFrameAllocationRedirector& operator=(const CmFrameAllocationRedirector&) = delete;
    virtual ~CmFrameAllocationRedirector() = default;

    // The response's array of identifiers belongs to the allocator.
    virtual mfxStatus AllocFrames(mfxFrameAllocRequest* request, mfxFrameAllocResponse* response) = 0;
    virtual mfxStatus LockFrame(mfxMemId id, mfxFrameData* data) = 0;
    virtual mfxStatus UnlockFrame(mfxMemId id, mfxFrameData* data) = 0;
    virtual mfxStatus GetFrameHDL(mfxMemId id, mfxHDL* handle) = 0;
    virtual mfxStatus FreeFrames(mfxFrameAllocResponse* response) = 0;
};

class CmBaseFrameAllocator : public CmFrameAllocationRedirector {
public:
    // Finds a frame that the runtime has not locked and that nobody else holds. If there is none, returns
    // MFX_ERR_NOT_FOUND and leaves the handle alone.
    mfxStatus GetFreeFrame(FrameHandle& frame) const;

protected:
    std::map<mfxMemId, FrameHandle> mFrames;
};

}  // namespace NmMediaProcessing
