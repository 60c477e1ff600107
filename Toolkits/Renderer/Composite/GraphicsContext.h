// The back buffers, with the device that draws into them and the presenter that hands them to the host. Both belong to
// the adapter that drives the most displays.
//
// Threads: one at a time. Failures: NmError::CmError if the platform fails, std::out_of_range for an unknown id.
#pragma once

#include <cstdint>
#include <map>
#include <memory>

#include "MediaProcessing/DxSurface/DxSurface.h"
#include "MediaProcessing/DxSurface/DxSurfacePool.h"
#include "MediaProcessing/HardwareInformation/DX9Information.h"
#include "Primitives/Thread/Condition.h"
#include "Toolkits/Renderer/Composite/BackBufferLayout.h"

namespace NmToolkit {

class CmDx11GraphicsContext {
public:
    // Devices are often unavailable for a moment after a change of session, so this tries for ten seconds, or until
    // `giveUp` is set.
    explicit CmDx11GraphicsContext(NmThread::CmCondition& giveUp);

    // The new back buffer is opaque black. Ids are never reused.
    std::uint32_t CreateBackBuffer(SmPixelSize size);
    void ReleaseAllBackBuffers();

    // Copies the whole picture to the top left corner of the area. A null picture clears the area.
    void CopyToBackBuffer(const NmMediaProcessing::DxSurfacePtr& picture, const SmBackBufferArea& area);
    void ClearBackBuffer(const SmBackBufferArea& area);
    // Submits everything that was drawn into the back buffer.
    void FlushBackBuffer(std::uint32_t id);
    // Opens a back buffer, or a picture that is shown without one. The result keeps its memory alive, and is null if
    // the presenter cannot open it.
    std::shared_ptr<const ImPresentSurface> GetBackBufferD3D9Surface(std::uint32_t id) {
        return GetD3D9Surface(mBackBuffers.at(id));
    }
    std::shared_ptr<const ImPresentSurface> GetD3D9Surface(const NmMediaProcessing::DxSurfacePtr& surface);

    void WaitForVerticalBlank() { mDisplay->Device->WaitForVerticalBlank(); }

private:
    void CreateDevices();

    NmHardwareInformation::DX9DeviceInfoPtr mDisplay;
    NmHardwareInformation::DX11DeviceInfoPtr mAdapter;
    std::shared_ptr<NmMediaProcessing::CmDxSurfacePool> mPool;
    std::map<std::uint32_t, NmMediaProcessing::DxSurfacePtr> mBackBuffers;
    std::uint32_t mNextId = 0;
};

}  // namespace NmToolkit
