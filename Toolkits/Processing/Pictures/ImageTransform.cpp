#include "Toolkits/Processing/Pictures/ImageTransform.h"

#include <utility>

#include "Toolkits/Framework/Data/ImageData.h"

namespace NmToolkit {

void CmImageTransform::Configure() {
    mPassesNonBitmaps = Settings().IsExactlyTrue("non_bitmap_pass_through", false);
    mEnabled = Settings().IsExactlyTrue("enable", true);
    if (mMaker != nullptr) mTransformation = mMaker(Settings());
}

CmDataPtr CmImageTransform::Process(CmDataPtr item) {
    if (!mEnabled) return item;
    if (GetKind(*item) != SmItemKind::Image) {
        if (!mPassesNonBitmaps) RefuseItem(NeedsPictures);
        return item;
    }
    CmPropertySet properties = CopyProperties(*item);
    NmMediaProcessing::CmImage image = TakeImage(std::move(item));
    const NmTimeStamp::CmTimeStamp time = image.GetAttributes().timeStamp;
    try {
        if (image.IsValid()) Transform(image);
    } catch (const NmError::CmError&) {
        image.Reset();
    }
    image.GetAttributes().timeStamp = time;
    return std::make_unique<CmImageData>(image, std::move(properties));
}

}  // namespace NmToolkit
