// Tells a motion check which picture a motion level belongs to. The objects live for one detection step.
//
// Not thread-safe. Failures: NmError::CmIntegrityError.
#pragma once

#include "MediaProcessing/Image/Image.h"
#include "Primitives/TimeStamp/TimeStamp.h"

namespace NmMediaProcessing {

class CmRegionMotionDetection;

class ImBasicMotionSourceInformation {
public:
    virtual ~ImBasicMotionSourceInformation() = default;
    virtual NmTimeStamp::CmTimeStamp GetTimeStamp() const = 0;
    // Returns the picture in the best quality available, which may have to be decoded first.
    virtual CmImage GetImage() const = 0;
};

class ImMotionSourceInformation : public ImBasicMotionSourceInformation {
public:
    // Returns the detection that reports the level.
    virtual const CmRegionMotionDetection& GetMotionDetection() const = 0;
};

class CmBasicMotionSourceInformation : public ImBasicMotionSourceInformation {
public:
    // Throws OutOfRange for an empty image.
    explicit CmBasicMotionSourceInformation(const CmImage& image);

    NmTimeStamp::CmTimeStamp GetTimeStamp() const override { return mImage.GetAttributes().timeStamp; }
    CmImage GetImage() const override { return mImage; }

private:
    const CmImage mImage;
};

// It must not outlive either of its arguments.
class CmMotionSourceInformation : public ImMotionSourceInformation {
public:
    CmMotionSourceInformation(const ImBasicMotionSourceInformation& source, const CmRegionMotionDetection& detection)
        : mSource(source), mDetection(detection) {}

    NmTimeStamp::CmTimeStamp GetTimeStamp() const override { return mSource.GetTimeStamp(); }
    CmImage GetImage() const override { return mSource.GetImage(); }
    const CmRegionMotionDetection& GetMotionDetection() const override { return mDetection; }

private:
    const ImBasicMotionSourceInformation& mSource;
    const CmRegionMotionDetection& mDetection;
};

}  // namespace NmMediaProcessing
