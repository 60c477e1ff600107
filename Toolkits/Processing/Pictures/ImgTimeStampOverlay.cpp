#include "Toolkits/Processing/Pictures/ImgTimeStampOverlay.h"

#include <utility>

#include "Primitives/TimeStamp/TimeZone.h"

namespace NmToolkit {
namespace {

using namespace NmMediaProcessing;
using NmTimeStamp::CmTimeStampOS;

SmOverlayPlacement GetPlacement(std::uint64_t pictureHeight) {
    constexpr std::uint64_t tallestWithFixedFont = 480;
    SmOverlayPlacement placement(AlignLeft | AlignTop);
    if (pictureHeight > tallestWithFixedFont) {
        placement.flags |= ScaleWithImage;
        placement.scalingFactor = 0.03;
    }
    return placement;
}

}  // namespace

void CmImgTimeStampOverlay::Configure() {
    CmImageTransform::Configure();
    mTimeZone = Settings().GetStringValue("time_zone", "");
    mIsValidTimeZone = mTimeZone.empty() || mTimeZone == "local" || CmTimeStampOS::IsKnownTimeZone(mTimeZone);
}

CmDataPtr CmImgTimeStampOverlay::Process(CmDataPtr item) {
    // Falling back to the machine's zone would put a wrong time on the picture.
    if (!mIsValidTimeZone) RefuseItem("There is no time zone '" + mTimeZone + "'.");
    return CmImageTransform::Process(std::move(item));
}

void CmImgTimeStampOverlay::Transform(CmImage& image) {
    if (std::exchange(mHeight, image.GetHeight()) != image.GetHeight() || !mOverlay)
        mOverlay.emplace("", GetPlacement(mHeight), "");
    mOverlay->SetText(CmTimeStampOS::GetAsString(image.GetAttributes().timeStamp, mTimeZone));
    image.Transform(*mOverlay);
}

}  // namespace NmToolkit
