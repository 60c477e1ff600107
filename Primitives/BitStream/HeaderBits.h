// Reads the bit fields of a picture or sequence header, most significant bit first.
//
// Past the end it returns zeros and IsOverrun becomes true, so callers need to check only once. A copy continues from
// the same position. Not thread-safe; nothing throws.
#pragma once

#include <cstdint>
#include <span>

#include "Primitives/BitStream/ByteReader.h"

namespace NmBitStream {

class CmHeaderBits {
public:
    enum class SmEscapes { Keep, Remove };  // Whether 00 00 03 stands for 00 00 (H.264 7.4.1).

    explicit CmHeaderBits(std::span<const std::uint8_t> bytes, SmEscapes escapes = SmEscapes::Keep)
        : mBytes(bytes), mEscapes(escapes) {}

    bool IsOverrun() const { return mOverrun; }
    bool Flag() {
        if (mBitsLeft == 0) NextByte();
        return (mByte >> --mBitsLeft & 1) != 0;
    }
    // Returns only the last 32 bits of a larger number.
    std::uint32_t Bits(std::uint32_t count) {
        std::uint32_t value = 0;
        while (count-- > 0) value = value << 1 | Flag();
        return value;
    }
    void Skip(std::uint32_t count) { Bits(count); }

    // Exp-Golomb codes (H.264 9.1).
    std::uint32_t Unsigned() {
        std::uint32_t zeros = 0;
        while (!Flag()) {
            if (++zeros < 32) continue;
            mOverrun = true;
            return 0;
        }
        return (1u << zeros) - 1 + Bits(zeros);
    }
    std::int64_t Signed() {
        const std::int64_t code = Unsigned();
        return code % 2 != 0 ? (code + 1) / 2 : -code / 2;
    }

private:
    void NextByte() {
        bool read = mBytes.Read(mByte);
        if (read && mEscapes == SmEscapes::Remove && mZeros >= 2 && mByte == 3) {
            mZeros = 0;
            read = mBytes.Read(mByte);
        }
        if (!read) {
            mOverrun = true;
            mByte = 0;
        }
        mZeros = mByte == 0 ? mZeros + 1 : 0;
        mBitsLeft = 8;
    }

    CmBigEndianReader mBytes;
    SmEscapes mEscapes;
    std::uint8_t mByte = 0;
    std::uint32_t mBitsLeft = 0, mZeros = 0;
    bool mOverrun = false;
};

}  // namespace NmBitStream
