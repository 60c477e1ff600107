#include "MediaProcessing/MotionDetection/DetectorHelpers.h"

#include <string>

#include "Primitives/Error/Error.h"

namespace NmMediaProcessing {

void CmDetectorHelpers::ValidateImageCompatibility(const CmImage& a, const CmImage& b) {
    const SmColorFormat format = a.GetColorFormat();
    const SmSubColorFormat subFormat = a.GetAttributes().subColorFormat;
    if (format != b.GetColorFormat())
        NM_THROW(NmError::CmIntegrityError, "Image color formats for motion detection must be identical",
                 NmError::CmIntegrityErrorCode::InvalidInput);
    if (subFormat != b.GetAttributes().subColorFormat)
        NM_THROW(NmError::CmIntegrityError, "Image color sub-formats for motion detection must be identical",
                 NmError::CmIntegrityErrorCode::InvalidInput);
    if (subFormat == SmSubColorFormat::NotApplicable) {
        if (!IsRGB(format))
            NM_THROW(NmError::CmIntegrityError, "Color sub-format not specified for greyscale motion detection",
                     NmError::CmIntegrityErrorCode::InvalidState);
    } else if (!IsYCbCrOrGray(format)) {
        NM_THROW(NmError::CmIntegrityError,
                 "Color sub-format " + std::to_string(static_cast<std::uint32_t>(subFormat)) +
                     " not supported for RGB motion detection",
                 NmError::CmIntegrityErrorCode::InvalidState);
    }
    if (a.GetWidth() != b.GetWidth() || a.GetHeight() != b.GetHeight())
        NM_THROW(NmError::CmIntegrityError, "Image dimensions for motion detection must be identical",
                 NmError::CmIntegrityErrorCode::InvalidInput);
    if (!(a.GetAttributes().orientation == b.GetAttributes().orientation))
        NM_THROW(NmError::CmIntegrityError, "Image orientation for motion detection must be equivalent",
                 NmError::CmIntegrityErrorCode::InvalidInput);
}

}  // namespace NmMediaProcessing
