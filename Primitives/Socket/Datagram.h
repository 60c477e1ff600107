// One datagram in memory. It can be filled and read as a byte stream: reading goes on to the end of the datagram,
// writing to the end of the buffer, and both answer how many bytes there were or fitted.
//
// Threads: one at a time. Failures: none.
#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>

#include "Primitives/Common/Streams.h"

namespace NmSocket {

class CmDatagram : public NmCommon::ImInputOutputStream {
public:
    explicit CmDatagram(std::size_t capacity);
    // In the caller's buffer, whose first `length` bytes are the datagram.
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
    // For who fills the buffer directly; both positions return to the start.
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
