/*
 * Hands the items of a source from a reading thread to one consumer through a bounded queue. The
 * constructor starts the thread, ReadAll fills the queue, and ThreadFunction closes it with a null
 * entry, after storing the error if reading failed. GetNext takes the entries in order and throws
 * a stored error once it meets that null.
 */
#include "Toolkits/Export/StillImages/ToolkitPrefetchThread.h"

#include <utility>

#include "Toolkits/Framework/Break/RepeatedBreak.h"
#include "Toolkits/Framework/Errors/ToolkitErrors.h"

namespace NmToolkit {
namespace {

// The first handler that matches wins, so the general types come last. A plain std::exception is
// wrapped, which keeps its text in the inner error.
[[noreturn]] void ThrowReadingError(const std::exception_ptr& cause) {
    const std::string unknown = "Unknown toolkit error thrown from underlying toolkit!";
    try {
        std::rethrow_exception(cause);
    } catch (const ImStreamError& error) {
        throw CmStreamError<ImStreamError::Read>(
            "Stream error thrown from underlying toolkit or from within prefetch thread!", error);
    } catch (const ImNotConnectedError& error) {
        throw CmNotConnectedError<ImNotConnectedError::NotConnected>("Connection to underlying toolkit failed!", error);
    } catch (const ImToolkitError& error) {
        throw CmStreamError<ImStreamError::Position>(unknown, error);
    } catch (const std::exception& error) {
        throw CmStreamError<ImStreamError::Position>(
            unknown, CmToolkitIntegrityError<ImToolkitIntegrityError::Unspecified>(error.what()));
    } catch (...) {
        throw CmStreamError<ImStreamError::Position>(unknown);
    }
}

}  // namespace

CmToolkitPrefetchThread::CmToolkitPrefetchThread(CmExportSource& source, std::int64_t startTime, std::int64_t endTime)
    : mSource(source), mStartTime(startTime), mEndTime(endTime) {
    Run(nullptr);
}

CmToolkitPrefetchThread::~CmToolkitPrefetchThread() {
    // Comes before the join, since a Break of the source does not release a thread that waits for
    // room in a full queue.
    mQueue.CancelBlocking();
    BreakAndJoin(mSource.GetToolkit(), *this);
}

std::shared_ptr<ImData> CmToolkitPrefetchThread::GetNext(const std::function<bool()>& isCancelled) {
    constexpr auto pollInterval = NmTimeStamp::CmTimeSpan::FromMilliseconds(100);
    for (std::shared_ptr<ImData> item; !isCancelled();) {
        if (!mQueue.DequeueBlocking(item, pollInterval)) continue;
        if (!item && mError) ThrowReadingError(mError);
        // The wait may have taken up to 100 ms, and a cancellation in the meantime wins over the
        // item.
        return isCancelled() ? nullptr : item;
    }
    return nullptr;
}

bool CmToolkitPrefetchThread::ThreadFunction(void* /*argument*/) {
    try {
        ReadAll();
    } catch (...) {
        mError = std::current_exception();
    }
    return mQueue.EnqueueBlocking(nullptr);
}

void CmToolkitPrefetchThread::ReadAll() {
    constexpr int mostSkipped = 1000;
    int skipped = 0;
    for (bool isAtItem = mSource.MoveTo(mStartTime, mEndTime); isAtItem; isAtItem = mSource.MoveNext()) {
        const std::shared_ptr<ImData> item = mSource.GetNextData();
        // Only nulls in a row count: the 1001st throws, while one item sets the count back to 0.
        if (!item && ++skipped > mostSkipped)
            throw CmStreamError<ImStreamError::Read>("Unable to get data from underlying source toolkit!");
        if (!item) continue;
        skipped = 0;
        // An item that ends exactly at the end time is still queued, as the last one.
        if (!mQueue.EnqueueBlocking(item) || item->GetEndTimeStamp() >= mEndTime) return;
    }
}

}  // namespace NmToolkit
