#include "Primitives/HTTP/Sending.h"

#include "Primitives/HTTP/HTTPError.h"

namespace NmHTTP {
namespace {

constexpr char Refused[] = "Refused to send a text that would break the message's lines!";

}  // namespace

void SendAll(NmCommon::ImOutputStream& stream, const void* data, std::size_t size) {
    const char* next = static_cast<const char*>(data);
    while (size > 0) {
        std::size_t written = stream.Write(next, size);
        // A non-blocking stream accepts nothing while its buffer is full. Wait for it instead of polling.
        if (written == 0) written = stream.Write(next, size, NmCommon::ImStreamTypes::Blocking);
        if (written == 0) NM_THROW(CmHTTPError, "Error writing to output stream!", CmHTTPError::Parse);
        next += written;
        size -= written;
    }
}

void CheckLineText(const std::string& text) {
    if (text.find_first_of(std::string("\r\n\0", 3)) != std::string::npos)
        NM_THROW(CmHTTPError, Refused, CmHTTPError::Parse);
}

void CheckFoldedText(const std::string& text) {
    const std::string breaks("\r\n\0", 3);
    for (std::size_t at = 0; (at = text.find_first_of(breaks, at)) != std::string::npos; ++at) {
        if (text.compare(at, 2, "\r\n") == 0) ++at;
        const char next = at + 1 < text.size() ? text[at + 1] : '\0';
        if (text[at] == '\0' || (next != ' ' && next != '\t')) NM_THROW(CmHTTPError, Refused, CmHTTPError::Parse);
    }
}

}  // namespace NmHTTP
