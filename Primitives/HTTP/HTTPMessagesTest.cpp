/*
 * Runs the message parts against text in memory: request and status lines, headers, bodies and
 * chunks. Most tests receive a text through CmPeer, then compare what Sent writes or the error
 * that ErrorOf returns as text. Such an error lists its codes from the outermost to the innermost,
 * followed by the message, so the tests also fix how errors are nested.
 */
#include <gtest/gtest.h>

#include <memory>

#include "Primitives/HTTP/HTTPChunkedMessageBody.h"
#include "Primitives/HTTP/HTTPMessageBody.h"
#include "Primitives/HTTP/HTTPMessageHeaders.h"
#include "Primitives/HTTP/HTTPRequestLine.h"
#include "Primitives/HTTP/HTTPStatusLine.h"
#include "Primitives/HTTP/StreamsForTests.h"

using namespace NmHTTP;
using namespace std::string_literals;

namespace {

// The sending side of a connection: a parser attached to a fixed text. Several parts can be
// received from one peer in turn, each starting where the last one stopped.
class CmPeer {
public:
    explicit CmPeer(const std::string& text, std::size_t readAhead = 0) : mInput(text) {
        // Attached in the constructor's body because mInput is declared after parser and so is
        // constructed later.
        parser.AttachStream(&mInput, readAhead);
    }
    CmHTTPParser parser;

private:
    CmTextInput mInput;
};

// Tests pass a small longestPiece, such as 3, and expect the same text as without it, so the
// sending code must cope with partial writes.
template <class Part>
std::string Sent(const Part& part, std::size_t longestPiece = SIZE_MAX) {
    CmTextOutput output(longestPiece);
    part.Send(output);
    return output.text;
}

// Receives the text and sends the result again. Returns what was sent, or the error.
template <class Part>
std::string Echo(const std::string& text) {
    std::string sent;
    const std::string error = ErrorOf([&] {
        CmPeer peer(text);
        Part part;
        part.Receive(peer.parser);
        sent = Sent(part);
    });
    // "none" is what ErrorOf returns if nothing was thrown. A failure in either direction hides
    // the text.
    return error == "none" ? sent : error;
}

template <class Buffer>
std::string TextOf(const Buffer& buffer) {
    return std::string(reinterpret_cast<const char*>(buffer.GetData()), buffer.GetLength());
}

}  // namespace

TEST(HTTPLines, AreSentAsReceived) {
    EXPECT_EQ(Echo<CmHTTPRequestLine>("GET /x\r\n"), "GET /x\r\n");
    // A bare line feed is accepted as a line end, but CR LF is always sent.
    EXPECT_EQ(Echo<CmHTTPRequestLine>("POST /a%20b HTTP/1.1\n"), "POST /a%20b HTTP/1.1\r\n");
    EXPECT_EQ(Echo<CmHTTPRequestLine>("GET /x HTTP/1.1 \r\n"),
              "ReceiveRequestLine: Parse: Error parsing input: expected line feed, but found octet of value 32!");
    EXPECT_EQ(Echo<CmHTTPStatusLine>("SIP/2.0 404 Not Found\r\n"), "SIP/2.0 404 Not Found\r\n");
    // The space after the code is required even if no reason follows: 13 is the carriage return
    // found in its place.
    EXPECT_EQ(Echo<CmHTTPStatusLine>("HTTP/1.1 200\r\n"),
              "ReceiveStatusLine: Parse: Error parsing input: expected space, but found octet of value 13!");
    EXPECT_EQ(Echo<CmHTTPStatusLine>("HTTP/1.1 200 \r\n"), "HTTP/1.1 200 \r\n");
}

TEST(HTTPLines, TellTheirParts) {
    CmPeer peer("GET /x\r\nHTTP/1.0 501 Not Implemented\r\n");
    CmHTTPRequestLine request;
    request.Receive(peer.parser);
    EXPECT_EQ(request.GetMethod().text, "GET");
    EXPECT_EQ(request.GetRequestURI().text, "/x");
    // A request without a version counts as HTTP/0.9, yet Echo above shows that it is sent again
    // without one.
    EXPECT_EQ(request.GetHTTPVersion().text, "HTTP/0.9");
    EXPECT_EQ(request.GetHTTPVersion().minorVersion, 9u);
    CmHTTPStatusLine status;
    status.Receive(peer.parser);
    EXPECT_EQ(status.GetStatusCode(), 501u);
    EXPECT_EQ(status.GetReasonPhrase().text, "Not Implemented");
    EXPECT_EQ(status.GetHTTPVersion().majorVersion, 1u);

    status.SetHTTPVersion("SIP/2.0");
    status.SetStatusCode("200");
    status.SetReasonPhrase("OK");
    EXPECT_EQ(Sent(status, 3), "SIP/2.0 200 OK\r\n");
    // The setters take text, and the numbers must follow it.
    EXPECT_EQ(status.GetStatusCode(), 200u);
    EXPECT_EQ(status.GetHTTPVersion().majorVersion, 2u);
    request.SetMethod("POST");
    request.SetRequestURI("/index_data");
    request.SetHTTPVersion("HTTP/1.1");
    EXPECT_EQ(Sent(request), "POST /index_data HTTP/1.1\r\n");
}

TEST(HTTPHeaders, KeepTheirOrderAndIgnoreTheCaseOfNames) {
    EXPECT_EQ(Echo<CmHTTPMessageHeaders>("B: 1\r\nA:  2\nB: 3\r\n\r\n"), "B: 1\r\nA: 2\r\nB: 3\r\n\r\n");
    EXPECT_EQ(Echo<CmHTTPMessageHeaders>("\n"), "\r\n");
    // 58 is the colon, which must follow the name directly; 32 is the space found there.
    EXPECT_EQ(Echo<CmHTTPMessageHeaders>("A: 1\r\nB 2\r\n\r\n"),
              "ReceiveHeaders: Parse: Error parsing input: expected octet of value 58, but found octet of value 32!");
    CmHTTPMessageHeaders headers;
    headers.Add("Set-Cookie", "a");
    headers.Add("set-cookie", "b");
    // Both names match, and the first one added wins.
    EXPECT_EQ(headers.GetValue("SET-COOKIE"), "a");
    EXPECT_EQ(headers.GetValue("Cookie"), "");
    EXPECT_EQ(headers.GetHeaders().back().text, "set-cookie: b");
}

TEST(HTTPHeaders, ReadTheContentLengthAsANumberOf32Bits) {
    EXPECT_EQ(CmHTTPMessageHeaders().GetContentLength(), 0);
    const std::pair<const char*, std::int64_t> cases[] = {{"12abc", 12},
                                                          {"-1", -1},
                                                          {" +7", 7},
                                                          {"", 0},
                                                          {"x", 0},
                                                          {"4294967297", 2147483647},
                                                          {"-99999999999999999999", -2147483648}};
    for (const auto& [value, length] : cases) {
        CmHTTPMessageHeaders headers;
        headers.Add("content-length", value);
        EXPECT_EQ(headers.GetContentLength(), length) << value;
    }
}

TEST(HTTPMessages, RefuseTextsThatWouldAddLines) {
    // A value may be folded: a line break is fine if a space or tab follows. A break before other
    // text or at the end, or a zero byte, is refused, since it could end the header early.
    const std::string refused = "Parse: Refused to send a text that would break the message's lines!";
    const std::pair<std::string, bool> values[] = {
        {"a\r\n b", true},       {"a\n\tb", true},          {"a\r b", true},  {"a\r\n\tb\r\n c", true},
        {"a\r\nEvil: 1", false}, {"a\nb", false},           {"a\r", false},   {"a\r\n", false},
        {"a\0b"s, false},        {"a\r\n \r\n\r\n", false}, {"a\n\0"s, false}};
    for (const auto& [value, isFine] : values) {
        CmHTTPMessageHeaders headers;
        headers.Add("Name", value);
        EXPECT_EQ(ErrorOf([&] { Sent(headers); }), isFine ? "none" : "SendHeaders: " + refused) << value;
    }
    CmHTTPMessageHeaders headers;
    // In a value this fold would pass, but a name may not contain any line break.
    headers.Add("Evil: 1\r\n Name", "x");
    EXPECT_EQ(ErrorOf([&] { Sent(headers); }), "SendHeaders: " + refused);
    CmHTTPRequestLine request;
    request.SetRequestURI("/ HTTP/1.1\r\nEvil: 1");
    EXPECT_EQ(ErrorOf([&] { Sent(request); }), "SendRequestLine: " + refused);
    CmHTTPStatusLine status;
    status.SetReasonPhrase("OK\n");
    EXPECT_EQ(ErrorOf([&] { Sent(status); }), "SendStatusLine: " + refused);
}

// Each limit is small enough to be crossed by a short text, and the cases sit close to the
// boundary where that matters.
TEST(HTTPMessages, BoundWhatAPeerCanMakeThemKeep) {
    SmHTTPLimits limits;
    limits.line = 20;
    limits.headerBlock = 50;
    limits.headerCount = 3;
    limits.body = 400;
    const auto receive = [&](auto part, const std::string& text, auto... arguments) {
        return ErrorOf([&] {
            CmPeer peer(text, 8);
            peer.parser.SetLimits(limits);
            part.Receive(peer.parser, arguments...);
        });
    };
    const std::string line = "Parse: Error parsing input: line is too long!";
    EXPECT_EQ(receive(CmHTTPRequestLine(), "GET /" + std::string(20, 'a') + "\n"), "ReceiveRequestLine: " + line);
    // "a: " and 17 letters make exactly the 20 characters allowed; the next case has 21.
    EXPECT_EQ(receive(CmHTTPMessageHeaders(), "a: " + std::string(17, 'b') + "\n\n"), "none");
    EXPECT_EQ(receive(CmHTTPMessageHeaders(), "a: " + std::string(18, 'b') + "\n\n"), "ReceiveHeaders: " + line);
    // Spaces before a value count as well, so endless padding cannot get round the limit.
    EXPECT_EQ(receive(CmHTTPMessageHeaders(), "a:" + std::string(30, ' ')), "ReceiveHeaders: " + line);
    EXPECT_EQ(receive(CmHTTPChunk(), "1;" + std::string(30, 'x')), "ReceiveChunk: " + line);
    const std::string headers = "Parse: Error parsing input: too many message headers!";
    // Four headers exceed the count of 3, although their total size is far below 50.
    EXPECT_EQ(receive(CmHTTPMessageHeaders(), "a: b\nc: d\ne: f\ng: h\n\n"), "ReceiveHeaders: " + headers);
    const std::string longHeader = "a: " + std::string(15, 'b') + "\n";
    // Here the count is fine, but three headers of 18 characters make 54, more than the 50
    // allowed.
    EXPECT_EQ(receive(CmHTTPMessageHeaders(), longHeader + longHeader + longHeader + "\n"),
              "ReceiveHeaders: " + headers);

    // The peer sends nothing, so this error shows that the length is refused before any reading.
    EXPECT_EQ(receive(CmHTTPMessageBody(), "", SIZE_MAX),
              "ReceiveBody: Parse: Error parsing input: data of 18446744073709551615 octets is too long!");
    // Sizes are hexadecimal: 191 is 401, one more than the limit.
    EXPECT_EQ(receive(CmHTTPChunk(), "191\r\n"),
              "ReceiveChunk: Parse: Error parsing input: data of 401 octets is too long!");
    std::string chunks;
    // Each chunk counts as its 1 byte plus an overhead of 128. Three make 387, and the fourth
    // brings 516, over the limit of 400.
    for (int i = 0; i < 5; ++i) chunks += "1\r\na\r\n";
    EXPECT_EQ(receive(CmHTTPChunkedMessageBody(), chunks),
              "ReceiveChunkedBody: Parse: Error parsing input: too many chunks!");
}

TEST(HTTPBody, GrowsWithWhatArrives) {
    // The peer announces far more than it sends.
    CmPeer liar("only this");
    CmHTTPMessageBody body;
    EXPECT_EQ(ErrorOf([&] { body.Receive(liar.parser, std::size_t{1} << 30); }),
              "ReceiveBody: Parse: Error reading from input stream. Seems not to be in blocking mode!");
    EXPECT_EQ(TextOf(body), "only this");
    // The first buffer has 16 MiB however much is announced, which stays below the 32 MiB tested
    // here.
    EXPECT_LT(body.GetCapacity(), std::size_t{1} << 25);

    std::string text(std::size_t{40} << 20, 'x');
    // The step of 4099 changes the written byte by 3 each time, so a block copied to the wrong
    // place while the buffer grows would show.
    for (std::size_t i = 0; i < text.size(); i += 4099) text[i] = static_cast<char>(i);
    CmPeer peer(text + "rest", 65536);
    body.Receive(peer.parser, text.size());
    EXPECT_TRUE(TextOf(body) == text);
    // The last growth stops at the announced length instead of doubling from 32 to 64 MiB.
    EXPECT_EQ(body.GetCapacity(), text.size());

    const std::uint8_t* const buffer = body.GetData();
    // Four bytes fit the present buffer, so the pointer must stay the same.
    body.Receive(peer.parser, 4);
    EXPECT_EQ(Sent(body, 3), "<flush>rest");
    EXPECT_EQ(body.GetData(), buffer);
    body.Receive(peer.parser, 0);
    EXPECT_EQ(body.GetLength(), 0u);
}

TEST(HTTPBody, UsesALentBufferThatIsLargeEnough) {
    // Four characters and a terminator. The body is told of a capacity of 4, so the terminator
    // survives for the string comparisons.
    std::uint8_t lent[5] = "****";
    CmHTTPMessageBody body;
    EXPECT_TRUE(body.SetData(0, 4, lent, false));
    CmPeer peer("abcd12345");
    body.Receive(peer.parser, 4);
    EXPECT_STREQ(reinterpret_cast<char*>(lent), "abcd");
    // One byte more than the lent buffer holds, so the body moves to a buffer of its own and
    // leaves the lent one as it was.
    body.Receive(peer.parser, 5);
    EXPECT_STREQ(reinterpret_cast<char*>(lent), "abcd");
    EXPECT_EQ(TextOf(body), "12345");

    // The buffer is handed over without copying.
    CmHTTPMessageBody next;
    // GetData(true) changes neither length nor capacity, so the order in which the arguments are
    // evaluated does not matter.
    EXPECT_FALSE(next.SetData(body.GetLength(), body.GetCapacity(), body.GetData(true), true));
    // Makes body forget the pointer, which now belongs to next.
    EXPECT_TRUE(body.SetData(0, 0, nullptr, false));
    EXPECT_EQ(TextOf(next), "12345");
    // Setting a body's own buffer again must not free it first.
    EXPECT_FALSE(next.SetData(2, next.GetCapacity(), next.GetData(false), true));  // The same buffer, but shorter.
    const CmHTTPMessageBody copy = next;
    // Takes over the buffer from next, which must no longer free it. The copy made before has its
    // own bytes.
    const std::unique_ptr<std::uint8_t[]> released(next.GetData(true));
    EXPECT_NE(copy.GetData(), released.get());
    EXPECT_EQ(TextOf(copy), "12");
}

TEST(HTTPChunk, IsSentWithItsSizeInHexadecimal) {
    std::string data = "abcdefghijklmnopqrstuvwxyz";
    CmHTTPChunk chunk;
    // The last chunk is only its size line; the empty line after it belongs to the trailer.
    EXPECT_EQ(Sent(chunk), "0\r\n");
    chunk.SetData(data.size(), data.size(), reinterpret_cast<std::uint8_t*>(data.data()), false);
    // 26 bytes are 1a in hexadecimal.
    EXPECT_EQ(Sent(chunk, 5), "1a\r\n" + data + "\r\n");
    // Two MiB is above the length up to which data is joined with its size line, so this takes the
    // path with separate writes. The assignment may also move the string's bytes, so the chunk
    // must be given the pointer again.
    data.assign(std::size_t{2} << 20, 'x');
    chunk.SetData(data.size(), data.size(), reinterpret_cast<std::uint8_t*>(data.data()), false);
    EXPECT_TRUE(Sent(chunk) == "200000\r\n" + data + "\r\n");
}

TEST(HTTPChunkedBody, EndsBeforeTheNextMessage) {
    // With read-ahead, the parser may already hold bytes of the next message, and these must not
    // be lost between parts.
    for (const std::size_t readAhead : {0, 65536}) {
        // The first body has an extension and a trailer. The second uses bare line feeds and a
        // last chunk written as 000, and a request line follows directly.
        CmPeer peer("5;name=v\r\nhello\r\n2\r\n, \r\n0\r\nX: 1\r\n\r\n3\nyou\n000;x\n\nGET /next\r\n", readAhead);
        CmHTTPChunkedMessageBody body;
        body.Receive(peer.parser);
        ASSERT_EQ(body.GetChunks().size(), 3u);
        EXPECT_EQ(TextOf(body.GetChunks().front()), "hello");
        EXPECT_EQ(body.GetChunks().back().GetLength(), 0u);
        EXPECT_EQ(body.GetTrailerHeaders().front().value, "1");
        body.Receive(peer.parser);
        // Receiving again replaces the earlier chunks and trailer instead of adding to them.
        EXPECT_EQ(TextOf(body.GetChunks().front()), "you");
        EXPECT_TRUE(body.GetTrailerHeaders().empty());
        CmHTTPRequestLine next;
        next.Receive(peer.parser);
        EXPECT_EQ(next.GetRequestURI().text, "/next");
    }
    // The input ends inside the chunk, and the three bytes that did arrive stay readable.
    CmPeer peer("5\r\nhel");
    CmHTTPChunkedMessageBody body;
    EXPECT_EQ(
        ErrorOf([&] { body.Receive(peer.parser); }),
        "ReceiveChunkedBody: ReceiveChunk: Parse: Error reading from input stream. Seems not to be in blocking mode!");
    CmHTTPChunk& chunk = body.GetChunks().front();
    EXPECT_EQ(TextOf(chunk), "hel");
    EXPECT_THROW(chunk.Receive(peer.parser), CmHTTPError);
    // Receive clears the chunk before it reads, so the old bytes are gone even though the new
    // attempt fails at once.
    EXPECT_EQ(TextOf(chunk), "");
}
