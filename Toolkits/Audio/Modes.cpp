/*
 * Turns what a source toolkit supplies into calls of the host's handlers, for live and for
 * recorded audio. Both modes work in steps: Process does one piece of work and returns the
 * deadline of the next. Live audio passes through a prebuffer that may release several packages at
 * once. Playback fetches one package ahead, converts its time stamp to a deadline relative to the
 * last Move, and delivers it at the start of the next step without looking at the clock, so the
 * caller must wait for the deadline it was given.
 */
#include "Toolkits/Audio/Modes.h"

#include <algorithm>
#include <cmath>
#include <tuple>
#include <utility>

#include "Toolkits/Audio/AudioPackageInfo.h"
#include "Toolkits/Framework/Errors/ToolkitErrors.h"

namespace NmToolkit {

using NmThread::CmDeadline;
using NmTimeStamp::CmTimeSpan;
using NmTimeStamp::CmTimeStamp;

namespace {

constexpr CmTimeSpan PollInterval = CmTimeSpan::FromMilliseconds(10);
constexpr CmTimeSpan PauseWithoutLiveData = CmTimeSpan::FromSeconds(1);
constexpr CmTimeSpan PauseAtEnd = CmTimeSpan::FromSeconds(1);
// A package that continues the sound is delivered this long before the previous one ends.
constexpr CmTimeSpan Lead = CmTimeSpan::FromMilliseconds(10);
// How far the sound may be from its time stamps, and which part of that each package makes up for.
constexpr CmTimeSpan LargestDeviation = CmTimeSpan::FromMilliseconds(40);
// With a deviation of 32 ms, a package makes up for 4 ms and leaves 28 ms to those after it, so no
// single shift is large.
constexpr double Correction = 1.0 / 8;
constexpr double LargestDriftInMilliseconds = 200;
// How late a package may be. A source that stalls for less catches up without a loss.
constexpr CmTimeSpan LargestDelay = CmTimeSpan::FromSeconds(2);

CmDeadline Now() { return CmDeadline::ExactlyAfter({}); }

// Whatever a handler throws must not be mistaken for an error of the source.
template <class Call>
void CallHandler(Call call) {
    try {
        call();
    } catch (...) {
        throw CmStreamError<ImStreamError::Write>("A handler of the host threw an exception.");
    }
}

}  // namespace

CmAudioToolkitMode::CmAudioToolkitMode(CmSourceToolkitWrapper& source, std::shared_ptr<ImAudioHandler> audioHandler)
    : mSource(source), mAudioHandler(std::move(audioHandler)) {
    if (!mAudioHandler)
        throw CmInvalidArgumentError<ImInvalidArgumentError::InvalidValue>(NM_LOCATION,
                                                                           "ImAudioHandler pointer was null.");
}

// The check for a break is made for each package, so a Break within a handler also stops the rest
// of a batch from the prebuffer.
void CmAudioToolkitMode::Deliver(std::shared_ptr<ImData> package) {
    if (!package || package->GetDataSize() == 0 || mSource.IsBroken()) return;
    CallHandler([&] { mAudioHandler->OnAudioData(std::make_shared<CmAudioPackageInfo>(std::move(package))); });
}

CmAudioToolkitLiveMode::CmAudioToolkitLiveMode(CmSourceToolkitWrapper& source, std::int64_t prebufferTime,
                                               std::shared_ptr<ImAudioHandler> audioHandler,
                                               std::shared_ptr<ImAudioOutOfBandHandler> outOfBandHandler)
    : CmAudioToolkitMode(source, std::move(audioHandler)),
      mPrebuffer(prebufferTime),
      mOutOfBandHandler(std::move(outOfBandHandler)) {}

CmDeadline CmAudioToolkitLiveMode::Process() {
    const CmSourceToolkitWrapper::LiveResult result = mSource.GetLiveData();
    if (result.GetResultCode() == CmSourceToolkitWrapper::NoLiveData) {
        // Sound from before the silence would be stale once more arrives, so it is dropped and the
        // prebuffer has to fill anew.
        mPrebuffer.Reset();
        return Now() + PauseWithoutLiveData;
    }
    if (!result.IsSuccess()) return Now() + PollInterval;

    const std::shared_ptr<ImData>& data = result;
    if (auto* const outOfBand = dynamic_cast<ImOutOfBandData*>(data.get())) {
        if (mOutOfBandHandler) CallHandler([&] { mOutOfBandHandler->OnOutOfBandData(outOfBand); });
    } else {
        mPrebuffer.Add(data);
        for (std::shared_ptr<ImData>& package : mPrebuffer.TakeReleasable()) Deliver(std::move(package));
    }
    return Now();
}

CmAudioToolkitPlaybackMode::CmAudioToolkitPlaybackMode(CmSourceToolkitWrapper& source,
                                                       std::shared_ptr<ImAudioHandler> audioHandler)
    : CmAudioToolkitMode(source, std::move(audioHandler)), mDevectorizer(source) {}

bool CmAudioToolkitPlaybackMode::Move(std::uint64_t position, double speed) {
    // A plain cast would make positions above INT64_MAX negative.
    const CmTimeStamp time(static_cast<std::int64_t>(std::min<std::uint64_t>(position, INT64_MAX)));
    if (mPlaying && speed != 0) {
        const auto requested = static_cast<double>(time.GetAsMilliseconds() - mPositionStart.GetAsMilliseconds());
        const auto elapsed = static_cast<double>((Now() - mClockStart).GetMilliseconds());
        // Divides by the speed of the running request: at speed 2, after 1000 ms, a request 2100
        // ms past the start gives 1050 - 1000 = 50 and leaves playback alone.
        if (std::abs(requested / mSpeed - elapsed) <= LargestDriftInMilliseconds) return false;
    }
    mNextPackage.reset();
    mSoundEnd.reset();
    mDelayAtEnd = {};
    mIsAtEnd = false;
    mSpeed = speed;
    mPlaying = speed != 0;
    // If this fails, Process finds no package and resumes. That tries the move again and reports a lasting failure.
    if (mPlaying) std::ignore = mDevectorizer.MoveTo(time);
    // Read after the move, so that the time a slow source takes for it does not count as delay.
    mClockStart = Now();
    mPositionStart = time;
    return true;
}

CmDeadline CmAudioToolkitPlaybackMode::Process() {
    if (!mPlaying) return CmDeadline::Never();
    // The member is emptied before the handler runs, so a package whose handler throws is not
    // delivered twice.
    Deliver(std::exchange(mNextPackage, nullptr));
    mNextPackage = mDevectorizer.FetchNext();
    if (!mNextPackage) {
        mSoundEnd.reset();
        if (!mDevectorizer.Resume())
            throw CmNotConnectedError<ImNotConnectedError::NotConnected>(mDevectorizer.GetFailure());
        mNextPackage = mDevectorizer.FetchNext();
    }
    // If the clock was ahead for a while, the source plays that before the sound that followed it.
    if (mNextPackage && mSoundEnd && SmPackageTimes(*mNextPackage).begin > *mSoundEnd + LargestDelay) {
        std::ignore = mDevectorizer.MoveTo(*std::exchange(mSoundEnd, std::nullopt));
        mNextPackage = mDevectorizer.FetchNext();
    }
    const bool wasAtEnd = std::exchange(mIsAtEnd, !mNextPackage);
    if (!mNextPackage) return Now() + PauseAtEnd;

    const CmDeadline due = GetDueTime(*mNextPackage);
    const CmTimeSpan delay = Now() - due;
    // Sound that appears after a wait at the end is bound to be late. Its delay becomes the norm,
    // and only more than two seconds beyond that is too late.
    if (wasAtEnd) mDelayAtEnd = std::max(delay, CmTimeSpan());
    if (delay <= mDelayAtEnd + LargestDelay) return due;
    SkipLateSound(delay);
    return mNextPackage ? GetDueTime(*mNextPackage) : Now();
}

void CmAudioToolkitPlaybackMode::SkipLateSound(CmTimeSpan delay) {
    const CmTimeStamp late(mNextPackage->GetBeginTimeStamp());
    // The recorded time that should sound now, less the lag already accepted at the end of a
    // growing recording.
    const CmTimeStamp present = mPositionStart + (Now() - mClockStart) - mDelayAtEnd;
    mSoundEnd.reset();
    std::ignore = mDevectorizer.MoveTo(present);
    mNextPackage = mDevectorizer.FetchNext();
    if (mNextPackage) return;
    // The recording ends here, so its last sound is played late.
    mDelayAtEnd = delay;
    std::ignore = mDevectorizer.MoveTo(late);
    mNextPackage = mDevectorizer.FetchNext();
}

// Call this once for each package, because Schedule advances mSoundEnd. Process can call it twice
// in a step only because SkipLateSound clears mSoundEnd in between.
CmDeadline CmAudioToolkitPlaybackMode::GetDueTime(const ImData& package) {
    return mClockStart + (Schedule(package) - mPositionStart);
}

CmTimeStamp CmAudioToolkitPlaybackMode::Schedule(const ImData& package) {
    const SmPackageTimes times(package);
    if (mSoundEnd) {
        const CmTimeSpan deviation = times.begin - *mSoundEnd;
        if (std::abs(deviation.GetTicks()) <= LargestDeviation.GetTicks()) {
            // If the sound ends at 1000 and a package is stamped 1032, it begins at 1004 and is
            // due at 994. Stamped 1041, it would follow a gap and be due at 1041.
            const CmTimeStamp begin = *mSoundEnd + deviation * Correction;
            mSoundEnd = begin + times.duration;
            return begin - Lead;
        }
    }
    mSoundEnd = times.begin + times.duration;
    return times.begin;
}

}  // namespace NmToolkit
