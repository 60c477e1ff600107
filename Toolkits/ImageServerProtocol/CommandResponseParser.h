// Turns a "methodresponse" document into the response class of its method. Thread-safe.
#pragma once

#include <memory>
#include <string_view>

#include "Toolkits/ImageServerProtocol/Responses.h"

namespace NmImageServer {

class CmCommandResponseParser {
public:
    // `message` includes its terminator. Returns null if the XML does not parse, the method is unknown, or a required
    // value is missing or not a number. XML errors are also printed to the standard error stream.
    static std::unique_ptr<CmResponseBase> Parse(std::string_view message);
};

}  // namespace NmImageServer
