#include "MediaProcessing/MediaSDKCodec/SystemMemoryFrameAllocator.h"

#include <cstdint>

#include "Primitives/PixelMemory/PixelMemory.h"

namespace NmMediaProcessing {
namespace {

constexpr std::uint64_t Alignment = 32;

constexpr std::uint64_t Align(std::uint64_t value) { return (value + Alignment - 1) / Alignment * Alignment; }

class CmSystemMemoryFrame final : public CmBaseFrame {
public:
    explicit CmSystemMemoryFrame(const mfxFrameInfo& info)
        : mMemory(Align(info.Width) * Align(info.Height) * 3 / 2, Alignment) {
        const std::uint64_t pitch = Align(info.Width);
        surface.Info = info;
        surface.Data.PitchHigh = static_cast<mfxU16>(pitch >> 16);
        surface.Data.PitchLow = static_cast<mfxU16>(pitch);
        surface.Data.Y = mMemory.GetData();
        surface.Data.UV = surface.Data.Y + info.Height * pitch;
        surface.Data.V = surface.Data.UV + 1;
    }

private:
    NmPixels::CmPixelMemory mMemory;
};

}  // namespace

mfxStatus CmSystemMemoryFrameAllocator::AllocFrames(mfxFrameAllocRequest* request, mfxFrameAllocResponse* response) {
    if (request == nullptr || response == nullptr || (request->Type & MFX_MEMTYPE_SYSTEM_MEMORY) == 0 ||
        request->Info.Width == 0 || request->Info.Height == 0)
        return MFX_ERR_INVALID_VIDEO_PARAM;
    if (request->Info.FourCC != MFX_FOURCC_NV12) return MFX_ERR_UNSUPPORTED;

    std::vector<mfxMemId>& ids = mIdArrays.emplace_back();
    while (ids.size() < request->NumFrameSuggested) {
        const auto frame = std::make_shared<CmSystemMemoryFrame>(request->Info);
        mFrames[ids.emplace_back(frame->surface.Data.Y)] = frame;
    }
    response->mids = ids.data();
    response->NumFrameActual = request->NumFrameSuggested;
    return MFX_ERR_NONE;
}

mfxStatus CmSystemMemoryFrameAllocator::LockFrame(mfxMemId id, mfxFrameData* data) {
    const auto frame = mFrames.find(id);
    if (frame == mFrames.end()) return MFX_ERR_NOT_FOUND;
    if (data == nullptr) return MFX_ERR_NULL_PTR;
    *data = frame->second->surface.Data;
    return MFX_ERR_NONE;
}

mfxStatus CmSystemMemoryFrameAllocator::FreeFrames(mfxFrameAllocResponse* response) {
    if (response == nullptr) return MFX_ERR_NULL_PTR;
    mFrames.clear();
    mIdArrays.clear();
    response->mids = nullptr;
    response->NumFrameActual = 0;
    return MFX_ERR_NONE;
}

}  // namespace NmMediaProcessing
