// Reads integers and runs of bytes from a buffer, and never beyond its end. Use it for all bytes that come from files
// or peers.
//
// The reader does not own the buffer. Copying a reader is cheap, and is the way to look ahead.
// Not thread-safe. A call that needs more bytes than remain returns false and changes nothing; nothing throws.
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>
#include <string_view>

#include "Primitives/BitStream/ByteOrder.h"

namespace NmBitStream {

template <std::endian Order>
class CmByteReader {
public:
    CmByteReader() = default;
    explicit CmByteReader(std::span<const std::uint8_t> bytes) : mBytes(bytes) {}
    CmByteReader(const void* bytes, std::size_t size) : mBytes(static_cast<const std::uint8_t*>(bytes), size) {}

    std::size_t GetPosition() const { return mPosition; }
    std::size_t GetRemaining() const { return mBytes.size() - mPosition; }
    bool IsAtEnd() const { return GetRemaining() == 0; }
    // The bytes that have not been read yet.
    std::span<const std::uint8_t> GetRest() const { return mBytes.subspan(mPosition); }

    // Reads all of the numbers in order, or none.
    template <std::integral... Numbers>
    [[nodiscard]] bool Read(Numbers&... numbers) {
        if (GetRemaining() < (sizeof(Numbers) + ...)) return false;
        ((numbers = Load<Order, Numbers>(mBytes.data() + mPosition), mPosition += sizeof(Numbers)), ...);
        return true;
    }
    // The results of ReadBytes and ReadString point into the buffer.
    [[nodiscard]] bool ReadBytes(std::uint64_t size, std::span<const std::uint8_t>& bytes) {
        if (!Skip(size)) return false;
        bytes = mBytes.subspan(mPosition - size, size);
        return true;
    }
    [[nodiscard]] bool ReadString(std::uint64_t size, std::string_view& string) {
        if (!Skip(size)) return false;
        string = {reinterpret_cast<const char*>(mBytes.data()) + (mPosition - size), size};
        return true;
    }
    [[nodiscard]] bool Skip(std::uint64_t size) {
        if (size > GetRemaining()) return false;
        mPosition += size;
        return true;
    }
    // The position counts from the start of the buffer and may be its end.
    [[nodiscard]] bool Seek(std::uint64_t position) {
        if (position > mBytes.size()) return false;
        mPosition = position;
        return true;
    }

private:
    std::span<const std::uint8_t> mBytes;
    std::size_t mPosition = 0;
};

using CmBigEndianReader = CmByteReader<std::endian::big>;
using CmLittleEndianReader = CmByteReader<std::endian::little>;

}  // namespace NmBitStream
