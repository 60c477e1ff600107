// Reads a source on a thread of its own, up to ten items ahead of the consumer.
//
// The end of the data and a failure travel through the same queue as the items, so the consumer gets every item that
// was read before them. Nobody else may use the source while this object exists. Afterwards a Break may be pending in
// the source.
//
// Threads: one consumer. Failures: GetNext throws ImStreamError or ImNotConnectedError, with the source's error inside.
#pragma once

#include <cstdint>
#include <exception>
#include <functional>
#include <memory>

#include "Primitives/Thread/Thread.h"
#include "Primitives/Thread/ThreadQueue.h"
#include "Toolkits/Export/Source/ExportSource.h"

namespace NmToolkit {

class CmToolkitPrefetchThread final : private NmThread::CmThread {
public:
    // Starts reading at the first data at or after the start time, and reads nothing after the item that reaches the
    // end.
    CmToolkitPrefetchThread(CmExportSource& source, std::int64_t startTime, std::int64_t endTime);
    ~CmToolkitPrefetchThread() override;

    // Waits for the next item. Returns null at the end of the data, or once isCancelled returns true. Do not call it
    // again after that, or after it has thrown.
    std::shared_ptr<ImData> GetNext(const std::function<bool()>& isCancelled);

private:
    static constexpr std::size_t QueueCapacity = 10;

    bool ThreadFunction(void* argument) override;
    void ReadAll();

    CmExportSource& mSource;
    const std::int64_t mStartTime, mEndTime;
    NmThread::CmThreadQueue<std::shared_ptr<ImData>> mQueue{QueueCapacity};  // The last entry is null.
    std::exception_ptr mError;  // Set before the last entry is queued, and read after it was taken.
};

}  // namespace NmToolkit
