// Rebuilds the text of each table of a cache.xml from SAX events. It accepts any well-formed file of format 1.1 or 1.2.
// Comments and processing instructions are dropped, and empty elements get an end tag. Not thread-safe.
#pragma once

#include <exception>
#include <map>
#include <string>
#include <utility>

#include "Database/Formats/CacheStreamWriter.h"
#include "Database/Formats/XmlCacheConfigHandler.h"
#include "Primitives/Xerces/SaxReader.h"

namespace NmDatabase {

class CmXmlCacheFileSaxParser : public NmXerces::CmSaxReaderCallback {
public:
    explicit CmXmlCacheFileSaxParser(CmXmlCacheConfigHandler::TableTextCallback callback)
        : mCallback(std::move(callback)) {}

    // Reads the whole file. Throws NmError::CmError if it is not well-formed or has no "bank" element.
    void Parse(const NmFile::CmFile& file);

private:
    void StartElement(const std::string& name, const std::map<std::string, std::string>& attributes) override;
    void EndElement(const std::string& name) override;
    void Characters(const std::string& text) override;
    std::string EndCapture();

    const CmXmlCacheConfigHandler::TableTextCallback mCallback;
    std::exception_ptr mCallbackError;
    BankConfigurationVersion mVersion = BankConfigurationVersion::V11;
    CmBufferStreamWriter mText;
    bool mCapturing = false;
    bool mBankEnded = false;
};

}  // namespace NmDatabase
