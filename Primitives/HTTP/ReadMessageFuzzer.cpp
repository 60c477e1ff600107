// Reads arbitrary bytes as consecutive requests or responses. The result must not depend on how the bytes are split,
// and a message that can be sent again must read the same.
#include <cstdlib>

#include "Primitives/Common/TextEncoding.h"
#include "Primitives/HTTP/HTTPChunkedMessageBody.h"
#include "Primitives/HTTP/HTTPMessageBody.h"
#include "Primitives/HTTP/HTTPMessageHeaders.h"
#include "Primitives/HTTP/HTTPRequestLine.h"
#include "Primitives/HTTP/HTTPStatusLine.h"
#include "Primitives/HTTP/StreamsForTests.h"

using namespace NmHTTP;

namespace {

template <class Buffer>
std::string TextOf(const Buffer& buffer) {
    // The explicit length keeps zero octets, which would otherwise end the text.
    return std::string(reinterpret_cast<const char*>(buffer.GetData()), buffer.GetLength());
}

std::string TextOf(const std::list<SmMessageHeader>& headers) {
    std::string text;
    for (const SmMessageHeader& header : headers) text += header.name + "|" + header.value + "|" + header.text + "\n";
    return text;
}

template <class Line>
std::string TextOfLine(const Line& line) {
    if constexpr (std::is_same_v<Line, CmHTTPRequestLine>)
        return line.GetMethod().text + "|" + line.GetRequestURI().text + "|" + line.GetHTTPVersion().text;
    else
        return line.GetHTTPVersion().text + "|" + std::to_string(line.GetStatusCode()) + "|" +
               line.GetReasonPhrase().text;
}

// Reads one message and returns all that was parsed as text, so that two runs can be compared as
// strings. The headers must be read before the body because they decide how it ends.
template <class Line>
std::string ReadMessage(CmHTTPParser& parser, Line& line, CmHTTPMessageHeaders& headers) {
    line.Receive(parser);
    headers.Receive(parser);
    std::string text = TextOfLine(line) + "\n" + TextOf(headers.GetHeaders());
    if (NmCommon::CompareStringsNoCase(headers.GetValue("Transfer-Encoding"), "chunked") == 0) {
        CmHTTPChunkedMessageBody body;
        body.Receive(parser);
        // The line break after each chunk makes a different division into chunks visible, even if
        // the joined data is the same.
        for (const CmHTTPChunk& chunk : body.GetChunks()) text += TextOf(chunk) + "\n";
        text += TextOf(body.GetTrailerHeaders());
    } else {
        CmHTTPMessageBody body;
        body.Receive(parser, static_cast<std::size_t>(headers.GetContentLength()));
        text += TextOf(body);
    }
    return text;
}

// Limits this low let short inputs reach them, so the rejections are exercised too.
SmHTTPLimits SmallLimits() {
    SmHTTPLimits limits;
    limits.line = 200;
    limits.headerBlock = 1000;
    limits.headerCount = 20;
    limits.body = 2000;
    return limits;
}

// Headers from a peer may be passed on, so the next reader must find the same ones. An error here is a bug.
void CheckSentAgain(const CmHTTPMessageHeaders& headers) noexcept {
    CmTextOutput output;
    headers.Send(output);
    CmTextInput input(output.text);
    CmHTTPParser parser;
    // This parser keeps the default limits, so the small ones can't reject the headers here.
    parser.AttachStream(&input, 100);
    CmHTTPMessageHeaders again;
    again.Receive(parser);
    // The loop below stops only at the end of the first list, so the sizes must match before it
    // starts.
    if (again.GetHeaders().size() != headers.GetHeaders().size()) std::abort();
    for (auto a = again.GetHeaders().begin(), b = headers.GetHeaders().begin(); a != again.GetHeaders().end(); ++a, ++b)
        if (a->name != b->name || a->value != b->value) std::abort();
}

template <class Line>
std::string ReadAll(const std::string& octets, const SmCut& cut) {
    CmTextInput input(octets, cut.longestPiece);
    CmHTTPParser parser;
    parser.AttachStream(&input, cut.readAhead);
    parser.SetLimits(SmallLimits());
    std::string text;
    // The lambda appends the messages before the error text is added, because the right side of +=
    // is evaluated first. The result thus holds what was read and then why reading stopped.
    text += ErrorOf([&] {
        Line line;
        CmHTTPMessageHeaders headers;
        // Ends only by an error, at the latest when the input runs out, since each message takes
        // at least one octet.
        for (;;) {
            text += ReadMessage(parser, line, headers) + "\n";
            CheckSentAgain(headers);
        }
    });
    return text;
}

template <class Line>
void Check(const std::string& octets) {
    // The first cut serves as the reference. The loop runs it again, so a result that differs
    // between equal runs is caught as well.
    const std::string whole = ReadAll<Line>(octets, Cuts[0]);
    for (const SmCut& cut : Cuts)
        if (ReadAll<Line>(octets, cut) != whole) std::abort();
}

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
    const std::string octets(reinterpret_cast<const char*>(data), size);
    // The start of the input selects one kind of message for all of it. Empty input is read as a
    // request and gives just the error.
    if (octets.starts_with("HTTP") || octets.starts_with("SIP"))
        Check<CmHTTPStatusLine>(octets);
    else
        Check<CmHTTPRequestLine>(octets);
    return 0;
}
