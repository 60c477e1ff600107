// The callbacks through which a connection reports its events and hands over its responses.
//
// Most callbacks run on the connection's threads, some while it holds a lock. They must return promptly and must not
// call the connection.
#pragma once

#include <cstdint>
#include <memory>

#include "Toolkits/ImageServerProtocol/Responses.h"

namespace NmImageServer {

// The requests that decide which images the server sends from then on.
enum class SmPlaybackRequest { Live, Stop, Move };

class CmImageServerSignalling {
public:
    virtual ~CmImageServerSignalling() = default;

    virtual void OnConnected() = 0;
    // The server refused the connection or could not be reached.
    virtual void OnConnectRejected() = 0;
    // The connection was lost, or the server refused a connect update.
    virtual void OnDisconnected() = 0;
    // A method response arrived while connected.
    virtual void OnResponse(std::unique_ptr<CmResponseBase> response) = 0;
    virtual void OnLiveStatus(std::unique_ptr<CmLiveStatusInfoResponse> response) = 0;
    // An image response or multicast frame arrived that is not stale.
    virtual void OnMediaResponse(std::unique_ptr<CmMediaResponse> response) = 0;

    // Called on the requesting thread once the request is certain to be queued, and before any answer can arrive.
    // Starting multicast reception counts as a live request.
    virtual void OnPlaybackRequest(SmPlaybackRequest, std::uint32_t /*requestId*/) {}
    // The image response to this request was damaged and has been dropped.
    virtual void OnResponseIgnored(std::uint32_t /*requestId*/) {}
    // See SmMulticastNotice for the two numbers.
    virtual void OnMulticastNotification(std::uint32_t, std::uint32_t) {}
    // The connection has stopped its threads and closed its socket at its owner's request.
    virtual void OnConnectionReset() {}
};

}  // namespace NmImageServer
