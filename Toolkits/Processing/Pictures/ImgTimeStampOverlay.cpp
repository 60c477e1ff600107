/*
 * Draws the time of each picture as text, in the zone that the settings name. The overlay is kept
 * between pictures and only gets a new text, until a picture of another height needs another
 * placement.
 */
#include "Toolkits/Processing/Pictures/ImgTimeStampOverlay.h"

#include <stdexcept>
#include <utility>

#include "Primitives/TimeStamp/TimeZone.h"

namespace NmToolkit {
namespace {

using namespace NmMediaProcessing;
using NmTimeStamp::CmTimeStampOS;

SmOverlayPlacement GetPlacement(std::uint64_t pictureHeight) {
    constexpr std::uint64_t tallestWithFixedFont = 480;
    SmOverlayPlacement placement(AlignLeft | AlignTop);
    // A height of 480 still gets the fixed font, and 481 the scaled one.
    if (pictureHeight > tallestWithFixedFont) {
        placement.flags |= ScaleWithImage;
        placement.scalingFactor = 0.03;
    }
    return placement;
}

}  // namespace

CmCommit CmImgTimeStampOverlay::ReadSettings() {
    const std::string zone = Settings().GetStringValue("time_zone", "");
    // Falling back to the machine's zone would put a wrong time on the picture.
    if (!zone.empty() && zone != "local" && !CmTimeStampOS::IsKnownTimeZone(zone))
        throw std::invalid_argument("There is no time zone '" + zone + "'");
    return [this, base = CmImageTransform::ReadSettings(), zone]() mutable {
        base();
        mTimeZone = zone;
    };
}

void CmImgTimeStampOverlay::Transform(CmImage& image) {
    // The exchange stores the new height and returns the old one, so GetPlacement below already
    // sees the new height.
    if (std::exchange(mHeight, image.GetHeight()) != image.GetHeight() || !mOverlay)
        mOverlay.emplace("", GetPlacement(mHeight), "");
    mOverlay->SetText(CmTimeStampOS::GetAsString(image.GetAttributes().timeStamp, mTimeZone));
    image.Transform(*mOverlay);
}

}  // namespace NmToolkit
