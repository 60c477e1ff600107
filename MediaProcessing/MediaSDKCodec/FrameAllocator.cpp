/*
 * Connects the C callback table of mfxFrameAllocator to virtual methods, and finds a frame that
 * neither the runtime nor another holder is using.
 */
#include "MediaProcessing/MediaSDKCodec/FrameAllocator.h"

#include <new>

#include "Primitives/Error/Error.h"

namespace NmMediaProcessing {
namespace {

template <auto Operation, class... Arguments>
mfxStatus Redirect(mfxHDL self, Arguments... arguments) {
    if (self == nullptr) return MFX_ERR_MEMORY_ALLOC;
    // An exception must not cross the runtime's C interface, so these two kinds become statuses.
    try {
        return (static_cast<CmFrameAllocationRedirector*>(self)->*Operation)(arguments...);
    } catch (const std::bad_alloc&) {
        return MFX_ERR_MEMORY_ALLOC;
    } catch (const NmError::CmError&) {
        return MFX_ERR_DEVICE_FAILED;
    }
}

}  // namespace

CmFrameAllocationRedirector::CmFrameAllocationRedirector() : mfxFrameAllocator{} {
    // The runtime passes this pointer back as self, and Redirect casts it to exactly this class.
    pthis = this;
    Alloc = Redirect<&CmFrameAllocationRedirector::AllocFrames>;
    Lock = Redirect<&CmFrameAllocationRedirector::LockFrame>;
    Unlock = Redirect<&CmFrameAllocationRedirector::UnlockFrame>;
    GetHDL = Redirect<&CmFrameAllocationRedirector::GetFrameHDL>;
    Free = Redirect<&CmFrameAllocationRedirector::FreeFrames>;
}

mfxStatus CmBaseFrameAllocator::GetFreeFrame(FrameHandle& frame) const {
    for (const auto& [id, candidate] : mFrames) {
        // The map's own handle counts as one, so a count above 1 means that somebody outside still
        // holds the frame.
        if (candidate->surface.Data.Locked != 0 || candidate.use_count() > 1) continue;
        frame = candidate;
        return MFX_ERR_NONE;
    }
    return MFX_ERR_NOT_FOUND;
}

}  // namespace NmMediaProcessing
