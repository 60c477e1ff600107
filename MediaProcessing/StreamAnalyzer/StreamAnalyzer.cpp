/*
 * Answers questions about a stream by comparing each packet with what was kept of earlier ones. An
 * item is first reduced to one packet, which its type then sends to the matching branch. The
 * sequence analyzer compares times and numbers and then stores those of the packet, even if it was
 * out of order, so the result depends on the order of calls. The attributes analyzer runs a
 * sequence analyzer of its own first, to learn whether a packet continues the group whose
 * attributes it remembers.
 */
#include "MediaProcessing/StreamAnalyzer/StreamAnalyzer.h"

#include <algorithm>
#include <initializer_list>

#include "MediaProcessing/GenericByteData/GenericByteDataHelpers.h"
#include "MediaProcessing/GenericByteData/GenericByteDataMultiPacket.h"
#include "MediaProcessing/StreamAnalyzer/CodecTable.h"

namespace NmMediaProcessing {
namespace {

using NmTimeStamp::CmTimeStamp;
using Type = SmPacketType;

// The time used where the data has none, as for a bare JPEG image.
constexpr CmTimeStamp NoTime;

// A typed view of bytes that belong to the item. It owns nothing, so it must not be used after the
// item is gone. The default type, Multi, stands for "nothing to analyze".
struct SmPacketBytes {
    template <class Packet>
    Packet As() const {
        // The caller must have tested the type first; nothing here checks that Packet suits the
        // bytes.
        return Packet(data, length, SmAttach::OneThread);
    }

    void* data = nullptr;
    std::uint64_t length = 0;
    std::uint32_t type = Type::Multi;
};

// Returns the item itself, or the packet to analyze if the item is a multi packet: the first packet of the first type
// in `preferredTypes` that it contains. If there is no such packet, or its header is cut short, the type is Multi.
SmPacketBytes Select(const CmGenericByteData& item, std::initializer_list<std::uint32_t> preferredTypes) {
    SmPacketBytes packet;
    packet.data = item.GetData(packet.length, packet.type);
    if (packet.type == Type::Multi) {
        const auto multi = packet.As<CmGenericByteDataMultiPacket>();
        for (const std::uint32_t type : preferredTypes) {
            // If no type matches, the type remains Multi, which the analyzers below refuse.
            if (!multi.FindPacket(type, 0, packet.data, packet.length)) continue;
            packet.type = type;
            break;
        }
    }
    // The stream header check is for types other than blocks. A header that fails it is replaced
    // by the default, Multi.
    return Type::IsBlock(packet.type) || SmStreamPacketHeader(packet.data, packet.length).IsValid() ? packet
                                                                                                    : SmPacketBytes();
}

// Merges the field modes if the two sets of attributes can belong to one group of pictures.
bool MergeAttributes(const SmVideoStreamAttributes& last, SmVideoStreamAttributes& next) {
    // For interlaced video the merged field mode is written to `next`, which Compare stores, so
    // later packets of the group are compared with the merged mode. For other video the field
    // modes are not compared here.
    return next.codec == last.codec && next.orientation == last.orientation && next.interlaced == last.interlaced &&
           next.topFieldFirst == last.topFieldFirst &&
           (!next.interlaced || MergeFieldMode(last.fieldMode, next.fieldMode, next.fieldMode));
}

}  // namespace

bool CmVideoSizeSpecificAnalyzer::Analyze(const CmGenericByteData& item, SmVideoAnalysisResult& result) {
    const CmRawVideoByteDataAccess video(item, /*lenient=*/true, &NoTime);
    return video.IsValid() && video.codec != SmVideoCodec::None &&
           AnalyzeRawData(video.codec, video.payload, video.payloadLength, result);
}

bool CmVideoSizeSpecificAnalyzer::AnalyzeRawData(std::uint32_t codec, const std::uint8_t* data, std::uint64_t size,
                                                 SmVideoAnalysisResult& result) {
    // The analyzer is kept while the codec stays the same. The codec is stored after the creation,
    // so if that throws, the old analyzer and codec still match.
    if (!mAnalyzer || codec != mCodec) {
        mAnalyzer = CreateVideoAnalyzer(codec);
        mCodec = codec;
    }
    return mAnalyzer->Analyze(data, size, result);
}

bool CmByteDataSequenceSpecificAnalyzer::Analyze(const CmGenericByteData& item, SmSequenceAnalysisResult& result) {
    const SmPacketBytes packet = Select(item, {Type::AudioStream, Type::VideoStream, Type::MetaDataStream});
    // The stored times and number are left alone here, so the next packet is compared with the one
    // before the image.
    if (packet.type == Type::PlainJPEG) {
        result = {SmSequenceState::LegacyData, true};
    } else if (Type::IsBlock(packet.type)) {
        result = {AnalyzeBlock(packet.As<CmGenericVideoByteDataBlock>()), true};
    } else if (packet.type == Type::AudioStream) {
        result = {AnalyzeAudio(packet.As<CmGenericAudioStreamDataPacket>()), true};
    } else if (packet.type == Type::MetaDataStream) {
        result = {AnalyzeMetadata(packet.As<CmGenericMetaDataStreamPacket>()), true};
    } else if (packet.type == Type::VideoStream) {
        result = AnalyzeVideoPacket(packet.As<CmGenericVideoStreamDataPacket>());
    } else {
        return false;
    }
    return true;
}

SmSequenceState CmByteDataSequenceSpecificAnalyzer::AnalyzeAudio(const CmGenericAudioStreamDataPacket& packet) {
    // None admits the first packet. The throw comes before any member changes, so the analyzer can
    // go on with its former kind.
    if (mLastKind != SmKind::AudioPacket && mLastKind != SmKind::None)
        NM_THROW(NmError::CmIntegrityError, "Cannot analyze audio packets after other types of Generic Byte Data",
                 NmError::CmIntegrityErrorCode::Unexpected);
    return AnalyzeInstant(SmKind::AudioPacket, packet.GetTimeStamp(), packet.GetSequenceNumber());
}

SmSequenceState CmByteDataSequenceSpecificAnalyzer::AnalyzeMetadata(const CmGenericMetaDataStreamPacket& packet) {
    if (mLastKind != SmKind::MetadataPacket && mLastKind != SmKind::None)
        NM_THROW(NmError::CmIntegrityError, "Cannot analyze metadata packets after other types of Generic Byte Data",
                 NmError::CmIntegrityErrorCode::Unexpected);
    return AnalyzeInstant(SmKind::MetadataPacket, packet.GetTimeStamp(), packet.GetSequenceNumber());
}

// Shared by audio and metadata, whose packets have one time each. The time must rise strictly: a
// repeated time is a TimeWarp, and that hides a number gap.
SmSequenceState CmByteDataSequenceSpecificAnalyzer::AnalyzeInstant(SmKind kind, const CmTimeStamp& time,
                                                                   std::uint16_t number) {
    SmSequenceState state = SmSequenceState::InOrder;
    if (time <= mLastEnd)
        state = SmSequenceState::TimeWarp;
    else if (mLastKind != SmKind::None && !IsNextNumber(number))
        state = SmSequenceState::NumberGap;
    // The new time is taken even after a TimeWarp, so the comparison restarts from there: with
    // consecutive numbers, the times 10, 5, 6 give InOrder, TimeWarp, InOrder.
    mLastBegin = mLastEnd = time;
    mLastNumber = number;
    mMayTouch = false;
    mLastKind = kind;
    return state;
}

SmSequenceState CmByteDataSequenceSpecificAnalyzer::AnalyzeBlock(const CmGenericVideoByteDataBlock& block) {
    if (mLastKind == SmKind::AudioPacket)
        NM_THROW(NmError::CmIntegrityError, "Cannot analyze video blocks after audio packets!",
                 NmError::CmIntegrityErrorCode::Unexpected);
    const CmTimeStamp begin = block.GetBeginTimeStamp(), end = block.GetEndTimeStamp();
    // After a block from 10 to 20, one that begins at 20 is in order if the end was exclusive, and
    // a TimeWarp if it was inclusive. It must also begin later than the last one began.
    const bool follows = begin > mLastBegin && (begin > mLastEnd || (begin == mLastEnd && mMayTouch));
    mLastBegin = begin;
    mLastEnd = end;
    // Blocks have no number. This zero is not compared with anything, since a video packet checks
    // numbers only after another video packet.
    mLastNumber = 0;
    mMayTouch = begin != end && block.IsEndTimeStampExclusive();
    mLastKind = SmKind::VideoBlock;
    // A block with invalid timing is also reported as a TimeWarp, though its times have been
    // stored by now.
    return follows && block.HasValidTiming() ? SmSequenceState::InOrder : SmSequenceState::TimeWarp;
}

SmSequenceAnalysisResult CmByteDataSequenceSpecificAnalyzer::AnalyzeVideoPacket(
    const CmGenericVideoStreamDataPacket& packet) {
    return {FindVideoState(packet), packet.IsKeyFrame()};
}

// A packet's begin time is that of its key frame, and its end time is its own. Within a group, the end times may repeat
// and fall, as those of B pictures do.
SmSequenceState CmByteDataSequenceSpecificAnalyzer::FindVideoState(const CmGenericVideoStreamDataPacket& packet) {
    if (mLastKind == SmKind::AudioPacket)
        NM_THROW(NmError::CmIntegrityError, "Cannot analyze video packets after audio packets!",
                 NmError::CmIntegrityErrorCode::Unexpected);
    const CmTimeStamp begin = packet.GetBeginTimeStamp(), end = packet.GetEndTimeStamp();
    const bool followsPacket = mLastKind == SmKind::VideoPacket;
    // The begin time identifies the group, so a non-key frame belongs to the current one if it
    // names the same key frame time.
    const bool continuesGroup = followsPacket && !packet.IsKeyFrame() && begin == mLastBegin;
    SmSequenceState state = SmSequenceState::InOrder;
    // Outside the current group, time must move forward, for key frames too.
    if (!continuesGroup && end <= mLastEnd)
        state = SmSequenceState::TimeWarp;
    else if (!continuesGroup && !packet.IsKeyFrame())
        state = end < begin || begin <= mLastBegin ? SmSequenceState::TimeWarp : SmSequenceState::KeyFrameLost;
    else if (followsPacket && !IsNextNumber(packet.GetSequenceNumber()))
        state = SmSequenceState::NumberGap;
    // A lost group does not change the begin time, so its later frames do not pass as continuing a
    // group; the next key frame ends this.
    if (packet.IsKeyFrame()) mLastBegin = begin;
    // Within a group the latest end is kept. With end times 10, 40, 20, 30, the next key frame
    // must come after 40, not just after 30. Outside a group the new end replaces the old one,
    // even if it is earlier.
    mLastEnd = continuesGroup ? std::max(mLastEnd, end) : end;
    mLastNumber = packet.GetSequenceNumber();
    mMayTouch = false;
    mLastKind = SmKind::VideoPacket;
    return state;
}

bool CmVideoStreamAttributesSpecificAnalyzer::Analyze(const CmGenericByteData& item,
                                                      SmVideoStreamAttributesAnalysisResult& result) {
    const SmPacketBytes packet = Select(item, {Type::VideoStream});
    const bool isBlock = Type::IsBlock(packet.type);
    if (!isBlock && packet.type != Type::VideoStream) return false;

    // These values stand for a block, which is not put through the sequence analyzer and may
    // differ from whatever came before it.
    SmSequenceAnalysisResult sequence{SmSequenceState::InOrder, true};
    if (isBlock)
        mSequence = {};
    else
        mSequence.Analyze(packet.As<CmGenericByteData>(), sequence);
    // A key frame that goes back in time is accepted, because it starts a new group and is not
    // compared with the old one.
    if (!sequence.sync && sequence.state == SmSequenceState::TimeWarp) {
        *this = {};
        return false;
    }
    // A non-key frame after a number gap is still compared, since it belongs to the same group.
    // One whose key frame was lost is not, as the remembered attributes are those of another
    // group.
    return Compare(item, !sequence.sync && sequence.state != SmSequenceState::KeyFrameLost, result);
}

bool CmVideoStreamAttributesSpecificAnalyzer::Compare(const CmGenericByteData& item, bool continuesGroup,
                                                      SmVideoStreamAttributesAnalysisResult& result) {
    const CmRawVideoByteDataAccess video(item, /*lenient=*/false, &NoTime);
    if (!video.IsValid()) {
        *this = {};
        return false;
    }
    result = {{video.codec, video.interlaced, video.topFieldFirst, video.fieldMode, video.orientationCode}};
    // This is tested first, so a packet that is inconsistent in itself is not also compared with
    // the last one.
    if (!result.interlaced && (result.topFieldFirst || result.fieldMode != SmFieldMode::InterleavedFrame))
        result.state = SmAttributesState::Inconsistent;
    else if (continuesGroup && !MergeAttributes(mLast, result))
        result.state = SmAttributesState::ChangedOnNonKeyFrame;
    // Copies the attributes without the state. After a change the new values become the reference,
    // so following packets that match them are Unchanged.
    mLast = result;
    return true;
}

bool CmByteDataHeaderSpecificAnalyzer::Analyze(const CmGenericByteData& item, SmByteDataHeaderAnalysisResult& result) {
    using Frame = SmHeaderFrameKind;
    using Media = SmHeaderMediaKind;
    // If a multi packet holds several kinds, video is preferred here, whereas the sequence
    // analyzer prefers audio.
    const SmPacketBytes packet = Select(item, {Type::VideoStream, Type::AudioStream, Type::MetaDataStream});
    if (packet.type == Type::PlainJPEG) {
        // Images and blocks share one counter. It has 16 bits, so 65535 is followed by 0.
        result = {NoTime, Media::Video, Frame::SingleImageBlock, mNextBlockNumber++, true};
    } else if (Type::IsBlock(packet.type)) {
        const auto block = packet.As<CmGenericVideoByteDataBlock>();
        // Any count other than 1 is reported as Key.
        const Frame frame = block.GetNumberOfImages() == 1 ? Frame::SingleImageBlock : Frame::Key;
        result = {block.GetBeginTimeStamp(), Media::Video, frame, mNextBlockNumber++, true};
    } else if (packet.type == Type::VideoStream) {
        const auto video = packet.As<CmGenericVideoStreamDataPacket>();
        const bool isKey = video.IsKeyFrame();
        // The end time is the picture's own; the begin time is that of its key frame. A picture at
        // 140 whose key frame was at 100 is reported at 140.
        result = {video.GetEndTimeStamp(), Media::Video, isKey ? Frame::Key : Frame::NonKey, video.GetSequenceNumber(),
                  isKey};
    } else if (packet.type == Type::AudioStream) {
        const auto audio = packet.As<CmGenericAudioStreamDataPacket>();
        result = {audio.GetTimeStamp(), Media::Audio, Frame::Key, audio.GetSequenceNumber(), true};
    } else if (packet.type == Type::MetaDataStream) {
        const auto metadata = packet.As<CmGenericMetaDataStreamPacket>();
        result = {metadata.GetTimeStamp(), Media::Metadata, Frame::Key, metadata.GetSequenceNumber(), true};
    } else {
        return false;
    }
    return true;
}

}  // namespace NmMediaProcessing
