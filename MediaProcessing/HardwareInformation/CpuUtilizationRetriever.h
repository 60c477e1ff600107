// Measures how busy the processor is, on a thread of its own that samples every 200 ms.
//
// The result is the average of the last 11 samples. The first sample has no predecessor and counts as 0, so the average
// starts low. Destruction ends the thread at once.
//
// Threads: Start and GetUtilization are thread-safe. Failures: Start throws NmThread::CmThreadError.
#pragma once

#include <atomic>
#include <deque>
#include <functional>
#include <optional>

#include "MediaProcessing/HardwareInformation/Processor.h"
#include "Primitives/Lock/CriticalSection.h"
#include "Primitives/Thread/Condition.h"
#include "Primitives/Thread/Thread.h"

namespace NmHardwareInformation {

class ImCpuUtilization {
public:
    virtual ~ImCpuUtilization() = default;
    // Starts measuring. Further calls do nothing.
    virtual void Start() = 0;
    // In percent; 0 until there is a measurement.
    virtual double GetUtilization() const = 0;
};

class CmCpuUtilizationRetriever final : public ImCpuUtilization, private NmThread::CmThread {
public:
    using TimesReader = std::function<std::optional<SmProcessorTimes>()>;

    // The thread of this instance ends at process exit. The object stays, for decoders that still run then.
    static CmCpuUtilizationRetriever& GetInstance();

    explicit CmCpuUtilizationRetriever(TimesReader readTimes = ReadProcessorTimes) : mReadTimes(std::move(readTimes)) {}
    ~CmCpuUtilizationRetriever() override { Stop(); }

    void Start() override;
    double GetUtilization() const override { return mUtilization; }

private:
    bool ThreadFunction(void*) override;
    void Sample();
    void Stop();

    const TimesReader mReadTimes;
    NmThread::CmCriticalSection mLock{"CPU utilization"};  // Serializes starting and stopping.
    NmThread::CmCondition mStopRequested{false, false};
    std::atomic<double> mUtilization{0};
    // Only the sampling thread uses these.
    std::optional<SmProcessorTimes> mPrevious;
    std::deque<double> mSamples;
};

}  // namespace NmHardwareInformation
