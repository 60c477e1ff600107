// A view of an element that rapidxml parsed in place, for the readers of ElementReader.h.
//
// Reading a value never fails: a missing value is empty, and a value that is not a number is 0. Views and the strings
// that they return point into the parsed text.
#pragma once

#include <rapidxml/rapidxml.hpp>

#include <cstdint>
#include <string>
#include <string_view>

namespace NmDatabase {

// The value of an element or attribute.
inline std::string_view ReadRapidXmlText(const rapidxml::xml_base<>& node) { return node.value(); }
// Skips white space and reads an optional sign and the digits. The result saturates; a negative number gives its two's
// complement.
std::uint64_t ReadRapidXmlNumber(const rapidxml::xml_base<>& node);
// The same for the signed range.
std::int64_t ReadRapidXmlSignedNumber(const rapidxml::xml_base<>& node);

namespace NmXml {

inline std::string_view NameOf(const rapidxml::xml_base<>& node) { return {node.name(), node.name_size()}; }

class CmFastElement {
public:
    // Refers to the first element among `node` and its following siblings.
    explicit CmFastElement(const rapidxml::xml_node<>* node) : mNode(node) {
        while (mNode != nullptr && mNode->type() != rapidxml::node_element) mNode = mNode->next_sibling();
    }

    explicit operator bool() const { return mNode != nullptr; }
    const rapidxml::xml_node<>* GetNode() const { return mNode; }
    CmFastElement FirstChild() const { return CmFastElement(mNode->first_node()); }
    CmFastElement NextSibling() const { return CmFastElement(mNode->next_sibling()); }

    std::string_view Name() const { return NameOf(*mNode); }
    std::string_view Text() const { return ReadRapidXmlText(*mNode); }
    std::int64_t Number() const { return ReadRapidXmlSignedNumber(*mNode); }
    std::uint64_t Unsigned() const { return ReadRapidXmlNumber(*mNode); }

private:
    const rapidxml::xml_node<>* mNode;
};

// A view of an attribute, which makes an element's attributes look like its children to ReadChildren.
class CmFastAttribute {
public:
    static CmFastAttribute AllOf(const CmFastElement& element) {
        return CmFastAttribute(element.GetNode()->first_attribute());
    }

    explicit operator bool() const { return mAttribute != nullptr; }
    CmFastAttribute FirstChild() const { return *this; }
    CmFastAttribute NextSibling() const { return CmFastAttribute(mAttribute->next_attribute()); }

    std::string_view Name() const { return NameOf(*mAttribute); }
    std::string_view Text() const { return ReadRapidXmlText(*mAttribute); }
    std::int64_t Number() const { return ReadRapidXmlSignedNumber(*mAttribute); }
    std::uint64_t Unsigned() const { return ReadRapidXmlNumber(*mAttribute); }

private:
    explicit CmFastAttribute(const rapidxml::xml_attribute<>* attribute) : mAttribute(attribute) {}

    const rapidxml::xml_attribute<>* mAttribute;
};

// Parses a text in place. The object holds a pool of 64 KiB, so a table's text needs no allocation.
class CmFastDocument {
public:
    // Overwrites `text`, which must outlive the document. Throws NmError::CmError if it cannot be parsed, has no root
    // element or nests deeper than 1,000 levels.
    explicit CmFastDocument(std::string& text);

    CmFastElement Root() const { return CmFastElement(mDocument.first_node()); }

private:
    rapidxml::xml_document<> mDocument;
};

}  // namespace NmXml
}  // namespace NmDatabase
