/*
 * Flattens panoramic pictures with one dewarper that is kept from picture to picture. ReadSettings
 * reads a lens, a view and an output size, and does what can be refused before it returns the
 * commit, so that a refused update leaves the running dewarper as it was. The commit passes on
 * only values that differ from those given last. Transform prepares the dewarper with the first
 * picture after a rebuild or a failure.
 */
#include "Toolkits/Processing/Pictures/ImgImmerVisionPtz.h"

#include <cmath>
#include <stdexcept>
#include <utility>

#include "MediaProcessing/Image/Operations/ImageResize.h"

namespace NmToolkit {
namespace {

using namespace NmMediaProcessing;

constexpr double LargestViewValue = 1e6;  // Values beyond 0 to 1 mean the nearest possible view.

SmCameraPosition ReadCameraPosition(CmStageSettings& settings) {
    const std::string name = settings.GetStringValue("camera_position", "wall");
    if (name == "ceiling") return SmCameraPosition::Ceiling;
    if (name == "ground") return SmCameraPosition::Ground;
    if (name != "wall") settings.ReportUnknown("camera_position", name);
    return SmCameraPosition::Wall;
}

}  // namespace

CmCommit CmImgImmerVisionPtz::ReadSettings() {
    const SmLens lens{ReadCameraPosition(Settings()), Settings().GetStringValue("lens_definition", ""),
                      Settings().GetStringValue("lens_rpl", "")};
    // The range check below is a negation because every ordered comparison with NaN is false, so
    // NaN is refused too.
    const SmView view{Settings().GetDoubleValue("pan", 0.5), Settings().GetDoubleValue("tilt", 0.5),
                      Settings().GetDoubleValue("zoom", 1.0)};
    // The dewarper refuses nothing else, so the rest cannot fail.
    for (const double value : {view.pan, view.tilt, view.zoom})
        if (!(std::abs(value) <= LargestViewValue)) throw std::invalid_argument("The view is out of range");
    const SmOutputSize size = ReadOutputSize(Settings());
    // Built only for the checks of its constructor, so that a bad size is refused here and not
    // inside the commit.
    [[maybe_unused]] const CmImageResize sizeCheck(size.width, size.height, /*keepPixelAspectRatio=*/false,
                                                   /*allowUpscaling=*/true);

    return [=, this, base = CmImageTransform::ReadSettings(),
            dewarper = lens != mLens ? MakeDewarper(lens) : nullptr]() mutable {
        base();
        if (dewarper) {
            mDewarper = std::move(dewarper);
            // A new dewarper knows neither view nor size. Emptying both makes the comparisons
            // below hand them over again.
            mView.reset();
            mSize.reset();
            mIsInitialized = false;
        }
        mLens = lens;
        if (view != mView) mDewarper->SetNormalizedPosition(view.pan, view.tilt, view.zoom);
        mView = view;
        if (size != mSize) mDewarper->SetOutputSize(size.width, size.height);
        mSize = size;
    };
}

CmImgImmerVisionPtz::CmDewarperPtr CmImgImmerVisionPtz::MakeDewarper(const SmLens& lens) {
    // If both texts are given, rpl wins.
    const std::string& text = lens.rpl.empty() ? lens.definition : lens.rpl;
    if (text.empty())
        return std::make_unique<CmImmerVisionTransformation>(SmViewType::Flat, lens.position, SmDewarper::Processor);
    return std::make_unique<CmImmerVisionTransformation>(SmViewType::Flat, lens.position, text, SmDewarper::Processor);
}

void CmImgImmerVisionPtz::Transform(CmImage& image) {
    // After a failure the dewarper is prepared with this picture and tried again, in case its size has changed.
    for (bool isRetry = false;; isRetry = true) {
        // Initialize stands outside the try block, so its own failure is not retried here. The
        // next picture starts with it again.
        if (!mIsInitialized) mDewarper->Initialize(image);
        mIsInitialized = true;
        try {
            return image.Transform(*mDewarper);
        } catch (const NmError::CmError&) {
            mIsInitialized = false;
            if (isRetry) throw;
        }
    }
}

}  // namespace NmToolkit
