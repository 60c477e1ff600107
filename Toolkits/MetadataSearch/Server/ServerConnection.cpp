/*
 * Chooses the handler for a connection by its first request line and passes every later read to
 * it. The handlers share the parser, the output and the collection through one context. A line
 * that names none of the three kinds of request ends in an exception.
 */
#include "Toolkits/MetadataSearch/Server/ServerConnection.h"

#include <utility>

#include "Primitives/HTTP/Sending.h"
#include "Toolkits/MetadataSearch/Server/ServerConnectionAssistant.h"
#include "Toolkits/MetadataSearch/Server/ServerConnectionIndex.h"
#include "Toolkits/MetadataSearch/Server/ServerConnectionQuery.h"
#include "Toolkits/MetadataSearch/Wire/Messages.h"

namespace NmToolkit {

using namespace NmSearchWire;

CmRequestDispatcher::CmRequestDispatcher(NmCommon::ImInputStream& input, NmCommon::ImOutputStream& output,
                                         std::shared_ptr<CmSearchEngineCollection> collection)
    : mContext{mParser, output, std::move(collection)} {
    // The handlers use this same parser, so input that it read beyond the request line is not lost
    // to them.
    AttachParser(mParser, input);
}

void CmRequestDispatcher::ReadyForRead() {
    if (mHandler) return mHandler->ReadyForRead();
    NmHTTP::CmHTTPRequestLine line;
    line.Receive(mParser);
    RequirePost(line);
    RequireVersion(line);
    if (IsRequest(line, IndexConfig))
        mHandler = std::make_unique<CmServerConnectionIndex>(mContext);
    else if (IsRequest(line, QueryConfig))
        mHandler = std::make_unique<CmServerConnectionQuery>(mContext);
    else if (IsRequest(line, AssistantConfig))
        mHandler = std::make_unique<CmServerConnectionAssistant>(mContext);
    else
        NM_THROW(NmError::CmError, "Received a not supported request uri!");
    // This belongs to the same call, because the next one would already go to the handler's
    // ReadyForRead.
    mHandler->Connected();
}

void SendErrorResponse(NmCommon::ImOutputStream& output, const std::string& description) {
    NmHTTP::SendAll(output,
                    CmMessage(SmStatus::NotImplemented).ContentLength(description).ContentType().WithBody(description));
}

}  // namespace NmToolkit
