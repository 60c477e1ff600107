/*
 * Queues packages in order of arrival, while mReleased switches between holding and passing on.
 * Add puts a package's duration into mBufferedTime and TakeReleasable takes the same amount out,
 * so the sum matches the queue.
 */
#include "Toolkits/Audio/AudioPrebuffer.h"

#include <utility>

#include "Primitives/Thread/DebugLine.h"
#include "Toolkits/Audio/AudioPackageInfo.h"

namespace NmToolkit {
namespace {

// Times are cut to milliseconds, so packages that are a millisecond apart still count as contiguous.
bool IsGap(std::int64_t end, std::int64_t nextBegin) { return nextBegin - end > 1; }

}  // namespace

void CmAudioPrebuffer::Add(std::shared_ptr<ImData> package) {
    const SmPackageTimes times(*package);
    const SmHeld& held = mPackages.emplace_back(
        SmHeld{std::move(package), times.begin.GetAsMilliseconds(), times.end.GetAsMilliseconds()});
    if (IsGap(mLastEnd, held.begin)) mReleased = false;
    if (held.begin < mLastEnd && !std::exchange(mIsOverlapReported, true))
        NmThread::WriteDebugLine("Data inconsistency: Audio packages start before the last one ends.");
    mLastEnd = held.end;
    mBufferedTime += held.GetDuration();
    // With a pre-buffer time of 100, packages of 40 ms are released when the third brings the sum
    // to 120. The flag survives an emptied queue, which lets later packages through one by one.
    if (mPackages.size() > 1 && mBufferedTime >= mPrebufferTime) mReleased = true;
}

std::vector<std::shared_ptr<ImData>> CmAudioPrebuffer::TakeReleasable() {
    std::vector<std::shared_ptr<ImData>> packages;
    if (!mReleased || mPackages.empty()) return packages;
    // The end starts as the first package's own begin, so at least one package is returned. Of
    // 0-20, 20-40 and 100-120, the first two are taken and the third stays.
    for (std::int64_t end = mPackages.front().begin; !mPackages.empty() && !IsGap(end, mPackages.front().begin);) {
        SmHeld& held = mPackages.front();
        end = held.end;
        mBufferedTime -= held.GetDuration();
        packages.push_back(std::move(held.package));
        mPackages.pop_front();
    }
    if (!mPackages.empty() && mBufferedTime < mPrebufferTime) mReleased = false;
    return packages;
}

// Leaves mIsOverlapReported set, so an overlap is written once per object.
void CmAudioPrebuffer::Reset() {
    mPackages.clear();
    mBufferedTime = mLastEnd = 0;
    mReleased = false;
}

void CmAudioPrebuffer::SetPrebufferTime(std::int64_t prebufferTime) {
    mPrebufferTime = prebufferTime;
    Reset();
}

}  // namespace NmToolkit
