#include "Primitives/Xerces/SaxReader.h"

#include <xercesc/framework/MemBufInputSource.hpp>
#include <xercesc/parsers/SAX2XMLReaderImpl.hpp>
#include <xercesc/sax/Locator.hpp>
#include <xercesc/sax/SAXParseException.hpp>
#include <xercesc/sax2/Attributes.hpp>
#include <xercesc/sax2/DefaultHandler.hpp>
#include <xercesc/util/XMLException.hpp>
#include <xercesc/util/XMLUni.hpp>

#include "Primitives/Xerces/DeclarationLimits.h"
#include "Primitives/Xerces/DomReaders.h"
#include "Primitives/Xerces/FileSource.h"
#include "Primitives/Xerces/LibraryInitializer.h"
#include "Primitives/Xerces/ParseLimits.h"
#include "Primitives/Xerces/ParserMemory.h"
#include "Primitives/Xerces/StartTagLimit.h"
#include "Primitives/Xerces/XmlString.h"

using NmError::CmError;

namespace NmXerces {
namespace {

std::string Describe(const xercesc::SAXParseException& exception) {
    std::string text = ToUtf8(exception.getMessage()) + ", line " + std::to_string(exception.getLineNumber()) +
                       ", column " + std::to_string(exception.getColumnNumber());
    if (exception.getPublicId() != nullptr) text += ", public id: '" + ToUtf8(exception.getPublicId()) + "'";
    if (exception.getSystemId() != nullptr) text += ", system id: '" + ToUtf8(exception.getSystemId()) + "'";
    return text;
}

// Runs the work and turns the XML library's exceptions, which callbacks may throw too, into errors of ours.
template <class Work>
void WithOurErrors(const std::string& location, Work&& work) {
    try {
        work();
    } catch (const xercesc::SAXParseException& exception) {
        throw CmError(location, Describe(exception));
    } catch (const xercesc::SAXException& exception) {
        throw CmError(location, ToUtf8(exception.getMessage()));
    } catch (const XMLExceptionUtils& exception) {
        throw CmError(location, exception.GetMessage());
    } catch (const xercesc::XMLException& exception) {
        throw CmError(location, ToUtf8(exception.getMessage()));
    }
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
        WithOurErrors(NM_LOCATION, [&] { mCallback.Characters(ToUtf8(std::u16string_view(text, length))); });
    }

    void StopIf(const XMLCh* message) const {
        if (message != nullptr) throw xercesc::SAXParseException(message, *mLocator);
    }

private:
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
        WithOurErrors(NM_LOCATION, [&] { mCallback.StartElement(ToUtf8(name), values); });
    } catch (const CmError&) {
        throw;
    } catch (...) {
        NM_THROW(CmError, "Error parsing start element of bank cache file!");
    }
}

void CmSaxAdapter::endElement(const XMLCh* const, const XMLCh* const, const XMLCh* const name) {
    mLimits.CloseElement();
    try {
        WithOurErrors(NM_LOCATION, [&] { mCallback.EndElement(ToUtf8(name)); });
    } catch (const CmError&) {
        throw;
    } catch (...) {
        NM_THROW(CmError, "Error parsing end element of bank cache file!");
    }
}

namespace {

// The library's reader with our limits.
class CmLimitedReader : private CmParserMemory, public CmWithDeclarationLimits<xercesc::SAX2XMLReaderImpl> {
public:
    explicit CmLimitedReader(CmSaxReaderCallback& callback) : CmWithDeclarationLimits(this), mAdapter(callback) {
        using xercesc::XMLUni;
        setContentHandler(&mAdapter);
        setErrorHandler(&mAdapter);
        setDTDHandler(&mAdapter);  // without one the reader hears of no declaration
        setFeature(XMLUni::fgSAX2CoreValidation, false);
        setFeature(XMLUni::fgXercesSchema, false);
        setFeature(XMLUni::fgXercesLoadExternalDTD, false);
        setFeature(XMLUni::fgXercesDisableDefaultEntityResolution, true);
    }

    void ReadFile(const NmFile::CmFile& file) {
        CmFileSource(file).Read([&](const xercesc::InputSource& source) { parse(source); });
    }
    void ReadText(const std::string& text) {
        const char* const name = "cache (in memory)";
        CmStartTagLimit(name, CmXmlError::Parse).ReadAll(text);
        parse(xercesc::MemBufInputSource(reinterpret_cast<const XMLByte*>(text.data()), text.size(), name));
    }

private:
    void Stop(const XMLCh* message) override { mAdapter.StopIf(message); }

    CmSaxAdapter mAdapter;
};

}  // namespace

void ReadFileOrString(const NmFile::CmFile& file, const std::string& text, CmSaxReaderCallback& callback) {
    CmLibraryInitializer::Request();
    try {
        CmLimitedReader reader(callback);
        WithOurErrors(NM_LOCATION, [&] { text.empty() ? reader.ReadFile(file) : reader.ReadText(text); });
    } catch (const CmError&) {
        throw;
    } catch (...) {
        NM_THROW(NmFile::CmFileError, "Error reading XML", NmFile::CmFileError::ReadFile);
    }
}

void ReadFileOrString(const NmFile::CmFile& file, CmSaxReaderCallback& callback) {
    ReadFileOrString(file, "", callback);
}

}  // namespace NmXerces
