// The settings of the image-server source, as its description gives them (doc/toolkits/image-server.md).
#pragma once

#include <Ostrakit/ToolkitError.h>

#include <cstdint>
#include <memory>
#include <optional>
#include <string>

#include "Primitives/TimeStamp/TimeSlice.h"
#include "Toolkits/Framework/Configuration/ConfigurationHelpers.h"
#include "Toolkits/ImageServer/VideoStreamAttributes.h"
#include "Toolkits/ImageServerConnection/ServerAddress.h"
#include "Toolkits/ImageServerProtocol/ConnectParams.h"
#include "Toolkits/ImageServerProtocol/ProtocolFormat.h"

namespace NmToolkit {

enum class SmImageServerMediaType : std::uint32_t { Video = 0, Audio = 1, MetaData = 2 };

struct CmMulticastSettings {
    bool multicast = false;
    std::optional<std::uint32_t> synchronizationSource;
    std::string privacyMask;
    std::int32_t privacyMaskVersion = NmImageServer::NoMaskVersion;
};

struct SmImageServerSettings {
    NmImageServer::SmServerAddress server;
    std::int32_t compressionRate = 100;
    std::string compressionRateUpdateKey;
    SmImageServerMediaType mediaType = SmImageServerMediaType::Video;
    std::optional<NmTimeStamp::CmTimeSlice> timeRestriction;
    NmImageServer::CmConnectParams params;
    std::uint64_t maximumQueueSize = 200;
    SmAuthorizationMethod authorizationMethod = SmAuthorizationMethod::None;
    std::string tokenUpdateKey;
    bool sendInitialImage = true;
    CmVideoStreamAttributes videoStreamAttributes;
    CmMulticastSettings multicast;
    // The error that ended the reading, or null.
    std::shared_ptr<const ImToolkitError> error;
};

// Reads the settings in the order of the fields. The first invalid one ends the reading; it is stored in `error`
// rather than thrown, and the remaining settings keep their defaults.
SmImageServerSettings ReadImageServerSettings(const std::string& description);

}  // namespace NmToolkit
