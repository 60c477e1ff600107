/*
 * Finds one of a source's properties by turning its key into a flag and the flag into the member
 * that holds the value. A property that was not filled in gives null, just like an unknown key,
 * and HasProperty relies on that. The pointers lead into the set itself or to the shared mask, so
 * the caller must not delete them.
 */
#include "Toolkits/Framework/Properties/SourcePropertySet.h"

#include <Ostrakit/PropertyKeys.h>

#include "Toolkits/Framework/Properties/PrivacyMaskProperty.h"

namespace NmToolkit {
namespace {

using Property = SmSourceProperty;

// The result is the address of the value inside the optional, so it is valid only while the set
// lives and the optional keeps its value.
template <class T>
ImProperty* PointerTo(std::optional<T>& property) {
    return property ? &*property : nullptr;
}

}  // namespace

SmSourceProperty::Flag GetSourcePropertyFlag(std::string_view key) {
    if (key == PropertyKeys::NextBeginTime) return Property::NextBeginTime;
    if (key == PropertyKeys::PreviousBeginTime) return Property::PreviousBeginTime;
    if (key == PropertyKeys::SequenceNumber) return Property::SequenceNumber;
    if (key == PropertyKeys::RecordedSignatures) return Property::RecordedSignatures;
    if (key == PropertyKeys::HasMotion) return Property::HasMotion;
    if (key == PropertyKeys::PrivacyMask) return Property::PrivacyMask;
    return Property::None;
}

ImProperty* CmSourcePropertySet::GetProperty(const std::string& name) const {
    switch (GetSourcePropertyFlag(name)) {
        case Property::NextBeginTime:
            return PointerTo(mNextBeginTime);
        case Property::PreviousBeginTime:
            return PointerTo(mPreviousBeginTime);
        case Property::SequenceNumber:
            return PointerTo(mSequenceNumber);
        case Property::RecordedSignatures:
            return PointerTo(mSignatures);
        case Property::HasMotion:
            return PointerTo(mHasMotion);
        case Property::PrivacyMask:
            return const_cast<CmPrivacyMaskProperty*>(mPrivacyMask.get());
        case Property::None:
            break;
    }
    return nullptr;
}

}  // namespace NmToolkit
