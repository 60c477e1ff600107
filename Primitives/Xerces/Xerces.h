// Parses, queries, modifies and serializes XML documents. All strings are UTF-8.
//
//     const auto document = CmXmlWrapper::LoadXml(text);
//     const auto port = document->SelectSingleNode("/toolkit/config/port");
//     int number = 554;                             // Kept if the element is missing or empty.
//     if (port) port->GetValue(number);
//
// A selection without a match returns null. Reading a missing value returns false and leaves the argument unchanged. A
// node keeps its whole document alive. Untrusted input cannot make the parser read files or expand entities;
// ParseLimits.h lists the limits.
//
// Threads: use a document and its nodes from one thread at a time. Different documents are independent.
// Failures: CmXmlError, CmIntegrityError for a wrapper without a node, and std::bad_alloc. The XML library's exception
// for an invalid name propagates unchanged.
#pragma once

#include <xercesc/util/XercesDefs.hpp>

#include <boost/smart_ptr/enable_shared_from_this.hpp>
#include <boost/smart_ptr/shared_ptr.hpp>
#include <concepts>
#include <cstdint>
#include <list>
#include <memory>
#include <set>
#include <string>
#include <utility>
#include <vector>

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

// Pairs of a prefix and its namespace. The empty prefix sets the namespace of unprefixed element names.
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
    // A null node gives an empty wrapper, on which every method except GetChildNodes throws.
    CmXmlNodeWrapper(boost::shared_ptr<CmXmlDocumentWrapper> owner, xercesc::DOMNode* node)
        : mOwner(std::move(owner)), mNode(node) {}

    std::string GetName() const;

    // Gets an attribute's or text node's value, or an element's first text or CDATA child. The text is not trimmed, but
    // if it is all whitespace the result is empty. Returns false if there is no value.
    bool GetValue(std::string& value) const;
    // The whole string must convert, so whitespace around a number is an error.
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

    // These append a new element, or a deep copy of a node from any document, and return the appended node.
    boost::shared_ptr<CmXmlNodeWrapper> AddChild(const std::string& name);
    boost::shared_ptr<CmXmlNodeWrapper> AddChild(const boost::shared_ptr<CmXmlNodeWrapper>& node);
    // Returns only the children that are elements.
    std::list<boost::shared_ptr<CmXmlNodeWrapper>> GetChildNodes() const;

    // These evaluate XPath 1.0 relative to this node, in document order. If no namespaces are given, a path of plain
    // element names ("a/b", "./a", "/toolkit/config", "//row") compares qualified names and matches any namespace.
    boost::shared_ptr<CmXmlNodeWrapper> SelectSingleNode(const std::string& expression,
                                                         const CmXmlNamespaces& namespaces = {}) const;
    std::list<boost::shared_ptr<CmXmlNodeWrapper>> SelectNodes(const std::string& expression,
                                                               const CmXmlNamespaces& namespaces = {}) const;

    // Serializes the node in the given encoding, without an XML declaration.
    std::string ToString(const std::string& encoding) const;
    void ToString(std::string& text, const std::string& encoding) const { text = ToString(encoding); }

    const boost::shared_ptr<CmXmlDocumentWrapper>& GetDocument() const { return mOwner; }
    // Returns the XML library's own node, or null for an empty wrapper.
    xercesc::DOMNode* GetDomNode() const { return mNode; }

private:
    boost::shared_ptr<CmXmlDocumentWrapper> mOwner;
    xercesc::DOMNode* mNode;
};

class CmXmlDocumentWrapper : public boost::enable_shared_from_this<CmXmlDocumentWrapper> {
public:
    explicit CmXmlDocumentWrapper(boost::shared_ptr<xercesc::DOMDocument> document) : mDocument(std::move(document)) {}

    boost::shared_ptr<CmXmlNodeWrapper> GetDocumentElement();
    // These select relative to the root element, so "/toolkit/config" and "config" are equivalent.
    boost::shared_ptr<CmXmlNodeWrapper> SelectSingleNode(const std::string& expression,
                                                         const CmXmlNamespaces& namespaces = {});
    std::list<boost::shared_ptr<CmXmlNodeWrapper>> SelectNodes(const std::string& expression,
                                                               const CmXmlNamespaces& namespaces = {});

    // Serializes the document with an XML declaration. "UTF-16" is little-endian without a byte order mark.
    std::string ToString(const std::string& encoding) const;
    void ToString(std::string& text, const std::string& encoding) const { text = ToString(encoding); }
    // Writes a byte order mark, and indents the document unless it has mixed content. An existing file is replaced only
    // when the new content is complete.
    void Save(const NmFile::CmFile& file, const std::string& encoding) const;

    xercesc::DOMDocument* GetDomDocument() const { return mDocument.get(); }

    // Remembers from now on which elements and attributes the wrapper classes read: those that are selected, whose
    // value is asked for, and all inside an element that is copied or serialized.
    void TrackReading() { mRead = std::make_unique<std::set<const xercesc::DOMNode*>>(); }
    // Returns paths such as "/toolkit/config/port/@secure". Only the outermost of nested elements is named.
    std::vector<std::string> GetUnreadPaths() const;
    // The wrapper classes call these.
    void MarkRead(const xercesc::DOMNode* node) {
        if (mRead) mRead->insert(node);
    }
    void MarkSubtreeRead(const xercesc::DOMNode* node);

private:
    boost::shared_ptr<xercesc::DOMDocument> mDocument;
    std::unique_ptr<std::set<const xercesc::DOMNode*>> mRead;  // Null unless reading is tracked.
};

class CmXmlWrapper {
public:
    // Returns a new parser with the limits applied. Its documents are destroyed with it, even adopted ones.
    static boost::shared_ptr<xercesc::DOMLSParser> GetParser();
    static boost::shared_ptr<CmXmlDocumentWrapper> Load(const NmFile::CmFile& file);
    // The encoding is the one that the document declares, or UTF-8 by default.
    static boost::shared_ptr<CmXmlDocumentWrapper> LoadXml(const std::string& text);
    // Creates a document that contains only its root element.
    static boost::shared_ptr<CmXmlDocumentWrapper> CreateDocument(const std::string& rootName);
};

}  // namespace NmXerces
