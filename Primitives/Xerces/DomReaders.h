// Functions that read values from the XML library's own DOM nodes. They throw XMLExceptionUtils.
//
// Use each document from one thread at a time. The wrapper classes are in Xerces.h.
#pragma once

#include <xercesc/util/XMLException.hpp>

#include <cstdint>
#include <string>

#include "Primitives/Xerces/XmlString.h"

XERCES_CPP_NAMESPACE_BEGIN
class DOMNode;
XERCES_CPP_NAMESPACE_END

namespace NmXerces {

// Use GetMessage() for the message. The base class's getMessage() returns null.
class XMLExceptionUtils : public xercesc::XMLException {
public:
    explicit XMLExceptionUtils(const std::string& message) : mMessage(message) {}
    const XMLCh* getType() const override { return mTypeName.GetXmlCh(); }
    std::string GetMessage() const { return mMessage; }

private:
    CmXmlString mTypeName{"XMLExceptionUtils"};
    std::string mMessage;
};

std::string GetNodeName(const xercesc::DOMNode* node);
// Returns the value of a text or attribute node, and an empty string for other nodes.
std::string GetNodeValue(const xercesc::DOMNode* node);

// These read the first text child of an element and ignore CDATA sections. An element without children gives an empty
// string.
std::string ReadNodeText(const xercesc::DOMNode* element);
// Accepts "true" and "false", ignoring case.
bool ReadNodeBool(const xercesc::DOMNode* element);
// Whitespace around the number is allowed. Other trailing characters are an error unless ignoreTail is true.
std::int64_t ReadNodeNumber(const xercesc::DOMNode* element, bool ignoreTail = false);

}  // namespace NmXerces
