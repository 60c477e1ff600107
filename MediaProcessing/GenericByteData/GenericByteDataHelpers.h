// Type-independent views of the video or audio in a packet.
//
// A view points into the packet without copying, and is valid for as long as the packet's buffer is unchanged. If the
// packet has no such media, IsValid returns false.
//
// These are value types. Only GetTimeStampForImage throws, for an index out of range.
#pragma once

#include <cstdint>

#include "MediaProcessing/GenericByteData/GenericByteData.h"

namespace NmMediaProcessing {

// The header fields that all stream packets share. They are read without a lock, because every live packet needs them.
struct SmStreamPacketHeader {
    SmStreamPacketHeader() = default;
    // Accepts complete video, audio and metadata stream packets.
    SmStreamPacketHeader(const void* data, std::uint64_t size);
    bool IsValid() const { return payload != nullptr; }
    bool IsVideo() const { return dataType == SmPacketType::VideoStream; }

    const std::uint8_t* payload = nullptr;
    std::uint64_t payloadLength = 0;
    const std::uint8_t* packet = nullptr;
    std::uint64_t packetLength = 0;
    std::uint32_t dataType = 0;
    bool keyFrame = false;               // Set only for video.
    NmTimeStamp::CmTimeStamp timeStamp;  // For video, the time of the picture itself.
};

class CmRawVideoByteDataAccess {
public:
    // Accepts blocks, bare JPEG images and video stream packets, or the first of these in a multi packet. If lenient is
    // true, it also accepts an unknown codec, invalid times or no images, so numberOfImages may be 0. `time` is used
    // for a bare JPEG, which has no time of its own; null means the current time.
    CmRawVideoByteDataAccess(const CmGenericByteData& packet, bool lenient, const NmTimeStamp::CmTimeStamp* time);

    bool IsValid() const { return payload != nullptr; }
    bool IsKeyFrame() const { return IsValid() && keyFrame; }
    bool IsTopFieldFirst() const { return topFieldFirst; }
    // Returns false if the times are invalid. Throws CmIntegrityError (OutOfRange) unless index is below
    // numberOfImages.
    [[nodiscard]] bool GetTimeStampForImage(std::uint64_t index, NmTimeStamp::CmTimeStamp& time) const;

    const std::uint8_t* payload = nullptr;
    std::uint64_t payloadLength = 0;
    const std::uint8_t* packet = nullptr;  // The packet that was passed in, which may be a multi packet.
    std::uint64_t packetLength = 0;
    std::uint32_t codec = SmVideoCodec::None;
    std::uint32_t orientationCode = 0;
    bool interlaced = false;
    bool topFieldFirst = false;
    std::uint32_t fieldMode = 0;
    NmTimeStamp::CmTimeStamp firstTimeStamp;
    NmTimeStamp::CmTimeStamp keyTimeStamp;  // For a stream packet, the time of the key frame that it depends on.
    std::uint64_t numberOfImages = 0;
    bool keyFrame = false;
    bool lenient = false;
    std::int32_t sequenceNumber = -1;  // Set only for a stand-alone video stream packet.

private:
    void ReadBlock();
    void ReadStreamPacket(const void* data, std::uint64_t length);
};

class CmRawAudioByteDataAccess {
public:
    // Accepts an audio stream packet, or the first one in a multi packet. It also accepts a bare JPEG, with codec 0.
    CmRawAudioByteDataAccess(const CmGenericByteData& packet, const NmTimeStamp::CmTimeStamp* time);

    bool IsValid() const { return payload != nullptr; }
    const NmTimeStamp::CmTimeStamp& GetTimeStamp() const { return timeStamp; }

    const std::uint8_t* payload = nullptr;
    std::uint64_t payloadLength = 0;
    const std::uint8_t* packet = nullptr;
    std::uint64_t packetLength = 0;
    std::uint32_t codec = SmAudioCodec::None;
    NmTimeStamp::CmTimeStamp timeStamp;
    std::uint64_t numberOfChannels = 0;
    std::uint64_t sampleRate = 0;
    std::uint64_t bitsPerSample = 0;

private:
    void ReadStreamPacket(const void* data, std::uint64_t length);
};

}  // namespace NmMediaProcessing
