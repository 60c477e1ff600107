/*
 * Decodes and encodes MPEG-1 audio on top of the platform's audio engines. Decoding walks the
 * payload from header to header, gives each whole frame to the engine and appends its samples to
 * the output, until a frame is cut or no longer fits. Encoding needs the checked settings from
 * SetupMp3UMCEncodeParameters, then Open to create the engine, and then EncodeFrame, which appends
 * one coded frame after another.
 */
#include "MediaProcessing/AudioCodecs/MPEG1AudioCodecs.h"

#include <algorithm>

#include "MediaProcessing/RawAudio/Samples.h"

namespace NmMediaProcessing {

using namespace NmPlatform;

namespace {

bool IsLayer(std::uint32_t layer) { return layer == 1 || layer == 2; }

// Returns false if the bytes do not fit.
bool Write(CmCodecInput bytes, CmCodecOutput& output) {
    // The size is tested before the copy, so a refused write leaves the output unchanged.
    if (bytes.size() > output.size()) return false;
    std::copy(bytes.begin(), bytes.end(), output.begin());
    output = output.subspan(bytes.size());
    return true;
}

}  // namespace

bool GetMPEG1AudioInitializationParameters(const SmAudioStreamFormat& format, SmFrameSizes& sizes) {
    sizes = {};
    return format.codec == SmAudioCodec::MPEG1 && IsLayer(format.codecParameter) && format.bitsPerSample == 16;
}

SmCodecStatus CmUMCWrappedMPEG1AudioDecoder::DecodeFrame(CmCodecInput& input, CmCodecOutput& output,
                                                         SmRawAudioFormat& format) {
    // If a frame is cut or does not fit, the frames before it are still delivered.
    for (SmCodecStatus status = SmCodecStatus::NotEnoughData;; status = SmCodecStatus::Success) {
        SmAudioFrameHeader header;
        const SmFrameState state = ReadMPEGHeader(input, header);
        if (state == SmFrameState::Invalid) return SmCodecStatus::Failed;
        // The room is worked out from the header before decoding: a stereo layer 2 frame needs
        // 1152 * 2 * 2 = 4608 bytes. A frame that does not fit stays in the input, so a later call
        // can decode it.
        if (state == SmFrameState::Cut ||
            output.size() < GetSamplesPerFrame(header.coding) * header.channels * BytesPerSample16)
            return status;

        SmDecodedAudio decoded;
        if (!mEngine.Decode(header, input.data(), decoded)) return SmCodecStatus::Failed;
        const SmRawAudioFormat frameFormat{decoded.channels, decoded.samplingRate, 16};
        // A change of channels or rate within a packet fails, because the output block carries a
        // single format.
        if ((format.IsComplete() && format != frameFormat) || !Write(decoded.pcm, output)) return SmCodecStatus::Failed;
        format = frameFormat;
        input = input.subspan(header.size);
    }
}

SmAudioEncoderSettings SetupMp3UMCEncodeParameters(const CmMPEG1AudioEncoderParameters& parameters) {
    const SmAudioCoding coding = parameters.GetLayer() == 1 ? SmAudioCoding::MPEGLayer1 : SmAudioCoding::MPEGLayer2;
    // Any layer other than 1 is tested here as layer 2, so layer 3 at a valid rate passes this
    // test and is refused by the next one.
    if (!IsEncodable(coding, /*channels=*/1, parameters.GetSamplingRate()))
        NM_THROW(CmAudioEncoderError,
                 "The MPEG-1 audio encoder only supports 32000, 441000 and 48000 input sample frequencies",
                 CmAudioEncoderError::Initialize);
    if (!IsLayer(parameters.GetLayer()))
        NM_THROW(CmAudioEncoderError, "The MPEG-1 audio encoder only supports layer 1 and layer 2 encoding",
                 CmAudioEncoderError::Initialize);
    return {coding, parameters.GetChannels(), parameters.GetSamplingRate(), parameters.GetBitRate()};
}

SmFrameSizes CmUMCWrappedMPEG1AudioEncoder::Open(const CmGenericAudioEncodeParameters& parameters) {
    if (parameters.GetBitsPerSample() != 16) return {};
    mEngine = ImAudioEncodingEngine::Open(mSettings);
    if (!mEngine) return {};
    constexpr std::size_t largestPadding = 4;
    // The sizes must cover the largest frame. Layer 2 with 192000 bit/s at 44100 Hz gives 144 *
    // 192000 / 44100 = 626 bytes, rounded down, and 630 with the padding.
    const std::size_t bitRate =
        ChooseBitRate(mSettings.coding, mSettings.channels, mSettings.samplingRate, mSettings.bitRate);
    return {.pcm = mSettings.GetPcmFrameSize(),
            .coded = GetSamplesPerFrame(mSettings.coding) / 8 * bitRate / mSettings.samplingRate + largestPadding};
}

SmCodecStatus CmUMCWrappedMPEG1AudioEncoder::EncodeFrame(const std::uint8_t* pcm, std::size_t frames,
                                                         CmCodecOutput& output) {
    for (std::size_t i = 0; i < frames; ++i) {
        if (mEngine && mEngine->Encode(pcm + i * mSettings.GetPcmFrameSize(), mFrame) && Write(mFrame, output))
            continue;
        // A new engine drops whatever state the failed one held, so the next call starts afresh.
        // If it cannot be opened, the null test above makes that call fail too.
        mEngine = ImAudioEncodingEngine::Open(mSettings);
        return SmCodecStatus::Failed;
    }
    return SmCodecStatus::Success;
}

}  // namespace NmMediaProcessing
