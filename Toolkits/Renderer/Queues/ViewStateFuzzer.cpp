// Gives the input to a zoom controller as a view state. Whatever it is, the view must stay usable.
#include <cstdlib>

#include "MediaProcessing/HardwareInformation/DX11Information.h"
#include "Toolkits/Renderer/Common/PicturesForTests.h"
#include "Toolkits/Renderer/Queues/DigitalZoomController.h"

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
    using namespace NmMediaProcessing;
    static const auto fisheye = std::make_shared<CmDxSurface>(
        32, 32, SmTextureFormat::BGRA, SmSubColorFormat::NotApplicable,
        NmHardwareInformation::CmDX11Information::GetInstance().GetSharedDefaultDevice(), SmTextureKind::RenderTarget);
    NmToolkit::CmDigitalZoomController zoom(NmTesting::CeilingLens);

    // The first round finds the controller not yet ready.
    for (int round = 0; round < 2; ++round) {
        zoom.SetViewState({data, data + size});
        DxSurfacePtr view = fisheye;
        if (!zoom.Prepare(view, {16, 12})) std::abort();
        if (!(zoom.GetZoomFactor() >= 0.1 && zoom.GetZoomFactor() <= 1)) std::abort();
        if (!zoom.GetViewState().starts_with("1 1 3 ")) std::abort();
        zoom.Move(static_cast<std::int32_t>(size % 11));
    }
    return 0;
}
