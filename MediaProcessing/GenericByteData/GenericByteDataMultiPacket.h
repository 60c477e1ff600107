// A multi packet holds several complete packets behind one header. This class only reads it, and the pointers that it
// returns point into it.
//
// Threads and failures: as CmGenericByteData.
#pragma once

#include "MediaProcessing/GenericByteData/GenericByteData.h"

namespace NmMediaProcessing {

class CmGenericByteDataMultiPacket : public CmGenericByteData {
public:
    CmGenericByteDataMultiPacket(const void* data, std::uint64_t size, SmAttach how = SmAttach::Borrow) {
        Attach(data, size, how);
    }

    // Finds the index-th stream packet of this type. Each call searches from the start.
    [[nodiscard]] bool FindPacket(std::uint32_t dataType, std::uint64_t index, void*& data,
                                  std::uint64_t& length) const;
    // These find the first packet of their type.
    [[nodiscard]] bool FindVideoPacket(void*& data, std::uint64_t& length) const {
        return FindPacket(SmPacketType::VideoStream, 0, data, length);
    }
    [[nodiscard]] bool FindAudioPacket(void*& data, std::uint64_t& length) const {
        return FindPacket(SmPacketType::AudioStream, 0, data, length);
    }
    [[nodiscard]] bool FindMetadataPacket(void*& data, std::uint64_t& length) const {
        return FindPacket(SmPacketType::MetaDataStream, 0, data, length);
    }

protected:
    bool IsValidDataType(std::uint32_t dataType) const override { return dataType == SmPacketType::Multi; }
    bool CanAllocate() const override { return true; }
    std::uint64_t GetHeaderLength(std::uint32_t dataType) const override NM_REQUIRES(mSection);
};

}  // namespace NmMediaProcessing
