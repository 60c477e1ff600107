// What a connection and its streams need to know to reach a server. These are value types.
#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "Primitives/Socket/NetworkAdapter.h"
#include "Toolkits/MobileServerClient/Canceller.h"
#include "Toolkits/MobileServerClient/Channels.h"

namespace NmMobileServerCommunication {

struct SmServerAddress {
    std::string host;  // An IPv6 address is in brackets.
    std::uint16_t port = 0;
    bool isSecure = false;
    const SmSecureChannelSettings* secureSettings = nullptr;  // Not owned; may be null.
};

struct SmTimeouts {
    using Span = NmTimeStamp::CmTimeSpan;
    Span request = Span::FromMinutes(1);     // For connecting, for logging in, and for a stream request.
    Span seek = Span::FromSeconds(30);       // For the answer to a move, and for the whole record after it.
    Span keepAlive = Span::FromSeconds(30);  // For the answer to a keep-alive.
    Span idle = Span::FromSeconds(30);       // For the next byte of an answer that has begun.
    Span peer = Span::FromMinutes(1);        // For any sign of life, even if no data is due.
    Span farewell = Span::FromSeconds(1);    // For sending CloseStream or Disconnect, in the background.
};

struct SmClientOptions {
    SmTimeouts timeouts = {};
    // The addresses that decide which destination of a redirection is in our network. By default those of this machine.
    std::optional<std::vector<NmNetworkAdapter::SmAdapterAddress>> localAddresses = {};
    // Ends the operations of the connection and its streams. An owner that replaces connections can keep using one.
    std::shared_ptr<CmCanceller> canceller = std::make_shared<CmCanceller>();
};

}  // namespace NmMobileServerCommunication
