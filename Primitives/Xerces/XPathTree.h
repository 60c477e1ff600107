// A copy of a document in the XPath engine's own tree format, with a mapping between its nodes and the DOM's.
//
// It is rebuilt for each selection, because the document may have changed. The engine's DOM wrapper would avoid the
// copy, but its node lookup takes quadratic time.
#pragma once

#include <xercesc/dom/DOM.hpp>

#include <xalanc/XalanSourceTree/XalanSourceTreeDocument.hpp>

#include <vector>

namespace NmXerces {

class CmXPathTree {
public:
    CmXPathTree(xercesc::DOMDocument* document, const xercesc::DOMNode* context);

    // Returns the engine's node for the context, or null if the context is no longer part of the document.
    xalanc::XalanNode* GetContext() const { return mContext; }
    // Returns null for the one node that the engine adds itself, the declaration of the xml prefix.
    xercesc::DOMNode* Find(const xalanc::XalanNode* node) const;

private:
    // Records which of the engine's nodes corresponds to each node of a subtree.
    void Map(xercesc::DOMNode* node, xalanc::XalanNode* theirs, const xercesc::DOMNode* context);

    xalanc::XalanSourceTreeDocument mTree;
    std::vector<xercesc::DOMNode*> mNodes;  // Indexed by the engine's node number. Attributes are not included.
    xalanc::XalanNode* mContext = nullptr;
};

}  // namespace NmXerces
