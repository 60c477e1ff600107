// The codec factories: the one place that chooses between the software, Intel and NVIDIA decoders of a codec.
//
// Factories have no state and are thread-safe. They throw NmError::CmIntegrityError: InvalidState for a codec that is
// not handled, OutOfRange for an invalid implementation, and InvalidInput for an object that the codec does not have.
#pragma once

#include <cstdint>
#include <memory>

#include "MediaProcessing/GenericByteData/PacketFormat.h"
#include "MediaProcessing/VideoCodecCommon/VideoAnalyzer.h"
#include "MediaProcessing/VideoCodecCommon/VideoDecoder.h"
#include "MediaProcessing/VideoCodecCommon/VideoParser.h"
#include "MediaProcessing/VideoCodecCommon/VideoSequenceSplitter.h"

namespace NmMediaProcessing {

class ImVideoFactory {
public:
    virtual ~ImVideoFactory() = default;
    virtual std::unique_ptr<ImVideoDecoder> CreateDecoder(SmDecoderImplementation implementation) const = 0;
    virtual std::unique_ptr<ImVideoAnalyzer> CreateAnalyzer() const = 0;
    // Only H.264 and H.265 have a parser.
    virtual std::unique_ptr<ImVideoParser> CreateParser() const = 0;
    virtual std::unique_ptr<ImVideoSequenceSplitter> CreateSequenceSplitter() const = 0;
    // Tries the Media SDK implementations out, and throws NmError::CmSystemError if no session can be opened.
    virtual bool IsImplementationSupported(SmDecoderImplementation implementation) const = 0;
};

class CmVideoFactory : public ImVideoFactory {
public:
    // The codec is an SmVideoCodec value.
    static std::unique_ptr<ImVideoFactory> CreateFromCodec(std::uint32_t codec);

    std::unique_ptr<ImVideoDecoder> CreateDecoder(SmDecoderImplementation implementation) const override;
    std::unique_ptr<ImVideoAnalyzer> CreateAnalyzer() const override;
    std::unique_ptr<ImVideoParser> CreateParser() const override;
    std::unique_ptr<ImVideoSequenceSplitter> CreateSequenceSplitter() const override;
    bool IsImplementationSupported(SmDecoderImplementation implementation) const override;

protected:
    explicit CmVideoFactory(std::uint32_t codec);

private:
    const std::uint32_t mFamily;
};

template <std::uint32_t Codec>
class CmVideoFactoryFor final : public CmVideoFactory {
public:
    CmVideoFactoryFor() : CmVideoFactory(Codec) {}
};

using CmVideoFactoryH263 = CmVideoFactoryFor<SmVideoCodec::H263>;
using CmVideoFactoryH264 = CmVideoFactoryFor<SmVideoCodec::H264>;
using CmVideoFactoryH265 = CmVideoFactoryFor<SmVideoCodec::H265>;
using CmVideoFactoryJPEG = CmVideoFactoryFor<SmVideoCodec::JPEG>;
using CmVideoFactoryMPEG4 = CmVideoFactoryFor<SmVideoCodec::MPEG4>;
using CmVideoFactoryMxPEG = CmVideoFactoryFor<SmVideoCodec::MxPEG>;

}  // namespace NmMediaProcessing
