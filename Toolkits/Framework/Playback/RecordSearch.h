// How the readers of a recording get past records that cannot be delivered, and what kind of record they have found.
// doc/packets.md says what a record of video holds.
//
// Not thread-safe. Failures: the toolkit errors of the source.
#pragma once

#include <Ostrakit/Toolkit.h>

#include <cstdint>
#include <memory>

namespace NmToolkit {

// In milliseconds. In a longer interval between two records that are played one after the other, there may be others: a
// camera's clock was wrong for a while, and what it recorded before or afterwards is played at another place.
inline constexpr std::int64_t LongestProvenInterval = 2000;

// Where to continue from a record that cannot be delivered. Anywhere tries the later records first.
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
// Returns how many searches of this thread have met such records. They may be delivered later, so nothing must be
// concluded from their absence.
std::uint64_t CountInterruptedSearches();

// Returns whether an item, or the first item of a vector, is coded video.
bool IsVideoRecord(const ImData& record);
// Returns whether a picture can be decoded without an earlier one.
bool IsKeyFrame(const ImData& picture);
// Returns whether a record of video continues with the group of pictures of an earlier record.
bool ContinuesGroup(const ImData& record);

}  // namespace NmToolkit
