// The statistics of one source, as named strings for the host's diagnostics handler.
//
// The counts grow for the logger's whole life. The queue sizes cover the time since the last Reset, and keep their
// old strings until there is a new sample. Thread-safe. Failures: NmError::CmError for an unknown name.
//
// The render thread only counts and adds queue sizes, which never waits for the lock.
#pragma once

#include <array>
#include <atomic>
#include <cstdint>
#include <map>
#include <optional>
#include <string>

#include "Primitives/Lock/CriticalSection.h"
#include "Toolkits/Renderer/Common/RenderingParameters.h"

namespace NmToolkit {

namespace DiagnosticsKeys {
inline constexpr char GpuName[] = "GPU Name";
inline constexpr char GpuPci[] = "GPU PCI";
inline constexpr char GopBitRate[] = "Last GOP bitrate (Kbit/s)";
inline constexpr char GopLength[] = "Last GOP length";
inline constexpr char LostFrames[] = "Lost frames";
inline constexpr char AverageQueueSize[] = "Render queue avg size";
inline constexpr char MaximumQueueSize[] = "Render queue max size";
inline constexpr char MinimumQueueSize[] = "Render queue min size";
inline constexpr char Overflows[] = "Render queue overflow count";
inline constexpr char Underflows[] = "Render queue underflow count";
}  // namespace DiagnosticsKeys

class CmDiagnosticsLogger {
public:
    using Values = std::map<std::string, std::string>;

    CmDiagnosticsLogger();

    static const ImRendererToolkit::DiagnosticsKeyInfos& GetKeyInfos();

    Values GetValues() const;
    // For lost frames, overflows and underflows.
    void IncreaseValue(const char* name, std::int64_t amount);
    // Leaves out the sample if another thread is using the logger.
    void AddQueueSize(std::int64_t size);
    void AddFrame(bool isKeyFrame, std::uint64_t bytes, std::int64_t time);
    void SetDecoderHardware(const std::string& name, const std::string& pci);
    void Reset();

private:
    struct SmCount {
        const char* name;
        std::atomic<std::int64_t> value{0};
    };
    struct SmQueueSizes {
        std::int64_t minimum = -1, maximum = 0, sum = 0, count = 0;
    };
    struct SmGroup {
        std::optional<std::int64_t> startTime;
        std::int64_t lastFrameTime = 0;
        std::int64_t frames = 0, bytes = 0;
    };

    std::string& Find(const char* name) NM_REQUIRES(mLock);
    void SetValue(const char* name, std::int64_t value) NM_REQUIRES(mLock) { Find(name) = std::to_string(value); }

    std::array<SmCount, 3> mCounts{
        {{DiagnosticsKeys::LostFrames}, {DiagnosticsKeys::Overflows}, {DiagnosticsKeys::Underflows}}};
    mutable NmThread::CmCriticalSection mLock{"CmDiagnosticsLogger"};
    std::map<std::string, std::string, std::less<>> mValues NM_GUARDED_BY(mLock);
    SmQueueSizes mQueueSizes NM_GUARDED_BY(mLock);
    SmGroup mGroup NM_GUARDED_BY(mLock);             // The group of pictures that is being received.
    std::int64_t mBitRate NM_GUARDED_BY(mLock) = 0;  // The bit rate of the last complete group, in kbit/s.
};

}  // namespace NmToolkit
