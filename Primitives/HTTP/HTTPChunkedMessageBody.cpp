#include "Primitives/HTTP/HTTPChunkedMessageBody.h"

#include <charconv>
#include <string>

#include "Primitives/HTTP/HTTPMessageHeaders.h"
#include "Primitives/HTTP/Sending.h"

namespace NmHTTP {
namespace {

// A chunk of up to this length is sent in one write with its size line. After a small write, TCP would hold back the
// next one until the peer has acknowledged the first.
constexpr std::size_t LongestCopied = std::size_t{1} << 20;
// The memory that a stored chunk needs besides its data: a list node and a heap block, rounded up.
constexpr std::size_t ChunkOverhead = 128;

}  // namespace

void CmHTTPChunk::Receive(CmHTTPParser& parser) {
    Clear();
    try {
        SmChunkSize size;
        parser.ParseChunkSize(&size);
        // Skip extensions, which count toward the limit.
        while (!parser.IsCR() && !parser.IsLF()) parser.MatchOCTET(&size);
        parser.MatchLineEnd();
        ReceiveData(parser, size.chunkSize);
        if (size.chunkSize > 0) parser.MatchLineEnd();
    } catch (const NmError::CmError& error) {
        NM_THROW(CmHTTPError, "Error receiving chunk!", CmHTTPError::ReceiveChunk, error);
    }
}

void CmHTTPChunk::Send(NmCommon::ImOutputStream& stream) const {
    try {
        char digits[16];
        std::string text(digits, std::to_chars(digits, digits + sizeof(digits), GetLength(), 16).ptr);
        text += "\r\n";
        if (GetLength() > LongestCopied) {
            SendAll(stream, text);
            SendAll(stream, GetData(), GetLength());
            text = "\r\n";
        } else if (GetLength() > 0) {
            text.append(reinterpret_cast<const char*>(GetData()), GetLength()).append("\r\n");
        }
        SendAll(stream, text);
    } catch (const NmError::CmError& error) {
        NM_THROW(CmHTTPError, "Error sending chunk!", CmHTTPError::SendChunk, error);
    }
}

void CmHTTPChunk::SetData(std::size_t length, std::size_t capacity, std::uint8_t* data, bool takeOwnership) {
    Adopt(length, capacity, data, takeOwnership);
}

void CmHTTPChunkedMessageBody::Receive(CmHTTPParser& parser) {
    mChunks.clear();
    mTrailerHeaders.clear();
    try {
        std::uint64_t octets = 0;
        do {
            mChunks.emplace_back().Receive(parser);
            octets += mChunks.back().GetLength() + ChunkOverhead;
            if (octets > parser.GetLimits().body)
                NM_THROW(CmHTTPError, "Error parsing input: too many chunks!", CmHTTPError::Parse);
        } while (mChunks.back().GetLength() > 0);
        ReceiveHeaderBlock(parser, mTrailerHeaders);
    } catch (const NmError::CmError& error) {
        NM_THROW(CmHTTPError, "Error receiving chunked message body!", CmHTTPError::ReceiveChunkedBody, error);
    }
}

}  // namespace NmHTTP
