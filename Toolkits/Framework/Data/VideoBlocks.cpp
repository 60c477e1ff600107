/*
 * Moves video between its two forms, single packets and blocks, with the converters doing the
 * actual cutting and joining. The helpers in between prepare packets for decoding: each works on a
 * copy, so a picture's stored bytes stay unchanged while the copy gets another time or additional
 * payload. Converter errors leave the splitting function but become null in the joining one.
 */
#include "Toolkits/Framework/Data/VideoBlocks.h"

#include "MediaProcessing/GenericByteData/GenericByteDataHelpers.h"
#include "MediaProcessing/GenericByteData/GenericByteDataSinglePacket.h"
#include "MediaProcessing/StreamCollector/VideoStreamCollector.h"

namespace NmToolkit {

using namespace NmMediaProcessing;
using NmTimeStamp::CmTimeStamp;

bool SplitVideoBlock(CmVideoBlockConverter& converter, const CmGenericByteData& block, const CmTimeStamp& time,
                     SmPictures pictures, std::vector<CmSharedPacket>& packets) {
    return converter.Convert(block.GetData(), block.GetLength(), &time, packets, pictures);
}

// The comparison is in whole milliseconds, so a smaller difference does not count. Data that is
// not video gives false, and CopyPacket then leaves the copied time alone.
bool HasOtherTimeInPacket(const ImData& picture) {
    const SmStreamPacketHeader header(picture.GetDataPointer(), picture.GetDataSize());
    return header.IsVideo() && header.timeStamp.GetAsMilliseconds() != picture.GetBeginTimeStamp();
}

void CopyPacket(const ImData& picture, CmGenericByteData& packet) {
    packet = CmGenericByteData(picture.GetDataPointer(), picture.GetDataSize());
    // The view is attached to the copy's own bytes, so setting the end time changes the packet in
    // place.
    if (HasOtherTimeInPacket(picture))
        CmGenericVideoStreamDataPacket(packet.GetData(), packet.GetLength(), SmAttach::OneThread)
            .SetEndTimeStamp(CmTimeStamp(picture.GetBeginTimeStamp()));
}

void AddParameterSets(std::vector<std::uint8_t> sets, CmGenericByteData& packet) {
    const CmGenericVideoStreamDataPacket original(packet.GetData(), packet.GetLength(), SmAttach::OneThread);
    const std::uint8_t* const payload = original.GetPayload();
    // The payload is appended to the sets: 30 bytes of sets and a payload of 500 give 530.
    sets.insert(sets.end(), payload, payload + original.GetPayloadLength());
    CmGenericVideoStreamDataPacket completed(/*releaseOnDestruction=*/true);
    std::uint32_t orientation = 0, fieldMode = 0;
    bool isInterlaced = false, isTopFieldFirst = false;
    // The chain stops at the first step that fails, and the packet then keeps its former content.
    // The assignment must come last, because `original` reads from the packet's bytes until then.
    if (completed.Allocate(sets.size()) && completed.SetPayload(sets.data(), sets.size()) &&
        completed.SetCodec(original.GetCodec()) && completed.SetSequenceNumber(original.GetSequenceNumber()) &&
        completed.SetKeyFrame(true) && completed.SetBeginTimeStamp(original.GetBeginTimeStamp()) &&
        completed.SetEndTimeStamp(original.GetEndTimeStamp()) && original.GetOrientation(orientation) &&
        completed.SetOrientation(orientation) && original.GetInterlacing(isInterlaced, isTopFieldFirst, fieldMode) &&
        completed.SetInterlacing(isInterlaced, isTopFieldFirst, fieldMode))
        packet = completed;
}

std::unique_ptr<CmGenericByteData> JoinVideoPackets(
    const std::vector<std::pair<const std::uint8_t*, std::uint64_t>>& packets, const CmTimeStamp& begin) {
    try {
        // Exceptions other than CmError still reach the caller.
        return CmVideoStreamConverter().Convert(packets, begin, {.endAtLastFrame = true});
    } catch (const NmError::CmError&) {
        // The codec is not supported or the key frame is damaged. The caller is a getter, which reports no bytes.
        return nullptr;
    }
}

}  // namespace NmToolkit
