// Says where a node is in its document.
#pragma once

#include <xercesc/dom/DOMAttr.hpp>
#include <xercesc/dom/DOMElement.hpp>

#include <string>

#include "Primitives/Xerces/XmlString.h"

namespace NmXerces {

// Returns for example "/toolkit/config/port" or "/toolkit/@type".
inline std::string GetNodePath(const xercesc::DOMNode* node) {
    using xercesc::DOMNode;
    std::string path;
    while (node != nullptr && node->getNodeType() != DOMNode::DOCUMENT_NODE) {
        const bool isAttribute = node->getNodeType() == DOMNode::ATTRIBUTE_NODE;
        path.insert(0, (isAttribute ? "/@" : "/") + ToUtf8(node->getNodeName()));
        node = isAttribute ? static_cast<const xercesc::DOMAttr*>(node)->getOwnerElement() : node->getParentNode();
    }
    return path;
}

}  // namespace NmXerces
