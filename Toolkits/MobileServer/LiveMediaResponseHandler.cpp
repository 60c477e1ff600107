#include "Toolkits/MobileServer/LiveMediaResponseHandler.h"

#include <utility>

#include "Toolkits/Framework/Errors/ToolkitErrors.h"

namespace NmToolkit {
namespace {

using Response = CmLiveMediaResponseHandler::Response;
using CmNotSupported = CmNotSupportedError<ImNotSupportedError::Method>;

// Shows the queue a response's payload, in which it looks for key frames.
class CmMediaResponseAdapter final : public ImMediaData {
public:
    explicit CmMediaResponseAdapter(Response response) : mResponse(std::move(response)) {}
    Response TakeResponse() { return std::move(mResponse); }

    std::uint64_t GetDataSize() const override {
        return mResponse->GetMediaData() ? mResponse->GetMediaData()->GetSize() : 0;
    }
    const std::uint8_t* GetDataPointer() const override {
        return mResponse->GetMediaData() ? mResponse->GetMediaData()->GetData() : nullptr;
    }
    std::int64_t GetBeginTimeStamp() const override { throw CmNotSupported("GetBeginTimeStamp"); }
    std::int64_t GetEndTimeStamp() const override { throw CmNotSupported("GetEndTimeStamp"); }
    const ImProperty* GetProperty(const std::string&) const override { throw CmNotSupported("GetProperty"); }
    ImData* Clone() const override { throw CmNotSupported("Clone"); }
    std::uint64_t GetMediaBodySize() const override { throw CmNotSupported("GetMediaBodySize"); }
    const std::uint8_t* GetMediaBodyPointer() const override { throw CmNotSupported("GetMediaBodyPointer"); }

private:
    Response mResponse;
};

}  // namespace

void CmLiveMediaResponseHandler::HandleResponse(Response response) {
    mQueue.Push(NmCountedPtr::CmCountedPtrTSFast<CmMediaResponseAdapter>::Make(std::move(response)));
}

void CmLiveMediaResponseHandler::HandleChannelClosed(std::exception_ptr cause) {
    const Lock lock(mLock);
    mIsClosed = true;
    mCloseCause = std::move(cause);
    mQueue.Break();
}

CmLiveMediaResponseHandler::SmWait CmLiveMediaResponseHandler::WaitForResponse(Response& response,
                                                                               const NmThread::CmDeadline& deadline) {
    CmLiveDataQueue::CmSharedData entry;
    if (!IsClosed() && mQueue.WaitForData(entry, deadline.GetRemaining())) {
        response = static_cast<CmMediaResponseAdapter&>(*entry).TakeResponse();
        return SmWait::Received;
    }
    if (IsClosed()) return SmWait::Closed;
    return TakeBreak() ? SmWait::Broken : SmWait::TimedOut;
}

std::exception_ptr CmLiveMediaResponseHandler::GetCloseCause() {
    const Lock lock(mLock);
    return mCloseCause;
}

void CmLiveMediaResponseHandler::Break() {
    const Lock lock(mLock);
    mIsBreakPending = true;
    mQueue.Break();
}

bool CmLiveMediaResponseHandler::TakeBreak() {
    const Lock lock(mLock);
    if (mIsBreakPending) mQueue.ClearBreak();
    return std::exchange(mIsBreakPending, false);
}

bool CmLiveMediaResponseHandler::IsClosed() {
    const Lock lock(mLock);
    return mIsClosed;
}

}  // namespace NmToolkit
