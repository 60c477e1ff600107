/*
 * Merges pictures, sound and a mix of the microphones into one Matroska segment, in the order of
 * their times. The constructor writes the track entries. Each recording then goes through
 * OpenSources, repeated calls of WriteNext, and EndClusters, and Finish completes the file. A
 * track's slot holds its pending item; writing the item empties the slot, which FetchNext refills
 * with the help of FindItem and AcceptItem. Slots and mixer use recorded times, whereas mFile and
 * mWrittenEnd are delayed times, and mDelay converts between the two.
 */
#include "Toolkits/Export/MatroskaExport/ExportRun.h"

#include <algorithm>
#include <limits>
#include <utility>

#include "MediaProcessing/GenericByteData/GenericByteDataHelpers.h"
#include "Toolkits/Framework/Playback/RecordSearch.h"

namespace NmToolkit {
namespace {

constexpr std::int64_t Never = std::numeric_limits<std::int64_t>::max();
constexpr std::int64_t SampleLength = 5000;
// A file holds whole groups of pictures, so an estimate expects it to be half a second longer than the span.
constexpr std::int64_t ExpectedOverhang = 500;
constexpr std::int64_t UsualInterval = 40;  // Between two pictures.
constexpr std::int64_t LongestLeadInterval = 60'000;

// The first packet speaks for the whole item. An item that is no picture and has no packets
// belongs to neither media, so FindItem passes over it.
bool HasMedia(const ImData& item, SmMedia media) {
    using namespace NmMediaProcessing;
    if (dynamic_cast<const ImImage*>(&item) != nullptr || IsVideoRecord(item)) return media == SmMedia::Video;
    const auto packets = GetMediaPackets(item);
    if (packets.empty()) return false;
    const SmStreamPacketHeader header(packets.front()->GetDataPointer(), packets.front()->GetDataSize());
    return header.dataType == SmPacketType::AudioStream && media == SmMedia::Audio;
}

// An empty slot sorts after every real time, so the searches for the earliest item need no special
// case for a track that has ended.
std::int64_t GetItemTime(const SmOpenSource& open) { return open.item ? open.item->GetBeginTimeStamp() : Never; }

}  // namespace

void FindItem(SmOpenSource& open, bool isAtItem, const SmExportSpan& range, const std::function<bool()>& keepSearching,
              ImSourceConsumer::SmSearch search) {
    constexpr std::int64_t step = 1000, sampleLength = 2000;
    constexpr int mostWithoutTime = 100;
    std::int64_t time = range.begin, sampleBegin = range.begin;
    // The range is tested only after a move. An item of the right media is therefore returned even
    // if it lies beyond the range, and AcceptItem applies the limit.
    for (int withoutTime = 0; isAtItem; isAtItem = isAtItem && time <= range.end) {
        open.item = open.source->GetNextData();
        if (open.item && HasMedia(*open.item, open.media)) return;
        if (!keepSearching()) break;
        if (open.item) time = std::max(time, open.item->GetBeginTimeStamp());
        // After more than two seconds without a match, the search jumps by a tenth of the way
        // covered, but at least by a second: 30 000 ms into the range, it skips 3000 ms.
        if (search == ImSourceConsumer::SmSearch::Quick && time - sampleBegin > sampleLength) {
            sampleBegin = time += std::max(step, (time - range.begin) / 10);
            isAtItem = open.source->SkipTo(time);
        } else if (open.item || ++withoutTime <= mostWithoutTime) {
            isAtItem = open.source->MoveNext();
        } else {  // Only steps of a known length find the end of the range.
            isAtItem = open.source->SkipTo(time += step);
        }
    }
    // The source ended, the range was passed or the search was called off. The caller sees an
    // empty slot in each case.
    open = {};
}

CmExportRun::CmExportRun(CmMatroskaEmitter& emitter, CmVideoTrack& video, std::vector<CmAudioSource>& audio,
                         SmSpan span, SmMode mode, std::function<bool()> shouldContinue)
    : mEmitter(emitter),
      mSegment(emitter),
      mVideoTrack(video),
      mAudioTracks(audio),
      mSpan(span),
      mMode(mode),
      mShouldContinue(std::move(shouldContinue)),
      mFile(span) {
    std::uint64_t number = video.WriteTrackEntries(emitter);
    // The mixed track is numbered before the microphones and is the default in their place. The
    // number is kept because BeginMix builds a new mixer for the same track.
    if (audio.size() > 1) mMixer.emplace(audio, mMixerNumber = number++).WriteTrackEntry(emitter);
    for (CmAudioSource& source : audio) {
        source.SetTrackNumber(number++);
        source.SetDefault(!mMixer);
        source.WriteTrackEntry(emitter);
    }
    mSegment.EndTracks();
}

bool CmExportRun::OpenSources(const CmVideoTrack::SmOptions& options, std::int64_t soundEnd) {
    mAudio.clear();
    mEarlierSoundEnd = std::exchange(mSoundEnd, soundEnd);
    mVideo = mVideoTrack.Open(options);
    if (mVideo.item) AcceptItem(mVideo);
    const bool isFirst = !HasClusters();
    // While the file has no clusters, a recording without pictures is refused before its
    // microphones are opened. A later one may consist of sound alone.
    if (!mVideo.item && isFirst) return false;
    for (CmAudioSource& track : mAudioTracks) AcceptItem(mAudio.emplace_back(track.Open()));
    if (FindNextTime() == Never) return false;
    if (isFirst)
        mFile.begin = mWrittenEnd = std::min(mSpan.begin, GetItemTime(mVideo));
    else
        FollowWritten();
    BeginMix();
    return true;
}

std::int64_t CmExportRun::FindNextTime() const {
    std::int64_t time = GetItemTime(mVideo);
    for (const SmOpenSource& audio : mAudio) time = std::min(time, GetItemTime(audio));
    return time;
}

void CmExportRun::FollowWritten() {
    // This replaces the earlier delay instead of adding to it, because mWrittenEnd is already a
    // delayed time. If the file is written up to 10 000 and the next item was recorded at 7000,
    // the delay is 3040 and the item lands at 10 040. An item from 12 000 needs no delay.
    mDelay = std::max<std::int64_t>(mWrittenEnd + UsualInterval - FindNextTime(), 0);
    mFile.end = std::max(mWrittenEnd, mSpan.end + mDelay);
}

// Runs in the mixer are placed relative to a file begin that may have changed, so a new mixer
// takes over, and mFile and mDelay must be settled before. Anything still queued is lost, which is
// why EndClusters has to precede the next OpenSources. The current items are fed here because
// FetchNext only brings later ones.
void CmExportRun::BeginMix() {
    if (!mMixer) return;
    mMixer.emplace(mAudioTracks, mMixerNumber).SetFileBegin(GetFileBegin());
    for (std::size_t index = 0; index < mAudio.size(); ++index) FeedMixer(index);
}

// The pictures before the span are only there because the others need them. If the camera's clock was set among them,
// the film must not last for as long as that.
void CmExportRun::CloseLead() {
    if (mWrittenEnd < mSpan.begin) {
        // Moving both values alike keeps the times already in the file valid. With a span from 100
        // 000, a file from 89 000 written up to 90 000 and the next item at 100 020, the shift is
        // 9960, and that item lands at 1060 in the file instead of 11 020.
        const std::int64_t shift = std::min(mSpan.begin, FindNextTime()) - UsualInterval - mWrittenEnd;
        mFile.begin += shift;
        mWrittenEnd += shift;
    } else if (mEarlierSoundEnd < mSpan.end) {  // Sound up to there belongs to the recording before this one.
        // Microphones that lag behind are moved on first. Otherwise FollowWritten would take the
        // delay from their old times, and the interval would stay in the file.
        const std::int64_t next = std::min(GetItemTime(mVideo), mEarlierSoundEnd + 1);
        for (SmOpenSource& audio : mAudio) {
            if (GetItemTime(audio) >= next) continue;
            FindItem(audio, audio.source->SkipTo(next), {next, mSpan.end}, mShouldContinue);
            AcceptItem(audio);
        }
    }
    FollowWritten();
    BeginMix();
}

bool CmExportRun::WriteNext() {
    const auto audio = std::min_element(mAudio.begin(), mAudio.end(), [](const auto& first, const auto& second) {
        return GetItemTime(first) < GetItemTime(second);
    });
    const std::int64_t audioTime = audio != mAudio.end() ? GetItemTime(*audio) : Never;
    const std::int64_t mixerTime = mMixer ? mMixer->GetNextTime().value_or(Never) : Never;

    // On equal times, the picture goes first, and the mixer goes before a microphone.
    if (mVideo.item && GetItemTime(mVideo) <= std::min(audioTime, mixerTime)) return WriteVideo();
    if (audioTime < mixerTime) return WriteAudio(static_cast<std::size_t>(audio - mAudio.begin()));
    // Once all items are written, the rest of the mix is left to EndClusters, which cuts it at the end of the file.
    if (!mVideo.item && audioTime == Never) return false;
    // There is a mixer here: without one, mixerTime is Never, and one of the cases above has
    // returned.
    mMixer->WriteNext(mSegment);
    return true;
}

bool CmExportRun::WriteVideo() {
    if (!AddToSample(*mVideo.item, SmTrackType::Video)) return false;
    mVideoEnd = mVideo.item->GetEndTimeStamp();
    // This has to come before WriteItem, which is given the item by move.
    Advance(*mVideo.item);
    mVideoTrack.WriteItem(mSegment, std::move(mVideo.item), GetFileBegin());
    FetchNext(mVideo, mVideoEnd);
    if (mVideo.item && ContinuesGroup(*mVideo.item) && mVideoEnd < mSpan.begin &&
        GetItemTime(mVideo) - mVideoEnd > LongestLeadInterval)
        CloseLead();
    // Decoded pictures may be B pictures too, which then follow each other by a millisecond.
    if (!mVideo.item || (!ContinuesGroup(*mVideo.item) && GetItemTime(mVideo) > mVideoEnd + 1))
        mVideoTrack.EndGroup(mSegment);
    return true;
}

bool CmExportRun::WriteAudio(std::size_t index) {
    const ImData& item = *mAudio[index].item;
    const std::int64_t end = item.GetEndTimeStamp();
    // Sound that ends before the file's time 0 is not written, but the slot still advances and the
    // mixer is still fed.
    if (end >= GetFileBegin()) {
        if (!AddToSample(item, SmTrackType::Audio)) return false;
        mAudioTracks[index].WriteItem(mSegment, item, GetFileBegin());
        Advance(item);
    }
    FetchNext(mAudio[index], end);
    FeedMixer(index);
    return true;
}

void CmExportRun::FetchNext(SmOpenSource& open, std::int64_t end) {
    open.item.reset();
    // An estimate needs nothing that is further away.
    const std::int64_t searchEnd = mMode == SmMode::Estimate ? std::min(mSpan.end, end + 2 * SampleLength) : mSpan.end;
    // Copied first, because FindItem and AcceptItem may clear the whole slot, including openNext.
    // The loop does the same for each further source.
    auto openNext = open.openNext;
    FindItem(open, open.source->MoveNext(), {end, searchEnd}, mShouldContinue);
    AcceptItem(open);
    while (!open.item && openNext && mShouldContinue()) {
        open = openNext();
        openNext = open.openNext;
        // Sound that repeats a time lies beside pictures that have theirs.
        if (open.media == SmMedia::Audio && GetItemTime(open) <= end)
            FindItem(open, open.source->SkipTo(end + 1), {end, searchEnd}, mShouldContinue);
        AcceptItem(open);
    }
}

void CmExportRun::AcceptItem(SmOpenSource& open) const {
    // An item beyond the limit is dropped together with its source and is not checked for
    // permission, as it will not be written.
    if (GetItemTime(open) > (open.media == SmMedia::Audio ? mSoundEnd : mSpan.end))
        open = {};
    else
        RequireExportAllowed(*open.item);
}

void CmExportRun::FeedMixer(std::size_t index) {
    // Null makes the mixer stop waiting for this microphone. That is final until BeginMix replaces
    // the mixer.
    if (mMixer)
        mMixer->Feed(GetItemTime(mAudio[index]) < mFile.end - mDelay ? mAudio[index].item.get() : nullptr, index);
}

bool CmExportRun::AddToSample(const ImData& item, SmTrackType type) {
    const std::int64_t fileBegin = GetFileBegin(), time = item.GetBeginTimeStamp() - fileBegin;
    if (!mSample) mSample = {time, time};
    // A sample ends where a group of pictures begins, so that it has the sound of all its pictures. Sound ends it only
    // in a gap of the video.
    std::int64_t limit = mSample->begin + SampleLength;
    // With a sample from 0 and video up to 7000, sound may begin as late as 12 000, whereas a
    // picture that begins after 5000 ends the sample.
    if (type == SmTrackType::Audio) limit = std::max(limit, mVideoEnd - fileBegin) + SampleLength;
    const bool isComplete = mMode == SmMode::Estimate && time > limit;
    // The item that ends the sample is not written, but the time before it counts: if it begins at
    // 5200, the sample ends at 5199.
    mSample->end = std::max(mSample->end, isComplete ? time - 1 : item.GetEndTimeStamp() - fileBegin);
    return !isComplete;
}

void CmExportRun::Advance(const ImData& item) {
    mWrittenEnd = std::max(mWrittenEnd, item.GetEndTimeStamp() + mDelay);
    mFile.end = std::max(mFile.end, mWrittenEnd);
    const double passed = static_cast<double>(mWrittenEnd + 1 - mFile.begin);
    const double length = static_cast<double>(std::max<std::int64_t>(mFile.end + 1 - mFile.begin, 1));
    // In a file from 0 to 9999 with items up to 4999, 5000 of 10 000 milliseconds give 50. The
    // maximum keeps the percentage from falling when a new delay lengthens the file.
    mProgress = std::max(mProgress, static_cast<std::uint64_t>(std::clamp(passed * 100 / length, 0.0, 100.0)));
}

void CmExportRun::EndClusters() {
    mVideoTrack.EndGroup(mSegment);
    mVideo = {};
    mAudio.clear();
    // The end is converted back to the recording's clock, by which BeginMix set the mixer's file
    // begin.
    if (mMixer) mMixer->Flush(mSegment, mFile.end - mDelay);
}

void CmExportRun::Finish() {
    mSegment.Finish(mFile.end - mFile.begin);
    mVideoTrack.RemoveUnusedEntry(mEmitter);
}

std::uint64_t CmExportRun::EstimateSize() const {
    const auto getLength = [](std::int64_t begin, std::int64_t end) {
        // Both ends count, and the minimum of 1 prevents a division by zero.
        return static_cast<double>(std::max<std::int64_t>(end + 1 - begin, 1));
    };
    const std::int64_t length = mSpan.end - mFile.begin;
    const SmSpan sample = mSample.value_or(SmSpan{0, length});
    const double bytesPerMillisecond =
        static_cast<double>(mEmitter.GetPosition()) / getLength(sample.begin, sample.end);
    // 600 000 bytes for a sample from 0 to 5999 are 100 per millisecond. With a length of 59 999,
    // the overhang makes it 60 500 milliseconds, hence 6 050 000 bytes.
    return static_cast<std::uint64_t>(bytesPerMillisecond * getLength(sample.begin, length + ExpectedOverhang));
}

}  // namespace NmToolkit
