// Tells whether a data object may be exported. A property "Export_Disallowed" that is not a boolean forbids nothing.
#pragma once

#include <Ostrakit/Data.h>
#include <Ostrakit/PropertyKeys.h>

#include <string>

namespace NmToolkit {

// Returns true if the item or any of its elements has "Export_Disallowed" set.
inline bool IsExportDisallowed(const ImData& item) {
    const std::string name = PropertyKeys::ExportDisallowed;
    const auto isSet = [&](const ImData& data) {
        const auto* property = dynamic_cast<const ImBooleanProperty*>(data.GetProperty(name));
        return property != nullptr && property->GetValue();
    };
    if (const auto* vector = dynamic_cast<const ImMediaDataVector*>(&item))
        for (const ImMediaData* element : vector->GetMediaDataVector())
            if (element != nullptr && isSet(*element)) return true;
    return isSet(item);
}

}  // namespace NmToolkit
