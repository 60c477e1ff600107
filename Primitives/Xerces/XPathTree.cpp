/*
 * Copies a DOM document into Xalan's tree and records which DOM node belongs to which engine node.
 * The constructor replays the document as SAX events through CopyChildren, and Map then walks both
 * trees side by side to fill a table indexed by the engine's node numbers. Both walks skip the
 * same nodes through IsSeen, and they must visit children in the same order, or the table would
 * pair the wrong nodes. Find goes back from a selected node to the DOM.
 */
#include "Primitives/Xerces/XPathTree.h"

#include <xercesc/sax2/Attributes.hpp>

#include <xalanc/XalanDOM/XalanAttr.hpp>
#include <xalanc/XalanDOM/XalanElement.hpp>
#include <xalanc/XalanDOM/XalanNamedNodeMap.hpp>
#include <xalanc/XalanSourceTree/XalanSourceTreeContentHandler.hpp>

#include <string_view>

using xercesc::DOMNode;

namespace NmXerces {
namespace {

// The number of buckets in the string pool. The engine's default of 101 is meant for small documents.
constexpr unsigned ValueLists = 1009;

const XMLCh* OrEmpty(const XMLCh* text) { return text != nullptr ? text : u""; }
// Nodes that were created without a namespace have no local name.
const XMLCh* GetLocalName(const DOMNode* node) {
    return node->getLocalName() != nullptr ? node->getLocalName() : node->getNodeName();
}

// Gives the engine access to the attributes of an element by index.
class CmAttributes : public xercesc::Attributes {
public:
    // The node must be an element, since getAttributes returns null for other kinds. The map is
    // referenced, not copied.
    explicit CmAttributes(const DOMNode* element) : mMap(*element->getAttributes()) {}

    XMLSize_t getLength() const override { return mMap.getLength(); }
    const XMLCh* getURI(const XMLSize_t i) const override { return OrEmpty(mMap.item(i)->getNamespaceURI()); }
    const XMLCh* getLocalName(const XMLSize_t i) const override { return GetLocalName(mMap.item(i)); }
    const XMLCh* getQName(const XMLSize_t i) const override { return mMap.item(i)->getNodeName(); }
    const XMLCh* getValue(const XMLSize_t i) const override { return mMap.item(i)->getNodeValue(); }
    const XMLCh* getType(const XMLSize_t i) const override {
        return static_cast<const xercesc::DOMAttr*>(mMap.item(i))->isId() ? u"ID" : u"CDATA";
    }

    // Lookups by name report no match, whatever attributes exist. Only access by index works.
    bool getIndex(const XMLCh*, const XMLCh*, XMLSize_t&) const override { return false; }
    int getIndex(const XMLCh*, const XMLCh*) const override { return -1; }
    bool getIndex(const XMLCh*, XMLSize_t&) const override { return false; }
    int getIndex(const XMLCh*) const override { return -1; }
    const XMLCh* getType(const XMLCh*, const XMLCh*) const override { return nullptr; }
    const XMLCh* getType(const XMLCh*) const override { return nullptr; }
    const XMLCh* getValue(const XMLCh*, const XMLCh*) const override { return nullptr; }
    const XMLCh* getValue(const XMLCh*) const override { return nullptr; }

private:
    const xercesc::DOMNamedNodeMap& mMap;
};

// Returns true for the kinds of nodes that exist in XPath.
bool IsSeen(const DOMNode* node) {
    switch (node->getNodeType()) {
        case DOMNode::ELEMENT_NODE:
        case DOMNode::TEXT_NODE:
        case DOMNode::CDATA_SECTION_NODE:
        case DOMNode::COMMENT_NODE:
        case DOMNode::PROCESSING_INSTRUCTION_NODE:
            return true;
        // A skipped node is left out with its whole subtree, for example a document type.
        default:
            return false;
    }
}

void CopyChildren(const DOMNode* parent, xalanc::XalanSourceTreeContentHandler& copy) {
    for (const DOMNode* node = parent->getFirstChild(); node != nullptr; node = node->getNextSibling()) {
        if (!IsSeen(node)) continue;
        const DOMNode::NodeType type = node->getNodeType();
        const XMLCh* const name = node->getNodeName();
        // The value of an element is null, from which no string_view may be built.
        const std::u16string_view value = OrEmpty(node->getNodeValue());
        if (type == DOMNode::ELEMENT_NODE) {
            const XMLCh* const uri = OrEmpty(node->getNamespaceURI());
            // The children must be sent between start and end, which is what nests them in the
            // copy. The recursion goes as deep as the document.
            copy.startElement(uri, GetLocalName(node), name, CmAttributes(node));
            CopyChildren(node, copy);
            copy.endElement(uri, GetLocalName(node), name);
        } else if (type == DOMNode::COMMENT_NODE) {
            copy.comment(value.data(), value.size());
        } else if (type == DOMNode::PROCESSING_INSTRUCTION_NODE) {
            copy.processingInstruction(name, value.data());
        } else {
            // CDATA sections arrive as plain text, so text() finds them too.
            copy.characters(value.data(), value.size());
        }
    }
}

}  // namespace

CmXPathTree::CmXPathTree(xercesc::DOMDocument* document, const DOMNode* context)
    : mTree(*xercesc::XMLPlatformUtils::fgMemoryManager, false, xalanc::XalanDOMStringPool::eDefaultBlockSize,
            xalanc::XalanDOMStringPool::eDefaultBucketCount, xalanc::XalanDOMStringPool::eDefaultBucketSize,
            xalanc::XalanDOMStringPool::eDefaultBlockSize, ValueLists) {
    // Merging would turn x<![CDATA[y]]> into one node for two in the DOM, and Map would lose step.
    xalanc::XalanSourceTreeContentHandler copy(*xercesc::XMLPlatformUtils::fgMemoryManager, &mTree,
                                               false);  // Do not merge adjacent text nodes.
    copy.startDocument();
    CopyChildren(document, copy);
    copy.endDocument();
    // An attribute is found through its element.
    const bool isAttribute = context->getNodeType() == DOMNode::ATTRIBUTE_NODE;
    // A detached attribute has no owner element, so nothing matches and mContext stays null.
    Map(document, &mTree, isAttribute ? static_cast<const xercesc::DOMAttr*>(context)->getOwnerElement() : context);
    if (isAttribute && mContext != nullptr)
        mContext = mContext->getAttributes()->getNamedItem(xalanc::XalanDOMString(context->getNodeName()));
}

void CmXPathTree::Map(DOMNode* node, xalanc::XalanNode* theirs, const DOMNode* context) {
    const std::size_t number = theirs->getIndex();
    // Attributes have numbers too, which leaves null gaps in the table.
    if (mNodes.size() <= number) mNodes.resize(number + 1);
    mNodes[number] = node;
    if (node == context) mContext = theirs;
    theirs = theirs->getFirstChild();
    for (node = node->getFirstChild(); node != nullptr; node = node->getNextSibling()) {
        // A skipped node has no counterpart in the copy, so theirs must not move on for it.
        if (!IsSeen(node)) continue;
        Map(node, theirs, context);
        theirs = theirs->getNextSibling();
    }
}

DOMNode* CmXPathTree::Find(const xalanc::XalanNode* node) const {
    if (node->getNodeType() != xalanc::XalanNode::ATTRIBUTE_NODE) return mNodes[node->getIndex()];
    const auto* const attribute = static_cast<const xalanc::XalanAttr*>(node);
    const DOMNode* const owner = mNodes[attribute->getOwnerElement()->getIndex()];
    // The table has no entries for attributes, so the DOM's attribute is found by qualified name
    // on the owner. A name that the element does not have gives null.
    return static_cast<const xercesc::DOMElement*>(owner)->getAttributeNode(attribute->getNodeName().c_str());
}

}  // namespace NmXerces
