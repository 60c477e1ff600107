// The bit reader of the H.264 and H.265 parsers. It reads fixed-width fields and Exp-Golomb codes, most significant
// bit first, and skips emulation-prevention bytes (the 03 of 00 00 03) as it goes.
//
// Bit positions count the raw bytes of the source, including emulation-prevention bytes. The reader is a small value:
// copy it to remember a position and assign the copy to return there.
//
// Not thread-safe. Every failure throws CmVideoParserError; reading past the read limit is UnitTooShort.
#pragma once

#include <cstdint>

#include "MediaProcessing/VideoCodecCommon/VideoParserDataSource.h"
#include "MediaProcessing/VideoCodecCommon/VideoParserError.h"

namespace NmMediaProcessing {

class CmReaderUtility {
public:
    // Starts reading at the first bit of `source`, which must hold at least four bytes and outlive the reads.
    void SetWorkData(ImVideoParserDataSource& source);
    // Sets the index of the last bit that may be read.
    void SetReadLimit(std::uint64_t lastBit) { mEnd = lastBit + 1; }

    bool ReadBit();
    // A count above 32 throws IllegalValue.
    std::uint32_t ReadBits(std::uint64_t count);
    [[nodiscard]] std::uint32_t PeekBits(std::uint64_t count) const { return CmReaderUtility(*this).ReadBits(count); }
    void SkipBits(std::uint64_t count);
    // The ue(v) and se(v) codes of H.264 section 9.1.
    std::uint32_t ReadUE();
    std::int32_t ReadSE();
    // Throws UnitTooShort unless `count` more bits lie before the read limit. Call it before sizing a list from a
    // count in the stream.
    void RequireBits(std::uint64_t count) const;

    // Returns the smallest n with 2^n >= value.
    static std::uint32_t CeilLog2(std::uint64_t value);
    // Scans backwards from `bitIndex` for a set bit (the RBSP stop bit) and returns the index before it, or 0.
    std::uint64_t FindLastSetBit(std::uint64_t bitIndex) const;

    bool IsByteAligned() const { return mPosition % 8 == 0; }
    std::uint64_t GetLastBitIndex() const { return mLastBit; }
    // The number of bits after the next one, regardless of the read limit.
    std::int64_t GetRemainingBits() const { return static_cast<std::int64_t>(mLastBit - mPosition); }
    std::int64_t GetBitsBeforeLimit() const { return static_cast<std::int64_t>(mEnd - mPosition); }

private:
    void LoadByte();

    ImVideoParserDataSource* mSource = nullptr;
    std::uint64_t mPosition = 0;
    std::uint64_t mLastBit = 0;
    std::uint64_t mEnd = 0;  // One past the read limit.
    std::uint64_t mZeroRun = 0;
    std::uint8_t mByte = 0;
};

}  // namespace NmMediaProcessing
