// Collects the fatal errors of one parse, and ignores warnings and recoverable errors.
#pragma once

#include <xercesc/dom/DOMErrorHandler.hpp>

#include <cstdint>
#include <sstream>
#include <string>

class CmParseErrorHandler : public xercesc::DOMErrorHandler {
public:
    bool handleError(const xercesc::DOMError& error) override;
    std::uint64_t GetFatalErrorCount() const { return mFatalErrors; }
    // Returns one line for each of the first five errors.
    std::string GetMessages() const { return mMessages.str(); }

private:
    std::uint64_t mFatalErrors = 0;
    std::ostringstream mMessages;
};
