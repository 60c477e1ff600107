// Exports recorded video and sound into one Matroska file (provider "mkv"). See doc/toolkits/matroska-export.md.
//
// This class reads the description, opens the inner sources and the file, and passes on the requests of other threads.
// CmExportRun does the writing.
//
// Threads: Export and Estimate run on the caller's thread, one at a time. Any thread may call the other methods.
// Failures: toolkit errors, NmXerces::CmXmlError for a malformed description, and the errors of the audio mixer.
#pragma once

#include <Ostrakit/WorkToolkits.h>

#include <atomic>
#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <set>
#include <string>
#include <utility>
#include <vector>

#include "Primitives/Lock/CriticalSection.h"
#include "Primitives/TimeStamp/Recordings.h"
#include "Toolkits/Export/MatroskaExport/ExportRun.h"
#include "Toolkits/Storage/Source/RecordingRuns.h"

namespace NmXerces {
class CmXmlDocumentWrapper;
}

namespace NmToolkit {

class CmMKVExportToolkit final : public ImExportToolkit, private ImSourceConsumer {
public:
    // The description is read by the first Export or Estimate.
    explicit CmMKVExportToolkit(std::string description) : mDescription(std::move(description)) {}

    void Break() override;
    std::uint32_t Export(ImData*& result, std::string* text) override;
    void Stop(bool keep) override;
    std::uint32_t Estimate(std::uint64_t& size) override;
    void Abort() override { EndRuns(mAbortRequested); }
    std::uint64_t GetProgress(std::string* text) override;
    void UpdateConfigurationList(const ConfigurationList& settings) override { mSources.Update(settings); }
    void UpdateConfiguration(const std::string& name, const std::string& value) override {
        UpdateConfigurationList({{name, value}});
    }

private:
    // The pictures of the runs follow each other in time. In the next recording, some time repeats.
    struct SmRecording {
        std::vector<SmRecordingRun> runs;
        NmTimeStamp::CmTimeStamp place = {};  // In the film.
        // The start of the first item that was found, which is the video's. A long search for sound begins there.
        std::optional<std::int64_t> firstTime = {};
    };

    SmOpenSource OpenSource(const std::string& description, SmMedia media, SmSearch search) override;
    // Opens the first run with data from that number on.
    SmOpenSource OpenRuns(SmRecording& recording, std::size_t run, const std::string& description, SmMedia media,
                          SmSearch search);
    // The source is null if the description makes a toolkit that is not a playback source.
    SmOpenSource ConnectRun(const SmRecordingRun& run, const std::string& description, SmMedia media);
    SmOpenSource OpenRun(SmRecording& recording, const SmRecordingRun& run, const std::string& description,
                         SmMedia media, SmSearch search);

    void Prepare(SmSearch search);
    void ReadConfiguration();
    void ReadTracks(NmXerces::CmXmlDocumentWrapper& description);
    void FindRecordings();
    // Returns whether the run has no picture from before the end of the recording.
    bool IsContinued(const SmRecording& recording, const SmRecordingRun& run) const;
    // Returns the time of the run's first picture in the span, or the end of the span.
    NmTimeStamp::CmTimeStamp FindFirstPicture(const SmRecordingRun& run);
    // Finds the sources of sound that need not be divided into runs.
    void FindSteadySources(const std::vector<SmRecordingRun>& runs);
    // Returns the end of the recording's video, or the start of the next one if that is later.
    std::int64_t FindSoundEnd(const SmRecording& recording) const;
    // Returns where the recording's sound begins. A steady source goes on after the recording before this one, or
    // begins with the first picture if that is earlier.
    std::int64_t FindSoundBegin(const SmRecording& recording, const std::string& description) const;
    // Returns the estimated size of the file, or nothing if the span has no data.
    std::optional<std::uint64_t> Run(CmMatroskaEmitter& emitter, CmExportRun::SmMode mode);
    void WriteRecording(CmExportRun& run, const std::function<bool()>& shouldContinue);
    void ReportPendingBreak();
    // Sets mStopRequested or mAbortRequested. If that ends the current run, it also interrupts the run's sources.
    void EndRuns(std::atomic<bool>& request);
    void BeginRun(const std::atomic<bool>& endRequest);
    bool IsRunEnded();
    // Runs the work, and makes sure that a break which a source reports counts as reported.
    template <class Work>
    auto ClearingBreak(Work work);

    const std::string mDescription;
    CmExportSourceFactory mSources{NmTimeStamp::LongestRecordInterval};

    // Only the thread that runs Export or Estimate uses these.
    bool mConfigured = false;
    std::string mOutputPath;
    CmExportRun::SmSpan mSpan;
    std::vector<std::string> mSourceDescriptions;  // For all tracks.
    std::size_t mVideoSource = 0;                  // Its number.
    // These microphones have a table of their own in which no time repeats, although it does in the video.
    std::set<std::string> mSteadySources;
    SmFoundRuns mFound;                        // For the current export or estimate.
    std::vector<SmRecording> mRecordings;      // By their start.
    SmRecording* mCurrentRecording = nullptr;  // Null while the tracks are probed, which looks into all of them.
    CmVideoTrack::SmOptions mVideoOptions;
    CmVideoTrack mVideoTrack{*this};
    std::vector<CmAudioSource> mAudioSources;
    std::vector<CmAudioSource> mAudibleSources;  // Those with sound in the span.

    std::atomic<bool> mAbortRequested = false, mStopRequested = false;  // These are never cleared.
    std::atomic<bool> mKeepOnStop = true;
    std::atomic<bool> mBreakRequested = false;  // Cleared when the break is reported.
    std::atomic<std::uint64_t> mProgress = 0;

    NmThread::CmCriticalSection mRunSection{"CmMKVExportToolkit run"};
    // The request that ends the current run. The other one must not disturb it.
    const std::atomic<bool>* mEndRequest NM_GUARDED_BY(mRunSection) = &mStopRequested;
};

ImToolkit* CreateMKVExportToolkit(const std::string& description);

}  // namespace NmToolkit
