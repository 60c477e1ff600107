/*
 * Runs configuration updates and searches one after another over a single HTTP connection. Start
 * sends the request and leaves the parser to a receive thread, which decodes each chunk into the
 * queue. UpdateConfiguration and the next Start join that thread before they send, so that two
 * threads do not read replies at once. End cancels the current queue, and also shuts the
 * connection down if results were still arriving.
 */
#include "Toolkits/MetadataSearch/Clients/RemoteSearchSession.h"

#include <Ostrakit/ToolkitError.h>

#include <utility>

#include "Primitives/HTTP/HTTPStatusLine.h"
#include "Toolkits/Framework/Data/ToolkitDataSerializer.h"
#include "Toolkits/MetadataSearch/Results/QueryError.h"
#include "Toolkits/MetadataSearch/Wire/Messages.h"

namespace NmToolkit {

using namespace NmSearchWire;
using NmError::CmError;
using NmThread::CmScopedCriticalSectionLock;

CmRemoteSearchSession::CmRemoteSearchSession(std::unique_ptr<ImClientConnection> connection,
                                             const SmClientDeclarations& client,
                                             const std::set<std::string>& requestedProperties)
    : mConnection(std::move(connection)) {
    AttachParser(mParser, *mConnection);
    mConnection->Send(
        CmMessage(QueryConfig)
            .Device(client.deviceId, client.objectsTracked)
            .Header(NmHeader::RequestedProperties, CmToolkitDataSerializer::JoinPropertyNames(requestedProperties))
            .Chunked()
            .WithDeclarations(client.properties));
    ReceiveReply(mParser).RequireSuccess();
}

// The destructor of the last member joins the receive thread.
CmRemoteSearchSession::~CmRemoteSearchSession() {
    // Cancelling the queue wakes a receive thread that waits for room, and the shutdown ends a
    // read in progress. Without both, the join could wait forever.
    CmRemoteSearchSession::End();
    mConnection->Shutdown();
}

template <class Exchange>
auto CmRemoteSearchSession::ShutDownOnFailure(Exchange exchange) {
    try {
        return exchange();
    } catch (...) {
        mConnection->Shutdown();
        throw;
    }
}

void CmRemoteSearchSession::UpdateConfiguration(const std::string& key, const std::string& value) {
    const std::string request = CmMessage(QueryUpdate).Header(NmHeader::Key, key).ContentLength(value).WithBody(value);
    const SmReply reply = ShutDownOnFailure([&] {
        mReceiveThread.Join();
        if (mUpdateTimeout) mConnection->SetDeadline(NmThread::CmDeadline::After(*mUpdateTimeout));
        mConnection->Send(request);
        SmReply received = ReceiveReply(mParser);
        // Lifted again, or the deadline of this update would cut off a later search.
        if (mUpdateTimeout) mConnection->SetDeadline(NmThread::CmDeadline::Never());
        return received;
    });
    // Checked outside ShutDownOnFailure: a refusal is a complete reply, so both sides are still in
    // step and the connection stays usable.
    reply.RequireSuccess();
}

void CmRemoteSearchSession::Start(std::int64_t begin, std::int64_t end, std::uint32_t maxResults,
                                  std::shared_ptr<CmDataQueue> queue) {
    ShutDownOnFailure([&] {
        mReceiveThread.Join();
        {
            const CmScopedCriticalSectionLock lock(mSection);
            mQueue = std::move(queue);
        }
        mConnection->Send(CmMessage(QueryStart)
                              .Header(NmHeader::BeginTime, std::to_string(begin))
                              .Header(NmHeader::EndTime, std::to_string(end))
                              .Header(NmHeader::MaxResults, std::to_string(maxResults))
                              .WithBody());
        // Must precede Run. A short stream could otherwise end and clear the flag before it is set
        // here, and a later Stop would send a request for a finished search.
        mCanStop = true;
        mReceiveThread.Run(this);
    });
}

void CmRemoteSearchSession::Stop() {
    if (mCanStop.exchange(false)) ShutDownOnFailure([this] { mConnection->Send(CmMessage(QueryStop).WithBody()); });
}

void CmRemoteSearchSession::End() noexcept {
    const auto queue = GetQueue();
    if (!queue) return;
    // If the stream is still running, the server learns from the closed connection that it must stop the queries.
    if (queue->IsOpen()) mConnection->Shutdown();
    queue->Cancel();
}

bool CmRemoteSearchSession::ResultQueueThreadFunction(void* argument) {
    auto& session = *static_cast<CmRemoteSearchSession*>(argument);
    const auto queue = session.GetQueue();
    try {
        // Declared outside the inner try, so that an error record that was already found survives
        // a later connection failure and is reported instead of it.
        std::unique_ptr<ImData> error;
        try {
            session.ReceiveResults(*queue, error);
        } catch (...) {
            session.mCanStop = false;
            session.mConnection->Shutdown();
            if (!error) error = std::make_unique<CmQueryError>(DescribeCurrentError());
        }
        // Without an error this pushes a null item, which the reader takes as the end of the
        // search.
        queue->PushLast(std::move(error));
    } catch (...) {
        queue->Cancel();  // There is no memory even for the error, but the search must not look complete.
    }
    return true;
}

void CmRemoteSearchSession::ReceiveResults(CmDataQueue& queue, std::unique_ptr<ImData>& error) {
    ReceiveStartResponseHeader();
    for (NmHTTP::CmHTTPChunk chunk; chunk.Receive(mParser), chunk.GetLength() > 0;) {
        // The rest of the stream is read and dropped, because the reply to the stop request comes
        // after it.
        if (error) continue;
        try {
            queue.Push(DecodeRecord(chunk));
        } catch (const ImStreamError& record) {
            error = std::make_unique<CmQueryError>(record.GetDescription());
            Stop();
            continue;
        }
        queue.WaitForRoom();
        // The wait also ends when the queue is cancelled. Throwing then leaves the stream unread,
        // and the caller shuts the connection down.
        if (!queue.IsOpen()) NM_THROW(CmError, "The search was cancelled!");
    }
    // Trailer headers can follow the last chunk, and must be consumed before the next reply.
    ReceiveHeaders(mParser);
    // If the flag is still true, no stop was sent and no reply will come; clearing it turns a
    // later Stop into a no-op. If it is already false, a stop request went out and its reply must
    // be read here.
    const bool stopWasSent = !mCanStop.exchange(false);
    if (stopWasSent) ReceiveReply(mParser).RequireSuccess();
}

void CmRemoteSearchSession::ReceiveStartResponseHeader() {
    NmHTTP::CmHTTPStatusLine line;
    line.Receive(mParser);
    const auto headers = ReceiveHeaders(mParser);
    if (GetContentLength(headers) != 0) NM_THROW(CmError, "Received response unexpectedly has a message body!");
    if (!IsChunked(headers)) NM_THROW(CmError, "Received respone is not using chunked transfer encoding!");
}

std::shared_ptr<CmDataQueue> CmRemoteSearchSession::GetQueue() {
    const CmScopedCriticalSectionLock lock(mSection);
    // Returns a shared copy, so the caller's queue stays alive if Start replaces mQueue meanwhile.
    return mQueue;
}

}  // namespace NmToolkit
