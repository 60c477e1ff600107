// Chooses where to fetch a stream from, among the places that the answer to a stream request offers.
//
// Thread-safe. Failures: NmError::CmError.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "Toolkits/MobileServerClient/ClientSettings.h"
#include "Toolkits/MobileServerClient/ClientStream.h"

namespace NmMobileServerCommunication {

struct SmRedirectionOffer {
    std::vector<std::string> videoChannels;  // Each is a URL, or ":" and a port of the same host.
    bool isRequired = false;                 // The server will not deliver the stream itself.
    std::string serverIP = {};               // The address of the server that made the offer.
};

// Takes the first URL in one of our networks, or the first port if the server has a private address. If there is none
// and a redirection is required, it takes the first entry wherever that is. Unless the result is Ready, `server` is
// changed to the destination.
//
// Names are looked up, which cannot be interrupted. The deadline and the canceller are checked before each entry.
SmStreamStatus SelectRedirection(const SmRedirectionOffer& offer, const SmClientOptions& options,
                                 const NmThread::CmDeadline& deadline, SmServerAddress& server);

// Returns false, and changes nothing, unless the text is a URL with a host. A missing port is 80.
[[nodiscard]] bool ParseServerAddress(const std::string& text, SmServerAddress& address);

}  // namespace NmMobileServerCommunication
