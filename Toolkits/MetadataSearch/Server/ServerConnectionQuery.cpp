/*
 * Runs the searches of one client. Connected creates mSession, a start request gives the session a
 * new mResultQueue to fill, and ReadyForWrite turns queued results into mPendingChunks and sends
 * them. A stream lasts until the end mark has left the queue and the last byte has been written.
 * During that time updates and further starts end the connection, while a stop is accepted and
 * answered later.
 */
#include "Toolkits/MetadataSearch/Server/ServerConnectionQuery.h"

#include <utility>

#include "Primitives/Common/ValueText.h"
#include "Primitives/HTTP/Sending.h"
#include "Toolkits/Framework/Data/ToolkitDataSerializer.h"
#include "Toolkits/Framework/Errors/ToolkitErrors.h"
#include "Toolkits/MetadataSearch/Results/QueryError.h"
#include "Toolkits/MetadataSearch/Wire/Messages.h"

namespace NmToolkit {
namespace {

using namespace NmSearchWire;
using NmError::CmError;
using NmHTTP::CmHTTPMessageHeaders;

constexpr std::size_t ResultQueueCapacity = 10;

void RequireNotChunked(const CmHTTPMessageHeaders& headers) {
    if (IsChunked(headers)) NM_THROW(CmError, "Received data request unexpectedly using chunked transfer encoding!");
}

// A stop request calls this just to consume and check its headers; if they stayed in the parser,
// they would be taken for the next request line.
CmHTTPMessageHeaders ReceiveRequestWithoutBody(NmHTTP::CmHTTPParser& parser) {
    CmHTTPMessageHeaders headers = ReceiveHeaders(parser);
    RequireNoCountedBody(headers);
    RequireNotChunked(headers);
    return headers;
}

std::int64_t ReadNumber(const CmHTTPMessageHeaders& headers, const std::string& name) {
    std::int64_t number;
    if (!NmCommon::FromString(number, headers.GetValue(name)))
        NM_THROW(CmError, "Received data request does not have a " + name + " message header of correct format!");
    return number;
}

}  // namespace

void CmServerConnectionQuery::Connected() {
    // Receiving is inside the try block too, so a faulty configuration is explained to the client.
    // mSession then stays null, which makes GetInterest empty and ends the connection.
    try {
        const SmClientDeclarations client = ReceiveQueryConfigRequest();
        mSession = std::make_unique<CmSearchSession>(mContext.collection, client, mRequestedProperties);
    } catch (...) {
        return SendErrorResponse(mContext.output, DescribeCurrentError());
    }
    SendSuccess();
}

SmClientDeclarations CmServerConnectionQuery::ReceiveQueryConfigRequest() {
    const auto headers = ReceiveHeaders(mContext.parser);
    // The declarations come in chunks, and a counted length beside them would give a second answer
    // to where the body ends.
    if (GetContentLength(headers) != 0)
        NM_THROW(CmError, "Received config request unexpectedly having a message body!");
    if (!IsChunked(headers)) NM_THROW(CmError, "Received config request is not using chunked transfer encoding!");
    SmClientDeclarations client;
    ReadDevice(headers, client.deviceId, client.objectsTracked);
    if (!CmToolkitDataSerializer::SplitPropertyNames(headers.GetValue(NmHeader::RequestedProperties),
                                                     mRequestedProperties))
        NM_THROW(CmError, "Received config request with invalid requested properties!");
    client.properties = ReceiveDeclarations(mContext.parser, "search");
    return client;
}

// Waits either for results or for room in the socket. While chunks are pending, the event is left
// out, because no results are taken then and it could wake the thread for nothing. After a stop
// request, reading pauses until its reply has been sent.
SmInterest CmServerConnectionQuery::GetInterest() {
    if (!mSession) return {};
    if (mResultQueue && mPendingChunks.empty())
        return {.read = !mStopRequested, .event = &mResultQueue->GetReadyEvent()};
    return {.read = !mStopRequested, .write = !mPendingChunks.empty()};
}

void CmServerConnectionQuery::ReadyForRead() {
    NmHTTP::CmHTTPRequestLine line;
    line.Receive(mContext.parser);
    RequireVersion(line);
    if (IsRequest(line, QueryUpdate))
        ProcessQueryUpdateRequest();
    else if (IsRequest(line, QueryStart))
        ProcessQueryStartRequest();
    else if (IsRequest(line, QueryStop))
        ProcessQueryStopRequest();
    else
        NM_THROW(CmError, "Received a not supported request uri!");
}

void CmServerConnectionQuery::ProcessQueryUpdateRequest() {
    if (IsStreaming()) NM_THROW(CmError, "Updating configuration while a search is ongoing is not legal!");
    const auto headers = ReceiveHeaders(mContext.parser);
    RequireNotChunked(headers);
    mSession->UpdateConfiguration(headers.GetValue(NmHeader::Key),
                                  ReceiveBody(mContext.parser, GetContentLength(headers)));
    SendSuccess();
}

void CmServerConnectionQuery::ProcessQueryStartRequest() {
    if (IsStreaming()) NM_THROW(CmError, "Starting a search while a search is ongoing is not legal!");
    const auto headers = ReceiveRequestWithoutBody(mContext.parser);
    const std::int64_t begin = ReadNumber(headers, NmHeader::BeginTime);
    const std::int64_t end = ReadNumber(headers, NmHeader::EndTime);
    // Keeps the low 32 bits of the number: 4294967296 becomes 0, and 4294967297 becomes 1.
    const auto maxResults = static_cast<std::uint32_t>(ReadNumber(headers, NmHeader::MaxResults));
    mResultQueue = std::make_shared<CmDataQueue>(ResultQueueCapacity);
    mSession->Start(begin, end, maxResults, mResultQueue);
    // Sent after Start has succeeded, so a refused start closes the connection without a stream
    // head. No chunk can overtake the head, because ReadyForWrite is called later on the same
    // thread.
    NmHTTP::SendAll(mContext.output, CmMessage(SmStatus::Ok).Chunked().WithBody());
}

void CmServerConnectionQuery::ProcessQueryStopRequest() {
    ReceiveRequestWithoutBody(mContext.parser);
    mSession->Stop();
    // A reply sent now would land in the middle of the chunked body, so ReadyForWrite sends it
    // behind the last chunk. Without a stream it can go out at once.
    if (IsStreaming())
        mStopRequested = true;
    else
        SendSuccess();
}

void CmServerConnectionQuery::ReadyForWrite() {
    // New results are taken when the previous batch is fully sent, so a slow client does not make
    // mPendingChunks grow.
    if (mPendingChunks.empty() && mResultQueue) SerializeReadyResults();
    if (mPendingChunks.empty()) return;
    // The socket may accept a part. If it takes 600 of 1000 bytes, mWrittenCount becomes 600 and
    // the next call offers the remaining 400.
    mWrittenCount += mContext.output.Write(mPendingChunks.data() + mWrittenCount, mPendingChunks.size() - mWrittenCount,
                                           NmCommon::ImStreamTypes::NonBlocking);
    if (mWrittenCount < mPendingChunks.size()) return;
    mPendingChunks.clear();
    mWrittenCount = 0;
    // With the queue gone and the chunks sent, the stream is complete and a stop reply that was
    // held back is due. Clearing the flag lets GetInterest ask for input again.
    if (!mResultQueue && std::exchange(mStopRequested, false)) SendSuccess();
}

void CmServerConnectionQuery::SerializeReadyResults() {
    // The zero time span means taking what is ready without waiting. Blocking here would keep the
    // thread from noticing a stop request.
    if (mResultQueue->TakeAll(mResults, NmThread::CmDeadline::After({})) == CmDataQueue::SmOutcome::Cancelled)
        NM_THROW(CmError, "The search was cancelled!");
    for (const auto& result : mResults) {
        // An empty item is the end mark. The queue can be dropped here because the loop runs over
        // mResults, and IsStreaming stays true until the pending chunks are sent.
        if (!result) {
            mPendingChunks += LastChunk;
            mSession->End();
            mResultQueue.reset();
        } else if (const auto error = GetQueryErrorText(*result)) {
            // A query error travels as a record within the stream and does not end it.
            AppendErrorRecord(mPendingChunks, *error);
        } else if (!AppendRecord(mPendingChunks, *result, mRequestedProperties)) {
            throw CmStreamError<ImStreamError::Read>("Error serializing toolkit data of query!");
        }
    }
    mResults.clear();
}

void CmServerConnectionQuery::SendSuccess() { NmHTTP::SendAll(mContext.output, CmMessage(SmStatus::Ok).WithBody()); }

}  // namespace NmToolkit
