#include "Toolkits/Recorder/BufferedLiveSourceToolkit.h"

#include <algorithm>
#include <utility>

#include "Toolkits/Framework/Break/RepeatedBreak.h"
#include "Toolkits/Framework/Errors/ToolkitErrors.h"
#include "Toolkits/Framework/Live/DamagedItems.h"

namespace NmToolkit {
namespace {

using CmLock = NmThread::CmScopedCriticalSectionLock;

constexpr std::int64_t NoLimit = -1;

}  // namespace

CmBufferedLiveSourceToolkit::~CmBufferedLiveSourceToolkit() {
    try {
        CmBufferedLiveSourceToolkit::Disconnect();
    } catch (...) {  // The worker has ended, whatever the source threw.
    }
    for (ImData* item = nullptr; mQueue.Dequeue(item);) delete item;
}

void CmBufferedLiveSourceToolkit::RequestStop() {
    const CmLock lock(mSection);
    mIsStopRequested = true;
    mQueue.CancelBlocking();
}

void CmBufferedLiveSourceToolkit::ClearStopRequest() {
    const CmLock lock(mSection);
    mIsStopRequested = false;
    if (!mError) mQueue.ContinueBlocking();
}

void CmBufferedLiveSourceToolkit::Break() {
    RequestStop();
    mSource.Break();
}

void CmBufferedLiveSourceToolkit::Connect(const std::set<std::string>& requested, std::set<std::string>& provided,
                                          std::uint64_t timeout) {
    ClearStopRequest();
    mSource.Connect(requested, provided, timeout);
}

void CmBufferedLiveSourceToolkit::ConnectSimple(std::uint64_t timeout) {
    ClearStopRequest();
    mSource.ConnectSimple(timeout);
}

void CmBufferedLiveSourceToolkit::Disconnect() {
    try {
        CmBufferedLiveSourceToolkit::StopLiveStream();
    } catch (...) {
        // Disconnecting also ends the source's stream. Without it, a dead connection would be kept forever.
        mIsStarted = false;
    }
    mSource.Disconnect();
}

void CmBufferedLiveSourceToolkit::StartLiveStream(std::shared_ptr<ImLiveStreamSelection> selection) {
    StopLiveStream();
    {
        const CmLock lock(mSection);
        mError = nullptr;
    }
    ClearStopRequest();
    mSource.StartLiveStream(std::move(selection));
    Run(nullptr);
    mIsStarted = true;
}

void CmBufferedLiveSourceToolkit::StopLiveStream() {
    if (!mIsStarted) return;
    RequestStop();
    BreakAndJoin(mSource, *this);
    mSource.Break();  // After a Break, a source does not wait for a server that may never answer.
    mSource.StopLiveStream();
    mIsStarted = false;
}

bool CmBufferedLiveSourceToolkit::ThreadFunction(void*) {
    SetThreadName("read-ahead");
    std::exception_ptr error;
    try {
        for (;;) {
            ImData* data = nullptr;
            if (AwaitLiveData(mSource, data, NoLimit) != StatusSuccess || data == nullptr)
                throw CmStreamError<ImStreamError::Read>(NM_LOCATION + ": Bad data");
            std::unique_ptr<ImData> item(data);
            if (!mQueue.EnqueueBlocking(item.get())) throw CmBreakError<ImBreakError::Requested>();
            static_cast<void>(item.release());
        }
    } catch (...) {
        // The exception is stored after the handler has ended, so that this thread no longer refers to it.
        error = std::current_exception();
    }
    const CmLock lock(mSection);
    mError = std::move(error);
    mQueue.CancelBlocking();
    return true;
}

void CmBufferedLiveSourceToolkit::ThrowUnlessRunning() {
    const CmLock lock(mSection);
    if (mIsStopRequested || !mIsStarted) throw CmBreakError<ImBreakError::Requested>();
    if (!mError) return;
    mQueue.ContinueBlocking();
    std::rethrow_exception(std::exchange(mError, nullptr));
}

std::uint32_t CmBufferedLiveSourceToolkit::GetLiveData(ImData*& data, std::int64_t timeout) {
    data = nullptr;
    ThrowUnlessRunning();
    // The queue takes its longest timeout as no limit.
    const std::int64_t milliseconds = timeout < 0 ? UINT32_MAX : std::min<std::int64_t>(timeout, UINT32_MAX);
    if (mQueue.DequeueBlocking(data, NmTimeStamp::CmTimeSpan::FromMilliseconds(milliseconds))) return StatusSuccess;
    ThrowUnlessRunning();
    return StatusNone;
}

std::unique_ptr<ImData> CmBufferedLiveSourceToolkit::TakeLeftover() {
    RequestStop();
    ImData* item = nullptr;
    return std::unique_ptr<ImData>(mQueue.Dequeue(item) ? item : nullptr);
}

}  // namespace NmToolkit
