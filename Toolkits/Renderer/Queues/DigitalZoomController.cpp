/*
 * Steers a lens that turns a fisheye picture into a flat view. Host movements go through
 * ChangeView, which alters the lens under the lock and then reports the change, while Prepare
 * draws a picture through the same lens. The first Prepare with a valid size makes the controller
 * ready and applies the view state kept until then. Sizes for snapshots follow from the current
 * field of view.
 */
#include "Toolkits/Renderer/Queues/DigitalZoomController.h"

#include <algorithm>
#include <cmath>
#include <list>
#include <locale>
#include <sstream>
#include <utility>

#include "MediaProcessing/ImmerVision/ImmerVisionTransformation.h"
#include "Primitives/Xerces/Xerces.h"
#include "Toolkits/Framework/Errors/ToolkitErrors.h"

namespace NmToolkit {
namespace {

using NmMediaProcessing::CmImmerVisionTransformation;
using NmThread::CmScopedCriticalSectionLock;

constexpr int ViewStateVersion = 1;
constexpr double HomeZoom = 0.75;
constexpr double PanStep = 0.1;    // A fraction of the view's width.
constexpr double ZoomStep = 0.05;  // In the square root of the normalized field of view.
// The lens rounds up to multiples of 4.
constexpr std::int32_t MaximumViewSide = MaximumPictureSide / 4 * 4;

// The text holds the version, the camera position, the number of values and the values. They are
// all read before the lens is touched, so a text that is cut short, or was made for another camera
// position, leaves the view as it was. A count that is too large ends at the first failed read.
void ApplyViewState(CmImmerVisionTransformation& lens, const std::string& state) {
    std::istringstream text(state);
    text.imbue(std::locale::classic());
    std::int64_t version = 0, mount = 0, count = 0;
    if (!(text >> version >> mount >> count) || version != ViewStateVersion || mount != lens.GetCameraPosition())
        return;
    std::list<double> values;
    for (; count > 0; --count)
        if (!(text >> values.emplace_back())) return;
    try {
        lens.SetPositions(values);
    } catch (const NmError::CmError&) {  // An angle is out of range, so the view stays.
    }
}

// Equal steps in the root make the change in zoom smaller as the view narrows. From 0.25 the root
// is 0.5, so one step in gives 0.45 squared, which is 0.2025, and one step out gives 0.3025. Pan
// and tilt are read first because they have to be written back with the zoom.
void StepZoom(CmImmerVisionTransformation& lens, double step) {
    double pan = 0.5, tilt = 0.5, zoom = 0;
    lens.GetNormalizedPosition(pan, tilt, zoom);
    const double root = std::clamp(std::sqrt(std::max(zoom, 0.0)) + step, 0.0, 1.0);
    lens.SetNormalizedPosition(pan, tilt, root * root);
}

}  // namespace

CmDigitalZoomController::CmDigitalZoomController(const std::string& configuration, std::function<void()> onChange)
    : mOnChange(std::move(onChange)) {
    using InvalidValue = CmInvalidArgumentError<ImInvalidArgumentError::InvalidValue>;
    if (configuration.empty()) throw InvalidValue("configurationXML", "", "Configuration is empty");
    std::string error;
    mLens = NmMediaProcessing::LoadTransformation(*NmXerces::CmXmlWrapper::LoadXml(configuration),
                                                  /*underCamera=*/false, error);
    if (!mLens) throw InvalidValue("configurationXML", configuration, error);
    mLens->SetFlipVertical(false);
    mLens->SetZoom(HomeZoom);
}

CmDigitalZoomController::~CmDigitalZoomController() = default;

// A refused change, or one that comes before the controller is ready, returns without a report.
// The lock ends with the try block, and mChanged is set before the callback, so a callback that
// asks TakeChange already sees the change.
void CmDigitalZoomController::ChangeView(const std::function<void(Lens&, double)>& change) {
    try {
        const CmScopedCriticalSectionLock lock(mLock);
        if (!mIsReady) return;
        change(*mLens, mAspectRatio);
    } catch (const NmError::CmError&) {
        return;
    }
    mChanged = true;
    mOnChange();
}

void CmDigitalZoomController::SetViewState(const std::string& state) {
    {
        const CmScopedCriticalSectionLock lock(mLock);
        // Once set, mIsReady stays true, so it cannot be reset between this check and the one in
        // ChangeView. A newer state replaces one that is still waiting.
        if (!mIsReady) {
            mPendingViewState = state;
            return;
        }
    }
    ChangeView([&](Lens& lens, double) { ApplyViewState(lens, state); });
}

std::string CmDigitalZoomController::GetViewState() {
    const CmScopedCriticalSectionLock lock(mLock);
    if (!mIsReady) return mPendingViewState;
    std::list<double> values;
    mLens->GetPositions(values);
    std::ostringstream text;
    // ApplyViewState reads with the same locale. Another one could write a decimal comma or group
    // digits, and the text would not be read back.
    text.imbue(std::locale::classic());
    text.precision(15);
    text << ViewStateVersion << ' ' << mLens->GetCameraPosition() << ' ' << values.size();
    for (const double value : values) text << ' ' << value;
    return text.str();
}

void CmDigitalZoomController::CenterOn(double x, double y) {
    ChangeView([&](Lens& lens, double) { lens.MoveView(x, y); });
}

void CmDigitalZoomController::ZoomToArea(double left, double top, double right, double bottom) {
    // One infinite or NaN argument makes the sum infinite or NaN, so a single test covers all
    // four.
    if (!std::isfinite(left + top + right + bottom)) return;
    ChangeView([&](Lens& lens, double) { lens.ZoomToRectangle(left, right, top, bottom, /*onInput=*/false); });
}

void CmDigitalZoomController::Move(std::int32_t direction) {
    // Clockwise from Up.
    static constexpr std::pair<int, int> steps[] = {{0, -1}, {1, -1}, {1, 0},  {1, 1},
                                                    {0, 1},  {-1, 1}, {-1, 0}, {-1, -1}};
    // This check also protects the table, which has eight entries. Home and the two zooms must
    // return before `direction` is used as an index. The entry {1, 0}, for example, moves the view
    // to 0.6, 0.5, where 0.5, 0.5 is the present centre.
    if (direction < Up || direction > ZoomOut) return;
    ChangeView([&](Lens& lens, double aspectRatio) {
        if (direction == Home) return lens.SetZoom(HomeZoom);
        if (direction == ZoomIn || direction == ZoomOut)
            return StepZoom(lens, direction == ZoomIn ? -ZoomStep : ZoomStep);
        lens.MoveView(0.5 + steps[direction].first * PanStep, 0.5 + steps[direction].second * PanStep / aspectRatio);
    });
}

double CmDigitalZoomController::GetZoomFactor() {
    const CmScopedCriticalSectionLock lock(mLock);
    double pan = 0, tilt = 0, zoom = 0;
    mLens->GetNormalizedPosition(pan, tilt, zoom);
    // Maps the normalized field of view from 0..1 to 0.1..1, so the factor grows as the view
    // widens: 0.25 gives 0.325.
    return 0.1 + 0.9 * zoom;
}

SmPixelSize CmDigitalZoomController::GetSnapshotSize(SmPixelSize picture, SmPixelSize window) {
    if (window.width <= 0 || window.height <= 0) window = picture;
    const double ratio = static_cast<double>(window.width) / window.height;
    // With a picture of 2000 x 2000 and a factor of 0.325 the shorter side is 650. A window of
    // 1600 x 800 has the ratio 2, so the snapshot is 1300 x 650. The sides are clamped separately,
    // so the shape can change at the limits.
    const double shorter = std::max(picture.width, picture.height) * GetZoomFactor();
    const auto toSide = [](double side) {
        return static_cast<std::int32_t>(std::clamp<double>(side, 1, MaximumViewSide));
    };
    if (ratio > 1) return {toSide(shorter * ratio), toSide(shorter)};
    return {toSide(shorter), toSide(shorter / ratio)};
}

bool CmDigitalZoomController::Prepare(NmMediaProcessing::DxSurfacePtr& surface, SmPixelSize size) {
    if (size.width <= 0 || size.height <= 0) return false;
    const CmScopedCriticalSectionLock lock(mLock);
    mLens->SetOutputSize(std::min(size.width, MaximumViewSide), std::min(size.height, MaximumViewSide));
    // The lens needs its output size before it can take a view state. The exchange makes this
    // happen once, and no change is reported because the picture being prepared already shows the
    // new view.
    if (!std::exchange(mIsReady, true)) ApplyViewState(*mLens, std::exchange(mPendingViewState, {}));
    mAspectRatio = static_cast<double>(size.width) / size.height;
    try {
        mLens->TransformSurface(surface);
        return true;
    } catch (const NmError::CmError&) {
        return false;
    }
}

}  // namespace NmToolkit
