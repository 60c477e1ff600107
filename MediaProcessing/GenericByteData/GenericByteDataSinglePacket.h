// A stream packet holds one unit of video, audio or metadata. Sequence numbers count packets modulo 65536; a stream
// without numbers has 0 in every packet.
//
// Threads and failures: as CmGenericByteData.
#pragma once

#include "MediaProcessing/GenericByteData/GenericByteData.h"

namespace NmMediaProcessing {

class CmGenericByteDataSinglePacket : public CmGenericByteData {
public:
    CmGenericByteDataSinglePacket() = default;
    explicit CmGenericByteDataSinglePacket(bool releaseOnDestruction) : CmGenericByteData(releaseOnDestruction) {}
    CmGenericByteDataSinglePacket(const void* data, std::uint64_t size, SmAttach how = SmAttach::Borrow) {
        Attach(data, size, how);
    }

    bool IsVideoPacket() const { return GetDataType() == SmPacketType::VideoStream; }
    bool IsAudioPacket() const { return GetDataType() == SmPacketType::AudioStream; }
    bool IsMetadataPacket() const { return GetDataType() == SmPacketType::MetaDataStream; }

protected:
    bool IsValidDataType(std::uint32_t dataType) const override { return SmPacketType::IsSingle(dataType); }

    // All derived classes have the sequence number at the same offset.
    std::uint16_t GetSequenceNumber() const { return GetUInt16(SmPacketOffset::StreamSequenceNumber); }
    bool SetSequenceNumber(std::uint16_t number) { return SetUInt16(SmPacketOffset::StreamSequenceNumber, number); }
    // Returns the sequence number that the preceding packet should have.
    std::uint16_t GetPreviousSequenceNumber() const;
};

class CmGenericVideoStreamDataPacket : public CmGenericByteDataSinglePacket {
public:
    explicit CmGenericVideoStreamDataPacket(bool releaseOnDestruction)
        : CmGenericByteDataSinglePacket(releaseOnDestruction) {}
    CmGenericVideoStreamDataPacket(const void* data, std::uint64_t size, SmAttach how = SmAttach::Borrow) {
        Attach(data, size, how);
    }

    // Returns one of SmVideoCodec, which is None if the header has no valid codec.
    std::uint32_t GetCodec() const;
    bool SetCodec(std::uint32_t codec);
    using CmGenericByteDataSinglePacket::GetPreviousSequenceNumber;
    using CmGenericByteDataSinglePacket::GetSequenceNumber;
    using CmGenericByteDataSinglePacket::SetSequenceNumber;
    bool IsKeyFrame() const { return (GetUInt16(SmPacketOffset::VideoFlags) & SmPacketFlags::VideoKeyFrame) != 0; }
    bool SetKeyFrame(bool keyFrame) {
        return SetPictureFlags(SmPacketOffset::VideoFlags, SmPacketFlags::VideoKeyFrame, keyFrame ? 1 : 0);
    }

    // The begin time is that of the key frame that the picture depends on. The end time is that of the picture itself.
    NmTimeStamp::CmTimeStamp GetBeginTimeStamp() const { return GetTime(SmPacketOffset::StreamTime); }
    NmTimeStamp::CmTimeStamp GetEndTimeStamp() const { return GetTime(SmPacketOffset::VideoEnd); }
    bool SetBeginTimeStamp(const NmTimeStamp::CmTimeStamp& time) { return SetTime(SmPacketOffset::StreamTime, time); }
    bool SetEndTimeStamp(const NmTimeStamp::CmTimeStamp& time) { return SetTime(SmPacketOffset::VideoEnd, time); }

    // fieldMode is one of SmFieldMode.
    bool GetInterlacing(bool& interlaced, bool& topFieldFirst, std::uint32_t& fieldMode) const {
        return GetPictureInterlacing(SmPacketOffset::VideoFlags, interlaced, topFieldFirst, fieldMode);
    }
    bool SetInterlacing(bool interlaced, bool topFieldFirst, std::uint32_t fieldMode) {
        return SetPictureInterlacing(SmPacketOffset::VideoFlags, interlaced, topFieldFirst, fieldMode);
    }
    bool GetOrientation(std::uint32_t& orientationCode) const {
        return GetPictureOrientation(SmPacketOffset::VideoFlags, orientationCode);
    }
    bool SetOrientation(std::uint32_t orientationCode) {
        return SetPictureOrientation(SmPacketOffset::VideoFlags, orientationCode);
    }
    bool SetOrientationFlags(bool verticalFlip, bool horizontalMirror, bool quarterTurn) {
        return SetPictureOrientation(SmPacketOffset::VideoFlags, verticalFlip, horizontalMirror, quarterTurn);
    }

protected:
    bool IsValidDataType(std::uint32_t dataType) const override { return dataType == SmPacketType::VideoStream; }
    bool CanAllocate() const override { return true; }
    std::uint64_t GetHeaderLength(std::uint32_t dataType) const override NM_REQUIRES(mSection);
    std::uint32_t GetDefaultDataType() const override { return SmPacketType::VideoStream; }
};

class CmGenericAudioStreamDataPacket : public CmGenericByteDataSinglePacket {
public:
    explicit CmGenericAudioStreamDataPacket(bool releaseOnDestruction)
        : CmGenericByteDataSinglePacket(releaseOnDestruction) {}
    CmGenericAudioStreamDataPacket(const void* data, std::uint64_t size, SmAttach how = SmAttach::Borrow) {
        Attach(data, size, how);
    }

    // Returns one of SmAudioCodec, which is None if the header has no valid codec.
    std::uint32_t GetCodec() const;
    bool SetCodec(std::uint32_t codec);
    // The meaning depends on the codec. A decoder must be recreated when the value changes.
    std::uint16_t GetCodecParameter() const { return GetUInt16(SmPacketOffset::AudioCodecParameter); }
    bool SetCodecParameter(std::uint16_t value) { return SetUInt16(SmPacketOffset::AudioCodecParameter, value); }

    // The setters return false for invalid values. Channels and bits must be 1 to 255, and samples and rate at least 2.
    std::uint8_t GetNumberOfChannels() const { return GetUInt8(SmPacketOffset::AudioChannels); }
    bool SetNumberOfChannels(std::uint64_t count);
    std::uint8_t GetBitsPerSample() const { return GetUInt8(SmPacketOffset::AudioBits); }
    bool SetBitsPerSample(std::uint64_t bits);
    // The number of samples is per channel.
    std::uint32_t GetNumberOfSamples() const { return GetUInt32(SmPacketOffset::AudioSamples); }
    bool SetNumberOfSamples(std::uint32_t count);
    std::uint32_t GetSampleRate() const { return GetUInt32(SmPacketOffset::AudioRate); }
    bool SetSampleRate(std::uint64_t rate);

    using CmGenericByteDataSinglePacket::GetPreviousSequenceNumber;
    using CmGenericByteDataSinglePacket::GetSequenceNumber;
    using CmGenericByteDataSinglePacket::SetSequenceNumber;
    NmTimeStamp::CmTimeStamp GetTimeStamp() const { return GetTime(SmPacketOffset::StreamTime); }
    bool SetTimeStamp(const NmTimeStamp::CmTimeStamp& time) { return SetTime(SmPacketOffset::StreamTime, time); }
    // Rounded up to whole ticks. Returns zero if the number of samples or the rate is 0.
    NmTimeStamp::CmTimeSpan GetDuration() const;

protected:
    bool IsValidDataType(std::uint32_t dataType) const override { return dataType == SmPacketType::AudioStream; }
    bool CanAllocate() const override { return true; }
    std::uint64_t GetHeaderLength(std::uint32_t dataType) const override NM_REQUIRES(mSection);
    std::uint32_t GetDefaultDataType() const override { return SmPacketType::AudioStream; }
};

class CmGenericMetaDataStreamPacket : public CmGenericByteDataSinglePacket {
public:
    CmGenericMetaDataStreamPacket() = default;
    CmGenericMetaDataStreamPacket(const void* data, std::uint64_t size, SmAttach how = SmAttach::Borrow) {
        Attach(data, size, how);
    }

    // The kind is one of SmMetaDataKind.
    bool SetMetadataKind(std::uint32_t kind);
    using CmGenericByteDataSinglePacket::GetPreviousSequenceNumber;
    using CmGenericByteDataSinglePacket::GetSequenceNumber;
    using CmGenericByteDataSinglePacket::SetSequenceNumber;
    NmTimeStamp::CmTimeStamp GetTimeStamp() const { return GetTime(SmPacketOffset::StreamTime); }
    bool SetTimeStamp(const NmTimeStamp::CmTimeStamp& time) { return SetTime(SmPacketOffset::StreamTime, time); }

protected:
    bool IsValidDataType(std::uint32_t dataType) const override { return dataType == SmPacketType::MetaDataStream; }
    bool CanAllocate() const override { return true; }
    std::uint64_t GetHeaderLength(std::uint32_t dataType) const override NM_REQUIRES(mSection);
    std::uint32_t GetDefaultDataType() const override { return SmPacketType::MetaDataStream; }
};

}  // namespace NmMediaProcessing
