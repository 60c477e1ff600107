// Further owners of one data object: the same interfaces and answers, nothing copied.
//
// The object lives until the last that shares it is gone. Threads: those that share an object may be used in different
// threads as far as the object itself allows.
#pragma once

#include <Ostrakit/Data.h>

#include <cstdint>
#include <memory>
#include <string>
#include <utility>

#include "Toolkits/Framework/Properties/PropertySets.h"

namespace NmToolkit {

// No data, only the answers of a property set.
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

// Each answers null for null. Sequence information and motion grids keep only the operations of ImData.
std::unique_ptr<ImData> ShareData(const std::shared_ptr<ImData>& data);
// Properties come from the set alone; pass a CmPropertySetFromData to keep those of the data.
std::unique_ptr<ImData> AddPropertiesToData(const std::shared_ptr<ImData>& data,
                                            std::shared_ptr<ImPropertySet> properties);
std::unique_ptr<ImData> ShareDataWithProperties(const std::shared_ptr<ImData>& data,
                                                const std::shared_ptr<ImData>& propertySource);

class CmImageData;
// Returns the CmImageData that the object is or shares, or null. Other owners may be reading a shared one, so copy its
// image before changing it.
CmImageData* FindImageData(ImData* data);

}  // namespace NmToolkit
