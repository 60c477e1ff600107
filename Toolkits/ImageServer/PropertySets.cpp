#include "Toolkits/ImageServer/PropertySets.h"

#include <Ostrakit/PropertyKeys.h>

#include "Toolkits/Framework/Properties/PrivacyMaskProperty.h"
#include "Toolkits/ImageServerProtocol/ImageResponseHeader.h"

namespace NmToolkit {
namespace {

using NmImageServer::CmMediaResponse;
using Property = SmImageServerProperty;

constexpr char MotionFlag = '1';

template <class T>
ImProperty* PointerTo(std::optional<T>& property) {
    return property ? &*property : nullptr;
}

std::int64_t GetSequenceNumber(const CmMediaResponse& response) {
    return NmImageServer::ReadLeadingInteger(response.sequenceId, 0);
}

}  // namespace

SmImageServerProperty::Flag GetImageServerPropertyFlag(std::string_view key) {
    if (key == PropertyKeys::NextBeginTime) return Property::NextBeginTime;
    if (key == PropertyKeys::PreviousBeginTime) return Property::PreviousBeginTime;
    if (key == PropertyKeys::SequenceNumber) return Property::SequenceNumber;
    if (key == PropertyKeys::RecordedSignatures) return Property::RecordedSignatures;
    if (key == PropertyKeys::HasMotion) return Property::HasMotion;
    if (key == PropertyKeys::PrivacyMask) return Property::PrivacyMask;
    return Property::None;
}

CmImageServerPropertySet::CmImageServerPropertySet(std::uint32_t requestedFlags, const CmMediaResponse& response) {
    const auto isRequested = [&](Property::Flag flag) { return (requestedFlags & flag) != 0; };
    if (isRequested(Property::HasMotion))
        mHasMotion.emplace(response.motionFlags.find(MotionFlag) != std::string::npos);
    if (isRequested(Property::NextBeginTime) && response.GetNextOrCurrentTime() != response.currentTime)
        mNextBeginTime.emplace(response.nextTime);
    if (isRequested(Property::PreviousBeginTime) && response.GetPreviousOrCurrentTime() != response.currentTime)
        mPreviousBeginTime.emplace(response.previousTime);
    if (isRequested(Property::SequenceNumber) && !response.sequenceId.empty())
        mSequenceNumber.emplace(GetSequenceNumber(response));
    if (isRequested(Property::RecordedSignatures) && !response.signatures.IsEmpty())
        mSignatures.emplace(response.signatures.GetSignatures());
    if (isRequested(Property::PrivacyMask) && !response.privacyMask.IsEmpty())
        mPrivacyMask = response.privacyMask.GetProperty();
}

ImProperty* CmImageServerPropertySet::GetProperty(const std::string& name) const {
    switch (GetImageServerPropertyFlag(name)) {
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

CmSlimImageServerPropertySet::CmSlimImageServerPropertySet(std::uint32_t requestedFlags,
                                                           const CmMediaResponse& response, std::size_t packetIndex) {
    if ((requestedFlags & Property::HasMotion) != 0 && packetIndex < response.motionFlags.size())
        mHasMotion.emplace(response.motionFlags[packetIndex] == MotionFlag);
    if ((requestedFlags & Property::SequenceNumber) != 0) mSequenceNumber.emplace(GetSequenceNumber(response));
}

ImProperty* CmSlimImageServerPropertySet::GetProperty(const std::string& name) const {
    if (name == PropertyKeys::HasMotion) return PointerTo(mHasMotion);
    return name == PropertyKeys::SequenceNumber ? PointerTo(mSequenceNumber) : nullptr;
}

}  // namespace NmToolkit
