#include "Toolkits/Processing/Pictures/ImgImmerVisionPtz.h"

namespace NmToolkit {
namespace {

using namespace NmMediaProcessing;

SmCameraPosition FindCameraPosition(const std::string& name) {
    if (name == "ceiling") return SmCameraPosition::Ceiling;
    return name == "ground" ? SmCameraPosition::Ground : SmCameraPosition::Wall;
}

}  // namespace

void CmImgImmerVisionPtz::Configure() {
    CmImageTransform::Configure();
    const SmLens lens{FindCameraPosition(Settings().GetStringValue("camera_position", "wall")),
                      Settings().GetStringValue("lens_definition", ""), Settings().GetStringValue("lens_rpl", "")};
    if (lens != mLens) SetLens(lens);

    const SmView view{Settings().GetDoubleValue("pan", 0.5), Settings().GetDoubleValue("tilt", 0.5),
                      Settings().GetDoubleValue("zoom", 1.0)};
    if (view != mView) mDewarper->SetNormalizedPosition(view.pan, view.tilt, view.zoom);
    mView = view;

    const SmOutputSize size = ReadOutputSize(Settings());
    if (size != mSize) mDewarper->SetOutputSize(size.width, size.height);
    mSize = size;
}

void CmImgImmerVisionPtz::SetLens(const SmLens& lens) {
    const std::string& text = lens.rpl.empty() ? lens.definition : lens.rpl;
    mDewarper = text.empty() ? std::make_unique<CmImmerVisionTransformation>(SmViewType::Flat, lens.position,
                                                                             SmDewarper::Processor)
                             : std::make_unique<CmImmerVisionTransformation>(SmViewType::Flat, lens.position, text,
                                                                             SmDewarper::Processor);
    mLens = lens;
    mView.reset();
    mSize.reset();
    mIsInitialized = false;
}

void CmImgImmerVisionPtz::Transform(CmImage& image) {
    // After a failure the dewarper is prepared with this picture and tried once more, in case its size has changed.
    for (bool isRetry = false;; isRetry = true) {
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
