/*
 * Runs each block through a chain of steps: samples become 16 bits wide, channels are split or
 * averaged, each target channel passes its own rate resampler, the channels are joined again, and
 * the target precision is applied. Steps that a block does not need are skipped by passing on a
 * reference to the earlier result. Intermediate results stay in member buffers, and the caller's
 * output is written last, so a refused block leaves it alone. The rate resamplers carry samples
 * from one call to the next, which makes the order of the blocks matter.
 */
#include "MediaProcessing/RawAudio/GenericAudioResampler.h"

#include <algorithm>

#include "MediaProcessing/RawAudio/Samples.h"

namespace NmMediaProcessing {
namespace {

constexpr std::uint64_t WorkingBits = 16, LowestRate = 2800, HighestRate = 192000;  // For both sides.

void RequireOfTarget(bool condition, const char* message) {
    if (!condition) NM_THROW(CmAudioResamplerError, message, CmAudioResamplerError::InvalidTarget);
}

void RequireOfInput(bool condition, const char* message) {
    if (!condition) NM_THROW(CmAudioResamplerError, message, CmAudioResamplerError::InvalidInput);
}

// Makes the block hold that many uninitialized samples of the format, and returns them.
std::uint8_t* Prepare(CmRawAudioData& block, const SmRawAudioFormat& format, std::uint64_t sampleCount) {
    block.Clear();
    // The format must be set before the size is computed, because the block derives the byte count
    // from its own format.
    block.SetFormat(format);
    const std::uint64_t size = block.GetByteCountForSamples(sampleCount);
    block.EnsureFreeSpace(size);
    block.SetSize(size);
    return block.GetData();
}

// Divides by 256, rounding ties to even.
int Narrow24To16(const std::uint8_t* sample) {
    // The bytes are little-endian. Just the top byte carries the sign, and it is multiplied
    // because it may be negative.
    const int value = static_cast<std::int8_t>(sample[2]) * 65536 + (sample[1] << 8 | sample[0]);
    // The added bit is the lowest bit of the truncated result, which sends ties to the even
    // neighbour: 384 (1.5) gives 512 >> 8 = 2, and 640 (2.5) gives 767 >> 8 = 2. The largest
    // value, 8388607, would round up to 32768, hence the limit. The lowest gives exactly -32768.
    return std::min((value + 127 + (value >> 8 & 1)) >> 8, INT16_MAX);
}

// Returns the source if it has that precision already, and otherwise `converted`.
const CmRawAudioData& ChangeSamplePrecision(const CmRawAudioData& source, std::uint64_t bits,
                                            CmRawAudioData& converted) {
    const std::uint64_t sourceBits = source.GetBitsPerSample();
    if (sourceBits == bits) return source;
    const auto isKnown = [](std::uint64_t value) { return value == 8 || value == 16 || value == 24; };
    RequireOfInput(isKnown(bits), "Only supports changing sample precision to 8, 16 or 24 bits per sample");
    RequireOfInput(isKnown(sourceBits), "Only supports changing sample precision from 8, 16 or 24 bits per sample");
    // This leaves 8 to 16, 24 to 16 and 16 to 8 bits. The loops below rely on it, since their last
    // branch takes the source to have 24 bits.
    RequireOfInput(bits == WorkingBits || (bits == 8 && sourceBits == WorkingBits),
                   "Illegal or unsupported resampling input or target bits per sample!");

    const std::size_t count = source.GetChannels() * source.GetSampleCount();
    const std::uint8_t* const from = source.GetData();
    std::uint8_t* const to =
        Prepare(converted, {source.GetChannels(), source.GetSamplingRate(), bits}, source.GetSampleCount());
    // Between 8 and 16 bits the whole range is scaled, by 65535 / 255 = 257.
    if (bits == 8) {
        // Adding 128, half of 257, rounds to the nearest step: -32768 gives 0, 0 gives 32896 / 257
        // = 128, and 32767 gives 65663 / 257 = 255.
        for (std::size_t i = 0; i < count; ++i)
            to[i] = static_cast<std::uint8_t>((LoadSample(from, i) + 32768 + 128) / 257);
    } else if (sourceBits == 8) {
        // Unsigned 0 becomes -32768, 128 becomes 128 and 255 becomes 32767. Converting back to 8
        // bits restores the original value.
        for (std::size_t i = 0; i < count; ++i) StoreSample(to, i, from[i] * 257 - 32768);
    } else {
        for (std::size_t i = 0; i < count; ++i) StoreSample(to, i, Narrow24To16(from + 3 * i));
    }
    return converted;
}

}  // namespace

CmGenericAudioResampler::CmGenericAudioResampler(std::uint64_t channels, std::uint64_t samplingRate,
                                                 std::uint64_t bitsPerSample)
    : mTarget{channels, samplingRate, bitsPerSample} {
    RequireOfTarget(channels != 0, "Cannot resample to 0 channels!");
    RequireOfTarget(samplingRate != 0, "Cannot resample to a sampling rate of 0!");
    RequireOfTarget(samplingRate <= HighestRate, "Cannot resample to a sampling rate above 192kHz!");
    RequireOfTarget(samplingRate >= LowestRate, "Cannot resample to a sampling rate below 2800Hz!");
    RequireOfTarget(bitsPerSample != 0, "Cannot resample to 0 bit sample precision!");
    // Each resampler contains a work array of 2304 floats, so growing the vector step by step
    // would copy a lot.
    mRateResamplers.reserve(channels);
    // Equal input and output rates leave a resampler idle until a block with another rate arrives.
    for (std::uint64_t i = 0; i < channels; ++i) mRateResamplers.emplace_back(samplingRate, samplingRate);
    mTargetChannels.resize(channels);
}

bool CmGenericAudioResampler::NeedsResampling(const CmRawAudioData& block) const {
    // The first resampler can speak for the others because each block is fed to all of them or to
    // none.
    return block.GetFormat() != mTarget || !mRateResamplers.front().IsIdle();
}

void CmGenericAudioResampler::Reset() {
    // Setting a rate clears the history even if the rate is the same, and equal rates let the next
    // block in the target format pass unchanged.
    for (CmGenericRateResampler& resampler : mRateResamplers) resampler.SetInputRate(mTarget.samplingRate);
}

void CmGenericAudioResampler::Resample(const CmRawAudioData& input, CmRawAudioData& output) {
    RequireOfInput(input.GetFormat().IsComplete(), "Error resampling data. The input contains an illegal value");
    // This also keeps the division below away from zero. The widest ratio, 192000 / 2800, is about
    // 68.6 and so within the LargestRatio of the rate resamplers.
    RequireOfInput(input.GetSamplingRate() >= LowestRate && input.GetSamplingRate() <= HighestRate,
                   "Only supports resampling from 2800Hz to 192kHz");
    // Counted here, because a low rate and many target channels multiply the size of the input.
    const std::uint64_t sampleBytes = mTarget.channels * BytesPerSample16;
    // The size is that of the 16-bit intermediate result. 80000 samples at 8000 Hz become 480000
    // at 48000 Hz, which for two channels must not exceed the limit divided by 4.
    RequireOfInput(
        input.GetSampleCount() * mTarget.samplingRate / input.GetSamplingRate() <= MostBytesOfOnePacket / sampleBytes,
        "The input is too long to be resampled at once");
    const CmRawAudioData& working = ChangeSamplePrecision(input, WorkingBits, mWorking);

    // Starting from the input and not from the 16-bit copy lets a block whose precision alone
    // differs, or nothing at all, skip the detour. A 24-bit block for a 24-bit target keeps its
    // low bits.
    const CmRawAudioData* result = &input;
    if (input.GetChannels() != mTarget.channels) {
        ResampleMonoToChannels(working);
        result = &InterleaveChannels();
    } else if (input.GetSamplingRate() != mTarget.samplingRate || !mRateResamplers.front().IsIdle()) {
        ResampleChannels(working);
        result = &InterleaveChannels();
    }
    result = &ChangeSamplePrecision(*result, mTarget.bitsPerSample, mResult);
    // This happens if input and output are the same block and nothing had to be converted.
    // Clearing it would destroy the result.
    if (result == &output) return;
    output.Clear();
    output.SetFormat(mTarget);
    output.Concatenate(*result);
}

void CmGenericAudioResampler::DeinterleaveChannels(const CmRawAudioData& input) {
    const std::size_t channels = input.GetChannels(), count = input.GetSampleCount();
    const std::uint8_t* const from = input.GetData();
    // The size must match this input exactly, because the mixer averages all entries and a channel
    // left from an earlier block would be mixed in.
    mInputChannels.resize(channels);
    for (std::size_t channel = 0; channel < channels; ++channel) {
        CmSharedRawAudio& block = mInputChannels[channel];
        if (!block) block = CmSharedRawAudio::Make();
        std::uint8_t* const to = Prepare(*block, {1, input.GetSamplingRate(), WorkingBits}, count);
        // In stereo, sample 3 of channel 1 is at index 3 * 2 + 1 = 7.
        for (std::size_t i = 0; i < count; ++i) StoreSample(to, i, LoadSample(from, i * channels + channel));
    }
}

void CmGenericAudioResampler::ResampleChannels(const CmRawAudioData& input) {
    // Precondition: the input has as many channels as the target. A single channel needs no
    // splitting.
    if (input.GetChannels() == 1) return mRateResamplers.front().ChangeRate(input, mTargetChannels.front());
    DeinterleaveChannels(input);
    for (std::size_t channel = 0; channel < mTarget.channels; ++channel)
        mRateResamplers[channel].ChangeRate(*mInputChannels[channel], mTargetChannels[channel]);
}

void CmGenericAudioResampler::ResampleMonoToChannels(const CmRawAudioData& input) {
    if (input.GetChannels() != 1) {
        DeinterleaveChannels(input);
        mMixer.Mix(mInputChannels, mMono);
    }
    const CmRawAudioData& mono = input.GetChannels() == 1 ? input : mMono;
    // Each channel is converted separately although the source is the same, because the resamplers
    // may still hold different samples from earlier blocks with separate channels.
    for (std::size_t channel = 0; channel < mTarget.channels; ++channel) {
        CmRawAudioData& converted = mTargetChannels[channel];
        if (mono.GetSamplingRate() != mTarget.samplingRate) {
            mRateResamplers[channel].ChangeRate(mono, converted);
        } else {
            // An empty block releases what is still held from an earlier rate.
            mRateResamplers[channel].ChangeRate(CmRawAudioData(mono.GetFormat()), converted);
            converted.Append(mono.GetData(), mono.GetSampleCount() * BytesPerSample16);
        }
    }
}

const CmRawAudioData& CmGenericAudioResampler::InterleaveChannels() {
    const CmRawAudioData& first = mTargetChannels.front();
    const std::size_t channels = mTarget.channels, count = first.GetSampleCount();
    if (channels == 1) return first;
    std::uint8_t* const to = Prepare(mJoined, {channels, mTarget.samplingRate, WorkingBits}, count);
    for (std::size_t channel = 0; channel < channels; ++channel) {
        // The loop below reads as many samples from each channel as the first one has, so a
        // shorter channel would be overrun.
        RequireOfInput(mTargetChannels[channel].GetSize() == first.GetSize(), "Input data is of different types");
        const std::uint8_t* const from = mTargetChannels[channel].GetData();
        for (std::size_t i = 0; i < count; ++i) StoreSample(to, i * channels + channel, LoadSample(from, i));
    }
    return mJoined;
}

}  // namespace NmMediaProcessing
