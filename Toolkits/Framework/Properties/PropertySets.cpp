#include "Toolkits/Framework/Properties/PropertySets.h"

namespace NmToolkit {

CmPropertySet::CmPropertySet(const CmPropertySet& other) : ImPropertySet(other) {
    for (const auto& [name, property] : other.mProperties)
        mProperties.emplace(name, std::unique_ptr<ImProperty>(property ? property->Clone() : nullptr));
}

CmPropertySet& CmPropertySet::operator=(const CmPropertySet& other) {
    CmPropertySet copy(other);
    mProperties.swap(copy.mProperties);
    return *this;
}

ImProperty* CmPropertySet::GetProperty(const std::string& name) const {
    const auto found = mProperties.find(name);
    return found != mProperties.end() ? found->second.get() : nullptr;
}

void CmPropertySet::SetProperty(const std::string& name, ImProperty* property) {
    std::unique_ptr<ImProperty> owned(property);
    mProperties[name] = std::move(owned);
}

ImProperty* CmPropertySetFromData::GetProperty(const std::string& name) const {
    // The data hands out its properties for reading; sets have one operation for readers and fillers alike.
    if (const ImProperty* property = mData ? mData->GetProperty(name) : nullptr)
        return const_cast<ImProperty*>(property);
    return CmPropertySet::GetProperty(name);
}

ImProperty* CmPropertySetWrapper::GetProperty(const std::string& name) const {
    if (ImProperty* property = mInner ? mInner->GetProperty(name) : nullptr) return property;
    return CmPropertySet::GetProperty(name);
}

}  // namespace NmToolkit
