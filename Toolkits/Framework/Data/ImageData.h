// A decoded picture as a data object. It has no serialized form; its pixels are accessed plane by plane.
//
// Threads: any number may call the const methods; GetImage and GetPropertySet need exclusive access. Objects created
// from the same image share its pixels but can be used independently.
#pragma once

#include <Ostrakit/Data.h>

#include <cstdint>
#include <string>
#include <utility>

#include "MediaProcessing/Image/Image.h"
#include "Toolkits/Framework/Properties/PropertySets.h"

namespace NmToolkit {

class CmImageData : public ImImage {
public:
    CmImageData(const NmMediaProcessing::CmImage& image, const CmPropertySet& properties)
        : mImage(image), mProperties(properties) {}
    CmImageData(const NmMediaProcessing::CmImage& image, CmPropertySet&& properties)
        : mImage(image), mProperties(std::move(properties)) {}

    std::int64_t GetBeginTimeStamp() const override { return mImage.GetAttributes().timeStamp.GetAsMilliseconds(); }
    std::int64_t GetEndTimeStamp() const override { return GetBeginTimeStamp(); }
    std::uint64_t GetDataSize() const override { return 0; }
    const std::uint8_t* GetDataPointer() const override { return nullptr; }
    const ImProperty* GetProperty(const std::string& name) const override { return mProperties.GetProperty(name); }
    ImData* Clone() const override { return new CmImageData(mImage, mProperties); }
    std::uint64_t GetMediaBodySize() const override { return 0; }
    const std::uint8_t* GetMediaBodyPointer() const override { return nullptr; }

    // Both throw ImInvalidArgumentError for a value that the public interface does not define.
    std::uint32_t GetColorFormat() const override;
    std::uint32_t GetColorSpaceDetail() const override;
    double GetPixelAspectRatio() const override { return mImage.GetAttributes().pixelAspectRatio; }
    std::uint64_t GetWidth() const override { return mImage.GetWidth(); }
    std::uint64_t GetHeight() const override { return mImage.GetHeight(); }
    // These return 0 or null for a plane that the image does not have.
    std::uint64_t GetPlaneWidth(std::uint64_t plane) const override;
    std::uint64_t GetPlaneHeight(std::uint64_t plane) const override;
    std::uint64_t GetPlaneRowStride(std::uint64_t plane) const override;
    const std::uint8_t* GetPlaneData(std::uint64_t plane) const override;

    // Direct access to the object's image and properties, for code inside the library.
    virtual NmMediaProcessing::CmImage* GetImage() { return &mImage; }
    virtual CmPropertySet* GetPropertySet() { return &mProperties; }

private:
    NmMediaProcessing::CmImage mImage;
    CmPropertySet mProperties;
};

}  // namespace NmToolkit
