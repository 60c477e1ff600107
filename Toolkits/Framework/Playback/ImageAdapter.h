// Shows the picture of a data object as an image, without copying pixels. What is no picture gives an empty image.
//
// The image is valid as long as the adapter and the data object. Threads: one at a time. Failures: none.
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
    std::unique_ptr<NmMediaProcessing::CmImage> mOwned;  // null when the image is the data object's own
    NmMediaProcessing::CmImage* mImage;
};

}  // namespace NmToolkit
