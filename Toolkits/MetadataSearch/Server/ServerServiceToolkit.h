// The search server, which a host starts and stops with service requests. See doc/toolkits/metadata-search.md.
//
// While it runs, its collection is in the registry for direct clients, and behind its port, if it has one, for others.
//
// Threads: one at a time. Failures: toolkit errors. A start that fails leaves nothing running or registered.
#pragma once

#include <Ostrakit/WorkToolkits.h>

#include <memory>
#include <string>
#include <utility>

#include "Primitives/Socket/ThreadSocketServer.h"
#include "Toolkits/MetadataSearch/Collection/SearchEngineServerCollections.h"
#include "Toolkits/MetadataSearch/Server/ServerConnectionGateway.h"

namespace NmToolkit {

class CmServerServiceToolkit : public ImServiceToolkit {
public:
    // The description is read at each start. The registry must outlive the toolkit.
    CmServerServiceToolkit(std::string description, CmSearchEngineServerCollections& registry)
        : mDescription(std::move(description)), mRegistry(registry) {}
    ~CmServerServiceToolkit() override;

    void Break() override {}
    void ProcessRequest(const std::string& request, std::string& response) override;

private:
    void StartServer();
    void LoadAndListen();
    void StopServer();

    const std::string mDescription;
    CmSearchEngineServerCollections& mRegistry;
    std::string mServerId;
    std::shared_ptr<CmSearchEngineCollection> mCollection;  // Null unless this toolkit has registered mServerId.
    std::unique_ptr<CmServerConnectionGateway> mGatewayPrototype;
    NmSocket::CmThreadSocketServer mSocketServer;
};

}  // namespace NmToolkit
