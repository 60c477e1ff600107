/*
 * Turns an input stream into the lexical pieces of HTTP messages, such as tokens, numbers,
 * versions, chunk sizes and header lines. Octets pass through mBuffer, where mNext marks the next
 * one, mFill the end of the valid ones, and mIsPending that the next one was looked at but not
 * consumed. The single-octet matchers look first and then call Consume; the Parse methods build on
 * them and on Take, which moves whole runs. Text is collected through Append, which enforces the
 * line limit. A stream must be attached before reading.
 */
#include "Primitives/HTTP/HTTPParser.h"

#include <algorithm>
#include <array>
#include <cstring>
#include <limits>
#include <string>
#include <utility>

namespace NmHTTP {
namespace {

using NmError::CmIntegrityError;
using NmError::CmIntegrityErrorCode;

// The character classes of RFC 2616, section 2.2.
enum SmClass : std::uint8_t {
    Token = 1,    // Below 128, and neither a control character nor a separator.
    URI = 2,      // Below 128, and neither a space nor a line end.
    Visible = 4,  // All that header values may contain, except white space.
    Phrase = 8,   // Visible characters and spaces.
    Digit = 16,
    Hex = 32,
};

// Builds one bit mask per octet value, so that a class test is a single lookup. For example, "A"
// gets Token, URI, Visible, Phrase and Hex, 1 + 2 + 4 + 8 + 32 = 47. A space gets Phrase alone, a
// tab URI alone, and 200 gets Visible and Phrase, 12.
constexpr std::array<std::uint8_t, 256> MakeClasses() {
    std::array<std::uint8_t, 256> classes{};
    for (int octet = 0; octet < 256; ++octet) {
        const bool isControl = octet < 32 || octet == 127;
        bool isSeparator = false;
        for (const char separator :
             {'"', '(', ')', ',', '/', ':', ';', '<', '>', '=', '?', '@', '[', '\\', ']', '{', '}', ' '})
            isSeparator = isSeparator || octet == separator;
        const bool isDigit = octet >= '0' && octet <= '9';
        const bool isHex = isDigit || (octet >= 'a' && octet <= 'f') || (octet >= 'A' && octet <= 'F');
        classes[octet] =
            static_cast<std::uint8_t>((octet < 128 && !isControl && !isSeparator ? Token : 0) |
                                      (octet < 128 && octet != ' ' && octet != '\r' && octet != '\n' ? URI : 0) |
                                      (!isControl && octet != ' ' ? Visible : 0) | (!isControl ? Phrase : 0) |
                                      (isDigit ? Digit : 0) | (isHex ? Hex : 0));
    }
    return classes;
}
constexpr std::array<std::uint8_t, 256> Classes = MakeClasses();

bool Is(std::uint8_t octet, std::uint8_t classes) { return (Classes[octet] & classes) != 0; }

// Returns a function that finds the end of a run of characters of the given classes.
auto RunOf(std::uint8_t classes) {
    return [classes](const std::uint8_t* octet, const std::uint8_t* end) {
        while (octet != end && Is(*octet, classes)) ++octet;
        return octet;
    };
}

// Finds the end of the part of a header value that can be copied unchanged. Only single spaces between visible
// characters can; other white space must be reduced.
const std::uint8_t* RunOfValue(const std::uint8_t* octet, const std::uint8_t* end) {
    // A space is taken only if the octet after it is already in the buffer and visible. A space at
    // the very end of the buffer stops the run, and ParseMessageHeadersCRLF then handles it
    // separately with the same result.
    while (octet != end && (Is(*octet, Visible) || (*octet == ' ' && end - octet > 1 && Is(octet[1], Visible))))
        ++octet;
    return octet;
}

std::string Found(const std::string& expected, std::uint8_t octet) {
    return "Error parsing input: expected " + expected + ", but found octet of value " + std::to_string(octet) + "!";
}

constexpr char NothingRead[] = "Error reading from input stream. Seems not to be in blocking mode!";
constexpr char LineTooLong[] = "Error parsing input: line is too long!";
constexpr char NoStream[] = "Error no valid input stream given (may have been detached)!";
constexpr char NoStreamCause[] = "No valid input stream available!";

}  // namespace

void CmHTTPParser::AttachStream(NmCommon::ImInputStream* stream, std::size_t readAheadSize) {
    // Even without read-ahead, one octet of room is needed, because an octet must be held while it
    // is looked at.
    mBuffer.resize(std::max<std::size_t>(readAheadSize, 1));
    mReadsAhead = readAheadSize > 0;
    mNext = mFill = 0;
    mIsPending = false;
    // Stored before the check, so a failed call leaves the parser with no stream and an empty
    // buffer, not with the previous stream.
    mStream = stream;
    if (stream == nullptr)
        NM_THROW(CmHTTPError, "Error attaching input stream to HTTP parser!", CmHTTPError::Parse,
                 CmIntegrityError(NM_LOCATION, "Error invalid input stream given!", CmIntegrityErrorCode::OutOfRange));
}

NmCommon::ImInputStream* CmHTTPParser::DetachStream() {
    // An octet that was looked at has already left the stream, so it is kept as the sole content
    // of the buffer and can still be matched after detaching. Other octets read ahead are dropped;
    // GetBufferedOctetCount tells their number, including a pending one, as long as the stream is
    // attached.
    if (mIsPending) mBuffer = {mBuffer[mNext]};
    mNext = 0;
    mFill = mIsPending ? 1 : 0;
    mReadsAhead = false;
    return std::exchange(mStream, nullptr);
}

std::size_t CmHTTPParser::GetBufferedOctetCount() const { return mReadsAhead ? mFill - mNext : 0; }

void CmHTTPParser::Fill() {
    if (mStream == nullptr)
        NM_THROW(CmHTTPError, NoStream, CmHTTPError::Parse,
                 CmIntegrityError(NM_LOCATION, NoStreamCause, CmIntegrityErrorCode::OutOfRange));
    // Reset before the call, so the buffer counts as empty if Read throws. A short read is fine,
    // because mFill records what arrived.
    mNext = mFill = 0;
    mFill = mStream->Read(mBuffer.data(), mBuffer.size());
    if (mFill == 0) NM_THROW(CmHTTPError, NothingRead, CmHTTPError::Parse);
}

std::uint8_t CmHTTPParser::GetNextOctet() {
    // Two calls in a row thus yield two successive octets, while a call right after a match yields
    // the octet that follows it.
    if (mIsPending) Consume(nullptr);
    return Peek();
}

void CmHTTPParser::Append(SmToken* token, const std::uint8_t* octets, std::size_t count) const {
    if (token == nullptr) return;
    // The limit covers the whole text of the token, not one call, and a text of exactly that size
    // passes. Without a token nothing is stored, so no limit applies.
    if (token->text.size() + count > mLimits.line) NM_THROW(CmHTTPError, LineTooLong, CmHTTPError::Parse);
    token->text.append(reinterpret_cast<const char*>(octets), count);
}

std::uint8_t CmHTTPParser::Consume(SmToken* token) {
    // The caller must have looked at the octet first, so that the buffer is not empty. Append
    // comes before the advance, so an octet that breaks the limit stays unread.
    const std::uint8_t octet = mBuffer[mNext];
    Append(token, &octet, 1);
    ++mNext;
    mIsPending = false;
    return octet;
}

template <class Rule>
void CmHTTPParser::Take(SmToken* token, Rule rule) {
    // A run may span several fills of the buffer, so the loop ends only when the rule accepts
    // nothing. The octet after the run must therefore be available: a stream that ends right
    // behind a token is an error.
    for (;;) {
        Peek();
        const std::uint8_t* const begin = mBuffer.data() + mNext;
        const std::size_t count = static_cast<std::size_t>(rule(begin, mBuffer.data() + mFill) - begin);
        if (count == 0) return;
        Append(token, begin, count);
        mNext += count;
        mIsPending = false;
    }
}

std::uint8_t CmHTTPParser::MatchCR(SmToken* token) {
    // As in the other single-octet matchers, a mismatch throws before anything is consumed, so the
    // octet is still there for another attempt.
    if (!IsCR()) NM_THROW(CmHTTPError, Found("carriage return", Peek()), CmHTTPError::Parse);
    return Consume(token);
}

std::uint8_t CmHTTPParser::MatchLF(SmToken* token) {
    if (!IsLF()) NM_THROW(CmHTTPError, Found("line feed", Peek()), CmHTTPError::Parse);
    return Consume(token);
}

std::uint8_t CmHTTPParser::MatchSP(SmToken* token) {
    if (!IsSP()) NM_THROW(CmHTTPError, Found("space", Peek()), CmHTTPError::Parse);
    return Consume(token);
}

std::uint8_t CmHTTPParser::MatchHT(SmToken* token) {
    if (!IsOctet('\t')) NM_THROW(CmHTTPError, Found("horizontal space", Peek()), CmHTTPError::Parse);
    return Consume(token);
}

std::uint8_t CmHTTPParser::MatchDIGIT(SmToken* token) {
    if (!Is(Peek(), Digit)) NM_THROW(CmHTTPError, Found("decimal digit", Peek()), CmHTTPError::Parse);
    return Consume(token);
}

std::uint8_t CmHTTPParser::MatchHEX(SmToken* token) {
    if (!Is(Peek(), Hex)) NM_THROW(CmHTTPError, Found("hexadecimal digit", Peek()), CmHTTPError::Parse);
    return Consume(token);
}

std::uint8_t CmHTTPParser::MatchCHAR(SmToken* token) {
    if (Peek() > 127) NM_THROW(CmHTTPError, Found("character", Peek()), CmHTTPError::Parse);
    return Consume(token);
}

std::uint8_t CmHTTPParser::MatchOCTET(std::uint8_t expected, SmToken* token) {
    if (!IsOctet(expected))
        NM_THROW(CmHTTPError, Found("octet of value " + std::to_string(expected), Peek()), CmHTTPError::Parse);
    return Consume(token);
}

std::uint8_t CmHTTPParser::MatchOCTET(SmToken* token) {
    Peek();
    return Consume(token);
}

void CmHTTPParser::MatchOCTETS(std::size_t& count, std::uint8_t* buffer) {
    if (count == 0) return;
    if (buffer == nullptr)
        NM_THROW(CmHTTPError, "Error invalid (NULL) output buffer given!", CmHTTPError::Parse,
                 CmIntegrityError(NM_LOCATION, "NULL output buffer given!", CmIntegrityErrorCode::OutOfRange));
    // Octets in the buffer, including a pending one, come before those in the stream. If they are
    // enough, no stream is needed, which still works after DetachStream.
    const std::size_t atHand = std::min(count, mFill - mNext);
    if (atHand > 0) {
        std::memcpy(buffer, mBuffer.data() + mNext, atHand);
        mNext += atHand;
        mIsPending = false;
        count -= atHand;
        buffer += atHand;
    }
    if (count > 0 && mStream == nullptr)
        NM_THROW(CmHTTPError, NoStream, CmHTTPError::Parse,
                 CmIntegrityError(NM_LOCATION, NoStreamCause, CmIntegrityErrorCode::OutOfRange));
    // The rest goes straight into the caller's memory, without read-ahead. As count shrinks along
    // the way, it tells after a failure how many octets are missing.
    while (count > 0) {
        const std::size_t received = mStream->Read(buffer, count);
        if (received == 0) NM_THROW(CmHTTPError, NothingRead, CmHTTPError::Parse);
        count -= received;
        buffer += received;
    }
}

void CmHTTPParser::MatchLineEnd() {
    if (IsCR()) MatchCR();
    MatchLF();
}

void CmHTTPParser::ParseToken(SmToken* token) {
    if (token != nullptr) token->text.clear();
    // Rejects an empty token. An octet above 127 passes this check, is not taken by the run, and
    // fails in MatchCHAR below.
    if (const std::uint8_t octet = Peek(); octet < 128 && !Is(octet, Token))
        NM_THROW(
            CmHTTPError,
            "Error parsing input: found unexpected control or separator octet of value " + std::to_string(octet) + "!",
            CmHTTPError::Parse);
    Take(token, RunOf(Token));
    if (Peek() > 127) MatchCHAR();  // Throws.
}

void CmHTTPParser::ParseRequestURI(SmToken* token) {
    if (token != nullptr) token->text.clear();
    if (IsSP() || IsCR() || IsLF())
        NM_THROW(CmHTTPError, "Error parsing input: found unexpected space octet!", CmHTTPError::Parse);
    Take(token, RunOf(URI));
    if (Peek() > 127) MatchCHAR();  // Throws.
}

void CmHTTPParser::MatchText(const char* text, SmToken* token) {
    // Octets matched before a mismatch are already consumed.
    for (; *text != '\0'; ++text) MatchOCTET(static_cast<std::uint8_t>(*text), token);
}

std::uint32_t CmHTTPParser::ParseNumber(SmToken* token) {
    std::uint64_t value = 0;
    do {
        value = value * 10 + (MatchDIGIT(token) - '0');
        // Checking after each digit keeps the 64-bit value from overflowing. 4294967295 passes and
        // 4294967296 does not.
        if (value > std::numeric_limits<std::uint32_t>::max())
            NM_THROW(CmHTTPError, "Error parsing input: number is too large!", CmHTTPError::Parse);
    } while (Is(Peek(), Digit));
    return static_cast<std::uint32_t>(value);
}

void CmHTTPParser::ParseHTTPVersion(SmHTTPVersion* version) {
    // Stands in for a null argument, so the code below needs no null checks and the line limit
    // still applies.
    SmHTTPVersion unwanted;
    SmHTTPVersion& parsed = version != nullptr ? *version : unwanted;
    parsed.text.clear();
    if (IsOctet('H')) {
        MatchText("HTTP/", &parsed);
    } else if (IsOctet('S')) {
        MatchText("SIP/", &parsed);
    } else {
        NM_THROW(CmHTTPError, "Error parsing input: allowed protocols are HTTP and SIP!", CmHTTPError::Parse);
    }
    parsed.majorVersion = ParseNumber(&parsed);
    MatchOCTET('.', &parsed);
    parsed.minorVersion = ParseNumber(&parsed);
}

void CmHTTPParser::ParseStatusCode(SmStatusCode* code) {
    SmStatusCode unwanted;
    SmStatusCode& parsed = code != nullptr ? *code : unwanted;
    parsed.text.clear();
    std::uint32_t value = 0;
    // Takes exactly three digits and does not look further, so a fourth digit would be left for
    // the next call. "404" builds up as 4, 40, 404.
    for (int i = 0; i < 3; ++i) value = value * 10 + (MatchDIGIT(&parsed) - '0');
    parsed.statusCode = value;
}

void CmHTTPParser::ParseReasonPhrase(SmToken* phrase) {
    if (phrase != nullptr) phrase->text.clear();
    // The phrase may be empty. It ends at the first control octet, such as a CR, which stays
    // unread.
    Take(phrase, RunOf(Phrase));
}

void CmHTTPParser::ParseChunkSize(SmChunkSize* size) {
    SmChunkSize unwanted;
    SmChunkSize& parsed = size != nullptr ? *size : unwanted;
    parsed.text.clear();
    std::uint64_t value = 0;
    do {
        // If one of the top four bits is in use, another shift would lose it. Sixteen digits "F"
        // still pass, a seventeenth does not, and leading zeros cost nothing but line length.
        if (value >> 60 != 0)
            NM_THROW(CmHTTPError, "Error parsing input: chunk size is too large!", CmHTTPError::Parse);
        const std::uint8_t digit = MatchHEX(&parsed);
        // Setting bit 32 turns upper case into lower case, so "1aF" builds up as 1, 26, 431.
        value = value << 4 | static_cast<std::uint8_t>(digit <= '9' ? digit - '0' : (digit | 32) - 'a' + 10);
    } while (Is(Peek(), Hex));
    parsed.chunkSize = value;
}

// Reduces white space while reading. From "A: b  c", a line end, " d" and a line end, the text
// becomes "A: b c d" and the value "b c d". The octet after the line end must be available,
// because it decides whether the value continues.
void CmHTTPParser::ParseMessageHeadersCRLF(SmMessageHeader* header) {
    ParseToken(header);
    if (header != nullptr) header->name = header->text;
    MatchOCTET(':', header);
    std::size_t valueBegin = 0;  // 0 while the value is empty.
    std::size_t droppedSpaces = 0;
    bool afterSpace = false;
    for (;;) {
        const std::uint8_t octet = Peek();
        if (octet == ' ' || octet == '\t') {
            // Dropped white space does not reach Append, so it needs its own count. Otherwise an
            // endless run of blanks would escape the line limit.
            if (afterSpace && ++droppedSpaces > mLimits.line) NM_THROW(CmHTTPError, LineTooLong, CmHTTPError::Parse);
            Consume(nullptr);
            afterSpace = true;
        } else if (octet == '\r' || octet == '\n') {
            Consume(nullptr);
            if (octet == '\r' && IsLF()) MatchLF();
            // A line that begins with white space continues the value.
            if (!IsSP() && !IsOctet('\t')) break;
        } else if (!Is(octet, Visible)) {
            NM_THROW(CmHTTPError, "Unexpected octet found parsing message header!", CmHTTPError::Parse);
        } else {
            // A run of white space is written as one space, and only once a visible octet follows,
            // so trailing blanks vanish. The value's start is noted after this, which keeps the
            // leading space out of the value.
            if (afterSpace) Append(header, reinterpret_cast<const std::uint8_t*>(" "), 1);
            afterSpace = false;
            if (valueBegin == 0 && header != nullptr) valueBegin = header->text.size();
            Take(header, RunOfValue);
        }
    }
    if (valueBegin > 0) header->value.assign(header->text, valueBegin);
}

}  // namespace NmHTTP
