// A source toolkit that serves playback from a cache of the records around the current position.
#pragma once

#include <Ostrakit/Toolkit.h>

#include <cstdint>

namespace NmToolkit {

class ImPlaybackCache : public ImLiveSourceToolkit, public ImPlaybackSourceToolkit {
public:
    virtual ImSourceToolkit* GetSourceToolkit() const = 0;
    // Reports that the recording has changed between two times, which may be given in either order.
    virtual void InvalidateTimeRange(std::int64_t a, std::int64_t b) = 0;
    // Discards all records. GetData returns nothing until the next move, but a step still continues from the same
    // position.
    virtual void Clear() = 0;
    // A positive rate is forward, a negative one is backward, and 0 is stopped. The cache prefetches unless it is 0.
    virtual double GetPlaybackRate() const = 0;
    virtual void SetPlaybackRate(double rate) = 0;
    // Predicts the result of MoveTo from the cached records. If that is possible, returns true with the status and the
    // record's begin time.
    [[nodiscard]] virtual bool FindCachedTime(std::int64_t time, MoveToMode mode, std::uint32_t& status,
                                              std::int64_t& key) const = 0;
};

}  // namespace NmToolkit
