// The properties that the image-server source attaches to its data.
//
// A set is complete when it has been constructed, so any number of threads may read it. Nothing throws but memory
// exhaustion.
#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <string_view>

#include "Toolkits/Framework/Properties/Properties.h"
#include "Toolkits/Framework/Properties/PropertySets.h"
#include "Toolkits/ImageServerProtocol/Responses.h"

namespace NmToolkit {

struct SmImageServerProperty {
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

// Returns None for a key that this source does not provide.
SmImageServerProperty::Flag GetImageServerPropertyFlag(std::string_view key);

// The properties of a whole response: those that are both requested and present in it.
class CmImageServerPropertySet final : public ImPropertySet {
public:
    CmImageServerPropertySet(std::uint32_t requestedFlags, const NmImageServer::CmMediaResponse& response);

    bool HasProperty(const std::string& name) const override { return GetProperty(name) != nullptr; }
    ImProperty* GetProperty(const std::string& name) const override;
    ImPropertySet* Clone() const override { return new CmImageServerPropertySet(*this); }

private:
    // These are mutable only because GetProperty returns a pointer to non-const.
    mutable std::optional<CmBooleanProperty> mHasMotion;
    mutable std::optional<CmUTCTimeProperty> mNextBeginTime, mPreviousBeginTime;
    mutable std::optional<CmInt64Property> mSequenceNumber;
    mutable std::optional<CmByteArrayProperty> mSignatures;
    // All responses, sets and clones share one mask, whose interface cannot change it.
    std::shared_ptr<const CmPrivacyMaskProperty> mPrivacyMask;
};

// The properties of one packet of a recorded response: only "Has_Motion" and "Sequence_Number".
class CmSlimImageServerPropertySet final : public ImPropertySet {
public:
    CmSlimImageServerPropertySet(std::uint32_t requestedFlags, const NmImageServer::CmMediaResponse& response,
                                 std::size_t packetIndex);

    bool HasProperty(const std::string& name) const override { return GetProperty(name) != nullptr; }
    ImProperty* GetProperty(const std::string& name) const override;
    ImPropertySet* Clone() const override { return new CmSlimImageServerPropertySet(*this); }

private:
    mutable std::optional<CmBooleanProperty> mHasMotion;
    mutable std::optional<CmInt64Property> mSequenceNumber;
};

}  // namespace NmToolkit
