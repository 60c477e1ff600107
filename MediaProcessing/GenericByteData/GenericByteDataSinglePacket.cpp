/*
 * Holds the parts of the stream packet classes that do more than read or write one field. Getters
 * turn unknown codecs into None, and setters check the range before they write, so a refused value
 * leaves the header as it was. Each GetHeaderLength knows its own packet type and leaves the
 * others to the base class.
 */
#include "MediaProcessing/GenericByteData/GenericByteDataSinglePacket.h"

#include <cmath>

namespace NmMediaProcessing {

using NmTimeStamp::CmTimeSpan;

// The subtraction is done in int and cut back to 16 bits, so 0 gives 65535. Without a header the
// result is 0.
std::uint16_t CmGenericByteDataSinglePacket::GetPreviousSequenceNumber() const {
    const CmLock lock(*this);
    return HasOwnHeader() ? static_cast<std::uint16_t>(ReadUInt16(SmPacketOffset::StreamSequenceNumber) - 1) : 0;
}

std::uint64_t CmGenericVideoStreamDataPacket::GetHeaderLength(std::uint32_t dataType) const {
    return dataType == SmPacketType::VideoStream ? SmPacketLength::VideoHeader
                                                 : CmGenericByteData::GetHeaderLength(dataType);
}

std::uint32_t CmGenericVideoStreamDataPacket::GetCodec() const {
    const std::uint32_t codec = GetUInt16(SmPacketOffset::StreamCodec);
    return SmVideoCodec::IsValid(codec) ? codec : SmVideoCodec::None;
}

bool CmGenericVideoStreamDataPacket::SetCodec(std::uint32_t codec) {
    // The check comes first, so the cast to 16 bits is reached only by known codecs.
    return SmVideoCodec::IsValid(codec) && SetUInt16(SmPacketOffset::StreamCodec, static_cast<std::uint16_t>(codec));
}

std::uint64_t CmGenericAudioStreamDataPacket::GetHeaderLength(std::uint32_t dataType) const {
    return dataType == SmPacketType::AudioStream ? SmPacketLength::AudioHeader
                                                 : CmGenericByteData::GetHeaderLength(dataType);
}

std::uint32_t CmGenericAudioStreamDataPacket::GetCodec() const {
    const std::uint32_t codec = GetUInt16(SmPacketOffset::StreamCodec);
    return SmAudioCodec::IsValid(codec) ? codec : SmAudioCodec::None;
}

bool CmGenericAudioStreamDataPacket::SetCodec(std::uint32_t codec) {
    return SmAudioCodec::IsValid(codec) && SetUInt16(SmPacketOffset::StreamCodec, static_cast<std::uint16_t>(codec));
}

// The count is compared at its full 64 bits. If it were narrowed first, 258 would be stored as 2.
bool CmGenericAudioStreamDataPacket::SetNumberOfChannels(std::uint64_t count) {
    return count >= 1 && count <= UINT8_MAX &&
           SetUInt8(SmPacketOffset::AudioChannels, static_cast<std::uint8_t>(count));
}

bool CmGenericAudioStreamDataPacket::SetBitsPerSample(std::uint64_t bits) {
    return bits >= 1 && bits <= UINT8_MAX && SetUInt8(SmPacketOffset::AudioBits, static_cast<std::uint8_t>(bits));
}

// Needs no upper limit, because the parameter is as wide as the field.
bool CmGenericAudioStreamDataPacket::SetNumberOfSamples(std::uint32_t count) {
    return count >= 2 && SetUInt32(SmPacketOffset::AudioSamples, count);
}

bool CmGenericAudioStreamDataPacket::SetSampleRate(std::uint64_t rate) {
    return rate >= 2 && rate <= UINT32_MAX && SetUInt32(SmPacketOffset::AudioRate, static_cast<std::uint32_t>(rate));
}

// One lock covers the header check and both reads, so the samples and the rate belong to the same
// packet.
CmTimeSpan CmGenericAudioStreamDataPacket::GetDuration() const {
    const CmLock lock(*this);
    if (!HasOwnHeader()) return CmTimeSpan();
    const std::uint32_t samples = ReadUInt32(SmPacketOffset::AudioSamples);
    const std::uint32_t rate = ReadUInt32(SmPacketOffset::AudioRate);
    // The setters refuse 0, but a header that was filled in elsewhere may contain it, and the
    // division below needs a rate.
    if (samples == 0 || rate == 0) return CmTimeSpan();
    // Without the cast this would be an integer division, which gives 0 for any packet shorter
    // than a second.
    const double milliseconds = static_cast<double>(samples) / rate * 1000;
    const double whole = std::floor(milliseconds);
    // Only the part below a millisecond is rounded up. 1024 samples at 44100 Hz last about 23.22
    // ms: 23 whole ones, and 0.22 that becomes ticks. 4000 samples at 8000 Hz are exactly 500 ms
    // and add no ticks.
    const double ticks = std::ceil((milliseconds - whole) * CmTimeSpan::TicksPerMillisecond);
    return CmTimeSpan::FromMilliseconds(static_cast<std::int64_t>(whole)) +
           CmTimeSpan::FromTicks(static_cast<std::int64_t>(ticks));
}

std::uint64_t CmGenericMetaDataStreamPacket::GetHeaderLength(std::uint32_t dataType) const {
    return dataType == SmPacketType::MetaDataStream ? SmPacketLength::MetaDataHeader
                                                    : CmGenericByteData::GetHeaderLength(dataType);
}

// The kinds from First to Event are accepted as one range. The kind is stored at the offset where
// video and audio packets have their codec.
bool CmGenericMetaDataStreamPacket::SetMetadataKind(std::uint32_t kind) {
    return kind >= SmMetaDataKind::First && kind <= SmMetaDataKind::Event &&
           SetUInt16(SmPacketOffset::StreamCodec, static_cast<std::uint16_t>(kind));
}

}  // namespace NmMediaProcessing
