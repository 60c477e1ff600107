// Rebuilds recording sequences and periods of motion from the properties of consecutive packets.
//
// A sequence lasts while "Sequence_Number" stays the same or is missing. Motion lasts while "Has_Motion" is true, and
// never outlasts its sequence. Not thread-safe. Failures: those of the writer.
#pragma once

#include <Ostrakit/Data.h>

#include <cstdint>
#include <optional>

#include "Primitives/TimeStamp/TimeSlice.h"

namespace NmToolkit {

class ImMarkerWriter {
public:
    virtual ~ImMarkerWriter() = default;
    virtual void WriteMotionStart(NmTimeStamp::CmTimeStamp time) = 0;
    virtual void WriteMotionEnd(NmTimeStamp::CmTimeStamp time) = 0;
    virtual void WriteRecordingSequence(const NmTimeStamp::CmTimeSlice& sequence) = 0;
};

class CmSequenceTracker {
public:
    explicit CmSequenceTracker(ImMarkerWriter& writer) : mWriter(writer) {}

    // Takes a single packet or a vector of them.
    void Track(const ImData& item);
    // Ends the open sequence and its motion at the last packet.
    void EndSequence();

private:
    void TrackPacket(const ImData& packet);
    NmTimeStamp::CmTimeStamp GetEnd(NmTimeStamp::CmTimeStamp begin) const;
    void EndMotion();

    ImMarkerWriter& mWriter;
    std::optional<std::int64_t> mSequenceNumber;
    std::optional<NmTimeStamp::CmTimeStamp> mSequenceBegin, mMotionBegin;
    NmTimeStamp::CmTimeStamp mLastEnd;
};

}  // namespace NmToolkit
