// The description of a camera's panoramic lens, and its reader. doc/panoramic-lens.md describes the XML.
//
// Threads: a configuration is immutable. Failures: a lens that is disabled or incompletely described gives null and a
// reason. An empty lens code throws NmError::CmIntegrityError, a field of view that is no number NmXerces::CmXmlError.
#pragma once

#include <memory>
#include <string>

#include "Platform/Lens/CameraPosition.h"
#include "Primitives/Xerces/Xerces.h"

namespace NmMediaProcessing {

using NmPlatform::SmCameraPosition;

class ImPanoramicLensConfiguration {
public:
    virtual ~ImPanoramicLensConfiguration() = default;
    virtual bool IsValid() const = 0;
    virtual SmCameraPosition GetCameraMount() const = 0;
};

class CmImmerVisionLensConfiguration : public ImPanoramicLensConfiguration {
public:
    CmImmerVisionLensConfiguration(SmCameraPosition cameraMount, const std::string& rpl, const std::string& name,
                                   float fovAngle);

    bool IsValid() const override { return !mRpl.empty(); }
    SmCameraPosition GetCameraMount() const override { return mCameraMount; }
    // The code of the lens model.
    std::string GetRPL() const { return mRpl; }
    std::string GetName() const { return mName; }
    // The field of view in degrees.
    float GetFovAngle() const { return mFovAngle; }

private:
    SmCameraPosition mCameraMount;
    std::string mRpl, mName;
    float mFovAngle;
};

// Selects "/camera/panoramiclens", or "/panoramiclens" without `underCamera`. Returns null if there is no such element.
boost::shared_ptr<NmXerces::CmXmlNodeWrapper> SelectLensNode(NmXerces::CmXmlDocumentWrapper& document,
                                                             bool underCamera);

// A null node, or one without the element of its lens type, gives null and an empty error text.
std::unique_ptr<ImPanoramicLensConfiguration> ReadLensConfiguration(
    const boost::shared_ptr<NmXerces::CmXmlNodeWrapper>& node, std::string& error);

// Reads the lens from a camera's configuration document.
std::unique_ptr<ImPanoramicLensConfiguration> LoadLensConfiguration(NmXerces::CmXmlDocumentWrapper& document,
                                                                    std::string& error);

}  // namespace NmMediaProcessing
