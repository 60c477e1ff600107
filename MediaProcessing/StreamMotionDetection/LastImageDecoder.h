// A decoder that keeps the last picture it decoded, deinterlaced. Threads and failures: as CmSequentialVideoDecoder.
#pragma once

#include "MediaProcessing/GenericVideo/SequentialVideoDecoder.h"
#include "MediaProcessing/Image/Image.h"

namespace NmMediaProcessing {

class CmLastImageDecoder final : public CmSequentialVideoDecoder, private ImImageConsumer {
public:
    explicit CmLastImageDecoder(const SmVideoDecoderConfiguration& configuration = {});
    CmLastImageDecoder(const CmLastImageDecoder&) = delete;
    CmLastImageDecoder& operator=(const CmLastImageDecoder&) = delete;

    // The image is empty until a picture has been decoded, and after Reset.
    const CmImage& GetImage() const { return mImage; }
    void Reset() override;

private:
    void OnImage(const CmImage& image) override;

    CmImage mImage;
};

}  // namespace NmMediaProcessing
