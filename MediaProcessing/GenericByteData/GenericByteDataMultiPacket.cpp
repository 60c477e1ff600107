/*
 * Walks through the packets inside a multi packet, which lie one after another without an index,
 * to find the one wanted.
 */
#include "MediaProcessing/GenericByteData/GenericByteDataMultiPacket.h"

#include "MediaProcessing/GenericByteData/GenericByteDataSinglePacket.h"

namespace NmMediaProcessing {

bool CmGenericByteDataMultiPacket::FindPacket(std::uint32_t dataType, std::uint64_t index, void*& data,
                                              std::uint64_t& length) const {
    const CmLock lock(*this);
    data = nullptr;
    length = 0;
    if (!SmPacketType::IsSingle(dataType) || !HasOwnHeader()) return false;

    std::uint64_t restLength;
    std::uint8_t* rest = ReadPayload(restLength);
    // The header's count limits the number of steps, and restLength limits how far each packet may
    // reach.
    for (std::uint32_t count = ReadUInt16(SmPacketOffset::MultiCount); count != 0; --count) {
        const CmGenericByteDataSinglePacket packet(rest, restLength, SmAttach::OneThread);
        // The packet is damaged or does not fit into the remaining bytes, so the packets after it cannot be located.
        if (packet.IsEmpty()) return false;
        std::uint64_t foundLength;
        std::uint32_t foundType;
        void* const found = packet.GetData(foundLength, foundType);
        // The index goes down only on a matching type. For index 1 in audio, video, video, the
        // first video lowers it to 0 and the second is returned.
        if (foundType == dataType && index-- == 0) {
            data = found;
            length = foundLength;
            return true;
        }
        // foundLength covers header and payload, so this lands on the next packet's header.
        rest += foundLength;
        restLength -= foundLength;
    }
    return false;
}

std::uint64_t CmGenericByteDataMultiPacket::GetHeaderLength(std::uint32_t dataType) const {
    return dataType == SmPacketType::Multi ? SmPacketLength::MultiHeader : CmGenericByteData::GetHeaderLength(dataType);
}

}  // namespace NmMediaProcessing
