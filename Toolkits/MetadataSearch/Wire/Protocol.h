// The vocabulary and the limits of the search protocol, which doc/search-protocol.md describes.
#pragma once

#include <cstddef>
#include <cstdint>

namespace NmToolkit::NmSearchWire {

inline constexpr char Version[] = "HTTP/1.1";

struct SmRequestKind {
    const char* method;
    const char* uri;
};
inline constexpr SmRequestKind IndexConfig{"POST", "/index_config"};
inline constexpr SmRequestKind IndexData{"POST", "/index_data"};
inline constexpr SmRequestKind QueryConfig{"POST", "/query_config"};
inline constexpr SmRequestKind QueryUpdate{"POST", "/query_update"};
inline constexpr SmRequestKind QueryStart{"GET", "/query_start"};
inline constexpr SmRequestKind QueryStop{"POST", "/query_stop"};
inline constexpr SmRequestKind AssistantConfig{"POST", "/assistant_config"};
inline constexpr SmRequestKind AssistantProcess{"POST", "/assistant_process"};

enum class SmStatus : std::uint32_t { Ok = 200, NotImplemented = 501 };

namespace NmHeader {
inline constexpr char DeviceId[] = "DeviceId";
inline constexpr char ObjectsTracked[] = "ObjectsTracked";
inline constexpr char PropertyName[] = "PropertyName";
inline constexpr char RequestedProperties[] = "RequestedProperties";
inline constexpr char BeginTime[] = "BeginTime";
inline constexpr char EndTime[] = "EndTime";
inline constexpr char MaxResults[] = "MaxResults";
inline constexpr char Key[] = "Key";
inline constexpr char TransferEncoding[] = "Transfer-Encoding";
inline constexpr char ContentLength[] = "Content-Length";
inline constexpr char ContentType[] = "Content-Type";
}  // namespace NmHeader

inline constexpr char LastChunk[] = "0\r\n\r\n";  // Including the empty trailer.

// Both sides hold their peer to these limits.
inline constexpr std::size_t LongestBody = std::size_t{16} << 20;  // Also of a chunk.
// All declarations together, an assistant request, or a live-status record. These are parsed as XML.
inline constexpr std::size_t LongestXml = std::size_t{1} << 20;
inline constexpr std::size_t MostDeclarations = 256;

// The size of a socket's buffers and of the parser's read-ahead.
inline constexpr std::uint32_t BufferSize = 65536;
// Clients send up to this much ahead. If a large item filled the buffer, sending and receiving would take turns.
inline constexpr std::uint32_t ClientSendBufferSize = 4 * BufferSize;

}  // namespace NmToolkit::NmSearchWire
