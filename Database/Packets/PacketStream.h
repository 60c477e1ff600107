// Moves the bytes of packets over a blocking stream, and reports failures in the error class of their direction.
//
// The stream is borrowed. Use a new reader for each packet, because it adds up the size of a request.
//
// Not thread-safe. Failures: CmRequestError for requests and CmResponseError for responses. The outermost error has the
// code Send or Receive and names the packet; a violated limit is a cause with the code Malformed. After a failure, the
// position in the stream is unknown.
#pragma once

#include <cstdint>
#include <span>
#include <string>

#include "Database/Operations/RequestError.h"
#include "Database/Packets/PacketFormat.h"
#include "Primitives/Common/Streams.h"

namespace NmDatabase {

class CmResponseError : public NmError::CmCodedError<CmResponseError> {
public:
    enum SmCode : std::uint32_t { Malformed = 0, Send = 1, Receive = 2 };
    using CmCodedError::CmCodedError;
};

enum class SmPacketKind { Request, Response };

// The error message is "No more than ", the maximum, a space and the tail.
struct SmPacketLimit {
    std::uint32_t maximum;
    const char* tail;
};

class CmPacketReader {
public:
    CmPacketReader(NmCommon::ImInputStream& stream, SmPacketKind kind) : mStream(stream), mKind(kind) {}

    // Returns the type id.
    std::uint16_t ReadHeader();
    // Throws NmError::CmError if the stream ends first.
    void Read(std::span<std::uint8_t> bytes);
    // Charges the size. The string grows as the bytes arrive, so a length alone takes no memory.
    std::string ReadString(std::uint64_t size);

    void Check(std::uint64_t size, const SmPacketLimit& limit) const;
    // Adds to the size of a request, and throws if that exceeds MaxRequestSize. Responses have no such limit.
    void Charge(std::uint64_t size);
    [[noreturn]] void ThrowMalformed(const std::string& location, const std::string& message) const;
    [[noreturn]] void ThrowReceiveError(const char* packetName, const NmError::CmError& cause) const;

private:
    NmCommon::ImInputStream& mStream;
    const SmPacketKind mKind;
    std::uint64_t mCharged = 0;
};

class CmPacketWriter {
public:
    CmPacketWriter(NmCommon::ImOutputStream& stream, SmPacketKind kind) : mStream(stream), mKind(kind) {}

    // Writes the header and the fixed block, which must not be larger than MaxBlockSize.
    void WriteHead(std::uint16_t id, std::span<const std::uint8_t> block);
    void Write(const void* data, std::size_t size);
    [[noreturn]] void ThrowSendError(const char* packetName, const NmError::CmError& cause) const;

private:
    NmCommon::ImOutputStream& mStream;
    const SmPacketKind mKind;
};

}  // namespace NmDatabase
