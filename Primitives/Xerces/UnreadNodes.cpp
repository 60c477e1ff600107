// Finds out which parts of a document nobody has read.
#include <xercesc/dom/DOM.hpp>

#include <string_view>

#include "Primitives/Xerces/NodePath.h"
#include "Primitives/Xerces/Xerces.h"

using xercesc::DOMElement;
using xercesc::DOMNode;

namespace NmXerces {
namespace {

using CmNodes = std::set<const DOMNode*>;

template <class Visit>
void ForEachAttribute(const DOMElement& element, Visit visit) {
    const xercesc::DOMNamedNodeMap& attributes = *element.getAttributes();
    for (XMLSize_t i = 0; i < attributes.getLength(); ++i) visit(attributes.item(i));
}

// Collects the node, its attributes and all elements below it. Texts are left out because
// FindUnread looks up only elements and attributes.
void InsertSubtree(const DOMNode* node, CmNodes& nodes) {
    nodes.insert(node);
    if (node->getNodeType() != DOMNode::ELEMENT_NODE) return;
    const auto& element = static_cast<const DOMElement&>(*node);
    ForEachAttribute(element, [&](const DOMNode* attribute) { nodes.insert(attribute); });
    for (const DOMElement* child = element.getFirstElementChild(); child != nullptr;
         child = child->getNextElementSibling())
        InsertSubtree(child, nodes);
}

bool IsNamespaceDeclaration(const DOMNode* attribute) {
    return std::u16string_view(attribute->getNodeName()).starts_with(u"xmlns");
}

// Appends the outermost unread nodes of the element. Returns false, and appends only the element, if all of it is
// unread.
bool FindUnread(const DOMElement& element, const CmNodes& read, std::vector<std::string>& paths) {
    // Remembers the length of the list, so that everything appended for this element can be taken
    // back below.
    const std::size_t before = paths.size();
    bool isRead = read.contains(&element);
    ForEachAttribute(element, [&](const DOMNode* attribute) {
        // One read attribute is enough to make its element count as read. Unread namespace
        // declarations are not reported.
        if (read.contains(attribute))
            isRead = true;
        else if (!IsNamespaceDeclaration(attribute))
            paths.push_back(GetNodePath(attribute));
    });
    // The operator |= does not short-circuit, so every child is searched even after one was found
    // to be read.
    for (const DOMElement* child = element.getFirstElementChild(); child != nullptr;
         child = child->getNextElementSibling())
        isRead |= FindUnread(*child, read, paths);
    if (isRead) return true;
    // In '<a><b x="1"/><c/></a>' with only c read, the path of x is appended first. Then b turns
    // out to be wholly unread, so its own path replaces that of x.
    paths.resize(before);
    paths.push_back(GetNodePath(&element));
    return false;
}

}  // namespace

void CmXmlDocumentWrapper::MarkSubtreeRead(const DOMNode* node) {
    // Without the set, reading is not tracked. GetUnreadPaths then returns an empty list, which
    // does not mean that everything was read.
    if (mRead) InsertSubtree(node, *mRead);
}

std::vector<std::string> CmXmlDocumentWrapper::GetUnreadPaths() const {
    std::vector<std::string> paths;
    const DOMElement* const root = mDocument->getDocumentElement();
    if (mRead && root != nullptr) FindUnread(*root, *mRead, paths);
    return paths;
}

}  // namespace NmXerces
