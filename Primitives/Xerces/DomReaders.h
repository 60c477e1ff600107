// Readers for code that works on the parser library's own nodes. Each failure is an XMLExceptionUtils.
//
// Threads: as for documents. Wrappers and documents are in Xerces.h.
#pragma once

#include <xercesc/util/XMLException.hpp>

#include <cstdint>
#include <string>

#include "Primitives/Xerces/XmlString.h"

XERCES_CPP_NAMESPACE_BEGIN
class DOMNode;
XERCES_CPP_NAMESPACE_END

namespace NmXerces {

// Its text is in GetMessage(); getMessage() of the parser library's base answers null.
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
// Of text and attribute nodes; "" for others.
std::string GetNodeValue(const xercesc::DOMNode* node);

// These read the first text child of an element; CDATA sections do not count.
// An element without children reads as "".
std::string ReadNodeText(const xercesc::DOMNode* element);
// "true" or "false" in any case.
bool ReadNodeBool(const xercesc::DOMNode* element);
// White space around the number is fine; what else follows it is an error unless the tail is ignored.
std::int64_t ReadNodeNumber(const xercesc::DOMNode* element, bool ignoreTail = false);

}  // namespace NmXerces
