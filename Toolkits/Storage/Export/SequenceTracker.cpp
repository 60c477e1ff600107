/*
 * Turns packets into markers by comparing each one with the state left by those before it. A
 * sequence is written only once it is over, so the caller has to call EndSequence after the last
 * packet.
 */
#include "Toolkits/Storage/Export/SequenceTracker.h"

#include <Ostrakit/PropertyKeys.h>

#include <algorithm>

using NmTimeStamp::CmTimeStamp;

namespace NmToolkit {

void CmSequenceTracker::Track(const ImData& item) {
    const auto* const vector = dynamic_cast<const ImMediaDataVector*>(&item);
    if (vector == nullptr) return TrackPacket(item);
    for (const ImMediaData* packet : vector->GetMediaDataVector()) TrackPacket(*packet);
}

void CmSequenceTracker::TrackPacket(const ImData& packet) {
    const auto* const number = dynamic_cast<const ImInt64Property*>(packet.GetProperty(PropertyKeys::SequenceNumber));
    // An empty mSequenceNumber differs from any number, so the first numbered packet also ends a
    // sequence that began without one.
    if (number != nullptr && number->GetValue() != mSequenceNumber) {
        mSequenceNumber = number->GetValue();
        EndSequence();
    }
    const CmTimeStamp begin(packet.GetBeginTimeStamp());
    if (!mSequenceBegin) mSequenceBegin = begin;

    const auto* const motion = dynamic_cast<const ImBooleanProperty*>(packet.GetProperty(PropertyKeys::HasMotion));
    if (motion == nullptr || !motion->GetValue()) {
        EndMotion();
    } else if (!mMotionBegin) {
        mWriter.WriteMotionStart(begin);
        mMotionBegin = begin;
    }
    // Updated last, because the ends written above are those of the previous packet.
    mLastEnd = CmTimeStamp(packet.GetEndTimeStamp());
}

// The table takes a period without duration for one that is still in progress.
CmTimeStamp CmSequenceTracker::GetEnd(CmTimeStamp begin) const {
    // A period that begins at 1000 ms, with the last end also at 1000, is written as ending at
    // 1001.
    return std::max(mLastEnd, begin + NmTimeStamp::CmTimeSpan::FromMilliseconds(1));
}

void CmSequenceTracker::EndMotion() {
    if (mMotionBegin) mWriter.WriteMotionEnd(GetEnd(*mMotionBegin));
    mMotionBegin.reset();
}

void CmSequenceTracker::EndSequence() {
    EndMotion();
    if (mSequenceBegin) mWriter.WriteRecordingSequence({*mSequenceBegin, GetEnd(*mSequenceBegin)});
    mSequenceBegin.reset();
}

}  // namespace NmToolkit
