// Reads one setting from the <config> element of a toolkit's description.
//
// Value is any type that CmXmlNodeWrapper::GetValue can convert to. The name may be a path, such as "span/@begin".
//
// Threads: one at a time for each document. Failures: ImInvalidArgumentError::MissingValue if a required element is
// missing or an element is empty, and NmXerces::CmXmlError if the string cannot be converted.
#pragma once

#include <string>

#include "Primitives/Xerces/Xerces.h"
#include "Toolkits/Framework/Errors/ToolkitErrors.h"

namespace NmToolkit {

inline std::string GetSettingPath(const std::string& name) { return "/toolkit/config/" + name; }

template <class Value>
Value ReadSetting(NmXerces::CmXmlDocumentWrapper& description, const std::string& name) {
    using CmMissingValue = CmInvalidArgumentError<ImInvalidArgumentError::MissingValue>;
    const std::string path = GetSettingPath(name);
    const auto node = description.SelectSingleNode(path);
    if (!node) throw CmMissingValue(path, "Configuration XML did not contain a <" + name + "> node!");
    Value value{};
    if (!node->GetValue(value)) throw CmMissingValue(path, "Node <" + name + "> must have a value!");
    return value;
}

// Reads an optional setting. Returns the default if the element is missing.
template <class Value>
Value ReadSetting(NmXerces::CmXmlDocumentWrapper& description, const std::string& name, const Value& defaultValue) {
    return description.SelectSingleNode(GetSettingPath(name)) ? ReadSetting<Value>(description, name) : defaultValue;
}

}  // namespace NmToolkit
