#include "Primitives/Xerces/SaxReader.h"

#include <xercesc/framework/MemBufInputSource.hpp>
#include <xercesc/sax/Locator.hpp>
#include <xercesc/sax/SAXParseException.hpp>
#include <xercesc/sax2/Attributes.hpp>
#include <xercesc/sax2/DefaultHandler.hpp>
#include <xercesc/sax2/SAX2XMLReader.hpp>
#include <xercesc/sax2/XMLReaderFactory.hpp>
#include <xercesc/util/XMLException.hpp>
#include <xercesc/util/XMLUni.hpp>

#include <memory>

#include "Primitives/Xerces/FileSource.h"
#include "Primitives/Xerces/LibraryInitializer.h"
#include "Primitives/Xerces/ParseLimits.h"
#include "Primitives/Xerces/StartTagLimit.h"
#include "Primitives/Xerces/XmlString.h"

namespace NmXerces {
namespace {

std::string Describe(const xercesc::SAXParseException& exception) {
    std::string text = ToUtf8(exception.getMessage()) + ", line " + std::to_string(exception.getLineNumber()) +
                       ", column " + std::to_string(exception.getColumnNumber());
    if (exception.getPublicId() != nullptr) text += ", public id: '" + ToUtf8(exception.getPublicId()) + "'";
    if (exception.getSystemId() != nullptr) text += ", system id: '" + ToUtf8(exception.getSystemId()) + "'";
    return text;
}

}  // namespace

// Hands the parser's events to the callback. Whatever is thrown here ends the parse.
class CmSaxAdapter : public xercesc::DefaultHandler {
public:
    explicit CmSaxAdapter(CmSaxReaderCallback& callback) : mCallback(callback) {}

    void setDocumentLocator(const xercesc::Locator* const locator) override { mLocator = locator; }
    void startPrefixMapping(const XMLCh* const prefix, const XMLCh* const uri) override {
        for (const XMLCh* name : {prefix, uri}) StopIf(mLimits.UseName(name));
    }
    void startElement(const XMLCh* const, const XMLCh* const, const XMLCh* const name,
                      const xercesc::Attributes& attributes) override;
    void endElement(const XMLCh* const, const XMLCh* const, const XMLCh* const name) override;
    void characters(const XMLCh* const text, const XMLSize_t length) override {
        mCallback.Characters(ToUtf8(std::u16string_view(text, length)));
    }
    void internalEntityDecl(const XMLCh* const name, const XMLCh* const value) override {
        StopIf(mLimits.DeclareEntity(*name == u'%', std::u16string_view(value).size()));
    }
    void attributeDecl(const XMLCh* const, const XMLCh* const, const XMLCh* const, const XMLCh* const,
                       const XMLCh* const value) override {
        StopIf(mLimits.DeclareAttribute(value != nullptr));
    }

private:
    void StopIf(const XMLCh* message) const {
        if (message != nullptr) throw xercesc::SAXParseException(message, *mLocator);
    }

    CmSaxReaderCallback& mCallback;
    const xercesc::Locator* mLocator = nullptr;
    CmParseLimits mLimits;
};

void CmSaxAdapter::startElement(const XMLCh* const, const XMLCh* const, const XMLCh* const name,
                                const xercesc::Attributes& attributes) {
    StopIf(mLimits.OpenElement(attributes.getLength()));
    StopIf(mLimits.UseName(name));
    std::map<std::string, std::string> values;
    for (XMLSize_t i = 0; i < attributes.getLength(); ++i)
        values[ToUtf8(attributes.getQName(i))] = ToUtf8(attributes.getValue(i));
    try {
        mCallback.StartElement(ToUtf8(name), values);
    } catch (const NmError::CmError&) {
        throw;
    } catch (...) {
        NM_THROW(NmError::CmError, "Error parsing start element of bank cache file!");
    }
}

void CmSaxAdapter::endElement(const XMLCh* const, const XMLCh* const, const XMLCh* const name) {
    mLimits.CloseElement();
    try {
        mCallback.EndElement(ToUtf8(name));
    } catch (const NmError::CmError&) {
        throw;
    } catch (...) {
        NM_THROW(NmError::CmError, "Error parsing end element of bank cache file!");
    }
}

void ReadFileOrString(const NmFile::CmFile& file, const std::string& text, CmSaxReaderCallback& callback) {
    CmLibraryInitializer::Request();
    try {
        CmSaxAdapter adapter(callback);
        CmExpansionLimit expansions;
        const std::unique_ptr<xercesc::SAX2XMLReader> reader(xercesc::XMLReaderFactory::createXMLReader());
        reader->setContentHandler(&adapter);
        reader->setErrorHandler(&adapter);
        reader->setDeclarationHandler(&adapter);
        using xercesc::XMLUni;
        reader->setFeature(XMLUni::fgSAX2CoreValidation, false);
        reader->setFeature(XMLUni::fgXercesSchema, false);
        reader->setFeature(XMLUni::fgXercesLoadExternalDTD, false);
        reader->setFeature(XMLUni::fgXercesDisableDefaultEntityResolution, true);
        reader->setProperty(XMLUni::fgXercesSecurityManager, &expansions);
        if (text.empty()) {
            CmFileSource(file).Read([&](const xercesc::InputSource& source) { reader->parse(source); });
        } else {
            const char* const name = "cache (in memory)";
            CmStartTagLimit(name, 3).ReadAll(text);
            reader->parse(xercesc::MemBufInputSource(reinterpret_cast<const XMLByte*>(text.data()), text.size(), name));
        }
    } catch (const xercesc::SAXParseException& exception) {
        NM_THROW(NmError::CmError, Describe(exception));
    } catch (const xercesc::SAXException& exception) {
        NM_THROW(NmError::CmError, ToUtf8(exception.getMessage()));
    } catch (const xercesc::XMLException& exception) {
        NM_THROW(NmError::CmError, ToUtf8(exception.getMessage()));
    } catch (const NmError::CmError&) {
        throw;
    } catch (...) {
        NM_THROW(NmFile::CmFileError, "Error reading XML", 14);
    }
}

void ReadFileOrString(const NmFile::CmFile& file, CmSaxReaderCallback& callback) {
    ReadFileOrString(file, "", callback);
}

}  // namespace NmXerces
