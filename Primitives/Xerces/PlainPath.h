// A fast path for the most common expressions, which consist of plain element names: "a/b", "./a/b", "/a/b", "//a" and
// ".//a". Walking the tree directly is much faster than using the XPath engine.
#pragma once

#include <xercesc/dom/DOMDocument.hpp>
#include <xercesc/dom/DOMElement.hpp>

#include <string_view>

namespace NmXerces {

class CmPlainPath {
public:
    // The expression must outlive this object.
    explicit CmPlainPath(std::string_view expression);
    // Returns false if the expression needs the XPath engine.
    bool IsPlain() const { return !mNames.empty(); }

    // Calls visit(node) for each matching element in document order, until it returns false.
    template <class Visit>
    void Walk(xercesc::DOMNode* context, xercesc::DOMDocument* document, Visit&& visit) const {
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
    static bool IsNamed(const xercesc::DOMNode* node, std::string_view name) {
        const XMLCh* actual = node->getNodeName();
        for (const char c : name)
            if (*actual++ != static_cast<XMLCh>(c)) return false;
        return *actual == 0 && node->getNodeType() == xercesc::DOMNode::ELEMENT_NODE;
    }

    template <class Visit>
    static bool WalkChildren(xercesc::DOMNode* node, std::string_view names, Visit& visit) {
        const auto [name, rest] = Split(names);
        for (node = node->getFirstChild(); node != nullptr; node = node->getNextSibling())
            if (IsNamed(node, name) && !(rest.empty() ? visit(node) : WalkChildren(node, rest, visit))) return false;
        return true;
    }

    template <class Visit>
    void WalkDescendants(xercesc::DOMNode* top, Visit& visit) const {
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

    std::string_view mNames;  // Separated by '/'.
    bool mAbsolute = false;
    bool mDescendants = false;  // Matches at any depth. There is then only one name.
};

}  // namespace NmXerces
