/*
 * Moves queued stream items into a server's indexes on a thread of its own. The feeder runs its
 * target's Consume there: the direct target hands each item to indexes in this process, while the
 * remote one serializes whole batches into HTTP chunks on a connection that its constructor has
 * configured. Consume returns normally once the queue yields no more items. An exception from it
 * is kept as text, and the queue is then cancelled so that the host's side notices.
 */
#include "Toolkits/MetadataSearch/Clients/IndexFeeder.h"

#include <Ostrakit/PropertyKeys.h>

#include <new>
#include <utility>

#include "Toolkits/MetadataSearch/Results/QueryError.h"
#include "Toolkits/MetadataSearch/Wire/Messages.h"

namespace NmToolkit {
namespace {

using namespace NmSearchWire;
using NmThread::CmDeadline;
using SmOutcome = CmDataQueue::SmOutcome;

// How long stopping waits for a server that takes nothing.
constexpr auto StopPatience = NmTimeStamp::CmTimeSpan::FromSeconds(2);

}  // namespace

void CmDirectIndexTarget::Consume(CmDataQueue& queue, NmThread::CmCondition&) {
    for (std::unique_ptr<ImData> item; queue.Take(item, CmDeadline::Never()) == SmOutcome::Taken; item.reset())
        mIndexes.Process(*item);
}

CmRemoteIndexTarget::CmRemoteIndexTarget(CmClientConnection& connection, const SmClientDeclarations& client)
    : mConnection(connection) {
    for (const auto& [name, configuration] : client.properties) mDeclaredProperties.insert(name);
    mConnection.Send(CmMessage(IndexConfig)
                         .Device(client.deviceId, client.objectsTracked)
                         .Chunked()
                         .WithDeclarations(client.properties));
    NmHTTP::CmHTTPParser parser;
    AttachParser(parser, mConnection);
    ReceiveReply(parser).RequireSuccess(/*messageWithoutBody=*/"");
}

void CmRemoteIndexTarget::Consume(CmDataQueue& queue, NmThread::CmCondition& stopping) try {
    const std::set<std::string> updateProperties{PropertyKeys::SearchKey, PropertyKeys::SearchValue};
    mConnection.SendStream(CmMessage(IndexData).Chunked().WithBody(), stopping, StopPatience);
    std::string chunks;
    for (CmDataQueue::Items items; queue.TakeAll(items, CmDeadline::Never()) == SmOutcome::Taken; items.clear()) {
        chunks.clear();
        for (const auto& item : items) {
            // The begin time picks the properties to write. Stream items are queued only with a
            // begin time above 0, so a begin of 1 selects the declared properties, and 0 selects
            // just the search key and value.
            if (AppendRecord(chunks, *item, item->GetBeginTimeStamp() < 1 ? updateProperties : mDeclaredProperties))
                continue;
            mConnection.SendStream(chunks, stopping, StopPatience);  // The items before it are intact.
            NM_THROW(NmError::CmError, "Error serializing toolkit data!");
        }
        mConnection.SendStream(chunks, stopping, StopPatience);
    }
    mConnection.SendStream(LastChunk, stopping, StopPatience);
} catch (...) {
    // A chunked body that broke off cannot be resumed, so nothing more may be sent on this
    // connection.
    mConnection.Shutdown();
    throw;
}

CmIndexFeeder::CmIndexFeeder(std::unique_ptr<ImIndexTarget> target, std::shared_ptr<CmDataQueue> queue)
    : mTarget(std::move(target)), mQueue(std::move(queue)) {
    mThread.Run(this);
}

CmIndexFeeder::~CmIndexFeeder() {
    // Set before the cancel, because a thread that is blocked in a send does not look at the
    // queue.
    mStopping.Set();
    mQueue->Cancel();
}

bool CmIndexFeeder::DataQueueThreadFunction(void* argument) {
    auto& feeder = *static_cast<CmIndexFeeder*>(argument);
    try {
        feeder.mTarget->Consume(*feeder.mQueue, feeder.mStopping);
        return true;
    } catch (...) {
        try {
            // Without memory for the text, mFailure stays empty, but GetFailure still returns
            // non-null after the cancel.
            feeder.mFailure = DescribeCurrentError();
        } catch (const std::bad_alloc&) {
        }
        feeder.mQueue->Cancel();
        return false;
    }
}

}  // namespace NmToolkit
