// Evaluates XPath 1.0 on DOM documents with the Xalan engine.
#pragma once

#include <vector>

#include "Primitives/Xerces/Xerces.h"

namespace NmXerces {

// Returns the nodes that the expression selects from the context node, each once and in document order. Prefixes are
// looked up in `namespaces` and then in the declarations in scope. Unprefixed element names are in the namespace of the
// empty prefix. Throws NmError::CmError if the expression is invalid or its result is not a node set.
std::vector<xercesc::DOMNode*> EvaluateXPath(xercesc::DOMDocument* document, xercesc::DOMNode* context,
                                             const std::string& expression, const CmXmlNamespaces& namespaces);

// Returns the expression with the prefix added to each unprefixed element name.
std::string PrefixElementNames(const std::string& expression, const std::string& prefix);

}  // namespace NmXerces
