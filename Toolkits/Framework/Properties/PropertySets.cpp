/*
 * Stores, finds and copies named properties, and looks through layered sets. Find searches the
 * inline entries first and then the map, and SetProperty keeps each name in just one of the two.
 * The layered getters try one layer and turn to the other only when the first gives null.
 */
#include "Toolkits/Framework/Properties/PropertySets.h"

namespace NmToolkit {

CmPropertySet::CmPropertySet(const CmPropertySet& other) : ImPropertySet(other), mCount(other.mCount) {
    // A stored null stays null in the copy.
    const auto clone = [](const Property& property) { return Property(property ? property->Clone() : nullptr); };
    for (std::size_t i = 0; i < mCount; ++i) mFirst[i] = {other.mFirst[i].first, clone(other.mFirst[i].second)};
    for (const auto& [name, property] : other.mFurther) mFurther.emplace(name, clone(property));
}

CmPropertySet& CmPropertySet::operator=(const CmPropertySet& other) {
    // Copying first means that a failed clone leaves this set unchanged. The old entries die with
    // the copy.
    CmPropertySet copy(other);
    mFirst.swap(copy.mFirst);
    mCount = copy.mCount;
    mFurther.swap(copy.mFurther);
    return *this;
}

const CmPropertySet::Property* CmPropertySet::Find(const std::string& name) const {
    for (std::size_t i = 0; i < mCount; ++i)
        if (mFirst[i].first == name) return &mFirst[i].second;
    const auto found = mFurther.find(name);
    return found != mFurther.end() ? &found->second : nullptr;
}

ImProperty* CmPropertySet::GetProperty(const std::string& name) const {
    const Property* const found = Find(name);
    return found != nullptr ? found->get() : nullptr;
}

void CmPropertySet::SetProperty(const std::string& name, ImProperty* property) {
    // Owns the property at once, so that it is freed if copying the name or inserting into the map
    // throws.
    Property owned(property);
    for (std::size_t i = 0; i < mCount; ++i) {
        if (mFirst[i].first != name) continue;
        mFirst[i].second = std::move(owned);
        return;
    }
    // With four inline slots, the fifth different name is the first to go to the map.
    if (mCount == mFirst.size()) {
        mFurther.insert_or_assign(name, std::move(owned));
        return;
    }
    mFirst[mCount].first = name;
    mFirst[mCount++].second = std::move(owned);
}

ImProperty* CmPropertySetOverData::GetProperty(const std::string& name) const {
    if (ImProperty* property = CmPropertySet::GetProperty(name)) return property;
    // ImData returns constant properties, but ImPropertySet has only this one getter.
    return const_cast<ImProperty*>(mData->GetProperty(name));
}

ImProperty* CmPropertySetWrapper::GetProperty(const std::string& name) const {
    if (ImProperty* property = mInner ? mInner->GetProperty(name) : nullptr) return property;
    return CmPropertySet::GetProperty(name);
}

}  // namespace NmToolkit
