/*
 * Owns the back buffers and the two devices behind them: one draws, the other opens the same
 * surfaces for presenting. Construction picks the adapter and builds both devices and the surface
 * pool, on which the other methods depend. A caller then creates back buffers, copies pictures
 * into areas of them by id, flushes them and asks for their D3D9 view.
 */
#include "Toolkits/Renderer/Composite/GraphicsContext.h"

#include "MediaProcessing/DxSurface/DxSurfaceFactory.h"
#include "MediaProcessing/HardwareInformation/DX11Information.h"

namespace NmToolkit {

using namespace NmMediaProcessing;
using NmError::CmError;

CmDx11GraphicsContext::CmDx11GraphicsContext(NmThread::CmCondition& giveUp) {
    // Eleven attempts have ten pauses of one second between them. The last failure skips the pause
    // and is rethrown at once.
    constexpr int attempts = 11;
    constexpr auto pause = NmTimeStamp::CmTimeSpan::FromMilliseconds(1000);
    for (int attempt = 1;; ++attempt) {
        try {
            CreateDevices();
            return;
        } catch (const CmError&) {
            if (attempt == attempts || giveUp.Wait(pause)) throw;
        }
    }
}

void CmDx11GraphicsContext::CreateDevices() {
    auto& displays = NmHardwareInformation::CmDX9Information::GetInstance();
    auto& adapters = NmHardwareInformation::CmDX11Information::GetInstance();
    displays.RefreshAdapters();
    adapters.RefreshAdapters();
    // The two device lists have their own indexes, so the name of the adapter's first output
    // serves to find the same adapter in the DX9 list.
    const std::int32_t index = adapters.GetDeviceIndexWithMostDisplaysAttached();
    mDisplay = displays.CreateDeviceByAdapterId(
        displays.GetDeviceIndexByName(adapters.GetDeviceFirstOutputNameByIndex(index)));
    mAdapter = adapters.CreateDeviceByDX11Index(index);
    mPool = CmDxSurfacePool::Create(std::make_shared<CmDxSurfaceFactory>(mAdapter));
}

std::uint32_t CmDx11GraphicsContext::CreateBackBuffer(SmPixelSize size) {
    DxSurfacePtr surface;
    mPool->AcquireSurface(surface, size.width, size.height, SmTextureFormat::BGRA, {}, SmTextureKind::RenderTarget);
    const std::uint32_t id = mNextId++;
    mBackBuffers.emplace(id, std::move(surface));
    // Clearing finds the surface by its id, so this must follow the insertion into the map.
    ClearBackBuffer({id, 0, 0, size});
    return id;
}

void CmDx11GraphicsContext::ReleaseAllBackBuffers() {
    // The map has to let go of its surfaces before the pool can count them as free.
    mBackBuffers.clear();
    mPool->ReleaseFreeSurfaces();
}

void CmDx11GraphicsContext::CopyToBackBuffer(const DxSurfacePtr& picture, const SmBackBufferArea& area) {
    if (!picture) return ClearBackBuffer(area);
    NmPlatform::ImGraphicsDevice& device = *mAdapter->Device;
    if (Failed(device.Copy(*picture->GetTextureForDevice(device), {0, 0, area.size.width, area.size.height},
                           *mBackBuffers.at(area.backBuffer)->GetTexture(), area.left, area.top)))
        NM_THROW(CmError, "Couldn't copy a picture to the back buffer");
}

void CmDx11GraphicsContext::ClearBackBuffer(const SmBackBufferArea& area) {
    constexpr NmPlatform::SmTexelColor opaqueBlack{0, 0, 0, 255};
    // The rectangle is given by its edges: an area of 640 x 480 at 100, 50 becomes 100, 50, 740,
    // 530.
    if (Failed(mAdapter->Device->Clear(*mBackBuffers.at(area.backBuffer)->GetTexture(),
                                       {area.left, area.top, area.left + area.size.width, area.top + area.size.height},
                                       opaqueBlack)))
        NM_THROW(CmError, "Couldn't create render target view");
}

void CmDx11GraphicsContext::FlushBackBuffer(std::uint32_t id) { mBackBuffers.at(id)->SetSyncPoint(); }

std::shared_ptr<const ImPresentSurface> CmDx11GraphicsContext::GetD3D9Surface(const DxSurfacePtr& surface) {
    try {
        // The result points to the D3D9 surface but shares ownership of `surface`.
        return {surface, surface->D3D9Surface(*mDisplay->Device)};
    } catch (const CmError&) {
        return nullptr;
    }
}

}  // namespace NmToolkit
