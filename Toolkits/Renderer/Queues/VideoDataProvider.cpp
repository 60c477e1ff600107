/*
 * Finds pictures of a recording by time and decodes them. The searches for times ask only the
 * reader, while GetFrame and DecodeAhead go through the decoder, which fetches its packets from
 * CmDecoderInput. That class notes on a packet its place in its group, and GetFrame takes this
 * back from the notes of the decoded surface, so that the picture can be decoded again for a
 * snapshot. Reset clears the reader, the groups and the decoder together.
 */
#include "Toolkits/Renderer/Queues/VideoDataProvider.h"

#include <algorithm>
#include <utility>

#include "MediaProcessing/GenericByteData/RisingTime.h"
#include "Toolkits/Framework/Errors/ToolkitErrors.h"
#include "Toolkits/Renderer/Common/Timer.h"

namespace NmToolkit {

using namespace NmMediaProcessing;
using NmTimeStamp::CmTimeStamp;

namespace {

// A picture and the B pictures shown before it, of which no decoder holds back more than 16. Longer runs have another
// cause, such as a clock that was set back.
constexpr std::int64_t LongestRun = 17;

}  // namespace

// Sorts the packets that the decoder reads into groups, from which a snapshot decodes the same.
class CmVideoDataProvider::CmDecoderInput final : public ImVideoDataAccess {
public:
    explicit CmDecoderInput(CmVideoReader& reader) : mReader(reader) {}

    void Reset() override {
        mReader.Reset();
        mGroups = {};
    }
    bool GetVideoData(const CmTimeStamp& time, TimeMatch match, bool sequenceStart,
                      CmGenericByteData& packet) override {
        if (!mReader.GetVideoData(time, match, sequenceStart, packet)) return false;
        const auto notes = std::dynamic_pointer_cast<const SmItemNotes>(packet.GetNotes());
        // A group that was decoded before another one is of no use to this one.
        if (notes->packet.GetBeginTimeStamp() != mNextTime) mGroups = {};
        mTime = notes->packet.GetBeginTimeStamp();
        // Continuity has to be shown anew for each packet. After the packet at 1000, a search that
        // finds 1040 as its successor sets mNextTime to 1040. Reading 1040 then keeps the groups,
        // while reading 2000, or any packet without such a search, starts them afresh.
        mNextTime.reset();
        // Without a place the packet keeps the reader's notes, and GetFrame fills in only the time
        // and the mask.
        if (auto place = mGroups.Add(notes, packet))
            packet.SetNotes(std::make_shared<SmCodedNotes>(*notes, std::move(*place)));
        return true;
    }
    bool HasVideoData(const CmTimeStamp& time, TimeMatch match, bool sequenceStart) override {
        return mReader.HasVideoData(time, match, sequenceStart);
    }
    bool GetVideoDataTime(const CmTimeStamp& time, TimeMatch match, bool sequenceStart, CmTimeStamp& found) override {
        const bool isFound = mReader.GetVideoDataTime(time, match, sequenceStart, found);
        // The decoder asks which packet follows the one that it has read.
        if (isFound && match == TimeMatch::After && !sequenceStart && time.GetAsMilliseconds() == mTime)
            mNextTime = found.GetAsMilliseconds();
        return isFound;
    }

private:
    CmVideoReader& mReader;
    CmGOPBuffer mGroups;
    std::optional<std::int64_t> mTime, mNextTime;  // Of the packet that was read last, and the one that follows it.
};

CmVideoDataProvider::CmVideoDataProvider(ImPlaybackCache& cache)
    : mCache(cache),
      mReader(&cache),
      mInput(std::make_unique<CmDecoderInput>(mReader)),
      mDecoder(std::make_unique<CmRandomAccessVideoDecoder>()) {
    mDecoder->SetDataAccess(mInput.get());
}

// Defined here because deleting mInput needs the complete CmDecoderInput, which the header only
// declares.
CmVideoDataProvider::~CmVideoDataProvider() = default;

void CmVideoDataProvider::SetDecoderConfiguration(const SmVideoDecoderConfiguration& configuration) {
    if (configuration != mDecoder->GetConfiguration()) mDecoder->SetConfiguration(configuration);
}

void CmVideoDataProvider::RecreateDecoder() {
    auto decoder = std::make_unique<CmRandomAccessVideoDecoder>();
    // The new decoder is set up completely before it replaces the old one, so an error on the way
    // leaves the old one in use.
    decoder->SetConfiguration(mDecoder->GetConfiguration());
    decoder->SetDataAccess(mInput.get());
    mDecoder = std::move(decoder);
}

void CmVideoDataProvider::CheckCodecChange() {
    const std::uint32_t codec = mDecoder->GetCodec(), previous = std::exchange(mLastCodec, codec);
    // The first call has nothing to compare with and only records the codec. A later change, such
    // as from H264 to H265, replaces the decoder.
    if (previous != SmVideoCodec::None && previous != codec) RecreateDecoder();
}

void CmVideoDataProvider::Invalidate(std::int64_t time1, std::int64_t time2) {
    mCache.InvalidateTimeRange(time1, time2);
    Reset();
}

void CmVideoDataProvider::Reset() {
    mInput->Reset();  // This also clears the cache.
    mDecoder->Reset();
}

SmRecordedFrame CmVideoDataProvider::GetFrame(std::int64_t time, TimeMatch match,
                                              const std::function<bool()>& isInterrupted) {
    SmRecordedFrame frame;
    bool wasInterrupted = false;
    // An interruption and an unsupported codec both arrive as CmIntegrityError, so the function's
    // last answer is kept to tell them apart.
    mDecoder->SetInterruption([&] { return wasInterrupted = isInterrupted(); });
    try {
        frame.result = mDecoder->GetSurface(ToTimeStamp(time), match, frame.surface);
    } catch (const NmError::CmIntegrityError&) {
        if (wasInterrupted) throw CmBreakError<ImBreakError::Requested>();
        // The codec is not supported.
        frame.result = SmPictureSearch::DecodingFailed;
    }
    if (!frame) return frame;
    if (const auto notes = std::dynamic_pointer_cast<const SmCodedNotes>(frame.surface->GetNotes()))
        frame.coded = notes->coded;
    frame.coded.time = frame.surface->GetTimeStamp().GetAsMilliseconds();
    frame.coded.mask = frame.surface->GetMask();
    return frame;
}

bool CmVideoDataProvider::DecodeAhead(const std::function<bool()>& isInterrupted) {
    try {
        return mDecoder->DecodeAhead(isInterrupted);
    } catch (const NmError::CmIntegrityError&) {  // The codec is not supported.
        return false;
    }
}

std::optional<std::int64_t> CmVideoDataProvider::FindFrameTime(std::int64_t time, TimeMatch match) {
    CmTimeStamp found;
    if (!mReader.GetVideoDataTime(ToTimeStamp(time), match, /*sequenceStart=*/false, found)) return std::nullopt;
    return found.GetAsMilliseconds();
}

std::optional<std::int64_t> CmVideoDataProvider::FindKeyFrameTime(std::int64_t time, TimeMatch match) {
    CmTimeStamp found;
    if (!mReader.GetVideoDataTime(ToTimeStamp(time), match, /*sequenceStart=*/true, found)) return std::nullopt;
    return found.GetAsMilliseconds();
}

CmVideoDataProvider::SmRun CmVideoDataProvider::FindRun(std::int64_t time) {
    // With pictures at 1000, 1040, 1041, 1042 and 1080, a search from 1041 goes back to 1040,
    // since 1000 is not adjacent, and then on to 1042. Both loops stop at a distance of 17. That
    // is 18 pictures, one more than LongestRun, by which FindDueTime recognizes a run that is too
    // long.
    SmRun run{time, time, FindFrameTime(time, TimeMatch::Before)};
    while (run.previous == run.first - 1 && run.last - run.first < LongestRun)
        run.previous = FindFrameTime(--run.first, TimeMatch::Before);
    while (run.last - run.first < LongestRun && FindFrameTime(run.last, TimeMatch::After) == run.last + 1) ++run.last;
    return run;
}

std::int64_t CmVideoDataProvider::FindDueTime(std::int64_t time) {
    const SmRun run = FindRun(time);
    const std::int64_t count = run.last - run.first + 1;
    if (count == 1 || count > LongestRun || !run.previous) return time;
    // For 1041 in the example of FindRun, this passes 1000 as the start of the run before, 1040 as
    // the start of this one, index 1 and count 3.
    return GetShownTime(FindRun(*run.previous).first, run.first, time - run.first, count);
}

std::shared_ptr<const ImData> CmVideoDataProvider::GetCurrentRecord() {
    ImData* data = nullptr;
    mCache.GetData(data);
    // GetData hands over the record, so the pointer made here deletes it. Without a record the
    // result is null.
    return std::unique_ptr<const ImData>(data);
}

std::optional<CmVideoDataProvider::SmRecordTimes> CmVideoDataProvider::GetCurrentTimes() {
    const auto record = GetCurrentRecord();
    if (!record) return std::nullopt;
    return SmRecordTimes{record->GetBeginTimeStamp(), record->GetEndTimeStamp()};
}

bool CmVideoDataProvider::HasGapAt(std::int64_t time) {
    constexpr std::int64_t framesInGap = 4, shortestThreshold = 2000, longestThreshold = 59'000;
    const auto before = FindFrameTime(time, TimeMatch::AtOrBefore);
    const auto after = before ? FindFrameTime(time, TimeMatch::AtOrAfter) : std::nullopt;
    // At the exact time of a picture both searches find that picture, so the distance is 0. Before
    // the first picture and after the last there is no gap either.
    if (!after || *after - *before <= shortestThreshold) return false;
    const auto earlier = FindFrameTime(*before, TimeMatch::Before), later = FindFrameTime(*after, TimeMatch::After);
    // A slow camera has long intervals without a gap.
    const std::int64_t interval = std::max(earlier ? *before - *earlier : 0, later ? *later - *after : 0);
    // With 40 ms between pictures, 3 s without one is a gap, as it exceeds both 2000 and 160. At
    // 10 s between pictures the limit is 40 s, and from 14.75 s on it stays at 59 s. Without
    // neighbours the interval is 0, and the 2 s decide alone.
    return *after - *before > std::min(interval * framesInGap, longestThreshold);
}

}  // namespace NmToolkit
