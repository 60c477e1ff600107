// The attributes that accompany a picture's pixels.
#pragma once

#include <cstdint>
#include <memory>

#include "MediaProcessing/Image/ColorFormat.h"
#include "MediaProcessing/Image/ImageOrientation.h"
#include "Primitives/TimeStamp/TimeStamp.h"

namespace NmMediaProcessing {

class ImImageAttributes {
public:
    virtual ~ImImageAttributes() = default;
    virtual std::unique_ptr<ImImageAttributes> Clone() const = 0;
};

class CmStandardImageAttributes : public ImImageAttributes {
public:
    std::unique_ptr<ImImageAttributes> Clone() const override {
        return std::make_unique<CmStandardImageAttributes>(*this);
    }

    NmTimeStamp::CmTimeStamp timeStamp;
    bool isKeyFrame = false;
    SmInterlacing interlacing = SmInterlacing::Progressive;
    SmImageOrientation orientation;
    std::uint32_t reserved = 0;  // Copied, but never read.
    SmSubColorFormat subColorFormat = SmSubColorFormat::NotApplicable;
    double pixelAspectRatio = 1.0;   // The width of a pixel divided by its height.
    double secondScaleFactor = 1.0;  // Accompanies pixelAspectRatio.
    // After a loss, the decoder has erased what masks hide from the pictures to which this one can refer. Otherwise it
    // can be in any place.
    bool erasesHidden = false;
    // Decoders set this on estimated or damaged pictures. Motion detection makes allowance for what drifts in them.
    bool skip = false;
};

}  // namespace NmMediaProcessing
