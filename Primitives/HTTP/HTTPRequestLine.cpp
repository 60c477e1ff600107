#include "Primitives/HTTP/HTTPRequestLine.h"

#include "Primitives/HTTP/Sending.h"

namespace NmHTTP {
namespace {

// The version of a simple request, whose line ends after the URI. Its response has neither a status line nor headers.
constexpr char SimpleVersion[] = "HTTP/0.9";

}  // namespace

void CmHTTPRequestLine::Receive(CmHTTPParser& parser) {
    try {
        parser.ParseMethod(&mMethod);
        parser.MatchSP();
        parser.ParseRequestURI(&mRequestURI);
        if (parser.IsCR() || parser.IsLF()) {
            mVersion.Set(SimpleVersion);
        } else {
            parser.MatchSP();
            parser.ParseHTTPVersion(&mVersion);
        }
        parser.MatchLineEnd();
    } catch (const NmError::CmError& error) {
        NM_THROW(CmHTTPError, "Error receiving request line!", CmHTTPError::ReceiveRequestLine, error);
    }
}

void CmHTTPRequestLine::Send(NmCommon::ImOutputStream& stream) const {
    try {
        std::string line = mMethod.text + " " + mRequestURI.text;
        if (mVersion.text != SimpleVersion) line += " " + mVersion.text;
        CheckLineText(line);
        SendAll(stream, line + "\r\n");
    } catch (const NmError::CmError& error) {
        NM_THROW(CmHTTPError, "Error sending request line!", CmHTTPError::SendRequestLine, error);
    }
}

}  // namespace NmHTTP
