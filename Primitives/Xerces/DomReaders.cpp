/*
 * Turns nodes of a DOM tree into UTF-8 strings, booleans and numbers. The typed readers share one
 * path: FirstText finds the first direct child that is a text node, and the boolean and number
 * readers then parse its value. A null node or text that does not parse ends in XMLExceptionUtils.
 */
#include "Primitives/Xerces/DomReaders.h"

#include <xercesc/dom/DOMNode.hpp>

#include "Primitives/Common/Strings.h"
#include "Primitives/Common/ValueText.h"

using xercesc::DOMNode;

namespace NmXerces {
namespace {

std::string FirstText(const DOMNode* element, const char* kind) {
    if (element != nullptr)
        for (const DOMNode* child = element->getFirstChild(); child != nullptr; child = child->getNextSibling())
            if (child->getNodeType() == DOMNode::TEXT_NODE) return GetNodeValue(child);
    throw XMLExceptionUtils(std::string("Error reading ") + kind + ". Unexpected DOM tree node found!");
}

}  // namespace

std::string GetNodeName(const DOMNode* node) {
    if (node == nullptr) throw XMLExceptionUtils("Error getting node name. Invalid DOM tree node given!");
    return ToUtf8(node->getNodeName());
}

std::string GetNodeValue(const DOMNode* node) {
    if (node == nullptr) throw XMLExceptionUtils("Error getting node value. Invalid DOM tree node given!");
    return ToUtf8(node->getNodeValue());
}

std::string ReadNodeText(const DOMNode* element) {
    // A null element skips this shortcut, so that FirstText rejects it. An element whose only
    // child is a comment throws as well.
    if (element != nullptr && element->getFirstChild() == nullptr) return "";
    return FirstText(element, "string");
}

bool ReadNodeBool(const DOMNode* element) {
    const std::string value = FirstText(element, "boolean");
    if (NmCommon::EqualsNoCase(value, "true")) return true;
    if (NmCommon::EqualsNoCase(value, "false")) return false;
    throw XMLExceptionUtils("Error reading boolean: '" + value + "' must be either 'true' or 'false'!");
}

std::int64_t ReadNodeNumber(const DOMNode* element, bool ignoreTail) {
    const std::string value = FirstText(element, "number");
    constexpr const char digits[] = "0123456789";
    // The search for the tail starts at the first digit, so a sign before it is kept: "-12px" has
    // its tail at 3 and gives "-12". Without digits, both searches return npos and the whole text
    // is parsed.
    const std::size_t tail = value.find_first_not_of(digits, value.find_first_of(digits));
    std::int64_t number = 0;
    if (!NmCommon::FromString(ignoreTail ? value.substr(0, tail) : value, number))
        throw XMLExceptionUtils("Error reading number: '" + value + "'!");
    return number;
}

}  // namespace NmXerces
