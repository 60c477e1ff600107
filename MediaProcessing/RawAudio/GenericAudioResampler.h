// Converts a stream of raw audio blocks of any format into one target format.
//
// Channels are kept apart if their number stays the same. Otherwise they are averaged into one channel, which is
// copied to every target channel. A change of rate lowers the level to 0.98 and holds back 129 input samples; an empty
// block releases them. The input may have 8, 16 or 24 bits, and conversions produce 8 or 16 bits.
//
// Not thread-safe. Failures: CmAudioResamplerError, which leaves the output unchanged.
#pragma once

#include <cstdint>
#include <vector>

#include "MediaProcessing/Error/MediaProcessingError.h"
#include "MediaProcessing/RawAudio/GenericAudioMixer.h"
#include "MediaProcessing/RawAudio/GenericRateResampler.h"
#include "MediaProcessing/RawAudio/RawAudioData.h"

namespace NmMediaProcessing {

class CmGenericAudioResampler {
public:
    // The rate must be from 2800 to 192000 Hz.
    CmGenericAudioResampler(std::uint64_t channels, std::uint64_t samplingRate, std::uint64_t bitsPerSample);
    virtual ~CmGenericAudioResampler() = default;
    CmGenericAudioResampler(const CmGenericAudioResampler&) = delete;
    CmGenericAudioResampler& operator=(const CmGenericAudioResampler&) = delete;

    // Replaces the format and content of the output. The input's rate has the same limits as the target's, and the
    // output has at most MostBytesOfOnePacket.
    void Resample(const CmRawAudioData& input, CmRawAudioData& output);
    // Returns true if the block is not in the target format, or if held samples must come out before it.
    bool NeedsResampling(const CmRawAudioData& block) const;
    // Drops the held samples.
    void Reset();

private:
    void DeinterleaveChannels(const CmRawAudioData& input);
    void ResampleChannels(const CmRawAudioData& input);
    void ResampleMonoToChannels(const CmRawAudioData& input);
    const CmRawAudioData& InterleaveChannels();

    const SmRawAudioFormat mTarget;
    CmGenericAudioMixer mMixer;
    std::vector<CmGenericRateResampler> mRateResamplers;  // One for each target channel. They run in lockstep.

    // The results of the steps. They are members so that their buffers are reused.
    CmRawAudioData mWorking, mMono, mJoined, mResult;
    std::vector<CmSharedRawAudio> mInputChannels;
    std::vector<CmRawAudioData> mTargetChannels;
};

}  // namespace NmMediaProcessing
