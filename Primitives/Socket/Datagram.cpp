#include "Primitives/Socket/Datagram.h"

#include <algorithm>
#include <cstring>

namespace NmSocket {

CmDatagram::CmDatagram(std::size_t capacity)
    : mOwn(std::make_unique_for_overwrite<std::uint8_t[]>(capacity)), mBuffer(mOwn.get()), mCapacity(capacity) {}
CmDatagram::CmDatagram(std::size_t length, std::size_t capacity, std::uint8_t* buffer)
    : mBuffer(buffer), mCapacity(capacity), mLength(std::min(length, capacity)) {}

std::size_t CmDatagram::Read(void* buffer, std::size_t count, std::uint32_t) {
    count = std::min(count, mLength - mReadPosition);
    if (count == 0) return 0;
    std::memcpy(buffer, mBuffer + mReadPosition, count);
    mReadPosition += count;
    return count;
}

std::size_t CmDatagram::Write(const void* data, std::size_t count, std::uint32_t) {
    count = std::min(count, mCapacity - mWritePosition);
    if (count == 0) return 0;
    std::memcpy(mBuffer + mWritePosition, data, count);
    mWritePosition += count;
    mLength = std::max(mLength, mWritePosition);
    return count;
}

void CmDatagram::SetLength(std::size_t length) {
    mLength = std::min(length, mCapacity);
    mReadPosition = mWritePosition = 0;
}

}  // namespace NmSocket
