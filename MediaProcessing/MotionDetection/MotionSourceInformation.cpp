/*
 * Refuses an invalid image at construction, so that GetTimeStamp and GetImage have a valid picture
 * to answer from.
 */
#include "MediaProcessing/MotionDetection/MotionSourceInformation.h"

#include "Primitives/Error/Error.h"

namespace NmMediaProcessing {

CmBasicMotionSourceInformation::CmBasicMotionSourceInformation(const CmImage& image) : mImage(image) {
    if (!image.IsValid())
        NM_THROW(NmError::CmIntegrityError, "Invalid image given as source information",
                 NmError::CmIntegrityErrorCode::OutOfRange);
}

}  // namespace NmMediaProcessing
