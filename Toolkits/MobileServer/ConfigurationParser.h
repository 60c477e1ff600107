// Reads the settings of the mobile-server source (doc/toolkits/mobile-server.md).
//
// Thread-safe. Failures: ImInvalidArgumentError, which never quotes a credential.
#pragma once

#include <cstdint>
#include <string>

#include "Primitives/TimeStamp/TimeSpan.h"

namespace NmToolkit {

struct SmConfiguration {
    std::string serverUri;
    std::string communicationRequestUri, mediaRequestUri;  // Empty for the default.
    std::string deviceId;
    std::uint32_t maxQueueSize = 25;
    bool useExisting = false;

    // Set only if useExisting is true.
    std::string connectionId;
    bool keepAlive = false;
    NmTimeStamp::CmTimeSpan keepAliveTimeout;
    std::string sharedKey;

    // Set only if useExisting is false.
    std::string userName, password;
};

class CmConfigurationParser {
public:
    static SmConfiguration Parse(const std::string& description);
};

}  // namespace NmToolkit
