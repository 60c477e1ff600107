// The protocol side of one client's connection. It reads and writes plain streams; the gateway does the waiting.
//
// Threads: only the connection's thread. Failures: any exception ends the connection without a reply.
#pragma once

#include <memory>
#include <string>

#include "Primitives/Common/Streams.h"
#include "Primitives/HTTP/HTTPParser.h"
#include "Primitives/Thread/Condition.h"
#include "Toolkits/MetadataSearch/Collection/SearchEngineCollection.h"

namespace NmToolkit {

// What a handler is waiting for. If it is nothing, the connection ends.
struct SmInterest {
    bool read = false;
    bool write = false;                      // Call ReadyForWrite when the socket has room.
    NmThread::CmCondition* event = nullptr;  // Call ReadyForWrite when this is set.
};

// What all handlers work with. Reads and writes block, unless a call asks otherwise.
struct SmConnectionContext {
    NmHTTP::CmHTTPParser& parser;
    NmCommon::ImOutputStream& output;
    std::shared_ptr<CmSearchEngineCollection> collection;
};

// Serves one kind of client. Its destructor ends the client's search and releases its plug-in objects.
class ImServerConnection {
public:
    virtual ~ImServerConnection() = default;
    // Reads and answers the rest of the first request, after its request line.
    virtual void Connected() = 0;
    virtual void ReadyForRead() = 0;
    virtual void ReadyForWrite() {}
    virtual SmInterest GetInterest() = 0;
};

// Reads the first request line, and from then on passes everything to the handler that it names.
class CmRequestDispatcher {
public:
    CmRequestDispatcher(NmCommon::ImInputStream& input, NmCommon::ImOutputStream& output,
                        std::shared_ptr<CmSearchEngineCollection> collection);

    void ReadyForRead();
    void ReadyForWrite() { mHandler->ReadyForWrite(); }
    SmInterest GetInterest() { return mHandler ? mHandler->GetInterest() : SmInterest{.read = true}; }
    // Input that was read ahead does not make the socket readable.
    bool HasBufferedInput() const { return mParser.GetBufferedOctetCount() > 0; }

private:
    NmHTTP::CmHTTPParser mParser;
    const SmConnectionContext mContext;
    std::unique_ptr<ImServerConnection> mHandler;
};

// Sends the 501 reply of the query and assistant handlers.
void SendErrorResponse(NmCommon::ImOutputStream& output, const std::string& description);

}  // namespace NmToolkit
