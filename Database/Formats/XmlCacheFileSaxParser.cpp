/*
 * Turns SAX events back into the XML text of one table at a time and hands each text to the
 * callback together with the format version. A start tag inside the bank switches capturing on,
 * tags and text then gather in mText, and the end tag of a table empties the buffer into the
 * callback. The start tag of the bank only sets the version and whether text is captured.
 */
#include "Database/Formats/XmlCacheFileSaxParser.h"

#include "Database/Formats/TableFormat.h"

namespace NmDatabase {

void CmXmlCacheFileSaxParser::Parse(const NmFile::CmFile& file) {
    try {
        NmXerces::ReadFileOrString(file, *this);
    } catch (...) {
        // The SAX reader replaces exceptions that are not CmError, but the caller must get the exception that its
        // callback threw.
        if (mCallbackError) std::rethrow_exception(mCallbackError);
        throw;
    }
    if (!mBankEnded) NM_THROW(NmError::CmError, "The XML file was partially parsed");
}

void CmXmlCacheFileSaxParser::StartElement(const std::string& name,
                                           const std::map<std::string, std::string>& attributes) {
    if (name == "bank") {
        const auto version = attributes.find("version");
        if (attributes.empty()) {
            mVersion = BankConfigurationVersion::V11;
            mCapturing = true;
        } else if (version != attributes.end() && version->second == XMLSerializers::V12::Version) {
            mVersion = BankConfigurationVersion::V12;
            mCapturing = false;
        }
        return;
    }
    // In format 1.1, anything gathered before the table, such as line breaks right after the bank
    // tag, is dropped here so that the text begins with the table tag.
    if (mVersion == BankConfigurationVersion::V11 && name == "table") EndCapture();
    mCapturing = true;
    mText << "<" << name;
    for (const auto& [attribute, value] : attributes) {
        mText << " " << attribute << "=\"";
        mText.WriteEscaped(value);
        mText << "\"";
    }
    mText << ">";
}

void CmXmlCacheFileSaxParser::EndElement(const std::string& name) {
    mText << "</" << name << ">";
    if (name == "table") {
        std::string text = EndCapture();
        try {
            mCallback(mVersion, text);
        } catch (...) {
            mCallbackError = std::current_exception();
            throw;
        }
    } else if (name == "configuration" && mVersion == BankConfigurationVersion::V11) {
        EndCapture();
    } else if (name == "bank") {
        mBankEnded = true;
    }
}

void CmXmlCacheFileSaxParser::Characters(const std::string& text) {
    // SAX delivers text with its entities resolved, so it is escaped again. Line breaks between
    // two tables are dropped because capturing is off there.
    if (mCapturing) mText.WriteEscaped(text);
}

std::string CmXmlCacheFileSaxParser::EndCapture() {
    mCapturing = false;
    return mText.TakeText();
}

}  // namespace NmDatabase
