// A decoded picture as a data object. It has no byte form: its pixels are reached plane by plane.
//
// Threads: one at a time; objects made from one image share its pixels and may be used apart.
#pragma once

#include <Ostrakit/Data.h>

#include <cstdint>
#include <string>

#include "MediaProcessing/Image/Image.h"
#include "Toolkits/Framework/Properties/PropertySets.h"

namespace NmToolkit {

class CmImageData : public ImImage {
public:
    CmImageData(const NmMediaProcessing::CmImage& image, const CmPropertySet& properties)
        : mImage(image), mProperties(properties) {}

    std::int64_t GetBeginTimeStamp() const override { return mImage.GetAttributes().timeStamp.GetAsMilliseconds(); }
    std::int64_t GetEndTimeStamp() const override { return GetBeginTimeStamp(); }
    std::uint64_t GetDataSize() const override { return 0; }
    const std::uint8_t* GetDataPointer() const override { return nullptr; }
    const ImProperty* GetProperty(const std::string& name) const override { return mProperties.GetProperty(name); }
    ImData* Clone() const override { return new CmImageData(mImage, mProperties); }
    std::uint64_t GetMediaBodySize() const override { return 0; }
    const std::uint8_t* GetMediaBodyPointer() const override { return nullptr; }

    // Both throw CmInvalidArgumentError<ImInvalidArgumentError::InvalidValue> for a value that hosts know nothing of.
    std::uint32_t GetColorFormat() const override;
    std::uint32_t GetColorSpaceDetail() const override;
    double GetPixelAspectRatio() const override { return mImage.GetAttributes().pixelAspectRatio; }
    std::uint64_t GetWidth() const override { return mImage.GetWidth(); }
    std::uint64_t GetHeight() const override { return mImage.GetHeight(); }
    // 0 and null for a plane that the image does not have.
    std::uint64_t GetPlaneWidth(std::uint64_t plane) const override;
    std::uint64_t GetPlaneHeight(std::uint64_t plane) const override;
    std::uint64_t GetPlaneRowStride(std::uint64_t plane) const override;
    const std::uint8_t* GetPlaneData(std::uint64_t plane) const override;

    // The object's own, for code that knows this class.
    virtual NmMediaProcessing::CmImage* GetImage() { return &mImage; }
    virtual CmPropertySet* GetPropertySet() { return &mProperties; }

private:
    NmMediaProcessing::CmImage mImage;
    CmPropertySet mProperties;
};

}  // namespace NmToolkit
