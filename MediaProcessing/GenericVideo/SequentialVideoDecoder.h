// Decodes a stream packet by packet and pushes every picture to a consumer, as an image or as a surface.
//
// Not thread-safe. A packet that cannot be decoded is reported through OnDecodingFailed. Errors of the decoder and of
// the consumer pass through unchanged; call Reset before continuing after one.
#pragma once

#include <functional>
#include <utility>

#include "MediaProcessing/GenericVideo/GenericVideoDecoder.h"
#include "MediaProcessing/VideoCodecCommon/DecoderConsumer.h"

namespace NmMediaProcessing {

class CmSequentialVideoDecoder : public CmGenericVideoDecoder {
public:
    CmSequentialVideoDecoder() = default;
    explicit CmSequentialVideoDecoder(const SmVideoDecoderConfiguration& configuration,
                                      ImDecoderConsumer* consumer = nullptr)
        : CmGenericVideoDecoder(configuration), mConsumer(consumer) {}

    // The consumer is not owned. A callback may replace it, or remove it to stop the current packet.
    void SetConsumer(ImDecoderConsumer* consumer) { mConsumer = consumer; }
    // A hostile packet may hold hundreds of huge pictures. Decode asks the function before each one but the first, and
    // throws NmError::CmIntegrityError if it returns true.
    void SetInterruption(std::function<bool()> isInterrupted) { mIsInterrupted = std::move(isInterrupted); }
    // Decodes the whole packet. Throws NmError::CmIntegrityError if there is no consumer.
    void Decode(const CmGenericByteData& packet);
    // Delivers the pictures that the decoder still holds.
    void Flush() { Decode(CmGenericByteData()); }

private:
    void Deliver(const std::shared_ptr<CmDxSurface>& surface);

    ImDecoderConsumer* mConsumer = nullptr;
    std::function<bool()> mIsInterrupted;
};

}  // namespace NmMediaProcessing
