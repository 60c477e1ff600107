#include "Toolkits/Recorder/RecordingBuffer.h"

#include <Ostrakit/PropertyKeys.h>

#include <algorithm>
#include <string>
#include <utility>
#include <vector>

#include "MediaProcessing/GenericByteData/GenericByteDataHelpers.h"
#include "MediaProcessing/GenericByteData/PacketFields.h"
#include "Toolkits/Framework/Data/MediaDataVector.h"
#include "Toolkits/Framework/Data/SharedData.h"
#include "Toolkits/Framework/Properties/Properties.h"

namespace NmToolkit {
namespace {

using namespace NmMediaProcessing;
using SmKind = SmItemReceipt::SmKind;

// A group whose latest picture is older than this counts as complete.
constexpr std::int64_t LongestPause = 60'000;
// Audio may lag behind the video by this much.
constexpr std::int64_t LargestLag = 10'000;

// These two exist once for each recorded picture, so they are made smaller than a CmPropertySet.

// The properties of a recorded item: its own, and the number of its recording sequence.
class CmNumberedProperties final : public CmDataWrappedProperties {
public:
    CmNumberedProperties(std::shared_ptr<const ImData> item, std::int64_t sequenceNumber)
        : CmDataWrappedProperties(nullptr), mItem(std::move(item)), mSequenceNumber(sequenceNumber) {}
    const ImProperty* GetProperty(const std::string& name) const override {
        return name == PropertyKeys::SequenceNumber ? &mSequenceNumber : mItem->GetProperty(name);
    }
    ImData* Clone() const override { return new CmNumberedProperties(mItem, mSequenceNumber.GetValue()); }

private:
    const std::shared_ptr<const ImData> mItem;
    const CmInt64Property mSequenceNumber;
};

class CmMotionProperty final : public ImPropertySet {
public:
    explicit CmMotionProperty(bool hasMotion) : mHasMotion(hasMotion) {}
    bool HasProperty(const std::string& name) const override { return name == PropertyKeys::HasMotion; }
    ImProperty* GetProperty(const std::string& name) const override {
        return HasProperty(name) ? const_cast<CmBooleanProperty*>(&mHasMotion) : nullptr;
    }
    ImPropertySet* Clone() const override { return new CmMotionProperty(mHasMotion.GetValue()); }

private:
    const CmBooleanProperty mHasMotion;
};

std::int64_t AddSaturating(std::int64_t time, std::int64_t span) {
    std::int64_t sum;
    if (__builtin_add_overflow(time, span, &sum)) return span > 0 ? INT64_MAX : INT64_MIN;
    return sum;
}

// The header is set for video and audio.
SmItemReceipt Examine(const ImData& item, SmStreamPacketHeader& header) {
    const auto* const motion = dynamic_cast<const ImBooleanProperty*>(item.GetProperty(PropertyKeys::HasMotion));
    SmItemReceipt receipt;
    receipt.isMotionKnown = motion != nullptr;
    receipt.hasMotion = receipt.isMotionKnown && motion->GetValue();
    if (dynamic_cast<const ImMediaData*>(&item) == nullptr) {
        if (dynamic_cast<const ImOutOfBandData*>(&item) != nullptr)
            receipt.kind = dynamic_cast<const ImEventData*>(&item) != nullptr ? SmKind::Event : SmKind::OutOfBand;
        return receipt;
    }
    // Asking a vector for its bytes could copy all its payloads.
    if (dynamic_cast<const ImMediaDataVector*>(&item) != nullptr) {
        receipt.problem = "The source delivers vectors, but only single packets can be recorded";
        return receipt;
    }
    header = SmStreamPacketHeader(item.GetDataPointer(), item.GetDataSize());
    receipt.packetLength = header.packetLength;
    if (header.IsVideo()) {
        receipt.kind = SmKind::Video;
        receipt.sequenceNumber = ReadNumber<std::uint16_t>(header.packet + SmPacketOffset::StreamSequenceNumber);
    } else if (header.dataType == SmPacketType::AudioStream) {
        receipt.kind = SmKind::Audio;
    } else if (dynamic_cast<const ImImage*>(&item) != nullptr) {
        receipt.problem = "The source delivers decoded pictures, but only encoded ones can be recorded";
    } else if (item.GetDataSize() != 0) {
        receipt.problem =
            "The source delivers metadata or blocks, but only stream packets of video and sound can be recorded";
    }
    return receipt;
}

}  // namespace

SmItemReceipt CmRecordingBuffer::HandleData(std::unique_ptr<ImData> item) {
    SmStreamPacketHeader header;
    SmItemReceipt receipt = Examine(*item, header);
    if (receipt.kind == SmKind::Video) JoinGroup(*item, header, receipt);
    if (receipt.kind == SmKind::Audio) receipt.isRepeated = IsRepeatedSound(header);
    if (receipt.isRepeated) return receipt;
    if (receipt.kind == SmKind::Video && !receipt.isRejected) item = mPictureTimes.Apply(std::move(item), header);
    if (receipt.kind == SmKind::Audio) item = mAudioTimes.Apply(std::move(item), header);
    const std::int64_t time = item->GetBeginTimeStamp();
    // If the clock was set back, the last motion goes with it. Otherwise everything is due until the clock is there
    // again.
    if (receipt.kind == SmKind::Video && !receipt.isRejected && mLastMotionTime && mLatestMediaTime &&
        *mLastMotionTime > AddSaturating(time, LargestLag))
        mLastMotionTime = std::min(time, *mLastMotionTime - (*mLatestMediaTime - time));
    if (receipt.hasMotion) mLastMotionTime = std::max(mLastMotionTime.value_or(INT64_MIN), time);
    switch (receipt.kind) {
        case SmKind::Video:
            if (receipt.isRejected) break;
            if (!HasRoomFor(*item, receipt.packetLength)) FlushGroup();
            Append(std::move(item), receipt);
            break;
        case SmKind::Audio:
        case SmKind::Event:
            FlushGroup();
            Append(std::move(item), receipt);
            FlushGroup();
            break;
        case SmKind::OutOfBand:
            break;
        case SmKind::Unusable:
            receipt.isRejected = true;
            break;
    }
    return receipt;
}

// A source that repeats pictures repeats their sound too, which can begin before the first key frame.
bool CmRecordingBuffer::IsRepeatedSound(const SmStreamPacketHeader& sound) {
    const bool mayBeRepeated = mHistory.IsRepeating() || (mIsInterrupted && mOpenGroup);
    if (mayBeRepeated && mLatestSound && sound.timeStamp <= *mLatestSound) return true;
    mLatestSound = sound.timeStamp;
    return false;
}

void CmRecordingBuffer::JoinGroup(const ImData& picture, const SmStreamPacketHeader& header, SmItemReceipt& receipt) {
    const SmPictureMatch match = mHistory.Find(header);
    receipt.isRepeated = match == SmPictureMatch::Known;
    if (receipt.isRepeated) return;
    if (match == SmPictureMatch::Resumed) mIsInterrupted = false;
    const bool canFollow = header.keyFrame || (match != SmPictureMatch::Skipped && !mIsInterrupted);
    receipt.isRejected = !canFollow || !FindGroup(picture, receipt.problem);
    if (receipt.isRejected) return;
    mIsInterrupted = false;
    mHistory.Add(header, {mOpenGroup, &mOpenGroup->isDropped});
}

// Returns false if the picture belongs to no group.
bool CmRecordingBuffer::FindGroup(const ImData& picture, std::string& problem) {
    auto result = Collect(picture);
    if (!result.accepted) {
        if (mOpenGroup) problem = result.error;
        // A key frame is also refused after the camera's clock was set back. After CloseGroup the collector accepts it.
        CloseGroup();
        result = Collect(picture);
    }
    if (!result.accepted) {
        CloseGroup();
        return false;
    }
    problem.clear();
    if (result.groupBoundary || !mOpenGroup) {
        FlushGroup();
        mOpenGroup = std::make_shared<SmGroup>(SmGroup{.followsInterruption = mIsInterrupted});
    }
    return true;
}

CmGenericStreamCollector::SmResult CmRecordingBuffer::Collect(const ImData& picture) {
    try {
        return mCollector.Collect(picture.GetDataPointer(), picture.GetDataSize());
    } catch (const std::exception& error) {
        CmGenericStreamCollector::SmResult refusal;
        refusal.error = error.what();
        return refusal;
    }
}

void CmRecordingBuffer::Append(std::unique_ptr<ImData> item, const SmItemReceipt& receipt) {
    const std::int64_t begin = item->GetBeginTimeStamp(), end = item->GetEndTimeStamp();
    mCurrent.items.push_back(std::move(item));
    if (mCurrent.items.size() == 1) {
        mCurrent.begin = begin;
        mCurrent.isEvent = receipt.kind == SmKind::Event;
        if (receipt.kind == SmKind::Video) mCurrent.group = mOpenGroup;
    }
    mCurrent.end = end;
    mCurrent.bytes += receipt.packetLength;
    mCurrent.hasMotion |= receipt.hasMotion;
    mCurrent.wasDue = IsDue(mCurrent);
    if (mCurrent.group) mCurrent.group->end = end;

    mConfirmedTime = std::min(std::exchange(mLatestTime, end), end);
    if (!mCurrent.isEvent) {
        mLatestMediaTime = end;
        mIsLatestMediaVideo = receipt.kind == SmKind::Video;
    }
}

void CmRecordingBuffer::FlushGroup() {
    if (mCurrent.items.empty()) return;
    const std::uint64_t number = mFrontNumber + mEntries.size();
    mWaitingBytes += mCurrent.bytes;
    const SmEntry& entry = mEntries.emplace_back(std::move(mCurrent));
    mCurrent = {};
    if (entry.wasDue) mLastDueNumber = number;
    if (!entry.group) return;
    entry.group->lastPart = number;
    if (entry.wasDue) entry.group->lastDuePart = number;
}

void CmRecordingBuffer::Interrupt() {
    FlushGroup();
    mIsInterrupted = true;
}

bool CmRecordingBuffer::HasRoomFor(const ImData& picture, std::uint64_t length) const {
    return mCurrent.items.empty() ||
           (mCurrent.items.size() < MaximumPictures && mCurrent.bytes + length <= MaximumBytes &&
            picture.GetEndTimeStamp() <= AddSaturating(mCurrent.begin, MaximumMilliseconds));
}

// Pictures are then refused until the next key frame.
void CmRecordingBuffer::CloseGroup() {
    FlushGroup();
    mCollector.Reset();
    mOpenGroup.reset();
}

bool CmRecordingBuffer::IsDue(const SmEntry& entry) const {
    return mRules.mode == SmRecordingMode::Always ||
           (mLastMotionTime && entry.begin <= AddSaturating(*mLastMotionTime, mRules.postBuffer));
}

// Returns whether the group has ended without a key frame after it.
bool CmRecordingBuffer::HasExpired(const SmGroup& group) const {
    return mConfirmedTime > AddSaturating(group.end, LongestPause);
}

bool CmRecordingBuffer::MustKeepFront() const {
    const SmEntry& front = mEntries.front();
    return front.wasDue || (front.group && front.group->lastDuePart >= mFrontNumber);
}

// Returns whether the entry is a part of a dropped group or lies between its parts.
bool CmRecordingBuffer::IsFrontAbandoned() const {
    const SmEntry& front = mEntries.front();
    return front.group ? front.group->isDropped : mFrontNumber < mLastDroppedPart && !front.wasDue;
}

bool CmRecordingBuffer::IsFrontOld() const {
    const SmEntry& front = mEntries.front();
    if (MustKeepFront()) return false;
    const bool isGroupKept = front.group && mWaitingBytes <= MaximumWaitingBytes;
    if (isGroupKept && front.group == mOpenGroup && !HasExpired(*front.group)) return false;
    const std::int64_t now = std::min(mEntries.back().end, mConfirmedTime);
    return now > AddSaturating(isGroupKept ? front.group->end : front.end, mRules.preBuffer);
}

// After the camera's clock was set back, or if an item was stamped far ahead, an entry would not become old for a long
// time and would hold up all others.
bool CmRecordingBuffer::IsFrontAhead() const {
    const SmEntry& front = mEntries.front();
    if (MustKeepFront() || IsDue(front)) return false;
    std::int64_t limit =
        AddSaturating(mLatestMediaTime.value_or(mLatestTime), std::max<std::int64_t>(mRules.preBuffer, 0));
    // Audio that lags behind the video does not show that.
    if (front.group && !mIsLatestMediaVideo) limit = AddSaturating(limit, LargestLag);
    return front.begin > limit;
}

void CmRecordingBuffer::WriteBufferedData(const CmWriter& write) {
    while (!mEntries.empty() && (IsFrontAbandoned() || IsFrontOld() || IsFrontAhead())) Drop(TakeFront());
    while (!mEntries.empty()) {
        if (IsFrontAbandoned() || IsFrontAhead())
            Drop(TakeFront());
        else if (mFrontNumber <= mLastDueNumber || mCurrent.wasDue || IsDue(mEntries.front()))
            WriteFront(write);
        else
            break;
    }
}

CmRecordingBuffer::SmEntry CmRecordingBuffer::TakeFront() {
    SmEntry front = std::move(mEntries.front());
    mEntries.pop_front();
    mWaitingBytes -= front.bytes;
    ++mFrontNumber;
    return front;
}

void CmRecordingBuffer::Drop(const SmEntry& entry) {
    mIsSequenceOpen = false;
    if (!entry.group) return;
    if (entry.group == mOpenGroup) {
        CloseGroup();
        mPictureTimes.Reset();  // If the source repeats the group, it can have its own times.
    }
    entry.group->isDropped = true;
    mLastDroppedPart = entry.group->lastPart;
}

void CmRecordingBuffer::WriteFront(const CmWriter& write) {
    if (const auto& group = mEntries.front().group; group && std::exchange(group->followsInterruption, false))
        mIsSequenceOpen = false;
    AdvanceSequence();
    const SmEntry entry = TakeFront();
    try {
        if (entry.isEvent)
            write(*entry.items.front());
        else
            write(*MakeVector(entry));
    } catch (...) {
        Drop(entry);
        throw;
    }
    if (entry.group) mLastWrittenGroup = entry.group;
}

void CmRecordingBuffer::AdvanceSequence() {
    if (mIsSequenceOpen) return;
    // If more pictures of a partly written group can follow, the new sequence waits for the next group.
    if (const auto& group = mLastWrittenGroup; group && !group->isDropped) {
        if (group == mOpenGroup && HasExpired(*group)) CloseGroup();
        if (group == mOpenGroup || group->lastPart >= mFrontNumber) return;
    }
    mIsSequenceOpen = true;
    ++mSequenceNumber;
}

std::unique_ptr<ImData> CmRecordingBuffer::MakeVector(const SmEntry& entry) const {
    std::vector<std::unique_ptr<ImMediaData>> elements;
    elements.reserve(entry.items.size());
    for (const std::shared_ptr<ImData>& item : entry.items)
        elements.emplace_back(static_cast<ImMediaData*>(
            ShareDataWithProperties(item, std::make_shared<CmNumberedProperties>(item, mSequenceNumber)).release()));
    // Sharing the vector keeps the sink's Clone from cloning every element.
    return ShareData(std::make_shared<CmMediaDataVector>(std::move(elements), NmTimeStamp::CmTimeStamp(entry.begin),
                                                         NmTimeStamp::CmTimeStamp(entry.end),
                                                         std::make_unique<CmMotionProperty>(entry.hasMotion)));
}

}  // namespace NmToolkit
