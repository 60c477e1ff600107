// The rules of the codec-independent decoder, against decoders that follow a script.
#include <functional>

#include "MediaProcessing/GenericVideo/DecodingForTests.h"
#include "Testing/Errors.h"

namespace NmMediaProcessing {
namespace {

using enum SmDecoderImplementation;
using Policy = SmFallbackPolicy;

// Gets the implementation that is asked and whether it is a drain. It sets pictureReady to deliver a picture.
using Script = std::function<bool(SmDecoderImplementation, bool draining, SmVideoDecodingResult&)>;

// Lets the script answer in place of a codec. Each call that the script accepts gets a new 2 x 2
// surface, even if no picture is ready, so pictureReady alone tells whether there is one.
class CmScriptedDecoder : public ImVideoDecoder {
public:
    CmScriptedDecoder(const Script& script, SmDecoderImplementation implementation)
        : mScript(script), mImplementation(implementation) {}

    using ImVideoDecoder::Decode;
    bool Decode(const std::uint8_t* data, std::uint64_t, SmFrameInfo input, DxSurfacePtr& output,
                SmVideoDecodingResult& status) override {
        // The status is replaced before the script runs, so nothing is left of an earlier call. If
        // the script refuses, the policy it has set still reaches the caller, and output stays as
        // it was.
        status = {.frameTag = input.frameTag, .usedImplementation = mImplementation};
        if (!mScript(mImplementation, data == nullptr, status)) return false;
        output = std::make_shared<CmDxSurface>(2, 2);
        output->SetTimeStamp(input.time);
        return true;
    }
    void Reset() override {}
    const SmVideoDecoderConfiguration& GetConfiguration() const override { return mConfiguration; }
    void SetConfiguration(const SmVideoDecoderConfiguration& configuration) override { mConfiguration = configuration; }

private:
    // A reference, so that a test can assign a new script to the harness and change decoders that
    // exist already. The harness must outlive them.
    const Script& mScript;
    const SmDecoderImplementation mImplementation;
    SmVideoDecoderConfiguration mConfiguration;
};

// The decoder under test, which is also its own consumer. It counts what comes out and notes each
// decoder that the maker is asked for, in order.
struct SmHarness : CmSequentialVideoDecoder, ImSurfaceConsumer {
    explicit SmHarness(SmDecoderImplementation configured)
        : CmSequentialVideoDecoder({.decoderImplementation = configured}) {
        SetConsumer(this);
        SetDecoderMaker([this](std::uint32_t, SmDecoderImplementation implementation) {
            created += std::to_string(static_cast<int>(implementation));
            return std::make_unique<CmScriptedDecoder>(script, implementation);
        });
    }
    void OnSurface(const DxSurfacePtr& surface) override { surfaces.push_back(surface); }
    void OnDecodingFailed() override { ++failures; }
    void Feed() { Decode(Attach(VideoPacket(SmVideoCodec::H264, 0, SmPacketFlags::VideoKeyFrame))); }

    // The comma operator makes this return true in either case: data gives a picture, and a drain
    // gives none, which ends it.
    Script script = [](auto, bool draining, auto& status) { return status.pictureReady = !draining, true; };
    std::string created;  // One digit for each decoder.
    std::vector<DxSurfacePtr> surfaces;
    int failures = 0;
};

// With pictureFirst, one packet succeeds before the failures begin. The decoder made for it is the
// first digit of created.
struct SmFallbackCase {
    const char* name;
    SmDecoderImplementation configured;
    bool pictureFirst;
    Policy policy;  // With which every decoder fails.
    const char* created;
};
void PrintTo(const SmFallbackCase& c, std::ostream* out) { *out << c.name; }
class CmFallback : public testing::TestWithParam<SmFallbackCase> {};

TEST_P(CmFallback, TriesTheImplementationsInOrderAndEnds) {
    SmHarness harness(GetParam().configured);
    if (GetParam().pictureFirst) harness.Feed();
    // The first decoder, if there is one already, follows this script from its next call on.
    // However many decoders refuse the packet, the consumer hears of one failure.
    harness.script = [](auto, bool, auto& status) { return status.fallbackPolicy = GetParam().policy, false; };
    harness.Feed();
    EXPECT_EQ(harness.created, GetParam().created);
    EXPECT_EQ(harness.failures, 1);
}

// AutoNvidia goes through 6, 4, 7 and 5, while OnlyNvidia leaves out 4 and OnlyIntel leaves out 6.
// A picture that has come out keeps AutoNvidia at 6 unless the policy is Fallthrough, but does not
// keep OnlyIntel at 4. In the two bounded cases the first implementation is made six times, once
// and then five times again, before 7 and 5 get one attempt each.
INSTANTIATE_TEST_SUITE_P(
    , CmFallback,
    testing::Values(SmFallbackCase{"Auto", AutoNvidia, false, Policy::None, "6475"},
                    SmFallbackCase{"OnlyNvidia", OnlyNvidia, false, Policy::Fallthrough, "675"},
                    SmFallbackCase{"OnlyIntel", OnlyIntel, true, Policy::None, "475"},
                    SmFallbackCase{"FixedChoiceNeverFallsBack", HardwareNvidia, false, Policy::Fallthrough, "6"},
                    SmFallbackCase{"AutoKeepsWhatHasWorked", AutoNvidia, true, Policy::None, "6"},
                    SmFallbackCase{"AutoMovesWhenTold", AutoNvidia, true, Policy::Fallthrough, "6475"},
                    SmFallbackCase{"RetriesAreBounded", OnlyIntel, false, Policy::RetrySameDecoder, "44444475"},
                    SmFallbackCase{"RestartsAreBounded", OnlyNvidia, false, Policy::GoBackToOriginal, "66666675"}),
    NameOfCase);

TEST(GenericVideoDecoder, AFlushDeliversThePicturesOfAReplacedDecoder) {
    SmHarness harness(Ipp);
    // Shared by all decoders of this test, so the total is three pictures no matter which of them
    // is drained.
    int held = 3;
    harness.script = [&](auto, bool draining, auto& status) {
        // The count goes down only in a drain, because && does not evaluate its right side
        // otherwise. The fourth drain call finds 0 and delivers nothing.
        status.pictureReady = draining && held-- > 0;
        // Data is refused as long as pictures are held, which makes the harness replace a decoder
        // that still has some.
        if (!draining && held > 0) status.fallbackPolicy = Policy::RetrySameDecoder;
        return status.fallbackPolicy == Policy::None;
    };
    harness.Feed();
    harness.Flush();
    EXPECT_EQ(harness.surfaces.size(), 3u);
}

TEST(GenericVideoDecoder, ASecondConfigurationDoesNotHideAChangeOfImplementation) {
    SmHarness harness(Ipp);
    harness.Feed();
    harness.SetConfiguration({.decoderImplementation = HardwareIntel});
    // This configuration names the same implementation as the one before it. Compared with that
    // one alone, it would seem to need no new decoder, although the one in use was made for Ipp.
    harness.SetConfiguration({.scaleDivisor = 2, .decoderImplementation = HardwareIntel});
    harness.Feed();
    EXPECT_EQ(harness.GetUsedImplementation(), HardwareIntel);
}

TEST(GenericVideoDecoder, PicturesBeyondTheCountOfABlockGetEstimatedTimes) {
    SmHarness harness(Ipp);
    harness.script = [&](auto, bool, auto& status) {
        // Runs before the picture of this call is delivered. The calls see 0, 1, 2, 3 and 4
        // surfaces, so the fifth is the last and five pictures come from a block that declares
        // three.
        status.inputPending = harness.surfaces.size() < 4;
        return status.pictureReady = true;
    };
    harness.Decode(Attach(Block(SmPacketType::H264Block, SmPacketFlags::BlockEndIsLastImage, 1000, 1080, 3)));
    std::vector<std::pair<std::int64_t, bool>> times;
    for (const DxSurfacePtr& surface : harness.surfaces)
        times.emplace_back(surface->GetTimeStamp().GetAsMilliseconds(), surface->GetMarkerFlag());
    // The three declared pictures are spread from 1000 to 1080, 40 ms apart. Each further one is 1
    // ms after the last and carries the marker flag, which shows that its time is an estimate.
    EXPECT_EQ(times, (decltype(times){{1000, false}, {1040, false}, {1080, false}, {1081, true}, {1082, true}}));
}

TEST(GenericVideoDecoder, ADecoderThatNeverAdvancesIsAnErrorAndSoIsAudio) {
    using NmError::CmIntegrityError;
    SmHarness harness(Ipp);
    int rounds = 0;
    // Accepts the data but says each time that input is left, and never has a picture.
    harness.script = [&](auto, bool, auto& status) { return ++rounds, status.inputPending = true; };
    EXPECT_EQ(NmTesting::CodeOf<CmIntegrityError>([&] { harness.Feed(); }),
              NmError::CmIntegrityErrorCode::InvalidState);
    // The exact limit of calls for one packet, after which the decoder throws instead of going
    // round for ever.
    EXPECT_EQ(rounds, 1000);
    EXPECT_EQ(NmTesting::CodeOf<CmIntegrityError>([&] { harness.Decode(Attach(AudioPacket(8, 8000))); }),
              NmError::CmIntegrityErrorCode::OutOfRange);
}

TEST(DecodedFrameTracker, TagsWrapAndAKeyPictureForgetsTheOlderHalf) {
    const Bytes bytes = VideoPacket(SmVideoCodec::H264, 0, SmPacketFlags::QuarterTurn | SmPacketFlags::VerticalFlip);
    const CmRawVideoByteDataAccess packet(Attach(bytes), false, nullptr);
    CmDecodedFrameTracker tracker;
    EXPECT_EQ(tracker.AddRepeat(), 0);
    // Uses up each tag once. The next one is 1 again and not 0, which AddRepeat returned above
    // when there was nothing to repeat.
    for (int i = 0; i < CmDecodedFrameTracker::LastTag; ++i) tracker.Add(packet);
    EXPECT_EQ(tracker.AddRepeat(), 1);

    CmStandardImageAttributes attributes;
    attributes.isKeyFrame = true;
    // Because isKeyFrame is set beforehand, this call also forgets the tags that count as older
    // than 3.
    ASSERT_TRUE(tracker.Lookup(3, attributes));
    EXPECT_EQ(attributes.orientation, (SmImageOrientation{1, true, false}));
    // Age is counted round the circle of tags, not by the order of the calls. Going back from 3,
    // the tags 2, 1 and 10000 down to 5003 are the older 5000, and 3 to 5002 remain. Tag 1 is
    // forgotten although it was given last.
    for (const int tag : {1, 2, 3, 5002, 5003, 10000})
        EXPECT_EQ(tracker.Find(tag) != nullptr, tag == 3 || tag == 5002) << tag;
}

}  // namespace
}  // namespace NmMediaProcessing
