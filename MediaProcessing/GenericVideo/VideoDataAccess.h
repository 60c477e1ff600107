// How a video decoder that can begin anywhere reaches its coded video.
//
// Threads: one at a time. Failures: whatever the video's source throws; false means that there is no such video.
#pragma once

#include <cstdint>

#include "MediaProcessing/GenericByteData/GenericByteData.h"
#include "Primitives/TimeStamp/TimeStamp.h"

namespace NmMediaProcessing {

// Which picture a time names.
enum class TimeMatch : std::uint32_t { After = 0, Before = 1, AtOrAfter = 2, AtOrBefore = 3, Nearest = 4, Exact = 5 };

class ImVideoDataAccess {
public:
    virtual ~ImVideoDataAccess() = default;
    // Forgets what is remembered of earlier answers.
    virtual void Reset() = 0;
    // With sequenceStart only a picture that begins a sequence may answer.
    [[nodiscard]] virtual bool GetVideoData(const NmTimeStamp::CmTimeStamp& time, TimeMatch match, bool sequenceStart,
                                            CmGenericByteData& packet) = 0;
    [[nodiscard]] virtual bool HasVideoData(const NmTimeStamp::CmTimeStamp& time, TimeMatch match,
                                            bool sequenceStart) = 0;
    [[nodiscard]] virtual bool GetVideoDataTime(const NmTimeStamp::CmTimeStamp& time, TimeMatch match,
                                                bool sequenceStart, NmTimeStamp::CmTimeStamp& found) = 0;
};

}  // namespace NmMediaProcessing
