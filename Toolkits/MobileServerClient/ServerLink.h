// A socket channel with a command channel on it. A connection has one, and so has each running stream.
//
// Not thread-safe; other threads end its calls through the canceller. Failures: NmError::CmError and its subclasses.
#pragma once

#include <memory>
#include <string>

#include "Toolkits/MobileServerClient/ClientSettings.h"

namespace NmMobileServerCommunication {

class CmServerLink {
public:
    // Connects, with TLS if the address says so. An empty URI selects the default.
    CmServerLink(const SmServerAddress& address, const std::string& communicationUri, const SmTimeouts& timeouts,
                 CmCanceller& canceller, const NmThread::CmDeadline& deadline);

    ImBaseCommunicationChannel& GetSocket() { return *mSocket; }

    // Sends a command and returns its answer. If that is not a Response, throws CmIntegrityError with the message.
    template <class Response>
    Response Ask(const CmCommandRequest& request, const char* wrongKind, CmCanceller& canceller,
                 const NmThread::CmDeadline& deadline) {
        const CmCanceller::CmRegistration registration(canceller, *mSocket);
        mCommands->SendCommandRequest(request, deadline);
        const auto response = mCommands->ReceiveResponse(deadline);
        if (auto* typed = dynamic_cast<Response*>(response.get())) return std::move(*typed);
        mSocket->CloseConnection();  // The real answer may still come.
        NM_THROW(NmError::CmIntegrityError, wrongKind, NmError::CmIntegrityErrorCode::Unexpected);
    }
    // Sends a last command, even after a cancellation, and reads no answer. Does nothing if the last call has timed
    // out. Returns false if this one does; other failures are ignored. See SendFarewell.
    bool SayFarewell(const CmCommandRequest& request) noexcept;

private:
    const NmTimeStamp::CmTimeSpan mFarewellTimeout;
    const std::unique_ptr<ImBaseCommunicationChannel> mSocket;
    const std::unique_ptr<ImCommandChannel> mCommands;
};

}  // namespace NmMobileServerCommunication
