/*
 * Lends decoders from one list that holds both the lent and the idle ones, told apart by inUse.
 * AcquireDecoder takes a matching idle entry or creates a new one, ReleaseDecoder marks the entry
 * idle with a time and a limit, and a background thread sweeps out entries whose limit has passed.
 * The list is guarded by mLock, while creation and the sweep's destruction happen outside it.
 */
#include "MediaProcessing/NvidiaSDKCodec/NvidiaDecoderPool.h"

#include <algorithm>

#include "Primitives/Error/Error.h"

namespace NmMediaProcessing {
namespace {

using NmPlatform::SmNvdecDecoder;
using NmPlatform::SmNvdecDecoderParameters;
using NmThread::CmScopedCriticalSectionLock;
using NmTimeStamp::CmTimeSpan;

constexpr CmTimeSpan IdleLimit = CmTimeSpan::FromSeconds(30), IdleLimitWhenUnused = CmTimeSpan::FromSeconds(5);
constexpr CmTimeSpan SweepInterval = CmTimeSpan::FromSeconds(1);

// Sizes and surface count must be equal, not merely sufficient: an idle decoder with 10 surfaces
// is not lent to a stream that asks for 8.
bool Matches(const SmNvdecDecoderParameters& a, const SmNvdecDecoderParameters& b) {
    return a.codec == b.codec && a.chroma == b.chroma && a.width == b.width && a.height == b.height &&
           a.decodeSurfaces == b.decodeSurfaces;
}

}  // namespace

CmNvidiaDecoderPool& CmNvidiaDecoderPool::GetInstance() {
    static const struct SmStopAtExit {
        ~SmStopAtExit() {
            instance->mStopRequested.Set();
            instance->Join();
        }
        CmNvidiaDecoderPool* instance = new CmNvidiaDecoderPool;
    } holder;
    return *holder.instance;
}

SmCudaStatus CmNvidiaDecoderPool::AcquireDecoder(const std::string& deviceId,
                                                 const SmNvdecDecoderParameters& parameters, SmNvdecDecoder& decoder) {
    {
        const CmScopedCriticalSectionLock lock(mLock);
        for (SmPooledNvidiaDecoder& entry : mEntries) {
            if (entry.inUse || entry.deviceId != deviceId || !Matches(entry.parameters, parameters)) continue;
            entry.inUse = true;
            decoder = entry.decoder;
            return SmCudaStatus::Success;
        }
    }
    // The lock is not held here, so that other streams can give memory back while this one waits for it.
    SmNvdecDecoder created{};
    const SmCudaStatus status =
        RetryWhileOutOfMemory("cudaCreateDecoder", [&] { return Nvdec().CreateDecoder(parameters, created); });
    if (status != SmCudaStatus::Success) return status;
    const CmScopedCriticalSectionLock lock(mLock);
    // A new entry starts with inUse set, so neither another stream nor the sweep can take it
    // before the caller has it.
    mEntries.push_back({deviceId, created, parameters});
    decoder = created;
    return status;
}

bool CmNvidiaDecoderPool::ReleaseDecoder(const std::string& deviceId, SmNvdecDecoder decoder, SmFate fate) noexcept {
    const CmScopedCriticalSectionLock lock(mLock);
    const auto entry = std::find_if(mEntries.begin(), mEntries.end(), [&](const SmPooledNvidiaDecoder& each) {
        return each.inUse && each.decoder == decoder && each.deviceId == deviceId;
    });
    if (entry == mEntries.end()) return false;
    entry->inUse = false;
    // An empty span after now is the present moment; TakeExpired adds the limit to it.
    entry->releasedAt = NmThread::CmDeadline::ExactlyAfter({});
    entry->idleLimit = IdleLimit;
    if (fate == SmFate::Destroy) {
        Nvdec().DestroyDecoder(decoder);
        mEntries.erase(entry);
    }
    // The shorter limit counts from each entry's own release: one idle for 12 seconds is already
    // due when the last lent decoder comes back. A later acquisition does not give the other
    // entries their 30 seconds back.
    if (std::none_of(mEntries.begin(), mEntries.end(), [](const auto& each) { return each.inUse; }))
        for (SmPooledNvidiaDecoder& each : mEntries) each.idleLimit = IdleLimitWhenUnused;
    try {
        if (!mStarted) Run(nullptr);
        mStarted = true;
    } catch (const NmError::CmError&) {
        // The next release tries again to start the thread.
    }
    return true;
}

bool CmNvidiaDecoderPool::ThreadFunction(void*) {
    SetThreadName("NVDEC pool");
    // A stop request ends the wait early and the loop with it. TakeExpired has given up the lock
    // before the decoders are destroyed, so slow driver calls here do not hold up streams.
    while (!mStopRequested.Wait(SweepInterval))
        for (const SmNvdecDecoder decoder : TakeExpired()) Nvdec().DestroyDecoder(decoder);
    return true;
}

std::vector<SmNvdecDecoder> CmNvidiaDecoderPool::TakeExpired() {
    std::vector<SmNvdecDecoder> expired;
    const CmScopedCriticalSectionLock lock(mLock);
    std::erase_if(mEntries, [&](const SmPooledNvidiaDecoder& entry) {
        if (entry.inUse || !(entry.releasedAt + entry.idleLimit).IsOver()) return false;
        expired.push_back(entry.decoder);
        return true;
    });
    return expired;
}

}  // namespace NmMediaProcessing
