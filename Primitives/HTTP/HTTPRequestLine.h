// The first line of an HTTP or SIP request.
//
// Threads: not thread-safe. Failures: CmHTTPError (SendRequestLine, ReceiveRequestLine).
#pragma once

#include <string>

#include "Primitives/Common/Streams.h"
#include "Primitives/HTTP/HTTPParser.h"

namespace NmHTTP {

class CmHTTPRequestLine {
public:
    // If the line ends after the URI, the version is "HTTP/0.9".
    void Receive(CmHTTPParser& parser);
    void Send(NmCommon::ImOutputStream& stream) const;

    const SmToken& GetMethod() const { return mMethod; }
    const SmToken& GetRequestURI() const { return mRequestURI; }
    const SmHTTPVersion& GetHTTPVersion() const { return mVersion; }
    void SetMethod(const std::string& method) { mMethod.text = method; }
    void SetRequestURI(const std::string& uri) { mRequestURI.text = uri; }
    void SetHTTPVersion(const std::string& version) { mVersion.Set(version); }

private:
    SmToken mMethod, mRequestURI;
    SmHTTPVersion mVersion;
};

}  // namespace NmHTTP
