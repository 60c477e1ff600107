// The result of an export, which consists only of properties. Not thread-safe.
#pragma once

#include <Ostrakit/Data.h>

#include <cstdint>
#include <memory>
#include <string>
#include <utility>

#include "Toolkits/Framework/Errors/ToolkitErrors.h"
#include "Toolkits/Framework/Properties/PropertySets.h"

namespace NmToolkit {

// Carries the outcome of an export to the host. There are no bytes behind it, so asking for them
// throws instead of returning zero or null, and code that handles any ImData must expect that.
class CmToolkitExportData : public ImExportData {
public:
    explicit CmToolkitExportData(std::unique_ptr<ImPropertySet> properties) : mProperties(std::move(properties)) {}

    // An export result has no time of its own, so both times are 0.
    std::int64_t GetBeginTimeStamp() const override { return 0; }
    std::int64_t GetEndTimeStamp() const override { return 0; }
    std::uint64_t GetDataSize() const override {
        throw CmNotSupportedError<ImNotSupportedError::Method>("GetDataSize");
    }
    const std::uint8_t* GetDataPointer() const override {
        throw CmNotSupportedError<ImNotSupportedError::Method>("GetDataPointer");
    }
    const ImProperty* GetProperty(const std::string& name) const override {
        // The set may be null, in which case every name is unknown.
        return mProperties ? mProperties->GetProperty(name) : nullptr;
    }
    ImData* Clone() const override {
        // Copies the properties too, so neither object depends on the other's lifetime. The caller
        // owns the result.
        return new CmToolkitExportData(std::unique_ptr<ImPropertySet>(mProperties ? mProperties->Clone() : nullptr));
    }

private:
    std::unique_ptr<ImPropertySet> mProperties;
};

}  // namespace NmToolkit
