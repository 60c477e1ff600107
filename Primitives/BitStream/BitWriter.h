// Writes bit fields to an output stream, most significant bit first. Each byte is written as soon as it is full; an
// incomplete last byte is never written.
//
// Threads: not thread-safe. Failures: CmBitStreamError, and whatever the stream throws.
#pragma once

#include <concepts>
#include <cstdint>

#include "Primitives/BitStream/BitStreamError.h"
#include "Primitives/Common/Streams.h"

namespace NmBitStream {

class CmBitWriter {
public:
    // The caller keeps ownership of the stream.
    explicit CmBitWriter(NmCommon::ImOutputStream* out) : mOut(out) {}
    CmBitWriter(const CmBitWriter&) = delete;
    CmBitWriter& operator=(const CmBitWriter&) = delete;

    // Writes the lowest bitCount bits of the value.
    template <std::unsigned_integral T>
    requires(sizeof(T) <= 4) void Write(const T& value, const std::uint32_t& bitCount) {
        if (mOut == nullptr) NM_THROW(CmBitStreamError, "No output data has been set", CmBitStreamError::NoData);
        if (bitCount > sizeof(T) * 8)
            NM_THROW(CmBitStreamError, "Illegal parameter combination", CmBitStreamError::TooManyBits);
        // The new bits are appended below the pending ones.
        const std::uint64_t mask = (std::uint64_t{1} << bitCount) - 1;
        const std::uint64_t bits = std::uint64_t{mPending} << bitCount | (value & mask);
        const std::uint32_t count = mPendingCount + bitCount;
        std::uint8_t full[4];
        for (std::uint32_t i = 0; i < count / 8; ++i)
            full[i] = static_cast<std::uint8_t>(bits >> (count - 8 * (i + 1)));
        if (count >= 8) mOut->Write(full, count / 8, NmCommon::ImStreamTypes::Blocking);
        mPendingCount = count % 8;
        mPending = static_cast<std::uint8_t>(bits & ((1u << mPendingCount) - 1));
    }

private:
    NmCommon::ImOutputStream* mOut;
    std::uint32_t mPendingCount = 0;
    std::uint8_t mPending = 0;
};

}  // namespace NmBitStream
