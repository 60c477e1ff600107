// Gives the pictures or the sound packets of a channel rising times, as doc/packets.md requires of a recording.
//
// Cameras repeat times, correct their clocks by some milliseconds, or stamp pictures in the order in which they are
// shown. Such an item moves to the next free millisecond. A new group that is earlier by more than 900 ms means that
// the clock was set back, and keeps its time. If that happens within a group, the rest of it keeps its intervals,
// up to 400 ms each.
//
// Within a group, a jump of more than a minute counts only once the next picture confirms it. Until then, the picture
// also moves to the next free millisecond, so that a single wrong stamp moves no other picture.
//
// Not thread-safe. Failures: only std::bad_alloc.
#pragma once

#include <Ostrakit/Data.h>

#include <memory>
#include <optional>

#include "MediaProcessing/GenericByteData/GenericByteDataHelpers.h"

namespace NmToolkit {

class CmItemTimes {
public:
    // Takes a video or audio stream packet. Returns it unchanged if its times can stay, and otherwise a copy with new
    // times and the same properties.
    std::unique_ptr<ImData> Apply(std::unique_ptr<ImData> item, const NmMediaProcessing::SmStreamPacketHeader& header);
    // The next item keeps its time.
    void Reset() { mLast.reset(); }

private:
    NmTimeStamp::CmTimeStamp FindTime(const NmTimeStamp::CmTimeStamp& time, bool startsGroup);

    std::optional<NmTimeStamp::CmTimeStamp> mLast;
    NmTimeStamp::CmTimeStamp mLastKeyFrame;
    // The latest time that the camera itself has stamped in the current group, since its clock was last set back.
    NmTimeStamp::CmTimeStamp mLatestStamp;
    bool mIsSlow = false;  // The latest item was stamped long after the one before it.
};

}  // namespace NmToolkit
