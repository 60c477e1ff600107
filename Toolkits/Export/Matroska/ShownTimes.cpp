#include "Toolkits/Export/Matroska/ShownTimes.h"

#include <algorithm>
#include <limits>

#include "MediaProcessing/GenericByteData/RisingTime.h"

namespace NmToolkit {
namespace {

using CmTimes = std::vector<std::int64_t>;

// Returns whether each time is the next free millisecond after the one before it.
bool AreConsecutive(const CmTimes& times) {
    return std::ranges::adjacent_find(times, [](auto first, auto second) { return second != first + 1; }) ==
           times.end();
}

// Lets the times end with the first one, which is true, and begin after the picture before them.
void SpreadBefore(CmTimes& times, std::int64_t previous) {
    const std::int64_t last = times.front(), count = std::ssize(times);
    for (std::int64_t i = 0; i < count; ++i) times[i] = NmMediaProcessing::GetShownTime(previous, last, i, count);
}

}  // namespace

void CmShownTimes::Add(SmBlock& block, std::optional<std::int64_t> order) {
    constexpr std::size_t longestRun = 128;  // No decoder could hold back a picture for longer.
    constexpr std::int64_t unknown = std::numeric_limits<std::int64_t>::min();
    bool continuesRun = false;
    if (!mRun.empty() && order) continuesRun = !block.keyFrame && *order <= mRun.front().order;
    if (!mRun.empty() && !order)
        continuesRun = mRun.back().order == unknown && block.time == mRun.back().block->time + 1;
    if (!continuesRun || mRun.size() == longestRun) EndGroup();
    mRun.push_back({&block, order.value_or(unknown)});
}

void CmShownTimes::EndGroup() {
    if (mRun.empty()) return;
    CmTimes times;
    for (const SmPicture& picture : mRun) times.push_back(picture.block->time);
    std::ranges::sort(times);
    if (times.size() > 1 && mLastTime && *mLastTime < times.front() && AreConsecutive(times))
        SpreadBefore(times, *mLastTime);
    mLastTime = times.back();

    std::ranges::stable_sort(mRun, {}, &SmPicture::order);
    for (std::size_t i = 0; i < mRun.size(); ++i) mRun[i].block->time = times[i];
    mRun.clear();
}

}  // namespace NmToolkit
