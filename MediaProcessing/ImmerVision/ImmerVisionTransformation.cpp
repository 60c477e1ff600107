/*
 * Steers a dewarper through positions from 0 to 1, which are turned into degrees and back by
 * ranges that depend on the camera position and the zoom limits. The ranges are worked out anew
 * for each call, so changing the camera position changes what a normalized position means.
 * Steering acts on the first view, while ResetViews sets them all. The functions at the end build
 * a transformation from a lens configuration or a document and turn refusals into null.
 */
#include "MediaProcessing/ImmerVision/ImmerVisionTransformation.h"

#include <algorithm>
#include <vector>

#include "MediaProcessing/ImmerVision/ImmerVisionDirectX11.h"
#include "MediaProcessing/LensConfiguration/LensConfiguration.h"
#include "Primitives/Error/Error.h"

namespace NmMediaProcessing {

namespace {

constexpr char DefaultLens[] = "A0IFV";

// Maps degrees to the range from 0 to 1 and back.
struct SmRange {
    // Ceiling tilt starts at 0 and spans 90, so 0.5 gives 45 degrees, and 1.5 is clamped and gives
    // 90.
    float ToDegrees(double normalized) const {
        return static_cast<float>(from + std::clamp(normalized, 0.0, 1.0) * span);
    }
    // Not clamped: degrees set through SetPositions may lie outside the range and then give less
    // than 0 or more than 1. An empty range gives 0 instead of a division by zero.
    double Normalize(float degrees) const { return span != 0 ? (degrees - from) / span : 0; }

    double from = 0, span = 0;
};

struct SmRanges {
    SmRange pan, tilt, zoom;
};

// For an unknown camera position, pan and tilt have no range.
SmRanges GetRanges(const CmImmerVision& dewarper) {
    float minimum, maximum;
    dewarper.GetZoomLimits(minimum, maximum);
    const SmRange zoom{minimum, maximum - minimum};
    switch (dewarper.GetCameraPosition()) {
        case SmCameraPosition::Wall:
            // Each pair is a start and a width, not two ends: -90 and 180 stand for -90 to 90
            // degrees.
            return {{-90, 180}, {-90, 180}, zoom};
        case SmCameraPosition::Ceiling:
            return {{-180, 360}, {0, 90}, zoom};
        case SmCameraPosition::Ground:
            return {{-180, 360}, {-90, 90}, zoom};
    }
    return {{}, {}, zoom};
}

}  // namespace

CmImmerVisionTransformation::CmImmerVisionTransformation(SmViewType viewType, SmCameraPosition cameraPosition,
                                                         SmDewarper implementation)
    : CmImmerVisionTransformation(viewType, cameraPosition, DefaultLens, implementation) {}

CmImmerVisionTransformation::CmImmerVisionTransformation(SmViewType viewType, SmCameraPosition cameraPosition,
                                                         const std::string& lensRPL, SmDewarper implementation,
                                                         float fieldOfView) {
    // Comes first because it creates the dewarper that the next lines configure. ResetViews comes
    // last, since its ranges depend on the camera position.
    SetImplementation(implementation);
    mDewarper->SetLensRPL(lensRPL);
    mDewarper->SetViewType(viewType);
    mDewarper->SetCameraPosition(cameraPosition);
    mDewarper->SetFieldOfView(fieldOfView);
    ResetViews();
}

void CmImmerVisionTransformation::SetImplementation(SmDewarper implementation) {
    mDewarper = implementation == SmDewarper::Surface ? std::make_unique<CmImmerVisionDirectX11>()
                                                      : std::make_unique<CmImmerVision>();
    // The new dewarper gets a lens at once, so it has one even if the caller sets nothing else.
    mDewarper->SetLensRPL(DefaultLens);
    mImplementation = implementation;
}

void CmImmerVisionTransformation::TransformSurface(DxSurfacePtr& surface) {
    // The type of the dewarper decides, not mImplementation.
    auto* const dewarper = dynamic_cast<CmImmerVisionDirectX11*>(mDewarper.get());
    if (dewarper == nullptr)
        NM_THROW(NmError::CmIntegrityError, "The processor dewarper cannot transform surfaces",
                 NmError::CmIntegrityErrorCode::InvalidState);
    dewarper->Transform(surface);
}

std::unique_ptr<ImImageTransformation> CmImmerVisionTransformation::Clone() const {
    // Going through the constructor is what resets the views: it ends with ResetViews, and nothing
    // copies the positions over.
    return ReleaseClone(std::make_unique<CmImmerVisionTransformation>(
        mDewarper->GetViewType(), mDewarper->GetCameraPosition(), mDewarper->GetLensRPL(), mImplementation,
        mDewarper->GetFieldOfView()));
}

void CmImmerVisionTransformation::ResetViews() {
    // Views count from 1, so the last one is included. For Ceiling this gives pan 0, tilt 45 and
    // the upper zoom limit.
    for (std::uint64_t view = 1; view <= CmImmerVision::ViewCount; ++view) SetNormalizedView(view, 0.5, 0.5, 1);
}

std::uint32_t CmImmerVisionTransformation::GetCameraPosition() const {
    const SmCameraPosition position = mDewarper->GetCameraPosition();
    // Everything above Ground is reported as Ceiling, which is how the dewarper treats an unknown
    // position.
    return static_cast<std::uint32_t>(position <= SmCameraPosition::Ground ? position : SmCameraPosition::Ceiling);
}

void CmImmerVisionTransformation::SetNormalizedView(std::uint64_t view, double pan, double tilt, double zoom) {
    const SmRanges ranges = GetRanges(*mDewarper);
    mDewarper->SetPosition(ranges.pan.ToDegrees(pan), ranges.tilt.ToDegrees(tilt), ranges.zoom.ToDegrees(zoom), view);
}

void CmImmerVisionTransformation::SetNormalizedPosition(double pan, double tilt, double zoom) {
    SetNormalizedView(1, pan, tilt, zoom);
}

void CmImmerVisionTransformation::GetNormalizedPosition(double& pan, double& tilt, double& zoom) const {
    NmPlatform::SmLensView view;
    mDewarper->GetPosition(1, view.pan, view.tilt, view.zoom);
    const SmRanges ranges = GetRanges(*mDewarper);
    zoom = ranges.zoom.Normalize(view.zoom);
    // For an unknown camera position only the zoom is written; pan and tilt keep what the caller
    // had in them.
    if (ranges.pan.span == 0) return;
    pan = ranges.pan.Normalize(view.pan);
    tilt = ranges.tilt.Normalize(view.tilt);
}

void CmImmerVisionTransformation::GetPositions(std::list<double>& positions) const {
    NmPlatform::SmLensView view;
    mDewarper->GetPosition(1, view.pan, view.tilt, view.zoom);
    positions = {view.pan, view.tilt, view.zoom};
}

void CmImmerVisionTransformation::SetPositions(const std::list<double>& positions) {
    // A list of any other length is ignored without an error, and the view stays.
    if (positions.size() != 3) return;
    const std::vector<float> degrees(positions.begin(), positions.end());
    mDewarper->SetPosition(degrees[0], degrees[1], degrees[2], 1);
}

std::unique_ptr<CmImmerVisionTransformation> CreateTransformation(const ImPanoramicLensConfiguration* configuration) {
    // The cast gives null for a null pointer as well as for another class, so one check covers
    // both.
    const auto* const lens = dynamic_cast<const CmImmerVisionLensConfiguration*>(configuration);
    if (lens == nullptr) return nullptr;
    try {
        return std::make_unique<CmImmerVisionTransformation>(SmViewType::Flat, lens->GetCameraMount(), lens->GetRPL(),
                                                             SmDewarper::Surface, lens->GetFovAngle());
    } catch (const NmError::CmError&) {
        return nullptr;
    }
}

std::unique_ptr<CmImmerVisionTransformation> LoadTransformation(NmXerces::CmXmlDocumentWrapper& document,
                                                                bool underCamera, std::string& error) {
    // The configuration is a temporary that lives until the end of this statement. That is long
    // enough, as CreateTransformation keeps no pointer to it.
    return CreateTransformation(ReadLensConfiguration(SelectLensNode(document, underCamera), error).get());
}

}  // namespace NmMediaProcessing
