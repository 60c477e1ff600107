/*
 * Keeps a sliding window of float samples in mSamples and runs the shared polyphase filter over
 * it. ResampleRate appends input in slices, and Filter produces the output whose following samples
 * are already present, then moves the window down. Between calls mPosition.sample is therefore
 * 127, with the filter's history before it. Flush pushes the last samples out with zeros and
 * returns to the idle state.
 */
#include "MediaProcessing/RawAudio/GenericRateResampler.h"

#include <algorithm>

#include "MediaProcessing/Error/MediaProcessingError.h"
#include "MediaProcessing/RawAudio/Samples.h"
#include "Primitives/IPP/IPP.h"

namespace NmMediaProcessing {
namespace {

void CheckRates(std::uint64_t inputRate, std::uint64_t outputRate) {
    const auto [lower, higher] = std::minmax(inputRate, outputRate);
    // The limit of 32 bits is tested first, so that the product with LargestRatio cannot overflow
    // 64 bits.
    if (lower == 0 || higher > UINT32_MAX || higher > lower * CmGenericRateResampler::LargestRatio)
        NM_THROW(CmAudioResamplerError, "Failed to pre-initialize resampling state",
                 CmAudioResamplerError::InitializeFilter);
}

}  // namespace

CmGenericRateResampler::CmGenericRateResampler(std::uint64_t inputRate, std::uint64_t outputRate)
    : mOutputRate(outputRate) {
    CmAutoInitializeIPP::EnsureInitialized();
    SetInputRate(inputRate);
}

void CmGenericRateResampler::SetInputRate(std::uint64_t rate) {
    CheckRates(rate, mOutputRate);
    // An unchanged rate keeps the filter, so a reset or flush does not look it up again.
    if (rate != mInputRate) mFilter.reset();
    mInputRate = rate;
    mIdle = true;
    mCount = CmPolyphaseFilter::SamplesBefore;
    // The 127 zeros below serve as history for the first input sample, which will be stored at
    // index 127.
    mPosition = {mCount, 0};
    std::fill_n(mSamples.begin(), mCount, 0.0f);
}

void CmGenericRateResampler::ChangeRate(const CmRawAudioData& input, CmRawAudioData& output) {
    const std::uint64_t rate = input.GetSamplingRate();
    if (rate == mOutputRate && mIdle) {
        output = input;
        return;
    }
    if (input.GetBitsPerSample() != 16 || rate == 0)
        NM_THROW(CmAudioResamplerError, "Input samples must be 16 bit signed", CmAudioResamplerError::InvalidInput);
    if (input.GetChannels() != 1)
        NM_THROW(CmAudioResamplerError, "The input must be mono", CmAudioResamplerError::InvalidInput);
    const bool hasSamples = input.GetSampleCount() != 0;
    // The new rate is checked before Flush, because a failure after it would have lost the held
    // samples.
    if (hasSamples) CheckRates(rate, mOutputRate);

    output.Clear();
    output.SetFormat({1, mOutputRate, 16});
    // The held samples belong to the old rate, so they must come out before ResampleRate switches
    // to the new one and clears them.
    if (!mIdle && (!hasSamples || rate != mInputRate)) Flush(output);
    if (hasSamples) ResampleRate(input, output);
}

void CmGenericRateResampler::ResampleRate(const CmRawAudioData& input, CmRawAudioData& output) {
    if (input.GetSamplingRate() != mInputRate) SetInputRate(input.GetSamplingRate());
    if (!mFilter) mFilter = CmPolyphaseFilter::Get(mInputRate, mOutputRate);
    mIdle = false;
    const std::uint8_t* const samples = input.GetData();
    for (std::size_t done = 0, total = input.GetSampleCount(); done < total;) {
        // At most 127 + 129 = 256 entries remain after Filter, so at least 2048 are free here and
        // the loop makes progress.
        const std::size_t count = std::min(total - done, mSamples.size() - mCount);
        float* const slice = mSamples.data() + mCount;
        for (std::size_t i = 0; i < count; ++i) slice[i] = LoadSample(samples, done + i);
        mCount += count;
        done += count;
        Filter(output);
    }
}

void CmGenericRateResampler::Flush(CmRawAudioData& output) {
    // Filter stops 129 samples before the end of the window. With as many zeros appended, that end
    // falls right behind the last real sample.
    std::fill_n(mSamples.begin() + mCount, HeldSamples, 0.0f);
    mCount += HeldSamples;
    Filter(output);
    SetInputRate(mInputRate);
}

void CmGenericRateResampler::Filter(CmRawAudioData& output) {
    // After a reset, 129 input samples make mCount 256 and give no output yet; the 130th does.
    if (mPosition.sample + HeldSamples >= mCount) return;
    const std::size_t end = mCount - HeldSamples;
    // The added 1 covers the rounded-down division. From 44100 to 48000 Hz, 147 samples reserve
    // 160 + 1 output samples.
    output.EnsureFreeSpace(((end - mPosition.sample) * mOutputRate / mInputRate + 1) * BytesPerSample16);
    const std::size_t produced = mFilter->Run(mSamples.data(), end, mPosition, output.GetData() + output.GetSize());
    output.SetSize(output.GetSize() + produced * BytesPerSample16);

    // One step is at most LargestRatio samples, so the position is still within the held samples.
    static_assert(LargestRatio < HeldSamples);
    // The 127 samples before the position are kept as history for the next output sample.
    const std::size_t used = mPosition.sample - CmPolyphaseFilter::SamplesBefore;
    std::copy(mSamples.begin() + used, mSamples.begin() + mCount, mSamples.begin());
    mCount -= used;
    mPosition.sample -= used;
}

}  // namespace NmMediaProcessing
