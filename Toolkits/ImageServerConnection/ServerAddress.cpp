#include "Toolkits/ImageServerConnection/ServerAddress.h"

#include "Primitives/Common/Strings.h"
#include "Primitives/HTTP/URL.h"
#include "Primitives/Xerces/Xerces.h"

namespace NmImageServer {

SmServerUri ParseServerUri(const std::string& text) {
    constexpr std::uint16_t HttpPort = 80, HttpsPort = 443;
    NmHTTP::SmURL url;
    if (!NmHTTP::ParseURL(NmHTTP::AddDefaultScheme(text), url)) return {{}, "Error while parsing server uri."};
    if (url.host.empty()) return {{}, "Error while parsing server uri: Lack of host name."};
    const bool secure = NmCommon::EqualsNoCase(url.scheme, "https");
    if (!secure && !url.scheme.empty() && !NmCommon::EqualsNoCase(url.scheme, "http"))
        return {{},
                "Error while parsing server uri: specified scheme was: " + url.scheme +
                    " while it should be http or https."};
    return {{true, secure, url.host, url.port != 0 ? url.port : secure ? HttpsPort : HttpPort}};
}

SmServerAddress ReadServerAddress(NmXerces::CmXmlDocumentWrapper& document, const std::string& root) {
    if (const auto uri = document.SelectSingleNode("/" + root + "/serveruri")) {
        std::string text;
        uri->GetValue(text);
        return ParseServerUri(text);
    }
    SmServerAddress address;
    const auto host = document.SelectSingleNode("/" + root + "/hostname");
    if (!host || !host->GetValue(address.host)) return address;
    const auto port = document.SelectSingleNode("/" + root + "/port");
    std::int32_t number = 0;
    address.valid = port && port->GetValue(number);
    address.port = static_cast<std::uint16_t>(number);
    return address;
}

}  // namespace NmImageServer
