// Makes and measures 16-bit test signals.
#pragma once

#include <cmath>
#include <cstdint>
#include <numbers>
#include <span>
#include <vector>

#include "MediaProcessing/RawAudio/RawAudioData.h"
#include "MediaProcessing/RawAudio/Samples.h"

namespace NmMediaProcessing {

using Samples = std::vector<std::int16_t>;

inline CmRawAudioData MakeBlock(std::span<const std::int16_t> samples, std::uint64_t rate, std::uint64_t channels = 1) {
    CmRawAudioData block(channels, rate, 16, samples.size_bytes());
    // The capacity given above matches, so the size is not cut. The loop then fills the bytes in.
    block.SetSize(samples.size_bytes());
    for (std::size_t i = 0; i < samples.size(); ++i) StoreSample(block.GetData(), i, samples[i]);
    return block;
}

inline Samples ToSamples(const void* bytes, std::size_t size) {
    // An odd last byte is dropped.
    Samples samples(size / 2);
    for (std::size_t i = 0; i < samples.size(); ++i)
        samples[i] = LoadSample(static_cast<const std::uint8_t*>(bytes), i);
    return samples;
}
inline Samples ToSamples(const CmRawAudioData& block) { return ToSamples(block.GetData(), block.GetSize()); }

// Channel k has k + 1 times the frequency.
inline Samples MakeTone(double frequency, double rate, std::size_t count, double amplitude, std::size_t channels = 1) {
    // The samples are interleaved: the inner loop writes one sample for each channel. The
    // amplitude must not exceed 32767, or the cast changes the value.
    Samples samples;
    for (std::size_t i = 0; i < count; ++i)
        for (std::size_t k = 1; k <= channels; ++k)
            samples.push_back(static_cast<std::int16_t>(
                std::lround(amplitude * std::sin(2 * std::numbers::pi * frequency * k * i / rate))));
    return samples;
}

struct SmToneFit {
    double amplitude;
    double signalToNoise;  // In decibels.
};

// Fits a sine of that frequency to one channel by least squares, leaving out `margin` samples at each end.
inline SmToneFit FitTone(const Samples& samples, double frequency, double rate, std::size_t margin,
                         std::size_t channel = 0, std::size_t channels = 1) {
    const double step = 2 * std::numbers::pi * frequency / rate;
    const std::size_t count = samples.size() / channels;
    double ss = 0, cc = 0, sc = 0, xs = 0, xc = 0, xx = 0;
    // Adding the margin to i, not subtracting it from count, keeps the unsigned arithmetic from
    // wrapping when the signal is shorter than the margin.
    for (std::size_t i = margin; i + margin < count; ++i) {
        const double s = std::sin(step * i), c = std::cos(step * i), x = samples[i * channels + channel];
        ss += s * s, cc += c * c, sc += s * c, xs += x * s, xc += x * c, xx += x * x;
    }
    // Solves a * ss + b * sc = xs and a * sc + b * cc = xc for the sine part a and the cosine part
    // b. With no samples in range, this is 0 / 0 and the result is not a number.
    const double a = (xs * cc - xc * sc) / (ss * cc - sc * sc), b = (xc * ss - xs * sc) / (ss * cc - sc * sc);
    // The energy of the fitted tone. What remains of xx is noise.
    const double signal = a * xs + b * xc;
    // Joining both parts makes the amplitude independent of the phase. Rounding can push a tiny
    // remainder below 0, hence the absolute value.
    return {std::hypot(a, b), 10 * std::log10(signal / std::abs(xx - signal))};
}

}  // namespace NmMediaProcessing
