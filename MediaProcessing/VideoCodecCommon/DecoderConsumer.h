// Receivers of the pictures that CmSequentialVideoDecoder pushes. Callbacks run on the thread that calls Decode.
#pragma once

#include <cstdint>
#include <memory>

#include "MediaProcessing/Error/MediaProcessingError.h"

namespace NmMediaProcessing {

class CmDxSurface;
class CmImage;

enum class SmConsumerType : std::uint32_t { None = 0, Image = 1, Surface = 2 };

class ImDecoderConsumer {
public:
    virtual ~ImDecoderConsumer() = default;
    // Called when a packet could not be decoded.
    virtual void OnDecodingFailed() {}
    // For owners of a decoder that pass its errors on to the consumer. The decoder itself lets them propagate.
    virtual void OnException(const NmError::CmError& error) {
        NM_THROW(CmVideoProcessingError, "Exception passed to consumer interface", error);
    }
    virtual SmConsumerType GetConsumerType() const { return SmConsumerType::None; }
};

class ImImageConsumer : public ImDecoderConsumer {
public:
    SmConsumerType GetConsumerType() const final { return SmConsumerType::Image; }
    // A copy of the image shares its pixels and is not affected by later decoding.
    virtual void OnImage(const CmImage& image) = 0;
};

class ImSurfaceConsumer : public ImDecoderConsumer {
public:
    SmConsumerType GetConsumerType() const final { return SmConsumerType::Surface; }
    // The surface may be kept beyond the life of the decoder and released on any thread.
    virtual void OnSurface(const std::shared_ptr<CmDxSurface>& surface) = 0;
};

}  // namespace NmMediaProcessing
