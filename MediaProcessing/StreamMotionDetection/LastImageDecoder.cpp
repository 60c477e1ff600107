/*
 * Registers the decoder as its own consumer, so that each decoded picture is deinterlaced into the
 * one image it keeps, in place of the picture before.
 */
#include "MediaProcessing/StreamMotionDetection/LastImageDecoder.h"

#include "MediaProcessing/Image/Operations/ImageDeinterlace.h"

namespace NmMediaProcessing {

CmLastImageDecoder::CmLastImageDecoder(const SmVideoDecoderConfiguration& configuration)
    : CmSequentialVideoDecoder(configuration) {
    SetConsumer(this);
}

void CmLastImageDecoder::Reset() {
    mImage.Reset();
    CmSequentialVideoDecoder::Reset();
}

void CmLastImageDecoder::OnImage(const CmImage& image) { CmImageDeinterlace(true).Execute(image, mImage); }

}  // namespace NmMediaProcessing
