/*
 * Converts connection parameters to text and back. Formatting escapes the values one by one and
 * joins them as key=value pairs; parsing unescapes, splits at "&" and stores each value through
 * its setter, so a repeated key keeps its last value.
 */
#include "Toolkits/ImageServerProtocol/ConnectParams.h"

#include <sstream>

#include "Primitives/HTTP/URL.h"
#include "Toolkits/Framework/Errors/ToolkitErrors.h"

namespace NmImageServer {

std::string FormatConnectParams(const CmConnectParams& params) {
    using NmHTTP::EscapeURLComponent;
    // The id and the token are written even when empty. Parsing skips such pieces, so they come
    // back empty.
    std::string text = "id=" + EscapeURLComponent(params.mDeviceId) + "&";
    if (!params.mStreamId.empty()) text += "streamid=" + EscapeURLComponent(params.mStreamId) + "&";
    if (!params.mTrackId.empty()) text += "trackid=" + EscapeURLComponent(params.mTrackId) + "&";
    return text + "connectiontoken=" + EscapeURLComponent(params.mConnectionToken);
}

CmConnectParams ParseConnectParams(const std::string& text) {
    CmConnectParams params;
    std::istringstream pieces(NmHTTP::UnescapeURLComponent(text));
    for (std::string piece; std::getline(pieces, piece, '&');) {
        const std::size_t equals = piece.find('=');
        // In "trackid=" the sign is at 7 and the size is 8, so the piece is skipped. This happens
        // before the key is checked, so an unknown key without a value does not throw.
        if (equals == std::string::npos || equals + 1 == piece.size()) continue;
        // Only the first "=" separates, so "connectiontoken=ab==" yields the value "ab==".
        const std::string key = piece.substr(0, equals), value = piece.substr(equals + 1);
        if (key == "id")
            params.SetDeviceId(value);
        else if (key == "streamid")
            params.SetStreamId(value);
        else if (key == "trackid")
            params.SetTrackId(value);
        else if (key == "connectiontoken")
            params.SetConnectionToken(value);
        else
            throw NmToolkit::CmInvalidArgumentError<NmToolkit::ImInvalidArgumentError::InvalidType>(
                "Unexpected connect param: \"" + key +
                R"(". Allowed parameters are "id", "streamid", "trackid" and "connectiontoken".)");
    }
    return params;
}

}  // namespace NmImageServer
