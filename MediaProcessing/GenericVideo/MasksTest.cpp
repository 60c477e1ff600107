// Which privacy mask covers a picture, also if its data has been damaged or lost.
#include <algorithm>
#include <functional>

#include "MediaProcessing/GenericByteData/GenericByteDataSinglePacket.h"
#include "MediaProcessing/GenericVideo/DecodingForTests.h"
#include "MediaProcessing/Masking/PrivacyMaskGridDefinition.h"

namespace NmMediaProcessing {
namespace {

using NmTesting::SmClipPacket;

// A mask is written as its columns, of which '#' is hidden.
CmSharedMaskGrid MakeMask(const std::string& columns) {
    // One row, with a column for each character. An empty string gives a grid without columns, not
    // a null pointer.
    auto grid = std::make_shared<CmPrivacyMaskGridDefinition>(1, columns.size());
    grid->AddSolidMethod(1, /*removable=*/false, 0, 0, 0);
    for (std::size_t i = 0; i < columns.size(); ++i) grid->SetCell(0, i, columns[i] == '#');
    return grid;
}
// The texts are compared as they are, so a mask over everything has to be a grid of one column.
// Two hidden columns would read "##" and not match Whole.
const std::string Left = "#.", Right = ".#", Whole = "#";

std::string ToText(const CmSharedMaskGrid& mask) {
    std::string columns;
    // GetSize has the columns first, whereas the constructor takes the rows first. A null mask and
    // one without columns both give an empty text.
    for (std::uint64_t i = 0; mask && i < mask->GetSize().first; ++i) columns += mask->IsCellMasked(0, i) ? '#' : '.';
    return columns;
}

// A packet with what its notes will say: the mask in force, and whether something before it was
// lost.
struct SmMaskedPacket {
    SmClipPacket packet;
    std::string mask;
    bool followsLoss = false;
};
using CmMaskedClip = std::vector<SmMaskedPacket>;

// Three groups of four pictures. The mask moves from the left to the right with the second one. What it hides is pink,
// and the rest of the picture moves.
CmMaskedClip MakeMaskedClip(std::uint32_t codec) {
    CmMaskedClip clip;
    // The end of both drawbox filters. Each box stops 32 pixels before the middle, where the masks
    // meet, so that pink blurred by the coding does not count as showing beside a mask. The boxes
    // are drawn after the scroll and therefore stay in place while the background moves.
    const std::string pink = ":y=0:w=iw/2-32:h=ih:color=0xFF78FF:t=fill:enable=";
    for (const SmClipPacket& packet : MakeVideoClip({.codec = codec,
                                      .pictures = 12,
                                      .groupLength = 4,
                                      .source = "color=c=0x284628",
                                      .filters = "noise=c0s=20,scroll=h=0.05,drawbox=x=0" + pink +
                                                     "'lt(n,4)',drawbox=x=iw/2+32" + pink + "'gte(n,4)'"}))
        clip.push_back({packet, clip.size() < 4 ? Left : Right});
    return clip;
}

// Returns the masks of all pictures. A picture that shows pink beside its mask, or anywhere, has an exclamation mark
// after it.
std::vector<std::string> FindMasks(const CmMaskedClip& clip, int threads = 1, bool looksBehindMasks = false,
                                   const CmSharedMaskGrid& drawnLater = nullptr) {
    // Turns each picture into a text as it arrives. Failures are ignored here, so a picture that
    // was not delivered shows up only as a missing entry in the result.
    struct SmConsumer : ImSurfaceConsumer {
        explicit SmConsumer(bool all) : looksBehindMasks(all) {}
        void OnSurface(const DxSurfacePtr& surface) override {
            const std::string mask = ToText(surface->GetMask());
            CmImage image;
            // The mask is attached to the surface and not painted into these samples, so pink
            // under it can still be found here.
            surface->GetImage(image, /*toPlanar420=*/true);
            const auto &cb = image.Allocator().GetPlane(1), &cr = image.Allocator().GetPlane(2);
            bool showsPink = false;
            // The pink has about 167 and 178 in these planes (BT.601, video range) and the green
            // background about 119 and 117, so 150 separates them. The column of the mask is found
            // by proportion: with two columns and a plane 176 wide, x = 87 gives column 0 and x =
            // 88 gives column 1. An empty mask is tested first, as it has no column to look up.
            for (std::uint64_t y = 0; y < cb.height; ++y)
                for (std::uint64_t x = 0; x < cb.width; ++x)
                    showsPink |= (looksBehindMasks || mask.empty() || mask[x * mask.size() / cb.width] == '.') &&
                                 *cb.GetPixelAddress(x, y) > 150 && *cr.GetPixelAddress(x, y) > 150;
            masks.push_back(mask + (showsPink ? "!" : ""));
        }
        void OnDecodingFailed() override {}
        const bool looksBehindMasks;
        std::vector<std::string> masks;
    } consumer(looksBehindMasks);
    CmSequentialVideoDecoder decoder({.numberOfThreads = threads}, &consumer);
    decoder.SetMaskDrawnLater(drawnLater);
    for (const SmMaskedPacket& each : clip) {
        CmGenericByteData packet = Attach(each.packet.bytes);
        // Each packet gets a grid of its own, so the result can depend only on which packet a
        // picture came from.
        auto notes = std::make_shared<SmPacketNotes>(MakeMask(each.mask));
        notes->followsLoss = each.followsLoss;
        packet.SetNotes(std::move(notes));
        decoder.Decode(packet);
    }
    // Brings out the pictures that the decoder still holds, as it may with several threads.
    // Without it the last entries would be missing.
    decoder.Flush();
    return consumer.masks;
}

// Not every camera numbers its packets.
void RemoveNumbers(CmMaskedClip& clip) {
    for (SmMaskedPacket& each : clip)
        CmGenericVideoStreamDataPacket(each.packet.bytes.data(), each.packet.bytes.size()).SetSequenceNumber(0);
}

// Keeps the first part of the payload, rounded down to whole bytes, and builds a new packet round
// it. A third of 900 bytes is 300. The codec, the time and the key state stay the same.
void CutShort(SmClipPacket& packet, double kept = 1. / 3) {
    // A packet is a key frame if its own time is also its key time. For other pictures 0 will do,
    // as it differs from their time.
    const std::int64_t keyTime = packet.keyFrame ? packet.time : 0;
    const auto payload = packet.GetPayload();
    const auto codec = CmGenericVideoStreamDataPacket(packet.bytes.data(), packet.bytes.size()).GetCodec();
    // The payload is a view into the old bytes. That is fine because the new packet is complete
    // before it replaces the old one.
    packet = NmTesting::MakeVideoPacket(
        codec, payload.first(static_cast<std::size_t>(kept * static_cast<double>(payload.size()))), packet.time,
        keyTime);
}

// The defaults stand for a clip of which all twelve pictures come out: four of the first group and
// eight of the other two.
struct SmDamageCase {
    const char* name;
    std::function<void(CmMaskedClip&)> damage;
    std::size_t left = 4, right = 8;  // How many pictures come out under each mask.
};
void PrintTo(const SmDamageCase& c, std::ostream* out) { *out << c.name; }
class CmMasksAfterDamage : public testing::TestWithParam<SmDamageCase> {};

TEST_P(CmMasksAfterDamage, AreThoseOfThePacketsAndNothingHiddenShowsBesideThem) {
    for (const std::uint32_t codec :
         {SmVideoCodec::H264, SmVideoCodec::H265, SmVideoCodec::MPEG4, SmVideoCodec::H263}) {
        // With several threads, pictures come out some packets after their own went in, and each
        // must still have the mask of its packet.
        for (const int threads : {1, 4}) {
            // Made again for each run, because the damage changes the clip in place.
            CmMaskedClip clip = MakeMaskedClip(codec);
            GetParam().damage(clip);
            std::vector<std::string> expected(GetParam().left, Left);
            expected.resize(expected.size() + GetParam().right, Right);
            // Compares the number of pictures, their order and their masks at once. An exclamation
            // mark after any of them is a mismatch too.
            EXPECT_EQ(FindMasks(clip, threads), expected) << codec << ", " << threads << " threads";
        }
    }
}
// Cutting a packet short does not change how many pictures come out; losing one does. Without the
// second key frame its whole group is missing, which leaves 4 and 4. Without packet 5 only that
// picture is missing, which leaves 4 and 7.
INSTANTIATE_TEST_SUITE_P(
    , CmMasksAfterDamage,
    testing::Values(SmDamageCase{"None", [](CmMaskedClip&) {}},
                    SmDamageCase{"NoneButTwoPicturesInAPacket",
                                 [](CmMaskedClip& clip) {
                                     const auto next = clip[6].packet.GetPayload();
                                     Bytes& bytes = clip[5].packet.bytes;
                                     Bytes both(clip[5].packet.GetPayload().begin(), clip[5].packet.GetPayload().end());
                                     // Copied before packet 6 is erased, since next is a view into
                                     // it. Both pictures must come out under the mask of the one
                                     // packet, so twelve are still expected.
                                     both.insert(both.end(), next.begin(), next.end());
                                     const auto codec =
                                         CmGenericVideoStreamDataPacket(bytes.data(), bytes.size()).GetCodec();
                                     clip[5].packet = NmTesting::MakeVideoPacket(codec, both, clip[5].packet.time,
                                                                                 clip[4].packet.time);
                                     clip.erase(clip.begin() + 6);
                                 }},
                    SmDamageCase{"DamagedKeyFrame", [](CmMaskedClip& clip) { CutShort(clip[4].packet); }},
                    SmDamageCase{"DamagedFirstKeyFrame", [](CmMaskedClip& clip) { CutShort(clip[0].packet); }},
                    SmDamageCase{"DamagedPicture", [](CmMaskedClip& clip) { CutShort(clip[5].packet); }},
                    SmDamageCase{"LostKeyFrame", [](CmMaskedClip& clip) { clip.erase(clip.begin() + 4); }, 4, 4},
                    SmDamageCase{"LostPacket", [](CmMaskedClip& clip) { clip.erase(clip.begin() + 5); }, 4, 7},
                    SmDamageCase{"DroppedPacketWithoutNumbers",
                                 [](CmMaskedClip& clip) {
                                     // Without numbers, the gap can be known only from
                                     // followsLoss. It belongs to the packet after the gap, which
                                     // has index 5 only once the lost one has been erased.
                                     RemoveNumbers(clip);
                                     clip.erase(clip.begin() + 5);
                                     clip[5].followsLoss = true;
                                 },
                                 4, 7},
                    SmDamageCase{"DroppedParameterSets", [](CmMaskedClip& clip) { clip[4].followsLoss = true; }}),
    NameOfCase);

TEST(Masks, CoverAllOfADamagedPictureWhereNothingCanBeErased) {
    CmMaskedClip clip = MakeMaskedClip(SmVideoCodec::JPEG);
    CutShort(clip[5].packet);
    std::vector<std::string> masks = FindMasks(clip);
    ASSERT_EQ(masks.size(), 12u);
    // Takes out the entry of the damaged picture and puts in what an intact one would have. The
    // whole list can then be compared with that of the undamaged clip, which shows that no other
    // picture was affected.
    EXPECT_EQ(std::exchange(masks[5], Right), Whole);
    EXPECT_EQ(masks, FindMasks(MakeMaskedClip(SmVideoCodec::JPEG)));

    // The packets now have masks without columns, and the only real mask is the one drawn later.
    // The damaged picture must be covered for its sake as well.
    for (SmMaskedPacket& each : clip) each.mask.clear();
    EXPECT_EQ(FindMasks(clip, 1, /*looksBehindMasks=*/false, MakeMask(Left))[5], Whole);
}

TEST(Masks, StayWithTheirPacketsIfTimesAreEqual) {
    CmMaskedClip clip = MakeMaskedClip(SmVideoCodec::JPEG);
    // With one time for all, a mask looked up by time could not tell the packets apart. JPEG
    // allows this because each picture stands alone.
    for (SmMaskedPacket& each : clip)
        each.packet = NmTesting::MakeVideoPacket(SmVideoCodec::JPEG, each.packet.GetPayload(), 1000, 1000);
    EXPECT_EQ(FindMasks(clip), (std::vector<std::string>{Left, Left, Left, Left, Right, Right, Right, Right, Right,
                                                         Right, Right, Right}));
}

// 64 columns at the left are coded but not shown.
TEST(Masks, AreErasedFromTheCroppedPictureAfterALoss) {
    // The pink covers the coded columns 64 to 183, which are 0 to 119 of the 256 that are shown,
    // all within the left half. If 128 columns were erased from the coded edge instead, the shown
    // columns 64 to 119 would stay pink.
    for (const auto& [codec, filter] : {std::pair(SmVideoCodec::H264, "h264"), {SmVideoCodec::H265, "hevc"}}) {
        CmMaskedClip clip;
        for (const SmClipPacket& packet :
             MakeVideoClip({.codec = codec,
             .width = 320,
             .pictures = 6,
             .groupLength = 6,
             .source = "color=c=0x284628",
             .filters = "noise=c0s=20:c0f=t,drawbox=x=64:y=0:w=120:h=ih:color=0xFF78FF:t=fill",
             .arguments = {"-bsf:v", std::string(filter) + "_metadata=crop_left=64"}}))
            clip.push_back({packet, Left});
        clip.erase(clip.begin() + 2);
        const std::string whole = Left + "!";
        // Looks under the masks. The two pictures before the loss still have their pink there, and
        // the three after it have none left.
        EXPECT_EQ(FindMasks(clip, 1, /*looksBehindMasks=*/true),
                  (std::vector<std::string>{whole, whole, Left, Left, Left}))
            << codec;
    }
}

// Several pictures are decoded at once until the first key frame with a mask. Nothing can be erased from them.
TEST(Masks, CoverAllAfterDamageInTheGroupInWhichTheyBegin) {
    // The damage is either zeros in the middle of a packet of full length or a missing end.
    for (const bool hasZeros : {false, true}) {
        CmMaskedClip clip;
        // The first group begins with two pictures whose mask hides nothing. The mask starts at
        // the third, which is no key frame.
        for (const SmClipPacket& packet : MakeVideoClip(
                 {.pictures = 12, .groupLength = 6, .source = "color=c=0x284628", .filters = "noise=c0s=20:c0f=t"}))
            clip.push_back({packet, clip.size() < 2 ? ".." : Left});
        if (hasZeros) {
            Bytes& bytes = clip[3].packet.bytes;
            // Clears the third quarter of the packet. Of 1000 bytes these are 500 to 749.
            std::fill(bytes.end() - std::ssize(bytes) / 2, bytes.end() - std::ssize(bytes) / 4, 0);
        } else {
            CutShort(clip[3].packet);
        }
        // The damage is in picture 3, so 3 to 5 are covered entirely. The key frame at 6 ends
        // this, and from there the packets' own mask is enough.
        std::vector<std::string> expected{"..", "..", Left, Whole, Whole, Whole};
        expected.resize(clip.size(), Left);
        EXPECT_EQ(FindMasks(clip, /*threads=*/4), expected) << hasZeros;
    }
}

// After a start or a search, the first picture of an open group names references that are missing. It does not use
// them.
TEST(Masks, CoverOnlyTheirPartIfPlaybackBeginsWithAnOpenGroup) {
    // The source is pink all over, so the mark after each mask proves that the left half was
    // really decoded and not erased.
    CmMaskedClip clip;
    for (const SmClipPacket& packet :
         MakeVideoClip({.codec = SmVideoCodec::H265,
         .pictures = 8,
         .groupLength = 4,
         .source = "color=c=0xFF78FF",
         .arguments = {"-x265-params",
                       "log-level=none:pools=none:frame-threads=1:scenecut=0:open-gop=1:repeat-headers=1"}}))
        clip.push_back({packet, Right});
    // Playback begins with the second group. This works because repeat-headers=1 writes the
    // parameter sets again at each key frame.
    clip.erase(clip.begin(), clip.begin() + 4);
    EXPECT_EQ(FindMasks(clip), std::vector<std::string>(4, Right + "!"));
}

// Until a whole key frame of this size has come, a viewer would otherwise see nothing. What is hidden could show
// elsewhere if new parameter sets were lost, and without arithmetic coding (baseline) if data is missing in the middle.
TEST(Masks, CoverOnlyTheirPartOfTheFirstPicturesThatLackTheirEnd) {
    const auto makePackets = [](std::uint32_t codec, int width, const std::vector<std::string>& arguments = {}) {
        return MakeVideoClip({.codec = codec,
                              .width = width,
                              .height = 288,
                              .pictures = 3,
                              .groupLength = 1,
                              .source = "color=c=0xFF78FF",
                              .filters = "noise=c0s=20:c0f=t",
                              .arguments = arguments});
    };
    // Puts another packet in the place of the first, cuts the second to 80 percent and leaves the
    // third whole. A text without a mark means that the visible half shows no pink.
    const auto findMasks = [](SmClipPacket first, const CmClip& packets) {
        CmMaskedClip clip{{std::move(first), Right}, {packets[1], Right}, {packets[2], Right}};
        CutShort(clip[1].packet, 0.8);
        return FindMasks(clip);
    };
    constexpr int width = 352, otherWidth = 176;
    const std::string visible = Right + "!";
    for (const std::uint32_t codec : {SmVideoCodec::H264, SmVideoCodec::H265}) {
        const CmClip packets = makePackets(codec, width);
        SmClipPacket hidden = packets[0];
        // With a fifth of its data, the first picture must not show what it has. The second has
        // four fifths and may.
        CutShort(hidden, 0.2);
        EXPECT_THAT(findMasks(hidden, packets), testing::ElementsAre(Right, visible, visible)) << codec;
        // The first picture is whole but of another size, and the second, cut short, is still
        // shown.
        EXPECT_THAT(findMasks(makePackets(codec, otherWidth)[0], packets),
                    testing::ElementsAre(visible, visible, visible))
            << codec;
        // Here the second picture is held back as well, and only the third, which is whole, shows
        // its pink.
        EXPECT_THAT(findMasks(hidden, NmTesting::KeepFirstParameterSets(packets)),
                    testing::ElementsAre(Right, Right, visible))
            << codec;
    }
    const CmClip baseline = makePackets(SmVideoCodec::H264, width, {"-profile:v", "baseline"});
    // The same packets in baseline: the second picture, shown above, is now hidden.
    EXPECT_THAT(findMasks(makePackets(SmVideoCodec::H264, otherWidth)[0], baseline),
                testing::ElementsAre(visible, Right, visible));
}

// An MPEG-4 picture whose header ends in zeros says that it is not coded. For the codec, that is no damage.
TEST(Masks, DoNotMoveWithAKeyFrameThatSaysItIsNotCoded) {
    CmMaskedClip clip = MakeMaskedClip(SmVideoCodec::MPEG4);
    Bytes& key = clip[4].packet.bytes;
    const std::uint8_t pictureCode[] = {0, 0, 1, 0xB6};
    const auto header = std::search(key.begin(), key.end(), std::begin(pictureCode), std::end(pictureCode));
    ASSERT_NE(header, key.end());
    // Keeps one byte after the start code, which holds the picture type, so this remains a key
    // frame. The zeros after it include the bit that says whether the picture is coded.
    std::fill(header + std::ssize(pictureCode) + 1, key.end(), 0);
    for (const int threads : {1, 4}) {
        const std::vector<std::string> masks = FindMasks(clip, threads);
        // Only exact texts count. The second group may add neither a Left nor an unmarked Right,
        // so these are the four pictures of the first group and the four of the third.
        EXPECT_EQ(std::count(masks.begin(), masks.end(), Left), 4) << threads;
        EXPECT_EQ(std::count(masks.begin(), masks.end(), Right), 4) << threads;
    }
}

}  // namespace
}  // namespace NmMediaProcessing
