/*
 * Reads, writes and looks up a list of message headers. ReceiveHeaderBlock does the reading and is
 * a free function, so that chunked bodies can use it for their trailers too. Receive wraps its
 * errors, while Send checks and builds the whole block before it writes anything.
 */
#include "Primitives/HTTP/HTTPMessageHeaders.h"

#include <algorithm>
#include <cstdlib>
#include <limits>

#include "Primitives/Common/TextEncoding.h"
#include "Primitives/HTTP/Sending.h"

namespace NmHTTP {

void ReceiveHeaderBlock(CmHTTPParser& parser, std::list<SmMessageHeader>& headers) {
    headers.clear();
    const SmHTTPLimits& limits = parser.GetLimits();
    std::size_t octets = 0;
    while (!parser.IsCR() && !parser.IsLF()) {
        // Parsed in place, so a header that fails or exceeds a limit is already in the list when
        // the error is thrown.
        SmMessageHeader& header = headers.emplace_back();
        parser.ParseMessageHeadersCRLF(&header);
        octets += header.text.size();
        if (octets > limits.headerBlock || headers.size() > limits.headerCount)
            NM_THROW(CmHTTPError, "Error parsing input: too many message headers!", CmHTTPError::Parse);
    }
    parser.MatchLineEnd();
}

void CmHTTPMessageHeaders::Receive(CmHTTPParser& parser) {
    try {
        ReceiveHeaderBlock(parser, mHeaders);
    } catch (const NmError::CmError& error) {
        NM_THROW(CmHTTPError, "Error receiving message headers!", CmHTTPError::ReceiveHeaders, error);
    }
}

void CmHTTPMessageHeaders::Send(NmCommon::ImOutputStream& stream) const {
    try {
        std::string block;
        for (const SmMessageHeader& header : mHeaders) {
            CheckLineText(header.name);
            CheckFoldedText(header.value);
            // Built from name and value, not from text, so a received "A:  2" goes out as "A: 2".
            block.append(header.name).append(": ").append(header.value).append("\r\n");
        }
        SendAll(stream, block + "\r\n");
    } catch (const NmError::CmError& error) {
        NM_THROW(CmHTTPError, "Error sending message headers!", CmHTTPError::SendHeaders, error);
    }
}

void CmHTTPMessageHeaders::Add(const std::string& name, const std::string& value) {
    SmMessageHeader& header = mHeaders.emplace_back();
    // Keeps text in step with the two parts, as if the header had been received.
    header.text = name + ": " + value;
    header.name = name;
    header.value = value;
}

const std::string* CmHTTPMessageHeaders::Find(const std::string& name) const {
    for (const SmMessageHeader& header : mHeaders)
        if (NmCommon::CompareStringsNoCase(header.name, name) == 0) return &header.value;
    return nullptr;
}

std::string CmHTTPMessageHeaders::GetValue(const std::string& name) const {
    const std::string* const value = Find(name);
    // An absent header and an empty one look the same here; Find tells them apart.
    return value != nullptr ? *value : "";
}

std::int64_t CmHTTPMessageHeaders::GetContentLength() const {
    // strtoll skips leading spaces, stops at the first other character and saturates on overflow.
    // So "12abc" gives 12 and "x" gives 0, and the clamp then sees a number of the right sign.
    const std::int64_t length = std::strtoll(GetValue("Content-Length").c_str(), nullptr, 10);
    return std::clamp<std::int64_t>(length, std::numeric_limits<std::int32_t>::min(),
                                    std::numeric_limits<std::int32_t>::max());
}

}  // namespace NmHTTP
