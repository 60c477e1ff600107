// Gives a decoder access by time to the recorded video of a playback source, and finds the privacy mask of a picture.
//
// If the source has a playback cache in front of it, pass the cache, so that its locks protect the source.
//
// Threads: not thread-safe. Failures: the toolkit errors of the source. The constructor throws ImToolkitIntegrityError
// if the source does not support playback.
#pragma once

#include <Ostrakit/Toolkit.h>

#include <cstdint>
#include <deque>
#include <memory>
#include <optional>

#include "MediaProcessing/VideoCodecCommon/VideoDataAccess.h"
#include "Toolkits/Framework/Playback/ImPlaybackCache.h"

namespace NmToolkit {

// Translates the decoder's time match to the source's move mode.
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

    // Returns the mask of the picture at or before the time, or null if that picture has none. A picture's own mask
    // takes precedence over its record's. If the record is no longer remembered, this moves the source to read it
    // again. Throws ImStreamError if there is no such record, because a caller must never mistake that for "no mask".
    std::shared_ptr<const ImPrivacyMaskProperty> SelectPrivacyMask(const CmTimeStamp& time);

private:
    using CmMedia = std::unique_ptr<ImMediaData>;
    using CmMask = std::shared_ptr<const ImPrivacyMaskProperty>;
    // A mask and the times of the first and last picture of one record that it covers.
    struct SmMaskSpan {
        std::int64_t begin;
        std::int64_t end;
        CmMask mask;
    };

    CmMedia FetchMediaData(std::int64_t time, TimeMatch match);
    // Returns the record for a time. A group of pictures that spans the time is preferred to its neighbour.
    CmMedia FindCandidate(std::int64_t time, TimeMatch match, bool sequenceStart);
    // Returns null if no picture matches. The result belongs to mHeld.
    const ImMediaData* FindPicture(const CmTimeStamp& time, TimeMatch match, bool sequenceStart);
    void RememberMasks(const ImMediaData& record);
    std::optional<CmMask> FindRememberedMask(std::int64_t time) const;

    ImPlaybackSourceToolkit* const mPlayback;
    ImPlaybackCache* const mCache;  // The source again if it is a cache, otherwise null.
    CmMedia mHeld;                  // The record used last. Its other pictures need no move of the source.
    std::deque<SmMaskSpan> mMasks;  // Of the records fetched most recently, the oldest first.
};

}  // namespace NmToolkit
