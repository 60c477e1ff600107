// The HTTP layer of the protocol: composing a request, and reading an answer whose body is plain or chunked.
//
// An answer never takes a byte from its stream that is not part of it, so the next answer can be read from the same
// stream by another object. Lines are read byte by byte, which makes a buffered stream advisable. Body bytes go from
// the stream straight to the caller's buffer, however the chunks are cut.
//
// Not thread-safe. Failures: NmError::CmError and its subclasses. After one, the stream is at an unknown position.
#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>
#include <string>
#include <vector>

#include "Primitives/Common/Streams.h"
#include "Primitives/HTTP/HTTPParser.h"
#include "Toolkits/MobileServerProtocol/CommandResponses.h"

namespace NmMobileServerCommunication {

// Returns a whole request. Throws if the URI or the host contains a line end.
std::vector<std::uint8_t> ComposeRequest(const char* method, const std::string& uri, const std::string& host,
                                         const std::string& payload);

enum class SmAnswerKind {
    Command,
    Pull,
    Push,  // The body has no limit, and "Content-Length" is ignored.
};

class CmHTTPAnswer {
public:
    // Reads the status line and the headers. Throws if the status is not 200 or the announced body is too large.
    CmHTTPAnswer(NmCommon::ImInputStream& stream, SmAnswerKind kind);

    bool IsChunked() const { return mIsChunked; }
    bool ClosesConnection() const { return mClosesConnection; }

    // Returns how many bytes are left of a plain body or of the current chunk. At the end of a chunk it first reads the
    // size of the next one. It returns 0 only when the whole answer, including any trailer, has been read.
    std::uint64_t GetAvailable() { return mAvailable != 0 ? mAvailable : BeginChunk(); }
    // Throws if the body cannot have that many more bytes. Call it before allocating room for them.
    void Require(std::uint64_t count) const;
    // These consume exactly `count` bytes of the body, or throw.
    void Read(void* buffer, std::size_t count);
    void Skip(std::size_t count);

private:
    std::uint64_t BeginChunk();

    NmHTTP::CmHTTPParser mParser;
    bool mIsChunked = false, mClosesConnection = false;
    bool mHasMoreChunks = false;
    // The line end after a chunk is read with the next size, so that the chunk's data is not held back for it.
    bool mIsLineEndDue = false;
    std::uint64_t mAvailable = 0;
    std::uint64_t mAllowance = 0;  // How many bytes the chunks after the current one may still have.
};

// Reads the whole body of a command answer. In a chunked body, each chunk is one document, and the first that is
// neither filler nor "Processing" is the result.
std::unique_ptr<CmCommandResponse> ReadCommandResponse(CmHTTPAnswer& answer);

}  // namespace NmMobileServerCommunication
