// Reads the text of HTTP and SIP messages from a stream, with one octet of look-ahead, by the grammar of RFC 2616.
//
// A Match operation consumes one octet of its class. A Parse operation consumes all that its rule allows and leaves the
// first other octet pending. Each gives what it consumed to its token; null stores it nowhere. Nothing is ever put
// back: after a failure the offending octet is pending and the parser stands where it was.
//
// The stream must block until at least one octet is there. With a read-ahead size it is read in blocks of that size,
// which may hold octets of the next message: read that with the same parser. Without, nothing is taken from the stream
// that was not asked for.
//
// Threads: one at a time per object. Failures: CmHTTPError code 0; errors of the stream pass unchanged.
#pragma once

#include <cstddef>
#include <cstdint>
#include <vector>

#include "Primitives/Common/Streams.h"
#include "Primitives/HTTP/HTTPError.h"
#include "Primitives/HTTP/HTTPToken.h"

namespace NmHTTP {

// What a peer can make us read or keep in one piece. More is refused.
struct SmHTTPLimits {
    std::size_t line = std::size_t{1} << 20;  // octets of a token, URI, reason phrase, header or chunk's size line
    std::size_t headerBlock = std::size_t{8} << 20;
    std::size_t headerCount = 10000;
    std::uint64_t body = std::uint64_t{1} << 30;  // of a body, of a chunk, and of all chunks that are kept together
};

class CmHTTPParser {
public:
    CmHTTPParser() = default;
    CmHTTPParser(const CmHTTPParser&) = delete;
    CmHTTPParser& operator=(const CmHTTPParser&) = delete;

    // The stream stays the caller's. Whatever was read ahead of the last one is dropped.
    void AttachStream(NmCommon::ImInputStream* stream, std::size_t readAheadSize);
    // Octets read ahead are lost, but for a pending one.
    NmCommon::ImInputStream* DetachStream();
    // How many octets can be had without reading the stream. Always 0 without read-ahead.
    std::size_t GetBufferedOctetCount() const;

    void SetLimits(const SmHTTPLimits& limits) { mLimits = limits; }
    const SmHTTPLimits& GetLimits() const { return mLimits; }

    // Fetches an octet and makes it pending, even when another one is, which is dropped.
    std::uint8_t GetNextOctet();

    // These look at the next octet without consuming it.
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
    // Exactly count octets. The count goes down as they arrive: after a failure it tells how many are missing.
    void MatchOCTETS(std::size_t& count, std::uint8_t* buffer);

    void ParseToken(SmToken* token);
    void ParseMethod(SmToken* token) { ParseToken(token); }
    void ParseRequestURI(SmToken* token);
    void ParseHTTPVersion(SmHTTPVersion* version);
    void ParseStatusCode(SmStatusCode* code);
    void ParseReasonPhrase(SmToken* phrase);
    // One header with its line end, and the lines that continue it. An empty value leaves the value field as it was.
    void ParseMessageHeadersCRLF(SmMessageHeader* header);
    void ParseChunkSize(SmChunkSize* size);

    // CR LF, or LF alone.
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
    // Consumes a run of octets, however many reads it spans. The rule finds its end among the octets at hand.
    template <class Rule>
    void Take(SmToken* token, Rule rule);
    std::uint32_t ParseNumber(SmToken* token);
    void MatchText(const char* text, SmToken* token);

    SmHTTPLimits mLimits;
    // What was read from the stream and is not consumed yet: the octets from mNext to mFill. Without read-ahead there
    // is room for the pending one alone.
    std::vector<std::uint8_t> mBuffer;
    std::size_t mNext = 0;
    std::size_t mFill = 0;
    bool mReadsAhead = false;
    bool mIsPending = false;  // somebody has seen the octet at mNext
    NmCommon::ImInputStream* mStream = nullptr;
};

}  // namespace NmHTTP
