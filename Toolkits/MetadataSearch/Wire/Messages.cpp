/*
 * Writes and reads the HTTP/1.1 messages of the metadata search. For sending, CmMessage gathers
 * the head line by line and WithBody or WithDeclarations closes it, while AppendRecord and
 * AppendErrorRecord add chunks to a stream. For receiving, AttachParser comes first, and then the
 * start line, the headers and the body or chunks must be read in that order, because each function
 * goes on where the last one stopped. Unacceptable input ends in a CmError, so a caller that gets
 * a value back can rely on the checks made here.
 */
#include "Toolkits/MetadataSearch/Wire/Messages.h"

#include <charconv>
#include <utility>

#include "Primitives/Error/Error.h"
#include "Primitives/HTTP/HTTPMessageBody.h"
#include "Primitives/HTTP/HTTPStatusLine.h"
#include "Primitives/HTTP/Sending.h"
#include "Toolkits/Framework/Data/ToolkitDataSerializer.h"
#include "Toolkits/Framework/Errors/ToolkitErrors.h"

namespace NmToolkit::NmSearchWire {
namespace {

using NmError::CmError;
using NmHTTP::CmHTTPMessageHeaders;
using NmHTTP::CmHTTPParser;
using NmHTTP::CmHTTPRequestLine;
using CmSerializer = CmToolkitDataSerializer;

constexpr std::uint8_t LiveStatusRecord = 4;  // The record's first byte; see doc/toolkit-data-record.md.

// Copies by length, so zero bytes inside a record survive.
std::string ToString(const NmHTTP::CmHTTPBuffer& buffer) {
    return {buffer.GetData(), buffer.GetData() + buffer.GetLength()};
}

// Writes the size in hexadecimal, so 54 bytes begin with "36". Empty bytes would give "0" and an
// empty line, which is the end of a body.
void AppendChunk(std::string& stream, const std::string& bytes) {
    // Sixteen digits are enough for any 64-bit size. to_chars adds no terminating zero, so its end
    // pointer bounds the append.
    char digits[16];
    stream.append(digits, std::to_chars(digits, digits + sizeof digits, bytes.size(), 16).ptr);
    stream.append("\r\n").append(bytes).append("\r\n");
}

// Returns a pointer to the added bytes.
std::uint8_t* Extend(std::string& stream, std::size_t size) {
    // Growing the string may move its buffer, so the returned pointer is good only until the
    // stream grows again.
    stream.resize(stream.size() + size);
    return reinterpret_cast<std::uint8_t*>(stream.data()) + stream.size() - size;
}

// Charges the chunk to the budget. One that exceeds it is refused before its bytes are read.
std::string ReceiveChunkWithin(CmHTTPParser& parser, std::size_t& budget) {
    NmHTTP::CmHTTPChunk chunk;
    parser.SetLimits({.body = budget});
    chunk.Receive(parser);
    parser.SetLimits({.body = LongestBody});
    // Cannot wrap around, as the limit above kept the chunk within the budget. A name of 5 bytes
    // and a configuration of 54 leave 59 less for what follows.
    budget -= chunk.GetLength();
    return ToString(chunk);
}

}  // namespace

// The head stays open for headers; the blank line that ends it is added by WithBody.
CmMessage::CmMessage(SmRequestKind request)
    : mHead(std::string(request.method) + ' ' + request.uri + ' ' + Version + "\r\n") {}

CmMessage::CmMessage(SmStatus status)
    : mHead(std::string(Version) + (status == SmStatus::Ok ? " 200 OK\r\n" : " 501 Not Implemented\r\n")) {}

// A name like "front door" passes, but two spaces in a row, a tab or a space at either end throw
// before the head is changed.
CmMessage& CmMessage::Header(const char* name, const std::string& value) {
    NmHTTP::CheckLineText(value);
    // HTTP drops white space around a value and reduces it elsewhere, which would make another device or key of it.
    if (value.starts_with(' ') || value.ends_with(' ') || value.find("  ") != value.npos ||
        value.find('\t') != value.npos)
        NM_THROW(CmError, std::string(name) + " cannot be sent over HTTP because of the white space in it!");
    mHead.append(name).append(": ").append(value).append("\r\n");
    return *this;
}

CmMessage& CmMessage::Device(const std::string& deviceId, bool objectsTracked) {
    return Header(NmHeader::DeviceId, deviceId).Header(NmHeader::ObjectsTracked, objectsTracked ? "true" : "false");
}

CmMessage& CmMessage::ContentType() { return Header(NmHeader::ContentType, "application/octet-stream"); }

// An empty body gets no header, which GetContentLength reads as 0. The same body must then be
// given to WithBody.
CmMessage& CmMessage::ContentLength(const std::string& body) {
    return body.empty() ? *this : Header(NmHeader::ContentLength, std::to_string(body.size()));
}

// Announces chunks without adding any. The body must then be made of chunks and end with
// LastChunk.
CmMessage& CmMessage::Chunked() { return Header(NmHeader::TransferEncoding, "chunked").ContentType(); }

std::string CmMessage::WithBody(std::string_view body) const { return (mHead + "\r\n").append(body); }

// Sends each property as two chunks, name and then configuration, in the map's sorted order.
// Chunked has to be called before this, since the header is not added here.
std::string CmMessage::WithDeclarations(const std::map<std::string, std::string>& properties) const {
    std::string bytes = WithBody();
    for (const auto& [name, configuration] : properties) {
        // An empty chunk would end the body.
        if (name.empty()) NM_THROW(CmError, "Cannot send a declaration with an empty property name!");
        AppendChunk(bytes, name);
        AppendChunk(bytes, configuration);
    }
    return bytes + LastChunk;
}

// Returns false and leaves the stream as it was if the record's size is 0 or more than
// LongestBody.
bool AppendRecord(std::string& stream, const ImData& data, const std::set<std::string>& properties) {
    const std::uint64_t size = CmSerializer::GetSerializedToolkitDataSize(data, properties);
    if (size == 0 || size > LongestBody) return false;
    // The writer gets a bare pointer, so the room for the whole chunk must exist before it runs.
    std::uint8_t* cursor = Extend(stream, CmSerializer::GetToolkitDataChunkSize(size));
    return CmSerializer::WriteToolkitDataChunk(data, properties, size, cursor);
}

void AppendErrorRecord(std::string& stream, const std::string& description) {
    const std::string typeName = "QueryError";
    const CmStreamError<ImStreamError::Read> error(description);
    // The size and the writing below must use the same type name and error, or the chunk would not
    // fit the room made for it.
    std::uint8_t* cursor = Extend(stream, CmSerializer::GetErrorChunkSize(typeName, error));
    CmSerializer::WriteErrorChunk(typeName, error, cursor);
}

// Must come before anything is received. The body limit set here is the one that
// ReceiveChunkWithin restores after each chunk.
void AttachParser(CmHTTPParser& parser, NmCommon::ImInputStream& stream) {
    parser.AttachStream(&stream, BufferSize);
    parser.SetLimits({.body = LongestBody});
}

CmHTTPMessageHeaders ReceiveHeaders(CmHTTPParser& parser) {
    CmHTTPMessageHeaders headers;
    headers.Receive(parser);
    return headers;
}

// A missing header counts as 0. "12" gives 12, while an empty value, "-1", "12a", a number too big
// for the type or one above the limit throws.
std::size_t GetContentLength(const CmHTTPMessageHeaders& headers, std::size_t limit) {
    const std::string* const text = headers.Find(NmHeader::ContentLength);
    if (!text) return 0;
    std::size_t length = 0;
    const char* const end = text->data() + text->size();
    const auto parsed = std::from_chars(text->data(), end, length);
    // Without the test of the end pointer, "12a" would pass as 12 and the rest of the stream would
    // be read from the wrong place.
    if (parsed.ec != std::errc() || parsed.ptr != end || length > limit)
        NM_THROW(CmError, "Received a Content-Length that is not a count of at most " + std::to_string(limit) + "!");
    return length;
}

// The comparison is exact: other capitals or a list of encodings do not count as chunked.
bool IsChunked(const CmHTTPMessageHeaders& headers) {
    return headers.GetValue(NmHeader::TransferEncoding) == "chunked";
}

std::string ReceiveBody(CmHTTPParser& parser, std::size_t length) {
    NmHTTP::CmHTTPMessageBody body;
    body.Receive(parser, length);
    return ToString(body);
}

bool IsRequest(const CmHTTPRequestLine& line, SmRequestKind kind) {
    return line.GetMethod().text == kind.method && line.GetRequestURI().text == kind.uri;
}

void RequirePost(const CmHTTPRequestLine& line) {
    if (line.GetMethod().text != "POST") NM_THROW(CmError, "Received a non 'POST' request!");
}

void RequireVersion(const CmHTTPRequestLine& line) {
    if (line.GetHTTPVersion().text != Version) NM_THROW(CmError, "Received a non 'HTTP/1.1' request!");
}

// Chunked requests have no Content-Length and so pass, as does an explicit 0.
void RequireNoCountedBody(const CmHTTPMessageHeaders& headers) {
    if (GetContentLength(headers) != 0) NM_THROW(CmError, "Received data request unexpectedly having a message body!");
}

// Both headers are required, and the flag has to be spelled exactly as Device writes it. If this
// throws, objectsTracked keeps its old value.
void ReadDevice(const CmHTTPMessageHeaders& headers, std::string& deviceId, bool& objectsTracked) {
    deviceId = headers.GetValue(NmHeader::DeviceId);
    if (deviceId.empty()) NM_THROW(CmError, "Received config request with no DeviceId!");
    const std::string tracked = headers.GetValue(NmHeader::ObjectsTracked);
    if (tracked != "true" && tracked != "false")
        NM_THROW(CmError, "Received config request with invalid ObjectsTracked. It must be either 'true' or 'false'!");
    objectsTracked = tracked == "true";
}

std::map<std::string, std::string> ReceiveDeclarations(CmHTTPParser& parser, const std::string& kind) {
    std::map<std::string, std::string> declarations;
    // One budget covers all names and configurations together, so many small chunks cannot add up
    // to more than LongestXml.
    std::size_t budget = LongestXml;
    // An empty name is the last chunk and ends the loop.
    for (std::string name; !(name = ReceiveChunkWithin(parser, budget)).empty();) {
        // Checked before the next one is added, so exactly MostDeclarations are accepted and one
        // more is refused.
        if (declarations.size() == MostDeclarations)
            NM_THROW(CmError, "Received config request with too many " + kind + " declarations!");
        std::string configuration = ReceiveChunkWithin(parser, budget);
        // The body ended after a name, leaving it without its configuration.
        if (configuration.empty())
            NM_THROW(CmError, "Received config request with missing search engine configuration xml!");
        if (!declarations.emplace(std::move(name), std::move(configuration)).second)
            NM_THROW(CmError, "Received config request with duplicate " + kind +
                                  " declarations (the property name must be unique)!");
    }
    if (declarations.empty()) NM_THROW(CmError, "Did not receive any " + kind + " declarations!");
    // Reads the trailer after the last chunk. Even an empty trailer has a blank line, which would
    // otherwise be taken for the start of the next message.
    ReceiveHeaders(parser);
    return declarations;
}

// The other side's own explanation goes first, and the caller's message serves when the reply has
// no body.
void SmReply::RequireSuccess(const char* messageWithoutBody) const {
    if (status != static_cast<std::uint32_t>(SmStatus::Ok)) NM_THROW(CmError, body.empty() ? messageWithoutBody : body);
}

SmReply ReceiveReply(CmHTTPParser& parser) {
    NmHTTP::CmHTTPStatusLine line;
    line.Receive(parser);
    // The nested calls read the headers before the body. A reply without a Content-Length gets an
    // empty body rather than being read until the connection closes.
    return {line.GetStatusCode(), ReceiveBody(parser, GetContentLength(ReceiveHeaders(parser)))};
}

std::unique_ptr<ImData> DecodeRecord(const NmHTTP::CmHTTPChunk& chunk) {
    const std::uint8_t* cursor = chunk.GetData();
    // A live status record has the lower limit LongestXml, while other kinds may be longer. The
    // length is tested first, so the first byte of an empty chunk is not read.
    const bool isTooLong = chunk.GetLength() > LongestXml && *cursor == LiveStatusRecord;
    std::unique_ptr<ImData> data;
    // Deserializing may succeed without yielding an object, and that counts as an error too, so
    // the caller does not get null.
    if (isTooLong || !CmSerializer::DeserializeToolkitData(cursor, cursor + chunk.GetLength(), data) || !data)
        NM_THROW(CmError, "Error deserializing data!");
    return data;
}

}  // namespace NmToolkit::NmSearchWire
