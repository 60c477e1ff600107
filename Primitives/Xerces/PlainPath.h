// A fast path for the most common expressions, which consist of plain element names: "a/b", "./a/b", "/a/b", "//a" and
// ".//a". Any of them may end with an attribute, as in "a/@b".
//
// Walking the tree directly is much faster than using the XPath engine. It is also safe when memory runs out, while the
// engine allocates in its destructors, so that a failure there ends the process.
#pragma once

#include <xercesc/dom/DOMDocument.hpp>
#include <xercesc/dom/DOMElement.hpp>
#include <xercesc/dom/DOMNamedNodeMap.hpp>

#include <string_view>

namespace NmXerces {

class CmPlainPath {
public:
    // The expression must outlive this object.
    explicit CmPlainPath(std::string_view expression);
    // Returns false if the expression needs the XPath engine.
    bool IsPlain() const { return !mNames.empty(); }

    // Calls visit(node) for each matching element or attribute in document order, until it returns false.
    template <class Visit>
    void Walk(xercesc::DOMNode* context, xercesc::DOMDocument* document, Visit&& visitNode) const {
        const auto visit = [&](xercesc::DOMNode* element) {
            xercesc::DOMNode* const node = mAttribute.empty() ? element : FindAttribute(element);
            return node == nullptr || visitNode(node);
        };
        xercesc::DOMNode* const root = document->getDocumentElement();
        if (mDescendants) {
            WalkDescendants(mAbsolute ? document : context, visit);
        } else if (!mAbsolute) {
            WalkChildren(context, mNames, visit);
        } else if (const auto [name, rest] = Split(mNames); root != nullptr && IsNamed(root, name)) {
            if (rest.empty())
                visit(root);
            else
                WalkChildren(root, rest, visit);
        }
    }

private:
    struct SmSplit {
        std::string_view name, rest;
    };
    static SmSplit Split(std::string_view names) {
        const std::size_t slash = names.find('/');
        if (slash == std::string_view::npos) return {names, {}};
        return {names.substr(0, slash), names.substr(slash + 1)};
    }
    // Compares the qualified name, including its prefix. Plain names are ASCII.
    static bool HasName(const xercesc::DOMNode* node, std::string_view name) {
        const XMLCh* actual = node->getNodeName();
        for (const char c : name)
            if (*actual++ != static_cast<XMLCh>(c)) return false;
        return *actual == 0;
    }
    static bool IsNamed(const xercesc::DOMNode* node, std::string_view name) {
        return HasName(node, name) && node->getNodeType() == xercesc::DOMNode::ELEMENT_NODE;
    }
    xercesc::DOMNode* FindAttribute(const xercesc::DOMNode* element) const {
        const xercesc::DOMNamedNodeMap* const attributes = element->getAttributes();
        for (XMLSize_t i = 0; i < attributes->getLength(); ++i)
            if (HasName(attributes->item(i), mAttribute)) return attributes->item(i);
        return nullptr;
    }

    template <class Visit>
    static bool WalkChildren(xercesc::DOMNode* node, std::string_view names, const Visit& visit) {
        const auto [name, rest] = Split(names);
        for (node = node->getFirstChild(); node != nullptr; node = node->getNextSibling())
            if (IsNamed(node, name) && !(rest.empty() ? visit(node) : WalkChildren(node, rest, visit))) return false;
        return true;
    }

    template <class Visit>
    void WalkDescendants(xercesc::DOMNode* top, const Visit& visit) const {
        for (xercesc::DOMNode* node = top;;) {
            if (xercesc::DOMNode* const child = node->getFirstChild()) {
                node = child;
            } else {
                while (node != top && node->getNextSibling() == nullptr) node = node->getParentNode();
                if (node == top) return;
                node = node->getNextSibling();
            }
            if (IsNamed(node, mNames) && !visit(node)) return;
        }
    }

    std::string_view mNames;      // Separated by '/'.
    std::string_view mAttribute;  // Empty if the path ends with an element.
    bool mAbsolute = false;
    bool mDescendants = false;  // Matches at any depth. There is then only one name.
};

}  // namespace NmXerces
