/*
 * Turns coded video into images, with one decoder for recorded playback and another for live
 * streams. In playback, a move picks a record or time, ShowImageAt searches for a picture that can
 * be decoded, and Fetch builds the item from the picture kept. In live mode, Pull takes items from
 * the source and RouteItem passes, drops or decodes them; packets are fed one by one, and the
 * decoder is drained before an item that bypasses it goes out. The playback picture and its time
 * are kept apart, so the image can be dropped and decoded again.
 */
#include "Toolkits/Processing/Video/VideoDecoder.h"

#include <Ostrakit/PropertyKeys.h>

#include <utility>

#include "MediaProcessing/DxSurface/DxSurface.h"
#include "MediaProcessing/GenericByteData/GenericByteDataHelpers.h"
#include "MediaProcessing/StreamAnalyzer/ParameterSets.h"
#include "Toolkits/Framework/Errors/ToolkitErrors.h"
#include "Toolkits/Framework/Playback/PassedRecords.h"

namespace NmToolkit {

using namespace NmMediaProcessing;
using NmTimeStamp::CmTimeStamp;

CmVideoDecoder::CmVideoDecoder(const SmStageDefinition& definition) : CmVideoDecoderBase(definition, {}) {
    CmVideoDecoder::ApplyDecoderConfiguration(GetDecoderConfiguration());
    mPlaybackDecoder.SetInterruption([this] { return IsBreakPending(); });
    // The reader exists only with a playback source, hence the checks of mReader elsewhere. The
    // decoder keeps a pointer into it, so emplacing it anew would require setting the data access
    // again.
    if (GetPlaybackSource() != nullptr) mPlaybackDecoder.SetDataAccess(&mReader.emplace(&Cache()));
}

void CmVideoDecoder::ApplyDecoderConfiguration(const SmConfiguration& configuration) {
    mPlaybackDecoder.SetConfiguration(configuration);
    mLiveDecoder.SetConfiguration(configuration);
    // The image came from the old configuration. mPictureTime stays, so the next Fetch decodes the
    // same picture again.
    mPicture.Reset();
}

CmPropertyNames CmVideoDecoder::PrepareConnect(const CmPropertyNames& requested) {
    if (!IsConnected() && mReader) {
        mReader->Reset();
        mPlaybackDecoder.Reset();
        mPicture.Reset();
        // Clearing the time as well makes Fetch return StatusNone until a picture has been found
        // again.
        mPictureTime.reset();
    }
    return CmVideoDecoderBase::PrepareConnect(requested);
}

CmCommit CmVideoDecoder::ReadSettings() {
    // The settings are read now, but take effect only when the returned function runs, after the
    // base has applied its own. Without a search end, the largest 64-bit value stands for no
    // limit.
    return
        [this, base = CmVideoDecoderBase::ReadSettings(),
         searchEnd = Settings().GetTimeValue("search_end_time", std::numeric_limits<std::int64_t>::max())]() mutable {
            base();
            mSearchEnd = searchEnd;
            if (mReader) mReader->SetEnd(searchEnd);
            mPlaybackDecoder.SetEnd(CmTimeStamp(LimitTime(searchEnd)));
        };
}

// A stage inside may draw a new mask into what it encodes from now on, or encode what it has passed until now.
void CmVideoDecoder::PrepareUpdate() {
    CmVideoDecoderBase::PrepareUpdate();
    if (!mReader) return;
    mReader->Reset();
    LeaveRecording();
}

void CmVideoDecoder::ReplaceHeldMasks(const ImProperty& mask) {
    mLiveDecoder.ReplaceMasks(GetDrawableMask(AsPrivacyMaskProperty(&mask)));
    // The item is cloned because the notes of packets already fed share the old one.
    // SetPendingItem also fetches the packets anew, while mNextPacket stays, so the clone must
    // yield the same packets in the same order.
    if (mPendingItem) SetPendingItem(ReplaceMask(CmDataPtr(mPendingItem->Clone()), mask));
    if (mWaitingItem) mWaitingItem = ReplaceMask(std::move(mWaitingItem), mask);
}

// --- Playback ---

std::uint32_t CmVideoDecoder::Move(const SmMove& move) {
    const std::int64_t position = GetPosition().value_or(0), time = LimitTime(move.time);
    bool found = false;
    switch (move.kind) {
        case SmMove::SmKind::Next:
        case SmMove::SmKind::Previous:
            found = Step(move, position);
            break;
        case SmMove::SmKind::First:
        case SmMove::SmKind::Last:
        case SmMove::SmKind::NextSequence:
        case SmMove::SmKind::PreviousSequence:
            found = MoveByRecord(move, position);
            break;
        case SmMove::SmKind::To:
            // Later modes have no entry in the table of FindPictureTime, which is indexed by the
            // mode.
            if (move.mode > MoveToMode::TimeOrAfter) RefuseMode(move.mode);
            // Within one recording the decoder can go on from its present state; otherwise the
            // cache moves first and everything read from the old recording is dropped.
            if (!mReader->IsInSameRecording(position, time)) {
                Cache().MoveTo(time, MoveToMode::Time);
                LeaveRecording();
            }
            found = Seek(time, move.mode);
            break;
    }
    return found ? StatusSuccess : StatusNone;
}

bool CmVideoDecoder::Step(const SmMove& step, std::int64_t position) {
    const bool isForward = step.kind == SmMove::SmKind::Next;
    const MoveToMode onward = isForward ? MoveToMode::TimeAfter : MoveToMode::TimeBefore,
                     back = isForward ? MoveToMode::TimeBefore : MoveToMode::TimeAfter;
    CmRecordPtr neighbour;
    if (Seek(position, onward) || SeekInNeighbours(isForward, neighbour)) return true;
    // Nothing can be decoded between that neighbour and the current picture.
    if (neighbour && !Seek(neighbour->GetBeginTimeStamp(), back)) SeekInNeighbours(!isForward, neighbour);
    return false;
}

// Tries one record after another, from its begin when going forward and from its end when going
// back. The last record read is handed out even on failure, because Step needs it to find the way
// back.
bool CmVideoDecoder::SeekInNeighbours(bool isForward, CmRecordPtr& record) {
    while (Cache().PassTurn() == StatusSuccess) {
        record = Cache().ReadCurrent();
        if (!record) return false;
        LeaveRecording();
        if (isForward ? Seek(record->GetBeginTimeStamp(), MoveToMode::TimeOrAfter)
                      : SeekLast(record->GetEndTimeStamp()))
            return true;
    }
    return false;
}

bool CmVideoDecoder::SeekLast(std::int64_t end) {
    // Skip lets TimeBefore go past an undecodable picture but not TimeOrBefore, so the second
    // attempt reaches earlier pictures when the last one is damaged.
    return Seek(end, MoveToMode::TimeOrBefore) || Seek(end, MoveToMode::TimeBefore);
}

bool CmVideoDecoder::MoveByRecord(const SmMove& move, std::int64_t position) {
    // Sequence moves are relative to the record at the current position, so the cache has to stand
    // there first.
    if (move.IsSequenceMove() && Cache().MoveTo(position, MoveToMode::TimeOrBefore) != StatusSuccess) return false;
    if (move.ApplyTo(Cache()) != StatusSuccess) return false;
    CmRecordPtr record = Cache().ReadCurrent();
    if (!record) return false;
    LeaveRecording();
    const std::int64_t begin = record->GetBeginTimeStamp();
    if (move.kind == SmMove::SmKind::First)
        return Seek(begin, MoveToMode::TimeOrAfter) || SeekInNeighbours(true, record);
    if (move.kind == SmMove::SmKind::Last)
        return SeekLast(record->GetEndTimeStamp()) || SeekInNeighbours(false, record);
    // Unlike First and Last, a sequence move does not go on to neighbouring records.
    return Seek(begin, MoveToMode::TimeOrBefore);
}

void CmVideoDecoder::LeaveRecording() {
    mReader->LeaveRecording();
    mPlaybackDecoder.Reset();
    mPicture.Reset();
}

bool CmVideoDecoder::ShowImageAt(std::int64_t time, MoveToMode mode, const SmTimeRange& range) {
    const bool isStep = mode == MoveToMode::TimeAfter || mode == MoveToMode::TimeBefore;
    // A step must lead to a different picture, so the one held can only answer the other modes.
    if (!isStep && mPictureTime == time && mPicture.IsValid()) return true;
    for (;;) {
        const std::optional<std::int64_t> found = FindPictureTime(time, mode);
        if (!found || *found < range.begin || *found > range.end) return false;
        if (DecodePicture(*found)) return true;
        NoteUndecodable(*found);
        if (!Skip(*found, mode)) return false;
        // The search goes on from the time that failed. If 1000 cannot be decoded, TimeOrAfter
        // would find 1000 again, whereas TimeAfter moves on to, say, 1040.
        if (mode == MoveToMode::TimeOrAfter) mode = MoveToMode::TimeAfter;
        time = *found;
    }
}

void CmVideoDecoder::NoteUndecodable(std::int64_t time) {
    CmGenericByteData packet;
    if (!CmPassedRecords::IsInCall() || IsBreakPending() ||
        !mReader->GetVideoData(CmTimeStamp(time), TimeMatch::Exact, /*sequenceStart=*/false, packet))
        return;
    const CmRawVideoByteDataAccess video(packet, /*lenient=*/true, nullptr);
    const SmParameterSets sets = ReadParameterSets(video.codec, {video.payload, video.payloadLength});
    // The flag is also true if no content was recognised in the packet; it is false only for a
    // packet known to carry something other than a picture.
    CmPassedRecords::NoteUndecodable(CmTimeStamp(time), sets.hasPicture || sets.content.empty());
}

// Decides whether the search may pass an undecodable picture. Time and TimeOrBefore give up at
// once, and forward searches stop beyond mSearchEnd. A long run of damaged pictures can be
// interrupted here.
bool CmVideoDecoder::Skip(std::int64_t time, MoveToMode mode) {
    if (mode == MoveToMode::Time || mode == MoveToMode::TimeOrBefore) return false;
    if (mode != MoveToMode::TimeBefore && time > mSearchEnd) return false;
    ThrowIfBroken();
    return true;
}

std::optional<std::int64_t> CmVideoDecoder::FindPictureTime(std::int64_t time, MoveToMode mode) {
    constexpr TimeMatch matches[] = {TimeMatch::Nearest, TimeMatch::Before, TimeMatch::AtOrBefore, TimeMatch::After,
                                     TimeMatch::AtOrAfter};  // In the order of MoveToMode.
    CmTimeStamp stamp;
    try {
        if (!mReader->GetVideoDataTime(CmTimeStamp(time), matches[static_cast<std::size_t>(mode)],
                                       /*sequenceStart=*/false, stamp))
            return std::nullopt;
    } catch (const NmError::CmError&) {
        return std::nullopt;
    }
    const std::int64_t found = stamp.GetAsMilliseconds();
    // A source that does not move on would keep the caller searching forever.
    const bool isStuck =
        (mode == MoveToMode::TimeAfter && found <= time) || (mode == MoveToMode::TimeBefore && found >= time);
    return isStuck ? std::nullopt : std::optional(found);
}

// The members change only after every check has passed, so a failed attempt leaves the previous
// picture and its time in place.
bool CmVideoDecoder::DecodePicture(std::int64_t time) {
    CmImage picture;
    SmOrigin origin;
    try {
        std::shared_ptr<CmDxSurface> surface;
        if (mPlaybackDecoder.GetSurface(CmTimeStamp(time), TimeMatch::AtOrBefore, surface) != SmPictureSearch::Found)
            return false;
        surface->GetImage(picture, /*toPlanar420=*/true);
        origin = {surface->GetNotes(), surface->GetMask()};
    } catch (const NmError::CmError&) {
        // A break can surface as a decoder error and must not be mistaken for an undecodable
        // picture.
        ThrowIfBroken();
        return false;
    }
    // After losses, a picture can come out so late that its packet is forgotten.
    if (!origin.packet || !picture.IsValid() || GetImageTime(picture) != time) return false;
    mPicture = picture;
    mPictureOrigin = origin;
    mPictureTime = time;
    return true;
}

std::uint32_t CmVideoDecoder::Fetch(CmDataPtr& item) {
    // A known time without an image means that the image was dropped by a reset, so it is decoded
    // again here.
    if (!mPictureTime || (!mPicture.IsValid() && !DecodePicture(*mPictureTime))) return StatusNone;
    SmNeighbourTimes neighbours;
    if (WantsPreviousTime()) neighbours.previous = FindPictureTime(*mPictureTime, MoveToMode::TimeBefore);
    if (WantsNextTime()) neighbours.next = FindPictureTime(*mPictureTime, MoveToMode::TimeAfter);
    CmImage image = mPicture;
    item = MakeImageData(image, mPictureOrigin, mPlaybackDecoder.GetUsedImplementation(), neighbours);
    return StatusSuccess;
}

// --- Live ---

void CmVideoDecoder::StartLive(const std::shared_ptr<ImLiveStreamSelection>& selection) {
    if (GetLiveSource() == nullptr) throw CmNotConnectedError<ImNotConnectedError::NotConnected>();
    if (mReader) mReader->Reset();
    mPlaybackDecoder.Reset();
    CmVideoDecoderBase::StartLive(selection);
}

void CmVideoDecoder::StopLive() {
    if (GetLiveSource() == nullptr) throw CmNotConnectedError<ImNotConnectedError::NotConnected>();
    CmVideoDecoderBase::StopLive();
}

// mNextPacket and mPendingPackets may keep old values, since they are used only while mPendingItem
// is set and RouteItem renews both.
void CmVideoDecoder::ResetLive() {
    mLiveDecoder.Reset();
    mPendingItem.reset();
    mNotes.reset();
    mHasFed = false;
    mWaitingItem.reset();
}

std::uint32_t CmVideoDecoder::Pull(CmDataPtr& item, CmLiveTimeout& timeout) {
    return Repeat(timeout, [&]() -> std::optional<std::uint32_t> {
        // Work left over from earlier calls comes before new items, which keeps the output in
        // stream order.
        if (mWaitingItem) return Drain(item);
        if (mPendingItem) return FeedPacket(item);
        if (const std::uint32_t status = PullFromSource(item, timeout.ForNextRequest()); status != StatusSuccess)
            return status;
        const SmItemKind kind = GetKind(*item);
        if (kind == SmItemKind::OutOfBand) return StatusSuccess;
        if (kind == SmItemKind::Other) return StatusNone;
        return RouteItem(item);
    });
}

std::optional<std::uint32_t> CmVideoDecoder::RouteItem(CmDataPtr& item) {
    switch (ChooseRoute(*item)) {
        case SmLiveRoute::Pass:
            // If the decoder has been fed, it may still hold earlier pictures. The item waits
            // until Drain has delivered them; Drain then clears mHasFed and routes it again, and
            // this time it passes.
            if (!mHasFed) return StatusSuccess;
            mWaitingItem = std::move(item);
            return Drain(item);
        case SmLiveRoute::Drop:
            return std::nullopt;
        case SmLiveRoute::Decode:
            if (GetKind(*item) == SmItemKind::Image) RefuseItem(NeedsCodedVideo);
            break;
    }
    mNextPacket = 0;
    SetPendingItem(std::move(item));
    if (!mPendingPackets.empty()) return FeedPacket(item);
    mPendingItem.reset();
    return StatusNone;
}

void CmVideoDecoder::SetPendingItem(CmDataPtr item) {
    mPendingItem = std::move(item);
    mPendingPackets = GetPackets(*mPendingItem);
}

std::optional<std::uint32_t> CmVideoDecoder::FeedPacket(CmDataPtr& item) {
    const ImData& data = *mPendingPackets[mNextPacket];
    CmGenericByteData packet = ViewPacket(data);
    CmImage image;
    bool succeeded = false, pending = false, taken = false;
    try {
        // The notes travel through the decoder with the packet and come back with its picture,
        // which tells DeliverPicture the origin. They are kept while the same packet is offered
        // again.
        if (!mNotes) mNotes = std::make_shared<SmItemNotes>(mPendingItem, data);
        packet.SetNotes(mNotes);
        mHasFed = true;
        succeeded = mLiveDecoder.DecodeImage(packet, image, pending, taken);
    } catch (const NmError::CmError&) {  // This counts as a packet that cannot be decoded.
    } catch (...) {
        // Moving on before rethrowing keeps the next Pull from running into the same packet again.
        FinishPacket();
        throw;
    }
    // While pending is set, the decoder wants the same packet again. With two packets, mNextPacket
    // stays 0 until the first is used up, then becomes 1, and at 2 the item is released.
    if (!succeeded || !pending) FinishPacket();
    if (!succeeded) return StatusNone;
    return taken ? DeliverPicture(item, image) : std::nullopt;
}

void CmVideoDecoder::FinishPacket() {
    mNotes.reset();
    if (++mNextPacket == mPendingPackets.size()) mPendingItem.reset();
}

std::optional<std::uint32_t> CmVideoDecoder::Drain(CmDataPtr& item) {
    CmImage image;
    bool pending = false, taken = false;
    try {
        // An empty packet asks for a picture still held inside. Each call takes at most one, and a
        // failure counts as having nothing left, so the waiting item cannot be held up by an
        // error.
        if (!mLiveDecoder.DecodeImage(CmGenericByteData(), image, pending, taken)) taken = false;
    } catch (const NmError::CmError&) {
        taken = false;
    }
    if (taken) return DeliverPicture(item, image);
    // The decoder is now empty, so it starts afresh and the waiting item can take its normal
    // route.
    mLiveDecoder.Reset();
    mHasFed = false;
    item = std::move(mWaitingItem);
    return RouteItem(item);
}

std::optional<std::uint32_t> CmVideoDecoder::DeliverPicture(CmDataPtr& item, CmImage& image) {
    const SmOrigin origin(mLiveDecoder.GetNotes(), mLiveDecoder.GetMask());
    // Pictures from preamble packets are decoded but not delivered; the empty result reports no
    // status for them.
    if (!origin.packet || origin.packet->IsPreamble()) return std::nullopt;
    item = MakeImageData(image, origin, mLiveDecoder.GetUsedImplementation(), {});
    return StatusSuccess;
}

}  // namespace NmToolkit
