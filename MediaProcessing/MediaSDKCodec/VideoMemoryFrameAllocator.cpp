#include "MediaProcessing/MediaSDKCodec/VideoMemoryFrameAllocator.h"

#include <cstdint>
#include <span>
#include <utility>

namespace NmMediaProcessing {
namespace {

class CmVideoMemoryFrame final : public CmBaseFrame {
public:
    CmVideoMemoryFrame(const mfxFrameInfo& info, mfxMemId id, DX11DeviceInfoPtr device, SmTextureKind kind)
        : pixels(info.Width, info.Height, SmTextureFormat::NV12, SmSubColorFormat::BT601, std::move(device), kind) {
        surface.Info = info;
        surface.Data.MemId = id;
    }

    CmDxSurface pixels;
};

}  // namespace

mfxStatus CmVideoMemoryFrameAllocator::Init(DX11DeviceInfoPtr device) {
    if (!device || !device->Device) return MFX_ERR_DEVICE_FAILED;
    mDevice = std::move(device);
    return MFX_ERR_NONE;
}

mfxStatus CmVideoMemoryFrameAllocator::AllocFrames(mfxFrameAllocRequest* request, mfxFrameAllocResponse* response) {
    if (request == nullptr || response == nullptr) return MFX_ERR_NULL_PTR;
    const bool forProcessor = (request->Type & MFX_MEMTYPE_DXVA2_PROCESSOR_TARGET) != 0;
    if (!forProcessor && (request->Type & MFX_MEMTYPE_DXVA2_DECODER_TARGET) == 0) return MFX_ERR_INVALID_VIDEO_PARAM;
    if (request->Info.FourCC != MFX_FOURCC_NV12) return MFX_ERR_UNSUPPORTED;
    if (!mDevice) return MFX_ERR_NOT_INITIALIZED;

    // The frames join the allocator only when all of them could be created.
    std::map<mfxMemId, FrameHandle> frames;
    std::vector<mfxMemId> ids;
    std::uintptr_t lastId = mFrames.empty() ? 0 : reinterpret_cast<std::uintptr_t>(mFrames.rbegin()->first);
    while (ids.size() < request->NumFrameSuggested) {
        const mfxMemId id = ids.emplace_back(reinterpret_cast<mfxMemId>(++lastId));
        frames[id] = std::make_shared<CmVideoMemoryFrame>(
            request->Info, id, mDevice, forProcessor ? SmTextureKind::Upload : SmTextureKind::DecoderOutput);
    }
    response->mids = mIdArrays.emplace_back(std::move(ids)).data();
    response->NumFrameActual = request->NumFrameSuggested;
    mFrames.merge(frames);
    return MFX_ERR_NONE;
}

CmDxSurface* CmVideoMemoryFrameAllocator::FindSurface(mfxMemId id) const {
    const auto frame = mFrames.find(id);
    return frame != mFrames.end() ? &static_cast<CmVideoMemoryFrame&>(*frame->second).pixels : nullptr;
}

mfxStatus CmVideoMemoryFrameAllocator::LockFrame(mfxMemId id, mfxFrameData* data) {
    CmDxSurface* const surface = FindSurface(id);
    if (surface == nullptr) return MFX_ERR_NOT_FOUND;
    if (data == nullptr) return MFX_ERR_NULL_PTR;
    surface->Map(SmMapAccess::Read);
    const auto& [pitch, luma] = surface->MappingData().front();
    data->PitchHigh = static_cast<mfxU16>(pitch >> 16);
    data->PitchLow = static_cast<mfxU16>(pitch);
    data->Y = luma;
    data->UV = surface->MappingData().back().data;
    data->V = data->UV + 1;
    return MFX_ERR_NONE;
}

mfxStatus CmVideoMemoryFrameAllocator::UnlockFrame(mfxMemId id, mfxFrameData* data) {
    CmDxSurface* const surface = FindSurface(id);
    if (surface == nullptr) return MFX_ERR_NOT_FOUND;
    surface->Unmap(SmMapOutcome::Written);
    if (data != nullptr) {
        data->PitchHigh = data->PitchLow = 0;
        data->Y = data->UV = data->V = data->A = nullptr;
    }
    return MFX_ERR_NONE;
}

mfxStatus CmVideoMemoryFrameAllocator::GetFrameHDL(mfxMemId id, mfxHDL* handle) {
    if (handle == nullptr) return MFX_ERR_NULL_PTR;
    CmDxSurface* const surface = FindSurface(id);
    if (surface == nullptr) return MFX_ERR_INVALID_HANDLE;
    *reinterpret_cast<mfxHDLPair*>(handle) = {surface->GetTexture().get(), nullptr};
    return MFX_ERR_NONE;
}

mfxStatus CmVideoMemoryFrameAllocator::FreeFrames(mfxFrameAllocResponse* response) {
    if (response == nullptr || response->mids == nullptr) return MFX_ERR_INVALID_HANDLE;
    for (const mfxMemId id : std::span(response->mids, response->NumFrameActual)) mFrames.erase(id);
    mIdArrays.remove_if([&](const std::vector<mfxMemId>& ids) { return ids.data() == response->mids; });
    response->mids = nullptr;
    response->NumFrameActual = 0;
    return MFX_ERR_NONE;
}

}  // namespace NmMediaProcessing
