// Holds the privacy mask that is in force and draws it. The drawing operation is rebuilt only when the grid changes.
// Identifiers are not trusted, because some sources reuse them and others change them for every picture.
//
// Not thread-safe. Failures: std::logic_error for an invalid grid. The picture that SetMask was called for must not be
// delivered then.
#pragma once

#include <memory>
#include <string>

#include "MediaProcessing/Image/Image.h"
#include "Toolkits/Framework/Properties/PrivacyMaskProperty.h"

namespace NmMediaProcessing {
class CmPrivacyMaskTransform;
}

namespace NmToolkit {

// Returns true if the text is a valid mask that hides everything that the other mask hides.
bool HidesAtLeast(const std::string& text, const NmMediaProcessing::CmPrivacyMaskGridDefinition& mask);

class CmStandAloneAPM {
public:
    CmStandAloneAPM();
    ~CmStandAloneAPM();

    // Null removes the mask.
    void SetMask(CmSharedMaskGrid grid);

    // Returns the mask that is in force, or null.
    const CmSharedMaskGrid& GetMask() const { return mGrid; }

    void SetRemovableMasksLifted(bool lifted);
    bool AreRemovableMasksLifted() const { return mLifted; }

    // Draws the mask in place. Stacked fields are woven first. If it cannot be drawn, the image is emptied.
    void Apply(NmMediaProcessing::CmImage& image);

private:
    CmSharedMaskGrid mGrid;
    std::unique_ptr<NmMediaProcessing::CmPrivacyMaskTransform> mTransformation;  // Null if mGrid is.
    bool mLifted = false;
};

}  // namespace NmToolkit
