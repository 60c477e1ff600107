/*
 * Draws a chosen view of a fisheye image into an output image by means of mLens. Transform
 * converts and normalises the input, has SetUp configure the lens, and then draws. SetUp does its
 * work only if the lens is not initialised or a size has changed. Until then positions are merely
 * stored in mViews, and moving or zooming by picture coordinates does nothing; SetUp hands the
 * stored positions to the lens once it has accepted the parameters.
 */
#include "MediaProcessing/ImmerVision/ImmerVision.h"

#include <algorithm>
#include <cmath>

#include "MediaProcessing/Image/Operations/ImageColorFormatConvert.h"
#include "MediaProcessing/Image/Operations/NormalizeImage.h"
#include "MediaProcessing/Image/PlaneRows.h"
#include "Primitives/Error/Error.h"

namespace NmMediaProcessing {

using NmError::CmIntegrityError;
using NmPixels::SmSize;
using NmPlatform::SmLensStatus;
using NmPlatform::SmLensView;

namespace {

constexpr auto OutOfRange = NmError::CmIntegrityErrorCode::OutOfRange;
constexpr char GenericLens[] = "E0***";
constexpr float SmallestZoom = 6, LargestZoom = 180;
constexpr std::uint64_t OutputAlignment = 4;

// A side that is too large stays so, and is refused when the lens is set up.
std::uint32_t RoundUpToFour(std::uint64_t side) {
    // 33 becomes 36, while 32 and 0 stay. The limit is applied before the cast, which would
    // otherwise drop the upper bits and could turn a huge side into a small valid one.
    return (static_cast<std::uint32_t>(std::min(side, ImImageMemoryAllocation::MaximumSize + 1)) + 3) / 4 * 4;
}

bool AreEqual(SmSize a, SmSize b) { return a.width == b.width && a.height == b.height; }

SmSize GetSize(const CmImage& image) {
    return {static_cast<std::uint32_t>(image.GetWidth()), static_cast<std::uint32_t>(image.GetHeight())};
}

// Views are counted from 1 by callers, while mViews starts at 0.
void RequireView(std::uint64_t view, const std::string& location) {
    if (view < 1 || view > CmImmerVision::ViewCount)
        throw CmIntegrityError(location, "viewIndex out of allowed range", OutOfRange);
}

}  // namespace

// Each view starts straight ahead at the largest zoom value that the lens allows.
CmImmerVision::CmImmerVision() { mViews.fill({0, 0, mLens.GetZoomLimits().maximum}); }

void CmImmerVision::SetLensRPL(const std::string& rpl) {
    const SmLensStatus status = NmPlatform::CmFisheyeLens::CheckLensCode(rpl);
    if (status != SmLensStatus::Ok)
        NM_THROW(CmIntegrityError,
                 "Error setting lens RPL. Error code: " + std::to_string(static_cast<std::uint32_t>(status)),
                 OutOfRange);
    // The code is checked before it is stored, so a refused one leaves the old lens. "Generic" is
    // stored as GenericLens because SetUp compares with that to decide whether the field of view
    // applies.
    ChangeSetting(mLensRPL, rpl == "Generic" ? GenericLens : rpl);
}

void CmImmerVision::SetOutputSize(std::uint64_t width, std::uint64_t height) {
    // The lens learns of this at the next SetUp, which compares it with the size last accepted.
    mOutputSize = {RoundUpToFour(width), RoundUpToFour(height)};
}

void CmImmerVision::SetZoomLimits(float minimum, float maximum) {
    // Limits of 2 and 200 become 6 and 180. The clamp does not order them: 90 and 30 pass
    // unchanged, and mLens has to judge them.
    if (mLens.SetZoomLimits({std::clamp(minimum, SmallestZoom, LargestZoom),
                             std::clamp(maximum, SmallestZoom, LargestZoom)}) != SmLensStatus::Ok)
        NM_THROW(CmIntegrityError, "Error setting zoom limits", OutOfRange);
}

void CmImmerVision::GetZoomLimits(float& minimum, float& maximum) const {
    minimum = mLens.GetZoomLimits().minimum;
    maximum = mLens.GetZoomLimits().maximum;
}

void CmImmerVision::SetPosition(float pan, float tilt, float zoom, std::uint64_t view) {
    RequireView(view, NM_LOCATION);
    SmLensView position{pan, tilt, zoom};
    // Values that are not finite are refused even before the lens is set up. After that, view 1 is
    // set in the lens, while the others are only put to Correct. The position is stored last, so a
    // refused one leaves the old view in mViews.
    if (!std::isfinite(pan) || !std::isfinite(tilt) || !std::isfinite(zoom) ||
        (mInitialised && (view == 1 ? mLens.SetView(position) : mLens.Correct(position)) != SmLensStatus::Ok))
        NM_THROW(CmIntegrityError, "Error setting view position", OutOfRange);
    mViews[view - 1] = position;
}

void CmImmerVision::GetPosition(std::uint64_t view, float& pan, float& tilt, float& zoom) const {
    RequireView(view, NM_LOCATION);
    pan = mViews[view - 1].pan;
    tilt = mViews[view - 1].tilt;
    zoom = mViews[view - 1].zoom;
}

void CmImmerVision::MoveView(double x, double y) {
    if (!mInitialised) return;
    const SmLensView view = mViews[0];
    // x and y are fractions of the picture, and its centre at 0.5, 0.5 leaves the view alone. At a
    // zoom of 60 this gives 90 degrees, so x = 1 adds 45 to the pan and y = 0 adds 45 to the tilt.
    const double degreesAcross = view.zoom * 1.5;
    SetPosition(static_cast<float>(view.pan + (x - 0.5) * degreesAcross),
                static_cast<float>(view.tilt + (0.5 - y) * degreesAcross), view.zoom, 1);
}

void CmImmerVision::ZoomToRectangle(double x0, double x1, double y0, double y1, bool onInput) {
    // mParameters holds the sizes used below only once SetUp has succeeded.
    if (!mInitialised) return;
    const SmSize size = onInput ? mParameters.input : mParameters.output;
    const auto toPixel = [&](double x, double y) {
        // A flipped output is stored from the bottom up, so a y of 0.25 as seen lies at 0.75 in
        // memory. Points on the input need no such change.
        const double storedY = !onInput && mFlipVertical ? 1 - y : y;
        return NmPlatform::SmLensPoint{std::trunc(x * size.width), std::trunc(storedY * size.height)};
    };
    // The corners go around the rectangle. In another order the sides of the polygon would cross.
    const NmPlatform::SmLensPoint corners[] = {toPixel(x0, y0), toPixel(x0, y1), toPixel(x1, y1), toPixel(x1, y0)};
    SmLensView view;
    // If the lens finds no view for the rectangle, the present one stays and no error is raised.
    if ((onInput ? mLens.GetViewOfInputPolygon(corners, view) : mLens.GetViewOfOutputPolygon(corners, view)) ==
        SmLensStatus::Ok)
        SetPosition(view.pan, view.tilt, view.zoom, 1);
}

void CmImmerVision::RequireProgressive(SmInterlacing interlacing) {
    if (interlacing != SmInterlacing::Progressive)
        NM_THROW(CmIntegrityError, "ImmerVision transformation cannot handle interlaced images", OutOfRange);
}

CmImage CmImmerVision::PrepareInput(const CmImage& input) {
    if (!input.IsValid()) NM_THROW(CmIntegrityError, "Input image invalid", OutOfRange);
    RequireProgressive(input.GetAttributes().interlacing);
    CmImage prepared;
    if (input.GetColorFormat() == SmColorFormat::NV12) {
        CmImageColorFormatConvert(SmColorFormat::YCbCr420_Planar, 0).Execute(input, prepared);
        // NV12 takes two steps, first to planar and then to RGB24. The second call cannot come
        // back here, because the format is no longer NV12.
        return PrepareInput(prepared);
    }
    // RGB input keeps its format, which also becomes the format of the output. All other input is
    // drawn as RGB24.
    if (IsRGB(input.GetColorFormat()))
        prepared = input;
    else
        CmImageColorFormatConvert(SmColorFormat::RGB24, 0).Execute(input, prepared);
    CmNormalizeImage(true, {}).Execute(prepared);
    return prepared;
}

SmSize CmImmerVision::SetUp(SmSize inputSize) {
    // For a run of images of the same size this skips the whole setup after the first.
    if (mInitialised && AreEqual(inputSize, mParameters.input) && AreEqual(mOutputSize, mParameters.output))
        return mOutputSize;
    NmPlatform::SmLensParameters parameters{inputSize, mOutputSize};
    // A value beyond the last one known here falls back to a default instead of reaching the lens.
    // The camera position is treated alike.
    parameters.viewType = mViewType <= SmViewType::Reserved2 ? mViewType : SmViewType::Flat;
    parameters.cameraPosition =
        mCameraPosition <= SmCameraPosition::Ground ? mCameraPosition : SmCameraPosition::Ceiling;
    parameters.bottomUp = mFlipVertical;
    if (mLensRPL == GenericLens) parameters.fieldOfView = mFieldOfView;
    // A failure also clears the flag of an earlier success, so the next image tries again and
    // SetPosition stops consulting the lens.
    mInitialised = mLens.SetParameters(parameters) == SmLensStatus::Ok;
    if (!mInitialised) NM_THROW(CmIntegrityError, "Error setting transformation parameters", OutOfRange);
    mParameters = parameters;
    // This must follow the change of mInitialised, because SetPosition passes a view on to the
    // lens only when that is set.
    for (std::uint64_t i = 0; i < ViewCount; ++i) SetPosition(mViews[i].pan, mViews[i].tilt, mViews[i].zoom, i + 1);
    return mOutputSize;
}

// The size is that of the prepared image, since this is what Transform draws from.
void CmImmerVision::InitializeTransform(const CmImage& input) { SetUp(GetSize(PrepareInput(input))); }

void CmImmerVision::Transform(const CmImage& input, CmImage& output) {
    const CmImage prepared = PrepareInput(input);
    const SmSize size = SetUp(GetSize(prepared));
    // The output is first touched here, so input or settings that were refused above leave it as
    // it was.
    output.ResetIfShared();
    // The width is a multiple of four, so the rows need no padding for this alignment: 36 pixels
    // of RGB24 take 108 bytes.
    output.Allocate(size.width, size.height, prepared.GetColorFormat(), OutputAlignment);
    const auto& source = prepared.Allocator().GetPlane(0);
    const NmPixels::SmPixel pixel = GetWholePixelKind(source).value();
    if (mLens.Draw(ToPixelRows(source, pixel), ToPixelRows(output.Allocator().GetWriteablePlane(0), pixel), pixel) !=
        SmLensStatus::Ok)
        NM_THROW(CmIntegrityError, "Error excuting transformation", OutOfRange);
    // The lens got the same flag as bottomUp in SetUp. The attribute tells readers of the image
    // that its rows are stored that way.
    output.GetAttributes().orientation.verticalFlip = mFlipVertical;
    output.GetAttributes().timeStamp = prepared.GetAttributes().timeStamp;
}

}  // namespace NmMediaProcessing
