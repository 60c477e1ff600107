/*
 * Reads the configuration of an assistant connection, builds mAssistant from it, and then answers
 * one XML request after another with that assistant. A message that breaks the protocol throws out
 * of the handler, which ends the connection. A failure of the assistant itself is sent to the
 * client as an error response instead.
 */
#include "Toolkits/MetadataSearch/Server/ServerConnectionAssistant.h"

#include "Primitives/HTTP/Sending.h"
#include "Toolkits/MetadataSearch/Collection/AssistantRequest.h"
#include "Toolkits/MetadataSearch/Results/QueryError.h"
#include "Toolkits/MetadataSearch/Wire/Messages.h"

namespace NmToolkit {

using namespace NmSearchWire;
using NmError::CmError;

void CmServerConnectionAssistant::Connected() {
    const auto headers = ReceiveHeaders(mContext.parser);
    std::string deviceId;
    bool objectsTracked;
    ReadDevice(headers, deviceId, objectsTracked);
    const std::string propertyName = headers.GetValue(NmHeader::PropertyName);
    if (propertyName.empty()) NM_THROW(CmError, "Received config request with no PropertyName!");
    const std::string configuration = ReceiveBody(mContext.parser, GetContentLength(headers, LongestXml));
    if (configuration.empty()) NM_THROW(CmError, "Received config request with no message body!");

    try {
        // If this throws, mAssistant stays null. GetInterest then asks for nothing, and the
        // gateway closes the connection after the error response has been sent.
        mAssistant = mContext.collection->CreateAssistant(deviceId, objectsTracked, propertyName, configuration);
    } catch (...) {
        return SendErrorResponse(mContext.output, DescribeCurrentError());
    }
    NmHTTP::SendAll(mContext.output, CmMessage(SmStatus::Ok).WithBody());
}

void CmServerConnectionAssistant::ReadyForRead() {
    NmHTTP::CmHTTPRequestLine line;
    line.Receive(mContext.parser);
    RequireVersion(line);
    if (!IsRequest(line, AssistantProcess)) NM_THROW(CmError, "Received a not supported request uri!");
    const std::size_t length = GetContentLength(ReceiveHeaders(mContext.parser), LongestXml);
    if (length == 0) NM_THROW(CmError, "Received process request with no message body!");
    const std::string request = ReceiveBody(mContext.parser, length);

    std::string response;
    try {
        // mAssistant is kept when a request fails, so the client gets the error as its reply and
        // can send another request on the same connection.
        ProcessAssistantRequest(*mAssistant, request, response);
    } catch (...) {
        return SendErrorResponse(mContext.output, DescribeCurrentError());
    }
    NmHTTP::SendAll(mContext.output, CmMessage(SmStatus::Ok).ContentLength(response).ContentType().WithBody(response));
}

}  // namespace NmToolkit
