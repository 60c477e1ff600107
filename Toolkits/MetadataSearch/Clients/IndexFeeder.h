// The thread that takes the items of one live stream from a queue and passes them to a server's indexes.
//
// Threads: the queue and GetFailure are thread-safe. Failures: the constructors throw those of the collection, the
// connection and the thread. Any later failure ends the thread and cancels the queue.
#pragma once

#include <cstddef>
#include <memory>
#include <set>
#include <string>

#include "Primitives/Thread/Thread.h"
#include "Toolkits/MetadataSearch/Clients/ClientConnection.h"
#include "Toolkits/MetadataSearch/Collection/IndexSession.h"
#include "Toolkits/MetadataSearch/Results/DataQueue.h"

namespace NmToolkit {

// Where the items go. Constructing a target creates the indexes.
class ImIndexTarget {
public:
    virtual ~ImIndexTarget() = default;
    // Runs until the queue is cancelled. `stopping` is set just before that.
    virtual void Consume(CmDataQueue& queue, NmThread::CmCondition& stopping) = 0;
};

class CmDirectIndexTarget : public ImIndexTarget {
public:
    CmDirectIndexTarget(CmSearchEngineCollection& collection, const SmClientDeclarations& client) {
        mIndexes.CreateIndexes(collection, client);
    }
    void Consume(CmDataQueue& queue, NmThread::CmCondition& stopping) override;

private:
    CmIndexSession mIndexes;
};

class CmRemoteIndexTarget : public ImIndexTarget {
public:
    // The connection must be unused, and must outlive the target.
    CmRemoteIndexTarget(CmClientConnection& connection, const SmClientDeclarations& client);
    void Consume(CmDataQueue& queue, NmThread::CmCondition& stopping) override;

private:
    CmClientConnection& mConnection;
    std::set<std::string> mDeclaredProperties;
};

class CmIndexFeeder {
public:
    CmIndexFeeder(std::unique_ptr<ImIndexTarget> target, std::shared_ptr<CmDataQueue> queue);
    // Drops the items that are still queued, and joins the thread.
    ~CmIndexFeeder();

    // Returns why the thread has ended, or null if it has not.
    const std::string* GetFailure() const { return mQueue->IsOpen() ? nullptr : &mFailure; }

private:
    static bool DataQueueThreadFunction(void* feeder);

    const std::unique_ptr<ImIndexTarget> mTarget;
    const std::shared_ptr<CmDataQueue> mQueue;
    std::string mFailure;  // Written before the queue is cancelled, and read after that.
    NmThread::CmCondition mStopping{/*initiallySet=*/false, /*autoReset=*/false};
    NmThread::CmThread mThread{DataQueueThreadFunction};  // Last, so that it is joined first.
};

}  // namespace NmToolkit
