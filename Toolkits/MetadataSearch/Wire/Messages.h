// Builds and reads the messages of the search protocol, for both clients and server.
//
// A message is built whole, so that it can be sent in one write.
//
// Threads: use a message or a parser from one thread at a time. Failures: NmError::CmError, unless noted otherwise.
#pragma once

#include <Ostrakit/Data.h>

#include <cstddef>
#include <cstdint>
#include <map>
#include <memory>
#include <set>
#include <string>
#include <string_view>

#include "Primitives/HTTP/HTTPChunkedMessageBody.h"
#include "Primitives/HTTP/HTTPMessageHeaders.h"
#include "Primitives/HTTP/HTTPParser.h"
#include "Primitives/HTTP/HTTPRequestLine.h"
#include "Toolkits/MetadataSearch/Wire/Protocol.h"

namespace NmToolkit::NmSearchWire {

// Add the headers, and then call one of the methods that return the bytes.
class CmMessage {
public:
    explicit CmMessage(SmRequestKind request);
    explicit CmMessage(SmStatus status);

    // Throws if the value would not arrive unchanged, because of a line break or other white space.
    CmMessage& Header(const char* name, const std::string& value);
    CmMessage& Device(const std::string& deviceId, bool objectsTracked);
    CmMessage& ContentType();
    // Adds nothing if the body is empty.
    CmMessage& ContentLength(const std::string& body);
    // Also adds the content type.
    CmMessage& Chunked();

    std::string WithBody(std::string_view body = {}) const;
    // The body has two chunks for each property: its name and its configuration.
    std::string WithDeclarations(const std::map<std::string, std::string>& properties) const;

private:
    std::string mHead;
};

// These append one chunk to a stream of records. AppendRecord returns false if the data cannot be serialized.
[[nodiscard]] bool AppendRecord(std::string& stream, const ImData& data, const std::set<std::string>& properties);
void AppendErrorRecord(std::string& stream, const std::string& description);

// Also sets the read-ahead and the limits.
void AttachParser(NmHTTP::CmHTTPParser& parser, NmCommon::ImInputStream& stream);

// Reads a header block, or the trailer after the last chunk.
NmHTTP::CmHTTPMessageHeaders ReceiveHeaders(NmHTTP::CmHTTPParser& parser);
// Returns 0 without the header. Throws if its value is not a plain decimal count of at most `limit`.
std::size_t GetContentLength(const NmHTTP::CmHTTPMessageHeaders& headers, std::size_t limit = LongestBody);
bool IsChunked(const NmHTTP::CmHTTPMessageHeaders& headers);
std::string ReceiveBody(NmHTTP::CmHTTPParser& parser, std::size_t length);

// Reading requests.
bool IsRequest(const NmHTTP::CmHTTPRequestLine& line, SmRequestKind kind);
void RequirePost(const NmHTTP::CmHTTPRequestLine& line);
void RequireVersion(const NmHTTP::CmHTTPRequestLine& line);
void RequireNoCountedBody(const NmHTTP::CmHTTPMessageHeaders& headers);
void ReadDevice(const NmHTTP::CmHTTPMessageHeaders& headers, std::string& deviceId, bool& objectsTracked);
// Reads a whole chunked body. The kind, "index" or "search", appears in error messages.
std::map<std::string, std::string> ReceiveDeclarations(NmHTTP::CmHTTPParser& parser, const std::string& kind);

struct SmReply {
    // Unless the status is 200, this throws the body as an error, or the given message if the body is empty.
    void RequireSuccess(const char* messageWithoutBody = "Unknown error!") const;

    std::uint32_t status;
    std::string body;
};
SmReply ReceiveReply(NmHTTP::CmHTTPParser& parser);

// Never returns null. An error record throws ImStreamError, and an invalid live status throws ImConfigurationError.
std::unique_ptr<ImData> DecodeRecord(const NmHTTP::CmHTTPChunk& chunk);

}  // namespace NmToolkit::NmSearchWire
