// Small functions on the items that pass through a chain. None of them copies a payload or joins a group of pictures.
#pragma once

#include <Ostrakit/Data.h>

#include <cstdint>
#include <memory>
#include <set>
#include <string>

#include "MediaProcessing/Image/Image.h"
#include "Toolkits/Framework/Data/Packets.h"
#include "Toolkits/Framework/Properties/PropertySets.h"

namespace NmToolkit {

using CmDataPtr = std::unique_ptr<ImData>;
using CmPropertyNames = std::set<std::string>;

// Stores a clone of each of the named properties that the source has. The source is an item or a property set.
template <class Source>
void CloneProperties(const Source& source, const CmPropertyNames& names, CmPropertySet& target) {
    for (const std::string& name : names)
        if (const ImProperty* property = source.GetProperty(name)) target.SetProperty(name, property->Clone());
}

// Releases the item and returns its picture. If nobody else uses the pixels, drawing on the result copies nothing.
NmMediaProcessing::CmImage TakeImage(CmDataPtr item);

// Removes the pixels but keeps the time, because callers use it as their position.
void EmptyImage(NmMediaProcessing::CmImage& image);

inline std::int64_t GetImageTime(const NmMediaProcessing::CmImage& image) {
    return image.GetAttributes().timeStamp.GetAsMilliseconds();
}

}  // namespace NmToolkit
