/*
 * Decodes AAC packets to PCM through an Intel Media SDK session. The first packet's header sets up
 * the session and sizes the one frame buffer that all later decoding reuses. GetFrame then decodes
 * a packet frame by frame and appends each result to the output. The format of the latest frame is
 * remembered, so that a packet without a complete frame can still give an empty output a format.
 */
#include "MediaProcessing/AudioCodecAAC/MediaSDKAACAudioDecoder.h"

#include <algorithm>

namespace NmMediaProcessing {
namespace {

void CheckSetUp(mfxStatus status, const char* message) {
    if (status != MFX_ERR_NONE) NM_THROW(CmAudioDecoderError, message, CmAudioDecoderError::Initialize);
}

}  // namespace

// The header fills the parameters on which the size query and the decoder's start depend, so the
// order matters. The flag is set last: if a step throws, the next packet tries the whole setup
// again.
void CmMediaSDKAACDecoder::Initialize(const mfxBitstream& stream) {
    mfxAudioParam parameters{};
    parameters.mfx.CodecId = MFX_CODEC_AAC;
    mfxAudioAllocRequest sizes{};
    CheckSetUp(mSession.DecodeHeader(stream, parameters), "Intel Media SDK failed to decode header.");
    CheckSetUp(mSession.QueryDecoderIOSize(parameters, sizes), "Intel Media SDK failed to calculate IO buffer sizes.");
    mFrameData.reset(new std::uint8_t[sizes.SuggestedOutputSize]);
    mFrame.Data = mFrameData.get();
    mFrame.MaxLength = sizes.SuggestedOutputSize;
    CheckSetUp(mSession.InitDecoder(parameters), "Intel Media SDK failed to Initialize audio decoder.");
    mFormat = {std::max<std::uint64_t>(parameters.mfx.NumChannel, 1), parameters.mfx.SampleFrequency,
               parameters.mfx.BitPerSample};
    mInitialized = true;
}

void CmMediaSDKAACDecoder::ResetDecoder() {
    if (mInitialized) CheckSetUp(mSession.ResetDecoder(), "Intel Media SDK failed to reset decoder.");
}

bool CmMediaSDKAACDecoder::GetFrame(const CmGenericAudioStreamDataPacket& packet, CmRawAudioData& output) {
    mfxBitstream stream{};
    stream.Data = packet.GetPayload();
    stream.DataLength = stream.MaxLength = static_cast<mfxU32>(packet.GetPayloadLength());
    if (!mInitialized) Initialize(stream);

    // Here produced counts the bytes that earlier frames of this packet gave, so it is zero while
    // the first one is checked.
    for (std::uint64_t produced = 0; stream.DataLength != 0; produced += mFrame.DataLength) {
        const mfxStatus status = mSession.DecodeFrame(stream, mFrame);
        // The rest of the packet holds no complete frame. It is dropped, and the reset keeps it
        // from running into the next packet.
        if (status == MFX_ERR_MORE_DATA) {
            ResetDecoder();
            if (output.IsEmpty()) output.SetFormat(mFormat);
            break;
        }
        const SmRawAudioFormat format{mFrame.NumChannels, mFrame.SampleFrequency, mFrame.BitPerSample};
        // The format may change between packets but not within one, because SetFormat below
        // applies to the output as a whole. The size is checked before appending, so the last
        // accepted frame may carry the total past LargestOutput.
        if (status != MFX_ERR_NONE || (produced != 0 && format != mFormat) || produced >= LargestOutput)
            NM_THROW(CmAudioDecoderError, "Intel Media SDK failed to decode a frame.", CmAudioDecoderError::Decode);
        mFormat = format;
        output.Append(mFrame.Data, mFrame.DataLength);
        output.SetFormat(format);
    }
    return false;
}

}  // namespace NmMediaProcessing
