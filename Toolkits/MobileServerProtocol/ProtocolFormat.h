// Constants of the mobile-server protocol, and our limits on what a server may send. See
// doc/mobile-server-protocol.md. The binary media headers are in MediaHeaders.h.
#pragma once

#include <cstddef>
#include <cstdint>
#include <string_view>

namespace NmMobileServerCommunication {

constexpr char DefaultCommunicationUri[] = "/KelvarkMobile/Communication";
constexpr char DefaultMediaUri[] = "/KelvarkMobile/Video";
constexpr std::uint16_t DefaultPort = 80;  // Also for "https".

// Ends the body of every request. A chunk of a command answer that starts with it is filler.
constexpr std::string_view BodyTerminator = "\r\n\r\n";
// The error code with which a server sends a stream request elsewhere.
constexpr std::uint32_t RedirectionErrorCode = 30;

constexpr std::size_t LongestHTTPLine = 16 << 10;
constexpr std::size_t LargestHTTPHeaderBlock = 64 << 10;
constexpr std::size_t MostHTTPHeaders = 200;
constexpr std::uint64_t LargestCommandAnswer = 1 << 20;
constexpr std::uint64_t LargestHeaderArea = 16 << 20;
constexpr std::uint64_t LargestPayload = 256 << 20;
constexpr std::uint64_t LargestPulledBody = 256 << 20;
constexpr std::size_t MostPulledResponses = 65535;

}  // namespace NmMobileServerCommunication
