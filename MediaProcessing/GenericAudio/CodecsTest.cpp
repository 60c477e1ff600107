// Holds each codec against independent implementations.
#include <gtest/gtest.h>
#include <spandsp.h>

#include <algorithm>
#include <numeric>
#include <random>
#include <set>

#include "MediaProcessing/GenericAudio/PacketsForTests.h"
#include "Platform/Audio/AudioFrameHeader.h"
#include "Testing/Errors.h"
#include "Testing/Program.h"
#include "Testing/TemporaryFolder.h"

using namespace NmMediaProcessing;
using namespace NmTesting;

namespace {

// Runs a shell command in a folder where the file "in" has the given content, and returns its file "out".
Bytes RunPeer(const std::string& command, const Bytes& input = {}) {
    const CmTemporaryFolder folder;
    WriteText(folder / "in", std::string(input.begin(), input.end()));
    // The folder arrives as $0 inside quotes, so its path may contain spaces. The command is
    // pasted in as shell text, which lets callers use pipes, redirections and several steps.
    CmProgram program({"sh", "-c", "cd \"$0\" && " + command, folder.GetPath()});
    program.CloseInput();
    // Output is drained before the wait, as a child that fills its pipe would block and never
    // exit.
    const std::string printed = program.ReadAll();
    EXPECT_EQ(program.Wait(), 0) << command << "\n" << printed;
    const std::string output = ReadText(folder / "out");
    return {output.begin(), output.end()};
}

// The command has to leave headerless 16-bit samples in "out", because the bytes are turned into
// samples without looking for a header.
Samples DecodeWithPeer(const std::string& command, const Bytes& input) {
    const Bytes bytes = RunPeer(command, input);
    return ToSamples(bytes.data(), bytes.size());
}

// The options stand before -i, so they describe the input. Raw codes have no header from which
// ffmpeg could recognise them.
Samples DecodeWithFfmpeg(const std::string& inputOptions, const Bytes& input) {
    return DecodeWithPeer("ffmpeg -v error " + inputOptions + " -i in -f s16le out", input);
}

TEST(G711, DecodesLikeFfmpegAndEncodesToANeighboringLevel) {
    Bytes codes(256);
    std::iota(codes.begin(), codes.end(), 0);
    Samples inputs;
    // The counter is an int because a 16-bit one could never exceed INT16_MAX, and the loop would
    // not end.
    for (int value = INT16_MIN; value <= INT16_MAX; ++value) inputs.push_back(static_cast<std::int16_t>(value));
    for (const std::uint16_t law : {1, 2}) {
        const SmAudioStreamFormat format{SmAudioCodec::G711, law, 1, 8000, 16};
        // The 256 codes are all that a byte can hold, so this compares the complete decoding table
        // and also yields each level the encoder can aim for.
        const Samples levels = DecodeAll(format, codes);
        EXPECT_EQ(levels, DecodeWithFfmpeg(law == 1 ? "-f mulaw" : "-f alaw", codes));

        const Samples coded =
            DecodeAll(format, EncodeAll(CmCodecEncoderParameters(format.codec, law, 1, 8000, 16), inputs));
        ASSERT_EQ(coded.size(), inputs.size());
        const std::set<int> sorted(levels.begin(), levels.end());
        for (std::size_t i = 0; i < inputs.size(); ++i) {
            // The encoder may pick either neighbour: an input of 10 between levels 8 and 24 may
            // become 8 or 24. An input that is itself a level makes both iterators lead to it, so
            // it must come back unchanged. Beyond the highest or lowest level only one neighbour
            // exists, which the end and begin checks handle.
            const auto above = sorted.lower_bound(inputs[i]), pastBelow = sorted.upper_bound(inputs[i]);
            ASSERT_TRUE((above != sorted.end() && coded[i] == *above) ||
                        (pastBelow != sorted.begin() && coded[i] == *std::prev(pastBelow)))
                << "law " << law << ", input " << inputs[i];
        }
    }
}

// Tones, silence and noise, so that every kind of adaptation happens. Amplitudes above 32767 are clipped.
Samples MakeVariedSound(double amplitude) {
    // A fixed seed and a plain remainder, instead of a library distribution, give the same noise
    // on every platform.
    std::mt19937 random(5);
    Samples sound;
    for (int part = 0; part < 24; ++part) {
        for (int i = 0; i < 1000; ++i) {
            const double noise = static_cast<double>(random() % 2001) / 1000 - 1,
                         tone = std::sin(i * 0.11 * (part + 1));
            // Parts 1, 5, 9 and so on are noise, parts 3, 11 and 19 silence, and parts 2, 10 and
            // 18 a tone at a fiftieth of the amplitude. The rest are full tones whose pitch rises
            // with the part number.
            const double value = part % 4 == 1 ? noise : part % 8 == 3 ? 0 : part % 8 == 2 ? tone / 50 : tone;
            sound.push_back(static_cast<std::int16_t>(std::clamp(value * amplitude, -32768.0, 32767.0)));
        }
    }
    return sound;
}

// The low bits hold the code size minus one and the top bit the packing order: 4 bits with the
// most significant first give 3 | 0x8000 = 0x8003.
CmCodecEncoderParameters G726Parameters(int bits, bool mostSignificantFirst) {
    return {SmAudioCodec::G726, static_cast<std::uint16_t>((bits - 1) | (mostSignificantFirst ? 0x8000 : 0)), 1, 8000,
            16};
}
SmAudioStreamFormat FormatOf(const CmGenericAudioEncodeParameters& parameters) {
    return {parameters.GetCodec(), parameters.GetCodecParameter(), parameters.GetChannels(),
            parameters.GetSamplingRate(), 16};
}

TEST(G726, EqualsSpandspAndLimitsWhereThatWraps) {
    int limited = 0;
    for (const int bits : {2, 3, 4, 5}) {
        for (const bool mostSignificantFirst : {false, true}) {
            // The first amplitude stays well inside 16 bits. The second is clipped in the input
            // and drives the decoders to their limits.
            for (const double amplitude : {6000, 45000}) {
                SCOPED_TRACE(testing::Message()
                             << bits << " bits, order " << mostSignificantFirst << ", " << amplitude);
                // Each call makes a fresh state, so the peer's decoder does not start with what
                // its encoder has adapted to.
                const auto makePeer = [&] {
                    return std::unique_ptr<g726_state_t, int (*)(g726_state_t*)>(
                        g726_init(nullptr, bits * 8000, G726_ENCODING_LINEAR,
                                  mostSignificantFirst ? G726_PACKING_LEFT : G726_PACKING_RIGHT),
                        g726_free);
                };
                const Samples sound = MakeVariedSound(amplitude);
                const auto parameters = G726Parameters(bits, mostSignificantFirst);
                // The sound has 24000 samples, so codes of each size fill whole bytes: at 3 bits,
                // 24000 * 3 / 8 = 9000.
                Bytes coded(sound.size() * bits / 8);
                g726_encode(makePeer().get(), coded.data(), sound.data(), static_cast<int>(sound.size()));
                const Bytes ours = EncodeAll(parameters, sound);
                ASSERT_EQ(ours.size(), coded.size());
                // Comparing the position of the first difference with the length makes a failure
                // name that position instead of printing both buffers.
                EXPECT_EQ(std::ranges::mismatch(ours, coded).in1 - ours.begin(), std::ssize(ours));

                Samples expected(sound.size());
                g726_decode(makePeer().get(), expected.data(), coded.data(), static_cast<int>(coded.size()));
                const Samples decoded = DecodeAll(FormatOf(parameters), coded);
                ASSERT_EQ(decoded.size(), expected.size());
                // The decoders may differ only where ours stands at one of its two limits; any
                // other difference fails.
                for (std::size_t i = 0; i < decoded.size(); ++i) {
                    if (decoded[i] == expected[i]) continue;
                    ASSERT_TRUE(decoded[i] == 32764 || decoded[i] == -32768) << i;
                    ++limited;
                }
            }
        }
    }
    // Without a single limited sample the loud input would not have reached the case that this
    // test is about.
    EXPECT_GT(limited, 0);
}

TEST(G726, EqualsSoxAndPacksLikeFfmpeg) {
    const Samples tone = MakeTone(440, 8000, 4000, 8000);
    // Pairs the code size with the number that an AU file header uses for that encoding.
    const int auEncodings[][2] = {{3, 25}, {4, 23}, {5, 26}};
    for (const auto& [bits, encoding] : auEncodings) {
        const auto parameters = G726Parameters(bits, false);
        const Bytes coded = EncodeAll(parameters, tone);
        // The header has seven fields of 4 bytes, so the samples start at 7 * 4 = 28, the value of
        // the second field.
        const Bytes file = Join({{4, 0x2E736E64},
                                 {4, 28},
                                 {4, coded.size()},
                                 {4, static_cast<std::uint64_t>(encoding)},
                                 {4, 8000},
                                 {4, 1},
                                 {4, 0}},
                                coded);
        // The samples must match exactly, so -D turns off the dither that sox could add.
        EXPECT_TRUE(DecodeAll(FormatOf(parameters), coded) == DecodeWithPeer("sox -D -t au in -t s16 -L out", file))
            << bits;
    }
    // Here the packing order is what matters. Codes unpacked in the wrong order would not give
    // back a clear tone, so a fit is enough and no exact match is asked for.
    for (const bool mostSignificantFirst : {false, true}) {
        const Samples decoded =
            DecodeWithFfmpeg(mostSignificantFirst ? "-f g726 -code_size 4" : "-f g726le -code_size 4",
                             EncodeAll(G726Parameters(4, mostSignificantFirst), tone));
        EXPECT_GT(FitTone(decoded, 440, 8000, 500).signalToNoise, 25);
    }
}

TEST(G726, OlderCodecNumbersSelectTheSameRates) {
    // These 480 bits divide evenly into codes of 3, 4 and 5 bits: 160, 120 and 96 of them.
    const Bytes coded(60, 0x5A);
    // Each row holds an older number, its parameter and the equal parameter of number 9. Number 4
    // means 4-bit codes for both 0 and 1, while number 7 turns 1 into 3 bits and 2 into 5 bits.
    // The top bit carries over.
    const std::uint16_t rows[][3] = {{4, 0, 3}, {4, 1, 3}, {4, 0x8001, 0x8003}, {7, 1, 2}, {7, 0x8002, 0x8004}};
    for (const auto& [codec, parameter, equivalent] : rows)
        EXPECT_EQ(DecodeAll({codec, parameter, 1, 8000, 16}, coded), DecodeAll({9, equivalent, 1, 8000, 16}, coded));
}

// Follows the frame headers and stops at the first place without a whole frame, so an incomplete
// tail is dropped. Seven frames at three per packet give payloads of 3, 3 and 1 frames.
std::vector<Bytes> SplitIntoPayloads(std::uint32_t codec, std::span<const std::uint8_t> stream, int framesPerPacket) {
    std::vector<Bytes> payloads;
    NmPlatform::SmAudioFrameHeader header;
    const auto read = codec == SmAudioCodec::MPEG1 ? NmPlatform::ReadMPEGHeader : NmPlatform::ReadADTSHeader;
    for (int i = 0; read(stream, header) == NmPlatform::SmFrameState::Whole;
         ++i, stream = stream.subspan(header.size)) {
        if (i % framesPerPacket == 0) payloads.emplace_back();
        payloads.back().insert(payloads.back().end(), stream.begin(), stream.begin() + header.size);
    }
    return payloads;
}

TEST(FrameCodecs, DecodeLikeFfmpegInTheFormatOfTheFrames) {
    const std::string source = "ffmpeg -v error -f lavfi -i 'aevalsrc=sin(2000*t)/2|sin(9000*t*t)/3:d=0.6' ";
    const struct {
        std::uint32_t codec;
        std::uint16_t parameter;
        SmRawAudioFormat format;
        std::string command;
    } cases[] = {
        {SmAudioCodec::MPEG4AAC, 0, {2, 48000, 16}, "-ar 48000 -f adts out"},
        {SmAudioCodec::MPEG2AAC, 0, {1, 16000, 16}, "-ar 16000 -ac 1 -write_mpeg2 1 -f adts out"},
        {SmAudioCodec::MPEG1, 2, {2, 44100, 16}, "-f mp2 out"},
        {SmAudioCodec::MPEG1, 2, {1, 16000, 16}, "-ar 16000 -ac 1 -f mp2 out"},
        {SmAudioCodec::MPEG1, 1, {2, 44100, 16}, "-bitexact in.wav && mp2enc -l 1 -b 384 -r 44100 -o out <in.wav"}};
    for (const auto& c : cases) {
        SCOPED_TRACE(c.command);
        const Bytes stream = RunPeer(source + c.command);
        const Samples expected = DecodeWithFfmpeg(c.codec == SmAudioCodec::MPEG1 ? "-f mp3" : "-f aac", stream);
        // Guards against a peer that produced almost nothing. The shortest case has about 0.6 *
        // 16000 = 9600 samples.
        ASSERT_GT(expected.size(), 9000u);
        // At 1000 frames per packet the whole stream lands in one payload. Each packet below
        // claims 5 channels at 8000 Hz, which no case uses, so the right output format can only
        // come from the frames.
        for (const int framesPerPacket : {1, 3, 1000}) {
            CmGenericAudioDecoder decoder;
            // One output is passed to each call and gathers the samples of all packets, to be
            // compared with the whole stream.
            CmRawAudioData output;
            bool more = false;
            for (const Bytes& payload : SplitIntoPayloads(c.codec, stream, framesPerPacket))
                decoder.Decode(MakePacket({c.codec, c.parameter, 5, 8000, 16}, payload), output, more);
            EXPECT_EQ(output.GetFormat(), c.format);
            const Samples decoded = ToSamples(output);
            ASSERT_EQ(decoded.size(), expected.size());
            for (std::size_t i = 0; i < decoded.size(); ++i) ASSERT_NEAR(decoded[i], expected[i], 1) << i;
        }
    }
}

TEST(FrameCodecs, EncodeWhatIndependentDecodersRead) {
    const std::string faad = "faad -q -f 2 -o out in", mpg123 = "mpg123 -q -e s16 -s in >out";
    const auto check = [](const CmGenericAudioEncodeParameters& parameters, const std::string& command) {
        const std::size_t rate = parameters.GetSamplingRate(), channels = parameters.GetChannels();
        SCOPED_TRACE(testing::Message() << parameters.GetCodec() << "/" << parameters.GetCodecParameter() << " at "
                                        << rate);
        // Anything a codec prints to the error stream while encoding fails the test.
        testing::internal::CaptureStderr();
        const Bytes coded = EncodeAll(parameters, MakeTone(2100, rate, 12000, 16000, channels));
        EXPECT_EQ(testing::internal::GetCapturedStderr(), "");
        const Samples decoded = DecodeWithPeer(command, coded);
        ASSERT_GT(decoded.size(), 9000 * channels);
        // Channel k carries 2100 * (k + 1) Hz, so in stereo the second has 4200 Hz and swapped or
        // mixed channels are noticed.
        for (std::size_t k = 0; k < channels; ++k) {
            const SmToneFit fit = FitTone(decoded, 2100.0 * (k + 1), rate, 2500, k, channels);
            EXPECT_GT(fit.signalToNoise, 35);
            EXPECT_NEAR(fit.amplitude, 16000, 300);
        }
        // The second byte of an ADTS header tells MPEG-2 from MPEG-4 by its ID bit, 0x08, which is
        // the difference between 0xF9 and 0xF1.
        if (parameters.GetCodec() != SmAudioCodec::MPEG1) {
            EXPECT_EQ(coded[1], parameters.GetCodec() == SmAudioCodec::MPEG2AAC ? 0xF9 : 0xF1);
        }
    };
    check(CmCodecEncoderParameters(SmAudioCodec::MPEG4AAC, 0, 2, 48000, 16), faad);
    check(CmCodecEncoderParameters(SmAudioCodec::MPEG2AAC, 0, 2, 44100, 16), faad);
    for (const std::uint32_t layer : {1, 2}) {
        check(CmMPEG1AudioEncoderParameters(1, 32000, 16, 0, {}, layer), mpg123);
        check(CmMPEG1AudioEncoderParameters(2, 44100, 16, 0, {}, layer), mpg123);
    }
}

// Puts a fill element with the name in front of the other elements of an ADTS frame.
Bytes AddEncoderName(const Bytes& frame, const std::string& name) {
    constexpr std::size_t headerSize = 7;
    std::string bits;
    // Appends the lowest count bits of the value, most significant first: add(6, 3) gives 110.
    const auto add = [&](std::uint32_t value, int count) {
        while (count-- > 0) bits += (value >> count & 1) != 0 ? '1' : '0';
    };
    constexpr std::uint32_t fillElement = 6, longCount = 15;
    const std::size_t length = 3 + name.size();
    add(fillElement, 3);
    add(longCount, 4);
    // A count of 15 announces a further byte, and the real length is 15 + that byte - 1. The 12
    // characters of "libfaac 1.28" make a length of 15 and a byte of 1. Names need at least 11
    // characters, or the subtraction drops below zero.
    add(static_cast<std::uint32_t>(length - longCount + 1), 8);
    // These 17 bits and the 7 after the name make 24, the 3 bytes that length adds to the name.
    add(0, 4 + 13);
    for (const char character : name) add(static_cast<std::uint8_t>(character), 8);
    add(0, 7);
    for (std::size_t i = headerSize; i < frame.size(); ++i) add(frame[i], 8);
    // The element shifts the rest of the frame off its byte boundaries, so the end is padded to a
    // whole byte.
    bits.resize((bits.size() + 7) / 8 * 8, '0');

    Bytes named(frame.begin(), frame.begin() + headerSize);
    for (std::size_t i = 0; i < bits.size(); i += 8)
        named.push_back(static_cast<std::uint8_t>(std::stoi(bits.substr(i, 8), nullptr, 2)));
    // The 13-bit frame length, header included, spans three bytes: the low 2 bits of byte 3, all
    // of byte 4 and the top 3 bits of byte 5. For 300 bytes these parts are 0, 37 and 4, as 37 * 8
    // + 4 = 300.
    named[3] = static_cast<std::uint8_t>((named[3] & 0xFC) | named.size() >> 11);
    named[4] = static_cast<std::uint8_t>(named.size() >> 3);
    named[5] = static_cast<std::uint8_t>((named[5] & 0x1F) | (named.size() & 7) << 5);
    return named;
}

TEST(FrameCodecs, DecodeAacFramesThatNameTheirEncoder) {
    const SmAudioStreamFormat format{SmAudioCodec::MPEG4AAC, 0, 1, 16000, 16};
    const Bytes plain =
        EncodeAll(CmCodecEncoderParameters(format.codec, 0, 1, 16000, 16), MakeTone(1000, 16000, 5000, 9000));
    const Bytes first = SplitIntoPayloads(format.codec, plain, 1).at(0);
    // Only the first frame is changed, and the decoded samples must still be the same throughout.
    const Bytes named = AddEncoderName(first, "libfaac 1.28") + Bytes(plain.begin() + std::ssize(first), plain.end());
    EXPECT_EQ(DecodeAll(format, named), DecodeAll(format, plain));
}

TEST(FrameCodecs, SurviveDamageSilently) {
    using Error = CmAudioDecoderError;
    for (const std::uint32_t codec : {SmAudioCodec::MPEG1, SmAudioCodec::MPEG4AAC}) {
        const bool isAAC = codec == SmAudioCodec::MPEG4AAC;
        const auto makeFrame = [&](std::uint32_t rate) {
            const Samples tone = MakeTone(1000, rate, 4000, 9000);
            const Bytes stream = isAAC ? EncodeAll(CmCodecEncoderParameters(codec, 0, 1, rate, 16), tone)
                                       : EncodeAll(CmMPEG1AudioEncoderParameters(1, rate, 16, 0, {}, 2), tone);
            return SplitIntoPayloads(codec, stream, 1).at(1);
        };
        const Bytes good = makeFrame(32000);
        // One decoder takes all the payloads of a codec, so damage that lingers in its state shows
        // up in the good frame that follows.
        CmGenericAudioDecoder decoder;
        std::uint16_t number = 0;
        const auto decode = [&](const Bytes& payload) {
            return Decode(decoder, MakePacket({codec, 2, 1, 32000, 16}, payload, number += 2)).GetSampleCount();
        };
        // An empty code means that no error may occur. In either case the next good frame must
        // give its full number of samples, 1024 for AAC and 1152 for MPEG-1.
        const auto expect = [&](const Bytes& payload, std::optional<std::uint32_t> code) {
            EXPECT_EQ(CodeOf<Error>([&] { decode(payload); }), code) << codec << ", packet " << number;
            EXPECT_EQ(decode(good), isAAC ? 1024u : 1152u);
        };
        testing::internal::CaptureStderr();
        expect(Bytes(50, 1), isAAC ? Error::Initialize : Error::Decode);
        // The second frame lacks its last byte. The AAC decoder accepts such a packet, while the
        // MPEG-1 decoder reports the missing data.
        expect(good + Bytes(good.begin(), good.end() - 1), isAAC ? std::nullopt : std::optional(Error::NotEnoughData));
        // The second frame is whole, but its rate differs from that of the first within the same
        // packet.
        expect(good + makeFrame(48000), Error::Decode);
        if (isAAC) {
            Bytes damaged = good;
            // The 7 header bytes stay intact, so the frame is still recognised and the damage is
            // met only while its contents are decoded.
            std::fill(damaged.begin() + 7, damaged.end(), 0x5B);
            expect(damaged, Error::Decode);
        }
        EXPECT_EQ(testing::internal::GetCapturedStderr(), "");
    }
}

}  // namespace
