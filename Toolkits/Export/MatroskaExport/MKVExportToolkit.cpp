/*
 * Turns a description of tracks and a time span into one Matroska file, or into an estimate of its
 * size. Export and Estimate share their path: BeginRun names the request that may end the run,
 * Prepare finds the recordings and probes the tracks, and Run passes the recordings to a
 * CmExportRun. When that opens its sources, the calls come back through OpenSource, which answers
 * from mCurrentRecording. Time may repeat in the tables, so runs are grouped into recordings in
 * which it does not. A break ends a call with an error; a stop or abort ends it early with a
 * result.
 */
#include "Toolkits/Export/MatroskaExport/MKVExportToolkit.h"

#include <Ostrakit/PropertyKeys.h>

#include <algorithm>
#include <iterator>

#include "Primitives/Xerces/Xerces.h"
#include "Toolkits/Export/MatroskaExport/OutputFile.h"
#include "Toolkits/Framework/Configuration/ConfigurationHelpers.h"
#include "Toolkits/Framework/Configuration/Description.h"
#include "Toolkits/Framework/Errors/ToolkitErrors.h"

namespace NmToolkit {

using CmMissingValue = CmInvalidArgumentError<ImInvalidArgumentError::MissingValue>;
using SmMode = CmExportRun::SmMode;

namespace {

NmTimeStamp::CmTimeSlice GetSlice(const CmExportRun::SmSpan& span) {
    return {NmTimeStamp::CmTimeStamp(span.begin), NmTimeStamp::CmTimeStamp(span.end)};
}

}  // namespace

template <class Work>
auto CmMKVExportToolkit::ClearingBreak(Work work) {
    try {
        return work();
    } catch (const ImBreakError&) {
        // A source may throw the break itself while the flag from Break is still set. Left set, it
        // would make the next call fail in Prepare for a break that the caller already knows of.
        mBreakRequested = false;
        throw;
    }
}

std::uint32_t CmMKVExportToolkit::Export(ImData*& result, std::string* text) {
    result = nullptr;
    if (text != nullptr) text->clear();
    // Only Stop can end an export, and only Abort an estimate. An abort that has already been
    // requested therefore does not shorten this export.
    BeginRun(mStopRequested);
    mSources.GetPassedRecords().Clear();
    ClearingBreak([&] { Prepare(SmSearch::Thorough); });
    mSources.GetPassedRecords().ClearUndecodable();

    CmOutputFile file(mOutputPath);
    CmMatroskaEmitter emitter(file.GetStream());
    bool hasData = false;
    std::unique_ptr<ImData> missing;
    try {
        hasData = ClearingBreak([&] { return Run(emitter, SmMode::Export); }).has_value();
        mSources.FindLosses(
            mSourceDescriptions, GetSlice(mSpan), [this] { return mBreakRequested || IsRunEnded(); }, mFound);
        missing = mFound.MakeExportResult(mSources.GetPassedRecords().Describe(GetSlice(mSpan)));
    } catch (...) {
        try {
            file.Delete();
        } catch (const NmError::CmError&) {  // The first error is the one to report.
        }
        throw;
    }
    emitter.Flush();
    // A failed write ends the loop in Run through HasFailed and is reported here. It is fetched
    // before Close, so that the first cause is reported rather than what Close or Sync say after
    // it.
    std::string failure = emitter.GetFailure();
    const bool isDiscarded = mStopRequested && !mKeepOnStop;
    try {
        file.Close();
        if (!isDiscarded) file.Sync();
    } catch (const NmError::CmError& error) {
        if (failure.empty()) failure = error.GetDescription();
    }
    // This throw lies outside the try block above, so a file that could not be written completely
    // stays on the disk, whereas the errors caught above delete it.
    if (!failure.empty()) throw CmStreamError<ImStreamError::Write>(failure);
    if (isDiscarded) file.Delete();
    result = missing.release();
    return hasData ? StatusSuccess : StatusNone;
}

std::uint32_t CmMKVExportToolkit::Estimate(std::uint64_t& size) {
    BeginRun(mAbortRequested);
    const std::optional<std::uint64_t> estimate = ClearingBreak([&] {
        Prepare(SmSearch::Quick);
        CmMatroskaEmitter counter(nullptr);
        return Run(counter, SmMode::Estimate);
    });
    size = estimate.value_or(0);
    return estimate ? StatusSuccess : StatusNone;
}

void CmMKVExportToolkit::Prepare(SmSearch search) {
    ReportPendingBreak();
    mProgress = 0;
    // With null, OpenSource looks into all recordings. The pointer of an earlier run would also
    // dangle once FindRecordings has filled mRecordings anew.
    mCurrentRecording = nullptr;
    if (!mConfigured)
        ReadConfiguration();
    else
        FindRecordings();  // There may be more by now.

    mAudibleSources.clear();
    for (CmAudioSource& source : mAudioSources)
        if (source.Probe(search)) mAudibleSources.push_back(source);
}

std::optional<std::uint64_t> CmMKVExportToolkit::Run(CmMatroskaEmitter& emitter, SmMode mode) {
    const auto shouldContinue = [&] { return !mBreakRequested && !IsRunEnded() && !emitter.HasFailed(); };
    CmExportRun run(emitter, mVideoTrack, mAudibleSources, mSpan, mode, shouldContinue);
    bool hasData = false;
    for (SmRecording& recording : mRecordings) {
        mCurrentRecording = &recording;
        if (run.OpenSources(mVideoOptions, FindSoundEnd(recording))) {
            hasData = true;
            WriteRecording(run, shouldContinue);
        }
        if (!shouldContinue() || (hasData && mode == SmMode::Estimate)) break;
    }
    if (!hasData) {
        // The probes have found nothing either. Keeping their defaults would shrink a later export to 1 x 1 pixels.
        mConfigured = false;
        // A break or a stop may be the reason that nothing was found. Only without them does the
        // lack of data say something about the video, so both are checked before RequireNoVideo.
        ReportPendingBreak();
        if (!IsRunEnded()) mVideoTrack.RequireNoVideo(mSpan.end);
        return std::nullopt;
    }
    mProgress = 100;
    // Sources may have opened without giving anything to write. After a stop or an abort that
    // still counts as a result, so Finish is called and the caller gets success.
    if (!run.HasClusters() && !IsRunEnded()) return std::nullopt;
    run.Finish();
    return run.EstimateSize();
}

void CmMKVExportToolkit::WriteRecording(CmExportRun& run, const std::function<bool()>& shouldContinue) {
    while (shouldContinue()) {
        try {
            if (!run.WriteNext()) break;
        } catch (const ImBreakError&) {
            // EndRuns interrupts the sources, and the one being read may then throw a break. If
            // the run has been ended, that is no error: the loop condition ends the loop, and what
            // has been written is completed below.
            if (!IsRunEnded()) throw;
        }
        mProgress = run.GetProgress();
    }
    ReportPendingBreak();
    if (IsRunEnded()) run.EndEarly();
    run.EndClusters();
}

void CmMKVExportToolkit::ReadConfiguration() {
    const CmToolkitDescription description = LoadDescription(mDescription);
    const std::string filePath = "/toolkit/config/file";
    const auto file = description->SelectSingleNode(filePath);
    if (!file || !file->GetValue(mOutputPath) || mOutputPath.empty()) throw CmMissingValue(filePath);

    const NmTimeStamp::CmTimeSlice span = ReadExportSpan(description);
    mSpan = {span.GetBegin().GetAsMilliseconds(), span.GetEnd().GetAsMilliseconds()};
    mVideoOptions.spanEnd = mSpan.end;
    mVideoOptions.removableMasksLifted = ReadRemovableMasksLifted(description);
    // The presence of the element alone counts; its content is not read.
    mVideoOptions.forceTranscoding = description->SelectSingleNode("/toolkit/config/force_transcoding") != nullptr;
    ReadTracks(*description);
    ReportUnreadSettings(*description);
    mConfigured = true;
}

void CmMKVExportToolkit::ReadTracks(NmXerces::CmXmlDocumentWrapper& description) {
    const std::string path = "/toolkit/config/track";
    const auto tracks = description.SelectNodes(path);
    if (tracks.empty()) throw CmMissingValue(path);

    std::string videoSource;
    mSourceDescriptions.clear();
    mAudioSources.clear();
    for (const auto& track : tracks) {
        const auto toolkit = track->SelectSingleNode("toolkit");
        if (!toolkit) throw CmMissingValue(path + "/toolkit");
        std::string type = "video", source = toolkit->ToString("UTF-8");
        track->GetAttributeValue("type", type);
        mSourceDescriptions.push_back(source);
        if (type == "video") {
            // A later video track replaces an earlier one, but both keep their place in
            // mSourceDescriptions. With a camera first and a second camera next, mVideoSource
            // becomes 1.
            videoSource = source;
            mVideoSource = mSourceDescriptions.size() - 1;
        } else if (type == "audio") {
            // The base class is private, so the vector could not convert the reference itself. The
            // size is read before the insertion and numbers the sources from FirstIdentifier on.
            mAudioSources.emplace_back(static_cast<ImSourceConsumer&>(*this),
                                       CmAudioSource::FirstIdentifier + mAudioSources.size(), source);
        } else {
            throw CmInvalidArgumentError<ImInvalidArgumentError::InvalidValue>(path + "/toolkit/type", type);
        }
    }
    // OpenSource searches mRecordings, so they must exist before a track can ask for its source.
    FindRecordings();
    mVideoTrack.SetConfiguration(videoSource, mSpan.end);
}

// Only the video decides, and only slices of the same table are compared. If a table ends at 5000
// in the recording, a run from 5000 on continues it and one from 4999 does not. A run without
// video passes the check.
bool CmMKVExportToolkit::IsContinued(const SmRecording& recording, const SmRecordingRun& run) const {
    return std::ranges::all_of(run.slices, [&](const auto& next) {
        return next.first.first != mVideoSource || std::ranges::all_of(recording.runs, [&](const SmRecordingRun& each) {
                   const auto earlier = each.slices.find(next.first);
                   return earlier == each.slices.end() || earlier->second.GetEnd() <= next.second.GetBegin();
               });
    });
}

void CmMKVExportToolkit::FindRecordings() {
    mFound =
        FindRecordingRuns(mSourceDescriptions, GetSlice(mSpan), [this] { return mBreakRequested || IsRunEnded(); });
    const auto hasVideo = [this](const SmRecordingRun& run) {
        return std::ranges::any_of(run.slices, [this](const auto& each) { return each.first.first == mVideoSource; });
    };
    // A run of sound alone belongs to the pictures that were recorded before it.
    std::vector<SmRecording> recordings;
    for (const SmRecordingRun& run : mFound.runs) {
        if (recordings.empty() || hasVideo(run)) recordings.emplace_back();
        recordings.back().runs.push_back(run);
    }
    // Gaps may have been filled later. What lies before the span can be a single wrong stamp. If the recording would
    // then pass one that was recorded earlier, its first picture in the span tells its place.
    const auto getSlice = [](const SmRecording& each) { return each.runs.front().slices.begin()->second; };
    const NmTimeStamp::CmTimeStamp spanBegin = GetSlice(mSpan).GetBegin();
    // Suppose the span begins at 1000 and an earlier recording has its place at 1500. One whose
    // first slice begins at 200 would get 1000 and move ahead of it; instead its first picture in
    // the span, perhaps at 1800, becomes its place. A single recording needs no order, which saves
    // opening a source.
    for (auto each = recordings.begin(); recordings.size() > 1 && each != recordings.end(); ++each) {
        const NmTimeStamp::CmTimeSlice slice = getSlice(*each);
        each->place = std::max(slice.GetBegin(), spanBegin);
        if (slice.GetBegin() < spanBegin && std::any_of(recordings.begin(), each, [&](const SmRecording& earlier) {
                return earlier.place > spanBegin;
            }))
            each->place = FindFirstPicture(each->runs.front());
    }
    std::ranges::stable_sort(recordings, {}, &SmRecording::place);
    mRecordings.clear();
    for (const SmRecording& each : recordings) {
        if (mRecordings.empty() || !IsContinued(mRecordings.back(), each.runs.front())) mRecordings.emplace_back();
        std::ranges::copy(each.runs, std::back_inserter(mRecordings.back().runs));
    }
    FindSteadySources(mFound.runs);
}

NmTimeStamp::CmTimeStamp CmMKVExportToolkit::FindFirstPicture(const SmRecordingRun& run) {
    SmOpenSource open = ConnectRun(run, mSourceDescriptions[mVideoSource], SmMedia::Video);
    try {
        if (open.source)
            FindItem(open, open.source->SkipTo(mSpan.begin), mSpan,
                     [this] { return !mBreakRequested && !IsRunEnded(); });
    } catch (const ImBreakError&) {
        if (!IsRunEnded()) throw;
        open = {};
    }
    return open.item ? NmTimeStamp::CmTimeStamp(open.item->GetBeginTimeStamp()) : GetSlice(mSpan).GetEnd();
}

void CmMKVExportToolkit::FindSteadySources(const std::vector<SmRecordingRun>& runs) {
    mSteadySources.clear();
    for (std::size_t source = 0; source < mSourceDescriptions.size() && mRecordings.size() > 1; ++source) {
        // The set merges equal slices, so a slice that several runs share does not count as a
        // repetition. Slices that touch, such as 0 to 1000 and 1000 to 2000, are steady; 0 to 1000
        // and 900 to 2000 are not.
        std::set<NmTimeStamp::CmTimeSlice> slices;
        for (const SmRecordingRun& run : runs)
            for (const auto& [table, slice] : run.slices)
                if (table.first == source) slices.insert(slice);
        const auto repeated = std::adjacent_find(
            slices.begin(), slices.end(), [](const auto& a, const auto& b) { return b.GetBegin() < a.GetEnd(); });
        if (source != mVideoSource && repeated == slices.end()) mSteadySources.insert(mSourceDescriptions[source]);
    }
}

std::int64_t CmMKVExportToolkit::FindSoundEnd(const SmRecording& recording) const {
    if (mSteadySources.empty() || &recording == &mRecordings.back()) return mSpan.end;
    const auto findVideo = [this](const SmRecording& each) {
        NmTimeStamp::CmTimeSlice video;
        for (const SmRecordingRun& run : each.runs)
            for (const auto& [table, slice] : run.slices)
                if (table.first == mVideoSource) video = video.Unite(slice);
        return video;
    };
    // The neighbour is reached by address, so the argument must be an element of mRecordings
    // itself and not a copy. The last element has returned above.
    const NmTimeStamp::CmTimeSlice video = findVideo(recording), next = findVideo(*(&recording + 1));
    if (!video.IsValid() || !next.IsValid()) return mSpan.end;
    // If the video ends at 5000, sound goes on to 7000 when the next video begins there, but stops
    // at 5000 when the next one goes back to 3000.
    return std::min(mSpan.end, std::max(video.GetEnd(), next.GetBegin()).GetAsMilliseconds());
}

std::int64_t CmMKVExportToolkit::FindSoundBegin(const SmRecording& recording, const std::string& description) const {
    if (!mSteadySources.contains(description) || &recording == &mRecordings.front()) return mSpan.begin;
    // The end of the sound before is inclusive, so this goes on one millisecond later. With that
    // end at 5000, a first picture at 3000 gives 3000, and one at 6000 gives 5001.
    const std::int64_t next = FindSoundEnd(*(&recording - 1)) + 1;
    return std::max(mSpan.begin, std::min(recording.firstTime.value_or(next), next));
}

SmOpenSource CmMKVExportToolkit::OpenSource(const std::string& description, SmMedia media, SmSearch search) {
    if (mCurrentRecording != nullptr) return OpenRuns(*mCurrentRecording, 0, description, media, search);
    for (SmRecording& recording : mRecordings)
        if (SmOpenSource open = OpenRuns(recording, 0, description, media, search); open.item) return open;
    return {};
}

SmOpenSource CmMKVExportToolkit::OpenRuns(SmRecording& recording, std::size_t run, const std::string& description,
                                          SmMedia media, SmSearch search) {
    if (mSteadySources.contains(description)) return OpenRun(recording, {}, description, media, search);
    for (; run < recording.runs.size(); ++run) {
        SmOpenSource open = OpenRun(recording, recording.runs[run], description, media, search);
        if (!open.item) continue;
        // The closure holds the recording by reference, so mRecordings must not change while a
        // source is in use. The last run gets no closure, which ends the chain.
        if (run + 1 < recording.runs.size())
            open.openNext = [=, this, &recording] { return OpenRuns(recording, run + 1, description, media, search); };
        return open;
    }
    return {};
}

SmOpenSource CmMKVExportToolkit::ConnectRun(const SmRecordingRun& run, const std::string& description, SmMedia media) {
    // The video's description may have been wrapped in a chain.
    const auto number = media == SmMedia::Video
                            ? mVideoSource
                            : static_cast<std::size_t>(std::ranges::find(mSourceDescriptions, description) -
                                                       mSourceDescriptions.begin());
    SmOpenSource open{std::make_unique<CmExportSource>(mSources, description, run, number), nullptr, media};
    if (!open.source->IsOpen()) return {};
    std::set<std::string> requested{PropertyKeys::ExportDisallowed};
    if (media == SmMedia::Video) requested.insert(PropertyKeys::PrivacyMask);
    if (!open.source->Connect(requested, [this] { return mBreakRequested.load(); }))
        throw CmBreakError<ImBreakError::Requested>();
    // EndRuns sets its flag before it breaks the sources, so a stop during Connect is either seen
    // here or breaks the source afterwards.
    if (IsRunEnded()) open.source->GetToolkit().Break();  // Connect has discarded the one from EndRuns.
    return open;
}

SmOpenSource CmMKVExportToolkit::OpenRun(SmRecording& recording, const SmRecordingRun& run,
                                         const std::string& description, SmMedia media, SmSearch search) {
    SmOpenSource open = ConnectRun(run, description, media);
    if (!open.source) return {};
    const SmExportSpan range{std::max(mSpan.begin, recording.firstTime.value_or(mSpan.begin)), mSpan.end};
    const auto keepSearching = [this] { return !mBreakRequested && !IsRunEnded(); };
    try {
        // Without a picture in the span, MoveTo can find one from before it. Another recording may have those of the
        // span.
        if (media == SmMedia::Video && mRecordings.size() > 1) {
            FindItem(open, open.source->SkipTo(mSpan.begin), range, keepSearching, search);
            if (open.item && open.item->GetBeginTimeStamp() > mSpan.end) open = {};
        }
        if (open.source) {
            const bool isAtItem = media == SmMedia::Video ? open.source->MoveTo(mSpan.begin, mSpan.end)
                                                          : open.source->SkipTo(FindSoundBegin(recording, description));
            FindItem(open, isAtItem, range, keepSearching, search);
        }
    } catch (const ImBreakError&) {
        if (!IsRunEnded()) throw;
        open = {};
    }
    // A search that was cut short looks like one that found nothing, so a break must be reported
    // before the item is judged.
    ReportPendingBreak();
    if (open.item && open.item->GetBeginTimeStamp() > mSpan.end) return {};
    if (open.item && !recording.firstTime) recording.firstTime = open.item->GetBeginTimeStamp();
    return open;
}

void CmMKVExportToolkit::Break() {
    mBreakRequested = true;
    mSources.BreakAll();
}

void CmMKVExportToolkit::ReportPendingBreak() {
    if (mBreakRequested.exchange(false)) throw CmBreakError<ImBreakError::Requested>();
}

void CmMKVExportToolkit::Stop(bool keep) {
    // Stored before the stop is requested, because Export reads the choice as soon as it sees the
    // request.
    mKeepOnStop = keep;
    EndRuns(mStopRequested);
}

void CmMKVExportToolkit::EndRuns(std::atomic<bool>& request) {
    if (request.exchange(true)) return;
    const NmThread::CmScopedCriticalSectionLock lock(mRunSection);
    // BeginRun takes the same lock, so the current run cannot change between the comparison and
    // the break. An Abort during an export only sets its flag.
    if (mEndRequest == &request) mSources.BreakAll();
}

void CmMKVExportToolkit::BeginRun(const std::atomic<bool>& endRequest) {
    const NmThread::CmScopedCriticalSectionLock lock(mRunSection);
    mEndRequest = &endRequest;
}

bool CmMKVExportToolkit::IsRunEnded() {
    const NmThread::CmScopedCriticalSectionLock lock(mRunSection);
    return *mEndRequest;
}

std::uint64_t CmMKVExportToolkit::GetProgress(std::string* text) {
    if (text != nullptr) text->clear();
    return mProgress;
}

ImToolkit* CreateMKVExportToolkit(const std::string& description) { return new CmMKVExportToolkit(description); }

}  // namespace NmToolkit
