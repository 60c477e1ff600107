// Byte streams over memory that belongs to the caller and must outlive them. They support only the blocking mode.
//
// Threads: not thread-safe. Failures: CmBitStreamError, which is thrown before any data is transferred.
#pragma once

#include <cstddef>
#include <cstdint>
#include <vector>

#include "Primitives/BitStream/BitStreamError.h"
#include "Primitives/Common/Streams.h"

namespace NmBitStream {

// Appends to a byte vector.
class CmWriteBuffer : public NmCommon::ImOutputStream {
public:
    explicit CmWriteBuffer(std::vector<std::uint8_t>* target) : mTarget(target) {}
    std::size_t Write(const void* data, std::size_t count, std::uint32_t mode = OwnMode) override;
    void Flush() override {}

private:
    std::vector<std::uint8_t>* mTarget;
};

// Reads from a byte array. Read returns 0 at the end.
class CmReadBuffer : public NmCommon::ImInputStream {
public:
    CmReadBuffer(const std::uint8_t* data, std::size_t size) : mData(data), mSize(size) {}
    std::size_t Read(void* buffer, std::size_t count, std::uint32_t mode = OwnMode) override;

private:
    const std::uint8_t* mData;
    std::size_t mSize;
    std::size_t mPosition = 0;
};

}  // namespace NmBitStream
