// How the readers of a recording get from one record to another: past records that cannot be delivered, and back to the
// key frame that a picture depends on. doc/packets.md says what a record of video holds.
//
// Not thread-safe. Failures: the toolkit errors of the source.
#pragma once

#include <Ostrakit/Toolkit.h>

#include <cstdint>
#include <functional>
#include <memory>
#include <optional>

namespace NmToolkit {

// Where to go on from a record that cannot be delivered. Anywhere tries the later records first.
enum class SmSearch { Forward, Backward, Anywhere, Nowhere };

// Returns the direction in which MoveTo searches.
SmSearch GetSearch(MoveToMode mode);

// Reads the record that the source's last move has reached. If that throws ImStreamError::Read twice, because the
// record is damaged for example, the source is moved on to the next record that it can deliver. Returns false if there
// is none in that direction. The error passes through if there is none anywhere, or if the search has taken ten
// seconds. `data` is null if the source has nothing at its position. Nowhere just reads, and lets the first error
// through.
[[nodiscard]] bool ReadDeliverableRecord(ImPlaybackSourceToolkit& source, SmSearch search,
                                         std::unique_ptr<ImData>& data);

// Returns whether an item, or the first item of a vector, is coded video.
bool IsVideoRecord(const ImData& record);
// Returns whether a picture can be decoded without an earlier one.
bool IsKeyFrame(const ImData& picture);
// Returns whether a record of video goes on with the group of pictures of an earlier record.
bool ContinuesGroup(const ImData& record);

// Returns the last record that begins at or before a time, or null.
using CmReadRecord = std::function<std::shared_ptr<const ImData>(std::int64_t time)>;

// Returns the record of video whose group a record continues. Returns null if it begins a group itself, or if the
// record that it continues was deleted or cannot be delivered.
std::shared_ptr<const ImData> FindContinuedRecord(const ImData& record, const CmReadRecord& read);

// Finds the key frame that a recorded picture depends on, which may be many records back. The packets name its time,
// but cameras get that wrong, so it only shortens the search. What was found for the last group is remembered.
class CmKeyFrameSearch {
public:
    // Returns the time of the key frame for the picture at or before `time` in a record of video. Returns nothing if
    // that key frame was deleted or is damaged, so that the picture cannot be decoded.
    std::optional<std::int64_t> Find(const ImData& record, std::int64_t time, const CmReadRecord& read);
    // Must be called when the recording may have changed.
    void Reset() { mLast.reset(); }

private:
    struct SmResult {
        std::int64_t recordBegin;
        std::optional<std::int64_t> namedTime, keyTime;
    };

    std::optional<std::int64_t> FindInEarlierRecords(const ImData& record, const CmReadRecord& read) const;

    std::optional<SmResult> mLast;  // Of the last record that continued a group.
};

}  // namespace NmToolkit
