/*
 * Compares privacy masks and draws the one in force into pictures. SetMask turns a grid into a
 * drawing operation, SetRemovableMasksLifted switches the removable part of it off or on, and
 * Apply uses the result on each picture.
 */
#include "Toolkits/Processing/Stage/StandAloneAPM.h"

#include <stdexcept>
#include <utility>

#include "MediaProcessing/Image/Operations/ImageDeinterlace.h"
#include "MediaProcessing/Masking/PrivacyMaskLayout.h"
#include "MediaProcessing/Masking/PrivacyMaskTransform.h"
#include "Toolkits/Framework/Configuration/ConfigurationHelpers.h"
#include "Toolkits/Processing/Stage/Items.h"

namespace NmToolkit {

using namespace NmMediaProcessing;

bool HidesAtLeast(const std::string& text, const CmPrivacyMaskGridDefinition& mask) {
    try {
        return PrivacyMaskFromString(text).Covers(mask);
    } catch (const std::invalid_argument&) {
        // A text that cannot be parsed counts as hiding nothing.
        return false;
    }
}

CmStandAloneAPM::CmStandAloneAPM() = default;
CmStandAloneAPM::~CmStandAloneAPM() = default;

void CmStandAloneAPM::SetMask(CmSharedMaskGrid grid) {
    // The drawing is built before mGrid changes. If that throws, the former grid and its drawing
    // stay together. A new drawing starts with the current mLifted.
    if (!IsSamePrivacyMaskGrid(grid, mGrid))
        mTransformation =
            grid ? std::make_unique<CmPrivacyMaskTransform>(CmPrivacyMaskLayout(*grid), mLifted) : nullptr;
    mGrid = std::move(grid);
}

void CmStandAloneAPM::SetRemovableMasksLifted(bool lifted) {
    mLifted = lifted;
    if (mTransformation) mTransformation->SetSkipRemovable(lifted);
}

void CmStandAloneAPM::Apply(CmImage& image) {
    // Past this line mGrid is set, and therefore mTransformation is too.
    if (!mGrid || mGrid->IsEmpty(mLifted) || !image.IsValid()) return;
    try {
        // The mask describes the whole frame. Drawn over stacked fields, each cell would cover only one of them.
        const SmInterlacing interlacing = image.GetAttributes().interlacing;
        if (interlacing == SmInterlacing::SeparateTopFirst || interlacing == SmInterlacing::SeparateBottomFirst)
            CmImageDeinterlace(/*halvePixelAspectRatio=*/true).Execute(image);
        image.Transform(*mTransformation);
    } catch (const NmError::CmError&) {
        EmptyImage(image);
    }
}

}  // namespace NmToolkit
