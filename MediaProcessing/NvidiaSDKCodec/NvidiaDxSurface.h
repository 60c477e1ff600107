// A surface whose picture is made in card memory and, with sharing, then copied into a texture.
//
// The copy stays on the card if the texture could be registered with CUDA. That fails on some machines with several
// cards. The first failure on an adapter throws; all later surfaces of that adapter copy through host memory instead.
//
// Threads: as CmDxSurface. The constructor, MapForCuda and FlushToDx need the card's context; destruction does not.
// Failures: NmError::CmSystemError from the constructor, NmError::CmError from the other calls.
#pragma once

#include <cstdint>
#include <memory>
#include <utility>

#include "MediaProcessing/DxSurface/DxSurfaceFactory.h"
#include "MediaProcessing/NvidiaSDKCodec/NvidiaCalls.h"

namespace NmMediaProcessing {

// Whether a surface has a texture.
enum class SmSharing { Off, On };

class CmNvidiaDxSurface final : public CmDxSurface {
public:
    // The format is BGRA, Gray, or NV12 with even sides.
    CmNvidiaDxSurface(std::uint64_t width, std::uint64_t height, SmTextureFormat format,
                      SmSubColorFormat subColorFormat, DX11DeviceInfoPtr device, SmTextureKind kind, SmSharing sharing);
    ~CmNvidiaDxSurface() override { UnmapForCuda(); }

    // In NV12, the chroma rows follow the luma rows.
    const SmCardRows& GetCardMemory() const { return mMemory; }
    // Plane 1 is the chroma of NV12.
    SmCardRows GetCardPlane(std::size_t plane) const;

    // FlushToDx must be called between these two. They do nothing for a texture that is not registered.
    void MapForCuda();
    void UnmapForCuda() noexcept;
    // Copies the card memory into the texture. All work on the memory must have finished.
    void FlushToDx();

    bool CanReleaseAsynchronously() const override { return false; }
    void ResetPicture() noexcept override;

private:
    static void Free(std::uint64_t address) { Cuda().Free(address); }
    static void Unregister(NmPlatform::SmCudaResource resource) { Cuda().UnregisterTexture(resource); }

    void AllocateCardMemory();
    void RegisterTexture();
    SmCudaStatus FlushThroughHost();

    SmCardRows mMemory;
    CmOwnedHandle<std::uint64_t, Free> mAllocation;
    CmOwnedHandle<NmPlatform::SmCudaResource, Unregister> mResource;
    bool mMappedForCuda = false;
};

class CmNvidiaDxSurfaceFactory final : public CmDxSurfaceFactory {
public:
    CmNvidiaDxSurfaceFactory(DX11DeviceInfoPtr device, SmSharing sharing)
        : CmDxSurfaceFactory(std::move(device)), mSharing(sharing) {}

    std::unique_ptr<CmDxSurface> CreateSurface(std::uint64_t width, std::uint64_t height, SmTextureFormat format,
                                               SmSubColorFormat subColorFormat, SmTextureKind kind) const override {
        return std::make_unique<CmNvidiaDxSurface>(width, height, format, subColorFormat, GetDevice(), kind, mSharing);
    }

private:
    const SmSharing mSharing;
};

}  // namespace NmMediaProcessing
