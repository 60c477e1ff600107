/*
 * Loops over a stream that may move fewer bytes than asked, until a whole span is read or written,
 * and turns failures into errors that name the packet. A packet is read by ReadHeader and then
 * ReadBody, which hands whatever fails to ThrowReceiveError as the cause; WritePacket does the
 * same with ThrowSendError. The kind given to the constructor selects the error class and decides
 * whether sizes are added up.
 */
#include "Database/Packets/PacketStream.h"

#include <algorithm>
#include <array>

#include "Primitives/BitStream/ByteOrder.h"

using NmError::CmError;

namespace NmDatabase {
namespace {

constexpr std::size_t StringGrowthStep = 65536;
constexpr SmPacketLimit RequestSizeLimit{MaxRequestSize, "bytes are allowed in a single request!"};

}  // namespace

std::uint16_t CmPacketReader::ReadHeader() {
    std::array<std::uint8_t, PacketHeaderSize> header;
    try {
        Read(header);
    } catch (const CmError& cause) {
        ThrowReceiveError(mKind == SmPacketKind::Request ? "request header!" : "response header!", cause);
    }
    return NmBitStream::Load<std::endian::big, std::uint16_t>(header.data());
}

void CmPacketReader::Read(std::span<std::uint8_t> bytes) {
    // An empty span must not reach the stream, because a count of 0 is taken as its end.
    while (!bytes.empty()) {
        const std::size_t count = mStream.Read(bytes.data(), bytes.size());
        if (count == 0) NM_THROW(CmError, "The stream ended before the packet was complete!");
        bytes = bytes.subspan(count);
    }
}

std::string CmPacketReader::ReadString(std::uint64_t size) {
    Charge(size);
    std::string string;
    // Each step waits for its bytes before the string grows again. A size of 150000 gives lengths
    // of 65536, 131072 and 150000, so a sender that stops early has cost at most one step too
    // much.
    while (string.size() < size) {
        const std::size_t done = string.size();
        string.resize(std::min(size, done + StringGrowthStep));
        Read({reinterpret_cast<std::uint8_t*>(string.data()) + done, string.size() - done});
    }
    return string;
}

void CmPacketReader::Check(std::uint64_t size, const SmPacketLimit& limit) const {
    if (size > limit.maximum)
        ThrowMalformed(NM_LOCATION, "No more than " + std::to_string(limit.maximum) + " " + limit.tail);
}

void CmPacketReader::Charge(std::uint64_t size) {
    // The total is raised before the check and has 64 bits, so adding 32-bit lengths does not wrap
    // it before the limit is noticed.
    if (mKind == SmPacketKind::Request) Check(mCharged += size, RequestSizeLimit);
}

void CmPacketReader::ThrowMalformed(const std::string& location, const std::string& message) const {
    if (mKind == SmPacketKind::Request) throw CmRequestError(location, message, CmRequestError::Malformed);
    throw CmResponseError(location, message, CmResponseError::Malformed);
}

void CmPacketReader::ThrowReceiveError(const char* packetName, const CmError& cause) const {
    const std::string message = std::string("Error receiving ") + packetName;
    if (mKind == SmPacketKind::Request) NM_THROW(CmRequestError, message, CmRequestError::Receive, cause);
    NM_THROW(CmResponseError, message, CmResponseError::Receive, cause);
}

void CmPacketWriter::WriteHead(std::uint16_t id, std::span<const std::uint8_t> block) {
    // Zeroed because only the id and the block are filled in; bytes 2 to 7 go out as zeros.
    std::array<std::uint8_t, PacketHeaderSize + MaxBlockSize> head{};
    NmBitStream::Store<std::endian::big>(head.data(), id);
    std::copy(block.begin(), block.end(), head.begin() + PacketHeaderSize);
    Write(head.data(), PacketHeaderSize + block.size());
}

void CmPacketWriter::Write(const void* data, std::size_t size) {
    const auto* const bytes = static_cast<const std::uint8_t*>(data);
    for (std::size_t done = 0; done < size;) {
        const std::size_t count = mStream.Write(bytes + done, size - done);
        if (count == 0) NM_THROW(CmError, "The stream accepts no more data!");
        done += count;
    }
}

void CmPacketWriter::ThrowSendError(const char* packetName, const CmError& cause) const {
    const std::string message = std::string("Error sending ") + packetName;
    if (mKind == SmPacketKind::Request) NM_THROW(CmRequestError, message, CmRequestError::Send, cause);
    NM_THROW(CmResponseError, message, CmResponseError::Send, cause);
}

}  // namespace NmDatabase
