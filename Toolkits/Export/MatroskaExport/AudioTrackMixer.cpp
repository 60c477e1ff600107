#include "Toolkits/Export/MatroskaExport/AudioTrackMixer.h"

#include <algorithm>
#include <cmath>
#include <deque>
#include <limits>
#include <utility>

#include "MediaProcessing/GenericAudio/GenericAudioDecoder.h"
#include "MediaProcessing/GenericByteData/GenericByteDataSinglePacket.h"
#include "MediaProcessing/RawAudio/GenericAudioMixer.h"
#include "MediaProcessing/RawAudio/GenericAudioResampler.h"
#include "Primitives/Thread/DebugLine.h"

namespace NmToolkit {
namespace {

using namespace NmMediaProcessing;

// In milliseconds. Packet times are whole milliseconds, so a smaller step is not a gap.
constexpr double LargestStep = 1;
// A device whose clock is fast delivers more sound than time has passed. Beyond this, the excess is dropped.
constexpr double LargestOverlap = 20;
constexpr double BlockDuration = 200;

std::int64_t ToSamples(double milliseconds, const SmRawAudioFormat& format) {
    return std::llround(milliseconds * static_cast<double>(format.samplingRate) / 1000);
}

double ToMilliseconds(std::int64_t samples, const SmRawAudioFormat& format) {
    return static_cast<double>(samples) * 1000 / static_cast<double>(format.samplingRate);
}

std::int64_t CountSamples(const CmRawAudioData& audio) { return static_cast<std::int64_t>(audio.GetSampleCount()); }

// Returns the size of the first samples of the audio, of which there may be fewer than `count`.
std::uint64_t GetLeadingSize(const CmRawAudioData& audio, std::int64_t count) {
    return audio.GetByteCountForSamples(
        static_cast<std::uint64_t>(std::clamp<std::int64_t>(count, 0, CountSamples(audio))));
}

}  // namespace

// Sound in the format of the mix.
struct CmAudioTrackMixer::SmRun {
    std::int64_t GetEnd() const { return start + CountSamples(audio); }

    std::int64_t start;  // In samples from the start of the file.
    CmRawAudioData audio;
};

class CmAudioTrackMixer::CmInput {
public:
    explicit CmInput(const SmRawAudioFormat& mixFormat)
        : mMixFormat(mixFormat), mResampler(mixFormat.channels, mixFormat.samplingRate, mixFormat.bitsPerSample) {}

    // Call this for each packet before Add, also for one that is not mixed: all further sound begins there or later.
    // The time is in milliseconds from the start of the file.
    void Reach(double time) {
        if (mExpectedTime && time <= *mExpectedTime + LargestStep) return;
        FlushResampler();
        mExpectedTime = time;
        mPosition = std::max(mPosition, ToSamples(time, mMixFormat));
    }

    // Sound that cannot be decoded or converted leaves a gap.
    void Add(const ImMediaData& packet, double time) {
        try {
            AddSound(packet, time);
            mIsFailing = false;
        } catch (const NmError::CmError& error) {
            if (!std::exchange(mIsFailing, true))
                NmThread::WriteDebugLine("Sound is left out of the mixed track: " + error.GetDescription());
        }
    }

    void End() {
        if (!mHasEnded) FlushResampler();
        mHasEnded = true;
    }
    bool HasEnded() const { return mHasEnded; }
    const SmRun* GetFirstRun() const { return mRuns.empty() ? nullptr : &mRuns.front(); }
    // Returns how far the input can be mixed: nothing is known yet about what follows its first run or latest packet.
    std::int64_t GetKnownEnd() const {
        if (!mRuns.empty()) return mRuns.front().GetEnd();
        return mHasEnded ? std::numeric_limits<std::int64_t>::max() : mPosition;
    }

    // Removes and returns the samples from start to end, with silence where there are none. The range must neither
    // begin after the start of the first run nor end after its end.
    CmSharedRawAudio Take(std::int64_t start, std::int64_t end) {
        CmSharedRawAudio part = CmSharedRawAudio::Make(mMixFormat);
        const std::int64_t soundStart = mRuns.empty() ? end : std::min(mRuns.front().start, end);
        part->AppendSilence(static_cast<std::uint64_t>(soundStart - start));
        if (soundStart == end) return part;

        SmRun& run = mRuns.front();
        const std::uint64_t size = GetLeadingSize(run.audio, end - soundStart);
        part->Append(run.audio.GetData(), size);
        run.audio.SkipBytes(size);
        run.start = end;
        if (run.audio.IsEmpty()) mRuns.pop_front();
        return part;
    }

private:
    void AddSound(const ImMediaData& packet, double time) {
        const CmGenericAudioStreamDataPacket coded(packet.GetDataPointer(), packet.GetDataSize(), SmAttach::OneThread);
        bool more = false;
        mDecoded.Clear();
        mDecoder.Decode(coded, mDecoded, more);
        if (mDecoded.IsEmpty()) return;

        const SmRawAudioFormat format = mDecoded.GetFormat();
        if (time < *mExpectedTime - LargestOverlap) {
            mDecoded.SkipBytes(GetLeadingSize(mDecoded, ToSamples(*mExpectedTime - time, format)));
            if (mDecoded.IsEmpty()) return;
        }
        Queue(mDecoded);
        *mExpectedTime += ToMilliseconds(CountSamples(mDecoded), format);
        mSourceFormat = format;
    }

    void Queue(const CmRawAudioData& sound) {
        mResampler.Resample(sound, mResampled);
        if (mResampled.IsEmpty()) return;
        if (mRuns.empty() || mRuns.back().GetEnd() != mPosition)
            mRuns.push_back({mPosition, CmRawAudioData(mMixFormat)});
        SmRun& run = mRuns.back();
        run.audio.Compact();
        run.audio.Concatenate(mResampled);
        mPosition = run.GetEnd();
    }

    void FlushResampler() {
        if (mSourceFormat.IsComplete()) Queue(CmRawAudioData(mSourceFormat));
        mResampler.Reset();
    }

    const SmRawAudioFormat mMixFormat;
    CmGenericAudioDecoder mDecoder;
    CmGenericAudioResampler mResampler;
    CmRawAudioData mDecoded, mResampled;  // They are members so that their buffers are reused.
    SmRawAudioFormat mSourceFormat;       // The latest packet's.
    std::optional<double> mExpectedTime;  // The end of all sound so far, including what the resampler holds back.
    std::int64_t mPosition = std::numeric_limits<std::int64_t>::min();  // Where the resampler's next sample belongs.
    std::deque<SmRun> mRuns;
    bool mHasEnded = false;
    bool mIsFailing = false;
};

CmAudioTrackMixer::CmAudioTrackMixer(const std::vector<CmAudioSource>& sources, std::uint64_t trackNumber) {
    mEntry.number = trackNumber;
    mEntry.identifier = CmAudioSource::FirstIdentifier + sources.size();
    mEntry.isDefault = true;
    SmRawAudioFormat& format = mEntry.format;
    format.bitsPerSample = 8;
    for (const CmAudioSource& source : sources) {
        format.channels = std::max(format.channels, source.GetFormat().channels);
        format.samplingRate = std::max(format.samplingRate, source.GetFormat().samplingRate);
        if (source.GetFormat().bitsPerSample > 8) format.bitsPerSample = 16;  // The most that the mixer supports.
    }
    while (mInputs.size() < sources.size()) mInputs.push_back(std::make_unique<CmInput>(format));
}

CmAudioTrackMixer::~CmAudioTrackMixer() = default;

void CmAudioTrackMixer::Feed(const ImData* item, std::size_t source) {
    CmInput& input = *mInputs[source];
    if (item == nullptr) input.End();
    if (input.HasEnded()) return;
    const bool isMixed = dynamic_cast<const ImMediaDataVector*>(item) != nullptr;
    for (const ImMediaData* packet : GetMediaPackets(*item)) {
        const auto time = static_cast<double>(packet->GetBeginTimeStamp() - mFileBegin);
        input.Reach(time);
        if (isMixed) input.Add(*packet, time);
    }
}

std::int64_t CmAudioTrackMixer::GetKnownEnd() const {
    std::int64_t end = std::numeric_limits<std::int64_t>::max();
    for (const auto& input : mInputs) end = std::min(end, input->GetKnownEnd());
    return end;
}

std::optional<std::int64_t> CmAudioTrackMixer::GetNextStart() const {
    std::int64_t start = GetKnownEnd();
    bool hasSound = false;
    for (const auto& input : mInputs) {
        const SmRun* const run = input->GetFirstRun();
        if (run == nullptr || run->start >= start) continue;
        start = run->start;
        hasSound = true;
    }
    return hasSound ? std::optional(start) : std::nullopt;
}

std::optional<std::int64_t> CmAudioTrackMixer::GetNextTime() const {
    const auto start = GetNextStart();
    if (!start) return std::nullopt;
    return mFileBegin + std::llround(ToMilliseconds(*start, mEntry.format));
}

CmAudioTrackMixer::SmRun CmAudioTrackMixer::MixNext(std::int64_t start) {
    const std::int64_t end = GetKnownEnd();
    std::vector<CmSharedRawAudio> parts;
    for (const auto& input : mInputs) parts.push_back(input->Take(start, end));
    SmRun mixed{start, {}};
    CmGenericAudioMixer().Mix(parts, mixed.audio);
    return mixed;
}

void CmAudioTrackMixer::WriteNext(CmMatroskaSegment& segment) {
    const auto start = GetNextStart();
    if (!start) return;
    SmRun run = MixNext(*start);
    Write(segment, run);
}

void CmAudioTrackMixer::Flush(CmMatroskaSegment& segment, std::int64_t end) {
    for (const auto& input : mInputs) input->End();
    const std::int64_t endPosition = ToSamples(static_cast<double>(end - mFileBegin), mEntry.format);
    for (auto start = GetNextStart(); start && *start < endPosition; start = GetNextStart()) {
        SmRun run = MixNext(*start);
        run.audio.SetSize(GetLeadingSize(run.audio, endPosition - run.start));
        Write(segment, run);
    }
}

void CmAudioTrackMixer::Write(CmMatroskaSegment& segment, SmRun& run) const {
    const SmRawAudioFormat& format = mEntry.format;
    if (run.start < 0) {
        run.audio.SkipBytes(GetLeadingSize(run.audio, ToSamples(LargestStep, format) - run.start));
        run.start = 0;
    }
    const std::int64_t samplesPerBlock = ToSamples(BlockDuration, format);
    std::vector<SmBlock> blocks;
    for (; !run.audio.IsEmpty(); run.start += samplesPerBlock) {
        const CmByteSpan bytes(run.audio.GetData(), GetLeadingSize(run.audio, samplesPerBlock));
        blocks.push_back({.time = std::llround(ToMilliseconds(run.start, format)), .bytes = {{bytes}}});
        run.audio.SkipBytes(bytes.size());
    }
    segment.WriteBlocks(mEntry.number, blocks);
}

}  // namespace NmToolkit
