// Writes and reads the XML documents in which commands and their answers travel (doc/mobile-server-protocol.md).
//
// Thread-safe. Failures: CmMobileServerRequestSerializerError and CmMobileServerResponseSerializerError.
#pragma once

#include <memory>
#include <string>

#include "Toolkits/MobileServerProtocol/CommandRequests.h"
#include "Toolkits/MobileServerProtocol/CommandResponses.h"

namespace NmMobileServerCommunication {

class CmCommandXmlRequestSerializer {
public:
    static std::string SerializeRequest(const CmCommandRequest& request);
    // A client never receives requests. Always throws NmError::CmError.
    [[noreturn]] static void DeserializeRequest(const std::string& text);
};

class CmCommandXmlResponseSerializer {
public:
    static std::string SerializeCommandResponse(const CmCommandResponse& response);
    // A "Processing" document gives a CmStatusResponse. Never returns null.
    static std::unique_ptr<CmCommandResponse> DeserializeCommandResponse(const std::string& text);
};

}  // namespace NmMobileServerCommunication
