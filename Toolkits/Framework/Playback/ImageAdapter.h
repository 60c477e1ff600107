// Presents a data object's picture as a CmImage without copying pixels. If the object is not a picture, the image is
// empty. The image of a shared object also belongs to its other owners, so copy it before changing it.
//
// The image is valid for as long as both the adapter and the data object exist. Not thread-safe. Nothing throws.
#pragma once

#include <Ostrakit/Data.h>

#include <memory>

#include "MediaProcessing/Image/Image.h"

namespace NmToolkit {

class CmImageAdapter {
public:
    explicit CmImageAdapter(ImData* data);
    virtual ~CmImageAdapter() = default;
    virtual NmMediaProcessing::CmImage* GetImage() { return mImage; }

private:
    std::unique_ptr<NmMediaProcessing::CmImage> mOwned;  // Null if the image belongs to the data object.
    NmMediaProcessing::CmImage* mImage;
};

}  // namespace NmToolkit
