/*
 * Compares two sets of image parameters by value, and turns a pointer to general rendering
 * parameters into a reference to the image kind.
 */
#include "Toolkits/Renderer/Common/RenderingParameters.h"

#include <tuple>

#include "Toolkits/Framework/Errors/ToolkitErrors.h"

namespace NmToolkit {

bool operator==(const SmImageRenderingParameters& a, const SmImageRenderingParameters& b) {
    const auto fields = [](const SmImageRenderingParameters& p) {
        // A field that is missing from this list has no influence on the comparison.
        return std::tie(p.deinterlacingMode, p.removableMasksLifted, p.decodingHardware, p.numberOfThreads,
                        p.keepAspectRatio, p.windowWidth, p.windowHeight, p.latency, p.adaptiveStreaming);
    };
    return fields(a) == fields(b);
}

const SmImageRenderingParameters& AsImageRenderingParameters(
    const ImRendererToolkit::ImRenderingParameters* parameters) {
    // The cast also yields null for a null pointer, so one check covers both cases.
    const auto* image = dynamic_cast<const SmImageRenderingParameters*>(parameters);
    if (image == nullptr)
        throw CmInvalidArgumentError<ImInvalidArgumentError::InvalidType>(
            "pRenderingParameters", "Must be of type SmImageRenderingParameters *");
    return *image;
}

}  // namespace NmToolkit
