/*
 * Takes records from an indexing client and passes them to the indexes that its configuration
 * declared. After Connected, mReceivingData decides what the next bytes are: the head of a data
 * request or a chunk of its body. Handling one chunk per call returns control to the gateway
 * between records.
 */
#include "Toolkits/MetadataSearch/Server/ServerConnectionIndex.h"

#include <Ostrakit/ToolkitError.h>

#include "Primitives/HTTP/Sending.h"
#include "Toolkits/MetadataSearch/Results/QueryError.h"
#include "Toolkits/MetadataSearch/Wire/Messages.h"

namespace NmToolkit {

using namespace NmSearchWire;
using NmError::CmError;

void CmServerConnectionIndex::Connected() {
    SmClientDeclarations client;
    const auto headers = ReceiveHeaders(mContext.parser);
    GetContentLength(headers);  // The body is always read as chunks, but an invalid length is refused.
    ReadDevice(headers, client.deviceId, client.objectsTracked);
    client.properties = ReceiveDeclarations(mContext.parser, "index");

    std::string reply = CmMessage(SmStatus::Ok).WithBody();
    try {
        // A failure changes the reply but not the interest, so the connection goes on reading
        // afterwards.
        mIndexes.CreateIndexes(*mContext.collection, client);
    } catch (...) {
        const std::string description = DescribeCurrentError();
        reply = CmMessage(SmStatus::NotImplemented).ContentLength(description).WithBody(description);
    }
    NmHTTP::SendAll(mContext.output, reply);
}

void CmServerConnectionIndex::ReadyForRead() {
    if (!mReceivingData) return ReceiveDataRequest();
    mChunk.Receive(mContext.parser);
    if (mChunk.GetLength() == 0) {
        // The empty chunk ends the body, but trailing headers and a blank line still follow it.
        // They must be consumed here, or the next request line would be read from the wrong place.
        ReceiveHeaders(mContext.parser);
        mReceivingData = false;
        return;
    }
    try {
        // A chunk has to hold one whole record, as nothing is carried over to the next chunk.
        mIndexes.Process(*DecodeRecord(mChunk));
    } catch (const ImToolkitError& error) {
        NM_THROW(CmError, "Error occurred during indexing! " + error.GetDescription());
    }
}

void CmServerConnectionIndex::ReceiveDataRequest() {
    NmHTTP::CmHTTPRequestLine line;
    line.Receive(mContext.parser);
    RequirePost(line);
    RequireVersion(line);
    if (!IsRequest(line, IndexData)) NM_THROW(CmError, "Received unexpected request!");
    const auto headers = ReceiveHeaders(mContext.parser);
    RequireNoCountedBody(headers);
    if (!IsChunked(headers)) NM_THROW(CmError, "Received data request is not using chunked transfer encoding!");
    mReceivingData = true;
}

}  // namespace NmToolkit
