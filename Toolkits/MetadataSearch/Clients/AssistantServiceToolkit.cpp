/*
 * Answers requests through an assistant that is either an object from the registry or a server
 * reached over HTTP. Connect reads the description and sets mAssistant or mConnection, and
 * ProcessRequest chooses the path by which of them is set. A failure over HTTP clears the
 * connection, so the next request connects again, whereas a direct assistant is kept once it has
 * been created.
 */
#include "Toolkits/MetadataSearch/Clients/AssistantServiceToolkit.h"

#include "Toolkits/Framework/Errors/ToolkitErrors.h"
#include "Toolkits/MetadataSearch/Collection/AssistantRequest.h"
#include "Toolkits/MetadataSearch/Results/QueryError.h"
#include "Toolkits/MetadataSearch/Wire/Messages.h"

namespace NmToolkit {

using namespace NmSearchWire;

void CmAssistantServiceToolkit::ProcessRequest(const std::string& request, std::string& response) {
    if (!mAssistant && !mConnection) Connect();
    if (mAssistant)
        ProcessDirectRequest(request, response);
    else
        ProcessHTTPRequest(request, response);
}

void CmAssistantServiceToolkit::Connect() {
    try {
        const SmClientSettings settings = ReadClientSettings(mDescription, SmClientKind::Assistant);
        const SmClientDeclarations& client = settings.declarations;
        const auto& [propertyName, configuration] = *client.properties.begin();
        if (settings.server.isDirect) {
            mAssistant = mRegistry.GetCollection(settings.server.host)
                             ->CreateAssistant(client.deviceId, client.objectsTracked, propertyName, configuration);
            return;
        }
        mConnection = std::make_unique<CmClientConnection>(settings.server, settings.connectionTimeout, mNoBreak,
                                                           NmSocket::SmPeerMust::Read);
        // The parser outlives a connection, so it must be attached to the new one before a reply
        // is read.
        AttachParser(mParser, *mConnection);
        mConnection->Send(CmMessage(AssistantConfig)
                              .Device(client.deviceId, client.objectsTracked)
                              .Header(NmHeader::PropertyName, propertyName)
                              .ContentType()
                              .ContentLength(configuration)
                              .WithBody(configuration));
        // The reply has to be read here, or the first request would take it for its own.
        ReceiveReply(mParser).RequireSuccess();
    } catch (...) {
        // If the server refused the configuration, mConnection would otherwise stay set, and the
        // next request would go out without connecting again.
        mConnection.reset();
        RethrowAsConnectFailure("Error connecting index source toolkit!");  // Hosts know this failure by this wording.
    }
}

void CmAssistantServiceToolkit::ProcessDirectRequest(const std::string& request, std::string& response) {
    try {
        ProcessAssistantRequest(*mAssistant, request, response);
    } catch (const NmError::CmError&) {
        throw CmInvalidOperationError<ImInvalidOperationError::WrongState>(
            "process request", "Assistant could not process the given request!");
    }
}

void CmAssistantServiceToolkit::ProcessHTTPRequest(const std::string& request, std::string& response) {
    try {
        mConnection->Send(CmMessage(AssistantProcess)
                              .ContentType()
                              .Header(NmHeader::ContentLength, std::to_string(request.size()))
                              .WithBody(request));
        SmReply reply = ReceiveReply(mParser);
        reply.RequireSuccess();
        // Assigned last, so a request that fails before this leaves the caller's string as it was.
        response = std::move(reply.body);
    } catch (...) {
        // The connection may still hold part of an unfinished reply, which the next request must
        // not read. The failed request is not repeated.
        mConnection.reset();
        throw CmNotConnectedError<ImNotConnectedError::ConnectFailed>(DescribeCurrentError());
    }
}

}  // namespace NmToolkit
