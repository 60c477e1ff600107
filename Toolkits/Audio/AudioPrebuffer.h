// Holds live packages back until there are at least two and they add up to the pre-buffer time. After that, packages
// pass straight through until the stream has a gap, which starts the buffering again.
//
// Not thread-safe. Failures: those of SmPackageTimes.
#pragma once

#include <Ostrakit/Data.h>

#include <cstdint>
#include <deque>
#include <memory>
#include <vector>

namespace NmToolkit {

class CmAudioPrebuffer {
public:
    // All times are in milliseconds.
    explicit CmAudioPrebuffer(std::int64_t prebufferTime) : mPrebufferTime(prebufferTime) {}

    void Add(std::shared_ptr<ImData> package);
    // Removes and returns the packages that are due, up to the first gap.
    std::vector<std::shared_ptr<ImData>> TakeReleasable();
    // These drop the held packages.
    void Reset();
    void SetPrebufferTime(std::int64_t prebufferTime);

private:
    struct SmHeld {
        // A package counts for at least a millisecond, or packages without a duration would be held forever.
        std::int64_t GetDuration() const { return end > begin ? end - begin : 1; }

        std::shared_ptr<ImData> package;
        std::int64_t begin, end;
    };

    std::deque<SmHeld> mPackages;
    std::int64_t mPrebufferTime;
    std::int64_t mBufferedTime = 0;
    std::int64_t mLastEnd = 0;
    bool mReleased = false;
    bool mIsOverlapReported = false;  // Some cameras stamp every package a little too early.
};

}  // namespace NmToolkit
