// The conversations of doc/search-protocol.md, typed by hand, so that neither side is tested against its own writer.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "Testing/Network.h"
#include "Testing/Program.h"

namespace NmTesting {

using namespace std::string_literals;

struct SmExchange {
    std::string request, reply;
};
using CmConversation = std::vector<SmExchange>;

// Having no Content-Length, this reply has an empty body for ReceiveReply, which takes a missing
// length as 0.
inline const std::string Success = "HTTP/1.1 200 OK\r\n\r\n";
// The blank line that ends the headers is included, so any further header has to go before this
// string.
inline const std::string ChunkedHeaders =
    "Transfer-Encoding: chunked\r\nContent-Type: application/octet-stream\r\n\r\n";
// These strings are built from one another at start-up, in the order of their definitions, so each
// has to stay below the ones it uses.
inline const std::string StreamHead = "HTTP/1.1 200 OK\r\n" + ChunkedHeaders;
// The chunk of size 0 ends the body, and the empty line after it stands for a trailer without
// headers.
inline const std::string EndOfBody = "0\r\n\r\n";
inline const std::string StopRequest = "POST /query_stop HTTP/1.1\r\n\r\n";
inline const std::string StartRequest =
    "GET /query_start HTTP/1.1\r\nBeginTime: 0\r\nEndTime: 99\r\nMaxResults: 5\r\n\r\n";
inline const std::string DeviceHeaders = "DeviceId: door\r\nObjectsTracked: true\r\n";
inline const std::string DefaultEngine = "<?xml version='1.0' encoding='utf-8'?><search_engine/>";
// The sizes are hexadecimal: DefaultEngine has 54 bytes, hence 36. A name chunk and a
// configuration chunk make one declaration.
inline const std::string Declarations = "5\r\nClass\r\n36\r\n" + DefaultEngine + "\r\n" + EndOfBody;

// The object "7" from 10 to 20, with the trigger time 15.
inline const std::string ResultChunk =
    "36\r\n\x02\0\x01\x06\0\x0b"
    "TriggerTime\0\0\0\0\0\0\0\x0f"
    "\0\0\0\0\0\0\0\x0a\0\0\0\0\0\0\0\x14\0\0\0\x01"
    "7\0\0\0\0\0\0\0\0\r\n"s;

// Media without a packet, with the property "Class".
inline const std::string ItemChunk =
    "1a\r\n\x03\0\x01\x05\0\x05"
    "Class\0\0\0\x03"
    "Car\0\0\0\0\0\0\0\0\r\n"s;

inline const SmExchange IndexConfiguration{
    "POST /index_config HTTP/1.1\r\n" + DeviceHeaders + ChunkedHeaders + Declarations, Success};
// This is the head alone. Record chunks such as ItemChunk and then EndOfBody are to follow it.
inline const std::string IndexDataHead = "POST /index_data HTTP/1.1\r\n" + ChunkedHeaders;

// In the order of sending: configure, change a setting, start. The last reply carries its one
// result as a chunk.
inline const CmConversation QueryConversation{
    {"POST /query_config HTTP/1.1\r\n" + DeviceHeaders + "RequestedProperties: TriggerTime;\r\n" + ChunkedHeaders +
         Declarations,
     Success},
    {"POST /query_update HTTP/1.1\r\nKey: Class.value\r\nContent-Length: 3\r\n\r\nCar", Success},
    {StartRequest, StreamHead + ResultChunk + EndOfBody}};

// The property name travels in a header here, so the body is just the configuration, counted in
// decimal (54) instead of chunked. The reply to the erase request has no Content-Length because
// its body is empty, while the ping is echoed with its 7 bytes.
inline const CmConversation AssistantConversation{
    {"POST /assistant_config HTTP/1.1\r\n" + DeviceHeaders +
         "PropertyName: Class\r\nContent-Type: application/octet-stream\r\nContent-Length: 54\r\n\r\n" + DefaultEngine,
     Success},
    {"POST /assistant_process HTTP/1.1\r\nContent-Type: application/octet-stream\r\nContent-Length: 62\r\n\r\n"
     "<erase from='1970-01-01T00:00:01Z' to='1970-01-01T00:00:02Z'/>",
     "HTTP/1.1 200 OK\r\nContent-Type: application/octet-stream\r\n\r\n"},
    {"POST /assistant_process HTTP/1.1\r\nContent-Type: application/octet-stream\r\nContent-Length: 7\r\n\r\n<ping/>",
     "HTTP/1.1 200 OK\r\nContent-Length: 7\r\nContent-Type: application/octet-stream\r\n\r\n<ping/>"}};

// Another program may take the port before the caller does, so be ready to try again.
inline std::uint16_t FindFreePort() { return CmListener().GetPort(); }

}  // namespace NmTesting
