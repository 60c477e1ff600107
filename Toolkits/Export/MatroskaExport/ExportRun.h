// One export or estimate: reads all tracks, and writes their items in the order of their times.
//
// Where a clock was set back, some times were recorded twice. Such recordings are written one after the other, each
// with new sources, and the times in the file keep rising.
//
// Every track holds one item that has not been written yet. Each step writes the earliest of these items, or the
// mixer's next stretch if that is earlier, and replaces the item with the next one of its source. An item is tested for
// "Export_Disallowed" when it is fetched, before the mixer or the file sees it.
//
// Not thread-safe. Failures: those of the sources and tracks, and ImAuthorizationError. The emitter reports failed
// writes.
#pragma once

#include <cstdint>
#include <functional>
#include <optional>
#include <vector>

#include "Toolkits/Export/MatroskaExport/AudioTrackMixer.h"
#include "Toolkits/Export/MatroskaExport/VideoTrack.h"

namespace NmToolkit {

// In milliseconds since 1970. Both ends belong to the span.
struct SmExportSpan {
    std::int64_t begin = 0, end = 0;
};

// Advances until the source has an item of its media, or has ended. `isAtItem` is the result of the preceding move.
// Items of the other media, and those that a stage could not produce, are passed over up to the end of `range`, and
// keepSearching is asked after each of them. A quick search reads only samples of the range, the further apart the
// longer it takes.
void FindItem(SmOpenSource& open, bool isAtItem, const SmExportSpan& range, const std::function<bool()>& keepSearching,
              ImSourceConsumer::SmSearch search = ImSourceConsumer::SmSearch::Thorough);

class CmExportRun {
public:
    using SmSpan = SmExportSpan;
    enum class SmMode { Export, Estimate };

    // Writes everything up to the first cluster. The run borrows the emitter and the tracks. shouldContinue is asked
    // while the run skips over unusable items, and may throw.
    CmExportRun(CmMatroskaEmitter& emitter, CmVideoTrack& video, std::vector<CmAudioSource>& audio, SmSpan span,
                SmMode mode, std::function<bool()> shouldContinue);

    // Call this for each recording. Later sound belongs to the next one. Returns false if nothing can be written of it,
    // as long as there was no video.
    [[nodiscard]] bool OpenSources(const CmVideoTrack::SmOptions& options, std::int64_t soundEnd);
    // Returns false if the recording has been written, or if an estimate has seen enough.
    [[nodiscard]] bool WriteNext();
    // Lets the file end with the items that have been written, although the span continues.
    void EndEarly() { mFile.end = mWrittenEnd; }
    // Writes the rest of the mixed track and releases the sources.
    void EndClusters();
    bool HasClusters() const { return mSegment.HasClusters(); }
    // Completes the file.
    void Finish();

    // Returns the percentage of the span that has been passed.
    std::uint64_t GetProgress() const { return mProgress; }
    // After Finish, extrapolates the size of the file to the whole span.
    std::uint64_t EstimateSize() const;

private:
    // Returns the time of the earliest item that has not been written yet.
    std::int64_t FindNextTime() const;
    // Lets the current items follow those that have been written, unless they are later.
    void FollowWritten();
    void BeginMix();
    // Call this if there is a long interval before the next picture, which continues a group from before the span.
    void CloseLead();
    [[nodiscard]] bool WriteVideo();
    [[nodiscard]] bool WriteAudio(std::size_t index);
    // `end` is that of the current item. A search from an earlier time could find it again.
    void FetchNext(SmOpenSource& open, std::int64_t end);
    void AcceptItem(SmOpenSource& open) const;
    void FeedMixer(std::size_t index);
    // Returns false if the item is the first that an estimate does not need.
    [[nodiscard]] bool AddToSample(const ImData& item, SmTrackType type);
    void Advance(const ImData& item);
    // Returns the instant of the file's time 0 by the clock of the current recording.
    std::int64_t GetFileBegin() const { return mFile.begin - mDelay; }

    CmMatroskaEmitter& mEmitter;
    CmMatroskaSegment mSegment;
    CmVideoTrack& mVideoTrack;
    std::vector<CmAudioSource>& mAudioTracks;
    const SmSpan mSpan;
    const SmMode mMode;
    const std::function<bool()> mShouldContinue;

    SmOpenSource mVideo;
    std::vector<SmOpenSource> mAudio;  // In the order of mAudioTracks.
    std::int64_t mSoundEnd = 0;
    std::int64_t mEarlierSoundEnd = 0;  // That of the recording before this one.
    std::optional<CmAudioTrackMixer> mMixer;
    std::uint64_t mMixerNumber = 0;

    // In the file, the items of the current recording are this much later than they were recorded.
    std::int64_t mDelay = 0;
    SmSpan mFile;                   // The span, extended to the whole groups that were written, and delayed.
    std::optional<SmSpan> mSample;  // What the written items account for, from the start of the file.
    std::int64_t mVideoEnd = 0;     // The time of the latest picture.
    std::int64_t mWrittenEnd = 0;   // The delayed end of the latest item, or else the start of the file.
    std::uint64_t mProgress = 0;
};

}  // namespace NmToolkit
