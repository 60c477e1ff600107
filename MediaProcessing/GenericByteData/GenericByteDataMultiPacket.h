// A multi packet holds several complete packets behind one header. This class only reads it, and the pointers that it
// returns point into it.
//
// Threads and failures: as CmGenericByteData.
#pragma once

#include "MediaProcessing/GenericByteData/GenericByteData.h"

namespace NmMediaProcessing {

// Iterates over the contained packets. It neither locks nor copies, so the bytes must not change meanwhile.
class CmContainedPackets {
public:
    CmContainedPackets() = default;  // An empty range.
    CmContainedPackets(std::uint8_t* data, std::uint64_t length, std::uint32_t count)
        : mRest(data), mRestLength(length), mCount(count) {}
    // Returns false after the last packet, and also at a damaged one, because the packets after it cannot be located.
    [[nodiscard]] bool Next(std::uint32_t& dataType, void*& data, std::uint64_t& length);

private:
    std::uint8_t* mRest = nullptr;
    std::uint64_t mRestLength = 0;
    std::uint32_t mCount = 0;
};

class CmGenericByteDataMultiPacket : public CmGenericByteData {
public:
    CmGenericByteDataMultiPacket(const void* data, std::uint64_t size, SmAttach how = SmAttach::Borrow) {
        Attach(data, size, how);
    }

    // Finds the index-th stream packet of this type. Each call searches from the start, so use GetContainedPackets to
    // visit many packets.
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
    CmContainedPackets GetContainedPackets() const;

protected:
    bool IsValidDataType(std::uint32_t dataType) const override { return dataType == SmPacketType::Multi; }
    bool CanAllocate() const override { return true; }
    std::uint64_t GetHeaderLength(std::uint32_t dataType) const override NM_REQUIRES(mSection);

private:
    CmContainedPackets ReadContainedPackets() const NM_REQUIRES(mSection);
};

}  // namespace NmMediaProcessing
