// Owns a decoder and knows for which codec and implementation it was made.
//
// Not thread-safe. Failures: NmError::CmIntegrityError; a call that throws changes nothing.
#pragma once

#include <cstdint>
#include <functional>
#include <memory>

#include "MediaProcessing/VideoCodecCommon/VideoDecoder.h"

namespace NmMediaProcessing {

class CmSmartVideoDecoderPointer {
public:
    using DecoderMaker = std::function<std::unique_ptr<ImVideoDecoder>(std::uint32_t codec, SmDecoderImplementation)>;

    // Decoders come from the codec factories unless a maker is set.
    void SetDecoderMaker(DecoderMaker maker) { mMaker = std::move(maker); }

    explicit operator bool() const { return mDecoder != nullptr; }
    // Throws if there is no decoder.
    ImVideoDecoder* operator->() const;
    std::uint32_t GetCodec() const { return mCodec; }

    // Both throw for the codec None and for the implementation None.
    bool NeedsCodecUpdate(std::uint32_t codec, SmDecoderImplementation implementation) const;
    void Update(std::uint32_t codec, SmDecoderImplementation implementation);
    // Replaces the decoder even if it is of the right kind.
    void Recreate(std::uint32_t codec, SmDecoderImplementation implementation);

private:
    DecoderMaker mMaker;
    std::unique_ptr<ImVideoDecoder> mDecoder;
    std::uint32_t mCodec = 0;
    SmDecoderImplementation mImplementation = SmDecoderImplementation::None;
};

}  // namespace NmMediaProcessing
