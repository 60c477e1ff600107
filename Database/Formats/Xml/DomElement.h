// A view of an element of a Xerces document, for the readers of ElementReader.h. It must not outlive its document.
//
// A value that cannot be read throws NmXerces::XMLExceptionUtils, which ReadInContext converts to NmError::CmError.
#pragma once

#include <boost/smart_ptr/shared_ptr.hpp>
#include <cstdint>
#include <functional>
#include <optional>
#include <string>

#include "Primitives/Xerces/DomReaders.h"
#include "Primitives/Xerces/Xerces.h"

namespace NmDatabase::NmXml {

// What follows the digits of a number in a stored file is ignored. What a person has written must be a number as a
// whole, because "2,048" or "2 GB" would otherwise count as 2.
enum class SmNumbers { IgnoreTail, Whole };

class CmDomElement {
public:
    CmDomElement(const xercesc::DOMNode* node = nullptr, SmNumbers numbers = SmNumbers::IgnoreTail)
        : mNode(node), mNumbers(numbers) {}

    explicit operator bool() const { return mNode != nullptr; }
    const xercesc::DOMNode* GetNode() const { return mNode; }
    // These two skip everything but elements, and return a null view at the end.
    CmDomElement FirstChild() const;
    CmDomElement NextSibling() const;

    std::string Name() const { return NmXerces::GetNodeName(mNode); }
    std::optional<std::string> FindAttribute(const char* name) const;
    std::string Attribute(const char* name) const;

    std::string Text() const { return NmXerces::ReadNodeText(mNode); }
    bool Bool() const { return NmXerces::ReadNodeBool(mNode); }
    std::int64_t Number() const { return NmXerces::ReadNodeNumber(mNode, mNumbers == SmNumbers::IgnoreTail); }
    // For stored files. It covers the whole unsigned range, and a negative number gives its two's complement.
    std::uint64_t Unsigned() const;
    // These two throw NmError::CmError with the element's name for a negative number or an empty string.
    std::int64_t NonNegative() const;
    std::string NonEmptyText() const;

private:
    const xercesc::DOMNode* mNode;
    SmNumbers mNumbers;
};

// A parsed document. A failure to load it throws NmError::CmError with the parser's message; if the file could not be
// read, the file error is the cause.
class CmDomDocument {
public:
    static CmDomDocument FromFile(const NmFile::CmFile& file);
    static CmDomDocument FromText(const std::string& text);

    CmDomElement Root() const;

private:
    boost::shared_ptr<NmXerces::CmXmlDocumentWrapper> mDocument;
};

// Parses a configuration from outside, which may hold private keys, and calls `read` with its root element. Its numbers
// are read with SmNumbers::Whole. If the text is not valid XML, the error has only the given message, because the
// parser's own may quote the text. Exceptions of the XML library become NmError::CmError with the same message.
void ReadSecretDocument(const std::string& text, const std::string& parseError,
                        const std::function<void(const CmDomElement& root)>& read);

}  // namespace NmDatabase::NmXml
