// The dewarped view into a fisheye picture. The host steers it, and the image queues draw their pictures through it.
//
// The lens learns its sizes from the first picture. Until then the controller is not ready: it keeps a view state for
// later and ignores all other movements. doc/toolkits/renderer.md describes the view-state text.
//
// Thread-safe. Failures: the constructor throws ImInvalidArgumentError for an unusable lens, and the XML parser's error
// for a malformed text. Movements that the lens refuses are ignored.
#pragma once

#include <atomic>
#include <functional>
#include <memory>
#include <string>

#include "MediaProcessing/DxSurface/DxSurface.h"
#include "Primitives/Lock/CriticalSection.h"
#include "Toolkits/Renderer/Common/RenderingParameters.h"

namespace NmMediaProcessing {
class CmImmerVisionTransformation;
}

namespace NmToolkit {

class CmDigitalZoomController final : public ImDigitalZoomController {
public:
    // `onChange` runs on the thread that moved the view, without a lock.
    explicit CmDigitalZoomController(
        const std::string& configuration, std::function<void()> onChange = [] {});
    ~CmDigitalZoomController();

    void SetViewState(const std::string& state) override;
    std::string GetViewState() override;
    void CenterOn(double x, double y) override;
    void ZoomToArea(double left, double top, double right, double bottom) override;
    void Move(std::int32_t direction) override;
    double GetZoomFactor() override;

    // Replaces an upright BGRA surface by the view, whose sides are rounded up to multiples of 4. Returns false and
    // leaves the surface alone if a side is not positive or the lens fails.
    [[nodiscard]] bool Prepare(NmMediaProcessing::DxSurfacePtr& surface, SmPixelSize size);
    // The size of a snapshot through this view. It has the window's shape, and more pixels the wider the view is.
    SmPixelSize GetSnapshotSize(SmPixelSize picture, SmPixelSize window);
    // Returns whether the view has changed since the last call.
    [[nodiscard]] bool TakeChange() { return mChanged.exchange(false); }

private:
    using Lens = NmMediaProcessing::CmImmerVisionTransformation;

    // Runs the change under the lock, with the lens and the view's aspect ratio, if the controller is ready.
    void ChangeView(const std::function<void(Lens&, double)>& change);

    const std::function<void()> mOnChange;
    std::atomic<bool> mChanged{false};

    NmThread::CmCriticalSection mLock{"CmDigitalZoomController"};
    std::unique_ptr<Lens> mLens NM_GUARDED_BY(mLock);
    bool mIsReady NM_GUARDED_BY(mLock) = false;
    std::string mPendingViewState NM_GUARDED_BY(mLock);
    double mAspectRatio NM_GUARDED_BY(mLock) = 1;
};

}  // namespace NmToolkit
