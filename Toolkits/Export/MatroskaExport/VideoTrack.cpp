/*
 * Finds out the format of a video source, describes it in the track entries of a Matroska file,
 * and sorts the incoming items into blocks for these tracks. SetConfiguration comes first, because
 * the strategy, size and pixel aspect ratio it finds decide both what WriteTrackEntries states and
 * what Open lets through without encoding. Video of that format goes to the main track, and
 * pictures that arrive as JPEG beside it go to a companion track. WriteItem holds items back until
 * the times of their blocks are settled, and EndGroup settles those still open. RemoveUnusedEntry
 * comes last, when it is known which tracks received blocks.
 */
#include "Toolkits/Export/MatroskaExport/VideoTrack.h"

#include <algorithm>
#include <charconv>
#include <iterator>

#include "MediaProcessing/GenericByteData/GenericByteDataHelpers.h"
#include "MediaProcessing/StreamAnalyzer/ParameterSets.h"
#include "MediaProcessing/StreamAnalyzer/StreamAnalyzer.h"
#include "MediaProcessing/VideoCodecCommon/VideoParserError.h"
#include "Toolkits/Framework/Playback/RecordSearch.h"
#include "Toolkits/Processing/Video/VideoDecoderBase.h"

namespace NmToolkit {
namespace {

using namespace NmMediaProcessing;

constexpr std::uint64_t MainTrack = 1, CompanionTrack = 2;
constexpr std::uint64_t DisplayUnitAspectRatio = 3, DisplayUnitUnknown = 4;

CmGenericByteData GetBytes(const ImMediaData& packet) {
    return {packet.GetDataPointer(), packet.GetDataSize(), SmAttach::OneThread};
}

// Returns the first packet of the item, with the parameter sets that belong to it.
CmGenericByteData GetFirstPacket(const SmOpenSource& open, CmVideoReader& reader) {
    const ImMediaData& packet = *GetMediaPackets(*open.item).front();
    const CmByteSpan payload(packet.GetMediaBodyPointer(), packet.GetMediaBodySize());
    CmGenericByteData completed;
    // The reader is asked only for a key frame that lacks its parameter sets. Any other packet, or
    // one the reader cannot complete, is returned as it is. The item must hold at least one
    // packet.
    if (!IsKeyFrame(packet) || !ReadParameterSets(GetVideoCodec(packet), payload).AreMissing() ||
        !reader.GetVideoData(NmTimeStamp::CmTimeStamp(packet.GetBeginTimeStamp()), CmVideoReader::TimeMatch::Exact,
                             /*sequenceStart=*/true, completed))
        return GetBytes(packet);
    (void)open.source->SkipTo(open.item->GetBeginTimeStamp());  // The reader has moved the source.
    return completed;
}

// Moves to the next group of pictures that begins up to that time.
bool MoveToNextGroup(SmOpenSource& open, CmVideoReader& reader, std::int64_t end) {
    // The search starts at the end of the current item, so the current group is not found again.
    // On success `time` is replaced by the beginning of the next group, and a group that begins
    // exactly at `end` still counts.
    NmTimeStamp::CmTimeStamp time(open.item->GetEndTimeStamp());
    reader.SetEnd(end);
    const bool hasNext = reader.GetVideoDataTime(time, CmVideoReader::TimeMatch::After, /*sequenceStart=*/true, time) &&
                         time.GetAsMilliseconds() <= end && open.source->SkipTo(time.GetAsMilliseconds());
    if (hasNext) open.item = open.source->GetNextData();
    // After a failure the item may be the old one, null or something other than video, so callers
    // check it before they use it again.
    return hasNext && open.item && IsVideoRecord(*open.item);
}

std::unique_ptr<ImVideoStrategy> CreateStrategy(const CmRawVideoByteDataAccess& video,
                                                const std::vector<std::uint8_t>& parameterSets) {
    const CmByteSpan payload(video.payload, video.payloadLength);
    switch (video.codec) {
        case SmVideoCodec::H265:
            return std::make_unique<CmH265Strategy>(payload);
        case SmVideoCodec::H264:
            return std::make_unique<CmH264Strategy>(payload);
        case SmVideoCodec::MPEG4:
        case SmVideoCodec::MPEG4ASP:
        case SmVideoCodec::MPEG4SP:
            // Video with this header gets the JPEG strategy below, like a codec without a
            // strategy. Its own format is then not the one that Open lets through, and the film
            // has a single JPEG track.
            if (CmMPEG4Strategy::HasShortVideoHeader(payload)) break;
            return std::make_unique<CmMPEG4Strategy>(payload);
        case SmVideoCodec::MPEG2:
            return std::make_unique<CmMPEG2Strategy>(parameterSets);
        default:
            break;
    }
    return std::make_unique<CmJPEGStrategy>();
}

// Tries several groups of pictures, because the first ones may be damaged.
bool CanDecodeVideo(SmOpenSource open, CmVideoReader& reader, std::int64_t end) {
    constexpr int mostGroups = 10;
    CmGenericVideoDecoder decoder({.lowDelay = true, .surfaceOutput = false});
    for (int group = 0; group < mostGroups; ++group) {
        const auto picture = DecodeKeyFrame(decoder, GetFirstPacket(open, reader));
        if (picture && picture->IsValid()) return true;
        if (!MoveToNextGroup(open, reader, end)) break;
    }
    return false;
}

// Unlike a stream, this does not depend on the host's locale.
std::string FormatRatio(double ratio) {
    constexpr int significantDigits = 14;
    char text[32];
    // The string is built from the two pointers, because to_chars writes no terminating zero. A
    // ratio of 16/11 becomes 1.4545454545455, and 1 becomes 1.
    return {text, std::to_chars(text, std::end(text), ratio, std::chars_format::general, significantDigits).ptr};
}

std::string FormatTime(std::int64_t time) { return NmTimeStamp::CmTimeStamp(time).GetAsRFC3339String(true); }

// Leaves the entry open, so that the caller can add the codec and the video element before it
// calls EndElement.
void BeginVideoEntry(CmMatroskaEmitter& emitter, std::uint64_t track) {
    emitter.BeginTrackEntry();
    emitter.WriteTrackNumber(track);
    emitter.WriteTrackUID("track-" + std::to_string(track));
    emitter.WriteTrackType(SmTrackType::Video);
    emitter.WriteFlagLacing(0);
}

}  // namespace

void CmVideoTrack::SetConfiguration(const std::string& description, std::int64_t spanEnd) {
    constexpr int mostDamagedGroups = 1000;
    mDescription = description;
    // These defaults stay in force if there is no description or no item: a JPEG track of 1 x 1
    // pixels. A width of 1 also serves below as the sign that no size has been found.
    mStrategy = std::make_unique<CmJPEGStrategy>();
    mWidth = mHeight = 1;
    mPixelAspectRatio = 1;
    mFirstTime.reset();
    if (mDescription.empty()) return;

    SmOpenSource probe = mConsumer.OpenSource(mDescription, SmMedia::Video);
    if (!probe.item) return;
    mFirstTime = probe.item->GetBeginTimeStamp();
    mCodec = GetVideoCodec(*GetMediaPackets(*probe.item).front());
    const CmPassedRecords::CmCall call(probe.source->GetPassedRecords());
    CmVideoReader reader(&probe.source->GetToolkit());
    // Only a vector of packets is searched for a format here. For any other item the strategy
    // stays JPEG, and the size has to come from ProbeSize.
    bool isAtVideo = dynamic_cast<const ImMediaDataVector*>(probe.item.get()) != nullptr;
    for (int groups = 0; isAtVideo && groups < mostDamagedGroups; ++groups) {
        if (ReadFormat(GetFirstPacket(probe, reader))) break;
        isAtVideo = MoveToNextGroup(probe, reader, spanEnd);
    }
    if (isAtVideo) ReadUsualFormat(probe, reader, spanEnd);
    // Taken before the probe is moved away below. ProbeSize then measures a picture from the time
    // where the chosen format was read, not from a damaged beginning.
    const std::int64_t formatTime = isAtVideo && probe.item ? probe.item->GetBeginTimeStamp() : *mFirstTime;
    // Video that cannot be decoded can still be copied if it states its size. A decoder would search the whole span for
    // a picture.
    const bool hasSize = mWidth > 1;
    // If a picture can be decoded, ProbeSize replaces the coded size and supplies the aspect
    // ratio. If none can but the size is known, the ratio is reset and the track entry calls its
    // display unit unknown. Without a size, ProbeSize is the last resort.
    if ((isAtVideo && probe.item && CanDecodeVideo(std::move(probe), reader, spanEnd)) || !hasSize)
        ProbeSize(formatTime, spanEnd);
    else
        mPixelAspectRatio.reset();
}

// Returns false and leaves the strategy and its parameter sets as they were if the sets are
// incomplete or the strategy rejects them. Success does not promise a size: ReadCodedSize may have
// left 1 x 1.
bool CmVideoTrack::ReadFormat(const CmGenericByteData& packet) {
    const CmRawVideoByteDataAccess video(packet, /*lenient=*/true, nullptr);
    SmParameterSets parameterSets = ReadParameterSets(video.codec, {video.payload, video.payloadLength});
    if (!parameterSets.areComplete) return false;
    try {
        mStrategy = CreateStrategy(video, parameterSets.content);
        // Moved only after the strategy has been created, since creating it reads the content and
        // may throw. Strategy and parameter sets thus always come from the same packet.
        mParameterSets = std::move(parameterSets.content);
    } catch (const CmVideoParserError&) {
        return false;
    }
    ReadCodedSize(packet);
    return true;
}

// A damaged picture can claim any size, and would give it to the whole film. The second group of pictures confirms the
// format of the first one, or else the first groups vote.
void CmVideoTrack::ReadUsualFormat(SmOpenSource& probe, CmVideoReader& reader, std::int64_t spanEnd) {
    constexpr int mostGroups = 11;
    constexpr std::int64_t longestSample = 60'000;
    struct SmFormat {
        std::string codec;
        std::uint64_t width, height;
        std::int64_t firstTime;
        int groups = 0;
    };
    std::vector<SmFormat> formats;
    // Counts a vote for the format now in the members, so ReadFormat must have succeeded just
    // before. Returns the votes of this format so far.
    const auto count = [&] {
        const auto isCurrent = [&](const SmFormat& format) {
            return format.codec == mStrategy->GetCodecName() && format.width == mWidth && format.height == mHeight;
        };
        auto format = std::ranges::find_if(formats, isCurrent);
        if (format == formats.end())
            format =
                formats.insert(format, {mStrategy->GetCodecName(), mWidth, mHeight, probe.item->GetBeginTimeStamp()});
        return ++format->groups;
    };
    // The first group has been read by the caller and votes here, which is why the loop starts
    // with group 2. If group 2 agrees, the loop ends. With A, B, A the third group brings A to two
    // votes, but the vote goes on up to group 11 or the end of the sample.
    count();
    const std::int64_t end = std::min(spanEnd, probe.item->GetBeginTimeStamp() + longestSample);
    for (int groups = 2; groups <= mostGroups && MoveToNextGroup(probe, reader, end); ++groups)
        if (ReadFormat(GetFirstPacket(probe, reader)) && count() == 2 && groups == 2) break;
    // On a tie the format seen first wins, because formats are stored in the order of their
    // appearance and max_element returns the first maximum.
    const std::int64_t time = std::ranges::max_element(formats, {}, &SmFormat::groups)->firstTime;
    probe.item = probe.source->SkipTo(time) ? probe.source->GetNextData() : nullptr;
    // The members still describe the group read last, which may have lost the vote, so the
    // winner's first group is read again.
    if (probe.item) ReadFormat(GetFirstPacket(probe, reader));
}

void CmVideoTrack::ReadCodedSize(const CmGenericByteData& packet) {
    SmVideoAnalysisResult size;
    // Reset first, so that a packet without a readable size does not inherit the size of an
    // earlier group.
    mWidth = mHeight = 1;
    try {
        if (!CmStreamAnalyzer<SmVideoSizeKeyFrameAnalysisTraits>().Analyze(packet, size)) return;
    } catch (const NmError::CmError&) {  // The packet is damaged, or its codec has no analyzer.
        return;
    }
    if (!size.HasValidSize()) return;
    mWidth = size.width;
    mHeight = size.height;
}

// Measures a decoded picture instead of trusting the stream's headers. If no usable image arrives,
// the size and the aspect ratio keep their values.
void CmVideoTrack::ProbeSize(std::int64_t time, std::int64_t spanEnd) {
    SmOpenSource probe = mConsumer.OpenSource(DescribeChain("<video_decoder search_end_time='" + FormatTime(spanEnd) +
                                                            "'>" + mDescription + "</video_decoder>"),
                                              SmMedia::Video);
    // The decoder chain starts at the first item again, so pictures before the chosen time are
    // skipped.
    if (probe.item && probe.item->GetBeginTimeStamp() < time && probe.source->SkipTo(time))
        probe.item = probe.source->GetNextData();
    const auto* image = dynamic_cast<const ImImage*>(probe.item.get());
    if (image == nullptr || image->GetWidth() == 0 || image->GetHeight() == 0) return;
    mWidth = image->GetWidth();
    mHeight = image->GetHeight();
    mPixelAspectRatio = image->GetPixelAspectRatio();
}

// Pictures that Open has to encode arrive as JPEG. A main track that is JPEG itself can take them,
// and any other needs a second track beside it.
bool CmVideoTrack::HasCompanionTrack() const { return dynamic_cast<const CmJPEGStrategy*>(mStrategy.get()) == nullptr; }

// Returns the first track number that is still free: 1 without video, 2 with a JPEG track alone, 3
// with a companion track. Also clears what remains of an earlier file, so it must run before the
// first WriteItem.
std::uint64_t CmVideoTrack::WriteTrackEntries(CmMatroskaEmitter& emitter) {
    mMainTrackIsUsed = mCompanionTrackIsUsed = false;
    mWaiting.clear();
    mTimes = {};
    mOrder.reset();
    if (const auto codec = mStrategy->GetReorderingCodec()) {
        // Exists only for codecs whose pictures may be stored in another order than they are
        // shown. It reads the parameter sets ahead of the first frame, and the result is ignored
        // because they belong to no block.
        mOrder = NmPlatform::CmPictureOrder::Create(*codec);
        (void)mOrder->Read(mParameterSets);
    }
    if (mDescription.empty()) return MainTrack;

    mMainEntry.begin = emitter.GetPosition();
    BeginVideoEntry(emitter, MainTrack);
    emitter.WriteMinCache(1);
    emitter.WriteCodecID(mStrategy->GetCodecId());
    if (!mStrategy->GetCodecPrivate().empty()) emitter.WriteCodecPrivate(mStrategy->GetCodecPrivate());
    WriteVideoElement(emitter);
    emitter.EndElement();
    mMainEntry.end = emitter.GetPosition();
    if (!HasCompanionTrack()) return MainTrack + 1;

    mCompanionEntry.begin = emitter.GetPosition();
    BeginVideoEntry(emitter, CompanionTrack);
    emitter.WriteCodecID(CmJPEGStrategy().GetCodecId());
    // The range of this element is remembered on its own, because it refers to the main track and
    // has to go if only the main entry is removed.
    mOverlayElement.begin = emitter.GetPosition();
    emitter.WriteTrackOverlay(MainTrack);
    mOverlayElement.end = emitter.GetPosition();
    WriteVideoElement(emitter);
    emitter.EndElement();
    mCompanionEntry.end = emitter.GetPosition();
    return CompanionTrack + 1;
}

void CmVideoTrack::WriteVideoElement(CmMatroskaEmitter& emitter) const {
    emitter.BeginVideo();
    emitter.WritePixelWidth(mWidth);
    emitter.WritePixelHeight(mHeight);
    if (mPixelAspectRatio) {
        // The cast cuts off decimals, so 0.5 is added to round. With 720 x 576 pixels and a ratio
        // of 16/11, 1047.27 becomes 1047, and the height stays 576.
        emitter.WriteDisplayWidth(static_cast<std::uint64_t>(static_cast<double>(mWidth) * *mPixelAspectRatio + 0.5));
        emitter.WriteDisplayHeight(mHeight);
    }
    emitter.WriteDisplayUnit(mPixelAspectRatio ? DisplayUnitAspectRatio : DisplayUnitUnknown);
    emitter.EndElement();
}

// Builds the chain from the inside out: conditional decoder, resize, JPEG encoder. The format and
// size to pass are those of the track entry, so that video copied into the main track fits its
// description. Without a description, source and item are null.
SmOpenSource CmVideoTrack::Open(const SmOptions& options) {
    if (mDescription.empty()) return {};
    const std::string width = std::to_string(mWidth), height = std::to_string(mHeight);
    const std::string decoder =
        "<conditional_video_decoder pass_format='" + (options.forceTranscoding ? "none" : mStrategy->GetCodecName()) +
        "' pass_orientation='upright' pass_width='" + width + "' pass_height='" + height +
        "' removable_masks_lifted='" + (options.removableMasksLifted ? "true" : "false") + "' search_end_time='" +
        FormatTime(options.spanEnd) + "'>" + mDescription + "</conditional_video_decoder>";
    const std::string resize = "<image_filled_resize width='" + width + "' height='" + height +
                               "' pixel_aspect_ratio='" + FormatRatio(mPixelAspectRatio.value_or(1)) +
                               "' non_bitmap_pass_through='true'>" + decoder + "</image_filled_resize>";
    return mConsumer.OpenSource(
        DescribeChain("<jpeg_encoder non_bitmap_pass_through='true' quality='80'>" + resize + "</jpeg_encoder>"),
        SmMedia::Video);
}

// The first packet decides the track for the whole item, which must therefore hold at least one
// packet.
void CmVideoTrack::WriteItem(CmMatroskaSegment& segment, std::unique_ptr<ImData> item, std::int64_t fileBegin) {
    const auto packets = GetMediaPackets(*item);
    const bool isForCompanion = HasCompanionTrack() && GetVideoCodec(*packets.front()) == SmVideoCodec::JPEG;
    const CmJPEGStrategy jpeg;
    const ImVideoStrategy& strategy = isForCompanion ? static_cast<const ImVideoStrategy&>(jpeg) : *mStrategy;

    // Moving the item hands over only its pointer, so the packets collected above stay valid.
    mWaiting.push_back({std::move(item), isForCompanion ? CompanionTrack : MainTrack, {}});
    std::vector<SmBlock>& blocks = mWaiting.back().blocks;
    // With the space reserved, adding a block does not move those already passed to mTimes.
    blocks.reserve(packets.size());
    for (const ImMediaData* packet : packets) {
        const CmByteSpan payload = GetPayload(*packet);
        const bool keyFrame = IsKeyFrame(*packet);
        // An item may begin before the file does. With the file at 10000 and a packet at 9960, the
        // difference of -40 becomes 0.
        blocks.push_back({std::max<std::int64_t>(packet->GetBeginTimeStamp() - fileBegin, 0), keyFrame,
                          strategy.PrepareFrame(payload, keyFrame)});
        mTimes.Add(blocks.back(), mOrder && !isForCompanion ? mOrder->Read(payload) : std::nullopt);
    }
    // Without reordering no later picture can affect these times, so each item closes its own
    // group and does not wait for EndGroup.
    if (!mOrder) mTimes.EndGroup();
    WriteFinishedItems(segment);
}

void CmVideoTrack::EndGroup(CmMatroskaSegment& segment) {
    mTimes.EndGroup();
    WriteFinishedItems(segment);
}

// Writes items from the front, whole and in the order of arrival, as long as the items behind them
// hold at least as many blocks as are open. With items of 3, 2 and 4 blocks and 5 open ones, the
// first is written, since 6 remain, and the second waits, since only 4 would.
void CmVideoTrack::WriteFinishedItems(CmMatroskaSegment& segment) {
    std::size_t blocks = 0;
    for (const SmWaitingItem& waiting : mWaiting) blocks += waiting.blocks.size();
    while (!mWaiting.empty()) {
        const SmWaitingItem& first = mWaiting.front();
        blocks -= first.blocks.size();
        if (blocks < mTimes.CountOpenBlocks()) break;
        segment.WriteBlocks(first.track, first.blocks);
        (first.track == CompanionTrack ? mCompanionTrackIsUsed : mMainTrackIsUsed) = true;
        mWaiting.pop_front();
    }
}

// Throws if the source had an item that begins within the span, the end included. A source that
// was empty, or that begins later, passes.
void CmVideoTrack::RequireNoVideo(std::int64_t spanEnd) const {
    if (mFirstTime && *mFirstTime <= spanEnd) ThrowUndecodable(mCodec);
}

// Call it after the last item has been written, because an item still waiting has not yet marked
// its track as used. If neither track was used, the main entry stays.
void CmVideoTrack::RemoveUnusedEntry(CmMatroskaEmitter& emitter) const {
    if (!HasCompanionTrack() || (mMainTrackIsUsed && mCompanionTrackIsUsed)) return;
    const std::uint64_t end = emitter.GetPosition();
    const auto remove = [&emitter](const SmFileRange& range) {
        emitter.SetPosition(range.begin);
        // The void element covers the old byte range, so whatever follows the entry keeps its
        // position.
        emitter.WriteVoid(range.end - range.begin);
    };
    if (mCompanionTrackIsUsed) {
        remove(mMainEntry);
        remove(mOverlayElement);
    } else {
        remove(mCompanionEntry);
    }
    // Returns to where the emitter stood, so that later output does not overwrite the blocks.
    emitter.SetPosition(end);
}

}  // namespace NmToolkit
