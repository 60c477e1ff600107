// The assistant client, which passes each request to a search engine's assistant. See doc/toolkits/metadata-search.md.
//
// It connects at the first request, and again after a request over HTTP has failed.
//
// Threads: one at a time. Break does nothing. Failures: toolkit errors.
#pragma once

#include <Ostrakit/WorkToolkits.h>

#include <memory>
#include <string>
#include <utility>

#include "Primitives/HTTP/HTTPParser.h"
#include "Toolkits/MetadataSearch/Clients/ClientConnection.h"
#include "Toolkits/MetadataSearch/Collection/SearchEngineServerCollections.h"

namespace NmToolkit {

class CmAssistantServiceToolkit : public ImServiceToolkit {
public:
    // The description is read each time the toolkit connects. The registry must outlive the toolkit.
    CmAssistantServiceToolkit(std::string description, CmSearchEngineServerCollections& registry)
        : mDescription(std::move(description)), mRegistry(registry) {}

    void Break() override {}
    void ProcessRequest(const std::string& request, std::string& response) override;

private:
    void Connect();
    void ProcessDirectRequest(const std::string& request, std::string& response);
    void ProcessHTTPRequest(const std::string& request, std::string& response);

    const std::string mDescription;
    CmSearchEngineServerCollections& mRegistry;
    CmBreakSignal mNoBreak;  // Never set.
    // One of these two is set while the toolkit is connected.
    std::shared_ptr<CmSearchEngineAssistant> mAssistant;
    std::unique_ptr<CmClientConnection> mConnection;
    NmHTTP::CmHTTPParser mParser;
};

}  // namespace NmToolkit
