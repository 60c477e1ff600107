// Parses HTTP and SIP messages from a stream by the grammar of RFC 2616, with one octet of lookahead.
//
// A Match method consumes one octet of its class. A Parse method consumes everything that its rule allows and leaves
// the next octet pending. Both store what they consumed in the token, unless that is null. The parser never backtracks:
// after a failure, the offending octet is pending.
//
// The stream must block until at least one octet is available. With a read-ahead size, the parser reads blocks that may
// contain the start of the next message, so read that message with the same parser. Without one, it reads only the
// octets that it needs.
//
// Threads: not thread-safe. Failures: CmHTTPError (Parse). Errors of the stream propagate unchanged.
#pragma once

#include <cstddef>
#include <cstdint>
#include <vector>

#include "Primitives/Common/Streams.h"
#include "Primitives/HTTP/HTTPError.h"
#include "Primitives/HTTP/HTTPToken.h"

namespace NmHTTP {

// Limits on how much a peer can make the parser read or store at once. Larger input is rejected.
struct SmHTTPLimits {
    std::size_t line = std::size_t{1} << 20;  // Octets in a token, URI, reason phrase, header or chunk size line.
    std::size_t headerBlock = std::size_t{8} << 20;
    std::size_t headerCount = 10000;
    std::uint64_t body = std::uint64_t{1} << 30;  // Octets in a body, a chunk, or all chunks of a body.
};

class CmHTTPParser {
public:
    CmHTTPParser() = default;
    CmHTTPParser(const CmHTTPParser&) = delete;
    CmHTTPParser& operator=(const CmHTTPParser&) = delete;

    // The caller keeps ownership of the stream. Data that was read ahead from the previous stream is discarded.
    void AttachStream(NmCommon::ImInputStream* stream, std::size_t readAheadSize);
    // Octets that were read ahead are lost, except for a pending one.
    NmCommon::ImInputStream* DetachStream();
    // Returns how many octets are available without reading the stream. This is always 0 without read-ahead.
    std::size_t GetBufferedOctetCount() const;

    void SetLimits(const SmHTTPLimits& limits) { mLimits = limits; }
    const SmHTTPLimits& GetLimits() const { return mLimits; }

    // Reads an octet and makes it pending. An octet that was already pending is discarded.
    std::uint8_t GetNextOctet();

    // These peek at the next octet without consuming it.
    bool IsCR() { return IsOctet('\r'); }
    bool IsLF() { return IsOctet('\n'); }
    bool IsSP() { return IsOctet(' '); }
    bool IsOctet(std::uint8_t value) { return Peek() == value; }

    std::uint8_t MatchCR(SmToken* token = nullptr);
    std::uint8_t MatchLF(SmToken* token = nullptr);
    std::uint8_t MatchSP(SmToken* token = nullptr);
    std::uint8_t MatchHT(SmToken* token = nullptr);
    std::uint8_t MatchDIGIT(SmToken* token = nullptr);
    std::uint8_t MatchHEX(SmToken* token = nullptr);
    std::uint8_t MatchCHAR(SmToken* token = nullptr);  // 0 to 127
    std::uint8_t MatchOCTET(std::uint8_t expected, SmToken* token = nullptr);
    std::uint8_t MatchOCTET(SmToken* token = nullptr);  // any
    // Reads exactly count octets. It decrements count as they arrive, so after a failure count is the number missing.
    void MatchOCTETS(std::size_t& count, std::uint8_t* buffer);

    void ParseToken(SmToken* token);
    void ParseMethod(SmToken* token) { ParseToken(token); }
    void ParseRequestURI(SmToken* token);
    void ParseHTTPVersion(SmHTTPVersion* version);
    void ParseStatusCode(SmStatusCode* code);
    void ParseReasonPhrase(SmToken* phrase);  // It may be empty.
    // Parses one header, including its continuation lines and line break. An empty value leaves the value field
    // unchanged.
    void ParseMessageHeadersCRLF(SmMessageHeader* header);
    void ParseChunkSize(SmChunkSize* size);

    // Accepts CR LF or a bare LF.
    void MatchLineEnd();

private:
    std::uint8_t Peek() {
        if (mNext == mFill) Fill();
        mIsPending = true;
        return mBuffer[mNext];
    }
    void Fill();
    std::uint8_t Consume(SmToken* token);
    void Append(SmToken* token, const std::uint8_t* octets, std::size_t count) const;
    // Consumes a run of octets, which may span several reads. The rule finds the end of the run in the buffered octets.
    template <class Rule>
    void Take(SmToken* token, Rule rule);
    std::uint32_t ParseNumber(SmToken* token);
    void MatchText(const char* text, SmToken* token);

    SmHTTPLimits mLimits;
    // The octets from mNext to mFill have been read but not consumed. Without read-ahead, the buffer holds only the
    // pending octet.
    std::vector<std::uint8_t> mBuffer;
    std::size_t mNext = 0;
    std::size_t mFill = 0;
    bool mReadsAhead = false;
    bool mIsPending = false;  // The octet at mNext has been peeked at.
    NmCommon::ImInputStream* mStream = nullptr;
};

}  // namespace NmHTTP
