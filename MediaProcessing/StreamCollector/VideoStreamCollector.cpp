/*
 * Stores the groups that the base class tracks as finished blocks in a queue. The hooks run in a
 * fixed order: the key frame's size is analyzed, each appended payload is noted as a span, and
 * closing the group copies the spans into one new block. Ready-made blocks and JPEG images join
 * the same queue after the open group has been closed, so blocks come out in stream order. The
 * converter at the end runs a fresh collector over a list of items.
 */
#include "MediaProcessing/StreamCollector/VideoStreamCollector.h"

#include <algorithm>

#include "MediaProcessing/StreamAnalyzer/JPEGVideoBlock.h"

namespace NmMediaProcessing {

using NmTimeStamp::CmTimeStamp;

std::unique_ptr<CmGenericVideoByteDataBlock> CmVideoStreamCollector::RetrieveBlock() {
    if (mBlocks.empty())
        NM_THROW(NmError::CmIntegrityError, "No video block is ready for retrieval",
                 NmError::CmIntegrityErrorCode::InvalidState);
    auto block = std::move(mBlocks.front());
    mBlocks.pop_front();
    return block;
}

void CmVideoStreamCollector::Reset() {
    CmVideoGOPTracker::Reset();
    mSizeAnalyzer.Reset();
    // These spans point into packets of the discarded group and must not reach the next block.
    mPayloads.clear();
    mBlocks.clear();
}

// The size stays in `mSize` until the group closes and its block header is filled.
bool CmVideoStreamCollector::AnalyzeGOPSize(const CmGenericVideoStreamDataPacket& keyFrame) {
    return mSizeAnalyzer.Analyze(keyFrame, mSize);
}

void CmVideoStreamCollector::OnFrameAppended(const CmGenericVideoStreamDataPacket& packet) {
    mPayloads.emplace_back(packet.GetPayload(), packet.GetPayloadLength());
}

void CmVideoStreamCollector::OnGroupClosed(const SmGroup& group) {
    constexpr auto code = SmVideoStreamCollectorErrorCode::DataRefused;
    // Emptied first, so that a throw below cannot leave these payloads to the next group.
    const auto payloads = std::exchange(mPayloads, {});
    std::uint64_t length = 0;
    for (const auto& payload : payloads) length += payload.size();

    auto block = std::make_unique<CmGenericVideoByteDataBlock>(/*releaseOnDestruction=*/true);
    if (!block->Allocate(length) || !FillBlockHeader(group, *block))
        NM_THROW(CmVideoStreamCollectorError, "Unable to fill video block header", code);
    // A single picture has no duration: one at 100 whose group is closed by a key frame at 500
    // gives a block that begins and ends at 100, inclusively.
    const bool isOnePicture = payloads.size() == 1;
    block->SetNumberOfImages(static_cast<std::uint16_t>(payloads.size()));
    block->SetEndTimeStamp(isOnePicture ? group.begin : group.end);
    block->SetEndTimeStampExclusive(!isOnePicture && group.endKind == SmEndTime::Exclusive);
    // Comparing the count catches a cast that lost bits: 65536 pictures would be stored as 0.
    if (!block->HasValidTiming() || block->GetNumberOfImages() != payloads.size())
        NM_THROW(CmVideoStreamCollectorError, "Unable to fill video block data", code);

    std::uint8_t* target = block->GetPayload();
    for (const auto& payload : payloads) target = std::copy(payload.begin(), payload.end(), target);
    mBlocks.push_back(std::move(block));
}

bool CmVideoStreamCollector::FillBlockHeader(const SmGroup& group, CmGenericVideoByteDataBlock& block) const {
    const SmVideoStreamAttributes& attributes = group.attributes;
    std::uint32_t blockType;
    // The chain stops at the first value that is not accepted, such as a codec without a block
    // type, and the caller then throws.
    return ConvertCodecToBlockType(attributes.codec, blockType) && block.SetDataType(blockType) &&
           block.SetInterlacing(attributes.interlaced, attributes.topFieldFirst, attributes.fieldMode) &&
           block.SetOrientation(attributes.orientation) && block.SetBeginTimeStamp(group.begin) &&
           block.SetPictureWidth(static_cast<std::uint16_t>(mSize.width)) &&
           block.SetPictureHeight(static_cast<std::uint16_t>(mSize.height)) &&
           block.SetHeaderWord2(SizedBlockHeaderWord2);
}

void CmVideoStreamCollector::OnBlockTaken(const CmGenericVideoByteDataBlock& block) {
    mBlocks.push_back(std::make_unique<CmGenericVideoByteDataBlock>(block));
}

bool CmVideoStreamCollector::HandleJPEG(const CmGenericByteData& image, const CmTimeStamp& time) {
    auto block = std::make_unique<CmGenericVideoByteDataBlock>(/*releaseOnDestruction=*/true);
    // Built before the base class sees the image, so data that cannot be turned into a block
    // leaves the open group untouched.
    if (!CreateJPEGVideoBlock(image.GetData(), image.GetLength(), *block, time)) return RefuseUnusableData();
    if (!CmVideoGOPTracker::HandleJPEG(image, time)) return false;
    // The base check does not call OnBlockTaken for images, so the block is queued here, behind
    // that of the group just closed.
    mBlocks.push_back(std::move(block));
    return true;
}

std::unique_ptr<CmGenericVideoByteDataBlock> CmVideoStreamConverter::Convert(
    std::span<const Item> items, const CmTimeStamp& time, const SmVideoCollectorOptions& options) const {
    CmVideoStreamCollector collector;
    collector.SetOptions(options);
    // Reaches the first item only, as HandleData uses it up. A JPEG image after an accepted item
    // would make a second block and thus give null anyway.
    collector.SetLegacyTimeStamp(time);
    for (const auto& [data, length] : items)
        if (!collector.HandleData(CmGenericByteData(data, length, SmAttach::OneThread))) return nullptr;
    // Closes a group that no further key frame ends. After a block or an image nothing is open,
    // and no block is added.
    collector.Flush();
    // No items give no block, and two key frames give two; both return null.
    return collector.GetBlockCount() == 1 ? collector.RetrieveBlock() : nullptr;
}

}  // namespace NmMediaProcessing
