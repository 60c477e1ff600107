// A multi packet: complete packets back to back behind one header. It is only read. Threads and failures: as
// CmGenericByteData; what is found points into the multi packet.
#pragma once

#include "MediaProcessing/GenericByteData/GenericByteData.h"

namespace NmMediaProcessing {

// Walks over contained packets from front to back. It takes no lock and copies nothing: the bytes must stay as they
// are.
class CmContainedPackets {
public:
    CmContainedPackets() = default;  // none
    CmContainedPackets(std::uint8_t* data, std::uint64_t length, std::uint32_t count)
        : mRest(data), mRestLength(length), mCount(count) {}
    // False after the last one, and at one that is damaged: what follows it can't be found.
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

    // The index-th stream packet of this type. To visit many packets use GetContainedPackets: this begins in front.
    [[nodiscard]] bool FindPacket(std::uint32_t dataType, std::uint64_t index, void*& data,
                                  std::uint64_t& length) const;
    // The first of its kind.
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
