// Property sets: the named properties of a data object, and layers over another set or data object.
//
// A set owns its properties and what it lies over. Names compare byte by byte. A pointer that GetProperty answers
// lives until the property is replaced or the set is gone. Clones are deep; a layered set's own entries are not cloned
// with it.
//
// Threads: filled by one, then read by any number. Failures: only memory exhaustion.
#pragma once

#include <Ostrakit/Data.h>
#include <Ostrakit/Property.h>

#include <array>
#include <cstddef>
#include <map>
#include <memory>
#include <set>
#include <string>
#include <utility>

namespace NmToolkit {

class ImPropertySet {
public:
    virtual ~ImPropertySet() = default;
    virtual bool HasProperty(const std::string& name) const = 0;
    // Null when there is none.
    virtual ImProperty* GetProperty(const std::string& name) const = 0;
    virtual ImPropertySet* Clone() const = 0;
};

class CmPropertySet : public ImPropertySet {
public:
    CmPropertySet() = default;
    CmPropertySet(const CmPropertySet& other);
    CmPropertySet& operator=(const CmPropertySet& other);

    bool HasProperty(const std::string& name) const override { return Find(name) != nullptr; }
    ImProperty* GetProperty(const std::string& name) const override;
    ImPropertySet* Clone() const override { return new CmPropertySet(*this); }
    // Takes the property over and deletes an earlier one of that name.
    virtual void SetProperty(const std::string& name, ImProperty* property);

protected:
    bool HasNone() const { return mCount == 0; }

private:
    using Property = std::unique_ptr<ImProperty>;
    const Property* Find(const std::string& name) const;

    // Live packets bring small sets: their entries stand in the object itself, only those after them in a map.
    std::array<std::pair<std::string, Property>, 4> mFirst;
    std::size_t mCount = 0;  // of the first that are used
    std::map<std::string, Property> mFurther;
};

class CmExtendedPropertySet : public CmPropertySet {
public:
    virtual bool IsEmpty() const { return HasNone(); }
};

// Asks a data object first, then its own entries.
class CmPropertySetFromData : public CmPropertySet {
public:
    // Takes the data over; null is allowed.
    explicit CmPropertySetFromData(ImData* data) : mData(data) {}
    bool HasProperty(const std::string& name) const override {
        return GetProperty(name) || CmPropertySet::HasProperty(name);
    }
    ImProperty* GetProperty(const std::string& name) const override;
    ImPropertySet* Clone() const override { return new CmPropertySetFromData(mData ? mData->Clone() : nullptr); }

private:
    std::unique_ptr<ImData> mData;
};

// Asks another set first, then its own entries.
class CmPropertySetWrapper : public CmPropertySet {
public:
    // Takes the set over; null is allowed.
    explicit CmPropertySetWrapper(ImPropertySet* inner) : mInner(inner) {}
    bool HasProperty(const std::string& name) const override {
        return (mInner && mInner->HasProperty(name)) || CmPropertySet::HasProperty(name);
    }
    ImProperty* GetProperty(const std::string& name) const override;
    ImPropertySet* Clone() const override { return new CmPropertySetWrapper(mInner ? mInner->Clone() : nullptr); }

private:
    std::unique_ptr<ImPropertySet> mInner;
};

// Another set without some of its names.
class CmPropertySetHidingProperties : public ImPropertySet {
public:
    // Takes the set over; null is allowed and has no properties.
    explicit CmPropertySetHidingProperties(ImPropertySet* inner) : mInner(inner) {}
    CmPropertySetHidingProperties(const CmPropertySetHidingProperties& other)
        : ImPropertySet(other), mInner(other.mInner ? other.mInner->Clone() : nullptr), mHidden(other.mHidden) {}
    CmPropertySetHidingProperties& operator=(const CmPropertySetHidingProperties&) = delete;

    bool HasProperty(const std::string& name) const override {
        return mInner && mHidden.count(name) == 0 && mInner->HasProperty(name);
    }
    ImProperty* GetProperty(const std::string& name) const override {
        return mInner && mHidden.count(name) == 0 ? mInner->GetProperty(name) : nullptr;
    }
    ImPropertySet* Clone() const override { return new CmPropertySetHidingProperties(*this); }
    virtual void HideProperty(const std::string& name) { mHidden.insert(name); }

private:
    std::unique_ptr<ImPropertySet> mInner;
    std::set<std::string> mHidden;
};

// What an export tells of itself.
class CmExportPropertySet : public ImPropertySet {
public:
    bool HasProperty(const std::string& name) const override { return mProperties.HasProperty(name); }
    ImProperty* GetProperty(const std::string& name) const override { return mProperties.GetProperty(name); }
    ImPropertySet* Clone() const override { return new CmExportPropertySet(*this); }
    // Takes the property over and deletes an earlier one of that name.
    void AddProperty(const std::string& name, ImProperty* property) { mProperties.SetProperty(name, property); }

private:
    CmPropertySet mProperties;
};

}  // namespace NmToolkit
