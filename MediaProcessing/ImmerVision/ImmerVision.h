// The dewarper for images: it turns a fisheye picture into a flat view that can be panned, tilted and zoomed.
//
// Settings and views are only stored until the first picture sets the lens up. From then on a view is corrected as it
// is set. Four views are kept, numbered from 1; the first is the one that is drawn. doc/panoramic-lens.md explains the
// angles.
//
// Threads: one at a time. Failures: NmError::CmIntegrityError (OutOfRange); the settings then stay as they were.
#pragma once

#include <array>
#include <cstdint>
#include <string>

#include "MediaProcessing/Image/Image.h"
#include "Platform/Lens/FisheyeLens.h"

namespace NmMediaProcessing {

using NmPlatform::SmCameraPosition;
using NmPlatform::SmViewType;

class CmImmerVision {
public:
    static constexpr std::uint64_t ViewCount = 4;

    CmImmerVision();
    virtual ~CmImmerVision() = default;

    // Any code that is not empty. "Generic" stands for "E0***", the only code for which the field of view counts.
    void SetLensRPL(const std::string& rpl);
    std::string GetLensRPL() const { return mLensRPL; }
    void SetViewType(SmViewType type) { ChangeSetting(mViewType, type); }
    SmViewType GetViewType() const { return mViewType; }
    // An unknown position acts as Ceiling.
    void SetCameraPosition(SmCameraPosition position) { ChangeSetting(mCameraPosition, position); }
    SmCameraPosition GetCameraPosition() const { return mCameraPosition; }
    void SetFieldOfView(float degrees) { ChangeSetting(mFieldOfView, degrees); }
    float GetFieldOfView() const { return mFieldOfView; }
    // The output is then stored bottom up, and its orientation says so.
    void SetFlipVertical(bool flip) { ChangeSetting(mFlipVertical, flip); }
    // Each side is rounded up to a multiple of 4. The default is 320 x 240.
    void SetOutputSize(std::uint64_t width, std::uint64_t height);

    // Both limits are clamped to the range from 6 to 180 degrees.
    void SetZoomLimits(float minimum, float maximum);
    void GetZoomLimits(float& minimum, float& maximum) const;
    void SetPosition(float pan, float tilt, float zoom, std::uint64_t view);
    void GetPosition(std::uint64_t view, float& pan, float& tilt, float& zoom) const;

    // These two take coordinates from 0 to 1, and do nothing until the lens is set up.
    // Turns the first view towards a point of the output.
    void MoveView(double x, double y);
    // Fills the first view with a rectangle of the input or the output. The view stays if there is none that fits.
    void ZoomToRectangle(double x0, double x1, double y0, double y1, bool onInput);

    // Sets the lens up for images like this one, without drawing.
    void InitializeTransform(const CmImage& input);
    // An RGB input keeps its format, and all others give RGB24. Input and output may be the same object.
    void Transform(const CmImage& input, CmImage& output);

protected:
    // Sets the lens up if a size or a setting has changed, and returns the output size.
    NmPixels::SmSize SetUp(NmPixels::SmSize inputSize);
    static void RequireProgressive(SmInterlacing interlacing);
    bool IsFlippedVertically() const { return mFlipVertical; }
    const NmPlatform::SmMesh& GetMesh() { return mLens.GetMesh(); }

private:
    template <class T>
    void ChangeSetting(T& setting, const T& value) {
        if (setting != value) mInitialised = false;
        setting = value;
    }
    // Returns the picture as RGB, upright and with square pixels.
    static CmImage PrepareInput(const CmImage& input);

    NmPlatform::CmFisheyeLens mLens;
    NmPlatform::SmLensParameters mParameters;  // What the lens was last set up with.
    bool mInitialised = false;
    std::string mLensRPL;
    SmViewType mViewType = SmViewType::Flat;
    SmCameraPosition mCameraPosition = SmCameraPosition::Wall;
    float mFieldOfView = NmPlatform::SmLensParameters().fieldOfView;
    bool mFlipVertical = false;
    NmPixels::SmSize mOutputSize{320, 240};
    std::array<NmPlatform::SmLensView, ViewCount> mViews;
};

}  // namespace NmMediaProcessing
