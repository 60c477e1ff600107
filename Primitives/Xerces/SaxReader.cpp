/*
 * Runs Xerces' SAX2 parser and forwards its events to one of two kinds of callback: one gets UTF-8
 * strings and a map of attributes, the other gets local names and the parser's own characters.
 * Both adapters derive from a handler that reports elements and names to the limits first and ends
 * the parse by throwing. A reader class configures the parser and feeds it from a file or from
 * memory. Exceptions of the library become CmError where control returns to our code. The library
 * has to be requested before a parser is created, so the entry functions begin with that.
 */
#include "Primitives/Xerces/SaxReader.h"

#include <xercesc/framework/MemBufInputSource.hpp>
#include <xercesc/parsers/SAX2XMLReaderImpl.hpp>
#include <xercesc/sax/Locator.hpp>
#include <xercesc/sax/SAXParseException.hpp>
#include <xercesc/sax2/Attributes.hpp>
#include <xercesc/sax2/DefaultHandler.hpp>
#include <xercesc/util/OutOfMemoryException.hpp>
#include <xercesc/util/XMLException.hpp>
#include <xercesc/util/XMLUni.hpp>

#include <new>
#include <vector>

#include "Primitives/Xerces/BytesReader.h"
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
    // Either id may be null and is then left out. For text in memory, the system id is the name
    // given to the input source.
    if (exception.getPublicId() != nullptr) text += ", public id: '" + ToUtf8(exception.getPublicId()) + "'";
    if (exception.getSystemId() != nullptr) text += ", system id: '" + ToUtf8(exception.getSystemId()) + "'";
    return text;
}

// Runs `work` and converts the exceptions of the XML library into CmError. Callbacks may throw those too.
template <class Work>
void WithOurErrors(const std::string& location, Work&& work) {
    // The order of the handlers matters: SAXParseException derives from SAXException, and
    // XMLExceptionUtils from XMLException, so the derived types must come first or their details
    // would be lost. Other types pass through, including CmError and OutOfMemoryException, which
    // is not an XMLException.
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

// The base class of the handlers, which enforces the limits. An exception from a handler ends the parse.
class CmLimitedHandler : public xercesc::DefaultHandler {
public:
    // StopIf dereferences this pointer, so it must be set before the first limit is checked. SAX
    // parsers hand it over before startDocument.
    void setDocumentLocator(const xercesc::Locator* const locator) override { mLocator = locator; }
    // One handler can serve several documents in turn, so the limits have to learn where each one
    // begins.
    void startDocument() override { mLimits.StartDocument(); }
    void startPrefixMapping(const XMLCh* const prefix, const XMLCh* const uri) override {
        for (const XMLCh* name : {prefix, uri}) StopIf(mLimits.UseName(name));
    }
    // Null means that the limit is kept. Otherwise the exception takes the current position from
    // the locator, so that the final message has a line and column.
    void StopIf(const XMLCh* message) const {
        if (message != nullptr) throw xercesc::SAXParseException(message, *mLocator);
    }

protected:
    // Derived handlers call this at the beginning of startElement and CloseElement in endElement,
    // so that the calls stay paired for each element.
    void OpenElement(const XMLCh* name, const xercesc::Attributes& attributes) {
        StopIf(mLimits.OpenElement(attributes.getLength()));
        StopIf(mLimits.UseName(name));
    }
    void CloseElement() { mLimits.CloseElement(); }

private:
    const xercesc::Locator* mLocator = nullptr;
    CmParseLimits mLimits;
};

// Passes the parser's events to the callback.
class CmSaxAdapter : public CmLimitedHandler {
public:
    explicit CmSaxAdapter(CmSaxReaderCallback& callback) : mCallback(callback) {}

    void startElement(const XMLCh* const, const XMLCh* const, const XMLCh* const name,
                      const xercesc::Attributes& attributes) override;
    void endElement(const XMLCh* const, const XMLCh* const, const XMLCh* const name) override;
    void characters(const XMLCh* const text, const XMLSize_t length) override {
        // The length is passed on explicitly because a piece of text need not end with a zero.
        WithOurErrors(NM_LOCATION, [&] { mCallback.Characters(ToUtf8(std::u16string_view(text, length))); });
    }

private:
    CmSaxReaderCallback& mCallback;
};

void CmSaxAdapter::startElement(const XMLCh* const, const XMLCh* const, const XMLCh* const name,
                                const xercesc::Attributes& attributes) {
    // The limits come first, so a tag that breaks them is rejected before its attributes are
    // converted and copied.
    OpenElement(name, attributes);
    // The keys are qualified names, with any prefix. The map sorts them, so the callback does not
    // see the order in the document.
    std::map<std::string, std::string> values;
    for (XMLSize_t i = 0; i < attributes.getLength(); ++i)
        values[ToUtf8(attributes.getQName(i))] = ToUtf8(attributes.getValue(i));
    // There are three outcomes if the callback throws: a CmError passes unchanged, an exception of
    // the XML library becomes a CmError with its own message, and anything else, such as an int,
    // is replaced by the general message below.
    try {
        WithOurErrors(NM_LOCATION, [&] { mCallback.StartElement(ToUtf8(name), values); });
    } catch (const CmError&) {
        throw;
    } catch (...) {
        NM_THROW(CmError, "Error parsing start element of bank cache file!");
    }
}

void CmSaxAdapter::endElement(const XMLCh* const, const XMLCh* const, const XMLCh* const name) {
    // The element is closed for the limits before the callback runs, which mirrors startElement.
    // Errors are then sorted in the same way as there.
    CloseElement();
    try {
        WithOurErrors(NM_LOCATION, [&] { mCallback.EndElement(ToUtf8(name)); });
    } catch (const CmError&) {
        throw;
    } catch (...) {
        NM_THROW(CmError, "Error parsing end element of bank cache file!");
    }
}

namespace {

// Xerces' SAX2 reader with our limits.
class CmLimitedReader : private CmParserMemory, public CmWithDeclarationLimits<xercesc::SAX2XMLReaderImpl> {
public:
    // `this` is passed on while only the first base exists. CmParserMemory must therefore stay
    // first in the list of bases: it is then complete by this point and is destroyed after the
    // parser.
    explicit CmLimitedReader(CmLimitedHandler& handler) : CmWithDeclarationLimits(this), mHandler(handler) {
        using xercesc::XMLUni;
        setContentHandler(&mHandler);
        // The inherited DefaultHandler ignores warnings and plain errors but throws fatal ones, so
        // malformed input leaves parse() as a SAXParseException.
        setErrorHandler(&mHandler);
        setDTDHandler(&mHandler);  // Without it, the reader would not be told of declarations.
        // Only well-formedness is checked. The other settings keep the parser from loading an
        // external DTD and from opening the addresses that external entities name.
        setFeature(XMLUni::fgSAX2CoreValidation, false);
        setFeature(XMLUni::fgXercesSchema, false);
        setFeature(XMLUni::fgXercesLoadExternalDTD, false);
        setFeature(XMLUni::fgXercesDisableDefaultEntityResolution, true);
    }

    void ReadFile(const NmFile::CmFile& file) {
        CmFileSource(file).Read([&](const xercesc::InputSource& source) { parse(source); });
    }
    void ReadText(std::string_view text, const char* name) {
        // The whole text is scanned before parsing starts, with a new object each time, so no
        // state remains from an earlier text.
        CmStartTagLimit(name, CmXmlError::Parse).ReadAll(text);
        // The source refers to the bytes without copying them. That is enough because parse()
        // returns only when it is done with them.
        parse(xercesc::MemBufInputSource(reinterpret_cast<const XMLByte*>(text.data()), text.size(), name));
    }

private:
    void Stop(const XMLCh* message) override { mHandler.StopIf(message); }

    CmLimitedHandler& mHandler;
};

}  // namespace

void ReadFileOrString(const NmFile::CmFile& file, const std::string& text, CmSaxReaderCallback& callback) {
    CmLibraryInitializer::Request();
    try {
        // The reader refers to the adapter, so the adapter has to be declared first and destroyed
        // last.
        CmSaxAdapter adapter(callback);
        CmLimitedReader reader(adapter);
        WithOurErrors(NM_LOCATION,
                      [&] { text.empty() ? reader.ReadFile(file) : reader.ReadText(text, "cache (in memory)"); });
    } catch (const CmError&) {
        throw;
    } catch (...) {
        NM_THROW(NmFile::CmFileError, "Error reading XML", NmFile::CmFileError::ReadFile);
    }
}

void ReadFileOrString(const NmFile::CmFile& file, CmSaxReaderCallback& callback) {
    // The empty string selects the file.
    ReadFileOrString(file, "", callback);
}

// Combines a handler with its own reader so that both can be reused for many documents. Exceptions
// of the callback are not converted here but in CmBytesReader::Read.
class CmBytesReader::CmParser : public CmLimitedHandler {
public:
    explicit CmParser(ImBytesReaderCallback& callback) : mCallback(callback) {}

    void Read(std::string_view bytes, const char* name) { mReader.ReadText(bytes, name); }

private:
    void startElement(const XMLCh* const, const XMLCh* const localName, const XMLCh* const name,
                      const xercesc::Attributes& attributes) override {
        OpenElement(name, attributes);
        // The vector is shared by all start tags to reuse its memory, so its content lasts only
        // until the next one.
        mAttributes.clear();
        for (XMLSize_t i = 0; i < attributes.getLength(); ++i)
            mAttributes.push_back({attributes.getLocalName(i), attributes.getValue(i)});
        mCallback.StartElement(localName, mAttributes);
    }
    void endElement(const XMLCh* const, const XMLCh* const localName, const XMLCh* const) override {
        CloseElement();
        mCallback.EndElement(localName);
    }
    void characters(const XMLCh* const text, const XMLSize_t length) override { mCallback.Characters({text, length}); }

    ImBytesReaderCallback& mCallback;
    std::vector<SmXmlAttribute> mAttributes;
    // Initialized last, when the handler that it refers to has its other members, and destroyed
    // first.
    CmLimitedReader mReader{*this};
};

CmBytesReader::CmBytesReader(ImBytesReaderCallback& callback) : mCallback(callback) {}
// Defined here because destroying the owned parser needs the complete type CmParser.
CmBytesReader::~CmBytesReader() = default;

void CmBytesReader::Read(std::string_view bytes, const char* name) {
    // A parser keeps every name that it has seen, and its memory may grow with each malformed document. So it is
    // replaced after parsing this many bytes.
    constexpr std::size_t bytesForEachParser = 1 << 20;
    CmLibraryInitializer::Request();
    // The parser is taken out of the member while it works. If parsing throws, it is destroyed
    // with this local variable, and the next call starts with a new one instead of one that
    // stopped halfway.
    std::unique_ptr<CmParser> parser = std::move(mParser);
    try {
        if (!parser) {
            parser = std::make_unique<CmParser>(mCallback);
            mBytesRead = 0;
        }
        WithOurErrors(NM_LOCATION, [&] { parser->Read(bytes, name); });
    } catch (const xercesc::OutOfMemoryException&) {
        // WithOurErrors lets this type pass, so callers see the standard exception for lack of
        // memory.
        throw std::bad_alloc();
    }
    mBytesRead += bytes.size();
    // With two documents of 600,000 bytes each, the parser is kept after the first. After the
    // second the sum is 1,200,000, more than 1,048,576, so it is destroyed on return and the third
    // document gets a new one.
    if (mBytesRead < bytesForEachParser) mParser = std::move(parser);
}

}  // namespace NmXerces
