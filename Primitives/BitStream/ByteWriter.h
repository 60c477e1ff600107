// Writes integers and runs of bytes in a given byte order. The type of each number decides its width.
//
// CmByteWriter fills a buffer of fixed size and never writes beyond its end: a call that does not fit returns false
// and changes nothing. CmByteAppender appends to a vector and can only fail with std::bad_alloc. Neither owns its
// target, and neither is thread-safe.
#pragma once

#include <cstddef>
#include <cstdint>
#include <cstring>
#include <span>
#include <vector>

#include "Primitives/BitStream/ByteOrder.h"

namespace NmBitStream {

template <std::endian Order>
class CmByteWriter {
public:
    explicit CmByteWriter(std::span<std::uint8_t> buffer) : mBuffer(buffer) {}
    CmByteWriter(void* buffer, std::size_t size) : mBuffer(static_cast<std::uint8_t*>(buffer), size) {}

    std::size_t GetPosition() const { return mPosition; }
    std::size_t GetRemaining() const { return mBuffer.size() - mPosition; }

    // Writes all of the numbers in order, or none.
    template <std::integral... Numbers>
    [[nodiscard]] bool Write(Numbers... numbers) {
        if (GetRemaining() < (sizeof(Numbers) + ...)) return false;
        ((Store<Order>(mBuffer.data() + mPosition, numbers), mPosition += sizeof(Numbers)), ...);
        return true;
    }
    [[nodiscard]] bool WriteBytes(const void* bytes, std::uint64_t size) {
        if (size > GetRemaining()) return false;
        if (size != 0) std::memcpy(mBuffer.data() + mPosition, bytes, size);
        mPosition += size;
        return true;
    }

private:
    std::span<std::uint8_t> mBuffer;
    std::size_t mPosition = 0;
};

template <std::endian Order>
class CmByteAppender {
public:
    explicit CmByteAppender(std::vector<std::uint8_t>& target) : mTarget(target) {}

    template <std::integral... Numbers>
    void Write(Numbers... numbers) {
        std::size_t position = mTarget.size();
        mTarget.resize(position + (sizeof(Numbers) + ...));
        ((Store<Order>(mTarget.data() + position, numbers), position += sizeof(Numbers)), ...);
    }
    void WriteBytes(const void* bytes, std::size_t size) {
        const auto* const first = static_cast<const std::uint8_t*>(bytes);
        mTarget.insert(mTarget.end(), first, first + size);
    }

private:
    std::vector<std::uint8_t>& mTarget;
};

using CmBigEndianWriter = CmByteWriter<std::endian::big>;
using CmBigEndianAppender = CmByteAppender<std::endian::big>;

}  // namespace NmBitStream
