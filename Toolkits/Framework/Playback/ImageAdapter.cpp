/*
 * Finds or builds the CmImage behind a data object. The library's own image data hands out its
 * image directly, and any other picture gets a view whose planes point into its memory. Everything
 * else ends with an empty image, which mOwned holds as it does a view.
 */
#include "Toolkits/Framework/Playback/ImageAdapter.h"

#include <Ostrakit/ToolkitError.h>

#include <vector>

#include "MediaProcessing/Image/StaticImageAllocator.h"
#include "Primitives/Error/Error.h"
#include "Toolkits/Framework/Data/ImageData.h"
#include "Toolkits/Framework/Data/SharedData.h"

namespace NmToolkit {
namespace {

using namespace NmMediaProcessing;

std::unique_ptr<CmImage> ViewOf(const ImImage& picture) {
    const auto format = static_cast<SmColorFormat>(picture.GetColorFormat());
    // ImImage does not tell its number of planes, so it is derived from the format and size.
    std::vector<CmStaticImageAllocator::SmPlaneMemory> planes(
        GetImageLayout(format, picture.GetWidth(), picture.GetHeight()).planeCount);
    for (std::size_t i = 0; i < planes.size(); ++i)
        // CmImage has no read-only form. The adapter's users do not write to the pixels.
        planes[i] = {picture.GetPlaneRowStride(i), const_cast<std::uint8_t*>(picture.GetPlaneData(i))};
    auto image = std::make_unique<CmImage>(
        std::make_unique<CmStaticImageAllocator>(picture.GetWidth(), picture.GetHeight(), format, planes));
    image->GetAttributes().pixelAspectRatio = picture.GetPixelAspectRatio();
    image->GetAttributes().subColorFormat = static_cast<SmSubColorFormat>(picture.GetColorSpaceDetail());
    image->GetAttributes().timeStamp = NmTimeStamp::CmTimeStamp(picture.GetBeginTimeStamp());
    return image;
}

}  // namespace

CmImageAdapter::CmImageAdapter(ImData* data) {
    // This must come first, because a view lacks what ImImage does not offer, such as the
    // orientation.
    if (CmImageData* own = FindImageData(data)) {
        mImage = own->GetImage();
        return;
    }
    try {
        if (const auto* picture = dynamic_cast<const ImImage*>(data)) mOwned = ViewOf(*picture);
    } catch (const NmError::CmError&) {  // The picture has no valid planes.
    } catch (const ImToolkitError&) {
    }
    // Reached without a view if the data is null, is no picture or has unusable planes.
    if (!mOwned) mOwned = std::make_unique<CmImage>();
    mImage = mOwned.get();
}

}  // namespace NmToolkit
