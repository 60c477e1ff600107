// Serves one accepted socket on its own thread, by waiting for whatever its request handler is interested in.
//
// Threads: see CmThreadSocketConnection. Failures: anything that a handler throws ends only this connection.
#pragma once

#include <memory>
#include <optional>
#include <utility>

#include "Primitives/Socket/ThreadSocketConnection.h"
#include "Toolkits/MetadataSearch/Server/ServerConnection.h"

namespace NmToolkit {

class CmServerConnectionGateway : public NmSocket::CmThreadSocketConnection {
public:
    // The connection is unbuffered, because the parser reads ahead and messages are written whole.
    explicit CmServerConnectionGateway(std::shared_ptr<CmSearchEngineCollection> collection)
        : CmThreadSocketConnection(0, 0), mCollection(std::move(collection)) {}

    std::unique_ptr<CmThreadSocketConnection> Clone() override;
    void Start(NmSocket::CmStreamSocketConnection& connection, NmSocket::SmFinishedConnections& owner) override;
    // Ignores the flags that it is given, and asks the handler instead.
    void WaitForActivity(bool& read, bool& write, bool& exception, NmTimeStamp::CmTimeSpan timeout) override;

protected:
    bool Serve() override;
    void OnServeStart() override;
    bool OnServeEnd() override;
    void ReadyForRead() override { mDispatcher->ReadyForRead(); }
    void ReadyForWrite() override { mDispatcher->ReadyForWrite(); }

private:
    const std::shared_ptr<CmSearchEngineCollection> mCollection;
    NmSocket::CmStreamSocketConnection* mSocket = nullptr;  // Owned by the listener.
    std::optional<CmRequestDispatcher> mDispatcher;         // Exists while the connection is being served.
};

}  // namespace NmToolkit
