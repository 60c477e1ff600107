// The track of a Matroska export that holds the average of all microphones, as PCM in the best of their formats.
//
// Each source's sound is decoded, resampled and queued as runs of samples without a gap. Runs are placed by sample
// numbers that count from the start of the file, so no rounding error builds up. A stretch is mixed once every source
// has reached its end. A source that gives nothing counts as silent up to its latest packet, which may lie far ahead.
// Silence is never stored, and a gap that all sources share stays a gap.
//
// Times are milliseconds since 1970. Not thread-safe. Failures: those of the audio decoder and resampler.
#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <vector>

#include "Toolkits/Export/MatroskaExport/AudioSource.h"

namespace NmToolkit {

class CmAudioTrackMixer {
public:
    CmAudioTrackMixer(const std::vector<CmAudioSource>& sources, std::uint64_t trackNumber);
    ~CmAudioTrackMixer();

    void WriteTrackEntry(CmMatroskaEmitter& emitter) const { WriteAudioTrackEntry(emitter, mEntry); }
    // Sets the instant of the file's time 0. Call it before Feed.
    void SetFileBegin(std::int64_t time) { mFileBegin = time; }

    // Adds the next item of a source. Null ends the source, and an ended source ignores all items.
    void Feed(const ImData* item, std::size_t source);
    // Returns the time of the stretch that WriteNext would write, or nothing if more must be fed first.
    std::optional<std::int64_t> GetNextTime() const;
    void WriteNext(CmMatroskaSegment& segment);
    // Ends all sources, and writes what is queued up to that time.
    void Flush(CmMatroskaSegment& segment, std::int64_t end);

private:
    class CmInput;
    struct SmRun;

    // Returns how far all sources can be mixed.
    std::int64_t GetKnownEnd() const;
    std::optional<std::int64_t> GetNextStart() const;
    SmRun MixNext(std::int64_t start);
    void Write(CmMatroskaSegment& segment, SmRun& run) const;

    SmAudioTrackEntry mEntry;
    std::int64_t mFileBegin = 0;
    std::vector<std::unique_ptr<CmInput>> mInputs;
};

}  // namespace NmToolkit
