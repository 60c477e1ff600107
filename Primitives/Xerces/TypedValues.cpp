// Reads and writes the values of nodes and attributes as numbers and other types.
#include "Primitives/Common/ValueText.h"
#include "Primitives/GUID/GUID.h"
#include "Primitives/TimeStamp/TimeStamp.h"
#include "Primitives/Xerces/NodePath.h"
#include "Primitives/Xerces/Xerces.h"

using xercesc::DOMNode;

namespace NmXerces {
namespace {

// The error tells where the value is, because its message alone does not say which setting is wrong.
template <class T>
void Convert(const std::string& text, T& value, const char* kind, const DOMNode* node, const std::string& suffix,
             const std::string& location) {
    using NmCommon::FromString;  // The overloads for GUIDs and time stamps are found by argument-dependent lookup.
    std::string typeName;
    if (!FromString(value, text, &typeName))
        throw CmXmlError(location,
                         std::string("Error converting ") + kind + " value '" + text + "' to type " + typeName + "!",
                         CmXmlError::ConvertValue,
                         NmError::CmError(location, "It is the value of '" + GetNodePath(node) + suffix + "'."));
}

template <class T>
std::string Write(const T& value) {
    using NmCommon::ToString;
    return ToString(value);
}

}  // namespace

template <IsXmlReadable T>
bool CmXmlNodeWrapper::GetValue(T& value) const {
    std::string text;
    if (!GetValue(text)) return false;
    Convert(text, value, "node", mNode, "", NM_LOCATION);
    return true;
}

template <IsXmlReadable T>
bool CmXmlNodeWrapper::GetAttributeValue(const std::string& name, T& value) const {
    std::string text;
    if (!GetAttributeValue(name, text)) return false;
    Convert(text, value, "attribute", mNode, "/@" + name, NM_LOCATION);
    return true;
}

template <IsXmlWritable T>
bool CmXmlNodeWrapper::SetValue(const T& value) {
    return SetValue(Write(value));
}

template <IsXmlWritable T>
void CmXmlNodeWrapper::SetAttributeValue(const std::string& name, const T& value) {
    SetAttributeValue(name, Write(value));
}

// One line for each type in IsXmlReadable and IsXmlWritable.
#define NM_READ(T)                                         \
    template bool CmXmlNodeWrapper::GetValue<T>(T&) const; \
    template bool CmXmlNodeWrapper::GetAttributeValue<T>(const std::string&, T&) const
#define NM_READ_AND_WRITE(T)                               \
    NM_READ(T);                                            \
    template bool CmXmlNodeWrapper::SetValue<T>(const T&); \
    template void CmXmlNodeWrapper::SetAttributeValue<T>(const std::string&, const T&)

NM_READ_AND_WRITE(std::int32_t);
NM_READ_AND_WRITE(std::uint32_t);
NM_READ_AND_WRITE(std::int64_t);
NM_READ_AND_WRITE(std::uint64_t);
NM_READ_AND_WRITE(NmCommon::cistring_t);
NM_READ_AND_WRITE(NmGUID::CmGUID);
NM_READ(short);
NM_READ(unsigned short);
NM_READ(float);
NM_READ(double);
NM_READ(bool);
NM_READ(NmTimeStamp::CmTimeStamp);

}  // namespace NmXerces
