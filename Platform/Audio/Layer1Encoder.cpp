// Section numbers refer to ISO/IEC 11172-3.
#include "Platform/Audio/Layer1Encoder.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <numbers>
#include <optional>

#include "Primitives/BitStream/BitWriter.h"
#include "Primitives/BitStream/ByteOrder.h"
#include "Primitives/BitStream/MemoryStreams.h"

namespace NmPlatform {
namespace {

constexpr std::size_t Subbands = 32, SamplesPerSubband = 12, WindowLength = 512, FoldedLength = 64, SlotSize = 4;
constexpr std::uint32_t HeaderBits = 32, AllocationBits = 4, ScaleFactorBits = 6;
constexpr std::uint32_t FewestSampleBits = 2, MostSampleBits = 15, LastScaleFactor = 62;

// One subband of one channel in one frame. A frame lists them by subband, and within a subband by channel.
struct SmBand {
    std::array<double, SamplesPerSubband> samples{};
    std::uint32_t scaleFactor = 0;
    std::uint32_t bits = 0;
};

// Table B.1.
double GetScale(std::uint32_t scaleFactor) { return std::exp2(1 - scaleFactor / 3.0); }

double LoadSample(const std::uint8_t* pcm, std::size_t index) {
    return NmBitStream::Load<std::endian::little, std::int16_t>(pcm + 2 * index) / 32768.0;
}

// Chooses the scale factors, and then gives bits to the noisiest band for as long as they fit.
void AllocateBits(std::span<SmBand> bands, std::size_t frameSize) {
    std::array<double, 2 * Subbands> noise{};
    for (std::size_t i = 0; i < bands.size(); ++i) {
        double peak = 0;
        for (const double sample : bands[i].samples) peak = std::max(peak, std::abs(sample));
        const double exact = peak > 0 ? 3 * (1 - std::log2(peak)) : LastScaleFactor;
        bands[i].scaleFactor = static_cast<std::uint32_t>(std::clamp<double>(exact, 0, LastScaleFactor));
        bands[i].bits = 0;
        noise[i] = peak;
    }
    std::size_t available = frameSize * 8 - HeaderBits - bands.size() * AllocationBits;
    for (;;) {
        const auto worst = std::max_element(noise.begin(), noise.end());
        if (*worst == 0) return;
        SmBand& band = bands[static_cast<std::size_t>(worst - noise.begin())];
        const std::uint32_t added = band.bits == 0 ? FewestSampleBits : 1;
        const std::size_t cost = added * SamplesPerSubband + (band.bits == 0 ? ScaleFactorBits : 0);
        if (band.bits == MostSampleBits || cost > available) {
            *worst = 0;
            continue;
        }
        band.bits += added;
        available -= cost;
        *worst /= 1 << added;
    }
}

// 2.4.1.5, and the inverse of the requantization in 2.4.3.2.
void WriteFrame(std::uint32_t header, std::span<SmBand> bands, std::size_t size, std::vector<std::uint8_t>& frame) {
    AllocateBits(bands, size);
    frame.clear();
    NmBitStream::CmWriteBuffer buffer(&frame);
    NmBitStream::CmBitWriter writer(&buffer);
    writer.Write(header, HeaderBits);
    for (const SmBand& band : bands) writer.Write(band.bits == 0 ? 0 : band.bits - 1, AllocationBits);
    for (const SmBand& band : bands)
        if (band.bits != 0) writer.Write(band.scaleFactor, ScaleFactorBits);
    for (std::size_t i = 0; i < SamplesPerSubband; ++i) {
        for (const SmBand& band : bands) {
            if (band.bits == 0) continue;
            const long zero = (1L << (band.bits - 1)) - 1;
            const long level = std::lround(band.samples[i] / GetScale(band.scaleFactor) * (zero + 0.5));
            writer.Write(static_cast<std::uint32_t>(zero + std::clamp(level, -zero, zero)), band.bits);
        }
    }
    writer.Write(0u, 7);  // Completes the last byte.
    frame.resize(size);
}

// The analysis filter bank of C.1.3.
struct SmFilterBank {
    std::array<double, WindowLength> window;
    std::array<std::array<double, FoldedLength>, Subbands> matrix;
};

// The standard gives the window only as a table. The decoder uses the same prototype filter, so the window is taken
// from its response to a single sample in subband 0.
std::optional<SmFilterBank> MeasureFilterBank() {
    constexpr std::uint32_t rate = 32000, bitRate = 128000, size = SamplesPerSubband * bitRate / rate * SlotSize;
    constexpr double impulse = 0.75;
    CmAudioDecodingEngine decoder;
    std::vector<double> response;
    for (const double first : {impulse, 0.0}) {
        std::array<SmBand, Subbands> bands;
        bands[0].samples[0] = first;
        std::vector<std::uint8_t> frame;
        WriteFrame(MakeLayer1Header(1, rate, bitRate, false), bands, size, frame);
        SmDecodedAudio decoded;
        if (!decoder.Decode({SmAudioCoding::MPEGLayer1, 1, rate, size}, frame.data(), decoded)) return std::nullopt;
        for (std::size_t i = 0; i < decoded.pcm.size() / 2; ++i)
            response.push_back(LoadSample(decoded.pcm.data(), i) / impulse);
    }

    SmFilterBank bank;
    constexpr double step = std::numbers::pi / FoldedLength;
    // The response is the prototype times a cosine. The prototype is symmetric, and the squares of the cosines at n and
    // at its mirror position add up to 1, so this sum recovers it without dividing by a zero of the cosine.
    const auto demodulate = [&](std::size_t n) { return response.at(n) * std::cos((n + 16.0) * step); };
    for (std::size_t n = 0; n < WindowLength; ++n) {
        const double sign = n / FoldedLength % 2 == 0 ? 1 : -1;  // The matrix changes its sign every 64 samples.
        bank.window[n] = sign * (demodulate(n) + demodulate(WindowLength - n)) / Subbands;
    }
    for (std::size_t k = 0; k < Subbands; ++k)
        for (std::size_t n = 0; n < FoldedLength; ++n) bank.matrix[k][n] = std::cos((2.0 * k + 1) * (n - 16.0) * step);
    return bank;
}

class CmLayer1Encoder : public ImAudioEncodingEngine {
public:
    CmLayer1Encoder(const SmAudioEncoderSettings& settings, const SmFilterBank& bank)
        : mSettings(settings), mBank(bank), mHistory(settings.channels), mBands(settings.channels * Subbands) {}

    bool Encode(const std::uint8_t* pcm, std::vector<std::uint8_t>& frame) override {
        for (std::size_t channel = 0; channel < mSettings.channels; ++channel)
            for (std::size_t i = 0; i < SamplesPerSubband; ++i) Analyze(pcm, channel, i);

        // At 44100 Hz a frame is not a whole number of slots, so some frames get one more.
        const std::size_t rate = mSettings.samplingRate, slotsTimesRate = SamplesPerSubband * mSettings.bitRate;
        mRemainder += slotsTimesRate % rate;
        const bool padded = mRemainder >= rate;
        mRemainder %= rate;
        WriteFrame(MakeLayer1Header(mSettings.channels, mSettings.samplingRate, mSettings.bitRate, padded), mBands,
                   (slotsTimesRate / rate + padded) * SlotSize, frame);
        return true;
    }

private:
    // Takes the next 32 samples of a channel and computes one sample of each subband.
    void Analyze(const std::uint8_t* pcm, std::size_t channel, std::size_t index) {
        auto& history = mHistory[channel];
        std::copy_backward(history.begin(), history.end() - Subbands, history.end());
        for (std::size_t i = 0; i < Subbands; ++i)
            history[Subbands - 1 - i] = LoadSample(pcm, (index * Subbands + i) * mSettings.channels + channel);

        std::array<double, FoldedLength> folded{};
        for (std::size_t n = 0; n < WindowLength; ++n) folded[n % FoldedLength] += history[n] * mBank.window[n];
        for (std::size_t k = 0; k < Subbands; ++k) {
            double sum = 0;
            for (std::size_t n = 0; n < FoldedLength; ++n) sum += mBank.matrix[k][n] * folded[n];
            mBands[k * mSettings.channels + channel].samples[index] = sum;
        }
    }

    const SmAudioEncoderSettings mSettings;
    const SmFilterBank& mBank;
    std::vector<std::array<double, WindowLength>> mHistory;  // For each channel, with the newest sample first.
    std::vector<SmBand> mBands;
    std::size_t mRemainder = 0;
};

}  // namespace

std::unique_ptr<ImAudioEncodingEngine> OpenLayer1Encoder(const SmAudioEncoderSettings& settings) {
    static const std::optional<SmFilterBank> bank = MeasureFilterBank();
    if (!bank) return nullptr;
    return std::make_unique<CmLayer1Encoder>(settings, *bank);
}

}  // namespace NmPlatform
