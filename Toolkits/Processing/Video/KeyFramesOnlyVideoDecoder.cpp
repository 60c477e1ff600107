/*
 * Delivers the key frame of each group of pictures as an image, from recordings or live. In
 * playback, Move puts the cache on a record that does not continue a group, and Fetch decodes
 * whatever record the cache then stands on. Live, Pull takes items from the source until one gives
 * a picture. Both ways meet in Decode and share one decoder. The cache's position is shared too:
 * the reader moves it, so it has to be put back before anything else relies on it.
 */
#include "Toolkits/Processing/Video/KeyFramesOnlyVideoDecoder.h"

#include <utility>

namespace NmToolkit {

using namespace NmMediaProcessing;

CmKeyFramesOnlyVideoDecoder::CmKeyFramesOnlyVideoDecoder(const SmStageDefinition& definition)
    : CmVideoDecoderBase(definition, {.frameSelection = SmFrameSelection::KeyPictures, .lowDelay = true}),
      mDecoder(GetDecoderConfiguration()) {
    // PrepareConnect and PrepareUpdate test whether there is a reader. Move and DecodeRecord
    // dereference it at once, so they may run in playback only.
    if (GetPlaybackSource() != nullptr) mReader.emplace(&Cache());
}

CmPropertyNames CmKeyFramesOnlyVideoDecoder::PrepareConnect(const CmPropertyNames& requested) {
    if (!IsConnected() && mReader) mReader->Reset();
    return CmVideoDecoderBase::PrepareConnect(requested);
}

void CmKeyFramesOnlyVideoDecoder::PrepareUpdate() {
    CmVideoDecoderBase::PrepareUpdate();
    if (mReader) mReader->Reset();
}

// Nothing is returned if the decoder gave no image. An item without a key frame is a different
// case: it gives a picture whose image is invalid but has a time.
std::optional<CmKeyFramesOnlyVideoDecoder::SmPicture> CmKeyFramesOnlyVideoDecoder::Decode(
    const CmRecordPtr& item, CmGenericByteData& firstPacket) {
    const auto packets = GetPackets(*item);
    // The notes tie the picture to its packet and go to the decoder with it. Their mask is the
    // first choice below, and the decoder's own mask replaces it once an image is valid.
    const auto notes = std::make_shared<SmItemNotes>(item, packets.empty() ? *item : *packets.front());
    SmPicture picture{CmImage(), {notes, notes->mask}};
    if (BeginsWithKeyFrame(*item)) {
        firstPacket.SetNotes(notes);
        const auto image = DecodeFirstPicture(mDecoder, firstPacket);
        // Live, the decoder puts the picture before it in the place of one that is damaged.
        if (!IsLive() || !image || !image->IsValid()) mDecoder.Reset();
        if (!image) return std::nullopt;
        picture.image = *image;
    }
    if (picture.image.IsValid()) {
        picture.implementation = mDecoder.GetUsedImplementation();
        picture.origin.mask = mDecoder.GetMask();
    } else {
        picture.image.GetAttributes().timeStamp = NmTimeStamp::CmTimeStamp(LimitTime(item->GetBeginTimeStamp()));
    }
    return picture;
}

std::optional<CmKeyFramesOnlyVideoDecoder::SmPicture> CmKeyFramesOnlyVideoDecoder::DecodeRecord(
    const CmRecordPtr& record) {
    const std::int64_t begin = record->GetBeginTimeStamp();
    // A record without a key frame bypasses the reader and goes to Decode with this view of its
    // first packet.
    CmGenericByteData packet = ViewFirstPacket(*record);
    if (BeginsWithKeyFrame(*record) &&
        mReader->GetVideoData(NmTimeStamp::CmTimeStamp(begin), TimeMatch::Exact, /*sequenceStart=*/true, packet))
        Cache().MoveTo(begin, MoveToMode::TimeOrBefore);  // The reader has changed the position.
    return Decode(record, packet);
}

std::uint32_t CmKeyFramesOnlyVideoDecoder::Move(const SmMove& move) {
    const std::uint32_t status = MoveToGroup(move);
    const CmRecordPtr record = status == StatusSuccess ? Cache().ReadCurrent() : nullptr;
    if (!record) return status;
    // Any other move, and a step against the order of time, can lead to another recording.
    const std::int64_t time = record->GetBeginTimeStamp(), before = std::exchange(mTime, time);
    // A step to a record of the same time is not in order either: Next from 4000 to 4000 fails the
    // strict comparison, so the reader leaves the recording.
    const bool isInOrder = move.kind == SmMove::SmKind::Next ? time > before : time < before;
    if (!move.IsStep() || !isInOrder) mReader->LeaveRecording();
    return status;
}

std::uint32_t CmKeyFramesOnlyVideoDecoder::MoveToGroup(const SmMove& move) {
    const std::uint32_t status = MoveToRecord(move);
    const CmRecordPtr record = status == StatusSuccess ? Cache().ReadCurrent() : nullptr;
    if (!record || !ContinuesGroup(*record)) return status;
    const std::int64_t time = record->GetBeginTimeStamp();
    const bool isForward = move.GetSearch() == SmSearch::Forward;
    if (move.IsStep()) {
        // Only steps get from one recording to another one of the same time.
        CmRecordPtr next;
        do next = move.ApplyTo(Cache()) == StatusSuccess ? Cache().ReadCurrent() : nullptr;
        while (next && ContinuesGroup(*next));
        // If the steps ran out, the search below starts at the time of the record where the move
        // first arrived, not where the steps ended.
        if (next) return StatusSuccess;
    }
    // A search in the other direction could lead to another recording of the same time, so it is only made if it must
    // be.
    const MoveToMode wanted = isForward ? MoveToMode::TimeAfter : MoveToMode::TimeBefore;
    const MoveToMode other = isForward ? MoveToMode::TimeBefore : MoveToMode::TimeAfter;
    if (const auto found = FindNeighbour(time, wanted)) return Cache().MoveTo(*found, MoveToMode::TimeOrBefore);
    // A failed move must not leave the cache inside a group. With a key frame at 0 and continuing
    // records at 40 and 80, Next from 0 finds no later start, goes back to 0 and reports that
    // there is nothing.
    if (const auto start = FindNeighbour(time, other)) Cache().MoveTo(*start, MoveToMode::TimeOrBefore);
    return StatusNone;
}

// A picture has the begin time of its record, so a time inside a record must not count as the record's.
std::uint32_t CmKeyFramesOnlyVideoDecoder::MoveToRecord(const SmMove& move) {
    if (move.kind != SmMove::SmKind::To) return move.ApplyTo(Cache());
    const std::int64_t time = LimitTime(move.time);
    switch (move.mode) {
        case MoveToMode::TimeBefore:
            // One unit less turns "before" into "at or before". For 1020 and a record from 1000 to
            // 1040, the search starts at 1019 and finds that record, whose picture at 1000 does
            // lie before 1020.
            return time == 0 ? StatusNone : Cache().MoveTo(time - 1, MoveToMode::TimeOrBefore);
        case MoveToMode::TimeOrAfter:
            return time == 0 ? StatusNone : Cache().MoveTo(time - 1, MoveToMode::TimeAfter);
        case MoveToMode::TimeOrBefore:
        case MoveToMode::TimeAfter:
            return Cache().MoveTo(time, move.mode);
        case MoveToMode::Time:
            return MoveToNearest(time);
    }
    RefuseMode(move.mode);
}

std::uint32_t CmKeyFramesOnlyVideoDecoder::MoveToNearest(std::int64_t time) {
    if (const std::uint32_t status = Cache().MoveTo(time, MoveToMode::Time); status != StatusSuccess) return status;
    const CmRecordPtr record = Cache().ReadCurrent();
    if (!record) return StatusSuccess;
    const std::int64_t begin = record->GetBeginTimeStamp();
    // In the first half of a record, no later key frame can be nearer.
    if (time - begin <= record->GetEndTimeStamp() - time) return StatusSuccess;
    const std::optional<std::int64_t> next = FindNeighbour(begin, MoveToMode::TimeAfter);
    // Take a record from 1000 to 1040 and a next start at 1040. Time 1020 has stayed on the record
    // above, while 1030 is 10 from the next start and 30 from this one, so it goes on. If both are
    // equally near, the earlier one is kept.
    return next && *next - time < time - begin ? Cache().MoveNext() : StatusSuccess;
}

// Each round searches from the begin of the record just rejected, so it gets further in the same
// direction until a record fits or none is left. The result is just a time, and callers move the
// cache themselves.
std::optional<std::int64_t> CmKeyFramesOnlyVideoDecoder::FindNeighbour(std::int64_t time, MoveToMode mode) {
    CmRecordPtr record = Cache().Read(time, mode);
    while (record && ContinuesGroup(*record)) record = Cache().Read(record->GetBeginTimeStamp(), mode);
    return record ? std::optional(record->GetBeginTimeStamp()) : std::nullopt;
}

std::uint32_t CmKeyFramesOnlyVideoDecoder::Fetch(CmDataPtr& item) {
    const CmRecordPtr record = Cache().ReadCurrent();
    // The cast also gives null for a missing record, so one test covers both cases.
    if (dynamic_cast<const ImMediaData*>(record.get()) == nullptr) return StatusNone;
    std::optional<SmPicture> picture = DecodeRecord(record);
    if (!picture) return StatusNone;
    SmNeighbourTimes neighbours;
    if (WantsPreviousTime()) neighbours.previous = FindNeighbour(record->GetBeginTimeStamp(), MoveToMode::TimeBefore);
    if (WantsNextTime()) neighbours.next = FindNeighbour(record->GetBeginTimeStamp(), MoveToMode::TimeAfter);
    item = MakeImageData(picture->image, picture->origin, picture->implementation, neighbours);
    return StatusSuccess;
}

std::uint32_t CmKeyFramesOnlyVideoDecoder::Pull(CmDataPtr& item, CmLiveTimeout& timeout) {
    return Repeat(timeout, [&]() -> std::optional<std::uint32_t> {
        if (const std::uint32_t status = PullFromSource(item, timeout.ForNextRequest()); status != StatusSuccess)
            return status;
        const SmItemKind kind = GetKind(*item);
        if (kind == SmItemKind::OutOfBand) return StatusSuccess;
        if (kind == SmItemKind::Other) return StatusNone;
        if (kind == SmItemKind::Image) RefuseItem(NeedsCodedVideo);
        // The received item is held here while the packet views it, which leaves the output
        // parameter free for the picture.
        const CmRecordPtr received = std::move(item);
        CmGenericByteData packet = ViewFirstPacket(*received);
        std::optional<SmPicture> picture = Decode(received, packet);
        // Returning nothing asks the source again. That happens after a decoding error, for an
        // item without a key frame, and for a preamble, which the decoder has then already seen.
        if (!picture || !picture->image.IsValid() || picture->origin.packet->IsPreamble()) return std::nullopt;
        item = MakeImageData(picture->image, picture->origin, picture->implementation, {});
        return StatusSuccess;
    });
}

}  // namespace NmToolkit
