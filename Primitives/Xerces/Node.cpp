// The names, values, attributes and children of nodes.
#include <xercesc/dom/DOM.hpp>

#include <boost/smart_ptr/make_shared.hpp>

#include "Primitives/Xerces/Xerces.h"
#include "Primitives/Xerces/XmlString.h"

using xercesc::DOMNode;

namespace NmXerces {
namespace {

// Both types must be tested, because a CDATA section reports its own node type although its class
// derives from the one for text.
bool IsText(const DOMNode& node) {
    return node.getNodeType() == DOMNode::TEXT_NODE || node.getNodeType() == DOMNode::CDATA_SECTION_NODE;
}

// Returns the node that has the value: the first text or CDATA child of an element, or the attribute itself.
DOMNode* FindText(DOMNode* node) {
    // An attribute node holds its value itself, so callers need no separate case for attributes.
    if (node->getNodeType() == DOMNode::ATTRIBUTE_NODE) return node;
    // Only direct children count: "<a>x<b>y</b>z</a>" gives "x", and "<a><b>y</b></a>" gives null.
    for (DOMNode* child = node->getFirstChild(); child != nullptr; child = child->getNextSibling())
        if (IsText(*child)) return child;
    return nullptr;
}

// Checks the type before the cast, which would be undefined for another kind of node. Null stands
// for both a null node and a node that is no element, so the attribute methods need a single test.
xercesc::DOMElement* AsElement(DOMNode* node) {
    const bool isElement = node != nullptr && node->getNodeType() == DOMNode::ELEMENT_NODE;
    return isElement ? static_cast<xercesc::DOMElement*>(node) : nullptr;
}

}  // namespace

// Gives the qualified name with its prefix, or "#text" for a text node.
std::string CmXmlNodeWrapper::GetName() const {
    if (mNode == nullptr)
        NM_THROW(NmError::CmIntegrityError, "Error getting node name. Invalid DOM tree node given!",
                 NmError::CmIntegrityErrorCode::InvalidState);
    return ToUtf8(mNode->getNodeName());
}

// Returns false and leaves the argument unchanged if there is no text: "<a/>" gives false, but
// "<a> </a>" gives true and an empty string. Other values keep their outer spaces, so "<a> x </a>"
// gives " x ".
bool CmXmlNodeWrapper::GetValue(std::string& value) const {
    if (mNode == nullptr)
        NM_THROW(NmError::CmIntegrityError, "Error getting node value. Invalid DOM tree node given!",
                 NmError::CmIntegrityErrorCode::InvalidState);
    // Comes before the search for text, so that a node without a value is marked too.
    mOwner->MarkRead(mNode);
    // A selection such as "//b/text()" wraps the text node itself, which has no children for
    // FindText to search.
    const DOMNode* const text = IsText(*mNode) ? mNode : FindText(mNode);
    if (text == nullptr) return false;
    value = ToUtf8(text->getNodeValue());
    if (value.find_first_not_of(" \t\n\v\f\r") == std::string::npos) value.clear();
    return true;
}

// Changes only the first text child. Setting "n" on "<a>x<b/>y</a>" gives "<a>n<b/>y</a>".
bool CmXmlNodeWrapper::SetValue(const std::string& value) {
    if (mNode == nullptr)
        NM_THROW(NmError::CmIntegrityError, "Error setting node value. Invalid DOM tree node given!",
                 NmError::CmIntegrityErrorCode::InvalidState);
    const CmXmlString newValue(value);
    DOMNode* const text = FindText(mNode);
    if (text != nullptr && text->getNodeType() != DOMNode::CDATA_SECTION_NODE) {
        text->setNodeValue(newValue.GetXmlCh());
        return true;
    }
    // Replace a CDATA section by plain text, because a CDATA section cannot contain every value.
    DOMNode* const newText = mOwner->GetDomDocument()->createTextNode(newValue.GetXmlCh());
    // Replacing keeps the position among the siblings. Without any text, the new node goes behind
    // existing children: "<a><b/></a>" becomes "<a><b/>n</a>".
    if (text != nullptr)
        mNode->replaceChild(newText, text);
    else
        mNode->appendChild(newText);
    return true;
}

bool CmXmlNodeWrapper::GetAttributeValue(const std::string& name, std::string& value) const {
    const xercesc::DOMElement* const element = AsElement(mNode);
    if (element == nullptr)
        NM_THROW(NmError::CmIntegrityError, "Error getting node attribute. Invalid DOM tree node given!",
                 NmError::CmIntegrityErrorCode::InvalidState);
    // Asks for the node, because getAttribute() would return an empty string for a missing
    // attribute as well as for an empty one.
    const xercesc::DOMAttr* const attribute = element->getAttributeNode(CmXmlString(name).GetXmlCh());
    if (attribute == nullptr) return false;
    mOwner->MarkRead(attribute);
    value = ToUtf8(attribute->getValue());
    return true;
}

void CmXmlNodeWrapper::SetAttributeValue(const std::string& name, const std::string& value) {
    xercesc::DOMElement* const element = AsElement(mNode);
    if (element == nullptr)
        NM_THROW(NmError::CmIntegrityError, "Error setting node attribute. Invalid DOM tree node given!",
                 NmError::CmIntegrityErrorCode::InvalidState);
    element->setAttribute(CmXmlString(name).GetXmlCh(), CmXmlString(value).GetXmlCh());
}

// The document that owns this node must also create the element, because the DOM refuses to append
// nodes of another document.
boost::shared_ptr<CmXmlNodeWrapper> CmXmlNodeWrapper::AddChild(const std::string& name) {
    if (mNode == nullptr)
        NM_THROW(NmError::CmIntegrityError, "Error adding child node. Invalid DOM tree node given!",
                 NmError::CmIntegrityErrorCode::InvalidState);
    DOMNode* const element = mOwner->GetDomDocument()->createElement(CmXmlString(name).GetXmlCh());
    return boost::make_shared<CmXmlNodeWrapper>(mOwner, mNode->appendChild(element));
}

// Adds a deep copy and returns a wrapper of that copy. The given node stays where it is, and later
// changes to it do not reach the copy. As the copy is complete before it is appended, a node can
// even be added below itself.
boost::shared_ptr<CmXmlNodeWrapper> CmXmlNodeWrapper::AddChild(const boost::shared_ptr<CmXmlNodeWrapper>& node) {
    if (!node || node->mNode == nullptr)
        NM_THROW(NmError::CmIntegrityError, "Error adding child node. Cannot add a null node!",
                 NmError::CmIntegrityErrorCode::OutOfRange);
    if (mNode == nullptr)
        NM_THROW(NmError::CmIntegrityError, "Error adding child node. Invalid DOM tree node given!",
                 NmError::CmIntegrityErrorCode::InvalidState);
    node->mOwner->MarkSubtreeRead(node->mNode);
    try {
        // Import nodes of this document too. A clone of the document itself would never be freed.
        DOMNode* const copy = mOwner->GetDomDocument()->importNode(node->mNode, true);
        return boost::make_shared<CmXmlNodeWrapper>(mOwner, mNode->appendChild(copy));
    } catch (const xercesc::DOMException& exception) {
        NM_THROW(CmXmlError, ToUtf8(exception.getMessage()), CmXmlError::AddNode);
    }
}

// Lists only elements, in document order, and skips text and comments. Unlike the other methods,
// it accepts a null node and returns an empty list. Children added later do not appear in a list
// already returned.
std::list<boost::shared_ptr<CmXmlNodeWrapper>> CmXmlNodeWrapper::GetChildNodes() const {
    std::list<boost::shared_ptr<CmXmlNodeWrapper>> children;
    if (mNode == nullptr) return children;
    for (DOMNode* child = mNode->getFirstChild(); child != nullptr; child = child->getNextSibling())
        if (child->getNodeType() == DOMNode::ELEMENT_NODE)
            children.push_back(boost::make_shared<CmXmlNodeWrapper>(mOwner, child));
    return children;
}

// The document wrapper must already be held by a shared pointer, or shared_from_this() fails.
// Returns null if the document has no root.
boost::shared_ptr<CmXmlNodeWrapper> CmXmlDocumentWrapper::GetDocumentElement() {
    DOMNode* const root = mDocument->getDocumentElement();
    return root == nullptr ? nullptr : boost::make_shared<CmXmlNodeWrapper>(shared_from_this(), root);
}

}  // namespace NmXerces
