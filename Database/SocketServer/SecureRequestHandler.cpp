/*
 * Lets one client's requests through to its session only once the client has logged in. Process
 * reads a header, and HandleRequest decides by the id: the two login requests are answered here,
 * and others go to the inner handler if mAuthenticated is set or the id is Version. A failed login
 * is a normal response, so the client may try again on the same connection. A request that comes
 * too early throws instead, so nothing is written for it.
 */
#include "Database/SocketServer/SecureRequestHandler.h"

#include "Database/Packets/Requests.h"

namespace NmDatabase {
namespace {

constexpr std::uint16_t AuthenticationFailureCode = 85;

std::string DescribeClient(const SmConnectionDescription* client) {
    if (client == nullptr) return " (No client information available)";
    if (!client->served) return " (Direct connection)";
    return " (CLIENT : " + client->remoteHostName + " ; " + client->remoteAddress + ":" +
           std::to_string(client->remotePort) + ")";
}

}  // namespace

void CmSecureRequestHandler::Process(NmCommon::ImInputStream& input, NmCommon::ImOutputStream& output) {
    CmPacketReader reader(input, SmPacketKind::Request);
    const SmRequestId id{reader.ReadHeader()};
    // HandleRequest finishes before the first byte is written, so an exception from it leaves no
    // partial response in the output.
    WriteResponse(HandleRequest(id, reader), output);
    output.Flush();
}

CmResponse CmSecureRequestHandler::HandleRequest(SmRequestId id, CmPacketReader& reader) {
    if (id == SmRequestId::GetAuthenticationMethods || id == SmRequestId::Authenticate) {
        SmInfoRequest request;
        // The body is read for both ids, although only Authenticate uses it, because the next
        // header starts right after it.
        ReadBody(reader, request);
        if (id == SmRequestId::Authenticate)
            return Authenticate(static_cast<std::uint16_t>(request.value), request.text);
        return SmIntegerResponse{mLogins.methods};
    }
    if (!mAuthenticated && id != SmRequestId::Version) {
        // An id that no request has throws here as malformed, so it is not reported as an
        // unauthorized access.
        CmRequestHandler::CheckRequestId(id);
        ReportRefusal(SmEventId::UnauthorizedRequest, "Unauthorized access attempt");
        NM_THROW(CmRequestError, "Request refused, access denied", CmRequestError::Receive);
    }
    return mInner.HandleRequest(id, reader, mPeer);
}

CmResponse CmSecureRequestHandler::Authenticate(std::uint16_t method, const std::string& credentials) {
    // A new attempt gives up the earlier login first, so a logged-in client whose second attempt
    // fails has to log in again.
    mAuthenticated = false;
    if (!mRefusal.empty()) {
        mHasToldReason = true;
        return SmFailureResponse{AuthenticationFailureCode, mRefusal};
    }
    // Each bit of the method must be offered: if only Anonymous (1) is, Token (4) gives 1 & 4 = 0
    // and fails here. The values 0 and, with both offered, 5 pass this test but equal no single
    // method, so they fail below.
    if ((mLogins.methods & method) != method) {
        TraceUnsupportedAuthenticationMethod(this, method, mLogins.methods, DescribeForTrace(mPeer));
        // There is nothing to guess, so a client that continues after the first answer gets the next ones at once.
        if (ReportRefusal(SmEventId::AuthenticationFailed,
                          "Client authentication failed : Unsupported authentication method",
                          " : " + std::to_string(method)))
            mPeer.DelayFailedLogin();
        return SmFailureResponse{AuthenticationFailureCode, "Unsupported authentication method."};
    }
    mAuthenticated = method == SmAuthenticationMethod::Anonymous ||
                     (method == SmAuthenticationMethod::Token && mLogins.tokens.Accepts(credentials));
    if (!mAuthenticated) {
        TraceAuthenticationFailed(this, DescribeForTrace(mPeer));
        // Nobody can log in while the file of the tokens cannot be used, so the event says why.
        const std::string problem =
            method == SmAuthenticationMethod::Token ? mLogins.tokens.GetProblem() : std::string();
        // The problem is part of the reason, not of the detail, so a different problem with the
        // file starts a series of its own.
        ReportRefusal(SmEventId::AuthenticationFailed, "Client authentication failed (request : " +
                                                           std::to_string(static_cast<int>(SmRequestId::Authenticate)) +
                                                           ")" + (problem.empty() ? "" : " : " + problem));
        mPeer.DelayFailedLogin();
        return SmFailureResponse{AuthenticationFailureCode, "Authentication failed"};
    }
    TraceAuthenticationSucceeded(this, DescribeForTrace(mPeer));
    return SmSuccessResponse{1};
}

bool CmSecureRequestHandler::ReportRefusal(SmEventId id, const std::string& reason, const std::string& detail) {
    // This comes first because Describe may look up the client's host name, which can take long
    // and is needed only for an event that is posted.
    if (!mPeer.BeginsRefusals(id, reason)) return false;
    mEvents.PostEvent({id, SmSeverity::Info, reason + detail + DescribeClient(mPeer.Describe())});
    return true;
}

}  // namespace NmDatabase
