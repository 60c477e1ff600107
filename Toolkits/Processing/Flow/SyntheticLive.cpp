#include "Toolkits/Processing/Flow/SyntheticLive.h"

#include <Ostrakit/PropertyKeys.h>

#include <algorithm>
#include <utility>

#include "MediaProcessing/GenericByteData/GenericByteDataHelpers.h"
#include "MediaProcessing/GenericByteData/GenericByteDataSinglePacket.h"
#include "Toolkits/Framework/Data/ImageData.h"
#include "Toolkits/Framework/Data/MediaData.h"
#include "Toolkits/Framework/Errors/ToolkitErrors.h"
#include "Toolkits/Framework/Playback/RecordSearch.h"

namespace NmToolkit {
namespace {

using namespace NmMediaProcessing;
using namespace PropertyKeys;
using NmThread::CmDeadline;
using NmTimeStamp::CmTimeSpan;
using NmTimeStamp::CmTimeStamp;
using NmTimeStamp::SmStampKind;
using CmReadError = CmStreamError<ImStreamError::Read>;

// In milliseconds.
constexpr std::int64_t FirstItemDelay = 125;
constexpr std::int64_t LongestStepBack = 1000;  // Sound and pictures of one time do not come in its exact order.
constexpr std::int64_t LongestGap = 24 * 60 * 60 * 1000;

// Sources put these on the vector only, and they must not be lost when it is taken apart.
CmDataPtr CloneElement(const ImData& vector, const ImData& element) {
    CmDataPtr clone(element.Clone());
    for (const char* name : {PrivacyMask, ExportDisallowed})
        if (const ImProperty* const property = vector.GetProperty(name); property && !element.GetProperty(name))
            clone = AddProperty(std::move(clone), name, property->Clone());
    return clone;
}

}  // namespace

void CmSyntheticLive::Connect(const CmPropertyNames& requested, CmPropertyNames& provided, std::uint64_t timeout) {
    try {
        CmZKRSourceToolkit::Connect(requested, provided, timeout);
    } catch (const ImBreakError&) {
        // A break that ended a paced wait may still have been pending in the source.
        if (IsBreakPending()) throw;
        CmZKRSourceToolkit::Connect(requested, provided, timeout);
    }
}

CmCommit CmSyntheticLive::ReadSettings() {
    const SmOptions options{
        Settings().GetTimeValue("start_time", CmTimeStamp(SmStampKind::Minimum).GetAsMilliseconds()),
        Settings().GetTimeValue("end_time", CmTimeStamp(SmStampKind::Maximum).GetAsMilliseconds()),
        Settings().IsExactlyTrue("repeat", true), Settings().IsExactlyTrue("real_time", true),
        Settings().GetCount("exception_interval", 0)};
    return [this, options] { mOptions = options; };
}

void CmSyntheticLive::ChooseProperties(const CmPropertyNames& kept) {
    mKeptProperties = kept;
    for (const char* name : {NextBeginTime, NextEndTime, PreviousBeginTime, PreviousEndTime})
        mKeptProperties.erase(name);
}

// The update may give an inner stage a new mask, so the rest of the record is read again.
void CmSyntheticLive::PrepareUpdate() {
    if (mItems.empty()) return;
    mItems.clear();
    mState = SmState::Read;
}

void CmSyntheticLive::ResetLive() {
    mState = SmState::Restart;
    mItems.clear();
    mDeliveredCount = 0;
}

void CmSyntheticLive::MoveSource() {
    ImPlaybackSourceToolkit& source = *GetPlaybackSource();
    if (mState == SmState::Read) return;
    mTakenFromRecord = 0;
    if (mState == SmState::Advance) mState = source.MoveNext() == StatusSuccess ? SmState::Read : SmState::AtEnd;
    if (mState == SmState::Read) return;
    if (mState == SmState::AtEnd && !mOptions.repeats) throw CmReadError(NM_LOCATION + ": At end and not repeating");

    mRound.reset();
    mKeyFrameTime = CmTimeStamp();
    // The first record is not the one with the earliest time if the camera's clock was set back.
    const bool hasStart = mOptions.startTime != CmTimeStamp(SmStampKind::Minimum).GetAsMilliseconds();
    if (!(hasStart && source.MoveTo(mOptions.startTime, MoveToMode::TimeOrAfter) == StatusSuccess) &&
        source.MoveFirst() != StatusSuccess) {
        mState = SmState::AtEnd;
        throw CmReadError(NM_LOCATION + ": Unable to move. ");
    }
    mState = SmState::Read;
}

void CmSyntheticLive::ReadRecord() {
    CmDataPtr record;
    if (!ReadDeliverableRecord(*GetPlaybackSource(), SmSearch::Forward, record)) {
        mState = SmState::AtEnd;
        if (mRound) return;  // This round has delivered something, so the next one will.
        throw CmReadError(NM_LOCATION + ": No record can be read");
    }
    if (!record) {
        if (mOptions.repeats) mState = SmState::Restart;
        throw CmReadError(NM_LOCATION + ": Image data is null");
    }
    mState = SmState::Advance;
    if (dynamic_cast<const ImMediaDataVector*>(record.get()) == nullptr) return mItems.push_back(std::move(record));
    const auto elements = GetPackets(*record);
    if (elements.empty()) throw CmReadError(NM_LOCATION + ": Image vector is empty");
    for (std::size_t i = mTakenFromRecord; i < elements.size(); ++i)
        mItems.push_back(CloneElement(*record, *elements[i]));
}

void CmSyntheticLive::FindNextItem() {
    for (;;) {
        while (mItems.empty()) {
            MoveSource();
            ReadRecord();
        }
        if (mItems.front()->GetBeginTimeStamp() <= mOptions.endTime) break;
        mItems.clear();
        mState = mRound ? SmState::AtEnd : SmState::Restart;
        if (!mRound) throw CmReadError(NM_LOCATION + ": First frame was later than endTime");
    }
    const std::int64_t time = mItems.front()->GetBeginTimeStamp();
    // Otherwise, the camera's clock was set or nothing was recorded for long.
    if (mRound && time >= mRound->lastTime - LongestStepBack && time <= mRound->lastTime + LongestGap) return;
    mRound = {time, time, CmTimeStamp(SmStampKind::Now).GetAsMilliseconds() + FirstItemDelay,
              CmDeadline::ExactlyAfter(CmTimeSpan::FromMilliseconds(FirstItemDelay))};
}

std::uint32_t CmSyntheticLive::Pull(CmDataPtr& item, CmLiveTimeout& timeout) {
    if (GetPlaybackSource() == nullptr) return StatusNone;
    FindNextItem();
    const std::int64_t time = mItems.front()->GetBeginTimeStamp();
    CmDeadline due = mRound->due + CmTimeSpan::FromMilliseconds(time - mRound->firstTime);
    if (mAudioEnd) due = std::max(due, *mAudioEnd);
    SleepUntil(std::min(due, timeout.GetDeadline()));
    if (!due.IsOver()) return StatusNone;

    mRound->lastTime = time;
    item = std::move(mItems.front());
    mItems.pop_front();
    ++mTakenFromRecord;
    item = Stamp(std::move(item), due);
    ++mDeliveredCount;
    if (mOptions.exceptionInterval != 0 && mDeliveredCount % mOptions.exceptionInterval == 0)
        throw CmReadError(NM_LOCATION + ": Exception threshold reached");
    return StatusSuccess;
}

CmDataPtr CmSyntheticLive::Stamp(CmDataPtr item, const CmDeadline& due) {
    const SmItemKind kind = GetKind(*item);
    if (kind != SmItemKind::Image && (kind != SmItemKind::CodedMedia || !mOptions.realTime)) return item;
    const CmTimeStamp time(mRound->wallTime + (due - mRound->due).GetMilliseconds());
    CmPropertySet properties;
    CloneProperties(*item, mKeptProperties, properties);
    if (kind == SmItemKind::CodedMedia) return StampPacket(*item, due, time, std::move(properties));

    CmImage image = TakeImage(std::move(item));
    if (mOptions.realTime) image.GetAttributes().timeStamp = time;
    return std::make_unique<CmImageData>(image, std::move(properties));
}

CmDataPtr CmSyntheticLive::StampPacket(const ImData& item, const CmDeadline& due, const CmTimeStamp& time,
                                       CmPropertySet properties) {
    CmSharedPacket packet = CmSharedPacket::Make(ViewPacket(item));
    if (packet->GetDataType() == SmPacketType::AudioStream) {
        CmGenericAudioStreamDataPacket audio(packet->GetData(), packet->GetLength(), SmAttach::OneThread);
        audio.SetTimeStamp(time);
        mAudioEnd = due + CmTimeSpan::FromMilliseconds(audio.GetDuration().GetMilliseconds());
    } else if (packet->GetDataType() == SmPacketType::VideoStream) {
        CmGenericVideoStreamDataPacket video(packet->GetData(), packet->GetLength(), SmAttach::OneThread);
        if (video.IsKeyFrame()) mKeyFrameTime = time;
        video.SetBeginTimeStamp(mKeyFrameTime);
        video.SetEndTimeStamp(time);
    }
    const SmStreamPacketHeader header(packet->GetData(), packet->GetLength());
    const std::uint8_t* const body = header.IsValid() ? header.payload : packet->GetPayload();
    const std::uint64_t bodySize = header.IsValid() ? header.payloadLength : packet->GetPayloadLength();
    return std::make_unique<CmMediaData>(std::move(packet), body, bodySize,
                                         CmSharedPropertySet(new CmPropertySet(std::move(properties))), time, time);
}

}  // namespace NmToolkit
