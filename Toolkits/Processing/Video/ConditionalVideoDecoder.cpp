/*
 * Passes recorded or live data on unchanged where it meets the conditions in the settings, and
 * leaves the rest to the video decoder that it derives from. In playback, Seek settles on either a
 * passing record, whose time is then in mPassingRecord, or a decoded picture, and Fetch and
 * GetPosition follow that choice. Whether video passes is decided for a whole group of dependent
 * records, and mTested remembers the latest answers. In live mode, ChooseRoute decides at each key
 * frame, and mRoute carries the decision on to the items that follow.
 */
#include "Toolkits/Processing/Video/ConditionalVideoDecoder.h"

#include <Ostrakit/PropertyKeys.h>

#include <algorithm>

#include "MediaProcessing/GenericByteData/GenericByteDataHelpers.h"
#include "MediaProcessing/StreamAnalyzer/ParameterSets.h"
#include "Toolkits/Framework/Errors/ToolkitErrors.h"
#include "Toolkits/Framework/Playback/PassedRecords.h"
#include "Toolkits/Framework/Properties/Properties.h"

namespace NmToolkit {

using NmMediaProcessing::CmGenericByteData, NmTimeStamp::CmTimeStamp;

CmPropertyNames CmConditionalVideoDecoder::PrepareConnect(const CmPropertyNames& requested) {
    // Connecting again while connected keeps the position.
    if (!IsConnected()) mPassingRecord.reset();
    return CmVideoDecoder::PrepareConnect(requested);
}

CmCommit CmConditionalVideoDecoder::ReadSettings() {
    // The captures read both sets of settings at once, so a value that cannot be used throws
    // before anything has changed. The remembered tests are dropped at the end because they were
    // made under the old conditions.
    return [this, base = CmVideoDecoder::ReadSettings(), conditions = SmPassConditions(Settings())]() mutable {
        base();
        mConditions.Set(conditions);
        mMustHavePicture = conditions.format.has_value();
        mTested.clear();
    };
}

std::optional<std::string> CmConditionalVideoDecoder::FindMaskingValue(const std::string& setting,
                                                                       const std::string& value) {
    if (setting == "pass_privacy_mask" && value != "*") return "none";
    return CmVideoDecoder::FindMaskingValue(setting, value);
}

// Returns null if there is no such record. Success without a record means that the source has
// failed to deliver, which is an error unless MayPass accepts it.
CmRecordPtr CmConditionalVideoDecoder::ReadRecord(std::int64_t time, MoveToMode mode) {
    CmRecordPtr record;
    if (Cache().Find({SmMove::SmKind::To, time, mode}, record) != StatusSuccess || record) return record;
    const CmStreamError<ImStreamError::Read> error("The source has not delivered the data at or after time stamp: " +
                                                   CmTimeStamp(time).GetAsRFC3339String(true));
    if (!CmPassedRecords::MayPass(error)) throw error;
    return nullptr;
}

void CmConditionalVideoDecoder::LeaveRecording() {
    CmVideoDecoder::LeaveRecording();
    mTested.clear();
}

bool CmConditionalVideoDecoder::Passes(const CmRecordPtr& record) {
    if (!IsVideoRecord(*record)) return mConditions.PassesVideo(*record);  // A mask hides nothing of the sound.
    // The mask is tested for the record itself, ahead of the remembered answers. Those do not
    // record whether removable masks were lifted at the time.
    if (!mConditions.PassesMask(*record, AreRemovableMasksLifted())) return false;
    if (const SmTested* const tested = FindTested(record->GetBeginTimeStamp())) return tested->passes;
    const SmTested tested = TestWithItsGroup(*record);
    // Two spans are kept at most, and the older one makes room.
    if (mTested.size() == 2) mTested.pop_front();
    return mTested.emplace_back(tested).passes;
}

const CmConditionalVideoDecoder::SmTested* CmConditionalVideoDecoder::FindTested(std::int64_t time) const {
    const auto found = std::find_if(mTested.begin(), mTested.end(),
                                    [time](const SmTested& each) { return each.begin <= time && time <= each.end; });
    return found != mTested.end() ? &*found : nullptr;
}

// Walks back through the records that this one continues, and fails as soon as the mask of one of
// them does not pass. The answer covers the span walked: for records at 100, 200 and 300 in one
// group, testing 300 also answers for 100 and 200. If 100 to 200 is already known, the walk stops
// at 200 and extends that answer to 300.
CmConditionalVideoDecoder::SmTested CmConditionalVideoDecoder::TestWithItsGroup(const ImData& record) {
    const std::int64_t end = record.GetBeginTimeStamp();
    std::int64_t begin = end;
    while (const auto earlier = Reader().FindContinuedRecord(begin)) {
        begin = earlier->GetBeginTimeStamp();
        if (!mConditions.PassesMask(*earlier, AreRemovableMasksLifted())) return {begin, end, false};
        if (const SmTested* const tested = FindTested(begin)) return {tested->begin, end, tested->passes};
    }
    CmGenericByteData keyFrame;
    const bool hasKeyFrame = Reader().GetVideoData(CmTimeStamp(end), CmVideoReader::TimeMatch::AtOrBefore,
                                                   /*sequenceStart=*/true, keyFrame);
    // Without a key frame the record is judged alone, and the answer is valid for its own begin
    // time only.
    if (!hasKeyFrame) return {end, end, mConditions.PassesVideo(record)};
    return {begin, end, mConditions.PassesVideo(keyFrame) && !(mMustHavePicture && HasLostItsPicture(keyFrame, end))};
}

// Returns true if the key frame has complete parameter sets but no picture, and the next packet
// does not start a sequence either. If no packet follows, nothing counts as lost.
bool CmConditionalVideoDecoder::HasLostItsPicture(const CmGenericByteData& keyFrame, std::int64_t time) {
    const NmMediaProcessing::CmRawVideoByteDataAccess video(keyFrame, /*lenient=*/true, nullptr);
    const auto sets = NmMediaProcessing::ReadParameterSets(video.codec, {video.payload, video.payloadLength});
    if (sets.hasPicture || !sets.areComplete) return false;
    // Some cameras send the parameter sets in a packet of their own, before the key frame.
    using TimeMatch = CmVideoReader::TimeMatch;
    CmTimeStamp next(time);
    return Reader().GetVideoDataTime(next, TimeMatch::AtOrBefore, /*sequenceStart=*/true, next) &&
           Reader().GetVideoDataTime(next, TimeMatch::After, /*sequenceStart=*/false, next) &&
           !Reader().HasVideoData(next, TimeMatch::Exact, /*sequenceStart=*/true);
}

std::optional<std::int64_t> CmConditionalVideoDecoder::GetPosition() const {
    return mPassingRecord ? mPassingRecord : CmVideoDecoder::GetPosition();
}

bool CmConditionalVideoDecoder::ShowImageIn(const ImData& record, std::int64_t time, MoveToMode mode) {
    if (!ShowImageAt(time, mode, {record.GetBeginTimeStamp(), record.GetEndTimeStamp()})) return false;
    // The passing record is given up only once a picture has been found, so a failed search leaves
    // it in place.
    mPassingRecord.reset();
    return true;
}

bool CmConditionalVideoDecoder::Seek(std::int64_t time, MoveToMode mode) {
    // Time and TimeOrBefore count as neither direction. They settle for the video at or next to
    // the time, while the other modes go on from record to record.
    const bool forward = mode == MoveToMode::TimeAfter || mode == MoveToMode::TimeOrAfter;
    const bool backward = mode == MoveToMode::TimeBefore;

    // Whoever asks for the current record again wants to know what has been recorded next to it meanwhile.
    if (mode == MoveToMode::Time && mPassingRecord == time) Cache().DropRecords();

    // The answer may be a picture of the record at that time. If an update lets that record pass while it is being
    // stepped through, the rest of it is still decoded, or those pictures would be skipped. Sound can begin within it.
    const bool isStepping = (mode == MoveToMode::TimeAfter || backward) && !mPassingRecord && GetPosition() == time;
    CmRecordPtr record =
        isStepping ? Reader().FindRecordAtOrBefore(time) : Cache().Read(time, MoveToMode::TimeOrBefore);
    if (record && (isStepping || !Passes(record)) && ShowImageIn(*record, time, mode)) return true;
    // The record that has just been searched is remembered by its begin, so that the loop does not
    // decode it again.
    const std::int64_t searched = record ? record->GetBeginTimeStamp() : time;

    // Stepping goes on from the begin of the record, not from the picture. After the last picture
    // at 1900 in a record from 1000, sound that begins at 1500 would otherwise be missed.
    for (record = ReadRecord(isStepping ? searched : time, mode); record;) {
        const std::int64_t begin = record->GetBeginTimeStamp(), end = record->GetEndTimeStamp();
        if (Passes(record)) {
            mPassingRecord = begin;
            return true;
        }
        if (!forward && !backward) {
            // The time is first moved into the record. For a record from 1000 to 1900, a time of
            // 2500 becomes 1900, and 400 becomes 1000.
            if (IsVideoRecord(*record)) return ShowImageIn(*record, std::max(begin, std::min(time, end)), mode);
            // Sound and events are no pictures, so the video next to them counts.
            const CmRecordPtr earlier = Reader().FindRecordAtOrBefore(begin - 1);
            const CmRecordPtr later = mode == MoveToMode::Time ? Reader().FindRecordAfter(begin) : nullptr;
            // The distances run to the begin of the later record and to the end of the earlier
            // one. For time 1500, a later begin at 1560 wins over an earlier end at 1400, and a
            // tie goes to the earlier record. If there is neither, the loop ends without a result.
            const bool isLaterNearer =
                later && (!earlier || later->GetBeginTimeStamp() - time < time - earlier->GetEndTimeStamp());
            record = isLaterNearer ? later : earlier;
            continue;
        }
        // In a record of sound, the search would move on to the next picture, and the source could not step on from
        // here.
        if (begin != searched && IsVideoRecord(*record)) {
            // Going backward starts at end + 1, because TimeBefore would leave out a picture
            // exactly at the end.
            if (ShowImageIn(*record, forward ? begin : end + 1,
                            forward ? MoveToMode::TimeOrAfter : MoveToMode::TimeBefore))
                return true;
            NoteUndecodable(begin);
        }
        if (!Skip(begin, mode)) break;
        record = ReadRecord(begin, forward ? MoveToMode::TimeAfter : MoveToMode::TimeBefore);
        // The next record must lie further on in the direction of the search, or the loop might
        // never end.
        if (record && (forward ? record->GetBeginTimeStamp() <= begin : record->GetBeginTimeStamp() >= begin)) break;
    }
    return false;
}

std::uint32_t CmConditionalVideoDecoder::Fetch(CmDataPtr& item) {
    if (!mPassingRecord) return CmVideoDecoder::Fetch(item);
    const CmRecordPtr record = Cache().ReadExactly(*mPassingRecord);
    if (!record || record->GetBeginTimeStamp() != *mPassingRecord) return StatusNone;
    // An update may have added a mask, or put a lifted one back, since the move.
    if (!Passes(record))
        return ShowImageIn(*record, *mPassingRecord, MoveToMode::TimeOrAfter) ? CmVideoDecoder::Fetch(item)
                                                                              : StatusNone;

    // The caller gets a copy of its own, and the record stays available for another Fetch.
    item.reset(record->Clone());
    // A value that the record already carries is kept. Otherwise "none" tells the caller that this
    // stage has not decoded the item.
    if (item->GetProperty(PropertyKeys::DecoderImplementation) == nullptr)
        item = AddProperty(std::move(item), PropertyKeys::DecoderImplementation, new CmStringProperty("none"));
    return StatusSuccess;
}

void CmConditionalVideoDecoder::ResetLive() {
    CmVideoDecoder::ResetLive();
    // Until the first key frame arrives, items take the decoder's route.
    mRoute = SmLiveRoute::Decode;
}

// Only a key frame can lead to Pass. Within a group, Pass can still turn into Drop when a mask no
// longer passes, but Decode and Drop stay until the next key frame, even if the mask would pass
// again.
CmVideoDecoder::SmLiveRoute CmConditionalVideoDecoder::ChooseRoute(const ImData& item) {
    const auto passesMask = [&] { return mConditions.PassesMask(item, AreRemovableMasksLifted()); };
    if (BeginsWithKeyFrame(item))
        mRoute = passesMask() && mConditions.PassesVideo(item) ? SmLiveRoute::Pass : SmLiveRoute::Decode;
    else if (mRoute == SmLiveRoute::Pass && !passesMask())
        mRoute = SmLiveRoute::Drop;  // The decoder has not seen the start of this group, so it cannot draw the mask.
    return mRoute;
}

}  // namespace NmToolkit
