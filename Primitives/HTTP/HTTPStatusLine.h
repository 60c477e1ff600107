// The first line of an HTTP or SIP response.
//
// Threads: not thread-safe. Failures: CmHTTPError (SendStatusLine, ReceiveStatusLine).
#pragma once

#include <cstdint>
#include <string>

#include "Primitives/Common/Streams.h"
#include "Primitives/HTTP/HTTPParser.h"

namespace NmHTTP {

class CmHTTPStatusLine {
public:
    void Receive(CmHTTPParser& parser);
    void Send(NmCommon::ImOutputStream& stream) const;

    const SmHTTPVersion& GetHTTPVersion() const { return mVersion; }
    std::uint32_t GetStatusCode() const { return mStatusCode.statusCode; }
    const SmToken& GetReasonPhrase() const { return mReasonPhrase; }
    void SetHTTPVersion(const std::string& version) { mVersion.Set(version); }
    void SetStatusCode(const std::string& code) { mStatusCode.Set(code); }
    void SetReasonPhrase(const std::string& phrase) { mReasonPhrase.text = phrase; }

private:
    SmHTTPVersion mVersion;
    SmStatusCode mStatusCode;
    SmToken mReasonPhrase;
};

}  // namespace NmHTTP
