/*
 * Turns running totals about one source into named strings. One constant table supplies the names,
 * the initial strings and the descriptions, so the values and the key infos share their keys. The
 * counts are atomics outside the lock and are merged in when GetValues copies the strings, while
 * everything else changes under mLock. Frames are summed up per group of pictures, and the figures
 * of a group appear only when the next key frame closes it.
 */
#include "Toolkits/Renderer/Common/DiagnosticsLogger.h"

#include <algorithm>
#include <string_view>

#include "Primitives/Error/Error.h"

namespace NmToolkit {
namespace {

using namespace DiagnosticsKeys;
using NmThread::CmScopedCriticalSectionLock;
using ImKeyInfo = ImRendererToolkit::ImDiagnosticsKeyInfo;

class CmDiagnosticsKeyInfo final : public ImKeyInfo {
public:
    constexpr CmDiagnosticsKeyInfo(SmKind kind, const char* description) : mKind(kind), mDescription(description) {}
    std::uint32_t GetKind() const override { return mKind; }
    std::string GetDescription() const override { return mDescription; }
    std::uint32_t GetGroup() const override { return RendererGroup; }

private:
    static constexpr std::uint32_t RendererGroup = 3;
    SmKind mKind;
    const char* mDescription;
};

// A new statistic needs a row here, and one for IncreaseValue also needs an entry in mCounts.
struct SmStatistic {
    const char* name;
    const char* initialValue;
    CmDiagnosticsKeyInfo info;
};
// GetKeyInfos hands out pointers into this array, so it has to last as long as the program.
constexpr SmStatistic Statistics[] = {
    {GpuName, "", {ImKeyInfo::Text, "GPU Name"}},
    {GpuPci, "", {ImKeyInfo::Text, "GPU PCI"}},
    {GopBitRate, "0.0", {ImKeyInfo::Count, "Last GOP Bitrate"}},
    {GopLength, "0.0", {ImKeyInfo::Count, "Last GOP Size"}},
    {LostFrames, "0.0", {ImKeyInfo::Count, "Total number of frames that have been lost before they could be decoded."}},
    {AverageQueueSize, "0.0", {ImKeyInfo::QueueSize, "Average size of the buffer of decoded frames."}},
    {MaximumQueueSize, "0", {ImKeyInfo::QueueSize, "Largest size of the buffer of decoded frames."}},
    {MinimumQueueSize, "-1", {ImKeyInfo::QueueSize, "Smallest size of the buffer of decoded frames."}},
    {Overflows,
     "0.0",
     {ImKeyInfo::Count,
      "Total number of frames that have been dropped after decoding because they expired before being requested."}},
    {Underflows,
     "0.0",
     {ImKeyInfo::Count, "The amount of requested video frames which were not already cached when asked for."}},
};

}  // namespace

CmDiagnosticsLogger::CmDiagnosticsLogger() {
    // Every name is entered now, because Find throws for a missing one instead of adding it.
    for (const SmStatistic& statistic : Statistics) mValues.emplace(statistic.name, statistic.initialValue);
}

const ImRendererToolkit::DiagnosticsKeyInfos& CmDiagnosticsLogger::GetKeyInfos() {
    // Never freed, so that hosts may use it during their own shutdown.
    static const auto* const infos = [] {
        auto* const map = new ImRendererToolkit::DiagnosticsKeyInfos;
        for (const SmStatistic& statistic : Statistics) map->emplace(statistic.name, &statistic.info);
        return map;
    }();
    return *infos;
}

CmDiagnosticsLogger::Values CmDiagnosticsLogger::GetValues() const {
    Values values;
    {
        const CmScopedCriticalSectionLock lock(mLock);
        // The two map types differ in their comparator, so the entries are inserted one by one.
        values.insert(mValues.begin(), mValues.end());
    }
    // A count of zero keeps its initial "0.0". The counts are read after the lock is released, so
    // they may be slightly newer than the strings.
    for (const SmCount& count : mCounts)
        if (count.value != 0) values[count.name] = std::to_string(count.value);
    return values;
}

// The result refers into mValues, so it may be used only while the lock is held.
std::string& CmDiagnosticsLogger::Find(const char* name) {
    const auto found = mValues.find(std::string_view(name));
    if (found == mValues.end())
        NM_THROW(NmError::CmError,
                 std::string("Throwing an out of range exception because the following key does not exist: ") + name);
    return found->second;
}

void CmDiagnosticsLogger::IncreaseValue(const char* name, std::int64_t amount) {
    // Needs no lock, as the names in mCounts never change and the values are atomic. Names are
    // compared by content, so a host's own copy of a name works too.
    const auto count = std::find_if(mCounts.begin(), mCounts.end(),
                                    [&](const SmCount& each) { return std::string_view(each.name) == name; });
    if (count == mCounts.end()) NM_THROW(NmError::CmError, std::string("This value is not a count: ") + name);
    count->value += amount;
}

// The analysis cannot follow an attempt to lock.
void CmDiagnosticsLogger::AddQueueSize(std::int64_t size) NM_NO_LOCK_CHECK {
    NmThread::CmCriticalSectionLock lock(mLock, /*lockNow=*/false);
    if (!lock.TryLock()) return;
    SmQueueSizes& sizes = mQueueSizes;
    // The first sample is taken as it is, since no size lies below the initial -1.
    if (sizes.count == 0 || size < sizes.minimum) SetValue(MinimumQueueSize, sizes.minimum = size);
    if (size > sizes.maximum) SetValue(MaximumQueueSize, sizes.maximum = size);
    // Comparing whole averages avoids rebuilding an unchanged string. The samples 3, 9 and 4 give
    // 3, 6 and 5. The `max` prevents a division by zero at the first sample.
    const std::int64_t oldAverage = sizes.sum / std::max<std::int64_t>(sizes.count, 1);
    sizes.sum += size;
    ++sizes.count;
    if (sizes.sum / sizes.count != oldAverage) SetValue(AverageQueueSize, sizes.sum / sizes.count);
}

void CmDiagnosticsLogger::AddFrame(bool isKeyFrame, std::uint64_t bytes, std::int64_t time) {
    const CmScopedCriticalSectionLock lock(mLock);
    // The key frame belongs to the new group, so the old one is published and cleared before the
    // frame is counted below.
    if (isKeyFrame) {
        // A single picture begins and ends at the same time, so the new key frame's time ends its
        // group. The last rate stays if there was no key frame before or if the time did not
        // advance.
        const std::int64_t endTime = mGroup.frames == 1 ? time : mGroup.lastFrameTime;
        // Whole bytes per millisecond, so the rate moves in steps of 8 kbit/s.
        if (mGroup.startTime && endTime > *mGroup.startTime)
            mBitRate = mGroup.bytes / (endTime - *mGroup.startTime) * 8;
        SetValue(GopLength, mGroup.frames);
        SetValue(GopBitRate, mBitRate);
        mGroup = {.startTime = time};
    }
    mGroup.lastFrameTime = time;
    ++mGroup.frames;
    mGroup.bytes += static_cast<std::int64_t>(bytes);
}

void CmDiagnosticsLogger::SetDecoderHardware(const std::string& name, const std::string& pci) {
    const CmScopedCriticalSectionLock lock(mLock);
    // Both strings change under one lock, so a reader cannot pair the name of one device with the
    // PCI string of another.
    Find(GpuName) = name;
    Find(GpuPci) = pci;
}

void CmDiagnosticsLogger::Reset() {
    const CmScopedCriticalSectionLock lock(mLock);
    // A count of 0 makes AddQueueSize accept the next sample as the new minimum. The group being
    // received is left alone and goes on.
    mQueueSizes = {};
    mBitRate = 0;
}

}  // namespace NmToolkit
