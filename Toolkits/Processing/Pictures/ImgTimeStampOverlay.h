// The stage "time_stamp_overlay", which writes each picture's time into its top left corner.
#pragma once

#include <cstdint>
#include <optional>
#include <string>

#include "MediaProcessing/Image/Overlays/TextOverlay.h"
#include "Toolkits/Processing/Pictures/ImageTransform.h"

namespace NmToolkit {

class CmImgTimeStampOverlay : public CmImageTransform {
public:
    using CmImageTransform::CmImageTransform;

private:
    CmCommit ReadSettings() override;
    void Transform(NmMediaProcessing::CmImage& image) override;

    std::string mTimeZone;
    std::optional<NmMediaProcessing::CmTextOverlay> mOverlay;
    std::uint64_t mHeight = 0;  // The height of the pictures for which mOverlay was made.
};

}  // namespace NmToolkit
