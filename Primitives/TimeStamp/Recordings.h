// How the parts of one recording lie in time. Code that isn't told which recording a record or picture is from compares
// its times with these; doc/README.md explains the rule.
#pragma once

#include "Primitives/TimeStamp/TimeSpan.h"

namespace NmTimeStamp {

// Tables and records with at most this between them follow each other without a gap.
inline constexpr CmTimeSpan LongestRecordInterval = CmTimeSpan::FromSeconds(1);
// Records that follow each other can overlap by so much, because the ends of blocks are rounded.
inline constexpr CmTimeSpan LongestRecordOverlap = CmTimeSpan::FromMilliseconds(10);
// After a longer pause between pictures, decoding begins anew, because nothing from before it may show in a damaged
// picture after it. Cameras with fewer pictures lose nothing if each group of pictures is decoded by itself.
inline constexpr CmTimeSpan LongestPictureInterval = CmTimeSpan::FromSeconds(2);

}  // namespace NmTimeStamp
