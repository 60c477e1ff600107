/*
 * Turns a span of recorded video into picture files, or estimates how many bytes they would take.
 * Both ways start in BeginJob, which reads the description and picks the codec helper, and run
 * inside WithProgress. ReadPictures wraps the source in the chain of that helper and hands the
 * pictures one by one to a callback, which writes or measures them. The atomic state is the link
 * to other threads: Stop and Abort change it, and the reading loops poll it through small
 * predicates. If an export writes nothing, the plain source is read again to tell an empty span
 * from video that cannot be decoded.
 */
#include "Toolkits/Export/StillImages/QVStillImageExportToolkit.h"

#include <Ostrakit/PropertyKeys.h>

#include <algorithm>
#include <limits>

#include "Toolkits/Export/StillImages/CodecHelper.h"
#include "Toolkits/Export/StillImages/StillImageExportConfiguration.h"
#include "Toolkits/Export/StillImages/ToolkitPrefetchThread.h"
#include "Toolkits/Framework/Configuration/Description.h"
#include "Toolkits/Framework/Errors/ToolkitErrors.h"
#include "Toolkits/Framework/Playback/RecordSearch.h"

namespace NmToolkit {

// BeginJob fills the fields by position, so their order matters: exchanging `begin` and `end`
// would still compile. Both are in milliseconds. An export includes a picture at `end`, an
// estimate does not.
struct CmQVStillImageExportToolkit::SmJob {
    std::unique_ptr<ImCodecHelper> codec;
    std::string source;
    SmRecordingRun run = {};
    bool removableMasksLifted;
    std::int64_t begin, end;
};

std::uint32_t CmQVStillImageExportToolkit::Export(ImData*& result, std::string* /*text*/) {
    result = nullptr;
    SmJob job = BeginJob();
    bool hasWritten = false;
    std::unique_ptr<ImData> missing;
    WithProgress([&] {
        hasWritten = ExportImages(job, missing);
        // Syncing belongs to the work, so that the progress reaches 100 only afterwards and a
        // failure is rethrown like that of a write. Files about to be deleted need no sync.
        if (hasWritten && mState != SmState::StopAndDiscard) job.codec->SyncOutputDirectory();
    });
    result = missing.release();
    if (!hasWritten) return StatusNone;
    // One copy serves both decisions, so a Stop that arrives in between cannot delete the files
    // and still be reported as a success.
    const SmState state = mState;
    if (state == SmState::StopAndDiscard) job.codec->DeleteOutputDirectory();
    return state == SmState::Running ? StatusSuccess : StatusEnded;
}

std::uint32_t CmQVStillImageExportToolkit::Estimate(std::uint64_t& size) {
    const SmJob job = BeginJob();
    std::optional<std::uint64_t> estimate;
    WithProgress([&] { estimate = EstimateImages(job); });
    // An estimate that was cut short leaves `size` as the caller set it.
    if (estimate && mState == SmState::StopAndKeep) return StatusEnded;
    size = estimate.value_or(0);
    return estimate ? StatusSuccess : StatusNone;
}

// Works only while the state is Running. A stop before the first run has no effect, and the first
// of several stops decides whether the files are kept.
void CmQVStillImageExportToolkit::Stop(bool keep) {
    SmState running = SmState::Running;
    mState.compare_exchange_strong(running, keep ? SmState::StopAndKeep : SmState::StopAndDiscard);
}

CmQVStillImageExportToolkit::SmJob CmQVStillImageExportToolkit::BeginJob() {
    // The exchange succeeds only from Idle, so a toolkit that was stopped or aborted stays so, and
    // its next export ends without a file. It precedes the reading of the description, so that a
    // Stop during that time counts.
    SmState idle = SmState::Idle;
    mState.compare_exchange_strong(idle, SmState::Running);

    const auto configuration = SmStillImageExportConfiguration::ReadConfiguration(mDescription);
    auto codec = CreateCodecHelper(configuration.codecName, configuration.directory, configuration.timeZone);
    if (!codec)
        throw CmInvalidArgumentError<ImInvalidArgumentError::InvalidValue>(CodecNamePath, configuration.codecName);
    return {std::move(codec),
            configuration.source,
            {},
            configuration.removableMasksLifted,
            configuration.span.GetBegin().GetAsMilliseconds(),
            configuration.span.GetEnd().GetAsMilliseconds()};
}

void CmQVStillImageExportToolkit::WithProgress(const std::function<void()>& work) {
    mProgress = 0;
    try {
        work();
    } catch (const ImToolkitError&) {
        mProgress = 100;
        throw;
    } catch (const NmFile::CmFileError& error) {
        // A host sees the message alone, and the system's reason is in the causes.
        NM_THROW(NmFile::CmFileError, error.GetDescription(), error.GetErrorCode());
    }
    mProgress = 100;
}

std::unique_ptr<CmExportSource> CmQVStillImageExportToolkit::Open(const std::string& description,
                                                                  const SmRecordingRun& run,
                                                                  const std::function<bool()>& isCancelled) {
    auto source = std::make_unique<CmExportSource>(mSources, description, run);
    if (!source->IsOpen())
        throw CmNotConnectedError<ImNotConnectedError::NotConnected>("Failed to create source toolkit.");
    // The two properties are requested here because masks and the export ban travel with the
    // pictures.
    if (!source->Connect({PropertyKeys::PrivacyMask, PropertyKeys::ExportDisallowed}, isCancelled)) return nullptr;
    return source;
}

void CmQVStillImageExportToolkit::ReadPictures(const SmJob& job, std::int64_t begin, std::int64_t end,
                                               const std::function<bool()>& isCancelled, const CmHandler& handle) {
    const auto source =
        Open(job.codec->CreateSourceConfiguration(job.source, job.removableMasksLifted, end), job.run, isCancelled);
    if (!source) return;

    // Declared after the source and therefore destroyed first, while the source that it reads from
    // still exists.
    CmToolkitPrefetchThread reader(*source, begin, end);
    while (const std::shared_ptr<ImData> item = reader.GetNext(isCancelled)) {
        std::vector<ImData*> pictures{item.get()};
        if (const auto* const vector = dynamic_cast<const ImMediaDataVector*>(item.get())) {
            const auto elements = vector->GetMediaDataVector();
            pictures.assign(elements.begin(), elements.end());
        }
        // A record can begin before the span. With ten pictures 40 ms apart in a record and
        // `begin` at 200, the first five, at 0 to 160, are left out.
        for (ImData* picture : pictures)
            if (picture->GetBeginTimeStamp() >= begin && !handle(*item, *picture)) return;
    }
}

bool CmQVStillImageExportToolkit::ExportImages(SmJob& job, std::unique_ptr<ImData>& result) {
    const auto isStopped = [this] { return mState != SmState::Running; };
    const NmTimeStamp::CmTimeSlice span(NmTimeStamp::CmTimeStamp(job.begin), NmTimeStamp::CmTimeStamp(job.end));
    SmFoundRuns found = FindRecordingRuns({job.source}, span, isStopped);
    // The factory outlives a single export, so the result would otherwise include what an earlier
    // one had passed over.
    mSources.GetPassedRecords().Clear();
    bool hasWritten = false;
    for (const SmRecordingRun& run : found.runs) {
        job.run = run;
        // The call must stand on the left: after the first run with a file, `||` would otherwise
        // skip the remaining runs.
        hasWritten = ExportRecording(job, isStopped) || hasWritten;
    }
    if (!hasWritten) RequireNoVideo(job, isStopped);
    mSources.FindLosses({job.source}, span, isStopped, found);
    result = found.MakeExportResult(mSources.GetPassedRecords().Describe(span));
    return hasWritten;
}

bool CmQVStillImageExportToolkit::ExportRecording(const SmJob& job, const std::function<bool()>& isStopped) {
    bool hasWritten = false;
    ReadPictures(job, job.begin, job.end, isStopped, [&](const ImData& item, ImData& picture) {
        const std::int64_t time = picture.GetBeginTimeStamp();
        // This comes before the check of the ban, so a forbidden picture behind the end does not
        // make the export fail.
        if (time > job.end) return false;
        RequireExportAllowed(item);
        job.codec->OutputDataToFile(picture);
        hasWritten = true;
        // The condition also keeps the divisor from being zero, since a time after `begin` and not
        // after `end` needs a span with a length. At 500 in a span from 0 to 2000, the progress is
        // 25.
        if (time > job.begin) mProgress = static_cast<std::uint64_t>((time - job.begin) * 100 / (job.end - job.begin));
        return true;
    });
    return hasWritten;
}

void CmQVStillImageExportToolkit::RequireNoVideo(const SmJob& job, const std::function<bool()>& isCancelled) {
    // Opens the source without the decoding chain, to see the records as they were stored. After a
    // stop nothing is opened, because the lack of files then says nothing about the video.
    const auto source = isCancelled() ? nullptr : Open(job.source, {}, isCancelled);
    for (bool isAtItem = source && source->MoveTo(job.begin, job.end); isAtItem && !isCancelled();
         isAtItem = source->MoveNext()) {
        const std::unique_ptr<ImData> record = source->GetNextData();
        if (!record) continue;
        if (record->GetBeginTimeStamp() > job.end) return;
        if (dynamic_cast<const ImImage*>(record.get()) != nullptr)
            return ReportMistake(
                "The track must deliver coded video, so its chain must not end with a decoder or a mask.");
        if (!IsVideoRecord(*record)) continue;
        const auto* const group = dynamic_cast<const ImMediaDataVector*>(record.get());
        // A group may reach into the span with its record alone, so the times of its packets
        // decide.
        for (const ImMediaData* packet : group != nullptr ? group->GetMediaDataVector() : std::vector<ImMediaData*>())
            if (packet->GetBeginTimeStamp() >= job.begin && packet->GetBeginTimeStamp() <= job.end)
                ThrowUndecodable(GetVideoCodec(*packet));
    }
}

std::optional<std::uint64_t> CmQVStillImageExportToolkit::EstimateImages(const SmJob& job) {
    // The first 10 seconds of every 30 are measured.
    constexpr std::int64_t step = 30'000, sampleLength = 10'000;
    // Rounds up, so that a rest gets its own window: 64 seconds make three, sampled for 10, 10 and
    // 4 seconds.
    const std::int64_t length = job.end - job.begin, windows = (length + step - 1) / step;
    const auto isStopped = [this] { return mState == SmState::StopAndKeep; };

    // Opening a source for each window would take long where little is recorded.
    std::unique_ptr<CmExportSource> recording;
    const auto findRecord = [&](std::int64_t time) {
        if (!recording) recording = Open(job.source, {}, isStopped);
        // The largest time stands for "no more records" and makes the loop skip all later windows.
        // A record without data yields `time` instead, so that the next window is read.
        if (!recording || !recording->SkipTo(time)) return std::numeric_limits<std::int64_t>::max();
        const std::unique_ptr<ImData> record = recording->GetNextData();
        return record ? record->GetBeginTimeStamp() : time;
    };

    std::optional<std::uint64_t> bytes;
    std::int64_t sampled = 0, nextRecord = job.begin;
    for (std::int64_t i = 0; i < windows && !isStopped(); ++i) {
        const std::int64_t begin = job.begin + i * step, end = std::min(begin + sampleLength, job.end);
        // Skips a window that ends before the next record. If that record is 8 hours in, the
        // windows in between cost no source.
        if (nextRecord < begin + step) {
            ReadPictures(job, begin, end, isStopped, [&](const ImData&, const ImData& picture) {
                const std::int64_t time = picture.GetBeginTimeStamp();
                // A picture behind the sample but before the end of the job adds 0 bytes. It still
                // gives `bytes` a value, which tells a span with video from an empty one.
                if (time < job.end)
                    bytes = bytes.value_or(0) + (time < end ? job.codec->GetSizeOfEncodedData(picture) : 0);
                return time < end;
            });
            if (i + 1 < windows) nextRecord = findRecord(begin + step);
        }
        // Skipped windows count too, since they are known to hold nothing.
        sampled += end - begin;
        mProgress = static_cast<std::uint64_t>((i * 100 + 1) / windows);
    }
    if (!bytes) return std::nullopt;
    // Scales by the measured share: 24 pictures in 24 sampled seconds of 64 count as 64 pictures.
    return static_cast<std::uint64_t>(static_cast<double>(*bytes) *
                                      (static_cast<double>(length) / static_cast<double>(sampled)));
}

ImToolkit* CreateQVStillImageExportToolkit(const std::string& description) {
    return new CmQVStillImageExportToolkit(description);
}

}  // namespace NmToolkit
