/*
 * Runs an XPath expression with Xalan and returns the matching DOM nodes. EvaluateXPath first
 * rewrites unprefixed element names if a default namespace applies, because the engine would
 * otherwise look for them in no namespace. Evaluate then compiles the text, copies the document
 * into the engine's tree, selects there and maps the hits back. One resolver serves both compiling
 * and selecting. Errors of the two libraries leave as NmError::CmError, exhausted memory as
 * std::bad_alloc.
 */
#include "Primitives/Xerces/XPath.h"

#include <xercesc/dom/DOM.hpp>
#include <xercesc/util/OutOfMemoryException.hpp>
#include <xercesc/util/XMLUni.hpp>

#include <xalanc/PlatformSupport/PrefixResolver.hpp>
#include <xalanc/PlatformSupport/XSLException.hpp>
#include <xalanc/XPath/NodeRefList.hpp>
#include <xalanc/XPath/XPath.hpp>
#include <xalanc/XPath/XPathConstructionContextDefault.hpp>
#include <xalanc/XPath/XPathEvaluator.hpp>
#include <xalanc/XPath/XPathFactoryDefault.hpp>
#include <xalanc/XPath/XPathProcessorImpl.hpp>
#include <xalanc/XPath/XalanXPathException.hpp>
#include <xalanc/XalanSourceTree/XalanSourceTreeDOMSupport.hpp>

#include <deque>
#include <map>
#include <string_view>

#include "Primitives/Xerces/XPathTree.h"
#include "Primitives/Xerces/XmlString.h"

namespace NmXerces {
namespace {

// Replaces the empty prefix, which XPath 1.0 does not support.
constexpr const char EmptyPrefix[] = "_.empty._";

class CmNamespaceResolver : public xalanc::PrefixResolver {
public:
    CmNamespaceResolver(const CmXmlNamespaces& namespaces, const xercesc::DOMNode* context)
        : mNamespaces(namespaces), mContext(context) {}

    // Returns "" if the prefix is not bound.
    std::string Find(const std::string& prefix) const {
        // The caller's bindings come first, so they hide the document's own, and the first of two
        // equal prefixes wins.
        for (const auto& [bound, uri] : mNamespaces)
            if (bound == prefix) return uri;
        if (prefix == "xml") return ToUtf8(xercesc::XMLUni::fgXMLURIName);
        // Xerces expects null, not an empty string, for the default namespace.
        return ToUtf8(mContext->lookupNamespaceURI(prefix.empty() ? nullptr : CmXmlString(prefix).GetXmlCh()));
    }

    const xalanc::XalanDOMString* getNamespaceForPrefix(const xalanc::XalanDOMString& prefix) const override {
        const std::string name = ToUtf8(prefix.c_str());
        const std::string uri = Find(name == EmptyPrefix ? "" : name);
        if (uri.empty()) return nullptr;
        // A deque leaves its existing elements in place when it grows, so pointers handed out
        // earlier stay valid.
        return &mFound.emplace_back(CmXmlString(uri).GetXmlCh());
    }
    const xalanc::XalanDOMString& getURI() const override { return mBaseUri; }

private:
    const CmXmlNamespaces& mNamespaces;
    const xercesc::DOMNode* mContext;
    const xalanc::XalanDOMString mBaseUri;
    mutable std::deque<xalanc::XalanDOMString> mFound;  // The engine keeps pointers to these strings.
};

// Throws the errors that the default class would print to std::cerr.
class CmConstructionContext : public xalanc::XPathConstructionContextDefault {
public:
    void problem(eSource, eClassification classification, const xalanc::XalanDOMString& message, const xalanc::Locator*,
                 const xalanc::XalanNode*) override {
        if (classification == eError) throw xalanc::XalanXPathException(message, getMemoryManager());
    }
    void problem(eSource source, eClassification classification, const xalanc::XalanDOMString& message,
                 const xalanc::XalanNode* node) override {
        problem(source, classification, message, nullptr, node);
    }
};

std::vector<xercesc::DOMNode*> Evaluate(xercesc::DOMDocument* document, const xercesc::DOMNode* context,
                                        const std::string& expression, const CmNamespaceResolver& resolver) {
    // The factory owns the compiled expression and must outlive its use.
    xalanc::XPathFactoryDefault factory;
    xalanc::XPath& compiled = *factory.create();
    CmConstructionContext construction;
    // The last two arguments forbid variable references and the key function.
    xalanc::XPathProcessorImpl().initXPath(compiled, construction,
                                           xalanc::XalanDOMString(CmXmlString(expression).GetXmlCh()), resolver,
                                           nullptr, false, false);

    // Copying starts after compilation, so an invalid expression costs no copy. The tree must live
    // until the hits are mapped, since they point into it.
    const CmXPathTree tree(document, context);
    if (tree.GetContext() == nullptr) NM_THROW(NmError::CmError, "The node is no longer part of its document!");
    xalanc::XalanSourceTreeDOMSupport support;
    xalanc::XPathEvaluator evaluator;
    xalanc::NodeRefList found;
    evaluator.selectNodeList(found, support, tree.GetContext(), compiled, resolver);
    // If a union contains the document node, the engine's result has duplicates and is not sorted. A node's index is
    // its position in the document.
    std::map<xalanc::XalanNode::IndexType, const xalanc::XalanNode*> ordered;
    // A repeated node overwrites its own entry: hits numbered 5, 1 and 5 leave 1 and 5.
    for (xalanc::NodeRefList::size_type i = 0; i < found.getLength(); ++i)
        ordered[found.item(i)->getIndex()] = found.item(i);
    std::vector<xercesc::DOMNode*> nodes;
    for (const auto& entry : ordered)
        if (xercesc::DOMNode* const node = tree.Find(entry.second)) nodes.push_back(node);
    return nodes;
}

constexpr std::string_view blanks = " \t\r\n";

// Bytes above 127 belong to multibyte UTF-8 characters and count as parts of a name. The colon
// does not, so a prefix ends before it.
bool IsNameCharacter(char c) {
    return (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z') || (c >= '0' && c <= '9') || c == '_' || c == '-' ||
           c == '.' || (c & 0x80) != 0;
}

std::size_t FindNameEnd(std::string_view text, std::size_t at) {
    while (at < text.size() && IsNameCharacter(text[at])) ++at;
    return at;
}

}  // namespace

// Adds the prefix to element names without one. As in XPath 1.0, section 3.7, the tokens before and after a name show
// whether it is an element, an axis, a function or an operator.
std::string PrefixElementNames(const std::string& expression, const std::string& prefix) {
    // Says what a name at the current position would be: an element or axis, an attribute or
    // variable, or an operator.
    enum { StepExpected, OtherNameExpected, OperatorExpected } state = StepExpected;
    std::string result;
    const std::string_view text = expression;
    // Each round copies one token unchanged, with at most a prefix put in front, so blanks and
    // errors survive for the engine to judge.
    for (std::size_t at = 0, end; at < text.size(); at = end) {
        const char c = text[at];
        end = at + 1;
        if (c == '"' || c == '\'') {
            // An unterminated literal runs to the end: for a='b the search fails, min gives 3 and
            // end becomes 4, the size.
            end = std::min(text.find(c, end), text.size() - 1) + 1;
            state = OperatorExpected;
        } else if (IsNameCharacter(c) && c != '.' && c != '-') {
            end = FindNameEnd(text, at);
            // Blanks may separate a name from the :: or ( that decides its role. The min keeps
            // substr in range at the end of the text.
            const std::string_view rest = text.substr(std::min(text.find_first_not_of(blanks, end), text.size()));
            if (state == OperatorExpected) {  // "and", "or", "div" or "mod", or another digit of a number.
                // In .5 the dot has already set OperatorExpected, and the 5 must not reset it.
                if (c < '0' || c > '9') state = StepExpected;
            } else if (rest.starts_with("::")) {
                const std::string_view axis = text.substr(at, end - at);
                // For "self :: h" this is 9 - 4 + 2 = 7, just behind the second colon.
                end = text.size() - rest.size() + 2;
                state = axis == "attribute" || axis == "namespace" ? OtherNameExpected : StepExpected;
            } else if (end + 1 < text.size() && text[end] == ':') {
                end = text[end + 1] == '*' ? end + 2 : FindNameEnd(text, end + 1);
                state = OperatorExpected;
            } else if (!rest.starts_with('(')) {
                // Numbers, attributes and variables get no prefix. A name before ( is a function
                // or node test and does not get here.
                if (state == StepExpected && (c < '0' || c > '9')) result += prefix + ":";
                state = OperatorExpected;
            }
        } else if (c == ')' || c == ']' || c == '.' || (c == '*' && state != OperatorExpected)) {
            // A star after an operand multiplies and falls to the last branch; elsewhere it is a
            // wildcard, itself an operand.
            state = OperatorExpected;
        } else if (c == '@' || c == '$') {
            state = OtherNameExpected;
        } else if (blanks.find(c) == std::string_view::npos) {
            state = StepExpected;
        }
        result += text.substr(at, end - at);
    }
    return result;
}

std::vector<xercesc::DOMNode*> EvaluateXPath(xercesc::DOMDocument* document, xercesc::DOMNode* context,
                                             const std::string& expression, const CmXmlNamespaces& namespaces) {
    const CmNamespaceResolver resolver(namespaces, context);
    try {
        // If a default namespace applies, /a becomes /_.empty._:a, and the resolver maps that
        // prefix back to the empty one.
        const bool unprefixed = resolver.Find("").empty();
        return Evaluate(document, context, unprefixed ? expression : PrefixElementNames(expression, EmptyPrefix),
                        resolver);
    } catch (const xalanc::XSLException& exception) {
        NM_THROW(NmError::CmError, ToUtf8(exception.getMessage().c_str()));
    } catch (const xercesc::OutOfMemoryException&) {
        throw std::bad_alloc();
    } catch (const xercesc::XMLException& exception) {
        NM_THROW(NmError::CmError, ToUtf8(exception.getMessage()));
    }
}

}  // namespace NmXerces
