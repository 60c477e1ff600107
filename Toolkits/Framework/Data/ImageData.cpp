/*
 * Shows an image through the public interface, with enumerations as plain numbers and planes as
 * sizes and addresses. The two kinds of query fail differently: an unknown enumeration value
 * throws, while a missing plane reads as zero or null.
 */
#include "Toolkits/Framework/Data/ImageData.h"

#include "Toolkits/Framework/Errors/ToolkitErrors.h"

namespace NmToolkit {
namespace {

using CmPlane = NmMediaProcessing::ImImageMemoryAllocation::CmPlane;

// The unsigned conversion turns a negative value into a very large one, so the single comparison
// refuses it too.
template <class Enumeration>
std::uint32_t Checked(Enumeration value, Enumeration greatest, const char* name) {
    const auto number = static_cast<std::uint32_t>(value);
    if (number > static_cast<std::uint32_t>(greatest))
        throw CmInvalidArgumentError<ImInvalidArgumentError::InvalidValue>(name, std::to_string(number));
    return number;
}

// Returns an empty view if the image has no such plane.
CmPlane PlaneOf(const NmMediaProcessing::CmImage& image, std::uint64_t plane) {
    // Turns the image's error into an empty view, so hosts may ask for planes beyond the last.
    try {
        return image.Allocator().GetPlane(plane);
    } catch (const NmError::CmError&) {
        return CmPlane();
    }
}

}  // namespace

std::uint32_t CmImageData::GetColorFormat() const {
    // NV12 is the upper limit, so a format with a greater number is refused until this line is
    // changed.
    return Checked(mImage.GetColorFormat(), NmMediaProcessing::SmColorFormat::NV12, "color format");
}

std::uint32_t CmImageData::GetColorSpaceDetail() const {
    return Checked(mImage.GetAttributes().subColorFormat, NmMediaProcessing::SmSubColorFormat::FullRange,
                   "color space detail");
}

std::uint64_t CmImageData::GetPlaneWidth(std::uint64_t plane) const { return PlaneOf(mImage, plane).width; }
std::uint64_t CmImageData::GetPlaneHeight(std::uint64_t plane) const { return PlaneOf(mImage, plane).height; }
std::uint64_t CmImageData::GetPlaneRowStride(std::uint64_t plane) const { return PlaneOf(mImage, plane).rowStride; }
const std::uint8_t* CmImageData::GetPlaneData(std::uint64_t plane) const { return PlaneOf(mImage, plane).GetData(); }

}  // namespace NmToolkit
