/*
 * Each call runs up to two steps: TakeInput decodes a packet, resamples it if needed and appends
 * it to mPending, and EncodePending takes one packet's worth from the front. mNeedsInput links the
 * calls: while it is false, the first step is skipped and the input ignored. Errors of the inner
 * steps are wrapped, with the cause nested.
 */
#include "MediaProcessing/GenericAudio/GenericAudioTranscoder.h"

namespace NmMediaProcessing {

// mPending gets the target format at once, because the encoder is created from the format of its
// input.
CmGenericAudioTranscoder::CmGenericAudioTranscoder(const CmGenericAudioEncodeParameters& parameters)
    : mEncoder(parameters),
      mResampler(parameters.GetChannels(), parameters.GetSamplingRate(), parameters.GetBitsPerSample()),
      mEncodeUntilDone(parameters.GetOutputBufferSize() == 0 && parameters.GetFrameDuration().GetMilliseconds() <= 0),
      mPending(parameters.GetFormat()) {}

void CmGenericAudioTranscoder::Transcode(const CmGenericByteData& input, CmGenericByteData& output, bool& more) {
    more = false;
    // The encoder leaves the packet alone when it has no output, so old content would look like a
    // new packet.
    output.Clear();
    if (mNeedsInput) TakeInput(input);
    // Without limits, one call encodes every whole frame, so what is left has to wait for more input.
    more = EncodePending(output) && !mEncodeUntilDone;
    mNeedsInput = !more;
}

void CmGenericAudioTranscoder::Reset() {
    mDecoder.Reset();
    mResampler.Reset();
    mEncoder.Reset();
    mPending.Clear();
    // Otherwise the next packet would be ignored after a Reset between two calls.
    mNeedsInput = true;
}

void CmGenericAudioTranscoder::TakeInput(const CmGenericByteData& input) {
    try {
        bool more = false;
        // Decode appends, so the previous packet would be delivered again.
        mDecoded.Clear();
        mDecoder.Decode(input, mDecoded, more);
        if (more)
            NM_THROW(CmAudioTranscoderError,
                     "Error transcoding audio data. Given input data could not be decoded entirely!",
                     CmAudioTranscoderError::Decode);
        const bool resample = mResampler.NeedsResampling(mDecoded);
        if (resample) mResampler.Resample(mDecoded, mResampled);
        // Encoding consumes from the front; this frees that space before more is added.
        mPending.Compact();
        mPending.Concatenate(resample ? mResampled : mDecoded);
    } catch (const CmAudioDecoderError& error) {
        NM_THROW(CmAudioTranscoderError, "Error transcoding audio data. Given input data could not be decoded!",
                 CmAudioTranscoderError::Decode, error);
    } catch (const CmAudioResamplerError& error) {
        NM_THROW(CmAudioTranscoderError,
                 "Error transcoding audio data. Could not resample audio data as expected by encoder!",
                 CmAudioTranscoderError::Resample, error);
    }
}

bool CmGenericAudioTranscoder::EncodePending(CmGenericByteData& output) {
    try {
        bool more = false;
        // Asking first turns too little audio into a normal wait instead of a NotEnoughData error.
        if (mEncoder.HasEnoughData(mPending)) mEncoder.Encode(&mPending, output, more);
        return more;
    } catch (const CmAudioEncoderError& error) {
        // An encoder that cannot start never will, so keeping the audio would only fill the memory.
        if (error.GetErrorCode() == CmAudioEncoderError::Initialize) mPending.Clear();
        NM_THROW(CmAudioTranscoderError, "Error transcoding audio data. Encoding failed!",
                 CmAudioTranscoderError::Encode, error);
    }
}

}  // namespace NmMediaProcessing
