/*
 * Follows a video stream item by item and decides where groups begin and end. HandleData unwraps
 * an item and sends it on as a frame, a block or a JPEG image. A frame passes the sequence,
 * attribute and limit checks before Append lets it change the group; blocks and images share
 * InternalHandleBlock. Groups are closed in CreateGOP alone, which then calls OnGroupClosed.
 * Closing also clears the last error, so an error must be set after the group is closed, not
 * before.
 */
#include "MediaProcessing/StreamCollector/VideoGOPTracker.h"

#include <utility>

#include "MediaProcessing/GenericByteData/GenericByteDataMultiPacket.h"
#include "MediaProcessing/GenericByteData/RisingTime.h"
#include "MediaProcessing/StreamAnalyzer/JPEGVideoBlock.h"

namespace NmMediaProcessing {

using NmTimeStamp::CmTimeStamp;
using Code = SmVideoStreamCollectorErrorCode;

bool CmVideoGOPTracker::HandleData(const CmGenericByteData& item) {
    // Taken out whatever the item turns out to be, so a time that was set for one item cannot
    // reach a later one.
    const CmTimeStamp legacyTime = std::exchange(mLegacyTime, CmTimeStamp());
    std::uint64_t length;
    std::uint32_t type;
    void* data = item.GetData(length, type);
    if (type == SmPacketType::PlainJPEG) return HandleJPEG(item, legacyTime);
    if (SmPacketType::IsBlock(type)) return HandleBlock(CmGenericVideoByteDataBlock(data, length, SmAttach::OneThread));
    // On success `data` and `length` describe the packet found inside, which the code below then
    // wraps like a plain one.
    if (type == SmPacketType::Multi &&
        !CmGenericByteDataMultiPacket(data, length, SmAttach::OneThread).FindVideoPacket(data, length))
        return RefuseUnusableData();
    const CmGenericVideoStreamDataPacket packet(data, length, SmAttach::OneThread);
    // A dropped frame counts as handled, so only Refused gives false.
    return packet.IsVideoPacket() ? HandleFrame(packet) != SmFrameHandling::Refused : RefuseUnusableData();
}

SmFrameHandling CmVideoGOPTracker::HandleFrame(const CmGenericVideoStreamDataPacket& packet) {
    if (!packet.IsVideoPacket()) {
        SetDataError("Frame has invalid header and cannot be analyzed");
        return SmFrameHandling::Refused;
    }
    // Analyzed before any check that depends on the group, so the analyzer also sees frames that
    // are later refused or dropped.
    const SmSequenceAnalysisResult sequence = mSequenceAnalyzer.AnalyzeVideoPacket(packet);
    if (!CheckSequence(packet, sequence.state)) return SmFrameHandling::Refused;
    // Tested after CheckSequence, which may just have closed the group.
    if (!sequence.sync && !mIsOpen) {
        SetDataError("A GOP must start with a packet with the sync flag set");
        return SmFrameHandling::Refused;
    }
    SmVideoStreamAttributesAnalysisResult attributes;
    // A sync packet may bring new attributes, because it is not compared as a continuation. Within
    // a group a change ends it, and the frames before the change are kept.
    if (!mAttributesAnalyzer.Compare(packet, /*continuesGroup=*/!sequence.sync, attributes) ||
        attributes.state != SmAttributesState::Unchanged) {
        Flush();
        SetDataError("Invalid video stream attributes detected");
        return SmFrameHandling::Refused;
    }
    // Dropped frames leave the group's end alone, so a flushed group ends by its key frame. The
    // error is cleared because the frame was accepted.
    if (mOptions.keyFramesOnly && !sequence.sync) {
        mLimiter.ResetLastError();
        return SmFrameHandling::Dropped;
    }
    return Append(packet, attributes);
}

// Closes the open group unless the packet continues it. Returns false if the packet is refused.
bool CmVideoGOPTracker::CheckSequence(const CmGenericVideoStreamDataPacket& packet, SmSequenceState state) {
    switch (state) {
        case SmSequenceState::InOrder:
            if (packet.IsKeyFrame()) CloseBefore(packet);
            return true;
        case SmSequenceState::NumberGap:
            // Frames are missing before this key frame, so the old group ends by its own last
            // frame and is not stretched up to the new one. A gap before another frame leaves the
            // group open.
            if (packet.IsKeyFrame()) Flush();
            return true;
        case SmSequenceState::TimeWarp:
            Flush();
            mLimiter.SetLastError({NM_LOCATION, "Skipping frame due to time warp", Code::TimeWarp});
            return false;
        case SmSequenceState::KeyFrameLost:
            // The open group can still end where the lost key frame's group begins. Later frames
            // of that group find nothing open and get the other message.
            if (mIsOpen) {
                CloseBefore(packet);
                SetDataError("Skipping rest of synchronization sequence due to synchronization point loss");
            } else {
                SetDataError("Cannot add non-synchronization frame at this point");
            }
            return false;
        default:
            NM_THROW(NmError::CmIntegrityError, "Invalid sequence analysis result for frame",
                     NmError::CmIntegrityErrorCode::InvalidState);
    }
}

// Closes the open group. Unless the options say otherwise, it ends at the time at which the packet's group begins.
void CmVideoGOPTracker::CloseBefore(const CmGenericVideoStreamDataPacket& packet) {
    if (mOptions.endAtLastFrame)
        Flush();
    else
        CreateGOP(packet.GetBeginTimeStamp(), SmEndTime::Exclusive);
}

SmFrameHandling CmVideoGOPTracker::Append(const CmGenericVideoStreamDataPacket& packet,
                                          const SmVideoStreamAttributes& attributes) {
    CmTimeStamp time = packet.GetEndTimeStamp();
    // A key frame is exempt, since `mGroup.end` still belongs to the group before it.
    if (!packet.IsKeyFrame()) time = GetRisingTime(time, mGroup.end);
    if (!mLimiter.UpdateAndCheckLimits(packet.GetPayloadLength(), time)) {
        // Copied because Flush clears the error that the pointer refers to. It is put back
        // afterwards so that the caller sees the reason.
        const CmVideoStreamCollectorError error = *mLimiter.GetLastError();
        Flush();
        mLimiter.SetLastError(error);
        return SmFrameHandling::Refused;
    }
    if (packet.IsKeyFrame()) {
        if (!AnalyzeGOPSize(packet)) {
            SetDataError("Invalid video stream size analysis result");
            return SmFrameHandling::Refused;
        }
        // A group begins at the end time stamp of its key frame, the same stamp that places the
        // other frames.
        mGroup.begin = time;
    }
    // Called before the group is marked open, so a key frame whose hook throws opens no group.
    OnFrameAppended(packet);
    mGroup.attributes = attributes;
    mGroup.end = time;
    mIsOpen = true;
    return SmFrameHandling::Appended;
}

bool CmVideoGOPTracker::HandleBlock(const CmGenericVideoByteDataBlock& block) {
    if (!InternalHandleBlock(block, block.GetPayloadLength())) return false;
    OnBlockTaken(block);
    return true;
}

// The checks need only a block header, so just the first bytes of the image are wrapped.
bool CmVideoGOPTracker::HandleJPEG(const CmGenericByteData& image, const CmTimeStamp& time) {
    CmGenericVideoByteDataBlock header(/*releaseOnDestruction=*/true);
    if (!CreateJPEGVideoBlock(image.GetData(), SmPacketLength::SmallestHeader, header, time, SmJPEGSize::LeaveZero))
        return RefuseUnusableData();
    // The limits still apply to the length of the whole image, not to the few wrapped bytes.
    return InternalHandleBlock(header, image.GetLength());
}

bool CmVideoGOPTracker::InternalHandleBlock(const CmGenericVideoByteDataBlock& header, std::uint64_t payloadLength) {
    if (header.IsEmpty()) {
        SetDataError("Empty block passed to Stream Collector");
        return false;
    }
    SmSequenceAnalysisResult sequence;
    if (!header.IsBlock() || !mSequenceAnalyzer.Analyze(header, sequence)) {
        SetDataError("Block has invalid header and cannot be analyzed");
        return false;
    }
    // Comes after the header checks, so an unreadable block leaves the open group as it was, while
    // one refused for its time or as legacy data still closes it.
    Flush();
    if (sequence.state == SmSequenceState::LegacyData) {
        SetDataError("Legacy data is skipped");
        return false;
    }
    if (sequence.state != SmSequenceState::InOrder) {
        mLimiter.SetLastError({NM_LOCATION, "Skipping block due to time warp", Code::TimeWarp});
        return false;
    }
    if (!mLimiter.CheckBlockLimits(header, payloadLength)) return false;
    mWasBlockTaken = true;
    return true;
}

// With an exclusive end, a last frame at 180 gives 181, so that frame still lies inside the group.
// Without an open group only the counts and the error are reset.
void CmVideoGOPTracker::Flush() {
    if (mOptions.endAtLastFrame)
        CreateGOP(mGroup.end, SmEndTime::Inclusive);
    else
        CreateGOP(mGroup.end + NmTimeStamp::CmTimeSpan::FromMilliseconds(1), SmEndTime::Exclusive);
}

void CmVideoGOPTracker::CreateGOP(const CmTimeStamp& end, SmEndTime kind) {
    mLimiter.ResetCounts();
    // Marked closed before the hook runs, so a hook that throws cannot have the same group
    // reported twice.
    if (!std::exchange(mIsOpen, false)) return;
    mWasGroupClosed = true;
    OnGroupClosed({mGroup.attributes, mGroup.begin, end, kind});
}

// The open group is dropped without a call to OnGroupClosed. `mGroup` can stay as it is, because
// the next key frame overwrites it.
void CmVideoGOPTracker::Reset() {
    mLegacyTime = CmTimeStamp();
    mLimiter.ResetCounts();
    mSequenceAnalyzer = {};
    mAttributesAnalyzer = {};
    mIsOpen = false;
    ClearFlags();
}

void CmVideoGOPTracker::SetDataError(const std::string& message) {
    mLimiter.SetLastError({NM_LOCATION, message, Code::DataRefused});
}

bool CmVideoGOPTracker::RefuseUnusableData() {
    SetDataError("Error extracting video data from Generic Byte Data");
    return false;
}

}  // namespace NmMediaProcessing
