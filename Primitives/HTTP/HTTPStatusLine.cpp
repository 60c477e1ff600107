/*
 * Reads and writes a status line field by field, and wraps any failure in an error that tells
 * whether receiving or sending failed.
 */
#include "Primitives/HTTP/HTTPStatusLine.h"

#include "Primitives/HTTP/Sending.h"

namespace NmHTTP {

void CmHTTPStatusLine::Receive(CmHTTPParser& parser) {
    try {
        parser.ParseHTTPVersion(&mVersion);
        parser.MatchSP();
        parser.ParseStatusCode(&mStatusCode);
        // This space is required even if the phrase after it is empty.
        parser.MatchSP();
        parser.ParseReasonPhrase(&mReasonPhrase);
        parser.MatchLineEnd();
    } catch (const NmError::CmError& error) {
        NM_THROW(CmHTTPError, "Error receiving status line!", CmHTTPError::ReceiveStatusLine, error);
    }
}

void CmHTTPStatusLine::Send(NmCommon::ImOutputStream& stream) const {
    try {
        const std::string line = mVersion.text + " " + mStatusCode.text + " " + mReasonPhrase.text;
        // Runs before the first octet is sent, so nothing has gone out if it throws.
        CheckLineText(line);
        SendAll(stream, line + "\r\n");
    } catch (const NmError::CmError& error) {
        NM_THROW(CmHTTPError, "Error sending status line!", CmHTTPError::SendStatusLine, error);
    }
}

}  // namespace NmHTTP
