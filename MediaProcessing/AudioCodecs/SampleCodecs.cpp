/*
 * Converts between raw samples and PCM, G.711 and G.726 payloads, where a frame has a fixed size
 * in both forms. For decoding, a Get...InitializationParameters function checks the format and
 * computes the two sizes, Init stores them, and DecodeFrame turns them into a frame count and
 * leaves the conversion to the codec's Convert. For encoding, Open checks the parameters and
 * returns the sizes, and EncodeFrame then relies on the caller to provide enough input and output.
 */
#include "MediaProcessing/AudioCodecs/SampleCodecs.h"

#include <algorithm>

#include "MediaProcessing/RawAudio/Samples.h"

namespace NmMediaProcessing {
namespace {

constexpr std::uint64_t G726SamplingRate = 8000;

bool IsLaw(std::uint16_t codecParameter) {
    const auto law = static_cast<SmG711Law>(codecParameter);
    return law == SmG711Law::MuLaw || law == SmG711Law::ALaw;
}

bool IsMono16(const SmRawAudioFormat& format) { return format.channels == 1 && format.bitsPerSample == 16; }

// A group is the smallest unit that ends on a byte boundary. The coded size equals the bits per
// code because 8 codes of 4 bits, for example, are 32 bits or 4 bytes.
SmFrameSizes GetGroupSizes(SmG726Variant variant) {
    return {.pcm = SmG726Variant::SamplesPerGroup * BytesPerSample16, .coded = static_cast<std::size_t>(variant.bits)};
}

// Removes that many bytes from the front of the output and returns them.
std::uint8_t* Take(CmCodecOutput& output, std::size_t size) {
    // Nothing is checked here, so callers must make sure that the output holds at least this many
    // bytes.
    std::uint8_t* const front = output.data();
    output = output.subspan(size);
    return front;
}

}  // namespace

bool GetPCMInitializationParameters(const SmAudioStreamFormat& format, SmFrameSizes& sizes) {
    if (format.codec != SmAudioCodec::PCM || !format.GetRawFormat().IsComplete()) return false;
    // Samples take whole bytes: 16 bits give 20 / 8 = 2 bytes and 20 bits give 24 / 8 = 3, so a
    // stereo frame has 4 or 6 bytes. Both sizes are equal because PCM is only copied.
    sizes.pcm = sizes.coded = format.channels * ((format.bitsPerSample + 4) / 8);
    return true;
}

bool GetG711InitializationParameters(const SmAudioStreamFormat& format, SmFrameSizes& sizes) {
    // PCMLaw may have several channels, while G711 must be mono. The 16 bits required below
    // describe the decoded samples, as the coded ones take one byte each.
    const bool known =
        format.codec == SmAudioCodec::PCMLaw || (format.codec == SmAudioCodec::G711 && format.channels == 1);
    if (!known || !format.GetRawFormat().IsComplete() || !IsLaw(format.codecParameter) || format.bitsPerSample != 16)
        return false;
    sizes = {.pcm = format.channels * BytesPerSample16, .coded = format.channels};
    return true;
}

bool GetG726InitializationParameters(const SmAudioStreamFormat& format, SmFrameSizes& sizes) {
    const auto variant = SmG726Variant::Find(format.codec, format.codecParameter);
    if (!variant || !IsMono16(format.GetRawFormat()) || format.samplingRate != G726SamplingRate) return false;
    sizes = GetGroupSizes(*variant);
    return true;
}

SmCodecStatus CmFixedFrameDecoder::Init(const SmAudioStreamFormat& format, SmFrameSizes sizes) {
    // DecodeFrame divides by both sizes, so a zero must not get past this point.
    if (sizes.pcm == 0 || sizes.coded == 0) return SmCodecStatus::Refused;
    mFormat = format;
    mSizes = sizes;
    return SmCodecStatus::Success;
}

SmCodecStatus CmFixedFrameDecoder::DecodeFrame(CmCodecInput& input, CmCodecOutput& output, SmRawAudioFormat& format) {
    if (mSizes.pcm == 0) return SmCodecStatus::NotInitialized;
    // The scarcer side decides. For stereo G.711 (2 bytes coded, 4 decoded), 320 bytes of input
    // and 400 of room give min(160, 100) = 100 frames, which leaves 120 bytes of input for the
    // next call.
    const std::size_t frames = std::min(input.size() / mSizes.coded, output.size() / mSizes.pcm);
    if (frames == 0) return SmCodecStatus::NotEnoughData;
    Convert(input.first(frames * mSizes.coded), Take(output, frames * mSizes.pcm));
    input = input.subspan(frames * mSizes.coded);
    format = mFormat.GetRawFormat();
    return SmCodecStatus::Success;
}

void CmUMCWrappedPCMAudioDecoder::Convert(CmCodecInput coded, std::uint8_t* pcm) {
    std::copy(coded.begin(), coded.end(), pcm);
}

void CmUMCWrappedG711Decoder::Convert(CmCodecInput coded, std::uint8_t* pcm) {
    // One coded byte is one sample, so the byte count serves as the sample count for any number of
    // channels.
    ExpandG711(static_cast<SmG711Law>(GetFormat().codecParameter), coded.data(), coded.size(), pcm);
}

SmCodecStatus CmUMCWrappedG726Decoder::Init(const SmAudioStreamFormat& format, SmFrameSizes sizes) {
    const auto variant = SmG726Variant::Find(format.codec, format.codecParameter);
    if (!variant) return SmCodecStatus::Refused;
    // The coder keeps its adaptive state from packet to packet, so a new stream needs a new coder.
    mCoder = CmG726Coder(*variant);
    return CmFixedFrameDecoder::Init(format, sizes);
}

void CmUMCWrappedG726Decoder::Convert(CmCodecInput coded, std::uint8_t* pcm) {
    // The coder counts in groups, not in bytes, hence the division.
    mCoder.Decode(coded.data(), coded.size() / GetSizes().coded, pcm);
}

SmFrameSizes CmUMCWrappedPCMAudioEncoder::Open(const CmGenericAudioEncodeParameters& parameters) {
    if (!parameters.GetFormat().IsComplete()) return {};
    const std::size_t size = std::size_t{parameters.GetBitsPerSample() / 8} * parameters.GetChannels();
    return {size, size};
}

SmCodecStatus CmUMCWrappedPCMAudioEncoder::EncodeFrame(const std::uint8_t* pcm, std::size_t frames,
                                                       CmCodecOutput& output) {
    // Coded and raw frames have the same size here, so the smallest input, which Init took from
    // Open, also gives the output size.
    const std::size_t size = frames * GetSmallestInput();
    std::copy_n(pcm, size, Take(output, size));
    return SmCodecStatus::Success;
}

SmFrameSizes CmUMCWrappedG711Encoder::Open(const CmGenericAudioEncodeParameters& parameters) {
    if (parameters.GetCodec() != SmAudioCodec::G711 || !IsLaw(parameters.GetCodecParameter()) ||
        !IsMono16(parameters.GetFormat()))
        return {};
    // The law is kept because EncodeFrame does not see the parameters.
    mLaw = static_cast<SmG711Law>(parameters.GetCodecParameter());
    return {.pcm = BytesPerSample16, .coded = 1};
}

SmCodecStatus CmUMCWrappedG711Encoder::EncodeFrame(const std::uint8_t* pcm, std::size_t frames, CmCodecOutput& output) {
    CompressG711(mLaw, pcm, frames, Take(output, frames));
    return SmCodecStatus::Success;
}

SmFrameSizes CmUMCWrappedG726Encoder::Open(const CmGenericAudioEncodeParameters& parameters) {
    const auto variant = SmG726Variant::Find(parameters.GetCodec(), parameters.GetCodecParameter());
    if (!variant || !IsMono16(parameters.GetFormat())) return {};
    mCoder = CmG726Coder(*variant);
    mGroupSize = GetGroupSizes(*variant).coded;
    return GetGroupSizes(*variant);
}

SmCodecStatus CmUMCWrappedG726Encoder::EncodeFrame(const std::uint8_t* pcm, std::size_t frames, CmCodecOutput& output) {
    // A frame is one group here: 10 groups of 4-bit codes take 10 * 4 = 40 bytes. The coder's
    // state carries over to the next packet.
    mCoder.Encode(pcm, frames, Take(output, frames * mGroupSize));
    return SmCodecStatus::Success;
}

}  // namespace NmMediaProcessing
