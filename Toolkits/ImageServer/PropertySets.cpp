/*
 * Turns the fields of a media response into optional property objects. Both constructors test a
 * property's bit in the requested flags before they fill it, and mostly also whether the response
 * holds a value. What is not filled stays an empty optional, which the slim set's lookup reports
 * as null.
 */
#include "Toolkits/ImageServer/PropertySets.h"

#include <Ostrakit/PropertyKeys.h>

#include "Toolkits/Framework/Properties/PrivacyMaskProperty.h"
#include "Toolkits/ImageServerProtocol/ImageResponseHeader.h"

namespace NmToolkit {
namespace {

using NmImageServer::CmMediaResponse;
using Property = SmSourceProperty;

constexpr char MotionFlag = '1';

std::int64_t GetSequenceNumber(const CmMediaResponse& response) {
    return NmImageServer::ReadLeadingInteger(response.sequenceId, 0);
}

}  // namespace

CmImageServerPropertySet::CmImageServerPropertySet(std::uint32_t requestedFlags, const CmMediaResponse& response) {
    const auto isRequested = [&](Property::Flag flag) { return (requestedFlags & flag) != 0; };
    // Motion anywhere counts for the whole response: "0010" gives true. Empty flags give false,
    // not an absent property.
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

CmSlimImageServerPropertySet::CmSlimImageServerPropertySet(std::uint32_t requestedFlags,
                                                           const CmMediaResponse& response, std::size_t packetIndex) {
    // One flag belongs to each packet: with "001", index 2 gives true and index 3 leaves the
    // property absent.
    if ((requestedFlags & Property::HasMotion) != 0 && packetIndex < response.motionFlags.size())
        mHasMotion.emplace(response.motionFlags[packetIndex] == MotionFlag);
    if ((requestedFlags & Property::SequenceNumber) != 0) mSequenceNumber.emplace(GetSequenceNumber(response));
}

ImProperty* CmSlimImageServerPropertySet::GetProperty(const std::string& name) const {
    // The pointer refers into this set and must not outlive it. The members are mutable because
    // this const method hands out non-const pointers.
    if (name == PropertyKeys::HasMotion) return mHasMotion ? &*mHasMotion : nullptr;
    return name == PropertyKeys::SequenceNumber && mSequenceNumber ? &*mSequenceNumber : nullptr;
}

}  // namespace NmToolkit
