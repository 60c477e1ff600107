// Small functions on the packets of a data object. None of them copies a payload or joins a group of pictures.
//
// Thread-safe, as the data objects are.
#pragma once

#include <Ostrakit/Data.h>

#include <memory>
#include <vector>

#include "MediaProcessing/GenericByteData/GenericByteData.h"

namespace NmToolkit {

// Returns the elements of a vector, or else the item itself.
std::vector<const ImData*> GetPackets(const ImData& item);

// These attach to the bytes of a packet, or of an item's first packet. The view is empty if there are none.
NmMediaProcessing::CmGenericByteData ViewPacket(const ImData& packet);
NmMediaProcessing::CmGenericByteData ViewFirstPacket(const ImData& item);

bool BeginsWithKeyFrame(const ImData& item);

// Returns true for a picture that an update may make a stage draw differently: a decoded one, or a JPEG picture, which
// may have been encoded from one.
bool IsSinglePicture(const ImData& item);

// Returns the same item without the privacy masks of its packets. They take precedence over the item's own mask, and
// would hide a mask that is imposed on it.
std::unique_ptr<ImData> HideMasksOfPackets(std::unique_ptr<ImData> item);

// Returns the same item with one more property, or with another value of it. Takes ownership of the property.
std::unique_ptr<ImData> AddProperty(std::unique_ptr<ImData> item, const char* name, ImProperty* property);

}  // namespace NmToolkit
