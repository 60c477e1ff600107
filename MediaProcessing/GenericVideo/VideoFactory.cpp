/*
 * Turns a codec number into the decoder, analyzer, parser or splitter of its family. The
 * constructor reduces the number to a family once, and the create methods work from that alone. A
 * decoder request first hands the load balancer its hardware probes, then picks a hardware decoder
 * if both codec and implementation allow one, and otherwise falls back to software.
 */
#include "MediaProcessing/GenericVideo/VideoFactory.h"

#include <mutex>
#include <optional>
#include <string>

#include "MediaProcessing/HardwareLoadBalancer/DecodingHardwareLoadBalancer.h"
#include "MediaProcessing/MediaSDKCodec/QuickSyncVideoDecoder.h"
#include "MediaProcessing/NvidiaSDKCodec/NvdecVideoDecoder.h"
#include "MediaProcessing/NvidiaSDKCodec/NvidiaInformation.h"
#include "MediaProcessing/SoftwareCodec/VideoDecoderBaseUMC.h"
#include "MediaProcessing/SoftwareCodec/VideoDecoderJPEG.h"
#include "MediaProcessing/SoftwareCodec/VideoDecoderMxPEG.h"
#include "MediaProcessing/StreamAnalyzer/CodecTable.h"

namespace NmMediaProcessing {
namespace {

// An empty result sends H.263, MPEG-4 and MxPEG to the software decoders, whatever implementation
// was asked for.
std::optional<SmDecodingCodec> ToHardwareCodec(std::uint32_t family) {
    if (family == SmVideoCodec::H264) return SmDecodingCodec::H264;
    if (family == SmVideoCodec::H265) return SmDecodingCodec::H265;
    if (family == SmVideoCodec::JPEG) return SmDecodingCodec::JPEG;
    return std::nullopt;
}

// Builds a temporary H.264 decoder just to see whether its implementation can be created; it is
// destroyed before the function returns.
bool ProbeIntelGraphics() { return CmQuickSyncVideoDecoder(SmDecodingCodec::H264).CreateImplementation(); }

// The load balancer must not depend on the decoders, so it is given the functions that look for hardware. This must
// happen before its first use.
void IntroduceHardwareToBalancer() {
    static std::once_flag once;
    // If the setup throws, call_once leaves the flag unset and the next decoder request repeats
    // it.
    std::call_once(once, [] {
        NmDecodingHardwareLoadBalancer::CmDecodingHardwareLoadBalancer::SetHardware(
            {.probeIntel = ProbeIntelGraphics,
             .nvidia = std::make_shared<NmHardwareInformation::CmNvidiaInformation>()});
    });
}

std::unique_ptr<ImVideoDecoder> CreateSoftwareDecoder(std::uint32_t family) {
    switch (family) {
        case SmVideoCodec::H263:
            return std::make_unique<CmVideoDecoderH263>();
        case SmVideoCodec::H264:
            return std::make_unique<CmVideoDecoderH264>();
        case SmVideoCodec::H265:
            return std::make_unique<CmVideoDecoderH265>();
        case SmVideoCodec::MPEG4:
            return std::make_unique<CmVideoDecoderMPEG4>();
        case SmVideoCodec::MxPEG:
            return std::make_unique<CmVideoDecoderMxPEG>();
        // JPEG has no case of its own and is served here, so a new family without a case would
        // silently get a JPEG decoder.
        default:
            return std::make_unique<CmVideoDecoderJPEG>();
    }
}

}  // namespace

CmVideoFactory::CmVideoFactory(std::uint32_t codec) : mFamily(GetSupportedCodecFamily(codec)) {}

std::unique_ptr<ImVideoFactory> CmVideoFactory::CreateFromCodec(std::uint32_t codec) {
    // The constructor is protected, so std::make_unique could not reach it.
    return std::unique_ptr<ImVideoFactory>(new CmVideoFactory(codec));
}

std::unique_ptr<ImVideoDecoder> CmVideoFactory::CreateDecoder(SmDecoderImplementation implementation) const {
    // Must come first: further down, a value that is neither NVIDIA nor Intel simply ends in the
    // software decoder.
    if (!IsValidDecoderImplementation(implementation))
        NM_THROW(NmError::CmIntegrityError,
                 "Invalid decoder implementation value specified (" +
                     std::to_string(static_cast<std::uint32_t>(implementation)) + ")",
                 NmError::CmIntegrityErrorCode::OutOfRange);
    IntroduceHardwareToBalancer();
    if (const std::optional<SmDecodingCodec> codec = ToHardwareCodec(mFamily)) {
        if (IsNvidiaImplementation(implementation)) return std::make_unique<CmNvdecVideoDecoder>(*codec);
        // JPEG with an Intel implementation drops through to the software decoder.
        if (IsIntelImplementation(implementation) && codec != SmDecodingCodec::JPEG)
            return std::make_unique<CmQuickSyncVideoDecoder>(*codec);
    }
    return CreateSoftwareDecoder(mFamily);
}

std::unique_ptr<ImVideoAnalyzer> CmVideoFactory::CreateAnalyzer() const { return CreateVideoAnalyzer(mFamily); }

std::unique_ptr<ImVideoParser> CmVideoFactory::CreateParser() const { return CreateVideoParser(mFamily); }

std::unique_ptr<ImVideoSequenceSplitter> CmVideoFactory::CreateSequenceSplitter() const {
    return CreateVideoSequenceSplitter(mFamily);
}

bool CmVideoFactory::IsImplementationSupported(SmDecoderImplementation implementation) const {
    const std::optional<SmDecodingCodec> codec = ToHardwareCodec(mFamily);
    // Without a hardware codec CreateDecoder ignores the implementation, so each one counts as
    // supported.
    if (!codec) return true;
    if (IsIntelImplementation(implementation)) return CmQuickSyncVideoDecoder(*codec).CreateImplementation();
    return implementation == SmDecoderImplementation::SoftwareIntel || codec != SmDecodingCodec::H265;
}

}  // namespace NmMediaProcessing
