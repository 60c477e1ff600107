// Converts audio stream packets of any supported codec and format into packets of one codec and format, by decoding,
// resampling and encoding. Audio that does not fill a frame yet waits for the next packet.
//
// Not thread-safe. Failures: CmAudioTranscoderError, whose cause is the error of the step that failed. The transcoder
// can be used again afterwards.
#pragma once

#include "MediaProcessing/Error/MediaProcessingError.h"
#include "MediaProcessing/GenericAudio/GenericAudioDecoder.h"
#include "MediaProcessing/GenericAudio/GenericAudioEncoder.h"
#include "MediaProcessing/RawAudio/AudioParameters.h"
#include "MediaProcessing/RawAudio/GenericAudioResampler.h"

namespace NmMediaProcessing {

class CmGenericAudioTranscoder : public NmError::CmLastError<CmAudioTranscoderError> {
public:
    // Throws CmAudioResamplerError (InvalidTarget) if the parameters have an unusable format.
    explicit CmGenericAudioTranscoder(const CmGenericAudioEncodeParameters& parameters);

    // Both packets must be CmGenericAudioStreamDataPacket objects, and not the same one. The output is empty if nothing
    // was produced. If `more` is true, call again: that call ignores its input and encodes what is left. `more` is
    // never true if the parameters set no limit on a packet.
    void Transcode(const CmGenericByteData& input, CmGenericByteData& output, bool& more);
    // Drops all held audio, and restarts the numbers and times of the output.
    void Reset();

private:
    void TakeInput(const CmGenericByteData& input);
    // Returns true if pending audio is left.
    bool EncodePending(CmGenericByteData& output);

    CmGenericAudioDecoder mDecoder;
    CmGenericAudioEncoder mEncoder;
    CmGenericAudioResampler mResampler;
    const bool mEncodeUntilDone;
    bool mNeedsInput = true;
    CmRawAudioData mDecoded, mResampled;  // These are members so that their buffers are reused.
    CmRawAudioData mPending;              // Audio in the target format that has not been encoded yet.
};

}  // namespace NmMediaProcessing
