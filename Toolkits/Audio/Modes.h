// The two modes of the audio toolkit, which decide when each package goes to the host.
//
// The source must outlive a mode. Threads: only the toolkit's pump. Failures: the constructors throw
// CmInvalidArgumentError without an audio handler. Process throws the source's errors, and CmStreamError if a handler
// throws.
#pragma once

#include <Ostrakit/AudioToolkit.h>

#include <cstdint>
#include <memory>
#include <optional>

#include "Primitives/Thread/Deadline.h"
#include "Toolkits/Audio/AudioDataDevectorizer.h"
#include "Toolkits/Audio/AudioPrebuffer.h"
#include "Toolkits/Audio/SourceToolkitWrapper.h"

namespace NmToolkit {

class CmAudioToolkitMode {
public:
    virtual ~CmAudioToolkitMode() = default;
    // Delivers what is due, and returns when to call again. That is never if the mode is waiting for a request.
    virtual NmThread::CmDeadline Process() = 0;

protected:
    CmAudioToolkitMode(CmSourceToolkitWrapper& source, std::shared_ptr<ImAudioHandler> audioHandler);
    void Deliver(std::shared_ptr<ImData> package);

    CmSourceToolkitWrapper& mSource;

private:
    const std::shared_ptr<ImAudioHandler> mAudioHandler;
};

class CmAudioToolkitLiveMode : public CmAudioToolkitMode {
public:
    // The pre-buffer time is in milliseconds. The out-of-band handler may be null.
    CmAudioToolkitLiveMode(CmSourceToolkitWrapper& source, std::int64_t prebufferTime,
                           std::shared_ptr<ImAudioHandler> audioHandler,
                           std::shared_ptr<ImAudioOutOfBandHandler> outOfBandHandler);

    NmThread::CmDeadline Process() override;
    void SetPrebufferTime(std::int64_t prebufferTime) { mPrebuffer.SetPrebufferTime(prebufferTime); }

private:
    CmAudioPrebuffer mPrebuffer;
    const std::shared_ptr<ImAudioOutOfBandHandler> mOutOfBandHandler;
};

// Plays packages at the times that their time stamps name. Jitter of some 40 milliseconds is smoothed out, so that it
// is not heard. If the source is too slow, sound is skipped.
class CmAudioToolkitPlaybackMode : public CmAudioToolkitMode {
public:
    CmAudioToolkitPlaybackMode(CmSourceToolkitWrapper& source, std::shared_ptr<ImAudioHandler> audioHandler);

    NmThread::CmDeadline Process() override;
    // Returns false if the request matches the running playback, which then simply continues.
    bool Move(std::uint64_t position, double speed);

private:
    // Replaces the next package by the sound that is due now.
    void SkipLateSound(NmTimeStamp::CmTimeSpan delay);
    NmThread::CmDeadline GetDueTime(const ImData& package);
    // Returns the media time at which the package is due, which continues the sound if possible.
    NmTimeStamp::CmTimeStamp Schedule(const ImData& package);

    CmAudioDataDevectorizer mDevectorizer;
    std::shared_ptr<ImData> mNextPackage;               // Due at the next call of Process.
    std::optional<NmTimeStamp::CmTimeStamp> mSoundEnd;  // The media time at which the sound so far ends.
    // The clock and the media time at the last repositioning.
    NmThread::CmDeadline mClockStart = NmThread::CmDeadline::Never();
    NmTimeStamp::CmTimeStamp mPositionStart;
    // At the end of a recording, sound may be late by this much more: it has only just been recorded, or nothing
    // follows.
    NmTimeStamp::CmTimeSpan mDelayAtEnd;
    bool mIsAtEnd = false;
    bool mPlaying = false;
    double mSpeed = 1;
};

}  // namespace NmToolkit
