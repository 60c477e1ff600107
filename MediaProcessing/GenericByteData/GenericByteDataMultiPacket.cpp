#include "MediaProcessing/GenericByteData/GenericByteDataMultiPacket.h"

#include "MediaProcessing/GenericByteData/GenericByteDataSinglePacket.h"

namespace NmMediaProcessing {

bool CmContainedPackets::Next(std::uint32_t& dataType, void*& data, std::uint64_t& length) {
    if (mCount == 0) return false;
    // This fails if the packet does not fit into the remaining bytes.
    const CmGenericByteDataSinglePacket packet(mRest, mRestLength, SmAttach::OneThread);
    if (packet.IsEmpty()) {
        mCount = 0;
        return false;
    }
    data = packet.GetData(length, dataType);
    mRest += length;
    mRestLength -= length;
    --mCount;
    return true;
}

bool CmGenericByteDataMultiPacket::FindPacket(std::uint32_t dataType, std::uint64_t index, void*& data,
                                              std::uint64_t& length) const {
    const CmLock lock(*this);
    data = nullptr;
    length = 0;
    if (!SmPacketType::IsSingle(dataType)) return false;
    CmContainedPackets packets = ReadContainedPackets();
    std::uint32_t foundType;
    void* found;
    std::uint64_t foundLength;
    while (packets.Next(foundType, found, foundLength)) {
        if (foundType != dataType || index-- != 0) continue;
        data = found;
        length = foundLength;
        return true;
    }
    return false;
}

CmContainedPackets CmGenericByteDataMultiPacket::GetContainedPackets() const {
    const CmLock lock(*this);
    return ReadContainedPackets();
}

CmContainedPackets CmGenericByteDataMultiPacket::ReadContainedPackets() const {
    if (!HasOwnHeader()) return {};
    std::uint64_t length;
    std::uint8_t* const payload = ReadPayload(length);
    return {payload, length, ReadUInt16(SmPacketOffset::MultiCount)};
}

std::uint64_t CmGenericByteDataMultiPacket::GetHeaderLength(std::uint32_t dataType) const {
    return dataType == SmPacketType::Multi ? SmPacketLength::MultiHeader : CmGenericByteData::GetHeaderLength(dataType);
}

}  // namespace NmMediaProcessing
