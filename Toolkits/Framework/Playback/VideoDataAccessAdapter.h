// Gives a decoder access by time to the recorded video of a playback source, and finds the privacy mask of a picture.
//
// A group of pictures may be stored as several records, with sound and events between them. The adapter finds pictures
// across them: it passes over the other records, and a search for a key frame also passes over records that continue a
// group. Key frames without parameter sets get those from earlier in the recording.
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
#include "Toolkits/Framework/Playback/ParameterSetSearch.h"
#include "Toolkits/Framework/Playback/RecordSearch.h"

namespace NmToolkit {

class CmVideoDataAccessAdapter : public NmMediaProcessing::ImVideoDataAccess {
public:
    using TimeMatch = NmMediaProcessing::TimeMatch;
    using CmTimeStamp = NmTimeStamp::CmTimeStamp;

    explicit CmVideoDataAccessAdapter(ImSourceToolkit* source);

    void Reset() override;
    // Call this when the source may have gone to another recording of the same time. What is known about records
    // applies only to the one that they are from.
    void ForgetRecords();
    [[nodiscard]] bool GetVideoData(const CmTimeStamp& time, TimeMatch match, bool sequenceStart,
                                    NmMediaProcessing::CmGenericByteData& packet) override;
    [[nodiscard]] bool HasVideoData(const CmTimeStamp& time, TimeMatch match, bool sequenceStart) override;
    [[nodiscard]] bool GetVideoDataTime(const CmTimeStamp& time, TimeMatch match, bool sequenceStart,
                                        CmTimeStamp& found) override;

    // These return the last record of video that begins at or before the time, and the first that begins after it.
    std::shared_ptr<const ImMediaData> FindRecordAtOrBefore(std::int64_t time);
    std::shared_ptr<const ImMediaData> FindRecordAfter(std::int64_t time);

    // Returns the mask of the picture at or before the time, or null if that picture has none. A picture's own mask
    // takes precedence over its record's. If the record is no longer remembered, this moves the source to read it
    // again. Throws ImStreamError if there is no such record, because a caller must never mistake that for "no mask".
    std::shared_ptr<const ImPrivacyMaskProperty> SelectPrivacyMask(const CmTimeStamp& time);

private:
    using CmRecord = std::shared_ptr<const ImMediaData>;
    using CmMask = std::shared_ptr<const ImPrivacyMaskProperty>;
    using CmStep = std::uint32_t (ImPlaybackSourceToolkit::*)();
    enum class SmPictures { All, Keys };
    // A mask and the times of the first and last picture of one record that it covers.
    struct SmMaskSpan {
        std::int64_t begin;
        std::int64_t end;
        CmMask mask;
    };
    // The begin times of the first and the last of some consecutive records without video.
    struct SmStretch {
        std::int64_t first, last;
        bool Contains(std::int64_t time) const { return first <= time && time <= last; }
    };

    CmRecord ReadCurrentRecord();
    void ReturnToHeldRecord(std::int64_t begin);
    // Reads the record that a move has reached, or else the next record with video in the direction of the step. The
    // move may have passed a stretch without video.
    CmRecord ReadVideo(std::uint32_t moveStatus, CmStep step, std::optional<SmStretch> passed);
    std::optional<SmStretch> FindStretch(std::int64_t time) const;
    // Returns the record if it is remembered and covers the time.
    CmRecord FindHeldRecord(std::int64_t time) const;

    std::optional<std::int64_t> FindTime(std::int64_t time, TimeMatch match, SmPictures pictures);
    std::optional<std::int64_t> FindAtOrBefore(std::int64_t time, SmPictures pictures);
    std::optional<std::int64_t> FindAfter(std::int64_t time, SmPictures pictures);
    std::optional<std::int64_t> FindFrom(std::int64_t first, std::int64_t time, SmPictures pictures);
    void RememberMasks(const ImMediaData& record);
    std::optional<CmMask> FindRememberedMask(std::int64_t time) const;

    ImPlaybackSourceToolkit* const mPlayback;
    ImPlaybackCache* const mCache;           // The source again if it is a cache, otherwise null.
    std::deque<CmRecord> mHeld;              // The records used last, the latest first. Their pictures need no move.
    std::optional<SmStretch> mWithoutVideo;  // The last such stretch, which may be hours long.
    CmKeyFrameSearch mKeyFrames;
    CmParameterSetSearch mParameterSets;
    std::deque<SmMaskSpan> mMasks;  // Of the records fetched most recently, the oldest first.
};

}  // namespace NmToolkit
