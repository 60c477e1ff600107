/*
 * Creates codecs from a table that leads from a codec number to a family, which holds the names
 * for messages and the functions that make a decoder and an encoder. The two public factories look
 * up the family, reject what it cannot do and call its function. Templates serve the codecs that
 * are made and initialised alike, while AAC and the MPEG-1 encoder have functions of their own.
 */
#include "MediaProcessing/GenericAudio/AudioCodecFactories.h"

#include <algorithm>
#include <string>
#include <utility>

#include "MediaProcessing/AudioCodecAAC/AACDecoder.h"
#include "MediaProcessing/AudioCodecAAC/AACEncoder.h"
#include "MediaProcessing/AudioCodecs/MPEG1AudioCodecs.h"
#include "MediaProcessing/AudioCodecs/SampleCodecs.h"

namespace NmMediaProcessing {
namespace {

// Stands for one implementation, which several codec numbers may share. A family that only decodes
// has null for both encoderName and createEncoder, so createEncoder must be checked before either
// is used.
struct SmCodecFamily {
    const char* decoderName;  // The names appear in error messages.
    const char* encoderName;
    std::unique_ptr<ImAudioDecoder> (*createDecoder)(const SmCodecFamily&, const SmAudioStreamFormat&);
    std::unique_ptr<ImAudioEncoder> (*createEncoder)(const SmCodecFamily&, const CmGenericAudioEncodeParameters&);
};

[[noreturn]] void FailToCreateEncoder(const std::string& message) {
    NM_THROW(CmAudioEncoderError, message, CmAudioEncoderError::Initialize);
}

[[noreturn]] void RejectEncodeParameters(const SmCodecFamily& family) {
    FailToCreateEncoder(std::string("Error initializing ") + family.encoderName +
                        " encoder. Invalid encoding parameters!");
}

// One value above 2147483647 is enough to reject all three, as it would not fit a signed 32-bit
// integer. Zero passes here and is left to the codec.
bool AreEncodeParametersValid(const CmGenericAudioEncodeParameters& parameters) {
    return std::max({parameters.GetChannels(), parameters.GetSamplingRate(), parameters.GetBitsPerSample()}) <=
           INT32_MAX;
}

// The parameter function is a template argument rather than a function argument, so each instance
// has the plain signature that the table's pointer needs. It runs before the decoder is made,
// since Init needs the sizes it fills in.
template <class Decoder, bool (*GetInitializationParameters)(const SmAudioStreamFormat&, SmFrameSizes&)>
std::unique_ptr<ImAudioDecoder> CreateFrameDecoder(const SmCodecFamily& family, const SmAudioStreamFormat& format) {
    SmFrameSizes sizes;
    if (!GetInitializationParameters(format, sizes))
        NM_THROW(CmAudioDecoderError,
                 std::string("Error getting initialization parameters of ") + family.decoderName + " decoder!",
                 CmAudioDecoderError::Initialize);
    auto decoder = std::make_unique<Decoder>();
    if (decoder->Init(format, sizes) != SmCodecStatus::Success)
        NM_THROW(CmAudioDecoderError, "Decoder could not be initialized!", CmAudioDecoderError::Initialize);
    return decoder;
}

// The arguments only match the table's function type. The format is not looked at here, so
// creating an AAC decoder does not check it.
std::unique_ptr<ImAudioDecoder> CreateAACDecoder(const SmCodecFamily&, const SmAudioStreamFormat&) {
    return std::make_unique<CmAACDecoder>();
}

// Owns the encoder from the start, so a failed Init destroys it while the exception leaves.
std::unique_ptr<ImAudioEncoder> Start(std::unique_ptr<CmUMCEncoder> encoder,
                                      const CmGenericAudioEncodeParameters& parameters) {
    if (encoder->Init(parameters) != SmCodecStatus::Success) FailToCreateEncoder("Error initializing audio encoder!");
    return encoder;
}

template <class Encoder>
std::unique_ptr<ImAudioEncoder> CreateFrameEncoder(const SmCodecFamily&,
                                                   const CmGenericAudioEncodeParameters& parameters) {
    return Start(std::make_unique<Encoder>(), parameters);
}

// The layer exists only in the derived parameter class. The cast of a pointer gives null for
// parameters of another class, even if their codec number is right, and these are rejected with
// the family's name in the message.
std::unique_ptr<ImAudioEncoder> CreateMPEG1Encoder(const SmCodecFamily& family,
                                                   const CmGenericAudioEncodeParameters& parameters) {
    const auto* const withLayer = dynamic_cast<const CmMPEG1AudioEncoderParameters*>(&parameters);
    if (withLayer == nullptr) RejectEncodeParameters(family);
    return Start(std::make_unique<CmUMCWrappedMPEG1AudioEncoder>(SetupMp3UMCEncodeParameters(*withLayer)), parameters);
}

std::unique_ptr<ImAudioEncoder> CreateAACEncoder(const SmCodecFamily&,
                                                 const CmGenericAudioEncodeParameters& parameters) {
    return std::make_unique<CmAACEncoder>(parameters);
}

constexpr SmCodecFamily PCM{"pcm", "PCM",
                            CreateFrameDecoder<CmUMCWrappedPCMAudioDecoder, GetPCMInitializationParameters>,
                            CreateFrameEncoder<CmUMCWrappedPCMAudioEncoder>};
constexpr SmCodecFamily G711{"g711", "G711",
                             CreateFrameDecoder<CmUMCWrappedG711Decoder, GetG711InitializationParameters>,
                             CreateFrameEncoder<CmUMCWrappedG711Encoder>};
// Decodes exactly as G711 does, but asking for an encoder ends in the error for an unknown
// encoding.
constexpr SmCodecFamily PCMLaw{G711.decoderName, nullptr, G711.createDecoder, nullptr};
constexpr SmCodecFamily G726{"g726", "G726",
                             CreateFrameDecoder<CmUMCWrappedG726Decoder, GetG726InitializationParameters>,
                             CreateFrameEncoder<CmUMCWrappedG726Encoder>};
constexpr SmCodecFamily MPEG1{"MPEG1 audio", "MPEG-1",
                              CreateFrameDecoder<CmUMCWrappedMPEG1AudioDecoder, GetMPEG1AudioInitializationParameters>,
                              CreateMPEG1Encoder};
constexpr SmCodecFamily AAC{"AAC", "AAC", CreateAACDecoder, CreateAACEncoder};

// Three numbers share the G726 family and two share AAC. The create functions still receive the
// complete format or parameters, codec number included, so a shared implementation can tell them
// apart. The search takes the first match, so a number should appear once.
constexpr std::pair<std::uint32_t, const SmCodecFamily*> Codecs[] = {
    {SmAudioCodec::PCM, &PCM},     {SmAudioCodec::PCMLaw, &PCMLaw}, {SmAudioCodec::G711, &G711},
    {SmAudioCodec::G721, &G726},   {SmAudioCodec::G723, &G726},     {SmAudioCodec::G726, &G726},
    {SmAudioCodec::MPEG1, &MPEG1}, {SmAudioCodec::MPEG2AAC, &AAC},  {SmAudioCodec::MPEG4AAC, &AAC}};

const SmCodecFamily* FindFamily(std::uint32_t codec) {
    for (const auto& [number, family] : Codecs)
        if (number == codec) return family;
    return nullptr;
}

}  // namespace

std::unique_ptr<ImAudioDecoder> CmAudioDecoderFactory::CreateDecoder(const SmAudioStreamFormat& format) {
    const SmCodecFamily* const family = FindFamily(format.codec);
    if (family == nullptr) NM_THROW(CmAudioDecoderError, "Unknown codec found!", CmAudioDecoderError::Initialize);
    return family->createDecoder(*family, format);
}

std::unique_ptr<ImAudioEncoder> CmAudioEncoderFactory::CreateEncoder(const CmGenericAudioEncodeParameters& parameters) {
    const SmCodecFamily* const family = FindFamily(parameters.GetCodec());
    if (family == nullptr || family->createEncoder == nullptr)
        FailToCreateEncoder("Error initializing encoder. The encoding to use is unknown!");
    // Has to follow the check above, because the message is built from encoderName, which is null
    // for PCMLaw.
    if (!AreEncodeParametersValid(parameters)) RejectEncodeParameters(*family);
    return family->createEncoder(*family, parameters);
}

}  // namespace NmMediaProcessing
