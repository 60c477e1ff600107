// Flat descriptions of the video or audio in a packet of any type, for those who don't care which type it was.
//
// A description points into the packet, copies nothing and is valid as long as the packet's buffer stays as it is.
// A packet that holds no such media gives one whose IsValid is false.
//
// Threads: plain values. Failures: reading never throws; only GetTimeStampForImage does, for an index out of range.
#pragma once

#include <cstdint>

#include "MediaProcessing/GenericByteData/GenericByteData.h"

namespace NmMediaProcessing {

// What the header of a stream packet says, whatever it carries, read without a lock: every live packet passes here.
struct SmStreamPacketHeader {
    SmStreamPacketHeader() = default;
    // Takes whole video, audio and metadata stream packets.
    SmStreamPacketHeader(const void* data, std::uint64_t size);
    bool IsValid() const { return payload != nullptr; }
    bool IsVideo() const { return dataType == SmPacketType::VideoStream; }

    const std::uint8_t* payload = nullptr;
    std::uint64_t payloadLength = 0;
    const std::uint8_t* packet = nullptr;
    std::uint64_t packetLength = 0;
    std::uint32_t dataType = 0;
    bool keyFrame = false;               // only of video
    NmTimeStamp::CmTimeStamp timeStamp;  // of video that of the picture
};

class CmRawVideoByteDataAccess {
public:
    // Takes blocks, bare JPEG images, video stream packets and the first of these in a multi packet. A lenient
    // description also takes headers with an unknown codec, no images or impossible times: don't divide by
    // numberOfImages. The time is that of a bare JPEG, which has none itself; null means now.
    CmRawVideoByteDataAccess(const CmGenericByteData& packet, bool lenient, const NmTimeStamp::CmTimeStamp* time);

    bool IsValid() const { return payload != nullptr; }
    bool IsKeyFrame() const { return IsValid() && keyFrame; }
    bool IsTopFieldFirst() const { return topFieldFirst; }
    // An index that is not below numberOfImages throws CmIntegrityError, code 2. False when the times are impossible.
    [[nodiscard]] bool GetTimeStampForImage(std::uint64_t index, NmTimeStamp::CmTimeStamp& time) const;

    const std::uint8_t* payload = nullptr;
    std::uint64_t payloadLength = 0;
    const std::uint8_t* packet = nullptr;  // The packet as it was given, a whole multi packet too.
    std::uint64_t packetLength = 0;
    std::uint32_t codec = SmVideoCodec::None;
    std::uint32_t orientationCode = 0;
    bool interlaced = false;
    bool topFieldFirst = false;
    std::uint32_t fieldMode = 0;
    NmTimeStamp::CmTimeStamp firstTimeStamp;
    std::uint64_t numberOfImages = 0;
    bool keyFrame = false;
    bool lenient = false;
    std::int32_t sequenceNumber = -1;  // Only a video stream packet by itself has one.

private:
    void ReadBlock();
    void ReadStreamPacket(const void* data, std::uint64_t length);
};

class CmRawAudioByteDataAccess {
public:
    // Takes audio stream packets and the first of these in a multi packet; a bare JPEG too, with codec 0.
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
