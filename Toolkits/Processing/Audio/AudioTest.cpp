/*
 * Runs the audio stages over a scripted source and judges them by the samples or the codec that
 * come out. The Append functions and SamplesOf flatten items into one list of 16-bit samples, so
 * that results can be compared however the audio was cut into packets and records. The expected
 * samples come from ffmpeg, or from the same chain after a different move.
 */
#include <gtest/gtest.h>

#include <cstring>

#include "MediaProcessing/GenericByteData/GenericByteDataHelpers.h"
#include "Testing/Errors.h"
#include "Testing/TemporaryFolder.h"
#include "Toolkits/Framework/Properties/Properties.h"
#include "Toolkits/Processing/Testing/TestChain.h"

namespace {

using namespace NmMediaProcessing;
using namespace NmTesting;
using namespace NmToolkit;
using CmSamples = std::vector<std::int16_t>;

void Append(CmSamples& samples, const void* bytes, std::size_t size) {
    // An empty body may have no pointer, and memcpy must not get a null pointer even for zero
    // bytes.
    if (size == 0) return;
    samples.resize(samples.size() + size / 2);
    std::memcpy(samples.data() + samples.size() - size / 2, bytes, size);
}

// Goes down into vectors by calling itself. The vector cast comes first, so an item that is of
// both kinds is read through its elements. An item of neither kind adds nothing.
void Append(CmSamples& samples, const ImData& item) {
    if (const auto* vector = dynamic_cast<const ImMediaDataVector*>(&item))
        for (const ImMediaData* element : vector->GetMediaDataVector()) Append(samples, *element);
    else if (const auto* media = dynamic_cast<const ImMediaData*>(&item))
        Append(samples, media->GetMediaBodyPointer(), media->GetMediaBodySize());
}

CmSamples SamplesOf(const CmItems& items) {
    CmSamples samples;
    for (const CmItem& item : items) Append(samples, *item);
    return samples;
}

std::uint32_t CodecOf(const ImData& record) {
    const ImMediaData& first = *ElementsOf(record).at(0);
    return CmRawAudioByteDataAccess(CmGenericByteData(first.GetDataPointer(), first.GetDataSize()), nullptr).codec;
}

struct SmCodecCase {
    const char* name;
    std::uint32_t codec;
    std::vector<std::string> inputFormat;
    // The largest difference allowed for one sample. G711 maps each byte to a fixed sample and
    // must agree exactly, while AAC decoders may round differently.
    int tolerance;
};
class CmAudioCodecs : public testing::TestWithParam<SmCodecCase> {};

// ffmpeg decodes the joined payloads as one stream, so a stage that lost its decoder's state
// between two records would differ from it after the seam.
TEST_P(CmAudioCodecs, AgreeWithFfmpegAcrossRecordsAndLive) {
    const CmClip clip = MakeAudioClip({.codec = GetParam().codec, .sampleRate = 16000});
    const CmTemporaryFolder folder;
    const std::string input = folder / "coded", output = folder / "pcm";
    WriteText(input, JoinPayloads(clip));
    std::vector<std::string> arguments = GetParam().inputFormat;
    arguments.insert(arguments.end(), {"-i", input, "-f", "s16le", output});
    RunFfmpeg(arguments);
    CmSamples expected;
    const std::string bytes = ReadText(output);
    Append(expected, bytes.data(), bytes.size());

    CmSourceScript microphone;
    microphone.AddRecords(clip, 3);
    microphone.PushLive(clip);
    CmTestChain chain(microphone, Nest({"audio_decoder sampling_rate='16000'"}));
    const CmSamples recorded = SamplesOf(chain.Connect().Walk());
    ASSERT_EQ(recorded.size(), expected.size());
    for (std::size_t i = 0; i < recorded.size(); ++i) ASSERT_NEAR(recorded[i], expected[i], GetParam().tolerance) << i;
    EXPECT_EQ(SamplesOf(chain.Start().PullAll()), recorded);
}
INSTANTIATE_TEST_SUITE_P(, CmAudioCodecs,
                         testing::Values(SmCodecCase{"G711", SmAudioCodec::G711, {"-f", "mulaw", "-ar", "16000"}, 0},
                                         SmCodecCase{"AAC", SmAudioCodec::MPEG4AAC, {"-f", "aac"}, 64}),
                         NameOfRow);

TEST(AudioDecoder, KeepsItsStateOnlyWhileTheAudioContinues) {
    CmSourceScript microphone;
    microphone.AddRecords(MakeAudioClip({.codec = SmAudioCodec::MPEG4AAC, .sampleRate = 16000}), 3);
    microphone.SetProperty(0, PropertyKeys::ExportDisallowed, CmBooleanProperty(true));
    CmTestChain chain(microphone, Nest({"audio_decoder sampling_rate='44100' channels='2.9'"}));
    chain.Connect({PropertyKeys::ExportDisallowed});
    const auto get = [&] {
        CmSamples samples;
        Append(samples, *chain.Get());
        return samples;
    };
    // Decodes the first record, so that there is state to keep or to lose, then returns the record
    // where the move arrives.
    const auto secondRecord = [&](const auto& move) {
        chain->MoveFirst();
        get();
        move();
        return get();
    };
    // The second get follows no move, so Process finds mDecodedRecord still set and resets the
    // transcoder. The same record then gives other samples.
    const CmSamples continued = secondRecord([&] { chain->MoveNext(); }), again = get();
    EXPECT_NE(again, continued);
    EXPECT_EQ(secondRecord([&] { chain->MoveTo(ClipBeginTime, MoveToMode::TimeAfter); }), continued);
    // An AAC packet of 1024 samples lasts 64 ms at 16 kHz, so with three packets to a record the
    // second record begins at 192. ContinuesAudio does not accept this mode, so the transcoder is
    // reset although the move arrives at the same record.
    EXPECT_EQ(secondRecord([&] { chain->MoveTo(ClipBeginTime + 192, MoveToMode::TimeOrBefore); }), again);
    EXPECT_EQ(ValueOf<ImBooleanProperty>(*chain.Get(), PropertyKeys::ExportDisallowed), true);
}

TEST(AudioDecoder, SkipsWhatIsNotAudio) {
    CmSourceScript microphone;
    microphone.PushLive(MakeMetadataPacket("<a/>", ClipBeginTime));
    microphone.PushLive(MakeAudioClip({.milliseconds = 40}));
    CmTestChain chain(microphone, Nest({"audio_decoder"}));
    // The metadata costs one pull without an item, and the audio behind it comes with the next.
    EXPECT_EQ(chain.Start().Pull(), nullptr);
    EXPECT_NE(chain.Pull(), nullptr);
}

TEST(ConditionalAudioDecoder, PassesTheListedCodecsInPlaybackOnly) {
    const CmClip clip = MakeAudioClip({.milliseconds = 40});
    CmSourceScript microphone;
    microphone.AddRecords(clip);
    microphone.PushLive(clip);
    CmTestChain chain(microphone, Nest({"conditional_audio_decoder pass_format='G726' pass_format_update_key='k'"}));
    EXPECT_EQ(CodecOf(*chain.Connect().Walk().at(0)), SmAudioCodec::PCM);
    // Names match without regard to case, and PCM_LAW is another name for G711, so the clip now
    // passes.
    chain->UpdateConfiguration("k", "dts,pcm_law");
    EXPECT_EQ(CodecOf(*chain.Get()), SmAudioCodec::G711);
    chain->UpdateConfiguration("k", "G726");
    EXPECT_EQ(CodecOf(*chain.Get()), SmAudioCodec::G711);
    // The blank after the comma is not trimmed, so the second name is " G726", which is unknown.
    EXPECT_EQ(CodeOf<ImNotSupportedError>([&] { chain->UpdateConfiguration("k", "G711, G726"); }),
              ImNotSupportedError::Codec);
    // Live audio is decoded although G711 now passes in playback: 40 ms at 8 kHz are 320 samples.
    EXPECT_EQ(SamplesOf(chain.Start().PullAll()).size(), 320u);
}

}  // namespace
