#include "Database/Formats/Xml/DomElement.h"

#include <xercesc/dom/DOMException.hpp>
#include <xercesc/dom/DOMNamedNodeMap.hpp>
#include <xercesc/dom/DOMNode.hpp>
#include <xercesc/util/XMLException.hpp>

#include <charconv>

#include "Primitives/Common/Strings.h"
#include "Primitives/Xerces/XmlString.h"

using NmError::CmError;
using xercesc::DOMNode;

namespace NmDatabase::NmXml {
namespace {

const DOMNode* FindFrom(const DOMNode* node, DOMNode::NodeType type) {
    while (node != nullptr && node->getNodeType() != type) node = node->getNextSibling();
    return node;
}

[[noreturn]] void ThrowLoadError(const NmXerces::CmXmlError& error) {
    if (const CmError* cause = error.GetNestedError()) NM_THROW(CmError, error.GetMessage(), *cause);
    NM_THROW(CmError, error.GetMessage());
}

}  // namespace

CmDomElement CmDomElement::FirstChild() const {
    return {FindFrom(mNode->getFirstChild(), DOMNode::ELEMENT_NODE), mNumbers};
}

CmDomElement CmDomElement::NextSibling() const {
    return {FindFrom(mNode->getNextSibling(), DOMNode::ELEMENT_NODE), mNumbers};
}

std::optional<std::string> CmDomElement::FindAttribute(const char* name) const {
    const DOMNode* attribute = mNode->getAttributes()->getNamedItem(NmXerces::CmXmlString(name).GetXmlCh());
    if (attribute == nullptr) return std::nullopt;
    return NmXerces::GetNodeValue(attribute);
}

std::string CmDomElement::Attribute(const char* name) const {
    if (const auto value = FindAttribute(name)) return *value;
    throw NmXerces::XMLExceptionUtils("Error reading string. Unexpected DOM tree node found!");
}

std::uint64_t CmDomElement::Unsigned() const {
    if (const DOMNode* textNode = FindFrom(mNode->getFirstChild(), DOMNode::TEXT_NODE)) {
        const std::string text = NmCommon::TrimLeftCopy(NmXerces::GetNodeValue(textNode));
        std::uint64_t value = 0;
        if (std::from_chars(text.data(), text.data() + text.size(), value).ec == std::errc()) return value;
    }
    // The signed reader handles a sign, and reports everything that is not a number.
    return static_cast<std::uint64_t>(Number());
}

std::int64_t CmDomElement::NonNegative() const {
    const std::int64_t value = Number();
    if (value < 0) NM_THROW(CmError, "'" + Name() + "' must not be a negative number!");
    return value;
}

std::string CmDomElement::NonEmptyText() const {
    std::string text = Text();
    if (text.empty()) NM_THROW(CmError, "'" + Name() + "' must not be the empty string!");
    return text;
}

CmDomDocument CmDomDocument::FromFile(const NmFile::CmFile& file) try {
    CmDomDocument document;
    document.mDocument = NmXerces::CmXmlWrapper::Load(file);
    return document;
} catch (const NmXerces::CmXmlError& error) {
    ThrowLoadError(error);
}

CmDomDocument CmDomDocument::FromText(const std::string& text) try {
    CmDomDocument document;
    document.mDocument = NmXerces::CmXmlWrapper::LoadXml(text);
    return document;
} catch (const NmXerces::CmXmlError& error) {
    ThrowLoadError(error);
}

CmDomElement CmDomDocument::Root() const { return mDocument->GetDocumentElement()->GetDomNode(); }

void ReadSecretDocument(const std::string& text, const std::string& parseError,
                        const std::function<void(const CmDomElement& root)>& read) {
    const auto parse = [&] {
        try {
            return CmDomDocument::FromText(text);
        } catch (const CmError&) {
            NM_THROW(CmError, parseError);
        }
    };
    try {
        const CmDomDocument document = parse();
        read({document.Root().GetNode(), SmNumbers::Whole});
    } catch (const NmXerces::XMLExceptionUtils& exception) {
        NM_THROW(CmError, exception.GetMessage());
    } catch (const xercesc::XMLException& exception) {
        NM_THROW(CmError, NmXerces::ToUtf8(exception.getMessage()));
    } catch (const xercesc::DOMException& exception) {
        NM_THROW(CmError, NmXerces::ToUtf8(exception.getMessage()));
    }
}

}  // namespace NmDatabase::NmXml
