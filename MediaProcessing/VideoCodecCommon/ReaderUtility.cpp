/*
 * Reads bit fields and Exp-Golomb codes from a byte source, loading one byte at a time. ReadBit
 * and ReadBits call LoadByte whenever the position reaches a byte boundary, and the other reads
 * are built on these two. LoadByte also counts the zero bytes before the current one, so bytes
 * have to pass through it in order. SetWorkData must come first, as it sets the source and the
 * limit.
 */
#include "MediaProcessing/VideoCodecCommon/ReaderUtility.h"

#include <algorithm>
#include <bit>

namespace NmMediaProcessing {
namespace {

constexpr const char* TooShort = "Illegal NAL-unit content - NAL-unit too short";
constexpr std::uint64_t SmallestUnit = 4;
constexpr std::uint64_t WidestField = 32;
constexpr std::uint8_t EmulationPreventionByte = 0x03;

}  // namespace

void CmReaderUtility::SetWorkData(ImVideoParserDataSource& source) {
    *this = CmReaderUtility();
    const std::uint64_t size = source.GetSize();
    if (size < SmallestUnit) NM_THROW(CmVideoParserError, TooShort, CmVideoParserErrorCode::UnitTooShort);
    mSource = &source;
    mEnd = 8 * size;
    mLastBit = mEnd - 1;
}

void CmReaderUtility::LoadByte() {
    mByte = mSource->GetByte(mPosition / 8);
    if (mByte == EmulationPreventionByte && mZeroRun >= 2) {
        mPosition += 8;
        mByte = mSource->GetByte(mPosition / 8);
        // The byte after a skipped 03 is data even if it is 03 too: 00 00 03 03 reads as 00 00 03.
        mZeroRun = 0;
    }
    mZeroRun = mByte == 0 ? mZeroRun + 1 : 0;
}

bool CmReaderUtility::ReadBit() {
    if (mPosition >= mEnd) NM_THROW(CmVideoParserError, TooShort, CmVideoParserErrorCode::UnitTooShort);
    if (IsByteAligned()) LoadByte();
    return (mByte >> (7 - mPosition++ % 8) & 1) != 0;
}

std::uint32_t CmReaderUtility::ReadBits(std::uint64_t count) {
    if (count > WidestField)
        NM_THROW(CmVideoParserError, "Field is wider than 32 bits", CmVideoParserErrorCode::IllegalValue);
    std::uint32_t value = 0;
    while (count > 0) {
        // At the limit nothing is loaded, so the check below throws instead of the source being
        // read past its end.
        if (IsByteAligned() && mPosition < mEnd) LoadByte();
        const std::uint64_t leftInByte = 8 - mPosition % 8;
        const std::uint64_t taken = std::min(count, leftInByte);
        if (mPosition + taken > mEnd) NM_THROW(CmVideoParserError, TooShort, CmVideoParserErrorCode::UnitTooShort);
        // Three bits from position 6 take two bits of this byte, then one of the next, shifted in
        // below them.
        value = value << taken | (mByte >> (leftInByte - taken) & ((1u << taken) - 1));
        mPosition += taken;
        count -= taken;
    }
    return value;
}

void CmReaderUtility::SkipBits(std::uint64_t count) {
    // Reading, rather than adding to the position, lets LoadByte find the emulation-prevention
    // bytes on the way.
    for (; count > WidestField; count -= WidestField) ReadBits(WidestField);
    ReadBits(count);
}

std::uint32_t CmReaderUtility::ReadUE() {
    std::uint64_t zeros = 0;
    while (!ReadBit()) ++zeros;
    if (zeros > WidestField)
        NM_THROW(CmVideoParserError, "Golomb Code too long", CmVideoParserErrorCode::GolombCodeTooLong);
    // The code 00101 has two zeros, so the base is 3 and the suffix 01 makes 4. Shifting a 32-bit
    // value by 32 is undefined, hence the condition.
    const std::uint32_t base = zeros < WidestField ? (1u << zeros) - 1 : 0;
    return base + ReadBits(zeros);
}

std::int32_t CmReaderUtility::ReadSE() {
    const std::int64_t code = ReadUE();
    // Codes 1, 2, 3, 4 give 1, -1, 2, -2.
    return static_cast<std::int32_t>(code % 2 != 0 ? (code + 1) / 2 : -(code / 2));
}

void CmReaderUtility::RequireBits(std::uint64_t count) const {
    // The minimum keeps the unsigned subtraction from wrapping when the position is already past
    // the limit.
    if (count > mEnd - std::min(mPosition, mEnd))
        NM_THROW(CmVideoParserError, TooShort, CmVideoParserErrorCode::UnitTooShort);
}

std::uint32_t CmReaderUtility::CeilLog2(std::uint64_t value) {
    // 5 gives the width of 4, which is 3; 8 gives the width of 7, also 3. For 0 the subtraction
    // would wrap.
    return value == 0 ? 0 : static_cast<std::uint32_t>(std::bit_width(value - 1));
}

std::uint64_t CmReaderUtility::FindLastSetBit(std::uint64_t bitIndex) const {
    // Bits 0 and 1 are not examined, so a hit returns at least 1 and 0 can only mean that none was
    // found.
    for (; bitIndex > 1; --bitIndex)
        if ((mSource->GetByte(bitIndex / 8) >> (7 - bitIndex % 8) & 1) != 0) return bitIndex - 1;
    return 0;
}

}  // namespace NmMediaProcessing
