/*
 * Keeps a moving average of processor load. The sampling thread turns each pair of successive
 * readings into a percentage and publishes the mean through an atomic, so readers take no lock.
 */
#include "MediaProcessing/HardwareInformation/CpuUtilizationRetriever.h"

#include <algorithm>
#include <numeric>

namespace NmHardwareInformation {

using NmThread::CmScopedCriticalSectionLock;

namespace {

constexpr std::size_t KeptSamples = 11;
constexpr auto SamplingPeriod = NmTimeStamp::CmTimeSpan::FromMilliseconds(200);

// With total up by 800 and idle by 600 the result is 25. If idle falls by 10 while total rises by
// 100, the raw 110 is clamped to 100.
double GetBusyPercent(const SmProcessorTimes& before, const SmProcessorTimes& now) {
    // The system's count of I/O waiting may run backwards, so the differences are signed.
    const auto total = static_cast<double>(static_cast<std::int64_t>(now.total - before.total));
    const auto idle = static_cast<double>(static_cast<std::int64_t>(now.idle - before.idle));
    return total > 0 ? std::clamp((total - idle) * 100 / total, 0.0, 100.0) : 0;
}

}  // namespace

CmCpuUtilizationRetriever& CmCpuUtilizationRetriever::GetInstance() {
    static const struct SmStopAtExit {
        ~SmStopAtExit() { instance->Stop(); }
        CmCpuUtilizationRetriever* instance = new CmCpuUtilizationRetriever;
    } holder;
    return *holder.instance;
}

void CmCpuUtilizationRetriever::Start() {
    const CmScopedCriticalSectionLock lock(mLock);
    if (!IsRunning(true)) Run(nullptr);
}

void CmCpuUtilizationRetriever::Stop() {
    // The sampling thread never takes this lock, so joining it while holding the lock cannot
    // deadlock.
    const CmScopedCriticalSectionLock lock(mLock);
    mStopRequested.Set();
    Join();
}

bool CmCpuUtilizationRetriever::ThreadFunction(void*) {
    SetThreadName("CPU utilization");
    do {
        Sample();
    } while (!mStopRequested.Wait(SamplingPeriod));
    return true;
}

void CmCpuUtilizationRetriever::Sample() {
    const std::optional<SmProcessorTimes> times = mReadTimes();
    // A failed reading keeps mPrevious, so the next sample spans the longer interval.
    if (!times) return;
    if (mSamples.size() == KeptSamples) mSamples.pop_front();
    mSamples.push_back(mPrevious ? GetBusyPercent(*mPrevious, *times) : 0);
    mPrevious = times;
    mUtilization = std::accumulate(mSamples.begin(), mSamples.end(), 0.0) / static_cast<double>(mSamples.size());
}

}  // namespace NmHardwareInformation
