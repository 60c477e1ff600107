// Serves a search client: "/query_config", and then any number of updates, searches and stop requests.
//
// While a search streams, the handler alternates between taking all results that are ready and writing them without
// blocking. It can therefore read a stop request even if the client is not reading results. The reply to that request
// follows the last chunk, and nothing more is read until then.
#pragma once

#include <cstddef>
#include <memory>
#include <set>
#include <string>

#include "Toolkits/MetadataSearch/Collection/SearchSession.h"
#include "Toolkits/MetadataSearch/Server/ServerConnection.h"

namespace NmToolkit {

class CmServerConnectionQuery : public ImServerConnection {
public:
    explicit CmServerConnectionQuery(const SmConnectionContext& context) : mContext(context) {}

    void Connected() override;
    void ReadyForRead() override;
    void ReadyForWrite() override;
    SmInterest GetInterest() override;

private:
    SmClientDeclarations ReceiveQueryConfigRequest();
    void ProcessQueryUpdateRequest();
    void ProcessQueryStartRequest();
    void ProcessQueryStopRequest();
    void SerializeReadyResults();
    void SendSuccess();
    bool IsStreaming() const { return mResultQueue || !mPendingChunks.empty(); }

    const SmConnectionContext& mContext;
    std::set<std::string> mRequestedProperties;
    std::unique_ptr<CmSearchSession> mSession;  // Null if the configuration failed.
    std::shared_ptr<CmDataQueue> mResultQueue;  // Null once the end mark has been taken.
    CmDataQueue::Items mResults;                // A member, so that its memory is reused.
    std::string mPendingChunks;
    std::size_t mWrittenCount = 0;  // How much of mPendingChunks has been sent.
    bool mStopRequested = false;
};

}  // namespace NmToolkit
