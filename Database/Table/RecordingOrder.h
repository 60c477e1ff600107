// When a table was recorded. Clocks can be wrong, so there are two answers, both for its first record:
//
// - Its place in the order of recording. Limits of disk and size delete by it, and it tells the tables of a camera
//   apart. It is the time by the server's clock, or just after the highest place of all tables that the server knows,
//   if that is later. So it rises whatever the clock does, but does not tell the time.
// - Its arrival. Limits of age go by it. It is the noted arrival, which is what the server's clock said then, unless
//   the times of the pictures, or months between this and the place, tell that the clock was wrong.
//
// The table's meta data hold the place and the noted arrival. They stay with the records when a table is split, moved,
// repaired, imported or handed to another camera. doc/database.md has an example.
//
// Thread-safe.
#pragma once

#include <cstdint>

#include "Primitives/TimeStamp/TimeSlice.h"

namespace NmDatabase {

// Keys of the meta data; see OwnKeyPrefix. Both values are milliseconds since 1970.
inline constexpr char RecordingPlaceKey[] = "table:recorded";
inline constexpr char ArrivalKey[] = "table:arrived";  // The noted one, if the place is later.
// A stored value after this one is damaged or forged. It is in the year 5138, because the end of 9999 often means
// "never".
inline constexpr std::int64_t LatestPlace = 100'000'000'000'000;

// Returns the place of a table whose first record arrives now. If the clock is behind by minutes, it is the clock's
// time plus whole minutes. So if two disks are never there together, their tables still get different places.
NmTimeStamp::CmTimeStamp GetPlaceAfter(NmTimeStamp::CmTimeStamp highest);
// Returns a place for an archive of an earlier version, which has stored none. These come before all others, in the
// order of their data.
NmTimeStamp::CmTimeStamp GetPlaceWithoutNote(NmTimeStamp::CmTimeStamp endOfData);

// Returns the arrival of a table. It follows from its place, its noted arrival and the times of its media.
NmTimeStamp::CmTimeStamp FindArrival(NmTimeStamp::CmTimeStamp place, NmTimeStamp::CmTimeStamp noted,
                                     const NmTimeStamp::CmTimeSlice& media);
// Returns the time that limits of age go by, from the first record to the last: that of the arrival or of the media,
// whichever is earlier.
NmTimeStamp::CmTimeSlice GetPeriod(NmTimeStamp::CmTimeStamp arrival, const NmTimeStamp::CmTimeSlice& media);
// Returns the time minus the span, but not less than the minimum time stamp. A configured age can reach back that far.
NmTimeStamp::CmTimeStamp GoBack(NmTimeStamp::CmTimeSpan span, NmTimeStamp::CmTimeStamp time);
NmTimeStamp::CmTimeStamp GoBack(NmTimeStamp::CmTimeSpan span);  // From now.

}  // namespace NmDatabase
