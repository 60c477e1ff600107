// The six properties that the sources for remote servers can attach to their data.
//
// A source derives from the set and fills it in its constructor. Afterwards any number of threads may read it.
// Failures: only std::bad_alloc.
#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <string_view>

#include "Toolkits/Framework/Properties/Properties.h"
#include "Toolkits/Framework/Properties/PropertySets.h"

namespace NmToolkit {

class CmPrivacyMaskProperty;

struct SmSourceProperty {
    enum Flag : std::uint32_t {
        None = 0,
        NextBeginTime = 1,
        PreviousBeginTime = 2,
        SequenceNumber = 4,
        RecordedSignatures = 8,
        HasMotion = 16,
        PrivacyMask = 32,
    };
};

// Returns None for any other key.
SmSourceProperty::Flag GetSourcePropertyFlag(std::string_view key);

class CmSourcePropertySet : public ImPropertySet {
public:
    bool HasProperty(const std::string& name) const override { return GetProperty(name) != nullptr; }
    ImProperty* GetProperty(const std::string& name) const override;
    ImPropertySet* Clone() const override { return new CmSourcePropertySet(*this); }

protected:
    // These are mutable only because GetProperty returns a pointer to non-const.
    mutable std::optional<CmBooleanProperty> mHasMotion;
    mutable std::optional<CmUTCTimeProperty> mNextBeginTime, mPreviousBeginTime;
    mutable std::optional<CmInt64Property> mSequenceNumber;
    mutable std::optional<CmByteArrayProperty> mSignatures;
    // All responses, sets and clones share one mask, whose interface cannot change it.
    std::shared_ptr<const CmPrivacyMaskProperty> mPrivacyMask;
};

}  // namespace NmToolkit
