/*
 * Composes HTTP requests as bytes, and reads answers so that the caller sees one run of body bytes
 * whether or not the server cut it into chunks. The CmHTTPAnswer constructor takes the status line
 * and the headers and sets up two counters: mAvailable for the plain body or current chunk, and
 * mAllowance for the chunks still to come. Read draws on the first and, through GetAvailable, lets
 * BeginChunk refill it from the second. ReadCommandResponse works on top of this and turns the
 * body into a command object.
 */
#include "Toolkits/MobileServerProtocol/HTTPMessages.h"

#include <algorithm>
#include <limits>

#include "Primitives/BitStream/MemoryStreams.h"
#include "Primitives/Common/ValueText.h"
#include "Primitives/HTTP/HTTPMessageHeaders.h"
#include "Primitives/HTTP/HTTPRequestLine.h"
#include "Primitives/HTTP/HTTPStatusLine.h"
#include "Toolkits/MobileServerProtocol/CommandXml.h"
#include "Toolkits/MobileServerProtocol/Errors.h"
#include "Toolkits/MobileServerProtocol/ProtocolFormat.h"

namespace NmMobileServerCommunication {
namespace {

using NmError::CmError;

constexpr std::uint32_t StatusOk = 200;
constexpr std::uint64_t Endless = std::numeric_limits<std::uint64_t>::max();
constexpr char BodyTooLarge[] = "Response body is negative in length or too large!";

void CheckStatus(const NmHTTP::CmHTTPStatusLine& line, SmAnswerKind kind) {
    if (line.GetStatusCode() == StatusOk) return;
    const std::string code = std::to_string(line.GetStatusCode()), reason = line.GetReasonPhrase().text;
    const std::string message = kind == SmAnswerKind::Command
                                    ? "Command request failed with error: " + code + " - " + reason + "!"
                                    : "Media request failed with reason " + reason + " error code: " + code + "!";
    // Both kinds of answer carry this refusal: a command throws it bare, while a media request
    // nests it in a channel error.
    const CmRefusedError refusal(NM_LOCATION, message, "HTTP status " + code + " " + reason);
    if (kind == SmAnswerKind::Command) throw refusal;
    NM_THROW(CmMobileServerChannelError, message, CmMobileServerChannelError::Receive, refusal);
}

std::uint64_t GetBodyLimit(SmAnswerKind kind) {
    if (kind == SmAnswerKind::Push) return Endless;
    return kind == SmAnswerKind::Pull ? LargestPulledBody : LargestCommandAnswer;
}

// Reads a whole plain body, or one chunk.
std::string ReadPiece(CmHTTPAnswer& answer) {
    constexpr std::uint64_t Step = 4096;  // The string grows only as bytes arrive.
    std::string text;
    // GetAvailable is called once, before the loop, and may open the next chunk. A piece of 10000
    // bytes then grows the string to 4096, 8192 and 10000.
    for (const std::uint64_t size = answer.GetAvailable(); text.size() < size;) {
        const std::size_t done = text.size();
        text.resize(std::min(size, done + Step));
        answer.Read(text.data() + done, text.size() - done);
    }
    return text;
}

}  // namespace

std::vector<std::uint8_t> ComposeRequest(const char* method, const std::string& uri, const std::string& host,
                                         const std::string& payload) {
    NmHTTP::CmHTTPRequestLine line;
    line.SetMethod(method);
    line.SetRequestURI(uri);
    line.SetHTTPVersion("HTTP/1.1");
    NmHTTP::CmHTTPMessageHeaders headers;
    headers.Add("Host", host);
    headers.Add("Accept", "text/html, application/xml, text/xml, */*");
    headers.Add("Accept-Language", "en-us,en;q=0.5");
    headers.Add("Accept-Encoding", "gzip, deflate");
    headers.Add("Connection", "keep-alive");
    headers.Add("Content-Type", "text/xml; charset=utf-8");
    // The terminator is sent after the payload and belongs to the body, so it is counted too.
    headers.Add("Content-Length", std::to_string(payload.size() + BodyTerminator.size()));

    std::vector<std::uint8_t> bytes;
    NmBitStream::CmWriteBuffer buffer(&bytes);
    line.Send(buffer);
    headers.Send(buffer);
    bytes.insert(bytes.end(), payload.begin(), payload.end());
    bytes.insert(bytes.end(), BodyTerminator.begin(), BodyTerminator.end());
    return bytes;
}

CmHTTPAnswer::CmHTTPAnswer(NmCommon::ImInputStream& stream, SmAnswerKind kind) {
    const std::uint64_t limit = GetBodyLimit(kind);
    // The limits must be set before the first line is parsed, since they also bound the status
    // line and the headers.
    mParser.SetLimits({LongestHTTPLine, LargestHTTPHeaderBlock, MostHTTPHeaders, limit});
    mParser.AttachStream(&stream, 0);
    NmHTTP::CmHTTPStatusLine line;
    line.Receive(mParser);
    CheckStatus(line, kind);
    NmHTTP::CmHTTPMessageHeaders headers;
    headers.Receive(mParser);

    mClosesConnection = NmCommon::EqualsNoCase(headers.GetValue("Connection"), "close");
    mIsChunked = mHasMoreChunks = NmCommon::EqualsNoCase(headers.GetValue("Transfer-Encoding"), "chunked");
    if (mIsChunked) {
        // mAvailable stays 0, so the first GetAvailable reads the first chunk size.
        mAllowance = limit;
    } else if (kind == SmAnswerKind::Push) {
        mAvailable = Endless;
    } else if (std::int64_t length = 0; NmCommon::FromString(headers.GetValue("Content-Length"), length)) {
        // A negative length wraps to a huge number (-1 gives 2^64 - 1), so the one comparison
        // below rejects it as well. If no length can be read, mAvailable stays 0 and the body
        // counts as empty.
        mAvailable = static_cast<std::uint64_t>(length);
        if (mAvailable > limit) NM_THROW(CmError, BodyTooLarge);
    }
}

// Runs only when mAvailable is 0. Once the last chunk has been seen, it returns 0 without touching
// the stream.
std::uint64_t CmHTTPAnswer::BeginChunk() {
    if (!mHasMoreChunks) return 0;
    try {
        // Nothing precedes the first size line, but each later one follows the line end that
        // closes the previous chunk's data.
        if (mIsLineEndDue) mParser.MatchLineEnd();
        NmHTTP::SmChunkSize size;
        mParser.ParseChunkSize(&size);
        while (!mParser.IsCR() && !mParser.IsLF()) mParser.MatchOCTET(&size);  // Extensions count for the line limit.
        mParser.MatchLineEnd();
        // Comparing before subtracting keeps the unsigned allowance from wrapping. With 100 bytes
        // allowed, a chunk of 60 leaves 40, and a following one of 50 throws.
        if (size.chunkSize > mAllowance) NM_THROW(CmError, BodyTooLarge);
        mAllowance -= size.chunkSize;
        mIsLineEndDue = true;
        if (size.chunkSize == 0) {
            mHasMoreChunks = false;
            // From here on, Require rejects any further byte.
            mAllowance = 0;
            NmHTTP::CmHTTPMessageHeaders().Receive(mParser);  // The trailer.
        }
        return mAvailable = size.chunkSize;
    } catch (const CmError& cause) {
        NM_THROW(NmHTTP::CmHTTPError, "Error receiving chunk!", NmHTTP::CmHTTPError::ReceiveChunk, cause);
    }
}

void CmHTTPAnswer::Require(std::uint64_t count) const {
    // The sum cannot overflow: an endless plain body has no allowance, and a chunk's size is taken
    // out of the allowance before it becomes available.
    if (count > mAvailable + mAllowance)
        NM_THROW(CmError, "Read too much media data during response receival. Panicking!");
}

void CmHTTPAnswer::Read(void* buffer, std::size_t count) {
    Require(count);
    for (auto* next = static_cast<std::uint8_t*>(buffer); count > 0;) {
        // A read may cross chunks: 10 bytes over chunks of 4 and 6 take two steps, and
        // GetAvailable opens the second chunk in between.
        const std::size_t step = std::min<std::uint64_t>(count, GetAvailable());
        // Require checks only against the limit, so a chunked body may still end before the count
        // is reached.
        if (step == 0) NM_THROW(CmError, "Unexpected zero-sized chunk inside chunked respose!");
        // The parser gets a copy, so that step still holds the full amount for the counters below.
        std::size_t missing = step;
        mParser.MatchOCTETS(missing, next);
        mAvailable -= step;
        next += step;
        count -= step;
    }
}

void CmHTTPAnswer::Skip(std::size_t count) {
    for (std::uint8_t ignored[4096]; count > 0;) {
        const std::size_t step = std::min(count, sizeof ignored);
        Read(ignored, step);
        count -= step;
    }
}

std::unique_ptr<CmCommandResponse> ReadCommandResponse(CmHTTPAnswer& answer) {
    // A plain body is a single document, so a "Processing" answer is returned to the caller here.
    if (!answer.IsChunked()) return CmCommandXmlResponseSerializer::DeserializeCommandResponse(ReadPiece(answer));
    std::unique_ptr<CmCommandResponse> result;
    // Goes on to the last chunk even when the result is known, so that the stream ends up at the
    // start of the next answer.
    while (answer.GetAvailable() != 0) {
        const std::string chunk = ReadPiece(answer);
        if (result || chunk.starts_with(BodyTerminator)) continue;
        result = CmCommandXmlResponseSerializer::DeserializeCommandResponse(chunk);
        // Dropping a status lets the next chunk be parsed as a candidate.
        if (result->GetCommandType() == SmCommandType::Status) result.reset();
    }
    if (!result) NM_THROW(CmError, "Error receiving chunked response!");
    return result;
}

}  // namespace NmMobileServerCommunication
