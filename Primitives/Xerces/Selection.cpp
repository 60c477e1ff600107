// Selects nodes by plain paths or XPath.
#include <boost/smart_ptr/make_shared.hpp>

#include <algorithm>

#include "Primitives/Xerces/PlainPath.h"
#include "Primitives/Xerces/XPath.h"
#include "Primitives/Xerces/Xerces.h"

using xercesc::DOMNode;

namespace NmXerces {
namespace {

// Accepts only ASCII letters, digits and underscores, with a letter first. Valid XML names such as
// 'a-b' or 'p:b' are refused too, which merely sends them to the XPath evaluation.
bool IsPlainName(std::string_view name) {
    const auto isLetter = [](char c) { return (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z'); };
    return !name.empty() && isLetter(name[0]) &&
           std::ranges::all_of(name, [&](char c) { return isLetter(c) || (c >= '0' && c <= '9') || c == '_'; });
}

}  // namespace

// Splits the expression into a start, element names and an optional attribute at the end. Every
// unsupported form returns early, before mNames and mAttribute are set. For './/a/@id', the names
// are 'a', the attribute is 'id', and mDescendants is true.
CmPlainPath::CmPlainPath(std::string_view expression) {
    std::string_view names = expression;
    if (names.starts_with("./")) {
        // Only the dot is removed here, so './a' becomes '/a' and './/a' becomes '//a'. The
        // slashes can then be told apart as in the absolute case, but mAbsolute stays false.
        names.remove_prefix(1);
        mDescendants = names.starts_with("//");
        names.remove_prefix(mDescendants ? 2 : 1);
    } else if (names.starts_with('/')) {
        mAbsolute = true;
        mDescendants = names.starts_with("//");
        names.remove_prefix(mDescendants ? 2 : 1);
    }
    const std::size_t at = names.find("/@");
    const std::string_view attribute = at == names.npos ? std::string_view() : names.substr(at + 2);
    // The position decides whether there is an attribute, not the text after it, so 'a/@' is
    // refused because of its empty name. XPath does not count namespace declarations as
    // attributes, hence the exception for 'xmlns'.
    const bool endsWell = at == names.npos || (IsPlainName(attribute) && attribute != "xmlns");
    names = names.substr(0, at);
    // After a double slash only one element name is supported, so '//a/b' is left to XPath.
    if (!endsWell || (mDescendants && names.find('/') != names.npos)) return;
    for (std::string_view rest = names;;) {
        const std::size_t slash = rest.find('/');
        // Empty steps fail here too, so 'a//b', 'a/' and an empty expression are not plain.
        if (!IsPlainName(rest.substr(0, slash))) return;
        if (slash == rest.npos) break;
        rest.remove_prefix(slash + 1);
    }
    // Set only when every step has been checked, so a half-accepted path cannot be mistaken for a
    // plain one.
    mNames = names;
    mAttribute = attribute;
}

namespace {

// Calls visit(node) for each selected node until it returns false.
template <class Visit>
void Select(xercesc::DOMDocument* document, DOMNode* context, const std::string& expression,
            const CmXmlNamespaces& namespaces, const std::string& location, Visit&& visit) {
    if (context == nullptr) return;  // The root element has been removed from its document.
    // If namespaces are given, even a plain path goes to XPath.
    if (const CmPlainPath path(expression); path.IsPlain() && namespaces.empty())
        return path.Walk(context, document, visit);
    // An error in the expression gets the caller's location and the code for selections. Since the
    // visitor runs inside the block as well, its CmErrors are converted in the same way.
    try {
        for (DOMNode* node : EvaluateXPath(document, context, expression, namespaces))
            if (!visit(node)) return;
    } catch (const NmError::CmError& error) {
        throw CmXmlError(location, error.GetMessage(), CmXmlError::Select);
    }
}

boost::shared_ptr<CmXmlNodeWrapper> SelectFirst(const boost::shared_ptr<CmXmlDocumentWrapper>& document,
                                                DOMNode* context, const std::string& expression,
                                                const CmXmlNamespaces& namespaces, const std::string& location) {
    DOMNode* found = nullptr;
    Select(document->GetDomDocument(), context, expression, namespaces, location, [&](DOMNode* node) {
        found = node;
        // Ends the search at the first match, so later matches are neither wrapped nor marked as
        // read.
        return false;
    });
    // No match is a normal result and gives a null pointer, not an error.
    if (found == nullptr) return nullptr;
    document->MarkRead(found);
    return boost::make_shared<CmXmlNodeWrapper>(document, found);
}

std::list<boost::shared_ptr<CmXmlNodeWrapper>> SelectAll(const boost::shared_ptr<CmXmlDocumentWrapper>& document,
                                                         DOMNode* context, const std::string& expression,
                                                         const CmXmlNamespaces& namespaces,
                                                         const std::string& location) {
    std::list<boost::shared_ptr<CmXmlNodeWrapper>> found;
    Select(document->GetDomDocument(), context, expression, namespaces, location, [&](DOMNode* node) {
        // Selecting counts as reading: each match is marked even if the caller never asks for its
        // value.
        document->MarkRead(node);
        found.push_back(boost::make_shared<CmXmlNodeWrapper>(document, node));
        return true;
    });
    return found;
}

}  // namespace

boost::shared_ptr<CmXmlNodeWrapper> CmXmlDocumentWrapper::SelectSingleNode(const std::string& expression,
                                                                           const CmXmlNamespaces& namespaces) {
    // Relative paths start at the root element, so 'a' means a child of the root and not the root
    // itself. The wrappers share ownership of the document, so it must itself be held by a shared
    // pointer.
    return SelectFirst(shared_from_this(), mDocument->getDocumentElement(), expression, namespaces, NM_LOCATION);
}

std::list<boost::shared_ptr<CmXmlNodeWrapper>> CmXmlDocumentWrapper::SelectNodes(const std::string& expression,
                                                                                 const CmXmlNamespaces& namespaces) {
    return SelectAll(shared_from_this(), mDocument->getDocumentElement(), expression, namespaces, NM_LOCATION);
}

boost::shared_ptr<CmXmlNodeWrapper> CmXmlNodeWrapper::SelectSingleNode(const std::string& expression,
                                                                       const CmXmlNamespaces& namespaces) const {
    // A wrapper without a node is an error of the caller. It is reported here because Select would
    // take the null context for a removed root and silently find nothing.
    if (mNode == nullptr)
        NM_THROW(NmError::CmIntegrityError, "Error selecting single node. Invalid DOM tree node given!",
                 NmError::CmIntegrityErrorCode::InvalidState);
    return SelectFirst(mOwner, mNode, expression, namespaces, NM_LOCATION);
}

std::list<boost::shared_ptr<CmXmlNodeWrapper>> CmXmlNodeWrapper::SelectNodes(const std::string& expression,
                                                                             const CmXmlNamespaces& namespaces) const {
    if (mNode == nullptr)
        NM_THROW(NmError::CmIntegrityError, "Error selecting nodes. Invalid DOM tree node given!",
                 NmError::CmIntegrityErrorCode::InvalidState);
    return SelectAll(mOwner, mNode, expression, namespaces, NM_LOCATION);
}

}  // namespace NmXerces
