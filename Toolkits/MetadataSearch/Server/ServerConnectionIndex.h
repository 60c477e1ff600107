// Serves an index client: "/index_config", and then any number of "/index_data" requests, which get no reply.
#pragma once

#include "Primitives/HTTP/HTTPChunkedMessageBody.h"
#include "Toolkits/MetadataSearch/Collection/IndexSession.h"
#include "Toolkits/MetadataSearch/Server/ServerConnection.h"

namespace NmToolkit {

class CmServerConnectionIndex : public ImServerConnection {
public:
    explicit CmServerConnectionIndex(const SmConnectionContext& context) : mContext(context) {}

    void Connected() override;
    // Reads the head of a request, or one chunk of its body.
    void ReadyForRead() override;
    SmInterest GetInterest() override { return {.read = true}; }

private:
    void ReceiveDataRequest();

    const SmConnectionContext& mContext;
    CmIndexSession mIndexes;
    bool mReceivingData = false;
    NmHTTP::CmHTTPChunk mChunk;  // A member, so that its buffer is reused.
};

}  // namespace NmToolkit
