/*
 * Applies one operation to each picture, and passes on or refuses other items, by drawing a
 * pending mask first if the stage is set to do so, then running Transform and putting the result
 * into a new item with the copied properties.
 */
#include "Toolkits/Processing/Pictures/ImageTransform.h"

#include <Ostrakit/PropertyKeys.h>

#include <utility>

#include "Toolkits/Framework/Data/ImageData.h"
#include "Toolkits/Framework/Properties/PrivacyMaskProperty.h"

namespace NmToolkit {

CmCommit CmImageTransform::ReadSettings() {
    const bool passesNonBitmaps = Settings().IsExactlyTrue("non_bitmap_pass_through", false);
    const bool enabled = ReadEnable();
    CmTransformationPtr transformation = mMaker != nullptr ? mMaker(Settings()) : nullptr;
    return [=, this, transformation = std::move(transformation)]() mutable {
        mPassesNonBitmaps = passesNonBitmaps;
        mEnabled = enabled;
        mTransformation = std::move(transformation);
    };
}

void CmImageTransform::SetMaskDrawnLater(const CmSharedMaskGrid& mask) {
    // A disabled stage moves nothing, so the mask then goes on unchanged.
    const bool isMoved = mMasks == SmMasks::DrawFirst && mEnabled && mask && !mask->IsEmpty(/*excludeRemovable=*/false);
    CmZKRSourceToolkit::SetMaskDrawnLater(isMoved ? MoveMaskToInput(mask) : mask);
}

CmDataPtr CmImageTransform::Process(CmDataPtr item) {
    if (!mEnabled) return item;
    if (GetKind(*item) != SmItemKind::Image) {
        if (!mPassesNonBitmaps) RefuseItem(NeedsPictures);
        return item;
    }
    // Properties and mask are read first, because TakeImage consumes the item.
    CmPropertySet properties = CopyProperties(*item);
    if (mMasks == SmMasks::DrawFirst) {
        mUndrawnMask.SetMask(GetDrawableMask(GetPrivacyMaskProperty(*item)));
        properties.SetProperty(PropertyKeys::PrivacyMask, nullptr);
    }
    NmMediaProcessing::CmImage image = TakeImage(std::move(item));
    const NmTimeStamp::CmTimeStamp time = image.GetAttributes().timeStamp;
    try {
        mUndrawnMask.Apply(image);
        if (image.IsValid()) Transform(image);
    } catch (const NmError::CmError&) {
        // Also reached if drawing the mask fails, so the unmasked picture is not delivered. The
        // time was saved above because the reset may lose it.
        image.Reset();
    }
    image.GetAttributes().timeStamp = time;
    return std::make_unique<CmImageData>(image, std::move(properties));
}

}  // namespace NmToolkit
