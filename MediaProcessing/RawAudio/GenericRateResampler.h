// Converts the sampling rate of one channel of 16-bit audio, block after block.
//
// The output lags behind by 129 input samples, so a short first block gives no output. An empty block or a change of
// the input rate releases those samples. The output does not depend on how the input is cut into blocks.
//
// Not thread-safe. Failures: CmAudioResamplerError, which leaves the resampler and the output unchanged.
#pragma once

#include <array>
#include <cstdint>
#include <memory>

#include "MediaProcessing/RawAudio/PolyphaseFilter.h"
#include "MediaProcessing/RawAudio/RawAudioData.h"

namespace NmMediaProcessing {

class CmGenericRateResampler {
public:
    static constexpr std::size_t HeldSamples = 129;
    // Rates that are further apart are refused, because a small packet could otherwise produce gigabytes.
    static constexpr std::uint64_t LargestRatio = 128;

    CmGenericRateResampler(std::uint64_t inputRate, std::uint64_t outputRate);
    virtual ~CmGenericRateResampler() = default;

    // Replaces the output, which must be another block. While the resampler is idle, a block that already has the
    // output rate is copied unchanged.
    void ChangeRate(const CmRawAudioData& input, CmRawAudioData& output);
    // Drops the held samples.
    void SetInputRate(std::uint64_t rate);
    // Returns true if no samples are held.
    bool IsIdle() const { return mIdle; }

private:
    // Long blocks are filtered in slices, so that the work array has a fixed size.
    static constexpr std::size_t SliceLength = 2048;

    // These append to the output.
    void ResampleRate(const CmRawAudioData& input, CmRawAudioData& output);
    void Flush(CmRawAudioData& output);
    void Filter(CmRawAudioData& output);

    std::uint64_t mInputRate = 0;
    const std::uint64_t mOutputRate;
    std::shared_ptr<const CmPolyphaseFilter> mFilter;  // Null until the first samples at this input rate arrive.
    bool mIdle = true;
    SmFilterPosition mPosition;  // Where the next output sample lies in mSamples.
    std::size_t mCount = 0;      // The number of valid entries in mSamples.
    std::array<float, CmPolyphaseFilter::SamplesBefore + HeldSamples + SliceLength> mSamples;
};

}  // namespace NmMediaProcessing
