// The layout of a Matroska file around its track entries: the header, the clusters, the cues, and the fields that are
// filled in at the end. See doc/matroska-files.md.
//
// The constructor opens the Tracks element. Write the entries through the emitter, and then call EndTracks,
// WriteBlocks any number of times, and Finish.
//
// Not thread-safe. The emitter reports failed writes.
#pragma once

#include <cstdint>
#include <deque>
#include <span>

#include "Toolkits/Export/Matroska/MatroskaEmitter.h"

namespace NmToolkit {

class CmMatroskaSegment {
public:
    explicit CmMatroskaSegment(CmMatroskaEmitter& emitter);

    void EndTracks() { mEmitter.EndElement(); }
    // Writes the blocks as one cluster, or as several if their times are too far apart for one. A cluster gets a cue
    // if it begins with a key frame. The times must not be negative.
    void WriteBlocks(std::uint64_t track, std::span<const SmBlock> blocks);
    bool HasClusters() const { return mHasClusters; }
    // The duration is in milliseconds.
    void Finish(std::int64_t duration);

private:
    struct SmCue {
        std::uint64_t time, position, track;
    };

    void WriteSeekHead(std::uint64_t cues, std::uint64_t info, std::uint64_t tracks);
    void WriteCues();
    std::uint64_t GetPositionInSegment() const { return mEmitter.GetPosition() - mSegmentStart; }

    CmMatroskaEmitter& mEmitter;
    std::uint64_t mSegmentStart = 0, mDurationPosition = 0;  // In the file.
    std::uint64_t mInfoPosition = 0, mTracksPosition = 0;    // In the segment.
    std::deque<SmCue> mCues;
    bool mHasClusters = false;
};

}  // namespace NmToolkit
