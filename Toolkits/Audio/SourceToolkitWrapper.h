// Owns the audio toolkit's source and runs every call into it on one thread of its own.
//
// A method posts its work to that thread and waits for it. During playback the thread also reads up to two records
// ahead between those calls. Every move and fetch queues a read before it returns, so the next FetchData finds a record
// unless the recording has ended or reading has failed.
//
// Thread-safe. Failures: the source's errors are rethrown on the caller's thread. After Break, calls throw
// CmBreakError.
#pragma once

#include <Ostrakit/Toolkit.h>

#include <atomic>
#include <cstdint>
#include <deque>
#include <functional>
#include <memory>
#include <string>

#include "Primitives/Common/Result.h"
#include "Primitives/Thread/MessagePump.h"
#include "Toolkits/Framework/Factory/ToolkitFactory.h"

namespace NmToolkit {

class CmSourceToolkitWrapper {
public:
    using LiveResult = NmCommon::CmResult<std::shared_ptr<ImData>>;
    // The result codes of a failed GetLiveData.
    enum SmLiveFailure : std::uint64_t {
        NoDataObject = 0x86dd76d995878241,
        NoLiveData = 0x8e4ba008f580e103,  // Nothing arrived for a second, or the stream is not started.
        LiveDataFailed = 0xb9873fead7a9923a,
        InvalidArgument = 0xed2bb15d6b6b3787,
    };

    // Throws the factory's error, or CmInvalidArgumentError (InvalidType) if the toolkit is not a source.
    explicit CmSourceToolkitWrapper(const std::string& description);
    ~CmSourceToolkitWrapper();

    bool HasLiveSource() const { return mLive != nullptr; }
    bool HasPlaybackSource() const { return mPlayback != nullptr; }
    bool IsBroken() const { return mBroken; }

    void Connect();
    void Disconnect();
    void UpdateConfigurationList(const ConfigurationList& settings);

    void StartLive();
    void StopLive();
    LiveResult GetLiveData();

    // Stops a live stream, moves the source and starts reading ahead. Returns the source's status.
    std::uint32_t MoveTo(std::int64_t time, MoveToMode mode);
    // Returns the next record, or null if there is none.
    std::unique_ptr<ImData> FetchData();

    // Refuses all further calls, and interrupts the source until its current call has ended.
    void Break();

private:
    enum class SmStreamState { Idle, Live, Prefetching };

    void Create(const std::string& description);
    void CallSynchronized(const std::function<void()>& call);
    // The following run on the pump.
    void CallUnlessBroken(const std::function<void()>& call);
    void SetStreamState(SmStreamState state);
    void StopLiveStream();
    void SchedulePrefetch(NmTimeStamp::CmTimeSpan delay);
    void TryPrefetch();

    CmToolkitFactory mFactory;
    // These are set by the constructor. The factory owns the source.
    ImSourceToolkit* mSource = nullptr;
    ImLiveSourceToolkit* mLive = nullptr;
    ImPlaybackSourceToolkit* mPlayback = nullptr;

    // A call sets mBusy and then reads mBroken, and Break does the reverse, so one of them always sees the other.
    std::atomic<bool> mBroken{false}, mBusy{false};

    // Only the pump's thread uses these.
    SmStreamState mStreamState = SmStreamState::Idle;
    bool mConnected = false;
    std::deque<std::unique_ptr<ImData>> mPrefetched;

    NmThread::CmMessagePump mPump;  // Declared last, so that its thread ends before the other members go.
};

}  // namespace NmToolkit
