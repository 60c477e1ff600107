/*
 * Cuts one encoded video item into packets that each carry one picture. Convert wraps the bytes
 * and turns away anything that is not a key frame item. A single picture goes straight to
 * CreateByteData, while several pass through CmBlockSplit, which pulls units from the sequence
 * splitter, checks their order and joins field pairs. The splitter is kept between calls for as
 * long as the codec family stays the same, so CmBlockSplit resets it before each block.
 */
#include "MediaProcessing/StreamCollector/VideoBlockConverter.h"

#include <algorithm>
#include <optional>
#include <span>
#include <utility>

#include "MediaProcessing/Error/MediaProcessingError.h"
#include "MediaProcessing/GenericByteData/GenericByteDataHelpers.h"
#include "MediaProcessing/StreamAnalyzer/CodecTable.h"
#include "MediaProcessing/StreamAnalyzer/StreamAnalyzer.h"

namespace NmMediaProcessing {
namespace {

using NmTimeStamp::CmTimeStamp;
using Packets = CmVideoBlockConverter::Packets;
using Unit = SmSequenceSplitResult;

// Limit for one call that wants all pictures. It equals the number of values that a 16-bit
// sequence number can take.
constexpr std::uint64_t MostPackets = 65536;

// What differs between the packets that are made from one item.
struct SmPicture {
    std::span<const std::uint8_t> payload;
    CmTimeStamp time;
    bool isKey;
    std::uint16_t number;
    std::uint32_t fieldMode;
};

// Packets from one item share its first time as their begin time, and only the end time is the
// picture's own. Pictures at 100, 140 and 180 therefore all begin at 100, which ties them to their
// key picture.
Packets::value_type CreateByteData(const CmRawVideoByteDataAccess& item, const SmPicture& picture) {
    auto packet = NmCountedPtr::CmCountedPtrTSFast<CmGenericVideoStreamDataPacket>::Make(/*releaseOnDestruction=*/true);
    if (!packet->Allocate(picture.payload.size()) ||
        !packet->SetPayload(picture.payload.data(), picture.payload.size()))
        NM_THROW(CmMediaProcessingError, "Unable to create video stream data packet!");
    const bool isFilled = packet->SetCodec(GetCodecFamily(item.codec)) && packet->SetSequenceNumber(picture.number) &&
                          packet->SetKeyFrame(picture.isKey) && packet->SetBeginTimeStamp(item.firstTimeStamp) &&
                          packet->SetEndTimeStamp(picture.time) && packet->SetOrientation(item.orientationCode) &&
                          (!item.interlaced || packet->SetInterlacing(true, item.topFieldFirst, picture.fieldMode));
    if (!isFilled) NM_THROW(CmMediaProcessingError, "Unable to fill header of video stream data packet!");
    return packet;
}

bool MayHoldFields(SmUnitFlag flag) { return flag == SmUnitFlag::Frame || IsSingleField(flag); }

// Units may leave a gap between them but must not overlap: after a unit at offset 10 with length
// 5, the next starts at 15 or later. Frames and single fields may alternate; other flags can only
// follow themselves.
bool MayFollow(const Unit& previous, const Unit& unit) {
    return unit.offset >= previous.offset + previous.length &&
           (unit.unitFlag == previous.unitFlag || (MayHoldFields(unit.unitFlag) && MayHoldFields(previous.unitFlag)));
}

// Splits one block of several pictures.
class CmBlockSplit {
public:
    // Keeps references, so the block and the splitter must outlive this object.
    CmBlockSplit(const CmRawVideoByteDataAccess& block, ImVideoSequenceSplitter& splitter)
        : mBlock(block), mSplitter(splitter) {
        mSplitter.Reset();
    }

    // On false, `packets` may already hold some pictures, so the caller must discard it. Running
    // out of units is no failure once there is a packet.
    bool Run(std::uint64_t mostPackets, std::uint16_t firstNumber, Packets& packets) {
        packets.reserve(std::min(mostPackets, mBlock.numberOfImages));
        std::optional<Unit> previous;
        CmTimeStamp time;
        // The limit is tested before a unit is taken, so no picture beyond it is started.
        // `previous` receives the unit after joining, so the next one must begin behind both
        // fields.
        for (std::optional<Unit> unit; packets.size() < mostPackets && (unit = TakeUnit()); previous = unit) {
            // The first unit has to start the sequence at index 0. Later ones must not start
            // another, and their index must grow, though it may skip values.
            const bool isInPlace =
                previous ? !unit->sequenceStart && unit->index > previous->index && MayFollow(*previous, *unit)
                         : unit->sequenceStart && unit->index == 0;
            if (!isInPlace || (IsSingleField(unit->unitFlag) && !JoinSecondField(*unit))) return false;
            // Pictures beyond the header's count get the time of their predecessor plus one
            // millisecond: with two images at 100 and 140, a third gets 141.
            if (packets.size() >= mBlock.numberOfImages || !mBlock.GetTimeStampForImage(packets.size(), time))
                time += NmTimeStamp::CmTimeSpan::FromMilliseconds(1);
            // A complete frame in a block of separate fields needs its own field mode, since the
            // block's mode would describe it wrongly.
            const bool isFrameAmongFields = unit->unitFlag == SmUnitFlag::Frame && HasSeparateFields();
            // The cast lets the number wrap: with a first number of 65535, index 1 becomes 0.
            packets.push_back(CreateByteData(
                mBlock, {.payload = {mBlock.payload + unit->offset, unit->length},
                         .time = time,
                         .isKey = !previous,
                         .number = static_cast<std::uint16_t>(firstNumber + unit->index),
                         .fieldMode = isFrameAmongFields ? SmFieldMode::InterleavedFrame : mBlock.fieldMode}));
        }
        return !packets.empty();
    }

private:
    bool HasSeparateFields() const { return mBlock.interlaced && mBlock.fieldMode == SmFieldMode::InterleavedFields; }

    // The splitter is handed the whole payload each time and keeps its own position. A unit that
    // was read ahead goes first, or its picture would be lost.
    std::optional<Unit> TakeUnit() {
        if (mUnitAhead) return std::exchange(mUnitAhead, std::nullopt);
        if (!mHasMore) return std::nullopt;
        Unit unit;
        mSplitter.Split(mBlock.payload, mBlock.payloadLength, unit);  // Leaves the unit empty if it fails.
        mHasMore = unit.moreData;
        return unit.length != 0 ? std::optional(unit) : std::nullopt;
    }

    // If the next unit is the other field of the same frame, extends `field` to include it. Returns false if the two do
    // not form a valid pair.
    bool JoinSecondField(Unit& field) {
        if (!HasSeparateFields()) return false;
        const std::optional<Unit> next = TakeUnit();
        // A different index means that the field stands alone. The unit just read belongs to the
        // next picture and is put back.
        if (!next || next->index != field.index) {
            mUnitAhead = next;
            return true;
        }
        // A pair needs opposite fields in stream order, and the second may start a sequence only
        // if the first does.
        if (!IsSingleField(next->unitFlag) || next->unitFlag == field.unitFlag || !MayFollow(field, *next) ||
            (next->sequenceStart && !field.sequenceStart))
            return false;
        // The length covers any gap between the two: a field at 20 with length 30 and one at 55
        // with length 25 give 55 + 25 - 20 = 60.
        field.length = next->offset + next->length - field.offset;
        return true;
    }

    const CmRawVideoByteDataAccess& mBlock;
    ImVideoSequenceSplitter& mSplitter;
    std::optional<Unit> mUnitAhead;
    bool mHasMore = true;
};

}  // namespace

bool CmVideoBlockConverter::Convert(const std::uint8_t* data, std::uint64_t length, const CmTimeStamp* time,
                                    Packets& packets, SmPictures pictures, std::uint16_t firstNumber) {
    packets.clear();
    if (data == nullptr || length == 0)
        NM_THROW(NmError::CmIntegrityError, "Invalid video data pointer and/or length",
                 NmError::CmIntegrityErrorCode::OutOfRange);
    const CmGenericByteData item(data, length, SmAttach::OneThread);
    const CmRawVideoByteDataAccess video(item, /*lenient=*/false, time);
    if (!video.IsKeyFrame() || video.codec == SmVideoCodec::None) return false;
    // A splitter serves one codec family only. Its replacement is made further down, so single
    // pictures never need one.
    if (const std::uint32_t codec = GetCodecFamily(video.codec); codec != mCodec) {
        mSplitter.reset();
        mCodec = codec;
    }

    if (video.numberOfImages == 1) {
        SmByteDataHeaderAnalysisResult header;
        // A packet keeps the number in its header. Blocks, and items whose header cannot be
        // analyzed, take `firstNumber`.
        const bool hasOwnNumber = !item.IsBlock() && CmByteDataHeaderSpecificAnalyzer().Analyze(item, header);
        packets.push_back(CreateByteData(video, {.payload = {video.payload, video.payloadLength},
                                                 .time = video.firstTimeStamp,
                                                 .isKey = true,
                                                 .number = hasOwnNumber ? header.sequenceNumber : firstNumber,
                                                 .fieldMode = video.fieldMode}));
        return true;
    }

    if (!mSplitter) mSplitter = CreateVideoSequenceSplitter(mCodec);
    // Collects into a local list, so a split that fails halfway leaves the caller's list empty.
    Packets split;
    if (!mSplitter ||
        !CmBlockSplit(video, *mSplitter).Run(pictures == SmPictures::OnlyFirst ? 1 : MostPackets, firstNumber, split))
        return false;
    packets = std::move(split);
    return true;
}

}  // namespace NmMediaProcessing
