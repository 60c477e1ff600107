// Gives a decoder the recorded video of a playback source by time, and remembers which privacy mask applies to it.
//
// Over a playback cache pass the cache itself, so that its locks protect the source. Threads: one at a time.
// Failures: toolkit errors of the source; CmToolkitIntegrityError<ImToolkitIntegrityError::Unspecified> for a source
// without playback.
#pragma once

#include <Ostrakit/Toolkit.h>

#include <cstdint>
#include <memory>

#include "MediaProcessing/GenericVideo/VideoDataAccess.h"
#include "Primitives/TimeStamp/TimeSlice.h"
#include "Toolkits/Framework/Playback/ImPlaybackCache.h"

namespace NmToolkit {

// The only bridge between the two ways to name a record by time.
MoveToMode ToMoveToMode(NmMediaProcessing::TimeMatch match);

class CmVideoDataAccessAdapter : public NmMediaProcessing::ImVideoDataAccess {
public:
    using TimeMatch = NmMediaProcessing::TimeMatch;
    using CmTimeStamp = NmTimeStamp::CmTimeStamp;

    explicit CmVideoDataAccessAdapter(ImSourceToolkit* source);

    void Reset() override;
    [[nodiscard]] bool GetVideoData(const CmTimeStamp& time, TimeMatch match, bool sequenceStart,
                                    NmMediaProcessing::CmGenericByteData& packet) override;
    [[nodiscard]] bool HasVideoData(const CmTimeStamp& time, TimeMatch match, bool sequenceStart) override;
    [[nodiscard]] bool GetVideoDataTime(const CmTimeStamp& time, TimeMatch match, bool sequenceStart,
                                        CmTimeStamp& found) override;

    // The mask of a picture at this time, near what was asked for last; null when it has none.
    std::shared_ptr<const ImPrivacyMaskProperty> SelectPrivacyMask(const CmTimeStamp& time) const;

private:
    using CmMedia = std::unique_ptr<ImMediaData>;

    CmMedia FetchMediaData(std::int64_t time, TimeMatch match);
    // The record for a time. A group of pictures that reaches over the time answers before its neighbour does.
    CmMedia FindCandidate(std::int64_t time, TimeMatch match, bool sequenceStart);
    void RememberMask(const ImMediaData& candidate);

    ImPlaybackSourceToolkit* const mPlayback;
    ImPlaybackCache* const mCache;  // the source, if it is one
    CmMedia mHeld;                  // what answered last; its other pictures need no move of the source
    std::shared_ptr<const ImPrivacyMaskProperty> mMask, mPreviousMask;
    NmTimeStamp::CmTimeSlice mPreviousMaskSlice;
};

}  // namespace NmToolkit
