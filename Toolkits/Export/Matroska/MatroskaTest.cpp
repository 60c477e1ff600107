/*
 * Checks the Matroska writer against exact bytes, and the steps that prepare blocks for it against
 * hand-made streams. Emitter and segment tests run their calls through Emit, which sends them to a
 * real file and to an emitter that only counts. The strategy tests build a codec's private data
 * from a first payload and compare the pieces of later frames by value. The last tests cover
 * picture order, shown times and AAC frames, whose results end up as block times. Spaces in the
 * hex strings only group the bytes by field.
 */
#include <gtest/gtest.h>

#include <algorithm>

#include "Platform/Video/PictureOrder.h"
#include "Primitives/File/File.h"
#include "Testing/Clips.h"
#include "Testing/FaultyFiles.h"
#include "Testing/TemporaryFolder.h"
#include "Testing/Text.h"
#include "Toolkits/Export/Matroska/AACBlocks.h"
#include "Toolkits/Export/Matroska/MatroskaSegment.h"
#include "Toolkits/Export/Matroska/ShownTimes.h"
#include "Toolkits/Export/Matroska/VideoStrategies.h"

namespace {

using namespace NmTesting;
using namespace NmToolkit;
using CmBytes = std::vector<std::uint8_t>;

CmBytes Copy(CmByteSpan bytes) { return {bytes.begin(), bytes.end()}; }

// Returns what the calls write, and checks that an emitter without a stream counts as many bytes.
template <class Calls>
CmBytes Emit(Calls calls) {
    // The file is read back while its stream is still open, so Flush has to come before ReadText.
    // The calls run twice, once for each emitter, so they must not depend on state that the first
    // run changes.
    const CmTemporaryFolder folder;
    const auto file = NmFile::CmFile(folder / "a").OpenOutputFileStream(NmFile::SmOpenMode::CreateNew);
    CmMatroskaEmitter emitter(file.Get()), counter(nullptr);
    calls(emitter);
    calls(counter);
    emitter.Flush();
    const std::string text = ReadText(folder / "a");
    EXPECT_EQ(counter.GetPosition(), text.size());
    return {text.begin(), text.end()};
}

// The search ignores element borders, so a part should be long enough to match only at the place
// that is meant.
bool Contains(const CmBytes& bytes, const CmBytes& part) {
    return std::search(bytes.begin(), bytes.end(), part.begin(), part.end()) != bytes.end();
}

TEST(MatroskaEmitter, EncodesElements) {
    using CmCalls = void (*)(CmMatroskaEmitter&);
    // The cases lie on both sides of each change of length. Zero still takes one byte, and 1 << 32
    // takes five. A size of 126 fits into one byte as 80 | 7E = FE, but 127 would give FF, which
    // EBML reserves for an unknown size, so eight bytes are used. WriteVoid takes the length of
    // the whole element: 128 is 1 + 1 + 126 bytes, and 129 is 1 + 8 + 120.
    const std::pair<CmCalls, std::string> cases[] = {
        {[](auto& e) { e.WriteTrackNumber(0); }, "D7 81 00"},
        {[](auto& e) { e.WritePixelWidth(256); }, "B0 82 0100"},
        {[](auto& e) { e.WriteCueClusterPosition(std::uint64_t{1} << 32); }, "F1 85 0100000000"},
        {[](auto& e) { e.WriteSamplingFrequency(8000); }, "B5 88 40BF400000000000"},
        {[](auto& e) { e.WriteCodecPrivate(CmBytes(126)); }, "63A2 FE" + std::string(2 * 126, '0')},
        {[](auto& e) { e.WriteCodecPrivate(CmBytes(127)); }, "63A2 010000000000007F" + std::string(2 * 127, '0')},
        {[](auto& e) { e.WriteVoid(128); }, "EC FE" + std::string(2 * 126, '0')},
        {[](auto& e) { e.WriteVoid(129); }, "EC 0100000000000078" + std::string(2 * 120, '0')},
    };
    for (const auto& [calls, hex] : cases) EXPECT_EQ(Emit(calls), BytesFromHex(hex)) << hex;
}

// This is the example in doc/matroska-files.md.
TEST(MatroskaSegment, WritesTheWholeLayout) {
    // A block with this frame has 10 bytes of content: track 1, time 2, flags 1, length prefix 4
    // and frame 2.
    const CmBytes frame = BytesFromHex("AABB");
    const CmBytes file = Emit([&](CmMatroskaEmitter& emitter) {
        CmMatroskaSegment segment(emitter);
        segment.EndTracks();
        // The cluster takes the time of its first block, 256 (0100), and the blocks store their
        // distance from it, 0 and 40 (0028). Only the key frame has the flag 80 and a cue.
        segment.WriteBlocks(1, std::vector<SmBlock>{{256, true, {{frame}, true}}, {296, false, {{frame}, true}}});
        segment.Finish(1000);
    });
    // Positions count from the first byte of the segment's content. The seek head takes 4 + 8 + 84
    // = 96 bytes, so the info begins at 60 hex. It takes 61 bytes, which puts the tracks at 9D,
    // and the 12 bytes of the empty tracks put the cluster at A9, as the cue says. The cluster's
    // 54 bytes lead to the cues at DF. A change of any length moves all positions after it.
    EXPECT_EQ(file, BytesFromHex("1A45DFA3 0100000000000023 42868101 42F78101 42F28104 42F38108 4282886D6174726F736B61"
                                 "42878102 42858102"
                                 "18538067 0100000000000107"
                                 "114D9B74 0100000000000054"
                                 "4DBB 0100000000000012 53AB84 1C53BB6B 53AC88 00000000000000DF"
                                 "4DBB 0100000000000012 53AB84 1549A966 53AC88 0000000000000060"
                                 "4DBB 0100000000000012 53AB84 1654AE6B 53AC88 000000000000009D"
                                 "1549A966 0100000000000031 2AD7B183 0F4240 448988 408F400000000000"
                                 "4D808B 44616C76696E6F724D7578 57418E 44616C76696E6F72577269746572"
                                 "1654AE6B 0100000000000000"
                                 "1F43B675 010000000000002A E782 0100"
                                 "A3 010000000000000A 81 0000 80 00000002 AABB"
                                 "A3 010000000000000A 81 0028 00 00000002 AABB"
                                 "1C53BB6B 010000000000001C BB 0100000000000013 B382 0100"
                                 "B7 0100000000000006 F78101 F181A9"));
}

TEST(MatroskaSegment, BeginsAClusterWithoutACueWhenABlockTimeDoesNotFit) {
    const CmBytes file = Emit([](CmMatroskaEmitter& emitter) {
        CmMatroskaSegment segment(emitter);
        segment.EndTracks();
        // A block stores its time as a signed 16-bit distance from its cluster, so 32767 (7FFF)
        // still fits and 32768 needs a cluster of its own, with the time 8000 and the distance 0.
        segment.WriteBlocks(1, std::vector<SmBlock>{{0, true, {}}, {32767, false, {}}, {32768, false, {}}});
        segment.Finish(0);
    });
    // The size of the cues, 1B, has room for just one cue point of 1 + 8 + 18 bytes, the one for
    // the key frame at 0. The second cluster begins with a block that is no key frame and gets
    // none.
    EXPECT_TRUE(
        Contains(file, BytesFromHex("81 7FFF 00 1F43B675 0100000000000011 E782 8000 A3 0100000000000004 81 0000 00"
                                    "1C53BB6B 010000000000001B BB 0100000000000012 B38100")));
}

TEST(MatroskaEmitter, WritesNothingAfterAFailure) {
    const CmTemporaryFolder folder;
    const auto file = NmFile::CmFile(folder / "a").OpenOutputFileStream(NmFile::SmOpenMode::CreateNew);
    const CmFaultyFiles files(2);
    CmMatroskaEmitter emitter(file.Get());
    emitter.WriteCodecPrivate(CmBytes(100'000));
    EXPECT_TRUE(emitter.HasFailed());
    // Neither the header nor Flush may touch the file after the failure, so the count of changes
    // still stands at 2.
    emitter.WriteEBMLHeader();
    emitter.Flush();
    EXPECT_EQ(files.GetChangeCount(), 2);
}

// Copies the pieces, as spans cannot be compared with == and point into a payload that may be a
// temporary.
std::vector<CmBytes> PiecesOf(const SmFrameBytes& frame) {
    std::vector<CmBytes> pieces;
    for (const CmByteSpan piece : frame.pieces) pieces.push_back(Copy(piece));
    return pieces;
}

TEST(VideoStrategies, H264) {
    // The zero before the second start code is the first byte of a four-byte start code and not
    // part of the SPS. The start codes with nothing between them, and the one at the end, give no
    // unit.
    const CmBytes first = BytesFromHex("00000001 67640028AC 00000001 68EE 000001 000001 6588 000001");
    const CmH264Strategy strategy(first);
    EXPECT_EQ(Copy(strategy.GetCodecPrivate()), BytesFromHex("01 640028 FF E1 0005 67640028AC 01 0002 68EE"));
    EXPECT_EQ(PiecesOf(strategy.PrepareFrame(first, true)),
              (std::vector{BytesFromHex("67640028AC"), BytesFromHex("68EE"), BytesFromHex("6588")}));
    // No record can be built from an empty payload, from an SPS without a PPS, or from an SPS of
    // three bytes, which ends before its level.
    for (const char* hex : {"", "000001 67640028AC", "000001 676400 000001 68EE"})
        EXPECT_TRUE(CmH264Strategy(BytesFromHex(hex)).GetCodecPrivate().empty()) << hex;
}

TEST(VideoStrategies, H265CutsTrailingZeros) {
    const CmBytes frame = BytesFromHex("00000001 2601AF 0000 00000001 2601 00 000001 4801");
    EXPECT_EQ(PiecesOf(CmH265Strategy({}).PrepareFrame(frame, true)),
              (std::vector{BytesFromHex("2601AF"), BytesFromHex("2601"), BytesFromHex("4801")}));
}

TEST(VideoStrategies, H265RecordHasTheFieldsThatFfmpegWrites) {
    const CmClip clip = MakeVideoClip({.codec = NmMediaProcessing::SmVideoCodec::H265, .pictures = 1});
    const CmTemporaryFolder folder;
    WriteText(folder / "a.hevc", JoinPayloads(clip));
    RunFfmpeg({"-i", folder / "a.hevc", "-c", "copy", folder / "a.mp4"});
    // The record follows the four letters of the box type. Its first 22 bytes are the fields
    // before the count of arrays. The arrays are not compared.
    const std::string mp4 = ReadText(folder / "a.mp4"), fields = mp4.substr(mp4.find("hvcC") + 4, 22);

    const CmH265Strategy strategy(clip[0].GetPayload());
    ASSERT_GT(strategy.GetCodecPrivate().size(), fields.size());
    EXPECT_EQ(Copy(strategy.GetCodecPrivate().first(fields.size())), CmBytes(fields.begin(), fields.end()));
    // A PPS alone (44 >> 1 = 34) is not enough, as the fields come from the VPS and the SPS.
    EXPECT_TRUE(CmH265Strategy(BytesFromHex("000001 4401C172")).GetCodecPrivate().empty());
}

TEST(VideoStrategies, MPEG4CutsOnlyHeadersOfTheFirstLength) {
    const CmMPEG4Strategy strategy(BytesFromHex("000001B001 000001B6 10"));
    EXPECT_EQ(Copy(strategy.GetCodecPrivate()), BytesFromHex("000001B001"));
    // The private data has 5 bytes. Headers of 5 bytes are cut and headers of 6 stay. A frame that
    // begins with a VOP has no headers, and one without a picture stays whole.
    const std::pair<const char*, const char*> cases[] = {{"000001B001 000001B6 11", "000001B6 11"},
                                                         {"000001B00102 000001B6 11", "000001B00102 000001B6 11"},
                                                         {"000001B6 11 000001B6 12", "000001B6 11 000001B6 12"},
                                                         {"0000", "0000"}};
    for (const auto& [frame, written] : cases)
        EXPECT_EQ(PiecesOf(strategy.PrepareFrame(BytesFromHex(frame), true)),
                  std::vector<CmBytes>{BytesFromHex(written)});

    // The third byte is 80 and not 01, which marks a short header. It comes before the VOP, and
    // the first picture decides.
    const CmBytes shortHeader = BytesFromHex("00008002 000001B6 10");
    EXPECT_TRUE(CmMPEG4Strategy::HasShortVideoHeader(shortHeader));
    EXPECT_TRUE(CmMPEG4Strategy(shortHeader).GetCodecPrivate().empty());
}

TEST(PictureOrder, FollowsTheTimesOfRealStreams) {
    using NmMediaProcessing::SmVideoCodec, NmPlatform::SmReorderingCodec;
    for (const auto& [codec, reordering] : {std::pair{SmVideoCodec::H264, SmReorderingCodec::H264},
                                            {SmVideoCodec::H265, SmReorderingCodec::H265},
                                            {SmVideoCodec::MPEG4, SmReorderingCodec::MPEG4},
                                            {SmVideoCodec::MPEG2, SmReorderingCodec::MPEG2}}) {
        // One reader gets the whole clip in decoding order, and the clip is sorted at once, so its
        // numbers must be comparable across all the packets.
        const auto order = NmPlatform::CmPictureOrder::Create(reordering);
        std::vector<std::pair<std::int64_t, std::int64_t>> pictures;
        for (const SmClipPacket& packet : MakeVideoClip({.codec = codec, .groupLength = 12, .bPictures = 3}))
            pictures.emplace_back(order->Read(packet.GetPayload()).value(), packet.time);
        std::ranges::stable_sort(pictures, {}, &std::pair<std::int64_t, std::int64_t>::first);
        EXPECT_TRUE(std::ranges::is_sorted(pictures, {}, &std::pair<std::int64_t, std::int64_t>::second)) << codec;
        EXPECT_FALSE(order->Read({}));
    }
}

TEST(ShownTimes, KeepGapsAndTheBeginOfTheFile) {
    constexpr std::int64_t unknown = -1;
    struct SmCase {
        const char* name;
        std::vector<std::int64_t> order, recorded, shown;
    };
    // In the first case the unknown order ends the run, and only the last two blocks exchange
    // times. In the second, 9000 to 9002 are consecutive and get spread, but in steps of 500, so
    // the gap after 0 stays. In the third, no earlier time is known to spread from, so 0, 1 and 2
    // are only reordered.
    const SmCase cases[] = {{"UnknownOrder", {0, unknown, 2, 1}, {0, 40, 80, 120}, {0, 40, 120, 80}},
                            {"GapBeforeAPicture", {0, 3, 1, 2}, {0, 9000, 9001, 9002}, {0, 9000, 8000, 8500}},
                            {"NothingBeforeTheFirstGroup", {3, 1, 2, 4}, {0, 1, 2, 40}, {2, 0, 1, 40}}};
    for (const SmCase& each : cases) {
        // Add keeps the address of each block, so the vector must be filled before the first call.
        // Growing it later would move the blocks.
        std::vector<SmBlock> blocks;
        for (const std::int64_t time : each.recorded) blocks.push_back({time, blocks.empty(), {}});
        CmShownTimes times;
        for (std::size_t i = 0; i < blocks.size(); ++i)
            times.Add(blocks[i], each.order[i] == unknown ? std::nullopt : std::optional(each.order[i]));
        // No key frame follows, so the last run gets its times only here.
        times.EndGroup();
        std::vector<std::int64_t> shown;
        for (const SmBlock& block : blocks) shown.push_back(block.time);
        EXPECT_EQ(shown, each.shown) << each.name;
    }
}

TEST(AACBlocks, CutsOnlyRunsOfWholeFrames) {
    // The length in an ADTS header includes the header: 7 + 2 = 9 bytes without a checksum, and 7
    // + 2 + 1 = 10 with one.
    const std::string plain = "FFF15040013FFC AABB", withChecksum = "FFF05040015FFC 1234 CC";
    using CmFrames = std::vector<std::pair<std::int64_t, CmBytes>>;
    const auto cut = [](const std::string& hex) {
        const CmBytes payload = BytesFromHex(hex);
        std::vector<SmBlock> blocks;
        AppendAACBlocks(payload, 100, blocks);
        CmFrames frames;
        for (const SmBlock& block : blocks) frames.emplace_back(block.time, Copy(block.bytes.pieces.at(0)));
        return frames;
    };
    // At 44100 Hz a frame of 1024 samples lasts 23.22 ms. Times are rounded from the start of the
    // run: the fourth frame is at 100 + 69.66, so 170, where adding 23 three times would give 169.
    EXPECT_EQ(cut(plain + withChecksum + plain + plain),
              (CmFrames{{100, {0xAA, 0xBB}}, {123, {0xCC}}, {146, {0xAA, 0xBB}}, {170, {0xAA, 0xBB}}}));
    // A payload stays one uncut block if it has no header, if a byte is left over, or if a frame
    // holds two raw data blocks (FD in place of FC).
    for (const std::string& other : {std::string("AABB"), plain + "FF", plain + "FFF15040013FFD AABB"})
        EXPECT_EQ(cut(other), (CmFrames{{100, BytesFromHex(other)}})) << other;
}

}  // namespace
