// Writes documents and nodes to strings and files.
#include <xercesc/dom/DOM.hpp>
#include <xercesc/framework/MemBufFormatTarget.hpp>
#include <xercesc/util/OutOfMemoryException.hpp>
#include <xercesc/util/XMLUni.hpp>

#include <memory>
#include <string_view>

#include "Primitives/File/FileHelpers.h"
#include "Primitives/Xerces/DomImplementation.h"
#include "Primitives/Xerces/XmlString.h"

using xercesc::DOMNode;

namespace NmXerces {
namespace {

// Xerces allocates these objects itself and requires release() instead of delete.
struct SmRelease {
    template <class T>
    void operator()(T* object) const {
        object->release();
    }
};

// An empty text counts as blank. Only the four space characters of XML are considered, so a
// no-break space is content.
bool IsBlank(const DOMNode* text) {
    const std::u16string_view value = text->getNodeValue();
    return value.find_first_not_of(u" \t\r\n") == value.npos;
}

// Returns false if the element contains both text and other nodes, where indentation would change the text.
bool CanBeIndented(const DOMNode* parent) {
    bool hasText = false, hasOther = false;
    for (const DOMNode* node = parent->getFirstChild(); node != nullptr; node = node->getNextSibling()) {
        const DOMNode::NodeType type = node->getNodeType();
        // Blank texts count as neither kind, while comments and processing instructions count as
        // other nodes. So '<a> <b/> </a>' can be indented but '<a>x<b/></a>' cannot.
        const bool isText = type == DOMNode::TEXT_NODE || type == DOMNode::CDATA_SECTION_NODE;
        (isText ? hasText : hasOther) |= !isText || !IsBlank(node);
        // A single mixed element at any depth rules out indentation for the whole tree, because
        // the serializer's setting applies to all of it.
        if (type == DOMNode::ELEMENT_NODE && !CanBeIndented(node)) return false;
    }
    return !hasText || !hasOther;
}

// Leaves out the old indentation. Otherwise the file would grow each time it is loaded and saved.
class CmWithoutIndentation : public xercesc::DOMLSSerializerFilter {
    ShowType getWhatToShow() const override { return xercesc::DOMNodeFilter::SHOW_TEXT; }
    FilterAction acceptNode(const DOMNode* text) const override {
        // A text without siblings is the value of its element. In '<a> </a>' the space is
        // therefore kept, although it is blank.
        const bool isAlone = text->getPreviousSibling() == nullptr && text->getNextSibling() == nullptr;
        return isAlone || !IsBlank(text) ? FILTER_ACCEPT : FILTER_REJECT;
    }
};

// If `asFile` is true, the result starts with a byte order mark and is indented wherever that does not change a text.
std::string Serialize(const DOMNode* node, const std::string& encoding, bool asFile, const std::string& location,
                      std::uint32_t errorCode) {
    auto& implementation = GetDomImplementation();
    const std::unique_ptr<xercesc::DOMLSOutput, SmRelease> output(implementation.createLSOutput());
    const std::unique_ptr<xercesc::DOMLSSerializer, SmRelease> serializer(implementation.createLSSerializer());
    CmWithoutIndentation withoutIndentation;
    xercesc::MemBufFormatTarget bytes;
    output->setEncoding(CmXmlString(encoding).GetXmlCh());
    output->setByteStream(&bytes);
    if (asFile) serializer->getDomConfig()->setParameter(xercesc::XMLUni::fgDOMWRTBOM, true);
    // The filter is set only together with the new indentation and only after this check, so the
    // blank texts that it drops stand between nodes and not beside real text.
    if (asFile && CanBeIndented(node)) {
        serializer->getDomConfig()->setParameter(xercesc::XMLUni::fgDOMWRTFormatPrettyPrint, true);
        serializer->setFilter(&withoutIndentation);
    }
    try {
        // A failure can also be reported by the return value alone, without an exception, so both
        // ways have to be handled.
        if (!serializer->write(node, output.get()))
            throw CmXmlError(location, "Failed to write XML in the encoding '" + encoding + "'!", errorCode);
    } catch (const xercesc::OutOfMemoryException&) {
        throw std::bad_alloc();
    } catch (const xercesc::XMLException& exception) {
        throw CmXmlError(location, ToUtf8(exception.getMessage()), errorCode);
    } catch (const xercesc::DOMException& exception) {  // A value contains a character that XML does not allow.
        throw CmXmlError(location, ToUtf8(exception.getMessage()), errorCode);
    }
    // The length is given explicitly because wide encodings such as UTF-16 produce zero bytes
    // within the text.
    return std::string(reinterpret_cast<const char*>(bytes.getRawBuffer()), bytes.getLen());
}

}  // namespace

std::string CmXmlDocumentWrapper::ToString(const std::string& encoding) const {
    return Serialize(mDocument.get(), encoding, false, NM_LOCATION, CmXmlError::SerializeDocument);
}

std::string CmXmlNodeWrapper::ToString(const std::string& encoding) const {
    if (mNode == nullptr)
        NM_THROW(NmError::CmIntegrityError, "Error converting node to string. Invalid DOM tree node given!",
                 NmError::CmIntegrityErrorCode::InvalidState);
    // The caller receives everything below the node as text, so all of it counts as read.
    // Converting the whole document, in contrast, marks nothing.
    mOwner->MarkSubtreeRead(mNode);
    return Serialize(mNode, encoding, false, NM_LOCATION, CmXmlError::SerializeNode);
}

void CmXmlDocumentWrapper::Save(const NmFile::CmFile& file, const std::string& encoding) const {
    // The content is complete before the file is touched, so a wrong encoding or an invalid
    // character leaves an existing file as it was.
    const std::string content = Serialize(mDocument.get(), encoding, true, NM_LOCATION, CmXmlError::SaveFile);
    try {
        NmFile::CmFileHelpers::SaveFile(file, content);
    } catch (const NmError::CmError& error) {
        // The original error is attached, so the reason for the failure is not lost behind the
        // general message.
        NM_THROW(CmXmlError, "Failed to save file '" + file.GetPath() + "'!", CmXmlError::SaveFile, error);
    }
}

}  // namespace NmXerces
