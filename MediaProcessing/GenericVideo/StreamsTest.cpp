// Streams as cameras send them: joined late, changing, damaged, and many at once.
#include <algorithm>
#include <map>
#include <random>
#include <thread>

#include "MediaProcessing/GenericByteData/GenericByteDataSinglePacket.h"
#include "MediaProcessing/GenericVideo/DecodingForTests.h"
#include "MediaProcessing/HardwareLoadBalancer/DecodingHardwareLoadBalancer.h"
#include "MediaProcessing/VideoCodecCommon/UnitsForTests.h"
#include "Platform/Video/MediaSdkRuntime.h"

namespace NmMediaProcessing {
namespace {

using Codec = SmVideoCodec;

// Makes the tests independent of the graphics of the machine that runs them.
class CmNoHardware : public testing::Environment {
    void SetUp() override {
        // Every attempt to open a session is refused. The table is a member because it is passed
        // by pointer, and the environment lives until all tests have run.
        mRuntime.InitEx = [](mfxInitParam, mfxSession*) { return MFX_ERR_UNSUPPORTED; };
        NmPlatform::ReplaceHardwareMediaSdk(&mRuntime);
    }

    NmPlatform::SmMediaSdkRuntime mRuntime{};
};
// Runs during static initialisation, so the environment is registered before the first test.
// GoogleTest takes ownership and deletes it, hence the plain new.
[[maybe_unused]] const testing::Environment* const noHardware = testing::AddGlobalTestEnvironment(new CmNoHardware);

template <class List>
List Slice(const List& list, std::size_t first, std::size_t end) {
    // Takes the half-open range from first to end without a check, so first <= end <= size must
    // hold. Slice(mClip, 2, 21) gives the 19 packets 2 to 20.
    return {list.begin() + static_cast<std::ptrdiff_t>(first), list.begin() + static_cast<std::ptrdiff_t>(end)};
}

template <class List>
List Append(List list, const List& more) {
    // The first list is a copy, so the caller's list stays as it is and the result may be assigned
    // back to it.
    list.insert(list.end(), more.begin(), more.end());
    return list;
}

struct SmStreamCase {
    // Also a key of the clip cache in CmStream::Make, so two cases with the same name would share
    // one encoded clip.
    const char* name;
    std::uint32_t codec;
    // With 0, pictures are shown in the order in which they are coded. Only then do some tests
    // compare a picture with the packet or the picture before it by index.
    int bPictures;
    const char* pixelFormat = "yuv420p";
};
// GoogleTest finds this function by its name and prints the case with it instead of dumping its
// bytes.
void PrintTo(const SmStreamCase& c, std::ostream* out) { *out << c.name; }

// Three closed groups of pictures with rising packet times.
class CmStream : public testing::TestWithParam<SmStreamCase> {
protected:
    // The key frames are therefore the packets 0, 7 and 14 of 21.
    static constexpr std::size_t Group = 7, Length = 3 * Group;

    static CmClip Make(int width, int height, std::size_t firstPicture) {
        static std::map<std::pair<std::string, int>, CmClip> made;
        // Encoding is slow, so each clip is made once per case and width. The height is not part
        // of the key: a width must always come with the same height, as 176 does with 144, 352
        // with 288 and 128 with 96.
        CmClip& clip = made[{GetParam().name, width}];
        if (clip.empty())
            clip = MakeVideoClip({.codec = GetParam().codec,
                                  .width = width,
                                  .height = height,
                                  .pictures = Length,
                                  .groupLength = Group,
                                  .bPictures = GetParam().bPictures,
                                  .arguments = {"-pix_fmt", GetParam().pixelFormat}});
        // The times depend on firstPicture, which is not part of the key either, so they are set
        // anew in each call.
        return StampInCodingOrder(clip, GetParam().codec, TimeOfPicture(firstPicture));
    }
    // The members below are initialised in the constructor, which runs before SetUp. What encoding
    // and decoding mClip print there is not captured.
    void SetUp() override { testing::internal::CaptureStderr(); }
    // A single message on stderr fails the test, even if all pictures are right.
    void TearDown() override { EXPECT_EQ(testing::internal::GetCapturedStderr(), ""); }

    const CmClip mClip = Make(176, 144, 0);
    // Must be declared after mClip, because members are initialised in the order of their
    // declaration. The tests take these pictures as the correct result of the undamaged clip.
    const std::vector<CmImage> mPictures = DecodeAll(mClip);
};

// The packets 2 to 6 depend on key frame 0, which is missing. They must vanish, which leaves the
// 14 pictures of the groups that begin at 7 and 14.
TEST_P(CmStream, JoinedLateGivesNothingUntilTheNextKeyFrame) {
    ExpectSamePictures(DecodeAll(Slice(mClip, 2, Length)), Slice(mPictures, Group, Length));
}

TEST_P(CmStream, GoesOnAfterAFlushOrAReset) {
    CmRecorder recorder;
    ExpectSamePictures(recorder.DecodeAll(Slice(mClip, 0, 1)).images, Slice(mPictures, 0, 1));
    recorder.Feed(Slice(mClip, 0, 4));
    // The packets 4 to 6 come after the reset without their key frame. If the decoder still had
    // the references from before, they would give pictures and the comparison would fail.
    recorder.decoder.Reset();
    recorder.images.clear();
    ExpectSamePictures(recorder.DecodeAll(Slice(mClip, 4, Length)).images, Slice(mPictures, Group, Length));
    // Packets that are skipped while the decoder waits for a key frame do not count as failures.
    EXPECT_EQ(recorder.failures, 0);
}

TEST_P(CmStream, ChangesSizeAndCodecWithoutLosingAPicture) {
    // The larger clip begins where mClip ends, at picture 21, and the smaller one at picture 42,
    // so the times go on rising across these changes.
    const CmClip larger = Make(352, 288, Length), smaller = Make(128, 96, 2 * Length);
    // Does not depend on the parameter, so one clip serves all cases.
    static const CmClip jpeg = MakeVideoClip({.codec = Codec::JPEG, .pictures = 2});
    CmClip all = mClip;
    std::vector<CmImage> expected = mPictures;
    // Each part is decoded alone for comparison, so a picture that the old decoder still holds at
    // a change must come out before those of the next part. The last part is mClip again, whose
    // times jump back to the beginning.
    for (const CmClip& part : {larger, smaller, jpeg, mClip}) {
        all = Append(all, part);
        expected = Append(expected, DecodeAll(part));
    }
    ExpectSamePictures(DecodeAll(all), expected);
}

TEST_P(CmStream, DamageCostsAtMostTheRestOfTheGroupAndShiftsNoLaterTime) {
    // The first packet after the second key frame, number 8. The group before it and the one after
    // it must not suffer.
    const std::size_t victim = Group + 1;
    const auto payload = mClip[victim].GetPayload();
    Bytes garbled(payload.begin(), payload.end()), noHeader = garbled;
    // The first half stays intact, so the decoder starts on the picture and meets the damage in
    // the middle of its data.
    std::fill(garbled.begin() + std::ssize(garbled) / 2, garbled.end(), 0xFF);
    std::fill(noHeader.begin() + 5, noHeader.end(), 0);
    const SmVideoDecoderConfiguration configurations[] = {
        {.decoderImplementation = SmDecoderImplementation::AutoNvidia},
        {.decoderImplementation = SmDecoderImplementation::OnlyIntel},
        {.numberOfThreads = 3}};
    // Four kinds of damage: a spoilt second half, zeros after the first 5 bytes, only the first 7
    // bytes, and 50 bytes that have nothing of the packet.
    for (const Bytes& damaged : {garbled, noHeader, Slice(garbled, 0, 7), Bytes(50, 0xAB)}) {
        for (const SmVideoDecoderConfiguration& configuration : configurations) {
            CmClip clip = mClip;
            clip[victim] = NmTesting::MakeVideoPacket(GetParam().codec, damaged, clip[victim].time, clip[Group].time);
            CmRecorder recorder(configuration);
            const std::vector<CmImage>& images = recorder.DecodeAll(clip).images;
            // How many pictures of the damaged group come out depends on the codec and the damage.
            // At least 15 are needed for the checks below: 8 up to the second key picture and the
            // 7 of the last group.
            ASSERT_GT(images.size(), 2 * Group);
            ExpectSamePictures(Slice(images, 0, Group + 1), Slice(mPictures, 0, Group + 1));
            // Counted from the end, because the number of pictures lost in the middle varies.
            ExpectSamePictures(Slice(images, images.size() - Group, images.size()),
                               Slice(mPictures, 2 * Group, Length));
            // With B pictures, a picture can carry another time than the packet it was coded in,
            // so the two lists are compared only without them.
            if (GetParam().bPictures != 0) continue;
            for (std::size_t i = 0; i < images.size(); ++i) EXPECT_EQ(GetTime(images[i]), recorder.packetTimes[i]);
        }
    }
}

TEST_P(CmStream, APictureThatLacksDataStillShowsTheSceneOrTheOneBefore) {
    // Means that nothing follows the front part, so the packet is shorter. A back of 0 differs
    // from this: the packet keeps its length and ends in zeros.
    constexpr int None = -1;
    for (const std::size_t victim : {Group, Group + 1}) {
        for (const bool replaces : {false, true}) {
            // How many tenths are left at the front, and how many of them follow zeros at the end.
            for (const auto& [front, back] :
                 {std::pair(1, None), std::pair(5, None), std::pair(5, 0), std::pair(5, 3)}) {
                SCOPED_TRACE(testing::Message()
                             << victim << ", " << replaces << ", " << front << " and " << back << " tenths");
                CmClip clip = mClip;
                const auto whole = clip[victim].GetPayload();
                const std::ptrdiff_t tenth = std::ssize(whole) / 10;
                // With 1000 bytes, front 5 and back 3, this keeps the bytes 0 to 499. The resize
                // below adds zeros up to 1000, and the copy then puts the last 300 bytes back, so
                // 200 zeros remain in between.
                Bytes payload(whole.begin(), whole.begin() + front * tenth);
                if (back != None) {
                    payload.resize(whole.size());
                    std::copy(whole.end() - back * tenth, whole.end(), payload.end() - back * tenth);
                }
                clip[victim] =
                    NmTesting::MakeVideoPacket(GetParam().codec, payload, clip[victim].time, clip[Group].time);
                const std::vector<CmImage> images = DecodeAll(clip, {.replacesIncomplete = replaces});
                // However little is left of the packet, it must still give a picture, so none of
                // the 21 may be missing.
                ASSERT_EQ(images.size(), Length);
                const bool isKeyOfH265 = victim == Group && GetParam().codec == Codec::H265;
                // Only an H.265 key frame that lacks data marks pictures, namely itself and the
                // rest of its group, 7 to 13. In all other cases no picture may be marked.
                for (std::size_t i = 0; i < Length; ++i)
                    EXPECT_EQ(images[i].GetAttributes().skip, isKeyOfH265 && i >= victim && i < 2 * Group) << i;
                EXPECT_LT(GetMeanDifference(GetPixels(images[victim]), GetPixels(mPictures[victim])), 25);
                if (replaces && GetParam().bPictures == 0) {
                    // Without B pictures, the picture with the index before is also the one
                    // decoded before. For the key frame 7 this is picture 6, the last one of the
                    // previous group.
                    EXPECT_EQ(GetPixels(images[victim]), GetPixels(mPictures[victim - 1]));
                }
            }
        }
    }
}

// Somebody who connects at such a key frame would otherwise see nothing until the next one.
TEST_P(CmStream, AFirstKeyFrameThatLacksItsEndShowsItsBeginning) {
    CmClip clip = mClip;
    const auto whole = clip[0].GetPayload();
    // Keeps nine tenths of the first key frame. There is no earlier picture that could replace it,
    // although the configuration asks for replacement.
    clip[0] =
        NmTesting::MakeVideoPacket(GetParam().codec, whole.first(whole.size() * 9 / 10), clip[0].time, clip[0].time);
    const std::vector<CmImage> images = DecodeAll(clip, {.replacesIncomplete = true});
    ASSERT_EQ(images.size(), Length);
    // The whole first group is marked, 0 to 6, because all of it builds on the incomplete picture.
    // The key frame 7 ends this.
    for (std::size_t i = 0; i < Length; ++i) EXPECT_EQ(images[i].GetAttributes().skip, i < Group) << i;
    if (GetParam().codec != Codec::H264 && GetParam().codec != Codec::H265) return;
    constexpr std::size_t quarter = 176 * 144 / 4;
    // The data was cut at the end, so the top must be exact: 176 * 144 / 4 = 6336 values are the
    // first 36 rows. For the other codecs only the number of pictures and their marks are checked.
    EXPECT_EQ(Slice(GetPixels(images[0]), 0, quarter), Slice(GetPixels(mPictures[0]), 0, quarter));
}

TEST_P(CmStream, PicturesAfterALostPacketStillShowTheScene) {
    CmClip clip = mClip;
    // Removes packet 8, so the rest of its group refers to a picture that never arrived.
    clip.erase(clip.begin() + Group + 1);
    for (const CmImage& image : DecodeAll(clip)) {
        // Indices no longer match after the loss, so the undamaged picture is looked up by its
        // time. A time that no original picture has fails the test.
        const auto whole = std::ranges::find(mPictures, GetTime(image), GetTime);
        ASSERT_NE(whole, mPictures.end());
        EXPECT_LT(GetMeanDifference(GetPixels(image), GetPixels(*whole)), 25);
    }
}

TEST_P(CmStream, DamageInAKeyFrameCostsOnlyItsGroup) {
    constexpr std::size_t headerBytes = 90;
    const auto payload = mClip[Group].GetPayload();
    // Tries the positions 1, 4, 7 and so on up to 88, which is 30 runs with one damaged byte each.
    // The key frame must be at least 89 bytes long.
    for (std::size_t position = 1; position < headerBytes; position += 3) {
        SCOPED_TRACE(position);
        Bytes damaged(payload.begin(), payload.end());
        // Exclusive or with a value other than 0 changes the byte whatever it was, so no run goes
        // by without damage.
        damaged[position] ^= 0xA5;
        if (position == 1) damaged.assign(50, 0xAB);  // Nothing is left of the picture.
        CmRecorder recorder;
        recorder.Feed(Slice(mClip, 0, Group));
        recorder.Feed({NmTesting::MakeVideoPacket(GetParam().codec, damaged, mClip[Group].time, mClip[Group].time)});
        const std::vector<CmImage>& images = recorder.DecodeAll(Slice(mClip, Group + 1, Length)).images;
        // The damaged group may give any number of pictures, even none. The 14 of the two others
        // must be there, and they are compared from the front and from the end.
        ASSERT_GE(images.size(), 2 * Group);
        ExpectSamePictures(Slice(images, 0, Group), Slice(mPictures, 0, Group));
        ExpectSamePictures(Slice(images, images.size() - Group, images.size()), Slice(mPictures, 2 * Group, Length));
    }
}

TEST_P(CmStream, KeyPicturesAloneComeAtOnce) {
    for (const CmClip& form : {mClip, JoinIntoBlocks(mClip, GetParam().codec)}) {
        CmRecorder recorder({.frameSelection = SmFrameSelection::KeyPictures});
        // Nothing is flushed before the comparison, so a key picture that the decoder held back
        // for reordering would be missing. Both forms of the clip must give the same three
        // pictures.
        recorder.Feed(form);
        ExpectSamePictures(recorder.images, {mPictures[0], mPictures[Group], mPictures[2 * Group]});
    }
}

TEST_P(CmStream, ThreadsChangeNoPictureAndLowDelayHoldsNoneBack) {
    ExpectSamePictures(DecodeAll(mClip, {.numberOfThreads = 3}), mPictures);
    // The first decoder has the default configuration and shows how many pictures are out after
    // feeding alone. With low delay, threads must not hold back any more than that.
    CmRecorder single, threaded({.lowDelay = true, .numberOfThreads = -1});
    single.Feed(mClip);
    threaded.Feed(mClip);
    ExpectSamePictures(threaded.images, single.images);
}

TEST_P(CmStream, DeliveryCanBeSwitchedOff) {
    EXPECT_THAT(DecodeAll(mClip, {.postProcessingFlag = false}), testing::IsEmpty());
}

TEST_P(CmStream, DrawingOnAPictureChangesNoLaterOne) {
    CmRecorder recorder;
    for (const auto& packet : Slice(mClip, 0, 4)) {
        recorder.Feed({packet});
        for (CmImage& image : recorder.images) {
            // A delivered image must not share memory with a picture that the decoder still refers
            // to. If it did, the zeros would spread into the pictures after it.
            const auto& plane = image.Allocator().GetWriteablePlane(0);
            std::fill_n(plane.GetData(), plane.GetDataSize(), 0);
        }
    }
    // With B pictures, four packets may have given fewer than four pictures. The number that came
    // out is the index of the first picture that is still to come, and the list is emptied for the
    // rest.
    const std::size_t drawnOn = std::exchange(recorder.images, {}).size();
    ExpectSamePictures(recorder.DecodeAll(Slice(mClip, 4, Length)).images, Slice(mPictures, drawnOn, Length));
}

TEST_P(CmStream, PicturesKeepWhatTheirOwnPacketSaid) {
    // Packets stamped in display order tell where each picture was coded.
    CmRecorder recorder;
    // The fixture stamps its packets in coding order, so here the time of a packet tells its place
    // in the stream but not when its picture is shown.
    CmClip clip = mClip;
    // Only the times of this clip are used. They are those of the display order, so the same index
    // gives the coding place in one clip and the display time in the other.
    const CmClip original = MakeVideoClip(
        {.codec = GetParam().codec, .pictures = Length, .groupLength = Group, .bPictures = GetParam().bPictures});
    for (std::size_t i = 0; i < Length; ++i) {
        CmGenericVideoStreamDataPacket packet(clip[i].bytes.data(), clip[i].bytes.size());
        // The three flags repeat every 2, 3 and 4 packets. The first one differs between any two
        // neighbours, so attributes taken from the packet next to the right one are noticed.
        packet.SetOrientationFlags(i % 2 == 1, i % 3 == 1, false);
        packet.SetInterlacing(i % 4 == 1, true, SmFieldMode::OneAboveTheOther);
    }
    ASSERT_EQ(recorder.DecodeAll(clip).images.size(), Length);
    for (std::size_t i = 0; i < Length; ++i) {
        // Pictures are 40 apart. A second packet stamped 120 after the beginning holds the picture
        // with index 3, and the two B pictures before it come in later packets.
        const auto shown = static_cast<std::size_t>((original[i].time - NmTesting::ClipBeginTime) / 40);
        const CmStandardImageAttributes& attributes = recorder.images[shown].GetAttributes();
        EXPECT_EQ(recorder.packetTimes[shown], clip[i].time);
        EXPECT_EQ(attributes.orientation, (SmImageOrientation{0, i % 2 == 1, i % 3 == 1}));
        EXPECT_EQ(attributes.interlacing, i % 4 == 1 ? SmInterlacing::SeparateTopFirst : SmInterlacing::Progressive);
    }
}

INSTANTIATE_TEST_SUITE_P(, CmStream,
                         testing::Values(SmStreamCase{"H264", Codec::H264, 0}, SmStreamCase{"H264B", Codec::H264, 2},
                                         SmStreamCase{"H265", Codec::H265, 0}, SmStreamCase{"H265B", Codec::H265, 2},
                                         SmStreamCase{"H265Gray", Codec::H265, 0, "gray"},
                                         SmStreamCase{"MPEG4", Codec::MPEG4, 0}, SmStreamCase{"H263", Codec::H263, 0}),
                         NameOfCase);

TEST(Streams, TwelveBitsFailCleanly) {
    CmRecorder recorder;
    recorder.DecodeAll(MakeVideoClip({.codec = Codec::H265, .pictures = 2, .arguments = {"-pix_fmt", "yuv420p12le"}}));
    // The pictures must not come out in a wrong form either: the only result is at least one
    // reported failure.
    EXPECT_THAT(recorder.images, testing::IsEmpty());
    EXPECT_GT(recorder.failures, 0);
    // The same recorder goes on without a reset, so the refused stream must not leave the decoder
    // unusable.
    EXPECT_EQ(recorder.DecodeAll(MakeVideoClip({.codec = Codec::H265, .pictures = 2})).images.size(), 2u);
}

TEST(Streams, ParameterSetsMayComeInAPacketOfTheirOwn) {
    for (const std::uint32_t codec : {Codec::H264, Codec::H265}) {
        const CmClip clip = MakeVideoClip({.codec = codec, .pictures = 10, .groupLength = 5});
        CmClip split;
        for (const auto& packet : clip) {
            const Bytes payload(packet.GetPayload().begin(), packet.GetPayload().end());
            const Bytes slice = codec == Codec::H264 ? Bytes{0, 0, 1, 0x65} : Bytes{0, 0, 1, 0x28};
            // The number of bytes before the first slice of a key frame. It is 0 for other
            // packets, which are therefore passed on in one piece.
            const auto headers = packet.keyFrame ? static_cast<std::size_t>(Find(payload, slice)) : 0;
            ASSERT_LT(headers, payload.size());
            if (headers != 0)
                split.push_back(NmTesting::MakeVideoPacket(codec, Slice(payload, 0, headers), packet.time - 1, 0));
            split.push_back(NmTesting::MakeVideoPacket(codec, Slice(payload, headers, payload.size()), packet.time,
                                                       packet.keyFrame ? packet.time : 0));
        }
        // With KeyPictures, a decoder that drops whatever is not a key frame would also drop the
        // packet with the parameter sets, and then show nothing.
        for (const SmFrameSelection selection : {SmFrameSelection::All, SmFrameSelection::KeyPictures}) {
            SCOPED_TRACE(testing::Message() << codec << ", " << static_cast<int>(selection));
            const SmVideoDecoderConfiguration configuration{.frameSelection = selection};
            ExpectSamePictures(DecodeAll(split, configuration), DecodeAll(clip, configuration));
        }
    }
}

// The first pictures of an open group refer to the group before it.
TEST(Streams, AfterAGapAnOpenGroupShowsOnlyWholePictures) {
    const std::pair<std::uint32_t, std::vector<std::string>> codecs[] = {
        {Codec::H264, {"-x264-params", "open-gop=1"}},
        {Codec::H265, {"-x265-params", "log-level=none:pools=none:scenecut=0:open-gop=1:repeat-headers=1:info=0"}}};
    for (const auto& [codec, arguments] : codecs) {
        constexpr std::size_t group = 9, length = 4 * group;
        const CmClip clip = StampInCodingOrder(
            MakeVideoClip(
                {.codec = codec, .pictures = length, .groupLength = group, .bPictures = 2, .arguments = arguments}),
            codec, TimeOfPicture(0));
        const std::vector<CmImage> whole = DecodeAll(clip);
        const auto isKey = [](const NmTesting::SmClipPacket& packet) { return packet.keyFrame; };
        const auto second = std::find_if(clip.begin() + 1, clip.end(), isKey);
        const auto third = std::find_if(second + 1, clip.end(), isKey);
        // Live packets are numbered. Without numbers, only the loss of a key frame is noticed.
        for (const bool isNumbered : {true, false}) {
            // The packets from lost up to but not including end are left out: the last four before
            // the third key frame if they are numbered, otherwise the second key frame alone.
            const auto lost = isNumbered ? third - 4 : second, end = isNumbered ? third : second + 1;
            CmClip rest;
            std::int64_t keyTime = 0;
            for (auto packet = clip.begin(); packet != clip.end(); ++packet) {
                // Also updated for a key frame that is left out. The packets after it then name a
                // key frame that never arrived, which is the only sign of the loss when there are
                // no numbers.
                if (packet->keyFrame) keyTime = packet->time;
                const auto payload = packet->GetPayload();
                // Numbers begin at 1, since 0 is what packets without a number get. Four lost
                // packets show as a jump by 5.
                const auto number = static_cast<std::uint16_t>(isNumbered ? packet - clip.begin() + 1 : 0);
                if (packet < lost || packet >= end)
                    rest.push_back(NmTesting::MakeVideoPacket(codec, Bytes(payload.begin(), payload.end()),
                                                              packet->time, keyTime, number));
            }
            SCOPED_TRACE(testing::Message() << codec << (isNumbered ? ", numbered" : ""));
            const std::vector<CmImage> images = DecodeAll(rest);
            // Of the 36 pictures, the numbered run may lose the 4 that are missing and 2 B
            // pictures that refer to them, so 30 must come. Without numbers it is the group of 9
            // and 2 more, which leaves 25.
            EXPECT_GE(images.size(), length - (isNumbered ? 6 : group + 2));
            for (const CmImage& image : images)
                EXPECT_EQ(std::ranges::count(whole, GetPixels(image), GetPixels), 1) << GetTime(image);
        }
    }
}

// libavcodec refuses such a picture. Long groups would otherwise cost a viewer many seconds.
TEST(Streams, AnH265KeyFrameWithoutItsFirstSliceCostsOnlyItself) {
    constexpr int group = 5;
    const std::string slices =
        "log-level=none:pools=2:frame-threads=1:scenecut=0:open-gop=0:repeat-headers=1:info=0:ctu=16:slices=3";
    for (const int width : {176, 192}) {
        SCOPED_TRACE(width);
        CmClip clip = MakeVideoClip({.codec = Codec::H265, .pictures = group, .arguments = {"-x265-params", slices}});
        // The second clip begins at packet 5 with a key frame, the one that is damaged below. With
        // 176 it has the size of the first clip, with 192 it has not.
        clip = Append(clip, MakeVideoClip({.codec = Codec::H265,
                                           .width = width,
                                           .pictures = 2 * group,
                                           .beginTime = TimeOfPicture(group),
                                           .arguments = {"-x265-params", slices}}));
        const std::vector<CmImage> whole = DecodeAll(clip);
        const Bytes key(clip[group].GetPayload().begin(), clip[group].GetPayload().end()), slice{0, 0, 1, 0x28};
        const auto first = static_cast<std::size_t>(Find(key, slice)), rest = first + slice.size();
        // The search starts behind the first start code, because it would otherwise find the same
        // slice again. Its result is relative to rest.
        const std::size_t second = rest + static_cast<std::size_t>(Find(Slice(key, rest, key.size()), slice));
        ASSERT_LT(second, key.size());
        // Keeps the parameter sets, which come before the first slice, and everything from the
        // second slice on.
        clip[group] =
            NmTesting::MakeVideoPacket(Codec::H265, Append(Slice(key, 0, first), Slice(key, second, key.size())),
                                       clip[group].time, clip[group].time);
        CmRecorder recorder;
        const std::vector<CmImage>& images = recorder.DecodeAll(clip).images;
        // No earlier picture can replace one of another size.
        const std::size_t lost = width == 176 ? 1 : group;
        ASSERT_EQ(images.size(), whole.size() - lost);
        for (std::size_t i = 0; i < images.size(); ++i) {
            // The images before the damage keep their index, and later ones skip what was lost.
            // Image 5 is picture 6 with 176 and picture 10 with 192.
            const CmImage& expected = whole[i < group ? i : i + lost];
            EXPECT_EQ(GetTime(images[i]), GetTime(expected));
            EXPECT_LT(GetMeanDifference(GetPixels(images[i]), GetPixels(expected)), 25);
            // With 176, the images 5 to 8 are marked. They are the pictures 6 to 9, whose key
            // frame is missing. Image 9 is the next key picture and clean again.
            EXPECT_EQ(images[i].GetAttributes().skip, lost == 1 && i >= group && i < 2 * group - lost);
        }
    }
}

// Several threads could decode the rows of one picture, and would wait for each other if a row ended early.
TEST(Streams, H265WithWavefrontsNeverStopsForGoodAfterLosses) {
    constexpr std::size_t group = 10, parts = 16;
    const CmClip clip = MakeVideoClip(
        {.codec = Codec::H265,
         .width = 64,
         .height = 720,
         .pictures = 2 * group,
         .groupLength = group,
         .filters = "noise=alls=20:allf=t",
         .arguments = {"-x265-params", "log-level=none:pools=2:frame-threads=1:repeat-headers=1:wpp=1:ctu=16"}});
    // The standard fixes the numbers that this generator gives for a seed, so a failure can be
    // repeated with the same losses.
    std::mt19937 random(1);
    for (int round = 0; round < 50; ++round) {
        CmRecorder recorder({.lowDelay = true, .numberOfThreads = 8});
        for (std::size_t i = 0; i < clip.size(); ++i) {
            const auto payload = clip[i].GetPayload();
            // Rounded up, so that there are at most 16 parts. 1600 bytes give a size of 101 and 16
            // parts, the last one with 85 bytes.
            const std::size_t size = payload.size() / parts + 1;
            Bytes received;
            for (std::size_t from = 0; from < payload.size(); from += size) {
                const auto part = payload.subspan(from, std::min(size, payload.size() - from));
                // The first part is always kept, since it holds the headers without which the
                // decoder would not even start on the picture. Each of the others is lost with a
                // chance of 1 in 16.
                if (from == 0 || random() % parts != 0) received.insert(received.end(), part.begin(), part.end());
            }
            recorder.Feed(
                {NmTesting::MakeVideoPacket(Codec::H265, received, clip[i].time, clip[i / group * group].time)});
        }
        // Getting here at all is the main point, because threads that wait for each other would
        // hang in Feed or in the destructor of the recorder.
        EXPECT_FALSE(recorder.images.empty());
    }
}

TEST(Streams, ANewConfigurationNeedsNoNewParameterSets) {
    constexpr std::size_t length = 15, group = 5;
    for (const std::uint32_t codec : {Codec::H264, Codec::H265, Codec::MPEG4}) {
        SCOPED_TRACE(codec);
        // Only the first key frame keeps its parameter sets. Those at 5 and 10 can be decoded only
        // with what was received before the configuration changed.
        const CmClip clip = NmTesting::KeepFirstParameterSets(
            MakeVideoClip({.codec = codec, .pictures = length, .groupLength = group}));
        CmRecorder recorder;
        recorder.Feed(Slice(clip, 0, group));
        recorder.images.clear();
        recorder.decoder.SetConfiguration({.lowDelay = true});
        recorder.DecodeAll(Slice(clip, group, length));
        // Compared with a run without a change of configuration, from which the first group is cut
        // off.
        ExpectSamePictures(recorder.images, Slice(DecodeAll(clip), group, length));
    }
}

// With those of the smaller pictures before, everything would appear in the wrong place, also what a mask hides.
TEST(Streams, ANewConfigurationDoesNotHideThatParameterSetsWereLost) {
    for (const std::uint32_t codec : {Codec::H265, Codec::MPEG4}) {
        SCOPED_TRACE(codec);
        constexpr std::size_t group = 5;
        CmRecorder recorder;
        recorder.Feed(MakeVideoClip({.codec = codec, .width = 64, .height = 64, .pictures = group}));
        recorder.images.clear();
        recorder.decoder.SetConfiguration({.lowDelay = true});
        const CmClip larger = MakeVideoClip({.codec = codec, .pictures = 2 * group, .groupLength = group});
        // Starts at the second key frame of the larger clip, whose parameter sets have been
        // removed. The decoder has only ever seen those of the 64 by 64 stream.
        recorder.DecodeAll(Slice(NmTesting::KeepFirstParameterSets(larger), group, 2 * group));
        for (const CmImage& image : recorder.images)
            EXPECT_EQ(std::ranges::max(Slice(GetPixels(image), 0, 64 * 64)), 0);
    }
}

// With many threads, the decoder holds several groups at once.
TEST(Streams, ThreadsCostNoPictureOfShortGroupsWithBPictures) {
    const std::pair<std::uint32_t, std::vector<std::string>> codecs[] = {
        {Codec::MPEG4, {}},
        {Codec::H265, {"-x265-params", "log-level=none:pools=none:scenecut=0:open-gop=1:repeat-headers=1:info=0"}}};
    for (const auto& [codec, arguments] : codecs) {
        SCOPED_TRACE(codec);
        CmClip clip = StampInCodingOrder(
            MakeVideoClip({.codec = codec, .pictures = 40, .groupLength = 5, .bPictures = 2, .arguments = arguments}),
            codec, TimeOfPicture(0));
        ExpectSamePictures(DecodeAll(clip, {.numberOfThreads = 16}), DecodeAll(clip));
        // Removes everything before the second key frame, so the stream now begins with a group
        // whose first B pictures may refer to pictures that are gone. The number of threads must
        // not change what is shown then either.
        clip.erase(clip.begin(), std::find_if(clip.begin() + 1, clip.end(), [](const auto& p) { return p.keyFrame; }));
        ExpectSamePictures(DecodeAll(clip, {.numberOfThreads = 16}), DecodeAll(clip));
    }
}

// The decoder still holds pictures from before and after the wanted time.
TEST(Streams, ASearchFindsThePicturesBeforeAChangeOfCodec) {
    constexpr std::size_t length = 12;
    const CmClip clip = MakeVideoClip({.pictures = length, .groupLength = length});
    for (std::size_t wanted = 1; wanted < length; ++wanted) {
        CmRecorder recorder({.numberOfThreads = 8});
        // Fed before the target is set, so that the target reaches a decoder that is already at
        // work. With eight threads it has not delivered this picture yet, as the count below
        // requires.
        recorder.Feed(Slice(clip, 0, 1));
        recorder.decoder.SetSeekTarget(NmTimeStamp::CmTimeStamp(TimeOfPicture(wanted)));
        recorder.Feed(Append(Slice(clip, 1, length), MakeVideoClip({.codec = Codec::JPEG, .pictures = 1})));
        // The pictures from the wanted one to the last of the 12 and the JPEG picture. For wanted
        // = 4 this is 8 + 1 = 9.
        ASSERT_EQ(recorder.images.size(), length - wanted + 1);
        EXPECT_EQ(GetTime(recorder.images[0]), TimeOfPicture(wanted));
    }
}

// No encoder at hand writes such pictures. Each field has four blocks without compression.
TEST(Streams, PicturesOfTwoIntraFieldsNeedTheirParameterSetsOnce) {
    const auto makeField = [](const std::string& header, const std::string& padding, int value) {
        std::string samples, blocks;
        for (int i = 0; i < 384; ++i) samples += " 8:" + std::to_string(value);
        // Samples must begin at a full byte. The code u25 takes 9 bits, so each later block needs
        // 7 zeros to reach 16. The first block follows the header, whose length varies, so the
        // caller passes its padding.
        for (int i = 0; i < 4; ++i) blocks += " u25 " + (i == 0 ? padding : "7:0") + samples;
        return NalUnit(header + blocks);
    };
    CmClip clip;
    for (int i = 0; i < 6; ++i) {
        Bytes payload;
        if (i == 0)
            payload = NalUnit("8:103 8:77 8:0 8:30 u0 u0 u0 u0 u1 0 u1 u1 00100") +
                      NalUnit("8:104 u0 u0 00 u0 u0 u0 000 u0 u0 u0 000");
        // The id alternates so that neighbouring key pictures differ in it. With u0 the header has
        // 31 bits, and 31 + 9 = 40 needs no padding. The code u1 is two bits longer, and 33 + 9 =
        // 42 needs 6 zeros to reach 48.
        const std::string id = i % 2 == 0 ? "u0" : "u1", padding = i % 2 == 0 ? "" : "6:0";
        // Both fields get the same value, so the finished picture is uniform, and its first pixel
        // tells which one it is: 50 for the first, 100 for the sixth.
        payload = payload + makeField("8:101 u0 u7 u0 4:0 10 " + id + " 4:0 00 u0", padding, 50 + 10 * i) +
                  makeField("8:97 u0 u7 u0 4:0 11 4:1 0 u0", "00", 50 + 10 * i);
        clip.push_back(NmTesting::MakeVideoPacket(Codec::H264, payload, TimeOfPicture(i), TimeOfPicture(i)));
    }
    const std::vector<CmImage> images = DecodeAll(clip);
    ASSERT_EQ(images.size(), clip.size());
    for (std::size_t i = 0; i < images.size(); ++i) EXPECT_EQ(GetPixels(images[i])[0], 50 + 10 * i);
}

// Cameras with a constant bit rate fill small pictures up. That must not look like a picture of another size, whose
// parameter sets were lost.
TEST(Streams, FillerDataChangesNoPicture) {
    const std::pair<std::uint32_t, Bytes> fillers[] = {
        {Codec::H264, {0, 0, 1, 0x0C}}, {Codec::H265, {0, 0, 1, 0x4C, 1}}, {Codec::MPEG4, {0, 0, 1, 0xC3}}};
    for (const auto& [codec, filler] : fillers) {
        const CmClip clip = NmTesting::KeepFirstParameterSets(MakeVideoClip({.codec = codec, .pictures = 10}));
        CmClip filled;
        std::int64_t keyTime = 0;
        for (const auto& packet : clip) {
            if (packet.keyFrame) keyTime = packet.time;
            const Bytes payload(packet.GetPayload().begin(), packet.GetPayload().end());
            // The filler is twice as long as the picture, so a packet of 100 bytes grows to about
            // 300. Only the first key frame has parameter sets, so a false alarm about lost ones
            // would cost pictures.
            filled.push_back(NmTesting::MakeVideoPacket(codec, payload + filler + Bytes(2 * payload.size(), 0xFF),
                                                        packet.time, keyTime));
        }
        SCOPED_TRACE(codec);
        ExpectSamePictures(DecodeAll(filled), DecodeAll(clip));
    }
}

// The same goes for pictures whose last block has nearly all of the data.
TEST(Streams, PicturesThatAreBlackExceptForACornerNeedNoNewParameterSets) {
    for (const std::uint32_t codec : {Codec::H264, Codec::H265, Codec::MPEG4}) {
        SCOPED_TRACE(codec);
        const CmClip clip = MakeVideoClip(
            {.codec = codec, .width = 256, .height = 192, .filters = "scale=32:24,pad=256:192:224:168:black"});
        ExpectSamePictures(DecodeAll(NmTesting::KeepFirstParameterSets(clip)), DecodeAll(clip));
    }
}

// An encrypted stream looks like this. A player that waited for more data would keep showing an old picture.
// Returns the payload of a small picture with an H.264 sequence set that has no VUI parameters (7.3.2.1.1).
Bytes RemoveVui(std::span<const std::uint8_t> payload) {
    const Bytes bytes(payload.begin(), payload.end()), startCode{0, 0, 1, 0x67};
    const auto set = static_cast<std::size_t>(Find(bytes, startCode)) + startCode.size();
    // The set ends where the next start code begins, so another unit has to follow it in the
    // payload.
    const std::size_t end = set + static_cast<std::size_t>(Find(Slice(bytes, set, bytes.size()), Bytes{0, 0, 1}));
    std::string bits;
    for (std::size_t i = set; i < end; ++i) bits += std::bitset<8>(bytes[i]).to_string();
    // The profile, the constraint flags and the level take 8 bits each and come before the first
    // code of variable length.
    std::size_t at = 24;
    const auto skipCodes = [&](int count) {
        // Such a code has n zeros, a one and n more bits, so its length is 2n + 1. In 00101 the
        // one is 2 behind the start, and at moves by 5.
        for (; count > 0; --count) at += 2 * (bits.find('1', at) - at) + 1;
    };
    skipCodes(4);  // The id, the chroma format and the bit depths.
    // Skips two flags. The second announces scaling lists and must be 0, because lists would
    // follow here and shift all that comes after.
    at += 2;
    skipCodes(4);  // The frame number, the picture order and the references.
    ++at;
    skipCodes(2);  // The size.
    // Skips three flags. The last one announces cropping and must be 0, or its four codes would
    // come before the flag for the VUI.
    at += 3;
    bits.resize(at);
    // A 0 says that no VUI follows, and the 1 is the stop bit that ends the set. The next line
    // fills the last byte with zeros: 63 bits become (63 + 7) / 8 * 8 = 64.
    bits += "01";
    bits.resize((bits.size() + 7) / 8 * 8, '0');
    Bytes changed = Slice(bytes, 0, set);
    for (std::size_t i = 0; i < bits.size(); i += 8)
        changed.push_back(static_cast<std::uint8_t>(std::bitset<8>(bits, i, 8).to_ulong()));
    changed.insert(changed.end(), bytes.begin() + static_cast<std::ptrdiff_t>(end), bytes.end());
    return changed;
}

TEST(Streams, PicturesAreReorderedWithoutAnAnnouncement) {
    for (const int bPictures : {0, 3}) {
        const CmClip clip = MakeVideoClip({.pictures = 40, .groupLength = 10, .bPictures = bPictures});
        CmClip changed;
        std::int64_t keyTime = 0;
        for (const auto& packet : clip) {
            if (packet.keyFrame) keyTime = packet.time;
            // The sets come only once.
            const Bytes payload(packet.GetPayload().begin(), packet.GetPayload().end());
            const auto slice = packet.keyFrame ? static_cast<std::size_t>(Find(payload, Bytes{0, 0, 1, 0x65})) : 0;
            // Only the first packet has parameter sets, with the VUI removed, and later key frames
            // start at their slice. So the decoder never learns from the stream how many pictures
            // it has to hold back.
            changed.push_back(NmTesting::MakeVideoPacket(
                Codec::H264, changed.empty() ? RemoveVui(payload) : Slice(payload, slice, payload.size()), packet.time,
                keyTime));
        }
        ExpectSamePictures(DecodeAll(changed), DecodeAll(clip));
        CmRecorder recorder;
        recorder.Feed(changed);
        // Feed does not flush, so all 40 pictures are out only if none waits for reordering. With
        // B pictures, some must still be held here.
        EXPECT_EQ(recorder.images.size() == 40, bPictures == 0) << "without B pictures, none are held back";
    }
}

TEST(Streams, AKeyFrameThatIsNoiseFails) {
    for (const std::uint32_t codec : {Codec::H264, Codec::H265, Codec::MPEG4, Codec::H263}) {
        CmRecorder recorder;
        recorder.Feed(MakeVideoClip({.codec = codec, .pictures = 1}));
        // The byte 0x55 repeated 1000 times contains no start code, so there is no picture to
        // find. The good key frame before it must not hide the failure by being shown again.
        recorder.Feed({NmTesting::MakeVideoPacket(codec, Bytes(1000, 0x55), TimeOfPicture(1), TimeOfPicture(1))});
        EXPECT_EQ(recorder.failures, 1) << codec;
    }
}

TEST(Streams, APacketHoldsABoundedNumberOfPictures) {
    constexpr std::size_t groupLength = 100;
    const CmClip group =
        MakeVideoClip({.width = 32, .height = 32, .pictures = groupLength, .groupLength = groupLength});
    Bytes payload;
    // Adds whole groups of 100 until the packet holds at least 500 pictures more than the limit.
    for (std::size_t pictures = 0; pictures < CmGenericVideoDecoder::MostPicturesPerPacket + 500;
         pictures += groupLength)
        for (const auto& packet : group)
            payload.insert(payload.end(), packet.GetPayload().begin(), packet.GetPayload().end());
    // Only counts, so that the many pictures are not kept in memory as a recorder would do. It is
    // declared before the decoder and thus outlives it.
    struct SmCounter : ImImageConsumer {
        void OnImage(const CmImage&) override { ++count; }
        std::size_t count = 0;
    } counter;
    CmSequentialVideoDecoder decoder({}, &counter);
    decoder.Decode(Attach(NmTesting::MakeVideoPacket(Codec::H264, payload, 1, 1).bytes));
    EXPECT_LE(counter.count, CmGenericVideoDecoder::MostPicturesPerPacket);
    // Up to 20 pictures fewer than the limit are accepted.
    EXPECT_GE(counter.count, CmGenericVideoDecoder::MostPicturesPerPacket - 20);
    counter.count = 0;
    decoder.Decode(Attach(group[0].bytes));
    decoder.Flush();
    // The next packet must give just its own picture. More than one would mean that pictures of
    // the cut packet were still waiting.
    EXPECT_EQ(counter.count, 1u);
}

TEST(Streams, AnMpeg4KeyFrameWithoutItsHeadersFailsQuietly) {
    const CmClip clip = MakeVideoClip({.codec = Codec::MPEG4, .pictures = 1});
    const Bytes whole(clip[0].GetPayload().begin(), clip[0].GetPayload().end());
    // Starts at the picture itself, which cuts off the headers that precede it in the first
    // packet.
    const Bytes picture(whole.begin() + Find(whole, {0, 0, 1, 0xB6}), whole.end());
    CmRecorder recorder;
    testing::internal::CaptureStderr();
    recorder.DecodeAll({NmTesting::MakeVideoPacket(Codec::MPEG4, picture, 1, 1), clip[0]});
    EXPECT_EQ(testing::internal::GetCapturedStderr(), "");
    EXPECT_EQ(recorder.failures, 1);
    // The same key frame with its headers follows and must be shown, so the failure before it does
    // no lasting harm.
    EXPECT_EQ(recorder.images.size(), 1u);
}

TEST(Streams, H265WithTooManyBuffersInItsHrdParametersFailsQuietly) {
    const CmClip clip = MakeVideoClip(
        {.codec = Codec::H265,
         .pictures = 3,
         .arguments = {"-x265-params", "log-level=none:hrd=1:vbv-maxrate=500:vbv-bufsize=500:scaling-list=default"}});
    const std::string profile = " 8:1 32:1610612736 4:9 44:0 8:30 ", timing = " 1 32:1 32:25 0 ";
    const std::string video = "16:16385 4:0 11 6:0 3:0 1 16:65535" + profile + "1 u1 u0 u0 6:0 u0" + timing + "u1 u0";
    // With scaling lists, PCM, a predicted reference picture set and a long-term picture on the way to the VUI.
    std::string sequence =
        "16:16897 4:0 3:0 1" + profile + "u0 u1 u176 u144 0 u0 u0 u4 1 u4 u0 u0 u0 u2 u0 u2 u0 u0 11";
    for (int list = 0; list < 20; ++list) sequence += " 0 u0";
    sequence +=
        " 00 1 4:7 4:7 u0 u1 0 u2 u1 u0 u0 1 1 0 u0 1 01 1 u1 8:3 1 00 1 1 8:255 32:65537 000 000 0" + timing + "1";
    for (const std::string& start : {video, sequence}) {
        // 32 buffers must still be accepted and 33 must not, so the limit is tested from both
        // sides.
        for (const int buffers : {32, 33}) {
            SCOPED_TRACE(start + ", " + std::to_string(buffers));
            // The field holds the number of buffers minus one, so 33 buffers are written as u32.
            // The loop below then adds one entry for each.
            std::string fields = start + " 10 0 8:0 15:0 000 u" + std::to_string(buffers - 1);
            for (int buffer = 0; buffer < buffers; ++buffer) fields += " u9 u9 0";
            // The sets of the real picture follow and replace this one.
            const Bytes frame =
                Append(NalUnit(fields + " 00"), Bytes(clip[0].GetPayload().begin(), clip[0].GetPayload().end()));
            CmRecorder recorder;
            // Decodes the clip once before, so that the odd packet meets a decoder that already
            // runs. The pictures are dropped, so only those of the second run are counted.
            recorder.DecodeAll(clip).images.clear();
            testing::internal::CaptureStderr();
            recorder.DecodeAll(Append({NmTesting::MakeVideoPacket(Codec::H265, frame, 1, 1)}, clip));
            EXPECT_EQ(testing::internal::GetCapturedStderr(), "");
            EXPECT_EQ(recorder.failures, buffers == 32 ? 0 : 1);
            // An accepted packet gives its own picture and the 3 of the clip. A refused one is
            // lost as a whole, including the real picture behind the odd unit.
            EXPECT_EQ(recorder.images.size(), buffers == 32 ? 4u : 3u);
        }
    }
}

TEST(Streams, TimesOfACameraWhoseClockWasNeverSetAreKept) {
    // A time as small as 5000 must be passed on as it is and not be taken for a missing one. The
    // second picture comes 40 later.
    const std::vector<CmImage> images = DecodeAll(MakeVideoClip({.pictures = 2, .beginTime = 5000}));
    ASSERT_EQ(images.size(), 2u);
    EXPECT_EQ(GetTime(images[1]), 5040);
}

TEST(Streams, RunSideBySideAndLeaveNothingAtTheBalancer) {
    struct SmKeeper : ImSurfaceConsumer {
        void OnSurface(const DxSurfacePtr& surface) override {
            // Every other surface is released by another thread while the decoder runs.
            if (++count % 2 == 0)
                releasers.emplace_back([held = surface]() mutable { held.reset(); });
            else
                kept.push_back(surface);
        }
        int count = 0;
        std::vector<DxSurfacePtr> kept;
        // Declared last and therefore destroyed first, so the threads are joined before the other
        // members go.
        std::vector<std::jthread> releasers;
    };
    // Each clip has 10 pictures in all, which the count at the end relies on.
    const CmClip clips[] = {MakeVideoClip({.pictures = 10, .bPictures = 2}),
                            Append(MakeVideoClip({.codec = Codec::H265, .pictures = 5}),
                                   MakeVideoClip({.codec = Codec::H265, .width = 320, .pictures = 5})),
                            MakeVideoClip({.codec = Codec::JPEG, .pictures = 10})};
    constexpr SmDecoderImplementation implementations[] = {SmDecoderImplementation::AutoNvidia,
                                                           SmDecoderImplementation::OnlyIntel,
                                                           SmDecoderImplementation::SoftwareIntel};
    // Nine is 3 implementations times 3 clips: keeper 7 gets implementation 2 and clip 1. The
    // vector has its full size from the start, because the decoders hold pointers to its elements.
    std::vector<SmKeeper> keepers(9);
    {
        // These threads are joined at the end of the block. After that all decoders are gone, and
        // the keepers can be read without a lock.
        std::vector<std::jthread> threads;
        for (std::size_t i = 0; i < keepers.size(); ++i) {
            threads.emplace_back([&, i] {
                CmSequentialVideoDecoder decoder({.decoderImplementation = implementations[i / 3]}, &keepers[i]);
                for (const auto& packet : clips[i % 3]) decoder.Decode(Attach(packet.bytes));
                decoder.Flush();
            });
        }
    }
    for (const SmKeeper& keeper : keepers) {
        ASSERT_EQ(keeper.count, 10);
        // Every second surface was given away, so five are kept, the last being the ninth. It must
        // still have its texture although its decoder no longer exists.
        EXPECT_TRUE(keeper.kept.back()->GetTexture());
    }
    EXPECT_EQ(NmDecodingHardwareLoadBalancer::CmDecodingHardwareLoadBalancer::GetInstance().GetStreamCount(), 0u);
}

}  // namespace
}  // namespace NmMediaProcessing
