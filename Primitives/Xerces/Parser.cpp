// Parses strings and files into documents, and creates new documents.
#include <xercesc/dom/DOM.hpp>
#include <xercesc/framework/MemBufInputSource.hpp>
#include <xercesc/framework/Wrapper4InputSource.hpp>
#include <xercesc/framework/XMLErrorCodes.hpp>
#include <xercesc/internal/XMLScanner.hpp>
#include <xercesc/parsers/DOMLSParserImpl.hpp>
#include <xercesc/util/OutOfMemoryException.hpp>
#include <xercesc/util/XMLUni.hpp>

#include <boost/smart_ptr/make_shared.hpp>
#include <string_view>

#include "Primitives/File/File.h"
#include "Primitives/GUID/GUID.h"
#include "Primitives/Xerces/DeclarationLimits.h"
#include "Primitives/Xerces/DomImplementation.h"
#include "Primitives/Xerces/FileSource.h"
#include "Primitives/Xerces/LibraryInitializer.h"
#include "Primitives/Xerces/ParseErrorHandler.h"
#include "Primitives/Xerces/ParseLimits.h"
#include "Primitives/Xerces/ParserMemory.h"
#include "Primitives/Xerces/StartTagLimit.h"
#include "Primitives/Xerces/Xerces.h"

// Counts each fatal error but describes only the first five, which bounds the message: seven
// errors give a count of 7 and five lines.
bool CmParseErrorHandler::handleError(const xercesc::DOMError& error) {
    if (error.getSeverity() != xercesc::DOMError::DOM_SEVERITY_FATAL_ERROR) return true;
    if (mFatalErrors++ < 5) {
        const xercesc::DOMLocator* const at = error.getLocation();
        mMessages << "Fatal parse error in '" << NmXerces::ToUtf8(at->getURI()) << "', line " << at->getLineNumber()
                  << ", position " << at->getColumnNumber() << ", message: " << NmXerces::ToUtf8(error.getMessage())
                  << ".\n";
    }
    // Returning true does not make the parse succeed, because Parse checks the count afterwards.
    return true;
}

namespace NmXerces {
namespace {

// Xerces' DOM parser with our limits.
class CmLimitedParser : private CmParserMemory, public CmWithDeclarationLimits<xercesc::DOMLSParserImpl> {
public:
    // The memory manager is the first base class, so it is already constructed when the parser
    // base receives it, and is destroyed after that base.
    CmLimitedParser() : CmWithDeclarationLimits(nullptr, this) {
        // Together with the next setting, this keeps the parser from opening files or addresses
        // that a document names.
        setDisableDefaultEntityResolution(true);
        setLoadExternalDTD(false);
        setCreateEntityReferenceNodes(false);
    }

    // Starts with empty limits, so that neither names nor elements left open by an aborted parse
    // count against the next document.
    void startDocument() override {
        mLimits = CmParseLimits();
        DOMLSParserImpl::startDocument();
    }
    // Checks all limits before the base class sees the element, so a rejected element never gets
    // into the tree.
    void startElement(const xercesc::XMLElementDecl& declaration, const unsigned int uri, const XMLCh* const prefix,
                      const xercesc::RefVectorOf<xercesc::XMLAttr>& attributes, const XMLSize_t attributeCount,
                      const bool isEmpty, const bool isRoot) override {
        // Attributes add up along the open ancestors: a child with 600 attributes inside a parent
        // with 500 makes 1,100 and is refused.
        StopIf(mLimits.OpenElement(attributeCount));
        // The scanner passes the namespace as a number, so its text is looked up first. For "p:a"
        // in the namespace "urn:x", the names used are "p:a", "p" and "urn:x".
        for (const XMLCh* name : {declaration.getFullName(), prefix, getScanner()->getURIText(uri)})
            StopIf(mLimits.UseName(name));
        // The scanner reuses the vector, which may hold stale entries from earlier tags beyond
        // attributeCount.
        for (XMLSize_t i = 0; i < attributeCount; ++i) {
            const xercesc::XMLAttr& attribute = *attributes.elementAt(i);
            for (const XMLCh* name :
                 {attribute.getQName(), attribute.getPrefix(), getScanner()->getURIText(attribute.getURIId())})
                StopIf(mLimits.UseName(name));
        }
        DOMLSParserImpl::startElement(declaration, uri, prefix, attributes, attributeCount, isEmpty, isRoot);
    }
    // The parser also calls this for empty elements.
    void endElement(const xercesc::XMLElementDecl& declaration, const unsigned int uri, const bool isRoot,
                    const XMLCh* const prefix) override {
        // Takes the attributes of this element off the total, so siblings do not add up.
        mLimits.CloseElement();
        DOMLSParserImpl::endElement(declaration, uri, isRoot, prefix);
    }
    void docPI(const XMLCh* const target, const XMLCh* const data) override {
        // The target becomes the name of a node, so it counts like an element name.
        StopIf(mLimits.UseName(target));
        DOMLSParserImpl::docPI(target, data);
    }
    void doctypeDecl(const xercesc::DTDElementDecl& root, const XMLCh* const publicId, const XMLCh* const systemId,
                     const bool hasInternalSubset, const bool hasExternalSubset) override {
        // The serialized document could not be parsed again.
        if (systemId != nullptr && std::u16string_view(systemId).find(u'"') != std::u16string_view::npos)
            Stop(u"a system identifier holds a quote");
        DOMLSParserImpl::doctypeDecl(root, publicId, systemId, hasInternalSubset, hasExternalSubset);
    }
    // Keeps the text of the declarations out of the tree, because Xerces would serialize their quotes wrongly.
    void startIntSubset() override {}

private:
    // Null means that the limits are respected, as CmParseLimits returns it.
    void StopIf(const XMLCh* message) {
        if (message != nullptr) Stop(message);
    }
    // Reports the error in the same way as the parser's own fatal errors.
    void Stop(const XMLCh* message) override {
        const xercesc::Locator* const at = getScanner()->getLocator();
        error(xercesc::XMLErrs::XMLException_Fatal, xercesc::XMLUni::fgXMLErrDomain, ErrType_Fatal, message,
              at->getSystemId(), at->getPublicId(), at->getLineNumber(), at->getColumnNumber());
        // Reporting alone would not stop the parser. The scanner catches this error code itself
        // and ends the scan, so parse() returns normally and Parse learns of the failure from the
        // error count.
        throw xercesc::XMLErrs::XMLException_Fatal;
    }

    CmParseLimits mLimits;
};

// Uses a new parser for each document, since the result keeps its parser alive. Errors carry the
// location and code of the caller, so that LoadXml and Load can be told apart.
boost::shared_ptr<CmXmlDocumentWrapper> Parse(xercesc::InputSource& source, const std::string& location,
                                              std::uint32_t errorCode) {
    const boost::shared_ptr<xercesc::DOMLSParser> parser = CmXmlWrapper::GetParser();
    CmParseErrorHandler errors;
    parser->getDomConfig()->setParameter(xercesc::XMLUni::fgDOMErrorHandler, &errors);
    xercesc::DOMDocument* document = nullptr;
    try {
        // False means that the wrapper does not adopt the source, which belongs to the caller and
        // must not be deleted here.
        const xercesc::Wrapper4InputSource input(&source, false);
        document = parser->parse(&input);
    } catch (const xercesc::OutOfMemoryException&) {
        // This exception does not derive from XMLException, so the handlers below would miss it.
        throw std::bad_alloc();
    } catch (const xercesc::XMLException& exception) {
        throw CmXmlError(location, ToUtf8(exception.getMessage()), errorCode);
    } catch (const xercesc::DOMException& exception) {
        throw CmXmlError(location, ToUtf8(exception.getMessage()), errorCode);
    }
    // Must precede the use of the document, because a parse that was stopped can still return
    // without an exception.
    if (errors.GetFatalErrorCount() > 0) throw CmXmlError(location, errors.GetMessages(), errorCode);
    // The parser lives on with the document, while the handler is a local variable. Without this
    // line the parser would keep a dangling pointer.
    parser->getDomConfig()->setParameter(xercesc::XMLUni::fgDOMErrorHandler, static_cast<const void*>(nullptr));
    // The document belongs to its parser, so a pointer to it shares the parser.
    return boost::make_shared<CmXmlDocumentWrapper>(boost::shared_ptr<xercesc::DOMDocument>(parser, document));
}

}  // namespace

// The shared pointer destroys the parser, so callers must not call release() on it.
boost::shared_ptr<xercesc::DOMLSParser> CmXmlWrapper::GetParser() {
    CmLibraryInitializer::Request();
    try {
        return boost::make_shared<CmLimitedParser>();
    } catch (const xercesc::OutOfMemoryException&) {
        throw std::bad_alloc();
    }
}

boost::shared_ptr<CmXmlDocumentWrapper> CmXmlWrapper::LoadXml(const std::string& text) {
    // Needed before GetParser repeats it, because the strings and the input source below already
    // use the library.
    CmLibraryInitializer::Request();
    // The text has no file name, so a new identifier names it in error messages.
    NmGUID::CmGUID id;
    id.GenerateNew();
    CmStartTagLimit(id.GetAsString(), CmXmlError::Parse).ReadAll(text);
    // Passing the size lets zero bytes inside the text reach the parser instead of ending the
    // input. The text need not outlive this call.
    xercesc::MemBufInputSource source(reinterpret_cast<const XMLByte*>(text.data()), text.size(),
                                      CmXmlString(id.GetAsString()).GetXmlCh());
    return Parse(source, NM_LOCATION, CmXmlError::Parse);
}

boost::shared_ptr<CmXmlDocumentWrapper> CmXmlWrapper::Load(const NmFile::CmFile& file) {
    CmLibraryInitializer::Request();
    try {
        const std::string& location = NM_LOCATION;
        return CmFileSource(file).Read(
            [&](xercesc::InputSource& source) { return Parse(source, location, CmXmlError::LoadFile); });
    } catch (const NmFile::CmFileError& error) {
        // Wraps only file errors. Errors from Parse pass through unchanged and already have the
        // code LoadFile, so callers see one code for both.
        NM_THROW(CmXmlError, "Failed to load file '" + file.GetPath() + "'!", CmXmlError::LoadFile, error);
    }
}

// This document has no parser that owns it, so the deleter must release it. A name that is not
// valid in XML, such as "a b", makes the DOM throw, which is reported as CreateDocument.
boost::shared_ptr<CmXmlDocumentWrapper> CmXmlWrapper::CreateDocument(const std::string& rootName) {
    try {
        return boost::make_shared<CmXmlDocumentWrapper>(boost::shared_ptr<xercesc::DOMDocument>(
            GetDomImplementation().createDocument(nullptr, CmXmlString(rootName).GetXmlCh(), nullptr),
            [](xercesc::DOMDocument* document) { document->release(); }));
    } catch (const xercesc::OutOfMemoryException&) {
        throw std::bad_alloc();
    } catch (const xercesc::XMLException& exception) {
        NM_THROW(CmXmlError, ToUtf8(exception.getMessage()), CmXmlError::CreateDocument);
    } catch (const xercesc::DOMException& exception) {
        NM_THROW(CmXmlError, ToUtf8(exception.getMessage()), CmXmlError::CreateDocument);
    }
}

}  // namespace NmXerces
