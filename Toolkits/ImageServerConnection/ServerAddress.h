// Reads the address of an image server from a URI or from a device configuration. Thread-safe.
#pragma once

#include <cstdint>
#include <string>

namespace NmXerces {
class CmXmlDocumentWrapper;
}

namespace NmImageServer {

struct SmServerAddress {
    bool valid = false;
    bool secure = false;
    std::string host = {};
    std::uint16_t port = 0;
};

struct SmServerUri : SmServerAddress {
    std::string error = {};  // why the URI is not valid
};

// The scheme is "http", which is the default, or "https". The port defaults to 80 or 443.
SmServerUri ParseServerUri(const std::string& text);

// Reads "serveruri" below the root element or, if there is none, "hostname" and "port". A port that is not a number
// throws NmXerces::CmXmlError.
SmServerAddress ReadServerAddress(NmXerces::CmXmlDocumentWrapper& document, const std::string& root);

}  // namespace NmImageServer
