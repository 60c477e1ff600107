// Reads the media responses of one stream from the bodies of HTTP answers.
//
// The parser's only state is the privacy mask in force, which it attaches to every response. A mask is parsed once,
// when it changes; if its text is invalid, the previous mask stays in force. Every length is checked against the
// lengths around it and against our limits before its bytes are read.
//
// Not thread-safe. The parser does not look for the next response after a failure.
#pragma once

#include <memory>

#include "Toolkits/MobileServerProtocol/HTTPMessages.h"
#include "Toolkits/MobileServerProtocol/MediaResponse.h"

namespace NmMobileServerCommunication {

class CmStatefulMediaResponseParser {
public:
    // Reads the next response. Throws CmMobileServerChannelError (Receive).
    std::unique_ptr<CmMediaResponse> ParseMediaResponse(CmHTTPAnswer& answer);
    // Reads a whole body and returns its only response, or a composite of all. Throws NmError::CmError.
    std::unique_ptr<CmMediaResponse> ParsePulledBody(CmHTTPAnswer& answer);

private:
    class CmArea;

    void ParseHeaders(CmHTTPAnswer& answer, CmMediaResponse& response);
    void ParseNativeBlock(CmArea& headers, CmMediaResponse& response);
    void ApplyMask(SmNativePrivacyMask mask);

    CmSharedMask mMask;
};

}  // namespace NmMobileServerCommunication
