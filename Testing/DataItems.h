// Looks into the data objects that a toolkit delivers, through the public interfaces alone.
#pragma once

#include <Ostrakit/Toolkit.h>

#include <optional>
#include <string>
#include <vector>

namespace NmTesting {

// Throws std::bad_cast if the item is not a vector.
inline std::vector<NmToolkit::ImMediaData*> ElementsOf(const NmToolkit::ImData& item) {
    return dynamic_cast<const NmToolkit::ImMediaDataVector&>(item).GetMediaDataVector();
}

// Returns nothing if the property is missing or has another type.
template <class Interface>
auto ValueOf(const NmToolkit::ImData& item, const std::string& name) {
    const auto* property = dynamic_cast<const Interface*>(item.GetProperty(name));
    return property != nullptr ? std::optional(property->GetValue()) : std::nullopt;
}

}  // namespace NmTesting
