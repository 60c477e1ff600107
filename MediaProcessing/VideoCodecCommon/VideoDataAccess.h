// The interface through which a random-access video decoder gets its encoded video.
//
// Threads: not thread-safe. The methods return false if there is no such video, and propagate the source's errors.
#pragma once

#include <cstdint>

#include "MediaProcessing/GenericByteData/GenericByteData.h"
#include "Primitives/TimeStamp/TimeStamp.h"

namespace NmMediaProcessing {

// Selects a picture relative to a time.
enum class TimeMatch : std::uint32_t { After = 0, Before = 1, AtOrAfter = 2, AtOrBefore = 3, Nearest = 4, Exact = 5 };

class ImVideoDataAccess {
public:
    virtual ~ImVideoDataAccess() = default;
    // Discards anything that was cached from earlier calls.
    virtual void Reset() = 0;
    // If sequenceStart is true, only a key picture can match. A search before a time finds none for a picture whose key
    // picture is lost.
    [[nodiscard]] virtual bool GetVideoData(const NmTimeStamp::CmTimeStamp& time, TimeMatch match, bool sequenceStart,
                                            CmGenericByteData& packet) = 0;
    [[nodiscard]] virtual bool HasVideoData(const NmTimeStamp::CmTimeStamp& time, TimeMatch match,
                                            bool sequenceStart) = 0;
    [[nodiscard]] virtual bool GetVideoDataTime(const NmTimeStamp::CmTimeStamp& time, TimeMatch match,
                                                bool sequenceStart, NmTimeStamp::CmTimeStamp& found) = 0;
};

}  // namespace NmMediaProcessing
