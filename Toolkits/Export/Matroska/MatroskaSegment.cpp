/*
 * Lays out the file in one forward pass and then returns to fill in what was unknown at the start.
 * The constructor writes the seek head and the duration with zeros, WriteBlocks notes a cue for
 * each cluster that begins with a key frame, and Finish writes the cues and overwrites the
 * placeholders. This works because both have the same length whatever their values.
 */
#include "Toolkits/Export/Matroska/MatroskaSegment.h"

#include <algorithm>
#include <utility>

namespace NmToolkit {

CmMatroskaSegment::CmMatroskaSegment(CmMatroskaEmitter& emitter) : mEmitter(emitter) {
    constexpr std::uint64_t nanosecondsPerMillisecond = 1'000'000;
    mEmitter.WriteEBMLHeader();
    mEmitter.BeginSegment();
    // Seek and cue positions count from here, the first byte after the segment's size field.
    mSegmentStart = mEmitter.GetPosition();
    WriteSeekHead(0, 0, 0);

    mInfoPosition = GetPositionInSegment();
    mEmitter.BeginInfo();
    mEmitter.WriteTimecodeScale(nanosecondsPerMillisecond);
    // Points at the element's ID, because Finish writes the whole element again.
    mDurationPosition = mEmitter.GetPosition();
    mEmitter.WriteDuration(0);
    mEmitter.WriteMuxingApp("DalvinorMux");
    mEmitter.WriteWritingApp("DalvinorWriter");
    mEmitter.EndElement();

    mTracksPosition = GetPositionInSegment();
    mEmitter.BeginTracks();
}

void CmMatroskaSegment::WriteBlocks(std::uint64_t track, std::span<const SmBlock> blocks) {
    while (!blocks.empty()) {
        const SmBlock& first = blocks.front();
        // A block's time is stored as a signed 16-bit distance from the first one. With times 0,
        // 20000 and 40000, the third exceeds 32767 and starts a new cluster. The first block
        // always fits, so each round makes progress.
        const auto fits = [&](const SmBlock& block) { return std::in_range<std::int16_t>(block.time - first.time); };
        const auto count =
            static_cast<std::size_t>(std::find_if_not(blocks.begin(), blocks.end(), fits) - blocks.begin());
        const auto timecode = static_cast<std::uint64_t>(first.time);
        // The position must be read before the cluster is written, as the cue points to its start.
        if (first.keyFrame) mCues.push_back({timecode, GetPositionInSegment(), track});
        mEmitter.WriteCluster(timecode, track, blocks.first(count));
        mHasClusters = true;
        blocks = blocks.subspan(count);
    }
}

void CmMatroskaSegment::Finish(std::int64_t duration) {
    const std::uint64_t cuesPosition = GetPositionInSegment();
    WriteCues();
    // Closes the segment, the only element still open once EndTracks has been called. Its size
    // must be set before the position moves back.
    mEmitter.EndElement();

    const std::uint64_t end = mEmitter.GetPosition();
    mEmitter.SetPosition(mSegmentStart);
    WriteSeekHead(cuesPosition, mInfoPosition, mTracksPosition);
    mEmitter.SetPosition(mDurationPosition);
    mEmitter.WriteDuration(mHasClusters ? static_cast<double>(duration) : 0);
    // Also flushes the new duration, and leaves the emitter at the end of the file.
    mEmitter.SetPosition(end);
}

void CmMatroskaSegment::WriteSeekHead(std::uint64_t cues, std::uint64_t info, std::uint64_t tracks) {
    const auto writeSeek = [this](SmElementId id, std::uint64_t position) {
        mEmitter.BeginSeek();
        mEmitter.WriteSeekID(id);
        mEmitter.WriteSeekPosition(position);
        mEmitter.EndElement();
    };
    mEmitter.BeginSeekHead();
    writeSeek(SmElementId::Cues, cues);
    writeSeek(SmElementId::Info, info);
    writeSeek(SmElementId::Tracks, tracks);
    mEmitter.EndElement();
}

void CmMatroskaSegment::WriteCues() {
    mEmitter.BeginCues();
    for (const SmCue& cue : mCues) {
        mEmitter.BeginCuePoint();
        mEmitter.WriteCueTime(cue.time);
        mEmitter.BeginCueTrackPositions();
        mEmitter.WriteCueTrack(cue.track);
        mEmitter.WriteCueClusterPosition(cue.position);
        // The first call closes the track positions, the second the cue point.
        mEmitter.EndElement();
        mEmitter.EndElement();
    }
    mEmitter.EndElement();
}

}  // namespace NmToolkit
