// Decoding on simulated cards, compared with decoding in software. The library describes the hardware once in a
// process, so every test builds its machine in a process of its own.
#include <thread>

#include "MediaProcessing/GenericVideo/DecodingForTests.h"
#include "MediaProcessing/HardwareLoadBalancer/DecodingHardwareLoadBalancer.h"
#include "MediaProcessing/Image/Operations/ImageColorFormatConvert.h"
#include "MediaProcessing/NvidiaSDKCodec/NvidiaInformation.h"
#include "Platform/Testing/Cards/TestIntel.h"
#include "Platform/Testing/Cards/TestNvidia.h"
#include "Platform/Testing/TestGraphics.h"
#include "Platform/Video/MediaSdkRuntime.h"
#include "Testing/ManualClock.h"
#include "Testing/OwnProcess.h"

namespace NmMediaProcessing {
namespace {

using namespace NmPlatform;
using enum SmDecoderImplementation;
using Codec = SmVideoCodec;
using NmDecodingHardwareLoadBalancer::CmDecodingHardwareLoadBalancer;
using NmHardwareInformation::SmDecodingCodec;
using NmTesting::InOwnProcess;
using testing::ElementsAre;

// The LUID ties a card to one of the graphics adapters that SmMachine installs. A card whose LUID
// matches none of them has no adapter to share textures with.
const SmTestCard CardA{.busId = "a", .name = "Card A", .luid = {1, 0}};
const SmTestCard CardB{.busId = "b", .name = "Card B", .luid = {2, 0}};

// Adapter 0 is the Intel graphics. Time stands still, so no load is sampled unless a test asks for it.
struct SmMachine {
    // The members are initialized in the order in which they are declared, so the clock, the
    // graphics and the Intel runtime are in place before the cards are installed.
    explicit SmMachine(std::vector<SmTestCard> cards) : nvidia(CmTestNvidia::Install(std::move(cards))) {}

    // Samples at once, because with a clock that stands still the new load would not be noticed by
    // itself.
    void SetLoad(std::size_t card, const SmTestCardLoad& load) {
        nvidia.SetLoad(card, load);
        NmHardwareInformation::CmNvidiaUtilizationRetriever::GetInstance().SampleAllDevices();
    }
    // Call this only after the viewers on the hardware and their surfaces are gone. A surface that
    // is still held keeps its texture or card memory alive and would be reported here.
    void ExpectNothingAlive() {
        EXPECT_EQ(nvidia.DescribeWhatIsAlive(), "");
        EXPECT_EQ(intel.GetSessionCount(), 0);
        EXPECT_EQ(graphics.GetLiveTextureCount(), 0u);
        EXPECT_EQ(graphics.GetMappingCount(), 0);
        EXPECT_EQ(CmDecodingHardwareLoadBalancer::GetInstance().GetStreamCount(), 0u);
    }

    NmTesting::CmManualClock clock{NmTesting::SmSleeps::AdvanceTheClock};
    // The order gives the adapters their indexes: 0 is Intel, 1 and 2 are the adapters of CardA
    // and CardB.
    CmTestGraphics& graphics = CmTestGraphics::Install({{.vendorId = SmTestAdapter::IntelVendor},
                                                        {.vendorId = SmTestAdapter::NvidiaVendor, .luid = CardA.luid},
                                                        {.vendorId = SmTestAdapter::NvidiaVendor, .luid = CardB.luid}});
    CmTestIntel& intel = CmTestIntel::Install(0);
    CmTestNvidia& nvidia;
};

// Keeps the surfaces themselves, so that a decoder which wrote into a delivered one would be noticed.
class CmViewer {
public:
    explicit CmViewer(const SmVideoDecoderConfiguration& configuration) : decoder(configuration) {}

    // An empty packet flushes the decoder.
    void Decode(const CmGenericByteData& packet) {
        // One packet can yield no picture or several. The same packet is passed again until the
        // decoder reports that nothing is pending. A failed call is counted and does not end the
        // loop by itself.
        for (bool pending = true, taken = false; pending;) {
            DxSurfacePtr surface;
            if (!decoder.DecodeSurface(packet, surface, pending, taken)) ++failures;
            if (taken) surfaces.push_back(surface);
        }
    }
    // Brings out the pictures that the decoder still holds back, for example because of B
    // pictures.
    void Flush() { Decode({}); }
    // Each packet is attached to a copy of its bytes, so the clip stays unchanged and can be
    // decoded again for a comparison. Returns the viewer so that calls can be chained.
    CmViewer& Feed(std::span<const NmTesting::SmClipPacket> packets) {
        for (const NmTesting::SmClipPacket& packet : packets) Decode(Attach(Bytes(packet.bytes)));
        return *this;
    }
    CmViewer& DecodeAll(const CmClip& clip) {
        Feed(clip).Flush();
        return *this;
    }
    // The ID of a card, or the name of the implementation.
    std::string GetDevice() const {
        std::string name, id;
        decoder.GetImplementationDetails(name, id);
        // Only an NVDEC decoder is told apart by card, which gives "a" or "b". For others the name
        // of the implementation is returned, such as "hardwareIntel" or "ipp".
        return decoder.IsNvdecDecoder() ? id : GetDecoderImplementationName(decoder.GetUsedImplementation());
    }

    // Declared before the surfaces, so it is destroyed after them.
    CmGenericVideoDecoder decoder;
    // In the order of delivery. They stay alive until a test clears them.
    std::vector<DxSurfacePtr> surfaces;
    int failures = 0;
};

// Reads the surface as its own kind of reader would, and converts it to the format of the reference.
Bytes GetPixelsLike(CmDxSurface& surface, const CmImage& reference, SmSurfaceSize size) {
    CmImage image;
    surface.GetImage(image, false);
    CmImageColorFormatConvert(reference.GetColorFormat(), 0).Execute(image);
    const auto& plane = image.Allocator().GetPlane(0);
    // If the sizes agree, the whole image is compared. Otherwise only the part that the reference
    // has is copied below.
    if (image.GetWidth() == size.width && image.GetHeight() == size.height) return GetPixels(image);
    Bytes pixels;  // A texture has even sides.
    // Copies `size.width` pixels of each row and leaves out the padding. A picture of 45 x 33 that
    // arrives in a texture of 46 x 34 loses its last column and its last row here. Plane 0 is
    // enough for BGR24 and Gray, which have no other.
    for (std::uint32_t y = 0; y < size.height; ++y)
        pixels.insert(pixels.end(), plane.GetPixelAddress(0, y), plane.GetPixelAddress(size.width, y));
    return pixels;
}

// The software decoder's picture in the colour format that the card has delivered.
void ExpectSamePicture(CmDxSurface& actual, CmDxSurface& expected, double tolerance) {
    // Times and aspect ratio must agree exactly. The tolerance is for pixels only.
    EXPECT_EQ(actual.GetTimeStamp(), expected.GetTimeStamp());
    EXPECT_EQ(actual.GetPacketTime(), expected.GetPacketTime());
    EXPECT_DOUBLE_EQ(actual.GetPixelAspectRatio(), expected.GetPixelAspectRatio());
    CmImage delivered, reference;
    actual.GetImage(delivered, false);
    expected.GetImage(reference, false);
    // If the picture was delivered as RGB, the reference has to be converted by other code than
    // the delivered one. The two may round differently, which is why the limit below rises by 2.
    const bool isConverted = IsRGB(delivered.GetColorFormat());
    if (isConverted || delivered.GetColorFormat() == SmColorFormat::Gray)
        CmImageColorFormatConvert(isConverted ? SmColorFormat::BGR24 : SmColorFormat::Gray, 0).Execute(reference);
    // With a tolerance of 0 and no conversion to RGB, the mean difference must be 0. The picture
    // of half size is allowed 14, or 16 if it arrives as RGB.
    EXPECT_LE(GetMeanDifference(GetPixelsLike(actual, reference, expected.GetImageSize()), GetPixels(reference)),
              tolerance + (isConverted ? 2 : 0));
}

// The expected surfaces must not be empty, or a clip that nobody can decode would pass as equal.
void ExpectSameSurfaces(const CmViewer& actual, const CmViewer& expected, double tolerance = 0) {
    EXPECT_EQ(actual.failures, 0);
    ASSERT_FALSE(expected.surfaces.empty());
    ASSERT_EQ(actual.surfaces.size(), expected.surfaces.size());
    // Stops at the first picture that differs, so that one fault does not fill the log. HasFailure
    // looks at the whole test, so an earlier failure also skips the comparison of pictures.
    for (std::size_t i = 0; i < actual.surfaces.size() && !testing::Test::HasFailure(); ++i) {
        SCOPED_TRACE(i);
        ExpectSamePicture(*actual.surfaces[i], *expected.surfaces[i], tolerance);
    }
}

// Makes 12 pictures in two groups of 6, so packet 6 starts the second group. JPEG has no B
// pictures. The other codecs get 3, so that pictures are coded in another order than they are
// shown, and an aspect ratio that is not 1.
CmClip MakeClip(std::uint32_t codec, int width = 96, int height = 64, const char* pixelFormat = "yuv420p") {
    // The source is rounded up to even sides and the filter scales it to the size that was asked
    // for. For a width of 45 the source has 46.
    return MakeVideoClip({.codec = codec,
                          .width = width + width % 2,
                          .height = height + height % 2,
                          .pictures = 12,
                          .groupLength = 6,
                          .bPictures = codec == Codec::JPEG ? 0 : 3,
                          .filters = "gblur=sigma=2,scale=" + std::to_string(width) + ":" + std::to_string(height) +
                                     ",setsar=" + (codec == Codec::JPEG ? "1" : "4/3"),
                          .arguments = {"-pix_fmt", codec == Codec::JPEG ? "yuvj420p" : pixelFormat}});
}

// Joins clips that differ in size or colour range, so a decoder has to adapt in the middle of a
// stream. JPEG goes from 96 x 64 to the odd size 45 x 33, which gives 24 pictures. The others
// first change to full range and then to 128 x 72, which gives 36.
CmClip MakeClipThatChangesItsFormat(std::uint32_t codec) {
    CmClip clip = MakeClip(codec);
    const auto append = [&clip](const CmClip& more) { clip.insert(clip.end(), more.begin(), more.end()); };
    if (codec == Codec::JPEG) {
        append(MakeClip(codec, 45, 33));
    } else {
        append(MakeClip(codec, 96, 64, "yuvj420p"));
        append(MakeClip(codec, 128, 72));
    }
    // The parts were made separately, so the joined clip is stamped as one.
    return StampInCodingOrder(clip, codec);
}

struct SmCodecCase {
    const char* name;
    std::uint32_t codec;
};
class CmCards : public testing::TestWithParam<SmCodecCase> {};

TEST_P(CmCards, GiveThePicturesOfTheSoftwareDecoders) {
    const std::uint32_t codec = GetParam().codec;
    // The clips are made once, before the separate process starts, and the code in it reads them.
    std::vector<CmClip> clips{MakeClipThatChangesItsFormat(codec)};
    // The same pictures again, but packed in blocks.
    if (codec != Codec::JPEG) clips.push_back(JoinIntoBlocks(clips.front(), codec));
    InOwnProcess([&] {
        SmMachine machine({CardA});
        for (const CmClip& clip : clips) {
            // Takes the configuration by value, because it is changed to software for the
            // reference. All other settings stay the same for both decoders.
            const auto compare = [&](SmVideoDecoderConfiguration configuration, double tolerance = 0) {
                SCOPED_TRACE(testing::Message() << GetDecoderImplementationName(configuration.decoderImplementation)
                                                << ", textures " << configuration.surfaceOutput << ", colours "
                                                << configuration.outputColor << ", packets " << clip.size());
                CmViewer card(configuration);
                card.DecodeAll(clip);
                // Makes sure that the hardware did the work. If the decoder had fallen back to
                // software, the comparison below would prove nothing.
                EXPECT_EQ(card.GetDevice(), configuration.decoderImplementation == OnlyIntel ? "hardwareIntel" : "a");
                configuration.decoderImplementation = Ipp;
                ExpectSameSurfaces(card, CmViewer(configuration).DecodeAll(clip), tolerance);
            };
            // For each clip this gives 28 comparisons: 6 colours and 2 x 4 variants, each with and
            // without textures. JPEG has 20, because the Intel variants are left out.
            for (const bool textures : {false, true}) {
                for (std::uint32_t colors = 0; colors <= 5; ++colors)
                    compare({.decoderImplementation = AutoNvidia, .surfaceOutput = textures, .outputColor = colors});
                for (const auto hardware : {OnlyNvidia, OnlyIntel}) {
                    if (hardware == OnlyIntel && codec == Codec::JPEG) continue;
                    const SmVideoDecoderConfiguration plain{.decoderImplementation = hardware,
                                                            .surfaceOutput = textures};
                    // Each variant changes one setting of `plain`, so a failure points to that
                    // setting.
                    SmVideoDecoderConfiguration keys = plain, gray = plain, half = plain;
                    keys.frameSelection = SmFrameSelection::KeyPictures;
                    gray.luminanceOnly = true;
                    half.scaleDivisor = 2;
                    compare(plain);
                    compare(keys);
                    compare(gray);
                    compare(half, 14);  // The card's scaler shifts this small picture by half a pixel.
                }
            }
        }
        // Proves that the texture output took the direct path at least once and did not always go
        // through host memory.
        EXPECT_GT(machine.nvidia.Calls().GetCount("CopyToTexture"), 0u);
        // Intel has to be used for H264 and H265. For JPEG at most one such call may occur.
        EXPECT_EQ(machine.intel.Calls().GetCount("SetDevice") > 1, codec != Codec::JPEG);
        machine.ExpectNothingAlive();
    });
}

TEST_P(CmCards, RecoverFromADamagedPacketAtTheNextGroup) {
    const std::uint32_t codec = GetParam().codec;
    const CmClip clip = StampInCodingOrder(MakeClip(codec), codec);
    constexpr std::size_t groupLength = 6;
    InOwnProcess([&] {
        SmMachine machine({CardA});
        CmViewer software({.decoderImplementation = Ipp});
        // The reference starts at the second group, which contains no damage and needs nothing
        // from the first.
        software.Feed(std::span(clip).subspan(groupLength)).Flush();
        // 18 runs for each codec: three implementations, two positions and three sizes of the
        // intact part. Packet 0 starts the group, and packet 2 lies within it.
        for (const auto implementation : {AutoNvidia, HardwareNvidia, OnlyIntel})
            for (const std::size_t index : {0, 2})
                for (const std::size_t keptBytes : {0, 12, 40}) {
                    SCOPED_TRACE(testing::Message()
                                 << GetDecoderImplementationName(implementation) << " " << index << " " << keptBytes);
                    CmClip damaged = clip;
                    Bytes& bytes = damaged[index].bytes;
                    // Overwrites the payload after the first `keptBytes` bytes and leaves the
                    // packet header and the length as they were. For a short packet the start is
                    // limited to its end, so nothing is written outside.
                    std::fill(bytes.begin() + std::min(SmPacketLength::VideoHeader + keptBytes, bytes.size()),
                              bytes.end(), 0x55);
                    CmViewer viewer({.decoderImplementation = implementation});
                    // The damaged packet may fail, so the failures are forgotten. Only the
                    // pictures of the second group are judged.
                    viewer.DecodeAll(damaged).failures = 0;
                    // Must come before the erase, which would start before the first surface if
                    // there were fewer than 6.
                    ASSERT_GE(viewer.surfaces.size(), groupLength);
                    // Keeps the last 6 surfaces. If 9 have arrived, the first 3 belong to the
                    // damaged group and are dropped.
                    viewer.surfaces.erase(viewer.surfaces.begin(), viewer.surfaces.end() - groupLength);
                    ExpectSameSurfaces(viewer, software);
                }
        EXPECT_EQ(machine.nvidia.DescribeWhatIsAlive(), "");
    });
}

INSTANTIATE_TEST_SUITE_P(, CmCards,
                         testing::Values(SmCodecCase{"H264", Codec::H264}, SmCodecCase{"H265", Codec::H265},
                                         SmCodecCase{"JPEG", Codec::JPEG}),
                         NameOfCase);

TEST(Cards, WithoutSharedTexturesPicturesArriveThroughHostMemory) {
    const CmClip clip = MakeClip(Codec::H264);
    // Two reasons for having no shared textures: the card refuses to register them, or no adapter
    // has its LUID.
    SmTestCard refusing = CardA, withoutAdapter = CardA;
    refusing.registersTextures = false;
    withoutAdapter.luid = {9, 9};
    for (const SmTestCard& card : {refusing, withoutAdapter})
        InOwnProcess([&] {
            SmMachine machine({card});
            ExpectSameSurfaces(CmViewer({.decoderImplementation = HardwareNvidia}).DecodeAll(clip),
                               CmViewer({.decoderImplementation = Ipp}).DecodeAll(clip));
            EXPECT_EQ(machine.nvidia.Calls().GetCount("CopyToTexture"), 0u);
            // A refusal has to be remembered. Trying again for each picture would give a higher
            // count.
            EXPECT_LE(machine.nvidia.Calls().GetCount("RegisterTexture"), 1u);
            machine.ExpectNothingAlive();
        });
}

TEST(Cards, ACardKeepsFewSurfacesWhileAWindowIsResized) {
    const CmClip clip = MakeVideoClip({.width = 320, .height = 240, .pictures = 60});
    InOwnProcess([&] {
        SmMachine machine({CardA});
        SmVideoDecoderConfiguration configuration{.decoderImplementation = HardwareNvidia};
        CmViewer viewer(configuration);
        for (const NmTesting::SmClipPacket& packet : clip) {
            // Both sides grow by 2 for each packet, so buffers of the previous size do not fit the
            // next picture.
            configuration.targetWidth = configuration.targetHeight += 2;
            viewer.decoder.SetConfiguration(configuration);
            // Surfaces are released at once, so memory that stays allocated is held by the decoder
            // and not by this test.
            viewer.Feed({&packet, 1}).surfaces.clear();
        }
        EXPECT_EQ(viewer.failures, 0);
        auto& calls = machine.nvidia.Calls();
        EXPECT_GE(calls.GetCount("AllocatePitched"), 100u) << "Each picture has another size.";
        // Allocations minus releases is what is still alive. Without a limit, a cache of old sizes
        // would grow with each step.
        EXPECT_LT(calls.GetCount("AllocatePitched") - calls.GetCount("Free"), 10u);
    });
}

TEST(Cards, APictureThatDoesNotComeShiftsNoTime) {
    const CmClip plain = MakeVideoClip({.width = 96, .height = 64, .pictures = 5});
    // The clip starts at time 0, in steps of 40 ms. The picture at 0 is not delivered, and the
    // other four must keep their own times.
    const CmClip from1970 = StampInCodingOrder(plain, Codec::H264, 0);
    CmClip withGap = StampInCodingOrder(plain, Codec::H264, 40);
    // In H.264 these bytes are a start code and an access unit delimiter, so the packet contains
    // no picture. Its time, 90, must not appear in the result or move the times of the pictures
    // after it.
    withGap.insert(withGap.begin() + 2, NmTesting::MakeVideoPacket(Codec::H264, Bytes{0, 0, 0, 1, 9, 16}, 90, 40));
    InOwnProcess([&] {
        const SmMachine machine({CardA});
        const auto getTimes = [](const CmClip& clip) {
            std::vector<std::int64_t> times;
            for (const CmImage& image : DecodeAll(clip, {.decoderImplementation = HardwareNvidia}))
                times.push_back(GetTime(image));
            return times;
        };
        EXPECT_THAT(getTimes(from1970), ElementsAre(40, 80, 120, 160));
        EXPECT_THAT(getTimes(withGap), ElementsAre(40, 80, 120, 160, 200));
    });
}

TEST(Cards, AResetDropsHeldPicturesAndASeekTargetWithholdsEarlierOnes) {
    const CmClip clip = StampInCodingOrder(MakeClip(Codec::H264), Codec::H264);
    InOwnProcess([&] {
        const SmMachine machine({CardA});
        for (const bool deferred : {false, true}) {
            CmViewer viewer({.decoderImplementation = HardwareNvidia, .deferReset = deferred});
            // Four packets leave pictures inside the decoder, and Reset has to drop them. What was
            // delivered before is cleared, so only pictures of the second pass are counted.
            viewer.Feed(std::span(clip).first(4)).decoder.Reset();
            viewer.surfaces.clear();
            viewer.decoder.SetSeekTarget(NmTimeStamp::CmTimeStamp(TimeOfPicture(2)));
            // The clip starts again from its first packet. Pictures 0 and 1 are decoded but
            // withheld, so 10 of 12 arrive and the first is picture 2.
            ASSERT_EQ(viewer.DecodeAll(clip).surfaces.size(), clip.size() - 2);
            EXPECT_EQ(viewer.surfaces.front()->GetTimeStamp().GetAsMilliseconds(), TimeOfPicture(2));
        }
        // One creation for both rounds: the hardware decoder survives either kind of reset and is
        // used again by the second viewer.
        EXPECT_EQ(machine.nvidia.Calls().GetCount("CreateDecoder"), 1u);
    });
}

TEST(Cards, StreamsFillTheCardsAndThenWhatElseDecodesThem) {
    const CmClip video = MakeClip(Codec::H264), jpeg = MakeClip(Codec::JPEG);
    InOwnProcess([&] {
        SmMachine machine({CardA, CardB});
        // A deque does not move its elements when it grows at the end, so a viewer stays where it
        // was built.
        std::deque<CmViewer> viewers;
        const auto add = [&](const CmClip& clip) {
            // One packet is enough to make the decoder choose its device.
            return viewers.emplace_back(SmVideoDecoderConfiguration{}).Feed(std::span(clip).first(1)).GetDevice();
        };
        // Intel graphics have the fewest streams at times, so they are left out until the cards have theirs.
        for (const char* card : {"a", "b", "a", "b"}) EXPECT_EQ(add(jpeg), card);
        // Both cards have two streams now. The load on "a" sends the next one to "b".
        machine.SetLoad(0, {.decoder = 60, .gpu = {60}});
        EXPECT_EQ(add(jpeg), "b");
        // Now "b" is passed over as well because of its memory. H264 goes to the Intel graphics,
        // and JPEG, which they do not take here, to software.
        machine.SetLoad(1, {.usedMemory = 3700});
        EXPECT_EQ(add(video), "hardwareIntel");
        EXPECT_EQ(add(jpeg), "ipp");
        // One thread has driven both cards, and keeps doing so.
        for (CmViewer& viewer : viewers) viewer.surfaces.clear();
        // The first two viewers are on different cards. They decode the whole clip again on this
        // thread.
        for (std::size_t i = 0; i < 2; ++i)
            ExpectSameSurfaces(viewers[i].DecodeAll(jpeg), CmViewer({.decoderImplementation = Ipp}).DecodeAll(jpeg));
        // Ends the streams, which would otherwise be counted as alive.
        viewers.clear();
        machine.ExpectNothingAlive();
    });
}

TEST(Cards, AStreamLeavesAnOverloadedCardAtAKeyFrameAndLosesNoPicture) {
    const CmClip clip = MakeClip(Codec::H264);
    InOwnProcess([&] {
        SmMachine machine({CardA, CardB});
        CmViewer software({.decoderImplementation = Ipp}), viewer({.decoderImplementation = OnlyNvidia});
        software.DecodeAll(clip);
        // Half of the first group is decoded on "a" before the load rises.
        viewer.Feed(std::span(clip).first(3));
        machine.SetLoad(0, {.decoder = 95});
        // Time has to pass by hand, or the decoder would see no time since its last look at the
        // load.
        machine.clock.Advance(NmTimeStamp::CmTimeSpan::FromSeconds(2));
        // Packets 3 to 5 depend on pictures that "a" holds, so the stream must stay there. Packet
        // 6 is a key frame and can be decoded on "b" without them.
        EXPECT_EQ(viewer.Feed(std::span(clip).subspan(3, 3)).GetDevice(), "a");
        EXPECT_EQ(viewer.Feed(std::span(clip).subspan(6)).GetDevice(), "b");
        viewer.Flush();
        ExpectSameSurfaces(viewer, software);
    });
}

TEST(Cards, FiveFailedCreationsPutACardOnTheBlacklist) {
    const CmClip clip = MakeClip(Codec::H264);
    // Only the unknown error counts against the card. Running out of memory can pass, so it must
    // not put the card on the list.
    for (const SmCudaStatus failure : {SmCudaStatus::Unknown, SmCudaStatus::OutOfMemory})
        InOwnProcess([&] {
            const SmMachine machine({CardA});
            machine.nvidia.Calls().Fail("CreateDecoder", failure, CmCallScript::Always);
            CmViewer viewer({.decoderImplementation = OnlyNvidia});
            viewer.DecodeAll(clip);
            const bool blacklisted =
                CmDecodingHardwareLoadBalancer::GetInstance().IsBlacklisted("a", SmDecodingCodec::H264);
            ASSERT_EQ(blacklisted, failure == SmCudaStatus::Unknown);
            if (!blacklisted) return;
            // After the fifth failure no further creation may be tried.
            EXPECT_EQ(machine.nvidia.Calls().GetCount("CreateDecoder"), 5u);
            EXPECT_EQ(viewer.GetDevice(), "ipp");
            // The packets that arrived during the failed attempts must not be lost, so the
            // software decoder has to deliver the clip from its first picture.
            ExpectSameSurfaces(viewer, CmViewer({.decoderImplementation = Ipp}).DecodeAll(clip));
        });
}

// Fails one call of the script while the clip is decoded. Every picture that still comes must be right.
void ExpectSoundFailure(SmMachine& machine, const CmClip& clip, const SmVideoDecoderConfiguration& configuration,
                        const CmViewer& software, CmCallScript& script, const std::function<void()>& fail) {
    {
        // The inner block destroys the viewer and its surfaces before the check that nothing is
        // alive.
        CmViewer viewer(configuration);
        script.Reset();
        // The failure is set up only now, so building the viewer is not affected by it.
        fail();
        bool hasThrown = false;
        // One round more than there are packets. The last one passes an empty packet and flushes,
        // so a clip of 4 packets takes 5 rounds.
        for (std::size_t i = 0; i <= clip.size(); ++i) {
            try {
                // The reset follows in the next round and inside the `try`, because it makes calls
                // that can fail too. If it throws, the flag is set again and the packet of that
                // round is left out.
                if (std::exchange(hasThrown, false)) viewer.decoder.Reset();
                viewer.Decode(i < clip.size() ? Attach(clip[i].bytes) : CmGenericByteData());
            } catch (const NmError::CmError&) {
                hasThrown = true;
                ++viewer.failures;
            }
        }
        // Reading the surfaces below also makes calls, and these must not fail any more.
        script.Reset();
        // A failure may cost pictures, but a run with no picture at all must have reported it.
        EXPECT_TRUE(viewer.failures > 0 || !viewer.surfaces.empty());
        // Pictures can be missing, so they are paired by packet time and not by position.
        for (const DxSurfacePtr& surface : viewer.surfaces)
            for (const DxSurfacePtr& expected : software.surfaces)
                if (expected->GetPacketTime() == surface->GetPacketTime()) ExpectSamePicture(*surface, *expected, 0);
    }
    machine.ExpectNothingAlive();
    // Repeated failures can put the card on the blacklist, and then the next run would not use it
    // at all.
    CmDecodingHardwareLoadBalancer::GetInstance().RemoveFromBlacklist("a", SmDecodingCodec::H264);
}

TEST(Cards, WhicheverCallFailsNoWrongPictureComesAndNothingStaysAlive) {
    const CmClip clip =
        MakeVideoClip({.width = 48, .height = 32, .pictures = 4, .groupLength = 2, .filters = "gblur=sigma=3"});
    for (const auto hardware : {OnlyNvidia, OnlyIntel})
        for (const bool textures : {false, true})
            InOwnProcess([&] {
                SmMachine machine({CardA});
                const SmVideoDecoderConfiguration configuration{.decoderImplementation = hardware,
                                                                .surfaceOutput = textures};
                CmViewer software({.decoderImplementation = Ipp});
                software.DecodeAll(clip);
                // First decodes once without a failure to learn which calls are made and how
                // often. Then each of these calls fails in turn, so a new call in the decoder is
                // covered without a change here.
                const auto sweep = [&](CmCallScript& script, auto status) {
                    script.Reset();
                    CmViewer(configuration).DecodeAll(clip);
                    // Registration comes last, because its failure switches the copy to textures off for good.
                    auto counts = script.GetCounts();
                    // A copy, because each run below resets the script.
                    std::vector<std::pair<std::string, std::uint64_t>> calls(counts.begin(), counts.end());
                    std::stable_partition(calls.begin(), calls.end(),
                                          [](const auto& call) { return call.first != "RegisterTexture"; });
                    // A call that was made 3 times gives 6 runs: after 0, 1 and 2 good calls, it
                    // fails once or from then on. The first error in the test ends the sweep.
                    for (const auto& call : calls)
                        for (const std::uint64_t failures : {std::uint64_t{1}, CmCallScript::Always})
                            for (std::uint64_t skip = 0; skip < call.second && !testing::Test::HasFailure(); ++skip) {
                                SCOPED_TRACE(testing::Message()
                                             << call.first << " fails " << failures << " after " << skip);
                                ExpectSoundFailure(machine, clip, configuration, software, script,
                                                   [&] { script.Fail(call.first, status, failures, skip); });
                            }
                };
                // The graphics calls are swept for both kinds of hardware, followed by those of
                // the hardware's own interface.
                sweep(machine.graphics.Calls(), SmGraphicsStatus::DeviceRemoved);
                if (hardware == OnlyIntel)
                    sweep(machine.intel.Calls(), MFX_ERR_DEVICE_FAILED);
                else
                    sweep(machine.nvidia.Calls(), SmCudaStatus::Unknown);
            });
}

TEST(Cards, StreamsRunSideBySideOnTwoCards) {
    const CmClip clip = MakeClipThatChangesItsFormat(Codec::H264);
    InOwnProcess([&] {
        SmMachine machine({CardA, CardB});
        {
            // Declared before the threads, so on an early exit the threads are joined before the
            // viewers are destroyed.
            std::deque<CmViewer> viewers;
            std::vector<std::jthread> threads;
            // The first packets are fed one after another on this thread, so the choice of cards
            // does not depend on how the threads are scheduled.
            for (int i = 0; i < 4; ++i)
                viewers.emplace_back(SmVideoDecoderConfiguration{.decoderImplementation = OnlyNvidia})
                    .Feed(std::span(clip).first(1));
            EXPECT_NE(viewers[0].GetDevice(), viewers[1].GetDevice());
            // Each thread has a viewer of its own. What they share is the clip, which is only
            // read, and the state of the library and the cards.
            for (CmViewer& viewer : viewers)
                threads.emplace_back([&] { viewer.Feed(std::span(clip).subspan(1)).Flush(); });
            // Destroying a jthread joins it, so all viewers are finished before their surfaces are
            // read.
            threads.clear();
            for (const CmViewer& viewer : viewers)
                ExpectSameSurfaces(viewer, CmViewer({.decoderImplementation = Ipp}).DecodeAll(clip));
        }
        machine.ExpectNothingAlive();
    });
}

}  // namespace
}  // namespace NmMediaProcessing
