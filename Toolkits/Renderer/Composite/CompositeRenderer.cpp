/*
 * Turns the due images of many sources into one frame per turn and hands it to the host. Callers
 * on other threads leave closures in a queue, and Tick runs them first, so the source list and the
 * layout need no lock. Tick then renews a lost device, collects the images, finds room for them,
 * copies them and calls the rendering handler. Stop ends the loop before it releases what the loop
 * used.
 */
#include "Toolkits/Renderer/Composite/CompositeRenderer.h"

#include <algorithm>
#include <set>
#include <utility>

#include "Toolkits/Renderer/Common/Timer.h"
#include "Toolkits/Renderer/Composite/GraphicsContext.h"
#include "Toolkits/Renderer/Composite/RenderingInformation.h"

namespace NmToolkit {
namespace {

using NmError::CmIntegrityError;
using NmError::CmIntegrityErrorCode;
using NmHardwareInformation::CmDX9Information;
using NmThread::CmScopedCriticalSectionLock;

// In milliseconds.
constexpr std::int64_t InactivePause = 33;
// After 200 ms without a delivery the loop no longer waits for the vertical blank but sleeps 16 ms
// at a time.
constexpr std::int64_t IdleAfter = 200, IdlePause = 16;
constexpr std::int64_t DeviceSettlingTime = 1000;
constexpr std::int64_t ReportInterval = 1000;

}  // namespace

CmCompositeRenderer::CmCompositeRenderer()
    : mGraphics(std::make_unique<CmDx11GraphicsContext>(mStop)),
      mLastDelivery(GetSteadyTime()),
      mLastReport(mLastDelivery) {}

CmCompositeRenderer::~CmCompositeRenderer() {
    IgnoreFailure([&] { Stop(); });
}

void CmCompositeRenderer::Stop() {
    mStop.Set();
    Join();
    // With the thread gone, this one may run the remaining commands. Sources that were queued but
    // not yet added are thus released below too.
    ProcessCommands();
    mSources.clear();
    mLayout = {};
    mGraphics->ReleaseAllBackBuffers();
}

void CmCompositeRenderer::Post(Command command) {
    const CmScopedCriticalSectionLock lock(mLock);
    mCommands.push_back(std::move(command));
}

void CmCompositeRenderer::AddSourceRenderers(std::map<int, SmNewSource> sources) {
    Post([this, sources = std::move(sources)] {
        // An id in use keeps its renderer and window, so the source list and the layout hold the
        // same ids.
        for (const auto& [id, source] : sources)
            if (mSources.emplace(id, source.renderer).second) mLayout.Add(id, source.window);
    });
}

void CmCompositeRenderer::RemoveSourceRenderer(int id) {
    Post([this, id] {
        if (mSources.erase(id) == 0) return;
        if (const auto area = mLayout.Remove(id)) mGraphics->ClearBackBuffer(*area);
    });
}

void CmCompositeRenderer::UpdateRenderingWindows(std::map<int, SmPixelSize> windows) {
    Post([this, windows = std::move(windows)] {
        // The layout throws for an unknown id, which would drop the rest of the windows.
        for (const auto& [id, window] : windows)
            if (mSources.contains(id)) mLayout.SetWindowSize(id, window);
    });
}

void CmCompositeRenderer::SetRenderingHandler(ImRendererToolkit::ImRenderingHandler* handler) {
    if (handler == nullptr)
        NM_THROW(CmIntegrityError, "pRenderingHandler may not be null.", CmIntegrityErrorCode::OutOfRange);
    std::shared_ptr<ImRendererToolkit::ImRenderingHandler> previous;  // Deleted after the lock is released.
    const CmScopedCriticalSectionLock lock(mLock);
    // Wrapping the same pointer again would create a second owner and delete the handler twice.
    if (handler != mRenderingHandler.get()) previous = std::exchange(mRenderingHandler, decltype(previous)(handler));
}

void CmCompositeRenderer::SetDiagnosticsHandler(ImRendererToolkit::ImDiagnosticsHandler* handler) {
    if (handler == nullptr)
        NM_THROW(CmIntegrityError, "diagnosticsHandler may not be null.", CmIntegrityErrorCode::OutOfRange);
    std::shared_ptr<ImRendererToolkit::ImDiagnosticsHandler> previous;  // Deleted after the lock is released.
    const CmScopedCriticalSectionLock lock(mLock);
    if (handler != mDiagnosticsHandler.get())
        previous = std::exchange(mDiagnosticsHandler, decltype(previous)(handler));
}

// The wait comes before the images are collected, so that a picture is never held back for a frame.
bool CmCompositeRenderer::ThreadFunction(void*) {
    SetThreadName("Render");
    while (!mStop.IsSet()) {
        // Stays false if Tick throws, so a lasting failure leads to pauses and not to a busy loop.
        bool isActive = false;
        IgnoreFailure([&] { isActive = Tick(); });
        if (!isActive)
            Pause(InactivePause);
        else if (GetSteadyTime() - mLastDelivery > IdleAfter)
            Pause(IdlePause);
        else
            mGraphics->WaitForVerticalBlank();
    }
    return true;
}

void CmCompositeRenderer::Pause(std::int64_t milliseconds) {
    // The condition stays set once Stop has set it, so this wait and later ones end early.
    mStop.Wait(NmTimeStamp::CmTimeSpan::FromMilliseconds(milliseconds));
}

bool CmCompositeRenderer::Tick() {
    ProcessCommands();
    ReportDiagnostics();
    if (mIsDeviceLost || CmDX9Information::GetInstance().IsResetRequired()) RecreateGraphicsContext();

    std::shared_ptr<ImRendererToolkit::ImRenderingHandler> handler;
    {
        const CmScopedCriticalSectionLock lock(mLock);
        // The copy keeps the handler alive during its call, which runs without the lock, so it can
        // be replaced meanwhile.
        handler = mRenderingHandler;
    }
    // Returning before the images are collected leaves them with their sources.
    if (!handler || !CmDX9Information::GetInstance().IsSessionUnlocked()) return false;

    const ImRendererToolkit::RenderingInformationMap frame = DrawImages(CollectImages());
    if (!frame.empty() && !mStop.IsSet()) {
        mLastDelivery = GetSteadyTime();
        IgnoreFailure([&] { handler->OnRendering(frame); });
    }
    return true;
}

void CmCompositeRenderer::ProcessCommands() {
    std::vector<Command> commands;
    {
        const CmScopedCriticalSectionLock lock(mLock);
        // Commands run outside the lock in the order of posting, so callers are not held up, and a
        // window update finds a source that was added before it.
        commands.swap(mCommands);
    }
    for (const Command& command : commands) IgnoreFailure(command);
}

void CmCompositeRenderer::ReportDiagnostics() {
    if (GetSteadyTime() - mLastReport < ReportInterval) return;
    std::shared_ptr<ImRendererToolkit::ImDiagnosticsHandler> handler;
    {
        const CmScopedCriticalSectionLock lock(mLock);
        handler = mDiagnosticsHandler;
    }
    if (!handler) return;
    for (const auto& source : mSources) {
        CmDiagnosticsLogger& logger = source.second->GetDiagnostics();
        IgnoreFailure([&] { handler->OnDiagnostics(source.first, logger.GetValues()); });
        logger.Reset();
    }
    mLastReport = GetSteadyTime();
}

void CmCompositeRenderer::RecreateGraphicsContext() {
    mIsDeviceLost = true;  // The attempt clears the platform's own flag, even if it fails.
    // If this throws, the old context stays in place and the flag stays set, so the next turn
    // tries again.
    mGraphics = std::make_unique<CmDx11GraphicsContext>(mStop);
    mIsDeviceLost = false;
    Relayout();
    Pause(DeviceSettlingTime);
    for (const auto& source : mSources) IgnoreFailure([&] { source.second->OnDeviceReset(); });
}

// After a failure the sources have no areas, so their next pictures cause another attempt.
void CmCompositeRenderer::Relayout() {
    mGraphics->ReleaseAllBackBuffers();
    IgnoreFailure([&] { mLayout.Relayout([&](SmPixelSize size) { return mGraphics->CreateBackBuffer(size); }); });
}

std::map<int, CmImageDetails> CmCompositeRenderer::CollectImages() {
    std::map<int, CmImageDetails> images;
    bool needsRelayout = false;
    for (const auto& source : mSources) {
        IgnoreFailure([&] {
            CmImageDetails image;
            // The image has left its source by now, so one from before a switch between live and
            // playback is dropped for good.
            if (!source.second->GetNextImage(image) || image.isLive != source.second->IsLive()) return;
            // Asked for each accepted image even when a Relayout is already certain, since the
            // call records the size that Relayout needs. One Relayout after the loop then serves
            // them all.
            if (!mLayout.AllocateArea(source.first, image.GetTextureSize())) needsRelayout = true;
            images.emplace(source.first, std::move(image));
        });
    }
    if (needsRelayout) Relayout();
    return images;
}

ImRendererToolkit::RenderingInformationMap CmCompositeRenderer::DrawImages(
    const std::map<int, CmImageDetails>& images) {
    ImRendererToolkit::RenderingInformationMap frame;
    std::set<std::uint32_t> drawn;
    for (const auto& [id, image] : images) {
        std::shared_ptr<const ImPresentSurface> backBuffer;
        std::optional<SmBackBufferArea> area = mLayout.GetPictureArea(id);
        try {
            if (area) {
                mGraphics->CopyToBackBuffer(image.surface, *area);
                backBuffer = mGraphics->GetBackBufferD3D9Surface(area->backBuffer);
                drawn.insert(area->backBuffer);
            } else if (const SmPixelSize size = image.GetTextureSize();
                       IsLargePicture(size) && std::max(size.width, size.height) <= MaximumPictureSide) {
                // A large picture is shown from its own surface, which has no border, so it starts
                // at 0, 0.
                area = SmBackBufferArea{.size = size};
                backBuffer = mGraphics->GetD3D9Surface(image.surface);
            }
        } catch (const NmError::CmError&) {  // The picture is published without a surface.
        }
        frame[id] = std::make_shared<CmD3D9SurfaceRenderingInformation>(
            image, backBuffer, backBuffer ? *area : SmBackBufferArea(), mLayout.GetWindowSize(id));
    }
    // Pictures share back buffers, so waiting until the loop is done takes one flush for each
    // buffer instead of one for each picture.
    for (const std::uint32_t id : drawn) mGraphics->FlushBackBuffer(id);
    return frame;
}

}  // namespace NmToolkit
