// Keeps NVDEC decoders for reuse, because creating one is slow and takes card memory.
//
// An idle decoder is destroyed after 30 seconds, or after 5 seconds once no decoder at all is in use. The thread that
// does this starts with the first release.
//
// Thread-safe. Failures are returned as a status.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "MediaProcessing/NvidiaSDKCodec/NvidiaCalls.h"
#include "Primitives/Lock/CriticalSection.h"
#include "Primitives/Thread/Condition.h"
#include "Primitives/Thread/Deadline.h"
#include "Primitives/Thread/Thread.h"

namespace NmMediaProcessing {

class CmNvidiaDecoderPool final : private NmThread::CmThread {
public:
    enum class SmFate { Keep, Destroy };

    // The thread ends at process exit. The object stays, for decoders that still exist then.
    static CmNvidiaDecoderPool& GetInstance();

    // The card's context must be current. An idle decoder matches whatever its intraOnly parameter is.
    SmCudaStatus AcquireDecoder(const std::string& deviceId, const NmPlatform::SmNvdecDecoderParameters& parameters,
                                NmPlatform::SmNvdecDecoder& decoder);
    // Returns false if the decoder was not handed out by this pool.
    bool ReleaseDecoder(const std::string& deviceId, NmPlatform::SmNvdecDecoder decoder, SmFate fate) noexcept;

private:
    struct SmPooledNvidiaDecoder {
        std::string deviceId;
        NmPlatform::SmNvdecDecoder decoder;
        NmPlatform::SmNvdecDecoderParameters parameters;
        bool inUse = true;
        NmThread::CmDeadline releasedAt = NmThread::CmDeadline::Never();
        NmTimeStamp::CmTimeSpan idleLimit = {};
    };

    CmNvidiaDecoderPool() = default;

    bool ThreadFunction(void*) override;
    std::vector<NmPlatform::SmNvdecDecoder> TakeExpired();

    NmThread::CmCriticalSection mLock{"NVDEC decoder pool"};
    std::vector<SmPooledNvidiaDecoder> mEntries NM_GUARDED_BY(mLock);
    bool mStarted NM_GUARDED_BY(mLock) = false;
    NmThread::CmCondition mStopRequested{false, false};
};

}  // namespace NmMediaProcessing
