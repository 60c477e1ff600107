// Creates additional owners of a data object. Each has the same interfaces and values, and nothing is copied.
//
// The object is destroyed with its last owner. The owners may read it on different threads at the same time, as the
// branches of a media fork do. Every data class must therefore allow concurrent calls of its const methods and those of
// its properties. Whatever it makes at first use, it makes under a lock of its own.
#pragma once

#include <Ostrakit/Data.h>

#include <cstdint>
#include <memory>
#include <string>
#include <utility>

#include "Toolkits/Framework/Properties/PropertySets.h"

namespace NmToolkit {

// A data object that has only properties.
class CmDataWrappedProperties : public ImData {
public:
    explicit CmDataWrappedProperties(std::shared_ptr<ImPropertySet> properties) : mProperties(std::move(properties)) {}
    std::int64_t GetBeginTimeStamp() const override { return 0; }
    std::int64_t GetEndTimeStamp() const override { return 0; }
    std::uint64_t GetDataSize() const override { return 0; }
    const std::uint8_t* GetDataPointer() const override { return nullptr; }
    const ImProperty* GetProperty(const std::string& name) const override {
        return mProperties ? mProperties->GetProperty(name) : nullptr;
    }
    ImData* Clone() const override { return new CmDataWrappedProperties(mProperties); }

private:
    std::shared_ptr<ImPropertySet> mProperties;
};

// These functions return null if the data is null. A shared sequence or motion grid keeps only the ImData interface.
std::unique_ptr<ImData> ShareData(const std::shared_ptr<ImData>& data);
// The result has only the properties of the set. Pass a CmPropertySetOverData to keep those of the data too.
std::unique_ptr<ImData> AddPropertiesToData(const std::shared_ptr<ImData>& data,
                                            std::shared_ptr<ImPropertySet> properties);
std::unique_ptr<ImData> ShareDataWithProperties(const std::shared_ptr<ImData>& data,
                                                const std::shared_ptr<ImData>& propertySource);

class CmImageData;
// Returns the CmImageData that the object is or shares, or null. Other owners may be reading a shared one, so copy its
// image before changing it.
CmImageData* FindImageData(ImData* data);

}  // namespace NmToolkit
