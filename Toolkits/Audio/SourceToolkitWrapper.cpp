#include "Toolkits/Audio/SourceToolkitWrapper.h"

#include <exception>
#include <new>
#include <utility>

#include "Toolkits/Framework/Break/RepeatedBreak.h"
#include "Toolkits/Framework/Errors/ToolkitErrors.h"
#include "Toolkits/Framework/Live/DamagedItems.h"

namespace NmToolkit {

using NmTimeStamp::CmTimeSpan;

namespace {

constexpr std::uint64_t ConnectTimeout = 5000;
constexpr std::int64_t LiveTimeout = 1000;
constexpr std::size_t PrefetchedRecords = 2;
constexpr CmTimeSpan PrefetchInterval = CmTimeSpan::FromMilliseconds(10);
constexpr std::uint32_t PrefetchTag = 1;

}  // namespace

CmSourceToolkitWrapper::CmSourceToolkitWrapper(const std::string& description) {
    mPump.Start();
    CallSynchronized([&] { Create(description); });
}

CmSourceToolkitWrapper::~CmSourceToolkitWrapper() {
    Break();
    try {
        mPump.CallThreadBlocking([this] {
            mFactory.DeleteToolkit(mSource);
            return std::exception_ptr();
        });
    } catch (const std::bad_alloc&) {
        mPump.Stop();
        mFactory.DeleteToolkit(mSource);
    }
}

void CmSourceToolkitWrapper::Create(const std::string& description) {
    ImToolkit* const toolkit = mFactory.CreateToolkit(description);
    mSource = dynamic_cast<ImSourceToolkit*>(toolkit);
    if (mSource == nullptr) {
        mFactory.DeleteToolkit(toolkit);
        throw CmInvalidArgumentError<ImInvalidArgumentError::InvalidType>(
            "/toolkit/config/toolkit", "Could not parse toolkit to a source toolkit!");
    }
    mLive = dynamic_cast<ImLiveSourceToolkit*>(mSource);
    mPlayback = dynamic_cast<ImPlaybackSourceToolkit*>(mSource);
}

void CmSourceToolkitWrapper::Break() {
    mBroken = true;
    BreakUntil(*mSource, [this] { return !mBusy; });
}

void CmSourceToolkitWrapper::CallSynchronized(const std::function<void()>& call) {
    const std::exception_ptr error = mPump.CallThreadBlocking([&] {
        CallUnlessBroken(call);
        return std::exception_ptr();
    });
    if (error) std::rethrow_exception(error);
}

void CmSourceToolkitWrapper::CallUnlessBroken(const std::function<void()>& call) {
    mBusy = true;
    try {
        if (mBroken) throw CmBreakError<ImBreakError::Requested>();
        call();
    } catch (...) {
        mBusy = false;
        throw;
    }
    mBusy = false;
}

void CmSourceToolkitWrapper::SetStreamState(SmStreamState state) {
    mStreamState = state;
    mPrefetched.clear();
    mPump.RemoveCalls(PrefetchTag);
}

void CmSourceToolkitWrapper::Connect() {
    CallSynchronized([this] {
        if (!mConnected) mSource->ConnectSimple(ConnectTimeout);
        mConnected = true;
    });
}

void CmSourceToolkitWrapper::Disconnect() {
    CallSynchronized([this] {
        SetStreamState(SmStreamState::Idle);
        mConnected = false;
        mSource->Disconnect();
    });
}

void CmSourceToolkitWrapper::UpdateConfigurationList(const ConfigurationList& settings) {
    CallSynchronized([&] { mSource->UpdateConfigurationList(settings); });
}

void CmSourceToolkitWrapper::StartLive() {
    CallSynchronized([this] {
        if (mLive == nullptr) return;
        SetStreamState(SmStreamState::Live);
        mLive->StartLiveStream(nullptr);
    });
}

void CmSourceToolkitWrapper::StopLive() {
    CallSynchronized([this] { StopLiveStream(); });
}

void CmSourceToolkitWrapper::StopLiveStream() {
    if (mStreamState != SmStreamState::Live) return;
    SetStreamState(SmStreamState::Idle);
    mLive->StopLiveStream();
}

CmSourceToolkitWrapper::LiveResult CmSourceToolkitWrapper::GetLiveData() {
    std::uint32_t status = StatusNone;
    std::shared_ptr<ImData> data;
    try {
        CallSynchronized([&] {
            ImData* received = nullptr;
            if (mStreamState == SmStreamState::Live) status = AwaitLiveData(*mLive, received, LiveTimeout);
            if (received != nullptr) data.reset(received);
        });
    } catch (const ImInvalidArgumentError&) {
        return LiveResult::Failure(InvalidArgument);
    }
    if (status != StatusSuccess) return LiveResult::Failure(status == StatusNone ? NoLiveData : LiveDataFailed);
    return data ? LiveResult(std::move(data)) : LiveResult::Failure(NoDataObject);
}

std::uint32_t CmSourceToolkitWrapper::MoveTo(std::int64_t time, MoveToMode mode) {
    std::uint32_t status = StatusNone;
    CallSynchronized([&] {
        if (mPlayback == nullptr) return;
        StopLiveStream();
        SetStreamState(SmStreamState::Idle);
        status = mPlayback->MoveTo(time, mode);
        if (status != StatusSuccess) return;
        SetStreamState(SmStreamState::Prefetching);
        SchedulePrefetch({});
    });
    return status;
}

std::unique_ptr<ImData> CmSourceToolkitWrapper::FetchData() {
    std::unique_ptr<ImData> data;
    CallSynchronized([&] {
        // A source may have nothing at many positions, such as an audio decoder among pictures.
        while (mPrefetched.empty() && mStreamState == SmStreamState::Prefetching) TryPrefetch();
        if (!mPrefetched.empty()) {
            data = std::move(mPrefetched.front());
            mPrefetched.pop_front();
        }
        SchedulePrefetch({});
    });
    return data;
}

void CmSourceToolkitWrapper::SchedulePrefetch(CmTimeSpan delay) {
    mPump.RemoveCalls(PrefetchTag);
    if (mStreamState != SmStreamState::Prefetching || mPrefetched.size() >= PrefetchedRecords) return;
    const auto step = [this] {
        TryPrefetch();
        SchedulePrefetch(PrefetchInterval);
    };
    mPump.CallThreadIn(step, delay, PrefetchTag);
}

void CmSourceToolkitWrapper::TryPrefetch() {
    try {
        CallUnlessBroken([this] {
            ImData* received = nullptr;
            const std::uint32_t status = mPlayback->GetData(received);
            std::unique_ptr<ImData> data(received);
            if (status == StatusSuccess && data) mPrefetched.push_back(std::move(data));
            if (mPlayback->MoveNext() != StatusSuccess) mStreamState = SmStreamState::Idle;
        });
    } catch (...) {
        // The consumer drains the queue and moves the source again, which reports a lasting failure.
        mStreamState = SmStreamState::Idle;
    }
}

}  // namespace NmToolkit
