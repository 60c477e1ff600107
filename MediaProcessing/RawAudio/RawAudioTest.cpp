/*
 * Tests the raw audio block, the mixer and the resampler through their public methods. The block
 * tests follow byte counts and capacities step by step, while most resampler tests send a signal
 * through Convert and compare samples or measure a tone with FitTone. Refusals are checked by the
 * error code that CodeOf takes from the exception. Several tests reuse one block or resampler
 * throughout, so their statements depend on the order.
 */
#include <gtest/gtest.h>

#include <algorithm>
#include <random>
#include <thread>

#include "MediaProcessing/RawAudio/GenericAudioResampler.h"
#include "MediaProcessing/RawAudio/TonesForTests.h"
#include "Testing/Errors.h"

using namespace NmMediaProcessing;
using NmTesting::CodeOf;
using NmTimeStamp::CmTimeSpan;

namespace {

using Bytes = std::vector<std::uint8_t>;
// 32767 * 10^(-1 / 20) = 29203.6, rounded.
constexpr double MinusOneDecibel = 29204;

CmRawAudioData FromBytes(const SmRawAudioFormat& format, const Bytes& bytes) {
    CmRawAudioData block(format);
    block.Append(bytes.data(), bytes.size());
    return block;
}
Bytes ToBytes(const CmRawAudioData& block) { return {block.GetData(), block.GetData() + block.GetSize()}; }

TEST(RawAudioData, CountsWholeSamplesAndMilliseconds) {
    CmRawAudioData block = FromBytes({2, 44100, 16}, Bytes(10));
    // A sample of both channels takes 4 bytes, so 10 bytes hold 2.5 of them and the half is not
    // counted.
    EXPECT_EQ(block.GetSampleCount(), 2u);
    EXPECT_EQ(block.GetDurationForSamples(441).GetMilliseconds(), 10);
    // One sample lasts 1000 / 44100 ms, which truncates to 0.
    EXPECT_EQ(block.GetDurationForSamples(1).GetTicks(), 0);
    // The ticks must count as 10 whole milliseconds, thus 441 samples of 4 bytes. Rounding up to
    // 11 ms would give 485 samples.
    EXPECT_EQ(block.GetByteCountForDuration(CmTimeSpan::FromTicks(109999)), 441u * 4);
    EXPECT_EQ(block.GetSampleCountForDuration(CmTimeSpan::FromSeconds(-1)), 0u);
    block.SetChannels(0);
    EXPECT_EQ(block.GetSampleCount(), 0u);
}

TEST(RawAudioData, DropsAtTheFrontAndAppendsAtTheEnd) {
    CmRawAudioData block(2, 8000, 8, 4096), out;
    // Lowers the capacity from 4096 to 12, although the larger buffer is kept.
    block.Allocate(12);
    block.Append("0123456789", 10);
    block.SkipBytes(4);
    // Of the 12 bytes, 4 are skipped and 6 valid. The skipped ones are not free yet.
    EXPECT_EQ(block.GetFreeSpace(), 2u);
    EXPECT_EQ(CmRawAudioData(block).GetCapacity(), 6u);
    block.AppendSilence(2);
    // Two samples of two 8-bit channels need 4 bytes but only 2 are free, so the capacity rises by
    // the missing 2.
    EXPECT_EQ(block.GetCapacity(), 14u);
    block.ExtractSamples(2, out);
    EXPECT_EQ(ToBytes(out), (Bytes{'4', '5', '6', '7'}));
    // ExtractSamples ends with Compact, so the 6 remaining bytes start at the buffer again.
    EXPECT_EQ(block.GetData(), block.GetBuffer());
    block.Concatenate(block);
    // The huge count is limited to the content of the block, so the 12 bytes come out whole.
    block.CopySamples(UINT64_MAX, /*consume=*/false, out);
    EXPECT_EQ(ToBytes(out), (Bytes{'8', '9', 128, 128, 128, 128, '8', '9', 128, 128, 128, 128}));
    out.SetSamplingRate(8001);
    EXPECT_EQ(CodeOf<NmError::CmIntegrityError>([&] { block.Concatenate(out); }), 1u);
    EXPECT_EQ(block.GetSize(), 12u);
}

TEST(RawAudioData, AppendingRarelyMovesTheBuffer) {
    CmRawAudioData block(1, 8000, 16);
    int moves = 0;
    for (int i = 0; i < 10000; ++i) {
        const std::uint8_t* const before = block.GetBuffer();
        block.AppendSilence(160);
        moves += block.GetBuffer() != before;
    }
    // Each pass adds 320 bytes. Growing by half takes about ln(10000) / ln(1.5), or 23, moves,
    // whereas growing by the exact need would allocate on every pass.
    EXPECT_LT(moves, 40);
}

TEST(GenericAudioMixer, GivesTheTruncatedMean) {
    const CmGenericAudioMixer mixer;
    const auto wide = [](Samples samples) { return CmSharedRawAudio::Make(MakeBlock(samples, 8000)); };
    const auto narrow = [](Bytes bytes) { return CmSharedRawAudio::Make(FromBytes({1, 8000, 8}, bytes)); };
    CmSharedRawAudio out;
    mixer.Mix({wide({-3, 3}), wide({0, 0})}, out);
    // The means are -1.5 and 1.5. Both are cut towards zero, so a shift that rounds down would
    // fail here.
    EXPECT_EQ(ToSamples(*out), (Samples{-1, 1}));
    // Eight full-scale inputs add up to 262136, far beyond 16 bits, so the sum needs a wider type.
    mixer.Mix(std::vector(8, wide({32767, -32768})), out);
    EXPECT_EQ(ToSamples(*out), (Samples{32767, -32768}));
    // 100 * 0.25 + 200 * 0.75 = 175.
    mixer.Mix({narrow({100}), narrow({200})}, {0.25, 0.75}, *out);
    EXPECT_EQ(ToBytes(*out), Bytes{175});
    // The weight applies to the byte itself and not to its distance from 128, hence 0.
    mixer.Mix({narrow({100})}, {0.0}, *out);
    EXPECT_EQ(ToBytes(*out), Bytes{0});

    const struct {
        const char* name;
        std::vector<CmSharedRawAudio> inputs;
        std::vector<double> weights;
    } refused[] = {{"Empty", {}, {}},
                   {"TooFewWeights", {wide({1}), wide({1})}, {1}},
                   {"24Bits", {CmSharedRawAudio::Make(1, 8000, 24)}, {1}},
                   {"NullFirst", {CmSharedRawAudio(), wide({1})}, {1, 1}},
                   {"DifferentSizes", {wide({1, 2}), wide({1})}, {1, 1}},
                   {"WeightAboveOne", {wide({1})}, {1.5}},
                   {"WeightNotANumber", {wide({1})}, {NAN}}};
    for (const auto& c : refused)
        EXPECT_EQ(CodeOf<NmError::CmIntegrityError>([&] { mixer.Mix(c.inputs, c.weights, *out); }), 1u) << c.name;
    // The result of the last successful mix is still there, so no refused call has written to the
    // output.
    EXPECT_EQ(ToBytes(*out), Bytes{0});
}

// Resamples mono audio in blocks of random sizes up to `largestBlock`, or else as one block, and flushes.
Samples Convert(const Samples& input, std::uint64_t from, std::uint64_t to, std::size_t largestBlock = 0) {
    // One resampler serves all blocks, since it carries samples over from one call to the next.
    CmGenericAudioResampler resampler(1, to, 16);
    CmRawAudioData all(1, to, 16), part;
    // The fixed seed gives the same block sizes in every run.
    std::mt19937 random(1);
    for (std::span rest(input); !rest.empty();) {
        const std::size_t count = largestBlock == 0 ? rest.size() : std::min(rest.size(), 1 + random() % largestBlock);
        resampler.Resample(MakeBlock(rest.first(count), from), part);
        all.Concatenate(part);
        rest = rest.subspan(count);
    }
    // An empty block in the input format makes the resampler hand out the samples it still holds.
    // Without it the end of the signal would be missing.
    resampler.Resample(CmRawAudioData(1, from, 16), part);
    all.Concatenate(part);
    return ToSamples(all);
}

TEST(GenericAudioResampler, KeepsTonesClean) {
    constexpr std::uint64_t rates[] = {8000, 16000, 44100, 48000, 47999};  // The last needs an interpolated table.
    for (const std::uint64_t from : rates) {
        for (const std::uint64_t to : rates) {
            if (from == to) continue;
            for (const double share : {0.0731, 0.4337, 0.7993}) {
                // A share of half the lower rate, so both rates can carry the tone. For 8000 and
                // 48000 Hz, 0.7993 gives 3197.2 Hz.
                const double frequency = share * std::min(from, to) / 2;
                SCOPED_TRACE(testing::Message() << from << " to " << to << " at " << frequency);
                // The tone lasts 200 ms, and the fit leaves out 20 ms at each end, where the
                // signal starts and stops.
                const SmToneFit fit = FitTone(Convert(MakeTone(frequency, from, from / 5, MinusOneDecibel), from, to),
                                              frequency, to, to / 50);
                EXPECT_GE(fit.signalToNoise, 90);
                // Pins the gain of the resampler at 0.98, not 1.
                EXPECT_NEAR(fit.amplitude / MinusOneDecibel, 0.98, 0.0005);
            }
        }
    }
}

TEST(GenericAudioResampler, RemovesWhatTheLowerRateCannotCarry) {
    for (const std::uint64_t from : {16000, 44100, 48000}) {
        const Samples output = Convert(MakeTone(4400, from, from / 2, MinusOneDecibel), from, 8000);
        // At 8000 Hz a tone of 4400 Hz would fold back to 8000 - 4400 = 3600 Hz, so the fit looks
        // there. The limit is about 1.6 steps of a 16-bit sample.
        EXPECT_LE(FitTone(output, 3600, 8000, 200).amplitude, MinusOneDecibel * std::pow(10, -85.0 / 20)) << from;
    }
}

TEST(GenericAudioResampler, NeitherDriftsNorDependsOnTheBlocks) {
    const Samples input = MakeTone(997, 44100, 30011, 20000);
    const std::uint64_t pairs[][2] = {{44100, 48000}, {48000, 8000}, {8000, 11025}, {44101, 8000}, {192000, 2800}};
    std::vector<std::jthread> threads;  // They share the cache of filters.
    for (const auto& pair : pairs) {
        // The threads use the input by reference. The vector is declared after it and so is
        // destroyed first, which joins them while the input still exists.
        threads.emplace_back([&input, from = pair[0], to = pair[1]] {
            const Samples whole = Convert(input, from, to);
            // The exact length, rounded up: 30011 * 48000 / 44100 = 32665.03 gives 32666 samples.
            EXPECT_EQ(whole.size(), (input.size() * to + from - 1) / from) << from;
            // Tiny and large blocks must give exactly the samples of a single block, so no state
            // may be lost or rounded at a block border.
            EXPECT_TRUE(Convert(input, from, to, 3) == whole) << from;
            EXPECT_TRUE(Convert(input, from, to, 5000) == whole) << from;
        });
    }
}

TEST(GenericAudioResampler, LimitsOvershoot) {
    Samples square;
    // Each half period has 40 samples, which become 240 at 48000 Hz.
    for (int i = 0; i < 800; ++i) square.push_back(i / 40 % 2 == 0 ? 32767 : -32768);
    const Samples output = Convert(square, 8000, 48000);
    for (std::size_t i = 0; i < output.size(); ++i) {
        // Leaves out the last 6 outputs of each half period, which lead over to the next level.
        // Elsewhere the sign must match the input, and an overshoot that wrapped around would flip
        // it.
        if (i % 240 < 234) {
            ASSERT_EQ(output[i] > 0, i / 240 % 2 == 0) << i;
        }
    }
    EXPECT_EQ(std::ranges::max(output), 32767);
    EXPECT_EQ(std::ranges::min(output), -32768);
}

TEST(GenericAudioResampler, ConvertsChannelsAndPrecision) {
    const auto wide = [](Samples samples) { return ToBytes(MakeBlock(samples, 8000)); };
    // In 8To16, each byte b becomes b * 257 - 32768, so 0 and 255 reach both limits and 128 gives
    // 128. In 24RoundsToEven, the values are divided by 256: 384 gives 1.5 and rounds to 2, 128
    // gives 0.5 and rounds to 0, and 0x7FFFFF would round to 32768 but is limited to 32767.
    const struct {
        const char* name;
        std::uint64_t channels, bits;
        Bytes input;
        std::uint64_t targetChannels, targetBits;
        Bytes expected;
    } cases[] = {
        {"Unchanged", 2, 16, wide({1, 2}), 2, 16, wide({1, 2})},
        {"MonoIsDuplicated", 1, 16, wide({1, 2}), 2, 16, wide({1, 1, 2, 2})},
        {"StereoGoesThroughMono", 2, 16, wide({-3, 0}), 4, 16, wide({-1, -1, -1, -1})},
        {"8To16", 1, 8, {0, 128, 255}, 1, 16, wide({-32768, 128, 32767})},
        {"16To8", 1, 16, wide({-32768, -1, 0, 32767}), 1, 8, {0, 127, 128, 255}},
        {"24RoundsToEven", 1, 24, {255, 255, 127, 0, 0, 128, 128, 1, 0, 128, 0, 0}, 1, 16, wide({32767, -32768, 2, 0})},
        {"24To8WithOtherChannels", 1, 24, {0, 0, 0}, 2, 8, {128, 128}}};
    for (const auto& c : cases) {
        CmRawAudioData output;
        // The rate stays at 8000 Hz, so only the channels and the precision change.
        CmGenericAudioResampler(c.targetChannels, 8000, c.targetBits)
            .Resample(FromBytes({c.channels, 8000, c.bits}, c.input), output);
        EXPECT_EQ(ToBytes(output), c.expected) << c.name;
        EXPECT_EQ(output.GetFormat(), (SmRawAudioFormat{c.targetChannels, 8000, c.targetBits})) << c.name;
    }
}

TEST(GenericAudioResampler, ReleasesHeldSamplesInOrder) {
    CmGenericAudioResampler resampler(2, 8000, 16);
    CmRawAudioData output;
    resampler.Resample(MakeBlock(MakeTone(500, 16000, 4129, 10000, 2), 16000, 2), output);
    // 4129 samples at half the rate make 2064.5, rounded up to 2065. Of these, 2000 come out now
    // and 65 are held back.
    ASSERT_EQ(output.GetSampleCount(), 2000u);
    // Channel 1 of the tone has twice the frequency of channel 0, so swapped channels would fail
    // the fit.
    EXPECT_GT(FitTone(ToSamples(output), 1000, 8000, 100, 1, 2).signalToNoise, 70);
    // The output already has the target format, but the held samples still have to pass through
    // the resampler.
    EXPECT_TRUE(resampler.NeedsResampling(output));

    // A refused block must not disturb the stream.
    EXPECT_EQ(CodeOf<CmAudioResamplerError>([&] { resampler.Resample(MakeBlock(Samples(2), 2, 2), output); }),
              CmAudioResamplerError::InvalidInput);
    EXPECT_EQ(output.GetSampleCount(), 2000u);

    resampler.Resample(MakeBlock(Samples{7}, 8000), output);
    // The change of input format first releases the 65 held samples. The new sample follows them,
    // duplicated to both channels.
    ASSERT_EQ(output.GetSampleCount(), 65u + 1);
    EXPECT_EQ(ToSamples(output).back(), 7);
    EXPECT_FALSE(resampler.NeedsResampling(output));

    resampler.Resample(MakeBlock(Samples(100), 16000), output);
    // All 50 samples that these 100 become are held back.
    EXPECT_TRUE(output.IsEmpty());
    resampler.Resample(MakeBlock(Samples(529), 32000), output);
    // The 50 held samples come first. The 529 new ones make 133, of which 100 come out and 33 are
    // held.
    EXPECT_EQ(output.GetSampleCount(), 50u + 100);
    // Discards the held samples, so a block in the target format needs no resampling again.
    resampler.Reset();
    EXPECT_FALSE(resampler.NeedsResampling(output));
}

TEST(GenericAudioResampler, RefusesFormats) {
    using Error = CmAudioResamplerError;
    // An empty code means that the conversion must succeed. The limits 2800 and 192000 are
    // themselves accepted, and their outer neighbours are refused.
    const struct {
        const char* name;
        SmRawAudioFormat input, target;
        std::optional<std::uint32_t> code;
    } cases[] = {{"LowestTarget", {1, 8000, 16}, {1, 2800, 16}, {}},
                 {"LowestInputAndHighestTarget", {1, 2800, 16}, {1, 192000, 16}, {}},
                 {"TargetTooLow", {1, 8000, 16}, {1, 2799, 16}, Error::InvalidTarget},
                 {"TargetTooHigh", {1, 8000, 16}, {1, 192001, 16}, Error::InvalidTarget},
                 {"NoTargetChannels", {1, 8000, 16}, {0, 8000, 16}, Error::InvalidTarget},
                 {"NoInputRate", {1, 0, 16}, {1, 8000, 16}, Error::InvalidInput},
                 {"32Bits", {1, 8000, 32}, {1, 8000, 16}, Error::InvalidInput},
                 {"To24Bits", {1, 8000, 16}, {1, 8000, 24}, Error::InvalidInput},
                 {"24To8Directly", {1, 8000, 24}, {1, 8000, 8}, Error::InvalidInput},
                 {"InputTooSlow", {1, 2799, 16}, {1, 8000, 16}, Error::InvalidInput},
                 {"InputTooFast", {1, 192001, 16}, {1, 8000, 16}, Error::InvalidInput}};
    for (const auto& c : cases) {
        const auto resample = [&] {
            CmRawAudioData output;
            // Construction and resampling share the lambda, so it does not matter which of them
            // refuses the format. The 12 bytes are whole samples at 16, 24 and 32 bits alike.
            CmGenericAudioResampler(c.target.channels, c.target.samplingRate, c.target.bitsPerSample)
                .Resample(FromBytes(c.input, Bytes(12)), output);
        };
        EXPECT_EQ(CodeOf<Error>(resample), c.code) << c.name;
    }
}

TEST(GenericAudioResampler, RefusesBlocksThatWouldGrowTooLarge) {
    CmGenericAudioResampler resampler(2, 192000, 16);
    CmRawAudioData output;
    const auto resample = [&](std::size_t samples) {
        return CodeOf<CmAudioResamplerError>([&] { resampler.Resample(MakeBlock(Samples(samples), 2800), output); });
    };
    EXPECT_EQ(resample(1 << 20), CmAudioResamplerError::InvalidInput);  // Six minutes become 275 MB.
    // One second becomes 192000 * 4 = 768000 bytes. The same resampler accepts it after the
    // refusal.
    EXPECT_EQ(resample(2800), std::nullopt);
}

}  // namespace
