/*
 * Leads both forms of output to the DecodeImage of the derived class. The surface overload decodes
 * into a local image through the image overload, which sets the initial status and checks the
 * size.
 */
#include "MediaProcessing/SoftwareCodec/SoftwareVideoDecoder.h"

#include <climits>

#include "Primitives/Error/Error.h"

namespace NmMediaProcessing {

bool CmSoftwareVideoDecoder::Decode(const std::uint8_t* data, std::uint64_t size, SmFrameInfo input,
                                    std::shared_ptr<CmDxSurface>& output, SmVideoDecodingResult& status) {
    // The surface takes the pixels over. Their memory comes back through the store of pixel blocks.
    CmImage image;
    if (!Decode(data, size, input, image, status)) return false;
    // Without a finished picture the call still succeeds and leaves the output as it was.
    if (status.pictureReady) output = mSurfaces.MakeSurface(image, mConfiguration);
    return true;
}

bool CmSoftwareVideoDecoder::Decode(const std::uint8_t* data, std::uint64_t size, SmFrameInfo input, CmImage& output,
                                    SmVideoDecodingResult& status) {
    status = {.usedImplementation = SmDecoderImplementation::Ipp};
    // Null data passes whatever its size and reaches DecodeImage.
    if (data != nullptr && (size == 0 || size > INT_MAX)) {
        Reset();
        NM_THROW(NmError::CmIntegrityError, "Invalid source data length for non-NULL source data",
                 NmError::CmIntegrityErrorCode::InvalidInput);
    }
    return DecodeImage(data, size, input, output, status);
}

}  // namespace NmMediaProcessing
