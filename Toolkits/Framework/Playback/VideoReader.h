// Reads the video of a recording: which picture belongs to a time, which record comes next, and which key frame and
// parameter sets a picture needs. Everything that plays or exports recorded video asks this class, so a decoder can use
// it as its data access. Each packet has SmItemNotes, so that its pictures get their privacy mask.
//
// A group of pictures may be stored as several records, with sound and events between them, which the reader passes
// over. What it has read is remembered by time: the records next to the last request, up to a number of bytes, and how
// far no other video follows each of them. A stretch without video is remembered in the same way, without a record.
//
// What is known about records applies only to the recording that they are from. Where a time was recorded twice, call
// LeaveRecording before going to the other recording.
//
// If the source has a playback cache in front of it, pass the cache, so that its locks protect the source.
//
// Threads: not thread-safe. Failures: the toolkit errors of the source. The constructor throws ImToolkitIntegrityError
// if the source does not support playback.
#pragma once

#include <Ostrakit/Toolkit.h>

#include <cstdint>
#include <functional>
#include <limits>
#include <map>
#include <memory>
#include <optional>
#include <utility>
#include <vector>

#include "MediaProcessing/VideoCodecCommon/VideoDataAccess.h"
#include "Toolkits/Framework/Playback/ImPlaybackCache.h"
#include "Toolkits/Framework/Playback/RecordSearch.h"

namespace NmToolkit {

class CmVideoReader final : public NmMediaProcessing::ImVideoDataAccess {
public:
    using TimeMatch = NmMediaProcessing::TimeMatch;
    using CmTimeStamp = NmTimeStamp::CmTimeStamp;
    using CmRecord = std::shared_ptr<const ImMediaData>;

    explicit CmVideoReader(ImSourceToolkit* source);

    void Reset() override;
    void LeaveRecording();
    // Goes record by record from a position that was read, and returns whether that leads to the other time. Returns
    // false if that is too far away.
    bool IsInSameRecording(std::int64_t position, std::int64_t time);
    // A search that passes over many records without video asks the function now and then, and throws ImBreakError if
    // it returns true. The next search continues where it was.
    void SetInterruption(std::function<bool()> isInterrupted) { mIsInterrupted = std::move(isInterrupted); }
    // Searches forward end here. Without a limit they read all the sound that was recorded while the camera was off.
    void SetEnd(std::int64_t time) { mEnd = time; }

    // Key frames that lack their parameter sets get them, for cameras that send them only once.
    [[nodiscard]] bool GetVideoData(const CmTimeStamp& time, TimeMatch match, bool sequenceStart,
                                    NmMediaProcessing::CmGenericByteData& packet) override;
    [[nodiscard]] bool HasVideoData(const CmTimeStamp& time, TimeMatch match, bool sequenceStart) override;
    [[nodiscard]] bool GetVideoDataTime(const CmTimeStamp& time, TimeMatch match, bool sequenceStart,
                                        CmTimeStamp& found) override;

    // Returns the next key frame after the time. A search that has come beyond `end` returns nothing.
    std::optional<std::int64_t> FindKeyFrameAfter(std::int64_t time, std::int64_t end) {
        return FindFrom(time + 1, time, SmPictures::Keys, end);
    }
    // These return the last record of video that begins at or before the time, and the first that begins after it.
    CmRecord FindRecordAtOrBefore(std::int64_t time);
    CmRecord FindRecordAfter(std::int64_t time);
    // Returns the record of video whose group of pictures continues in the record at that time. Returns null if that
    // begins with a key frame, or if the key frame was deleted or cannot be delivered.
    CmRecord FindContinuedRecord(std::int64_t time);

private:
    using CmBytes = std::vector<std::uint8_t>;
    enum class SmPictures { All, Keys };
    struct SmPicture {
        std::int64_t time;
        bool isKey;
        const ImMediaData* data;
    };
    // A record of video or, without a record, the start of a stretch that has none.
    struct SmEntry {
        explicit SmEntry(std::int64_t time) : begin(time) {}
        void SetRecord(CmRecord video);
        bool ContinuesGroup() const { return !pictures.empty() && !pictures.front().isKey; }
        const SmPicture* FindAtOrBefore(std::int64_t time, SmPictures wanted) const;
        // Returns the codec's last parameter sets before the time. Two tables that are played as one can have two.
        CmBytes FindParameterSets(std::int64_t time, std::uint32_t codec) const;
        // Returns false if they are from two recordings of the same time. The later one may be this one, read again.
        bool MayPrecede(const SmEntry& later) const;
        void SetKeyTime(std::optional<std::int64_t> time) {
            keyTime = time;
            isKeyTimeKnown = true;
        }
        // The last record that was read there, which is none of video, and the time up to which there is no other one.
        void ExtendTo(std::int64_t record, std::int64_t time);

        const std::int64_t begin;
        std::int64_t end = begin, lastSeen = begin, searchedUntil = begin;
        CmRecord record = {};
        std::uint64_t size = 0;
        std::vector<SmPicture> pictures = {};  // In decoding order.
        // The key frame that the first picture depends on, if it is in an earlier record: as the picture names it,
        // which cameras get wrong, and as it was found. It is absent if it is lost.
        std::optional<std::int64_t> namedKeyTime = {}, keyTime = {};
        // The same for the last picture, as it names it.
        std::optional<std::int64_t> lastNamedKeyTime = {};
        bool isKeyTimeKnown = false;
    };
    using CmEntry = std::shared_ptr<SmEntry>;
    // The parameter sets of all key frames between two times. They are empty if none were found.
    struct SmParameterSetsSpan {
        std::int64_t begin, end;
        std::uint32_t codec;
        CmBytes content;
    };

    // Returns the entry that covers the time, or null.
    CmEntry FindInMemory(std::int64_t time) const;
    // Returns the entry of a record of video, or the one that covers a record of another kind.
    CmEntry Remember(const std::shared_ptr<const ImData>& record);
    void ForgetFarEntries(std::int64_t time);

    // Returns the record that a move has reached, or else the next one in that direction.
    std::shared_ptr<const ImData> Read(std::uint32_t moveStatus, SmSearch direction);
    // These two return the entry with the last record of video at or before the time. If there is none, they return the
    // stretch without video that covers the time, or null. ReadEntry asks the source, and may give up at records that
    // begin before `earliest`.
    CmEntry FindEntry(std::int64_t time);
    CmEntry ReadEntry(std::int64_t time, std::int64_t earliest = std::numeric_limits<std::int64_t>::min());
    CmEntry ReadEntryAfter(std::int64_t time);
    // Returns the entry with the next record of video, or null. It may give up after `end`.
    CmEntry FindNext(const CmEntry& entry, std::int64_t end = std::numeric_limits<std::int64_t>::max());
    void LinkNext(SmEntry& entry, SmEntry& next);
    // Returns the entry whose group of pictures continues in this one, or null.
    CmEntry FindContinued(const SmEntry& entry);
    // Returns whether the key frame of the later record is lost. It would lie between the two, or it is in a table that
    // was recorded beside this one.
    bool AreSeparated(const SmEntry& earlier, const SmEntry& later);
    bool IsKeyFrameAt(std::int64_t time);

    std::optional<std::int64_t> FindTime(std::int64_t time, TimeMatch match, SmPictures wanted);
    std::optional<std::int64_t> FindAtOrBefore(std::int64_t time, SmPictures wanted);
    std::optional<std::int64_t> FindFrom(std::int64_t first, std::int64_t time, SmPictures wanted,
                                         std::int64_t end = std::numeric_limits<std::int64_t>::max());
    // Returns the key frame of the record's first picture, or nothing if it is lost.
    std::optional<std::int64_t> FindKeyTime(const CmEntry& entry);
    // Returns the parameter sets that a key frame without its own depends on, or nothing if they cannot be found.
    CmBytes FindParameterSets(std::int64_t keyTime, std::uint32_t codec);
    // Returns the first ones in the sequence of the key frame.
    CmBytes FindFirstParameterSets(std::int64_t keyTime, std::uint32_t codec);

    ImPlaybackSourceToolkit* const mPlayback;
    ImPlaybackCache* const mCache;  // The source again if it is a cache, otherwise null.
    std::int64_t mEnd = std::numeric_limits<std::int64_t>::max();
    std::function<bool()> mIsInterrupted;
    int mPassed = 0;                           // So many records without video in a row.
    std::map<std::int64_t, CmEntry> mEntries;  // By their begin times.
    std::uint64_t mSize = 0;
    std::optional<SmParameterSetsSpan> mParameterSets;  // The ones that were searched for last.
};

}  // namespace NmToolkit
