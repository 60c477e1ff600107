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
    auto grid = std::make_shared<CmPrivacyMaskGridDefinition>(1, columns.size());
    grid->AddSolidMethod(1, /*removable=*/false, 0, 0, 0);
    for (std::size_t i = 0; i < columns.size(); ++i) grid->SetCell(0, i, columns[i] == '#');
    return grid;
}
const std::string Left = "#.", Right = ".#", Whole = "#";

std::string ToText(const CmSharedMaskGrid& mask) {
    std::string columns;
    for (std::uint64_t i = 0; mask && i < mask->GetSize().first; ++i) columns += mask->IsCellMasked(0, i) ? '#' : '.';
    return columns;
}

struct SmMaskedPacket {
    SmClipPacket packet;
    std::string mask;
    bool followsLoss = false;
};
using CmMaskedClip = std::vector<SmMaskedPacket>;

// Three groups of four pictures. The mask moves from the left to the right with the second one.
CmMaskedClip MakeMaskedClip(std::uint32_t codec) {
    CmMaskedClip clip;
    for (const SmClipPacket& packet : MakeVideoClip({.codec = codec, .pictures = 12, .groupLength = 4}))
        clip.push_back({packet, clip.size() < 4 ? Left : Right});
    return clip;
}

std::vector<std::string> FindMasks(const CmMaskedClip& clip, int threads = 1) {
    struct SmConsumer : ImSurfaceConsumer {
        void OnSurface(const DxSurfacePtr& surface) override { masks.push_back(ToText(surface->GetMask())); }
        void OnDecodingFailed() override {}
        std::vector<std::string> masks;
    } consumer;
    CmSequentialVideoDecoder decoder({.numberOfThreads = threads}, &consumer);
    for (const SmMaskedPacket& each : clip) {
        CmGenericByteData packet = Attach(each.packet.bytes);
        auto notes = std::make_shared<SmPacketNotes>(MakeMask(each.mask));
        notes->followsLoss = each.followsLoss;
        packet.SetNotes(std::move(notes));
        decoder.Decode(packet);
    }
    decoder.Flush();
    return consumer.masks;
}

// Not every camera numbers its packets.
void RemoveNumbers(CmMaskedClip& clip) {
    for (SmMaskedPacket& each : clip)
        CmGenericVideoStreamDataPacket(each.packet.bytes.data(), each.packet.bytes.size()).SetSequenceNumber(0);
}

void CutShort(SmClipPacket& packet) {
    const std::int64_t keyTime = packet.keyFrame ? packet.time : 0;
    const auto payload = packet.GetPayload();
    const auto codec = CmGenericVideoStreamDataPacket(packet.bytes.data(), packet.bytes.size()).GetCodec();
    packet = NmTesting::MakeVideoPacket(codec, payload.first(payload.size() / 3), packet.time, keyTime);
}

struct SmDamageCase {
    const char* name;
    std::function<void(CmMaskedClip&)> damage;
    std::vector<std::string> masks;  // Those of the pictures that come out.
};
void PrintTo(const SmDamageCase& c, std::ostream* out) { *out << c.name; }
class CmMasksAfterDamage : public testing::TestWithParam<SmDamageCase> {};

TEST_P(CmMasksAfterDamage, CoverWhatThePictureMayHaveBeenFilledFrom) {
    for (const std::uint32_t codec :
         {SmVideoCodec::H264, SmVideoCodec::H265, SmVideoCodec::MPEG4, SmVideoCodec::H263}) {
        CmMaskedClip clip = MakeMaskedClip(codec);
        GetParam().damage(clip);
        EXPECT_EQ(FindMasks(clip), GetParam().masks) << codec;
    }
}
INSTANTIATE_TEST_SUITE_P(
    , CmMasksAfterDamage,
    testing::Values(SmDamageCase{"None",
                                 [](CmMaskedClip&) {},
                                 {Left, Left, Left, Left, Right, Right, Right, Right, Right, Right, Right, Right}},
                    SmDamageCase{"NoneButTwoPicturesInAPacket",
                                 [](CmMaskedClip& clip) {
                                     const auto next = clip[6].packet.GetPayload();
                                     Bytes& bytes = clip[5].packet.bytes;
                                     Bytes both(clip[5].packet.GetPayload().begin(), clip[5].packet.GetPayload().end());
                                     both.insert(both.end(), next.begin(), next.end());
                                     const auto codec =
                                         CmGenericVideoStreamDataPacket(bytes.data(), bytes.size()).GetCodec();
                                     clip[5].packet = NmTesting::MakeVideoPacket(codec, both, clip[5].packet.time,
                                                                                 clip[4].packet.time);
                                     clip.erase(clip.begin() + 6);
                                 },
                                 {Left, Left, Left, Left, Right, Right, Right, Right, Right, Right, Right, Right}},
                    SmDamageCase{"DamagedKeyFrame",
                                 [](CmMaskedClip& clip) { CutShort(clip[4].packet); },
                                 {Left, Left, Left, Left, Whole, Whole, Whole, Whole, Right, Right, Right, Right}},
                    SmDamageCase{"LostKeyFrame",
                                 [](CmMaskedClip& clip) { clip.erase(clip.begin() + 4); },
                                 {Left, Left, Left, Left, Right, Right, Right, Right}},
                    SmDamageCase{"LostPacketWhereTheMaskMoves",
                                 [](CmMaskedClip& clip) {
                                     clip[4].mask = Left;
                                     clip.erase(clip.begin() + 5);
                                 },
                                 {Left, Left, Left, Left, Left, Whole, Whole, Right, Right, Right, Right}},
                    SmDamageCase{"DroppedPacketWhereTheMaskMoves",
                                 [](CmMaskedClip& clip) {
                                     RemoveNumbers(clip);
                                     clip[4].mask = Left;
                                     clip.erase(clip.begin() + 5);
                                     clip[5].followsLoss = true;
                                 },
                                 {Left, Left, Left, Left, Left, Whole, Whole, Right, Right, Right, Right}},
                    SmDamageCase{"DroppedParameterSets",
                                 [](CmMaskedClip& clip) { clip[4].followsLoss = true; },
                                 {Left, Left, Left, Left, Whole, Whole, Whole, Whole, Right, Right, Right, Right}},
                    SmDamageCase{"LostPacketUnderTheSameMask",
                                 [](CmMaskedClip& clip) {
                                     clip.erase(clip.begin() + 6);
                                     for (SmMaskedPacket& each : clip) each.mask = Left;
                                 },
                                 std::vector<std::string>(11, Left)},
                    SmDamageCase{"DamagedKeyFrameWithoutMasks",
                                 [](CmMaskedClip& clip) {
                                     CutShort(clip[4].packet);
                                     for (SmMaskedPacket& each : clip) each.mask = "..";
                                 },
                                 std::vector<std::string>(12, "..")},
                    SmDamageCase{"DamagedKeyFrameOfATurnedCamera",
                                 [](CmMaskedClip& clip) {
                                     CutShort(clip[4].packet);
                                     for (std::size_t i = 0; i < clip.size(); ++i) {
                                         clip[i].mask = Left;
                                         auto& bytes = clip[i].packet.bytes;
                                         if (i >= 4)
                                             CmGenericVideoStreamDataPacket(bytes.data(), bytes.size())
                                                 .SetOrientationFlags(false, true, false);
                                     }
                                 },
                                 {Left, Left, Left, Left, Whole, Whole, Whole, Whole, Left, Left, Left, Left}}),
    NameOfCase);

TEST(Masks, StayWithTheirPacketsIfTimesAreEqual) {
    CmMaskedClip clip = MakeMaskedClip(SmVideoCodec::JPEG);
    for (SmMaskedPacket& each : clip)
        each.packet = NmTesting::MakeVideoPacket(SmVideoCodec::JPEG, each.packet.GetPayload(), 1000, 1000);
    EXPECT_EQ(FindMasks(clip), (std::vector<std::string>{Left, Left, Left, Left, Right, Right, Right, Right, Right,
                                                         Right, Right, Right}));
}

// An MPEG-4 picture whose header ends in zeros says that it is not coded. For the codec, that is no damage.
TEST(Masks, DoNotMoveWithAKeyFrameThatSaysItIsNotCoded) {
    CmMaskedClip clip = MakeMaskedClip(SmVideoCodec::MPEG4);
    Bytes& key = clip[4].packet.bytes;
    const std::uint8_t pictureCode[] = {0, 0, 1, 0xB6};
    const auto header = std::search(key.begin(), key.end(), std::begin(pictureCode), std::end(pictureCode));
    ASSERT_NE(header, key.end());
    std::fill(header + std::ssize(pictureCode) + 1, key.end(), 0);
    for (const int threads : {1, 4}) {
        const std::vector<std::string> masks = FindMasks(clip, threads);
        EXPECT_EQ(std::count(masks.begin(), masks.end(), Left), 4) << threads;
        EXPECT_EQ(std::count(masks.begin(), masks.end(), Right), 4) << threads;
    }
}

TEST(Masks, CoverADamagedGroupUpToItsEnd) {
    CmMaskedClip clip;
    for (const SmClipPacket& packet : MakeVideoClip({.width = 64, .height = 48, .pictures = 603, .groupLength = 300}))
        clip.push_back({packet, clip.size() < 300 ? Left : Right});
    CutShort(clip[300].packet);
    const std::vector<std::string> masks = FindMasks(clip);
    ASSERT_EQ(masks.size(), 603u);
    EXPECT_EQ(std::count(masks.begin(), masks.end(), Whole), 300);
}

}  // namespace
}  // namespace NmMediaProcessing
