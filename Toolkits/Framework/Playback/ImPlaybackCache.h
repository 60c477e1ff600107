// A source toolkit that answers from records it holds around the playback position.
#pragma once

#include <Ostrakit/Toolkit.h>

#include <cstdint>

#include "Primitives/TimeStamp/TimeSpan.h"
#include "Primitives/TimeStamp/TimeStamp.h"

namespace NmToolkit {

class ImPlaybackCache : public ImLiveSourceToolkit, public ImPlaybackSourceToolkit {
public:
    virtual ImSourceToolkit* GetSourceToolkit() const = 0;
    // The recording has changed between these two times, in whatever order they come.
    virtual void InvalidateTimeRange(std::int64_t a, std::int64_t b) = 0;
    // Lets go of all records: GetData has nothing until the next move, and a step still leads on from the record shown.
    virtual void Clear() = 0;
    // Positive forward, negative backward, 0 stopped: records are fetched ahead while it is not 0.
    virtual double GetPlaybackRate() const = 0;
    virtual void SetPlaybackRate(double rate) = 0;
    // How long a frame lasts around a time, seen from the records held; 0 when they do not tell.
    virtual NmTimeStamp::CmTimeSpan GetFrameInterval(const NmTimeStamp::CmTimeStamp& at) = 0;
    // What MoveTo would do, told from the records held: true with its status and the begin time of the record.
    [[nodiscard]] virtual bool FindCachedTime(std::int64_t time, MoveToMode mode, std::uint32_t& status,
                                              std::int64_t& key) const = 0;
    // The same for the single items inside groups of pictures.
    [[nodiscard]] virtual bool FindCachedItemTime(std::int64_t time, MoveToMode mode, std::uint32_t& status,
                                                  std::int64_t& itemTime) const = 0;
};

}  // namespace NmToolkit
