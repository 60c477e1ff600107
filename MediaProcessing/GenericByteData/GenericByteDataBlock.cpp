#include "MediaProcessing/GenericByteData/GenericByteDataBlock.h"

namespace NmMediaProcessing {

using NmTimeStamp::CmTimeSpan;
using NmTimeStamp::CmTimeStamp;

std::uint16_t CmGenericByteDataBlock::GetHeaderWord(std::uint64_t index) const {
    return index < SmHeaderWord::Count ? GetUInt16(SmPacketOffset::BlockHeaderWords + 2 * index) : 0;
}

bool CmGenericByteDataBlock::SetHeaderWord(std::uint64_t index, std::uint16_t value) {
    return index < SmHeaderWord::Count && SetUInt16(SmPacketOffset::BlockHeaderWords + 2 * index, value);
}

bool CmGenericByteDataBlock::SetFlags(std::uint32_t mask, std::uint32_t value) {
    const CmLock lock(*this);
    return HasOwnHeader() &&
           WriteUInt32(SmPacketOffset::BlockFlags, (ReadUInt32(SmPacketOffset::BlockFlags) & ~mask) | (value & mask));
}

bool CmGenericVideoByteDataBlock::IsEndTimeStampExclusive() const {
    const CmLock lock(*this);
    return HasOwnHeader() && (ReadUInt32(SmPacketOffset::BlockFlags) & SmPacketFlags::BlockEndIsLastImage) == 0;
}

bool CmGenericVideoByteDataBlock::HasValidTiming() const {
    const CmLock lock(*this);
    if (!HasOwnHeader()) return false;
    const std::uint64_t images = ReadUInt16(SmPacketOffset::BlockNumberOfImages);
    const CmTimeStamp begin = ReadTimeStamp(SmPacketOffset::BlockBegin);
    const CmTimeStamp end = ReadTimeStamp(SmPacketOffset::BlockEnd);
    if (images <= 1) return images == 1 && begin == end;
    const std::uint32_t dataType = ReadUInt16(SmPacketOffset::Type);
    return dataType != SmPacketType::JPEGBlock && dataType != SmPacketType::JPEG2000Block && begin < end;
}

bool CmGenericVideoByteDataBlock::GetTimeStampForImage(std::uint64_t index, CmTimeStamp& time) const {
    const CmLock lock(*this);
    if (!HasOwnHeader()) return false;
    const std::uint64_t images = ReadUInt16(SmPacketOffset::BlockNumberOfImages);
    const CmTimeStamp begin = ReadTimeStamp(SmPacketOffset::BlockBegin);
    const CmTimeStamp end = ReadTimeStamp(SmPacketOffset::BlockEnd);
    if (index >= images || end < begin) return false;
    time = begin;
    if (index == 0) return true;
    // Integers that are rounded up put the last image exactly at the end time if that is its own time.
    const bool endIsLast = (ReadUInt32(SmPacketOffset::BlockFlags) & SmPacketFlags::BlockEndIsLastImage) != 0;
    const std::uint64_t intervals = endIsLast ? images - 1 : images;
    const auto length = static_cast<unsigned __int128>(end.GetAsMilliseconds() - begin.GetAsMilliseconds());
    time += CmTimeSpan::FromMilliseconds(static_cast<std::int64_t>((index * length + intervals - 1) / intervals));
    return true;
}

}  // namespace NmMediaProcessing
