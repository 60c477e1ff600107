// XML documents and their nodes: parsing, selecting, reading, changing and writing. All texts are UTF-8.
//
//     const auto document = CmXmlWrapper::LoadXml(text);
//     const auto port = document->SelectSingleNode("/toolkit/config/port");
//     int number = 554;                             // kept when the element is missing or has no text
//     if (port) port->GetValue(number);
//
// What matches nothing is an empty pointer, a missing value is false and leaves the argument alone. A node keeps its
// whole document alive. Texts from outside cannot make the parser read files or grow without bound.
//
// Threads: any, each with documents of its own; a document and its nodes belong to one thread at a time.
// Failures: CmXmlError, whose codes are listed below; an integrity error for a wrapper without a node. What the parser
// library throws for an invalid name passes unchanged.
#pragma once

#include <xercesc/util/XercesDefs.hpp>

#include <boost/smart_ptr/enable_shared_from_this.hpp>
#include <boost/smart_ptr/shared_ptr.hpp>
#include <concepts>
#include <cstdint>
#include <list>
#include <string>
#include <utility>

#include "Primitives/Error/Error.h"

XERCES_CPP_NAMESPACE_BEGIN
class DOMDocument;
class DOMLSParser;
class DOMNode;
XERCES_CPP_NAMESPACE_END

namespace NmCommon {
class cistring_t;
}
namespace NmFile {
class CmFile;
}
namespace NmGUID {
class CmGUID;
}
namespace NmTimeStamp {
class CmTimeStamp;
}

namespace NmXerces {

class CmXmlError : public NmError::CmCodedError<CmXmlError> {
public:
    enum SmCode : std::uint32_t {
        NoImplementation = 1,
        LoadFile = 2,
        Parse = 3,
        CreateDocument = 4,
        SaveFile = 5,
        SerializeDocument = 6,
        SerializeNode = 7,
        Select = 8,
        AddNode = 9,
        ConvertValue = 11,
    };
    using CmCodedError::CmCodedError;
};

// Pairs of a prefix and its namespace. With the empty prefix, element names without one lie in that namespace.
using CmXmlNamespaces = std::list<std::pair<std::string, std::string>>;

template <class T, class... Types>
concept IsOneOf = (std::same_as<T, Types> || ...);
template <class T>
concept IsXmlWritable =
    IsOneOf<T, std::int32_t, std::uint32_t, std::int64_t, std::uint64_t, NmCommon::cistring_t, NmGUID::CmGUID>;
template <class T>
concept IsXmlReadable =
    IsXmlWritable<T> || IsOneOf<T, short, unsigned short, float, double, bool, NmTimeStamp::CmTimeStamp>;

class CmXmlDocumentWrapper;

class CmXmlNodeWrapper : public boost::enable_shared_from_this<CmXmlNodeWrapper> {
public:
    // With a null node it is an empty wrapper, of which every operation but GetChildNodes fails.
    CmXmlNodeWrapper(boost::shared_ptr<CmXmlDocumentWrapper> owner, xercesc::DOMNode* node)
        : mOwner(std::move(owner)), mNode(node) {}

    std::string GetName() const;

    // The first text or CDATA child of an element, as it stands, but "" when it is all white space; the value of an
    // attribute. False when there is none.
    bool GetValue(std::string& value) const;
    // The text is converted whole: no white space around a number.
    template <IsXmlReadable T>
    bool GetValue(T& value) const;
    bool SetValue(const std::string& value);
    template <IsXmlWritable T>
    bool SetValue(const T& value);

    bool GetAttributeValue(const std::string& name, std::string& value) const;
    template <IsXmlReadable T>
    bool GetAttributeValue(const std::string& name, T& value) const;
    void SetAttributeValue(const std::string& name, const std::string& value);
    template <IsXmlWritable T>
    void SetAttributeValue(const std::string& name, const T& value);

    // Appends a new element, or a deep copy of a node of any document, and answers what it appended.
    boost::shared_ptr<CmXmlNodeWrapper> AddChild(const std::string& name);
    boost::shared_ptr<CmXmlNodeWrapper> AddChild(const boost::shared_ptr<CmXmlNodeWrapper>& node);
    // The child elements.
    std::list<boost::shared_ptr<CmXmlNodeWrapper>> GetChildNodes() const;

    // XPath 1.0, seen from this node, in document order. Without namespaces, paths of plain element names ("a/b",
    // "./a", "/toolkit/config", "//row") compare whole names and take an element of any namespace.
    boost::shared_ptr<CmXmlNodeWrapper> SelectSingleNode(const std::string& expression,
                                                         const CmXmlNamespaces& namespaces = {}) const;
    std::list<boost::shared_ptr<CmXmlNodeWrapper>> SelectNodes(const std::string& expression,
                                                               const CmXmlNamespaces& namespaces = {}) const;

    // The node as XML in the encoding named, without a declaration.
    std::string ToString(const std::string& encoding) const;
    void ToString(std::string& text, const std::string& encoding) const { text = ToString(encoding); }

    // For code that works on the parser library's own nodes; null for an empty wrapper.
    xercesc::DOMNode* GetDomNode() const { return mNode; }

private:
    boost::shared_ptr<CmXmlDocumentWrapper> mOwner;
    xercesc::DOMNode* mNode;
};

class CmXmlDocumentWrapper : public boost::enable_shared_from_this<CmXmlDocumentWrapper> {
public:
    explicit CmXmlDocumentWrapper(boost::shared_ptr<xercesc::DOMDocument> document) : mDocument(std::move(document)) {}

    boost::shared_ptr<CmXmlNodeWrapper> GetDocumentElement();
    // As those of the root element: "/toolkit/config" and "config" are the same.
    boost::shared_ptr<CmXmlNodeWrapper> SelectSingleNode(const std::string& expression,
                                                         const CmXmlNamespaces& namespaces = {});
    std::list<boost::shared_ptr<CmXmlNodeWrapper>> SelectNodes(const std::string& expression,
                                                               const CmXmlNamespaces& namespaces = {});

    // The document as XML with its declaration. "UTF-16" has the low byte first and no byte-order mark.
    std::string ToString(const std::string& encoding) const;
    void ToString(std::string& text, const std::string& encoding) const { text = ToString(encoding); }
    // With a byte-order mark, and indented unless a text stands beside other nodes. An existing file keeps its content
    // until the new one is complete.
    void Save(const NmFile::CmFile& file, const std::string& encoding) const;

    xercesc::DOMDocument* GetDomDocument() const { return mDocument.get(); }

private:
    boost::shared_ptr<xercesc::DOMDocument> mDocument;
};

class CmXmlWrapper {
public:
    // A new parser with our limits set. Its documents end with it, adopted ones too.
    static boost::shared_ptr<xercesc::DOMLSParser> GetParser();
    static boost::shared_ptr<CmXmlDocumentWrapper> Load(const NmFile::CmFile& file);
    // The encoding is the one that the text declares, else UTF-8.
    static boost::shared_ptr<CmXmlDocumentWrapper> LoadXml(const std::string& text);
    // A document that holds only its root element.
    static boost::shared_ptr<CmXmlDocumentWrapper> CreateDocument(const std::string& rootName);
};

// The text as an XPath literal, for expressions built around outside text: quoted, or a concat() call when it holds
// both kinds of quotes.
std::string ToXPathLiteral(const std::string& text);

}  // namespace NmXerces
