// The properties that the image-server source attaches to its data.
//
// A set is complete when it has been constructed, so any number of threads may read it. Nothing throws but memory
// exhaustion.
#pragma once

#include <cstdint>
#include <optional>

#include "Toolkits/Framework/Properties/Properties.h"
#include "Toolkits/Framework/Properties/SourcePropertySet.h"
#include "Toolkits/ImageServerProtocol/Responses.h"

namespace NmToolkit {

// The properties of a whole response: those that are both requested and present in it.
class CmImageServerPropertySet final : public CmSourcePropertySet {
public:
    CmImageServerPropertySet(std::uint32_t requestedFlags, const NmImageServer::CmMediaResponse& response);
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
