/*
 * Cuts raw input into packets of whole frames. Init must succeed first, as it gets the frame sizes
 * from Open; GetFrame then picks a frame count, encodes into a reused buffer and removes the
 * encoded input.
 */
#include "MediaProcessing/AudioCodecs/UMCEncoder.h"

#include <algorithm>

namespace NmMediaProcessing {

SmCodecStatus CmUMCEncoder::Init(const CmGenericAudioEncodeParameters& parameters) {
    mSizes = Open(parameters);
    return mSizes.pcm != 0 ? SmCodecStatus::Success : SmCodecStatus::Refused;
}

SmEncodedAudio CmUMCEncoder::GetFrame(CmRawAudioData& input, const CmGenericAudioEncodeParameters& parameters) {
    if (mSizes.pcm == 0) NM_THROW(CmAudioEncoderError, "Error encoding frame!", CmAudioEncoderError::Encode);
    std::uint64_t frames = input.GetSize() / mSizes.pcm;
    if (frames == 0)
        NM_THROW(CmAudioEncoderError, "Error encoding frame. There is not enough data!",
                 CmAudioEncoderError::NotEnoughData);
    // A limit below one frame would stall the stream for good, so one frame is always allowed.
    const auto limitTo = [&](std::uint64_t limit) { frames = std::clamp<std::uint64_t>(limit, 1, frames); };
    // Each limit can only lower the count. With 16-bit mono PCM at 8000 Hz, 20 ms are 320 bytes or
    // 160 frames, and an output limit of 200 bytes lowers this to 100.
    if (parameters.GetFrameDuration().GetMilliseconds() > 0)
        limitTo(input.GetByteCountForDuration(parameters.GetFrameDuration()) / mSizes.pcm);
    if (parameters.GetOutputBufferSize() != 0) limitTo(parameters.GetOutputBufferSize() / mSizes.coded);

    // The buffer only grows, and the returned payload points into it, so the next call may
    // overwrite that payload.
    mPayload.resize(std::max(mPayload.size(), frames * mSizes.coded));
    CmCodecOutput room(mPayload);
    if (EncodeFrame(input.GetData(), frames, room) != SmCodecStatus::Success)
        NM_THROW(CmAudioEncoderError, "Error encoding frame!", CmAudioEncoderError::Encode);

    const std::uint64_t consumed = frames * mSizes.pcm;
    input.SkipBytes(consumed);
    // The room left is subtracted because coded frames may be smaller than their stated size. The
    // sample count is per channel: 4608 bytes of 16-bit stereo are 1152.
    return {.payload = std::span(mPayload).first(mPayload.size() - room.size()),
            .sampleCount = consumed * 8 / parameters.GetBitsPerSample() / parameters.GetChannels(),
            .more = !input.IsEmpty()};
}

}  // namespace NmMediaProcessing
