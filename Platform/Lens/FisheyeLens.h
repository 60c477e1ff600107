// A flat view into a fisheye picture, as pixels and as a mesh. doc/panoramic-lens.md describes the model and the
// angles.
//
// The mesh is computed when it is first needed after a change. The lens keeps no pointer to pixels between calls.
//
// Not thread-safe. Failures are returned as a status and change nothing; only std::bad_alloc is thrown.
#pragma once

#include <cstdint>
#include <span>
#include <string>

#include "Platform/Graphics/Mesh.h"
#include "Platform/Lens/CameraPosition.h"
#include "Primitives/Pixels/Pixels.h"

namespace NmPlatform {

enum class SmLensStatus : std::uint32_t { Ok = 0, InvalidArgument = 1, NotSetUp = 2, UnsupportedViewType = 3 };

// Only Flat is supported; the other two numbers are reserved for layouts of several views.
enum class SmViewType : std::uint32_t { Flat = 0, Reserved1 = 1, Reserved2 = 2 };

// In degrees. The zoom is the horizontal field of view.
struct SmLensView {
    float pan = 0, tilt = 0, zoom = 0;

    bool operator==(const SmLensView&) const = default;
};

struct SmZoomLimits {
    float minimum = 6, maximum = 120;
};

struct SmLensParameters {
    NmPixels::SmSize input{0, 0}, output{0, 0};
    SmViewType viewType = SmViewType::Flat;
    SmCameraPosition cameraPosition = SmCameraPosition::Wall;
    float fieldOfView = 180;  // In degrees, above 0 and at most 360.
    bool bottomUp = false;    // How the output is stored.
};

// In pixels of a picture as it is stored.
struct SmLensPoint {
    double x = 0, y = 0;
};

class CmFisheyeLens {
public:
    // One model serves every code that is not empty.
    [[nodiscard]] static SmLensStatus CheckLensCode(const std::string& code);

    [[nodiscard]] SmLensStatus SetParameters(const SmLensParameters& parameters);
    // The limits apply to the views that are set afterwards.
    [[nodiscard]] SmLensStatus SetZoomLimits(SmZoomLimits limits);
    SmZoomLimits GetZoomLimits() const { return mZoomLimits; }

    // Brings the angles into the ranges of the camera position, and the zoom within its limits and to at most 150.
    [[nodiscard]] SmLensStatus Correct(SmLensView& view) const;
    // Corrects the view and makes it the one that is drawn.
    [[nodiscard]] SmLensStatus SetView(SmLensView& view);

    // Both find the narrowest view that shows all corners of a polygon.
    [[nodiscard]] SmLensStatus GetViewOfInputPolygon(std::span<const SmLensPoint> corners, SmLensView& view) const;
    [[nodiscard]] SmLensStatus GetViewOfOutputPolygon(std::span<const SmLensPoint> corners, SmLensView& view) const;

    // The mesh is empty until the parameters have been set.
    const SmMesh& GetMesh();
    // Draws pixels of three or four bytes. The sizes must be those of the parameters.
    [[nodiscard]] SmLensStatus Draw(const NmPixels::SmSource& input, const NmPixels::SmTarget& output,
                                    NmPixels::SmPixel pixel);

private:
    bool IsSetUp() const { return mParameters.input.width != 0; }

    SmLensParameters mParameters;
    SmZoomLimits mZoomLimits;
    SmLensView mView{0, 0, SmZoomLimits().maximum};
    SmMesh mMesh;
    bool mIsMeshCurrent = false;
};

}  // namespace NmPlatform
