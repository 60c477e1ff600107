// Property sets hold the named properties of a data object. Some are layered over another set or data object.
//
// A set owns its properties and whatever it is layered over. Names are compared byte by byte. A pointer from
// GetProperty is valid until the property is replaced or the set is destroyed. Clones are deep, but the clone of a
// CmPropertySetWrapper does not include that set's own entries.
//
// Threads: fill a set on one thread; afterwards any number may read it. Failures: only std::bad_alloc.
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
    // Returns null if there is no such property.
    virtual ImProperty* GetProperty(const std::string& name) const = 0;
    virtual ImPropertySet* Clone() const = 0;
};

class CmPropertySet : public ImPropertySet {
public:
    CmPropertySet() = default;
    CmPropertySet(const CmPropertySet& other);
    CmPropertySet(CmPropertySet&& other) noexcept
        : mFirst(std::move(other.mFirst)),
          mCount(std::exchange(other.mCount, 0)),
          mFurther(std::move(other.mFurther)) {}
    CmPropertySet& operator=(const CmPropertySet& other);

    bool HasProperty(const std::string& name) const override { return Find(name) != nullptr; }
    ImProperty* GetProperty(const std::string& name) const override;
    ImPropertySet* Clone() const override { return new CmPropertySet(*this); }
    // Takes ownership of the property, and replaces any earlier one with that name.
    virtual void SetProperty(const std::string& name, ImProperty* property);

private:
    using Property = std::unique_ptr<ImProperty>;
    const Property* Find(const std::string& name) const;

    // Live packets have few properties, so the first entries are stored inline and only the rest in a map.
    std::array<std::pair<std::string, Property>, 4> mFirst;
    std::size_t mCount = 0;  // The number of entries in use in mFirst.
    std::map<std::string, Property> mFurther;
};

// Looks in its own entries first, and then in a data object, which it shares with its clones.
class CmPropertySetOverData : public CmPropertySet {
public:
    // The data must not be null.
    explicit CmPropertySetOverData(std::shared_ptr<const ImData> data) : mData(std::move(data)) {}
    bool HasProperty(const std::string& name) const override { return GetProperty(name) != nullptr; }
    ImProperty* GetProperty(const std::string& name) const override;
    ImPropertySet* Clone() const override { return new CmPropertySetOverData(*this); }

private:
    std::shared_ptr<const ImData> mData;
};

// Looks in another set first, and then in its own entries.
class CmPropertySetWrapper : public CmPropertySet {
public:
    // Takes ownership of the set, which may be null.
    explicit CmPropertySetWrapper(ImPropertySet* inner) : mInner(inner) {}
    bool HasProperty(const std::string& name) const override {
        return (mInner && mInner->HasProperty(name)) || CmPropertySet::HasProperty(name);
    }
    ImProperty* GetProperty(const std::string& name) const override;
    ImPropertySet* Clone() const override { return new CmPropertySetWrapper(mInner ? mInner->Clone() : nullptr); }

private:
    std::unique_ptr<ImPropertySet> mInner;
};

// A view of another set that hides some of its names.
class CmPropertySetHidingProperties : public ImPropertySet {
public:
    // Takes ownership of the set. Null counts as an empty set.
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

// The properties of an export's result.
class CmExportPropertySet : public ImPropertySet {
public:
    bool HasProperty(const std::string& name) const override { return mProperties.HasProperty(name); }
    ImProperty* GetProperty(const std::string& name) const override { return mProperties.GetProperty(name); }
    ImPropertySet* Clone() const override { return new CmExportPropertySet(*this); }
    // Takes ownership of the property, and replaces any earlier one with that name.
    void AddProperty(const std::string& name, ImProperty* property) { mProperties.SetProperty(name, property); }

private:
    CmPropertySet mProperties;
};

}  // namespace NmToolkit
