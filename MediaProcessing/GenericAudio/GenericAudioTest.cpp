/*
 * Checks the decoder, the encoder and the transcoder from outside, through the packets and samples
 * they deliver and the errors they throw. Expected audio comes from the helpers EncodeAll and
 * DecodeAll, which the results of packet-by-packet work are compared with. G.726 serves wherever
 * codec state matters, since its output depends on what was decoded before. The transcoder tests
 * feed mu-law or G.726 packets and count samples, bytes or heap use on the other side.
 */
#include <gtest/gtest.h>

#include "MediaProcessing/GenericAudio/PacketsForTests.h"
#include "Testing/Errors.h"
#include "Testing/HeapUse.h"

using namespace NmMediaProcessing;
using NmTesting::CodeOf;
using NmTimeStamp::CmTimeSpan;

namespace {

// With these parameters G.726 takes 4 bits per sample, so 4 bytes give 8 samples, while mu-law
// takes one byte per sample.
constexpr SmAudioStreamFormat G726{SmAudioCodec::G726, 3, 1, 8000, 16}, MuLaw{SmAudioCodec::G711, 1, 1, 8000, 16};

Bytes MakeG726Payload(std::size_t samples) {
    return EncodeAll(CmCodecEncoderParameters(G726.codec, G726.codecParameter, 1, 8000, 16),
                     MakeTone(440, 8000, samples, 9000));
}

// Returns the error code, a space and the message, as in "2 Unknown codec found!". An error of
// another type is not caught and fails the test.
template <class Error, class Work>
std::string DescribeFailure(Work work) {
    try {
        work();
    } catch (const Error& error) {
        return std::to_string(error.GetErrorCode()) + " " + error.GetMessage();
    }
    return "no failure";
}

TEST(GenericAudioDecoder, ResetsTheCodecOnlyAtAGap) {
    const Bytes payload = MakeG726Payload(160);
    const Samples fresh = DecodeAll(G726, payload), twice = DecodeAll(G726, payload + payload);
    // The second half of the doubled payload shows what a decoder yields if it keeps its state.
    const Samples continued(twice.begin() + 160, twice.end());
    // Without this difference the cases below could not tell a reset from a continuation.
    ASSERT_NE(fresh, continued);
    // 65535 to 0 is the normal wrap, and 0 after 0 means that the stream is not numbered. A
    // finished packet sent again (5, 5) counts as a gap, and so does 0 after any other number (5,
    // 0).
    const struct {
        std::uint16_t first, second;
        bool continuous;
    } cases[] = {{5, 6, true}, {65535, 0, true}, {0, 0, true}, {5, 7, false}, {5, 5, false}, {5, 0, false}};
    for (const auto& c : cases) {
        CmGenericAudioDecoder decoder;
        Decode(decoder, MakePacket(G726, payload, c.first));
        EXPECT_EQ(ToSamples(Decode(decoder, MakePacket(G726, payload, c.second))), c.continuous ? continued : fresh)
            << c.first << " then " << c.second;
    }
}

TEST(GenericAudioDecoder, BoundedCallsContinueOnlyThePendingPacket) {
    // 100 ms at 8000 Hz and 16 bits is 1600 bytes, which is less than 3200, so the duration sets
    // the limit.
    CmGenericAudioDecoder decoder({3200, CmTimeSpan::FromMilliseconds(100)});
    const Bytes payload = MakeG726Payload(2000);
    const auto packet = MakePacket(G726, payload, 9);
    CmRawAudioData output;
    bool more = false;
    // The 2000 samples take 4000 bytes. Each call appends, so the sizes add up: 1600, 1600 more,
    // then the last 800.
    for (const std::uint64_t size : {1600, 3200, 4000}) {
        decoder.Decode(packet, output, more);
        EXPECT_EQ(output.GetSize(), size);
        EXPECT_EQ(more, size < 4000);
    }
    EXPECT_EQ(ToSamples(output), DecodeAll(G726, payload));

    // The packet is used up by now, so the same number restarts it, and one call yields 1600
    // bytes, or 800 samples.
    EXPECT_EQ(Decode(decoder, packet).GetSampleCount(), 800u);
    // Packet 9 is still unfinished here. A new packet must yield just its own 8 samples, without
    // the rest of the old one.
    EXPECT_EQ(Decode(decoder, MakePacket(G726, Bytes(4), 10)).GetSampleCount(), 8u);
}

TEST(GenericAudioDecoder, AppendsLongPacketsAndEmptiesForAnEmptyOne) {
    // At 16 bits this is at least 100000 bytes, more than the 65536 that one round of the
    // decoder's loop asks for.
    const Samples tone = MakeTone(440, 44100, 50000, 9000, 2);
    const Bytes payload = EncodeAll(CmPCMEncoderParameters(2, 44100, 16, 0, {}), tone);
    CmGenericAudioDecoder decoder;
    CmRawAudioData output = MakeBlock(Samples{1, 2}, 8000);
    // Starts as true to show that Decode clears it.
    bool more = true;
    decoder.Decode(MakePacket({SmAudioCodec::PCM, 0, 2, 44100, 16}, payload), output, more);
    EXPECT_FALSE(more);
    // Skips the two 16-bit samples that were in the output before, so that only the appended audio
    // is compared.
    output.SkipBytes(4);
    EXPECT_TRUE(ToSamples(output) == tone);
    decoder.Decode(CmGenericAudioStreamDataPacket(true), output, more);
    EXPECT_TRUE(output.IsEmpty());
    EXPECT_EQ(output.GetFormat(), (SmRawAudioFormat{1, 8000, 16}));
}

TEST(GenericAudioDecoder, RefusesBadPacketsAndGoesOn) {
    const std::string refused = "2 Error getting initialization parameters of ",
                      cut = "3 Error decoding frame (not enough input / output data)!";
    // The digit in front is the error code. All rows but the last two fail while the decoder is
    // created; those two fail in the frame, because 9 bytes end in the middle of a group.
    const std::pair<SmAudioStreamFormat, std::string> cases[] = {
        {{13, 0, 1, 8000, 16}, "2 Unknown codec found!"},
        {{5, 0, 1, 8000, 16}, "2 Unknown codec found!"},
        {{1, 0, 0, 8000, 16}, refused + "pcm decoder!"},
        {{1, 0, 1, 8000, 3}, "2 Decoder could not be initialized!"},
        {{3, 1, 2, 8000, 16}, refused + "g711 decoder!"},
        {{3, 3, 1, 8000, 16}, refused + "g711 decoder!"},
        {{4, 0x8000, 1, 8000, 16}, refused + "g726 decoder!"},
        {{9, 3, 1, 16000, 16}, refused + "g726 decoder!"},
        {{16, 3, 1, 32000, 16}, refused + "MPEG1 audio decoder!"},
        {{18, 0, 1, 8000, 16}, "2 Intel Media SDK failed to decode header."},
        {{2, 1, 2, 8000, 16}, cut},
        {G726, cut}};
    CmGenericAudioDecoder decoder;
    for (const auto& c : cases) {
        EXPECT_EQ(DescribeFailure<CmAudioDecoderError>([&] { Decode(decoder, MakePacket(c.first, Bytes(9))); }),
                  c.second);
        // The same decoder has to work again right after each failure.
        EXPECT_EQ(Decode(decoder, MakePacket(G726, Bytes(4))).GetSampleCount(), 8u);
    }
    // A plain byte container is not a stream packet, so the down cast fails.
    EXPECT_EQ(CodeOf<CmAudioDecoderError>([&] { Decode(decoder, CmGenericByteData()); }),
              CmAudioDecoderError::InvalidInput);
}

TEST(GenericAudioEncoder, RefusesWhatTheCodecCannotTake) {
    using Plain = CmCodecEncoderParameters;
    const auto expect = [](const CmGenericAudioEncodeParameters& parameters, const std::string& message) {
        // Holds no samples, only the format, which is enough to make HasEnoughData create the
        // encoder.
        CmRawAudioData input(parameters.GetFormat());
        EXPECT_EQ(DescribeFailure<CmAudioEncoderError>([&] { CmGenericAudioEncoder(parameters).HasEnoughData(input); }),
                  "1 " + message)
            << parameters.GetCodec();
    };
    // 256 channels and a rate of 0 already fail FitsPacketHeader. The other rows pass it and are
    // refused when the codec's encoder is created.
    for (const Plain& parameters :
         {Plain(1, 0, 0, 8000, 16), Plain(1, 0, 1, 8000, 4), Plain(1, 0, 256, 8000, 16), Plain(3, 1, 1, 0, 16),
          Plain(3, 3, 1, 8000, 16), Plain(3, 1, 2, 8000, 16), Plain(9, 3, 2, 8000, 16), Plain(9, 3, 1, 8000, 8),
          Plain(18, 0, 1, 8000, 8), Plain(18, 0, 1, 8001, 16), Plain(17, 0, 7, 8000, 16)})
        expect(parameters, "Error initializing audio encoder!");
    expect(CmMPEG1AudioEncoderParameters(3, 32000, 16, 0, {}, 2), "Error initializing audio encoder!");
    expect(CmMPEG1AudioEncoderParameters(1, 32000, 8, 0, {}, 1), "Error initializing audio encoder!");
    expect(Plain(2, 1, 1, 8000, 16), "Error initializing encoder. The encoding to use is unknown!");
    // This rate still fits into 32 bits, so it gets past FitsPacketHeader and the PCM encoder has
    // to refuse it.
    expect(Plain(1, 0, 1, 0x80000000, 16), "Error initializing PCM encoder. Invalid encoding parameters!");
    expect(Plain(16, 2, 1, 32000, 16), "Error initializing MPEG-1 encoder. Invalid encoding parameters!");
    expect(CmMPEG1AudioEncoderParameters(1, 22050, 16, 0, {}, 2),
           "The MPEG-1 audio encoder only supports 32000, 441000 and 48000 input sample frequencies");
    expect(CmMPEG1AudioEncoderParameters(1, 32000, 16, 0, {}, 3),
           "The MPEG-1 audio encoder only supports layer 1 and layer 2 encoding");
}

TEST(GenericAudioEncoder, TimeFollowsTheSamplesAcrossFormats) {
    CmGenericAudioEncoder encoder(CmPCMEncoderParameters(1, 8000, 16, 0, {}));
    CmGenericAudioStreamDataPacket packet(true);
    bool more = false;
    double milliseconds = 0;
    for (int i = 0; i < 3000; ++i) {
        // The rate changes every 500 packets, and the counts run from 1 to 7, so that few packets
        // last a whole number of milliseconds.
        const std::uint64_t rate = i / 500 % 2 == 0 ? 44100 : 11025, count = 1 + i % 7;
        CmRawAudioData input = MakeBlock(Samples(count), rate);
        encoder.Encode(&input, packet, more);
        ASSERT_EQ(packet.GetSequenceNumber(), i);
        ASSERT_EQ(packet.GetSampleRate(), rate);
        ASSERT_EQ(packet.GetNumberOfSamples(), count == 1 ? 0 : count);
        // Reading whole milliseconds drops up to 1 ms. The small extra covers the rounding at the
        // changes of rate; errors that grew with each packet would exceed it.
        ASSERT_NEAR(packet.GetTimeStamp().GetAsMilliseconds(), milliseconds, 1.001);
        milliseconds += 1000.0 * count / rate;
    }
    CmRawAudioData empty(1, 8000, 16);
    EXPECT_EQ(CodeOf<CmAudioEncoderError>([&] { encoder.Encode(&empty, packet, more); }),
              CmAudioEncoderError::NotEnoughData);
    EXPECT_EQ(CodeOf<CmAudioEncoderError>([&] { encoder.Encode(nullptr, packet, more); }),
              CmAudioEncoderError::InvalidArgument);
}

TEST(GenericAudioTranscoder, DeliversEverySampleOnceWithItsTime) {
    // heldByEncoder is the largest number of samples per channel that may still wait in the
    // encoder at the end, and largestPacket the most that one packet may hold.
    const auto check = [](const CmGenericAudioEncodeParameters& parameters, std::uint64_t heldByEncoder,
                          std::uint32_t largestPacket) {
        SCOPED_TRACE(testing::Message() << parameters.GetCodec() << ", at most " << largestPacket);
        CmGenericAudioTranscoder transcoder(parameters);
        CmGenericAudioDecoder decoder;
        CmGenericAudioStreamDataPacket output(true);
        const std::uint64_t rate = parameters.GetSamplingRate();
        std::uint64_t in = 0, out = 0;
        for (int i = 0; i < 60; ++i) {
            // Sizes vary between 1 and 601 bytes, so input rarely matches a frame. 0xFF is silence
            // in mu-law, and each byte is one sample.
            const auto input = MakePacket(MuLaw, Bytes(1 + i * 37 % 601, 0xFF));
            in += input.GetPayloadLength();
            for (bool more = true; more;) {
                transcoder.Transcode(input, output, more);
                // This still evaluates the loop condition, so an empty output ends the loop only
                // if nothing is left.
                if (output.IsEmpty()) continue;
                // The count does not include this packet yet, so it gives the time of the packet's
                // first sample.
                ASSERT_EQ(output.GetTimeStamp().GetAsMilliseconds(), static_cast<std::int64_t>(out * 1000 / rate));
                const std::uint64_t count = Decode(decoder, output).GetSampleCount();
                ASSERT_EQ(output.GetNumberOfSamples(), count == 1 ? 0 : count);
                ASSERT_LE(count, largestPacket);
                out += count;
            }
        }
        // When resampling, 129 input samples count as not delivered yet, and the rest is rounded
        // up: 1000 samples at 44100 Hz give 5512.5, so 5513.
        const std::uint64_t expected = rate == 8000 ? in : ((in - 129) * rate + 7999) / 8000;
        EXPECT_LE(out, expected);
        EXPECT_GE(out + heldByEncoder, expected);
    };
    const CmTimeSpan duration = CmTimeSpan::FromMilliseconds(10);
    check(CmPCMEncoderParameters(2, 44100, 16, 0, {}), 0, UINT32_MAX);
    // 10 ms at 48000 Hz is 480 samples. In the next row 100 bytes of G.711 hold 100 samples.
    check(CmPCMEncoderParameters(2, 48000, 8, 0, duration), 0, 480);
    check(CmCodecEncoderParameters(SmAudioCodec::G711, 2, 1, 8000, 16, 100), 0, 100);
    check(CmCodecEncoderParameters(SmAudioCodec::G726, 4, 1, 8000, 16), 7, UINT32_MAX);
    // 10 ms would be 441 samples, but a layer 2 frame cannot be split and has 1152. Up to 1151
    // samples may wait for a full one; for layer 1 the numbers are 384 and 383.
    check(CmMPEG1AudioEncoderParameters(1, 44100, 16, 0, duration, 2), 1151, 1152);
    check(CmMPEG1AudioEncoderParameters(2, 44100, 16, 10, {}, 1), 383, 384);
    // 2047 is one AAC frame of 1024 samples plus 1023 of an unfinished one.
    check(CmCodecEncoderParameters(SmAudioCodec::MPEG4AAC, 0, 1, 44100, 16), 2047, UINT32_MAX);
}

TEST(GenericAudioTranscoder, MemoryStaysLevelWhileARemainderIsPending) {
    // The first packet leaves part of a G.726 group behind, and all later ones add whole groups.
    CmGenericAudioTranscoder transcoder(CmCodecEncoderParameters(G726.codec, G726.codecParameter, 1, 8000, 16));
    CmGenericAudioStreamDataPacket output(true);
    bool more = false;
    // 163 samples are 20 groups of 8 and 3 left over, so the pending audio never becomes empty
    // later on.
    transcoder.Transcode(MakePacket(MuLaw, Bytes(163, 0xFF)), output, more);
    const auto input = MakePacket(MuLaw, Bytes(160, 0xFF));
    // Measured after the first packet, so that the codecs and first buffers are not counted.
    const std::int64_t before = NmTesting::GetHeapUse();
    for (int i = 0; i < 2000; ++i) transcoder.Transcode(input, output, more);
    EXPECT_EQ(output.GetNumberOfSamples(), 160u);
    // The loop passes 2000 * 320 = 640000 bytes of PCM through, so keeping even a small part of it
    // would exceed these 16384 bytes.
    EXPECT_LT(NmTesting::GetHeapUse() - before, 16 << 10);
}

TEST(GenericAudioTranscoder, ResetForgetsEverything) {
    CmGenericAudioTranscoder transcoder(CmPCMEncoderParameters(1, 16000, 16, 0, {}));
    CmGenericAudioStreamDataPacket first(true), output(true);
    const auto input = MakePacket(G726, MakeG726Payload(400));
    bool more = false;
    transcoder.Transcode(input, first, more);
    // Moves the codec state, the sequence number and the time on, so that the comparison fails if
    // Reset leaves one of them behind.
    transcoder.Transcode(input, output, more);
    transcoder.Reset();
    transcoder.Transcode(input, output, more);
    EXPECT_EQ(Bytes(output.GetData(), output.GetData() + output.GetLength()),
              Bytes(first.GetData(), first.GetData() + first.GetLength()));
}

// Each case gets through the steps before the one it names. The outer code must name that step,
// and the nested error must keep the original message.
TEST(GenericAudioTranscoder, NamesTheStepThatFailed) {
    const auto expect = [](const CmGenericAudioEncodeParameters& parameters, const SmAudioStreamFormat& format,
                           std::uint32_t code, const char* cause) {
        CmGenericAudioStreamDataPacket output(true);
        bool more = false;
        try {
            CmGenericAudioTranscoder(parameters).Transcode(MakePacket(format, Bytes(8)), output, more);
            ADD_FAILURE() << cause;
        } catch (const CmAudioTranscoderError& error) {
            EXPECT_EQ(error.GetErrorCode(), code);
            EXPECT_EQ(error.GetNestedError()->GetMessage(), cause);
        }
    };
    const CmPCMEncoderParameters pcm(1, 8000, 16, 0, {});
    expect(pcm, {SmAudioCodec::DTS, 0, 1, 8000, 16}, CmAudioTranscoderError::Decode, "Unknown codec found!");
    // PCM at 2 Hz can be decoded, but lies below the range of the resampler.
    expect(pcm, {SmAudioCodec::PCM, 0, 1, 2, 16}, CmAudioTranscoderError::Resample,
           "Only supports resampling from 2800Hz to 192kHz");
    // The constructor accepts stereo G.711; the encoder is created, and refuses it, only once
    // there is audio to encode.
    expect(CmCodecEncoderParameters(SmAudioCodec::G711, 1, 2, 8000, 16), MuLaw, CmAudioTranscoderError::Encode,
           "Error initializing audio encoder!");
}

}  // namespace
