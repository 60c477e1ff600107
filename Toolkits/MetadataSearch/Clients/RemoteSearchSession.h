// A search session whose queries run behind a server's HTTP port.
//
// During a search, a receive thread reads the stream of results into the queue. The stop request can come from the
// host's thread, or from the receive thread after an error record. It is sent at most once, and only before the last
// chunk has been read; the receive thread then also reads its reply. So the connection is ready for the next request
// when the end mark or the error reaches the queue. After any other failure, the connection is shut down for good.
//
// Threads: see ImSearchSession. Failures: those of the connection, and NmError::CmError if the server refuses a
// request.
#pragma once

#include <atomic>
#include <memory>
#include <optional>
#include <set>
#include <string>

#include "Primitives/HTTP/HTTPParser.h"
#include "Primitives/Lock/CriticalSection.h"
#include "Primitives/Thread/Thread.h"
#include "Toolkits/MetadataSearch/Clients/ClientConnection.h"
#include "Toolkits/MetadataSearch/Collection/SearchSession.h"

namespace NmToolkit {

class CmRemoteSearchSession : public ImSearchSession {
public:
    // Exchanges the configuration with the server.
    CmRemoteSearchSession(std::unique_ptr<ImClientConnection> connection, const SmClientDeclarations& client,
                          const std::set<std::string>& requestedProperties);
    ~CmRemoteSearchSession() override;
    // How long later updates may take. Until this is called, the connection's own deadline applies.
    void SetUpdateTimeout(NmTimeStamp::CmTimeSpan timeout) { mUpdateTimeout = timeout; }

    void UpdateConfiguration(const std::string& key, const std::string& value) override;
    void Start(std::int64_t begin, std::int64_t end, std::uint32_t maxResults,
               std::shared_ptr<CmDataQueue> queue) override;
    void Stop() override;
    void End() noexcept override;

private:
    static bool ResultQueueThreadFunction(void* session);
    // Sets `error` to the first error record of the stream, even if it throws later.
    void ReceiveResults(CmDataQueue& queue, std::unique_ptr<ImData>& error);
    void ReceiveStartResponseHeader();
    // A failure in the middle of an exchange leaves the two sides out of step.
    template <class Exchange>
    auto ShutDownOnFailure(Exchange exchange);
    std::shared_ptr<CmDataQueue> GetQueue();

    const std::unique_ptr<ImClientConnection> mConnection;
    NmHTTP::CmHTTPParser mParser;  // The receive thread uses it during a search, and the host's thread otherwise.
    std::optional<NmTimeStamp::CmTimeSpan> mUpdateTimeout;
    std::atomic<bool> mCanStop{false};  // The thread that clears it first decides whether a stop request is sent.
    NmThread::CmCriticalSection mSection{"CmRemoteSearchSession"};
    std::shared_ptr<CmDataQueue> mQueue NM_GUARDED_BY(mSection);
    NmThread::CmThread mReceiveThread{ResultQueueThreadFunction};
};

}  // namespace NmToolkit
