/*
 * Turns points of a flat view into positions in an equidistant fisheye picture and keeps the
 * result as a mesh. An output point becomes a ray in SmFlatView, and SmFisheye projects that ray
 * into the input. For polygons the corners become rays too, and FitView searches for a view round
 * them. SetParameters has to succeed before a view can be set, fitted or drawn. A change of
 * parameters or view marks the mesh stale, and GetMesh then rebuilds it, with finer cells where
 * needed.
 */
#include "Platform/Lens/FisheyeLens.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <numbers>
#include <vector>

#include "Platform/Graphics/Texture.h"

namespace NmPlatform {

namespace {

constexpr double Degree = std::numbers::pi / 180;
// A flat view is stretched beyond use as it approaches 180 degrees.
constexpr float WidestZoom = 150;

// A power of two, so that halving in GetMesh ends exactly at 1.
constexpr std::uint32_t LargestCell = 16;
// In source pixels. It leaves a margin below a quarter pixel, because the error is only estimated.
constexpr float MeshTolerance = 0.2f;
// A view of the point opposite the axis of a 360-degree lens never meets the tolerance.
constexpr std::size_t MostVerticesToRefine = 1 << 19;

// A direction from the lens: x towards the right edge of the fisheye picture, y towards its top, z along the axis.
struct SmRay {
    SmRay operator+(const SmRay& other) const { return {x + other.x, y + other.y, z + other.z}; }
    SmRay operator*(double factor) const { return {x * factor, y * factor, z * factor}; }
    double Dot(const SmRay& other) const { return x * other.x + y * other.y + z * other.z; }

    double x, y, z;
};

// The equidistant projection: the distance from the centre is proportional to the angle from the axis.
struct SmFisheye {
    // The field of view spans the shorter side. A 2000 by 2000 input at 180 degrees has a radius
    // of 1000, so about 636.6 pixels per radian.
    explicit SmFisheye(const SmLensParameters& parameters)
        : centreX(parameters.input.width / 2.0),
          centreY(parameters.input.height / 2.0),
          radius(std::min(centreX, centreY)),
          pixelsPerRadian(radius / (parameters.fieldOfView / 2.0 * Degree)) {}

    SmVertex Project(const SmRay& ray) const {
        // The tiny offset gives the rays along the axis a direction.
        const double x = ray.x + 1e-12, offAxis = std::sqrt(x * x + ray.y * ray.y);
        // The ray's length cancels out, so callers need not normalise. atan2 also gives angles
        // above 90 degrees, for rays with a negative z.
        const double scale = pixelsPerRadian * std::atan2(offAxis, ray.z) / offAxis;
        return {static_cast<float>(centreX + x * scale), static_cast<float>(centreY - ray.y * scale)};
    }
    SmRay GetRay(const SmLensPoint& point) const {
        const double x = point.x - centreX, y = centreY - point.y, direction = std::atan2(y, x);
        // Beyond pi the sine would change sign and throw the ray to the opposite side, so farther
        // points count as straight behind the lens.
        const double angle = std::min(std::hypot(x, y) / pixelsPerRadian, std::numbers::pi);
        return {std::sin(angle) * std::cos(direction), std::sin(angle) * std::sin(direction), std::cos(angle)};
    }

    double centreX, centreY, radius, pixelsPerRadian;
};

// The pinhole camera of a view.
struct SmFlatView {
    // The focal length is in output pixels: a width of 640 at a zoom of 90 gives 320. The vertical
    // field follows from the output's proportions.
    SmFlatView(const SmLensParameters& parameters, const SmLensView& view)
        : halfWidth(parameters.output.width / 2.0),
          halfHeight(parameters.output.height / 2.0),
          focalLength(halfWidth / std::tan(view.zoom / 2.0 * Degree)),
          bottomUp(parameters.bottomUp) {
        const double sinTilt = std::sin(view.tilt * Degree), cosTilt = std::cos(view.tilt * Degree);
        const double sinPan = std::sin(view.pan * Degree), cosPan = std::cos(view.pan * Degree);
        // Pan turns round the vertical, which is the lens's axis unless the camera is on a wall.
        const auto pan = [&](const SmRay& ray) -> SmRay {
            if (parameters.cameraPosition == SmCameraPosition::Wall)
                return {ray.x * cosPan + ray.z * sinPan, ray.y, ray.z * cosPan - ray.x * sinPan};
            // Ground tilts are negative, so the sine changes sign to keep a positive pan turning
            // right: pan 90 gives forward an x of 0.71 for tilt 45 under a ceiling and for tilt
            // -45 on the ground.
            const double sine = parameters.cameraPosition == SmCameraPosition::Ceiling ? sinPan : -sinPan;
            return {ray.x * cosPan + ray.y * sine, ray.y * cosPan - ray.x * sine, ray.z};
        };
        // Tilt turns round the right axis and comes before pan, so the three vectors stay
        // perpendicular and of unit length.
        right = pan({1, 0, 0});
        up = pan({0, cosTilt, -sinTilt});
        forward = pan({0, sinTilt, cosTilt});
    }

    SmRay GetRay(const SmLensPoint& point) const {
        return forward * focalLength + right * (point.x - halfWidth) +
               up * (bottomUp ? point.y - halfHeight : halfHeight - point.y);
    }

    double halfWidth, halfHeight, focalLength;
    bool bottomUp;
    SmRay right, up, forward;
};

void LimitAngles(SmCameraPosition position, SmLensView& view) {
    // The remainder lies within -180 to 180, so 190 becomes -170. A wall pan stops at a quarter
    // turn to either side instead.
    view.pan =
        position == SmCameraPosition::Wall ? std::clamp(view.pan, -90.0f, 90.0f) : std::remainder(view.pan, 360.0f);
    view.tilt = std::clamp(view.tilt, position == SmCameraPosition::Ceiling ? 0.0f : -90.0f,
                           position == SmCameraPosition::Ground ? 0.0f : 90.0f);
}

// Inverts the forward vector of SmFlatView, whatever the length of the ray. On the ground a ray of
// (1, 0, 1) gives pan 90 and tilt -45. Angles out of range are limited, so the view may then miss
// the ray.
SmLensView LookAlong(SmCameraPosition position, const SmRay& ray) {
    double pan = std::atan2(ray.x, ray.z), tilt = std::atan2(ray.y, std::hypot(ray.x, ray.z));
    if (position != SmCameraPosition::Wall) {
        const double sign = position == SmCameraPosition::Ceiling ? 1 : -1;
        pan = std::atan2(ray.x, sign * ray.y);
        tilt = sign * std::atan2(std::hypot(ray.x, ray.y), ray.z);
    }
    // The zoom does not affect the axes that FitView measures against, and it stands as the result
    // if FitView gives up.
    SmLensView view{static_cast<float>(pan / Degree), static_cast<float>(tilt / Degree), WidestZoom};
    LimitAngles(position, view);
    return view;
}

// Starts from a ray inside the polygon, and turns until the corners lie evenly around the centre of the view.
SmLensView FitView(const SmLensParameters& parameters, SmRay centre, const std::vector<SmRay>& corners) {
    constexpr int Rounds = 4;
    SmLensView view;
    // Turning the view changes the tangents of the corners, so one turn need not centre them; each
    // round measures afresh.
    for (int round = 0; round < Rounds; ++round) {
        view = LookAlong(parameters.cameraPosition, centre);
        const SmFlatView flat(parameters, view);
        double left = std::numeric_limits<double>::max(), bottom = left, right = -left, top = -left;
        for (const SmRay& corner : corners) {
            const double depth = corner.Dot(flat.forward);
            if (depth <= 1e-6) return view;  // No flat view shows this corner.
            left = std::min(left, corner.Dot(flat.right) / depth);
            right = std::max(right, corner.Dot(flat.right) / depth);
            bottom = std::min(bottom, corner.Dot(flat.up) / depth);
            top = std::max(top, corner.Dot(flat.up) / depth);
        }
        // The zoom is horizontal, so a vertical tangent is scaled by the proportions: at 640 by
        // 480 a corner with tangent 0.75 upwards needs an extent of 1, a zoom of 90.
        const double extent = std::max({-left, right, std::max(-bottom, top) * flat.halfWidth / flat.halfHeight});
        view.zoom = static_cast<float>(2 * std::atan(extent) / Degree);
        // Averages angles, not tangents: edges at -10 and 50 degrees turn the next view 20 degrees
        // to the right.
        centre = flat.forward + flat.right * std::tan((std::atan(left) + std::atan(right)) / 2) +
                 flat.up * std::tan((std::atan(bottom) + std::atan(top)) / 2);
    }
    return view;
}

// Returns false if there are no corners, or one is absurdly far away or no number.
bool GetCentre(std::span<const SmLensPoint> corners, SmLensPoint& centre) {
    centre = {};
    for (const SmLensPoint& corner : corners) {
        // Negated, because a comparison with NaN is false.
        if (!(std::hypot(corner.x, corner.y) < std::numeric_limits<std::int32_t>::max())) return false;
        centre = {centre.x + corner.x / std::ssize(corners), centre.y + corner.y / std::ssize(corners)};
    }
    return !corners.empty();
}

template <class Projection>
std::vector<SmRay> GetRays(const Projection& projection, std::span<const SmLensPoint> points) {
    std::vector<SmRay> rays;
    for (const SmLensPoint& point : points) rays.push_back(projection.GetRay(point));
    return rays;
}

void ComputeVertices(const SmLensParameters& parameters, const SmLensView& view, SmMesh& mesh) {
    const SmFisheye fisheye(parameters);
    const SmFlatView flat(parameters, view);
    const double cellSize = mesh.cellSize;
    // Rounded up, so the last cells may reach past the output: 20 by 12 pixels at a cell size of
    // 16 give 2 by 1 cells and 3 by 2 vertices.
    mesh.columns = (parameters.output.width + mesh.cellSize - 1) / mesh.cellSize;
    mesh.rows = (parameters.output.height + mesh.cellSize - 1) / mesh.cellSize;
    mesh.centre = {static_cast<float>(fisheye.centreX), static_cast<float>(fisheye.centreY)};
    mesh.radius = static_cast<float>(fisheye.radius);
    mesh.vertices.clear();
    for (std::uint32_t row = 0; row <= mesh.rows; ++row)
        for (std::uint32_t column = 0; column <= mesh.columns; ++column)
            mesh.vertices.push_back(fisheye.Project(flat.GetRay({column * cellSize, row * cellSize})));
}

// Linear interpolation is off by an eighth of the second difference, in each direction.
bool IsAccurate(const SmMesh& mesh) {
    if (mesh.columns < 4 || mesh.rows < 4) return false;  // Too few vertices to tell.
    // Signed, because an unsigned stride would turn v[-stride] into a huge index.
    const std::ptrdiff_t stride = mesh.columns + 1;
    const auto square = [](float x, float y) { return x * x + y * y; };
    const auto isVisible = [&](const SmVertex& v) {
        return square(v.x - mesh.centre.x, v.y - mesh.centre.y) <= mesh.radius * mesh.radius;
    };
    for (std::uint32_t row = 1; row < mesh.rows; ++row)
        for (std::uint32_t column = 1; column < mesh.columns; ++column) {
            const SmVertex* const v = &mesh.vertices[row * stride + column];
            const float x = std::abs(v[-1].x + v[1].x - 2 * v->x) + std::abs(v[-stride].x + v[stride].x - 2 * v->x);
            const float y = std::abs(v[-1].y + v[1].y - 2 * v->y) + std::abs(v[-stride].y + v[stride].y - 2 * v->y);
            // Second differences of 1.2 and 1.6 give errors of 0.15 and 0.2, together 0.25, which
            // is too much. The error does not count if all four neighbours lie outside the fisheye
            // circle.
            if (square(x / 8, y / 8) > MeshTolerance * MeshTolerance &&
                (isVisible(v[-1]) || isVisible(v[1]) || isVisible(v[-stride]) || isVisible(v[stride])))
                return false;
        }
    return true;
}

// A zero side would lead to divisions by zero, and IsSetUp takes an input width of 0 to mean that
// no parameters are set.
bool IsValid(NmPixels::SmSize size) {
    return std::min(size.width, size.height) > 0 &&
           std::max(size.width, size.height) <= SmTextureDescription::MaximumSide;
}

}  // namespace

SmLensStatus CmFisheyeLens::CheckLensCode(const std::string& code) {
    return code.empty() ? SmLensStatus::InvalidArgument : SmLensStatus::Ok;
}

SmLensStatus CmFisheyeLens::SetParameters(const SmLensParameters& parameters) {
    if (parameters.viewType != SmViewType::Flat) return SmLensStatus::UnsupportedViewType;
    // The checks come before anything is stored. The range test is negated so that NaN fails it.
    if (!IsValid(parameters.input) || !IsValid(parameters.output) ||
        parameters.cameraPosition > SmCameraPosition::Ground ||
        !(parameters.fieldOfView > 0 && parameters.fieldOfView <= 360))
        return SmLensStatus::InvalidArgument;
    mParameters = parameters;
    // The kept view may not suit the new position: a ceiling tilt of 45 becomes 0 on the ground.
    LimitAngles(mParameters.cameraPosition, mView);
    mIsMeshCurrent = false;
    return SmLensStatus::Ok;
}

SmLensStatus CmFisheyeLens::SetZoomLimits(SmZoomLimits limits) {
    if (!(limits.minimum > 0 && limits.minimum <= limits.maximum)) return SmLensStatus::InvalidArgument;
    mZoomLimits = limits;
    return SmLensStatus::Ok;
}

SmLensStatus CmFisheyeLens::Correct(SmLensView& view) const {
    if (!IsSetUp()) return SmLensStatus::NotSetUp;
    // Must come first: clamp lets NaN through, and the remainder of an infinite pan is NaN.
    if (!std::isfinite(view.pan) || !std::isfinite(view.tilt) || !std::isfinite(view.zoom))
        return SmLensStatus::InvalidArgument;
    LimitAngles(mParameters.cameraPosition, view);
    // The cap of 150 is applied last and so wins over the limits: a minimum of 160 still gives
    // 150.
    view.zoom = std::min(std::clamp(view.zoom, mZoomLimits.minimum, mZoomLimits.maximum), WidestZoom);
    return SmLensStatus::Ok;
}

SmLensStatus CmFisheyeLens::SetView(SmLensView& view) {
    const SmLensStatus status = Correct(view);
    if (status == SmLensStatus::Ok && view != mView) {
        mView = view;
        mIsMeshCurrent = false;
    }
    return status;
}

SmLensStatus CmFisheyeLens::GetViewOfInputPolygon(std::span<const SmLensPoint> corners, SmLensView& view) const {
    if (!IsSetUp()) return SmLensStatus::NotSetUp;
    const SmFisheye fisheye(mParameters);
    SmLensPoint centre;
    if (!GetCentre(corners, centre) ||
        std::hypot(centre.x - fisheye.centreX, centre.y - fisheye.centreY) > fisheye.radius)
        return SmLensStatus::InvalidArgument;
    view = FitView(mParameters, fisheye.GetRay(centre), GetRays(fisheye, corners));
    return SmLensStatus::Ok;
}

SmLensStatus CmFisheyeLens::GetViewOfOutputPolygon(std::span<const SmLensPoint> corners, SmLensView& view) const {
    if (!IsSetUp()) return SmLensStatus::NotSetUp;
    SmLensPoint centre;
    if (!GetCentre(corners, centre)) return SmLensStatus::InvalidArgument;
    // The corners refer to the view last set, so the answer depends on it, unlike that for an
    // input polygon.
    const SmFlatView flat(mParameters, mView);
    view = FitView(mParameters, flat.GetRay(centre), GetRays(flat, corners));
    return SmLensStatus::Ok;
}

const SmMesh& CmFisheyeLens::GetMesh() {
    if (mIsMeshCurrent || !IsSetUp()) return mMesh;
    // A 3840 by 2160 output stops at a cell size of 2 at the latest, as 1921 by 1081 vertices
    // exceed the limit.
    for (mMesh.cellSize = LargestCell;; mMesh.cellSize /= 2) {
        ComputeVertices(mParameters, mView, mMesh);
        if (mMesh.cellSize == 1 || mMesh.vertices.size() > MostVerticesToRefine || IsAccurate(mMesh)) break;
    }
    mIsMeshCurrent = true;
    return mMesh;
}

SmLensStatus CmFisheyeLens::Draw(const NmPixels::SmSource& input, const NmPixels::SmTarget& output,
                                 NmPixels::SmPixel pixel) {
    if (!IsSetUp()) return SmLensStatus::NotSetUp;
    const bool fits = input.width == mParameters.input.width && input.height == mParameters.input.height &&
                      output.width == mParameters.output.width && output.height == mParameters.output.height;
    return fits && DrawMeshPixels(GetMesh(), input, output, pixel) ? SmLensStatus::Ok : SmLensStatus::InvalidArgument;
}

}  // namespace NmPlatform
