// A document as the XPath engine sees it: a tree of its own, and the way from its nodes to ours and back.
//
// It is built whole for each selection, since the document may have changed. The engine's wrapper of our trees would
// do without the copy, but finds its nodes in time with the square of their number.
#pragma once

#include <xercesc/dom/DOM.hpp>

#include <xalanc/XalanSourceTree/XalanSourceTreeDocument.hpp>

#include <vector>

namespace NmXerces {

class CmXPathTree {
public:
    CmXPathTree(xercesc::DOMDocument* document, const xercesc::DOMNode* context);

    // The engine's node for the context; null when that is no longer part of the document.
    xalanc::XalanNode* GetContext() const { return mContext; }
    // Null for what the engine adds of itself, the declaration of the prefix xml.
    xercesc::DOMNode* Find(const xalanc::XalanNode* node) const;

private:
    // Notes for each node of a branch which of the engine's nodes stands for it.
    void Map(xercesc::DOMNode* node, xalanc::XalanNode* theirs, const xercesc::DOMNode* context);

    xalanc::XalanSourceTreeDocument mTree;
    std::vector<xercesc::DOMNode*> mNodes;  // by the engine's numbers; none for attributes
    xalanc::XalanNode* mContext = nullptr;
};

}  // namespace NmXerces
