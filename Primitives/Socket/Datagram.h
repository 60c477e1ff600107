// One datagram in memory, which can be used as a byte stream. Read stops at the end of the datagram and Write stops at
// the end of the buffer. Both return the number of bytes transferred.
//
// Not thread-safe. Nothing throws.
#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>

#include "Primitives/Common/Streams.h"

namespace NmSocket {

class CmDatagram : public NmCommon::ImInputOutputStream {
public:
    explicit CmDatagram(std::size_t capacity);
    // Uses the caller's buffer, whose first `length` bytes are the datagram.
    CmDatagram(std::size_t length, std::size_t capacity, std::uint8_t* buffer);
    CmDatagram(const CmDatagram&) = delete;
    CmDatagram& operator=(const CmDatagram&) = delete;

    std::size_t Read(void* buffer, std::size_t count, std::uint32_t mode = OwnMode) override;
    std::size_t Write(const void* data, std::size_t count, std::uint32_t mode = OwnMode) override;
    void Flush() override {}

    std::uint8_t* GetData() { return mBuffer; }
    const std::uint8_t* GetData() const { return mBuffer; }
    std::size_t GetLength() const { return mLength; }
    std::size_t GetCapacity() const { return mCapacity; }
    // Call this after filling the buffer directly. It resets the read and write positions.
    void SetLength(std::size_t length);

private:
    const std::unique_ptr<std::uint8_t[]> mOwn;
    std::uint8_t* const mBuffer;
    const std::size_t mCapacity;
    std::size_t mLength = 0;
    std::size_t mReadPosition = 0;
    std::size_t mWritePosition = 0;
};

}  // namespace NmSocket
