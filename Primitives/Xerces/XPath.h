// XPath 1.0 over our documents, by the Xalan engine.
#pragma once

#include <vector>

#include "Primitives/Xerces/Xerces.h"

namespace NmXerces {

// The nodes that the expression selects, seen from the context node, in document order. Prefixes are those given, then
// those declared around the context node; unprefixed element names lie in the namespace of the empty prefix.
// Throws NmError::CmError for an expression that is wrong or selects no nodes by its kind.
std::vector<xercesc::DOMNode*> EvaluateXPath(xercesc::DOMDocument* document, xercesc::DOMNode* context,
                                             const std::string& expression, const CmXmlNamespaces& namespaces);

// The expression with this prefix before each element name that has none.
std::string PrefixElementNames(const std::string& expression, const std::string& prefix);

}  // namespace NmXerces
