// What travels with a picture beside its pixels.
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
    std::uint32_t reserved = 0;  // copied, read by nothing
    SmSubColorFormat subColorFormat = SmSubColorFormat::NotApplicable;
    double pixelAspectRatio = 1.0;   // width of a pixel divided by its height
    double secondScaleFactor = 1.0;  // goes along with the ratio
    bool skip = false;               // decoders set it on estimated or damaged pictures; motion detection ignores those
};

}  // namespace NmMediaProcessing
