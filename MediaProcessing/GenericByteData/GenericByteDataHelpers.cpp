/*
 * Turns a packet whose type is known only at run time into plain fields that can be read without
 * further calls. The video and audio constructors fetch the bytes and their type, then branch: a
 * bare JPEG is taken whole, a multi packet is searched for its first matching stream packet, and
 * the rest goes to a reader that checks the type itself. A non-null payload is the sign of
 * success, so the readers set it only after their checks have passed. After a refusal, other
 * fields may already be filled in.
 */
#include "MediaProcessing/GenericByteData/GenericByteDataHelpers.h"

#include "MediaProcessing/GenericByteData/GenericByteDataBlock.h"
#include "MediaProcessing/GenericByteData/GenericByteDataMultiPacket.h"
#include "MediaProcessing/GenericByteData/GenericByteDataSinglePacket.h"
#include "MediaProcessing/GenericByteData/PacketFields.h"
#include "Primitives/Error/Error.h"

namespace NmMediaProcessing {

using NmTimeStamp::CmTimeStamp;

namespace {

CmTimeStamp TimeOrNow(const CmTimeStamp* time) {
    return time != nullptr ? *time : CmTimeStamp(NmTimeStamp::SmStampKind::Now);
}

// The result 0 also means "not a stream packet", which the constructor below uses to refuse
// blocks, multi packets and bare JPEG images.
std::uint64_t GetStreamHeaderLength(std::uint32_t dataType) {
    switch (dataType) {
        case SmPacketType::VideoStream:
            return SmPacketLength::VideoHeader;
        case SmPacketType::AudioStream:
            return SmPacketLength::AudioHeader;
        case SmPacketType::MetaDataStream:
            return SmPacketLength::MetaDataHeader;
        default:
            return 0;
    }
}

}  // namespace

// Every field is assigned after the last check, so a refused packet leaves all the defaults in
// place.
SmStreamPacketHeader::SmStreamPacketHeader(const void* data, std::uint64_t size) {
    if (data == nullptr || size < SmPacketLength::SmallestHeader) return;
    const auto* const bytes = static_cast<const std::uint8_t*>(data);
    const std::uint32_t type = ReadNumber<std::uint16_t>(bytes + SmPacketOffset::Type);
    const std::uint64_t headerLength = GetStreamHeaderLength(type);
    const std::uint64_t told = ReadNumber<std::uint32_t>(bytes + SmPacketOffset::Length);
    // A length of 0 in the header means that the packet fills the whole buffer.
    const std::uint64_t length = told != 0 ? told : size;
    // Guarantees at least one payload byte and keeps the packet inside the buffer. With a 32-byte
    // video header, a told length of 40 and a size of 50, the payload is 8 bytes and the last 10
    // are ignored. A told length of 0 would give 18.
    if (headerLength == 0 || headerLength >= length || length > size) return;
    payload = bytes + headerLength;
    payloadLength = length - headerLength;
    packet = bytes;
    packetLength = length;
    // IsVideo reads this field, so it must be set before the key frame flag and the time are
    // worked out.
    dataType = type;
    const auto flags = ReadNumber<std::uint16_t>(bytes + SmPacketOffset::VideoFlags);
    keyFrame = IsVideo() && (flags & SmPacketFlags::VideoKeyFrame) != 0;
    timeStamp = ToTimeStamp(
        ReadNumber<std::uint64_t>(bytes + (IsVideo() ? SmPacketOffset::VideoEnd : SmPacketOffset::StreamTime)));
}

CmRawVideoByteDataAccess::CmRawVideoByteDataAccess(const CmGenericByteData& given, bool isLenient,
                                                   const CmTimeStamp* time)
    : lenient(isLenient) {
    std::uint32_t dataType;
    packet = given.GetData(packetLength, dataType);
    if (packet == nullptr) return;
    // From here on the bytes are read without the packet's lock.
    if (dataType == SmPacketType::PlainJPEG) {
        // A bare JPEG has no packet header, so all of its bytes are payload.
        payload = packet;
        payloadLength = packetLength;
        codec = SmVideoCodec::JPEG;
        firstTimeStamp = TimeOrNow(time);
        numberOfImages = 1;
        keyFrame = true;
    } else if (SmPacketType::IsBlock(dataType)) {
        ReadBlock();
    } else if (dataType == SmPacketType::Multi) {
        void* found;
        std::uint64_t length;
        // The reader is a temporary, but `found` points into the packet's bytes and so outlives
        // it. `packet` keeps pointing to the multi packet.
        if (CmGenericByteDataMultiPacket(packet, packetLength, SmAttach::OneThread).FindVideoPacket(found, length))
            ReadStreamPacket(found, length);
    } else {
        ReadStreamPacket(packet, packetLength);
    }
}

// In strict mode the first failed check returns with payload still null. The calls stand before
// `!lenient` in each condition, so they also run, and fill in their results, when lenient.
void CmRawVideoByteDataAccess::ReadBlock() {
    const CmGenericVideoByteDataBlock block(packet, packetLength, SmAttach::OneThread);
    if (!ConvertBlockTypeToCodec(block.GetDataType(), codec) && !lenient) return;
    if (!block.HasValidTiming() && !lenient) return;
    if (!block.GetTimeStampForImage(0, firstTimeStamp) && !lenient) return;
    numberOfImages = block.GetNumberOfImages();
    // Set before the last checks. IsKeyFrame also asks IsValid, so a block that is refused below
    // is not reported as a key frame.
    keyFrame = true;
    if (!block.GetInterlacing(interlaced, topFieldFirst, fieldMode) && !lenient) return;
    if (!block.GetOrientation(orientationCode) && !lenient) return;
    payload = block.GetPayload();
    payloadLength = block.GetPayloadLength();
}

void CmRawVideoByteDataAccess::ReadStreamPacket(const void* data, std::uint64_t length) {
    const CmGenericVideoStreamDataPacket video(data, length, SmAttach::OneThread);
    if (!video.IsVideoPacket()) return;
    // The pointers are equal only for a stand-alone packet. Inside a multi packet the data starts
    // behind the outer header, so the number stays -1.
    if (data == packet) sequenceNumber = video.GetSequenceNumber();
    keyFrame = video.IsKeyFrame();
    codec = video.GetCodec();
    // Every picture of an intra-only codec can be decoded alone, so a missing key frame flag
    // contradicts the codec. Lenient reading accepts the picture but leaves keyFrame false.
    if (!keyFrame && IsIntraOnlyCodec(codec) && !lenient) return;
    if (!video.GetInterlacing(interlaced, topFieldFirst, fieldMode) && !lenient) return;
    if (!video.GetOrientation(orientationCode) && !lenient) return;
    payload = video.GetPayload();
    payloadLength = video.GetPayloadLength();
    firstTimeStamp = video.GetEndTimeStamp();
    keyTimeStamp = video.GetBeginTimeStamp();
    numberOfImages = 1;
}

bool CmRawVideoByteDataAccess::GetTimeStampForImage(std::uint64_t index, CmTimeStamp& time) const {
    if (index >= numberOfImages)
        NM_THROW(NmError::CmIntegrityError, "Invalid image index", NmError::CmIntegrityErrorCode::OutOfRange);
    // Image 0 must be answered from the stored time, because the packet may be a bare JPEG or a
    // stream packet. Those have one image, so only blocks get past this branch.
    if (index == 0) {
        time = firstTimeStamp;
        return true;
    }
    // Reads the packet's bytes again, so the buffer must still exist at this point.
    return CmGenericVideoByteDataBlock(packet, packetLength, SmAttach::OneThread).GetTimeStampForImage(index, time);
}

CmRawAudioByteDataAccess::CmRawAudioByteDataAccess(const CmGenericByteData& given, const CmTimeStamp* time) {
    std::uint32_t dataType;
    packet = given.GetData(packetLength, dataType);
    if (packet == nullptr) return;
    // Codec, channels and sample rate keep their defaults here, so a caller must look at the codec
    // to tell this from real audio.
    if (dataType == SmPacketType::PlainJPEG) {
        payload = packet;
        payloadLength = packetLength;
        timeStamp = TimeOrNow(time);
    } else if (dataType == SmPacketType::Multi) {
        void* found;
        std::uint64_t length;
        if (CmGenericByteDataMultiPacket(packet, packetLength, SmAttach::OneThread).FindAudioPacket(found, length))
            ReadStreamPacket(found, length);
    } else {
        // Blocks and other stream packets also arrive here, and the type check in ReadStreamPacket
        // refuses them.
        ReadStreamPacket(packet, packetLength);
    }
}

// Only the packet type leads to a refusal. An unknown codec is passed on as None, unlike in strict
// video reading, which has more checks.
void CmRawAudioByteDataAccess::ReadStreamPacket(const void* data, std::uint64_t length) {
    const CmGenericAudioStreamDataPacket audio(data, length, SmAttach::OneThread);
    if (!audio.IsAudioPacket()) return;
    codec = audio.GetCodec();
    numberOfChannels = audio.GetNumberOfChannels();
    sampleRate = audio.GetSampleRate();
    bitsPerSample = audio.GetBitsPerSample();
    payload = audio.GetPayload();
    payloadLength = audio.GetPayloadLength();
    timeStamp = audio.GetTimeStamp();
}

}  // namespace NmMediaProcessing
