// Serves an assistant client: "/assistant_config", and then any number of "/assistant_process" requests.
#pragma once

#include <memory>

#include "Toolkits/MetadataSearch/Server/ServerConnection.h"

namespace NmToolkit {

class CmServerConnectionAssistant : public ImServerConnection {
public:
    explicit CmServerConnectionAssistant(const SmConnectionContext& context) : mContext(context) {}

    void Connected() override;
    void ReadyForRead() override;
    SmInterest GetInterest() override { return {.read = mAssistant != nullptr}; }

private:
    const SmConnectionContext& mContext;
    std::shared_ptr<CmSearchEngineAssistant> mAssistant;  // Null if the configuration failed.
};

}  // namespace NmToolkit
