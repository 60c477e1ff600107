// Dewarping as the rest of the library uses it: an image transformation with a view that can be steered.
//
//     CmImmerVisionTransformation dewarp(SmViewType::Flat, SmCameraPosition::Ceiling, SmDewarper::Processor);
//     dewarp.SetOutputSize(1280, 720);
//     dewarp.SetNormalizedPosition(0.5, 0.5, 1.0);
//     dewarp.Execute(fisheye, view);
//
// Threads: one at a time. Failures: those of CmImmerVision and CmImmerVisionDirectX11.
#pragma once

#include <cstdint>
#include <list>
#include <memory>
#include <string>

#include "MediaProcessing/DxSurface/DxSurface.h"
#include "MediaProcessing/Image/BaseImageTransformation.h"
#include "MediaProcessing/ImmerVision/ImmerVision.h"

namespace NmXerces {
class CmXmlDocumentWrapper;
}

namespace NmMediaProcessing {

class ImPanoramicLensConfiguration;

// Both dewarp images; only Surface also dewarps surfaces. Any other value acts as Processor.
enum class SmDewarper : std::uint32_t { Processor = 0, Surface = 1 };

class CmImmerVisionTransformation : public CmBaseImageTransformation<ImPanoramicImageTransformation> {
public:
    CmImmerVisionTransformation(SmViewType viewType, SmCameraPosition cameraPosition, SmDewarper implementation);
    CmImmerVisionTransformation(SmViewType viewType, SmCameraPosition cameraPosition, const std::string& lensRPL,
                                SmDewarper implementation, float fieldOfView = 180);

    using CmBaseImageTransformation::Execute;
    void Execute(const CmImage& input, CmImage& output) override { mDewarper->Transform(input, output); }
    // Throws NmError::CmIntegrityError (InvalidState) unless the implementation is Surface.
    void TransformSurface(DxSurfacePtr& surface);
    // The clone has the same lens, but the default views, output size and flip.
    std::unique_ptr<ImImageTransformation> Clone() const override;

    // Replaces the dewarper, and with it all settings.
    void SetImplementation(SmDewarper implementation);
    // Points all views at the middle of their ranges, with the widest zoom.
    void ResetViews();

    std::uint32_t GetCameraPosition() const override;
    void MoveView(double x, double y) override { mDewarper->MoveView(x, y); }
    void SetNormalizedPosition(double pan, double tilt, double zoom) override;
    void GetNormalizedPosition(double& pan, double& tilt, double& zoom) const override;
    void GetPositions(std::list<double>& positions) const override;
    void SetPositions(const std::list<double>& positions) override;
    void SetZoom(double zoom) override { SetNormalizedPosition(0.5, 0.5, zoom); }
    void SetFlipVertical(bool flip) override { mDewarper->SetFlipVertical(flip); }
    void SetOutputSize(std::uint64_t width, std::uint64_t height) override { mDewarper->SetOutputSize(width, height); }
    void Initialize(const CmImage& input) override { mDewarper->InitializeTransform(input); }
    void ZoomToRectangle(double x0, double x1, double y0, double y1, bool onInput) override {
        mDewarper->ZoomToRectangle(x0, x1, y0, y1, onInput);
    }

private:
    void SetNormalizedView(std::uint64_t view, double pan, double tilt, double zoom);

    std::unique_ptr<CmImmerVision> mDewarper;
    SmDewarper mImplementation = SmDewarper::Processor;
};

// Returns a transformation for surfaces, or null if the configuration is null, of an unknown class or refused.
std::unique_ptr<CmImmerVisionTransformation> CreateTransformation(const ImPanoramicLensConfiguration* configuration);

// The same from a document. The arguments and errors are those of SelectLensNode and ReadLensConfiguration.
std::unique_ptr<CmImmerVisionTransformation> LoadTransformation(NmXerces::CmXmlDocumentWrapper& document,
                                                                bool underCamera, std::string& error);

}  // namespace NmMediaProcessing
