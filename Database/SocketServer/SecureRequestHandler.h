// Serves the requests of one client on any pair of streams, and lets only an authenticated client reach its session.
//
// The id in a request's header decides whether it may pass, so the body of a refused request is never read.
//
// One thread at a time. Any exception means that the request has no response, and the connection must end. Malformed
// and refused requests throw CmRequestError, and a failure to answer throws CmResponseError or the stream's error.
#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <utility>

#include "Database/Events/EventSink.h"
#include "Database/SocketServer/RequestHandler.h"
#include "Database/SocketServer/TokenFile.h"

namespace NmDatabase {

// The bits of a set of methods.
struct SmAuthenticationMethod {
    enum : std::uint16_t { Anonymous = 1, Token = 4 };
};

// How clients may log in.
struct SmLogins {
    std::uint16_t methods = 0;
    CmTokenFile tokens{};
};

class CmSecureRequestHandler {
public:
    // The logins, the sink and the peer must outlive the handler.
    CmSecureRequestHandler(std::unique_ptr<ImDirectRequestHandler> session, const SmLogins& logins, ImEventSink& events,
                           ImPeer& peer)
        : mInner(std::move(session)), mLogins(logins), mEvents(events), mPeer(peer) {}

    // Reads one request, writes its response and flushes the output. Both streams must block.
    void Process(NmCommon::ImInputStream& input, NmCommon::ImOutputStream& output);
    // From now on, whatever method the client chooses, its authentication fails with the reason.
    void RefuseClient(std::string reason) { mRefusal = std::move(reason); }
    bool HasToldReason() const { return mHasToldReason; }
    bool IsAuthenticated() const { return mAuthenticated; }

private:
    CmResponse HandleRequest(SmRequestId id, CmPacketReader& reader);
    CmResponse Authenticate(std::uint16_t method, const std::string& credentials);
    // Returns false if the refusal belongs to a series that has been reported. What the client has chosen belongs to
    // the detail, because each reason has a series of its own.
    bool ReportRefusal(SmEventId id, const std::string& reason, const std::string& detail = {});

    CmRequestHandler mInner;
    const SmLogins& mLogins;
    ImEventSink& mEvents;
    ImPeer& mPeer;
    bool mAuthenticated = false;
    std::string mRefusal;  // Empty unless the client is refused.
    bool mHasToldReason = false;
};

}  // namespace NmDatabase
