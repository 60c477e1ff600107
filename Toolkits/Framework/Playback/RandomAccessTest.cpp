// The random-access decoder reading a source toolkit through CmVideoReader.
#include <gmock/gmock.h>

#include <deque>
#include <functional>
#include <random>

#include "MediaProcessing/GenericVideo/DecodingForTests.h"
#include "MediaProcessing/GenericVideo/RandomAccessVideoDecoder.h"
#include "Testing/Errors.h"
#include "Testing/RecordedSource.h"
#include "Toolkits/Framework/Errors/ToolkitErrors.h"
#include "Toolkits/Framework/Playback/VideoReader.h"

namespace NmMediaProcessing {
namespace {

using Codec = SmVideoCodec;
using NmTimeStamp::CmTimeStamp;

// Hands every request on to the video reader and counts the packets asked for, so that a test can
// set a bound on the work behind a picture. The count goes up before the read, so a read that
// finds nothing or throws counts too. Looking up whether there is data, or its time, is not
// counted.
class CmCountingAccess : public ImVideoDataAccess {
public:
    explicit CmCountingAccess(NmToolkit::ImSourceToolkit& source) : mReader(&source) {}

    void Reset() override { mReader.Reset(); }
    bool GetVideoData(const CmTimeStamp& time, TimeMatch match, bool keys, CmGenericByteData& packet) override {
        ++packetsRead;
        return mReader.GetVideoData(time, match, keys, packet);
    }
    bool HasVideoData(const CmTimeStamp& time, TimeMatch match, bool keys) override {
        return mReader.HasVideoData(time, match, keys);
    }
    bool GetVideoDataTime(const CmTimeStamp& time, TimeMatch match, bool keys, CmTimeStamp& found) override {
        return mReader.GetVideoDataTime(time, match, keys, found);
    }

    int packetsRead = 0;

private:
    NmToolkit::CmVideoReader mReader;
};

// One variant of the clip for the parameterised tests: how it is encoded, and how its pictures are
// spread over the records of the source.
struct SmRecordingCase {
    const char* name;
    std::uint32_t codec;
    int bPictures;
    std::vector<std::string> arguments = {};
    std::size_t picturesPerRecord = 0;  // 0 stands for a whole group of pictures.
};
// GoogleTest finds this function by argument-dependent lookup and prints the name for a failing
// case, where it would otherwise dump the bytes of the struct.
void PrintTo(const SmRecordingCase& c, std::ostream* out) { *out << c.name; }

// A recording, and a decoder that reads it.
struct SmRecording {
    SmRecording() {
        source->ConnectSimple(60'000);
        decoder.SetDataAccess(&access);
    }
    // The delegated constructor has already connected the source when the records are added. This
    // works because the source keeps reading from the script, which the test with the growing
    // recording also relies on.
    explicit SmRecording(const CmClip& clip) : SmRecording() { script.AddRecords(clip); }

    // The order of these members matters. The source is made from the script, the access refers to
    // the source, and the decoder is given a pointer to the access. They are destroyed in reverse,
    // so the decoder goes before what it reads from.
    NmTesting::CmSourceScript script;
    const std::unique_ptr<NmToolkit::ImSourceToolkit> source = script.CreateSource();
    CmCountingAccess access{*source};
    CmRandomAccessVideoDecoder decoder;
};

// Compares each picture that random access gives with the one at the same index from decoding the
// whole clip in order, which the constructor does once for each test.
class CmRandomAccess : public testing::TestWithParam<SmRecordingCase> {
protected:
    static constexpr std::int64_t Length = 32;

    CmRandomAccess() {
        if (const std::size_t length = GetParam().picturesPerRecord)
            mScript.AddPieces(mClip, length);
        else
            mScript.AddRecords(mClip);
        mSource->ConnectSimple(60'000);
        mDecoder.SetDataAccess(&mAccess);
        mInOrder.DecodeAll(mClip);
    }
    // Expects the request to give the picture at this index of the run in order. The packet time
    // is read after GetImage since it belongs to the picture that was given last. An index outside
    // the reference run makes at() throw, which fails the test.
    void ExpectPicture(std::int64_t time, TimeMatch match, std::size_t index) {
        ExpectSamePictures({mDecoder.GetImage(CmTimeStamp(time), match)}, {mInOrder.images.at(index)});
        EXPECT_EQ(mDecoder.GetPacketTime().GetAsMilliseconds(), mInOrder.packetTimes.at(index));
    }

    // Groups of 8 among 32 pictures give the requests several group borders to cross in both
    // directions.
    const CmClip mClip = StampInCodingOrder(MakeVideoClip({.codec = GetParam().codec,
                                                           .pictures = Length,
                                                           .groupLength = 8,
                                                           .bPictures = GetParam().bPictures,
                                                           .arguments = GetParam().arguments}),
                                            GetParam().codec);
    NmTesting::CmSourceScript mScript;
    const std::unique_ptr<NmToolkit::ImSourceToolkit> mSource = mScript.CreateSource();
    CmCountingAccess mAccess{*mSource};
    CmRandomAccessVideoDecoder mDecoder;
    CmRecorder mInOrder;
};

TEST_P(CmRandomAccess, GivesThePictureThatDecodingInOrderGives) {
    // The seed is fixed and the standard defines the output of this generator, so each run makes
    // the same requests and a failure can be repeated. The loop ends at the first failure, as
    // later ones would mostly follow from it.
    std::mt19937 random(1);
    for (int request = 0; request < 150 && !HasFailure(); ++request) {
        // The time is that of a picture, or slightly before or after it.
        const auto index = static_cast<std::int64_t>(random() % Length);
        const std::int64_t offset = std::array{0, 10, -10}[random() % 3];
        const auto match = static_cast<TimeMatch>(random() % 6);
        // Works out which picture the decoder should choose. An offset of 10 is less than the
        // distance between pictures, so the answer is the index itself or a direct neighbour. For
        // index 5 and offset 10, AtOrAfter gives 6 and Before gives 5; with offset 0, After gives
        // 6 and Before gives 4.
        std::int64_t expected = index;
        if ((match == TimeMatch::After && offset >= 0) || (match == TimeMatch::AtOrAfter && offset > 0)) ++expected;
        if ((match == TimeMatch::Before && offset <= 0) || (match == TimeMatch::AtOrBefore && offset < 0)) --expected;
        const std::int64_t time = TimeOfPicture(static_cast<std::size_t>(index)) + offset;
        SCOPED_TRACE(testing::Message() << index << " " << offset << " match " << static_cast<int>(match));
        DxSurfacePtr surface;
        // There is no match before the first picture (index 0 with Before gives -1), after the
        // last one (index 31 with After gives 32), or for an exact time that lies between two
        // pictures.
        if (expected < 0 || expected == Length || (match == TimeMatch::Exact && offset != 0))
            EXPECT_EQ(mDecoder.GetSurface(CmTimeStamp(time), match, surface), SmPictureSearch::NoMatch);
        else
            ExpectPicture(time, match, static_cast<std::size_t>(expected));
    }
}

// Walks through the clip two steps forward and one back. The first request fills the decoder, so
// that the steps in the loop are measured from a running state.
TEST_P(CmRandomAccess, AStepForwardFeedsOnePacketAndAStepBackNone) {
    ExpectPicture(TimeOfPicture(0), TimeMatch::Exact, 0);
    for (std::size_t i = 1; i < Length; ++i) {
        // The count starts anew for each pair of steps, so the bound of 1 covers both together: a
        // step back that had to decode again would exceed it.
        mAccess.packetsRead = 0;
        ExpectPicture(TimeOfPicture(i - 1), TimeMatch::After, i);
        ExpectPicture(TimeOfPicture(i), TimeMatch::Before, i - 1);
        EXPECT_LE(mAccess.packetsRead, 1) << i;
    }
}

TEST_P(CmRandomAccess, SnapsToKeyPicturesAndSurvivesErrors) {
    ExpectPicture(TimeOfPicture(1), TimeMatch::Exact, 1);
    using CmConnectionLost = NmToolkit::CmNotConnectedError<NmToolkit::ImNotConnectedError::NotConnected>;
    // Makes a single read fail. The request for picture 12 must pass the error on, and the next
    // one must work again, without leftovers of the run that broke off.
    mScript.Fail(NmTesting::SmCall::GetData, {.times = 1}, std::make_exception_ptr(CmConnectionLost()));
    EXPECT_ANY_THROW(mDecoder.GetImage(CmTimeStamp(TimeOfPicture(12)), TimeMatch::Exact));
    ExpectPicture(TimeOfPicture(13), TimeMatch::Exact, 13);

    mDecoder.SetConfiguration({.frameSelection = SmFrameSelection::KeyPictures});
    // With key pictures only, a request for picture 12 snaps back to the start of its group:
    // groups have 8 pictures, so that is picture 8. The pixels must be identical to those of the
    // full run.
    const CmImage key = mDecoder.GetImage(CmTimeStamp(TimeOfPicture(12)), TimeMatch::AtOrBefore);
    EXPECT_EQ(GetLargestDifference(GetPixels(key), GetPixels(mInOrder.images.at(8))), 0);

    // Two different errors are expected here. With the access attached, a default time is refused
    // as a processing error; once the access is detached, the decoder reports an invalid state.
    EXPECT_THROW(mDecoder.GetImage(CmTimeStamp(), TimeMatch::Before), CmVideoProcessingError);
    mDecoder.DetachDataAccess();
    EXPECT_EQ(NmTesting::CodeOf<NmError::CmIntegrityError>([&] { mDecoder.GetImage(CmTimeStamp(), TimeMatch::After); }),
              NmError::CmIntegrityErrorCode::InvalidState);
}

// Pieces of 3 or 5 pictures do not divide a group of 8 evenly, so a group is spread over records
// of unequal use to the decoder, while the cases without a piece length store whole groups.
INSTANTIATE_TEST_SUITE_P(
    , CmRandomAccess,
    testing::Values(SmRecordingCase{"H264", Codec::H264, 0}, SmRecordingCase{"H264B", Codec::H264, 3},
                    SmRecordingCase{"H264OpenGroups", Codec::H264, 2, {"-x264-params", "open-gop=1"}},
                    SmRecordingCase{"H265", Codec::H265, 0}, SmRecordingCase{"H265B", Codec::H265, 3},
                    SmRecordingCase{
                        "H265OpenGroups",
                        Codec::H265,
                        2,
                        {"-x265-params", "log-level=none:pools=none:scenecut=0:open-gop=1:repeat-headers=1"}},
                    SmRecordingCase{"MPEG4OpenGroups", Codec::MPEG4, 3},
                    SmRecordingCase{"H264InPieces", Codec::H264, 0, {}, 3},
                    SmRecordingCase{"H264BInSinglePictures", Codec::H264, 3, {}, 1},
                    SmRecordingCase{"H265BInPieces", Codec::H265, 3, {}, 5}),
    NameOfCase);

// Its first pictures refer to a group that was not recorded.
TEST(RandomAccess, ARecordingThatBeginsWithAnOpenGroupShowsItsKeyPictureFirst) {
    const std::vector<std::string> openGroups{"-x265-params",
                                              "log-level=none:pools=none:scenecut=0:open-gop=1:repeat-headers=1"};
    const CmClip whole = MakeVideoClip(
        {.codec = Codec::H265, .pictures = 24, .groupLength = 8, .bPictures = 2, .arguments = openGroups});
    // The search starts at the second packet to pass over the key frame of the first group. The
    // clip then begins with the second group, whose leading pictures refer to the group that was
    // cut away.
    const auto begin = std::find_if(whole.begin() + 1, whole.end(), [](const auto& packet) { return packet.keyFrame; });
    const CmClip clip = StampInCodingOrder({begin, whole.end()}, Codec::H265);
    SmRecording recording(clip);
    CmRecorder inOrder;
    inOrder.DecodeAll(clip);
    // With two B pictures, two pictures would be shown before the key picture. Neither can be
    // decoded, so a request for either time must give the first picture that comes out in order.
    for (const std::size_t leading : {0, 1})
        ExpectSamePictures({recording.decoder.GetImage(CmTimeStamp(TimeOfPicture(leading)), TimeMatch::Exact)},
                           {inOrder.images.at(0)});
}

// The last group has only a key picture and one that is shown before it.
TEST(RandomAccess, TheLastPictureOfAnOpenGroupKeepsItsTimeWithSeveralThreads) {
    const CmClip clip = StampInCodingOrder(
        MakeVideoClip({.codec = Codec::MPEG4, .pictures = 48, .groupLength = 12, .bPictures = 2}), Codec::MPEG4);
    // The test rests on this layout: packet 46 is the last key frame and packet 47, the last in
    // coding order, is shown before it. If the encoder arranged them differently, the test would
    // prove nothing.
    ASSERT_TRUE(clip[46].keyFrame);
    CmRecorder inOrder;
    inOrder.DecodeAll(clip);
    // Each of the two pictures gets a new recording and decoder, so that the second request cannot
    // be served from what the first one decoded.
    for (const std::size_t last : {46, 47}) {
        SmRecording recording(clip);
        recording.decoder.SetConfiguration({.numberOfThreads = 2});
        ExpectSamePictures({recording.decoder.GetImage(CmTimeStamp(TimeOfPicture(last)), TimeMatch::Exact)},
                           {inOrder.images.at(last)});
    }
}

// A group whose key frame is lost cannot be decoded. Each of its pictures is asked for in turn when somebody steps over
// them, which must not decode the neighbouring groups again and again.
TEST(RandomAccess, ALostKeyFrameCostsItsGroupOnce) {
    // Three groups of 10 pictures, where packet 10 is the key frame of the middle one. Each case
    // damages it in another way and then fills the script itself, since the damage has to be done
    // before the records are added, or to the records.
    constexpr std::int64_t length = 30;
    const struct {
        const char* name;
        std::function<void(NmTesting::CmSourceScript&, CmClip&)> damage;
    } cases[] = {{"damaged bytes",
                  [](NmTesting::CmSourceScript& script, CmClip& clip) {
                      // Overwrites only what follows the header, so the packet still announces
                      // itself as a key frame and the loss shows only when it is decoded.
                      std::fill(clip[10].bytes.begin() + static_cast<std::ptrdiff_t>(clip[10].headerLength),
                                clip[10].bytes.end(), std::uint8_t{0x55});
                      script.AddRecords(clip);
                  }},
                 {"lost first slice",
                  [](NmTesting::CmSourceScript& script, CmClip& clip) {
                      Bytes payload(clip[10].GetPayload().begin(), clip[10].GetPayload().end());
                      // Cuts the payload where its first slice begins. What stands before the
                      // slice remains, but nothing of the picture does.
                      payload.resize(static_cast<std::size_t>(Find(payload, {0, 0, 1, 0x65})));
                      clip[10] = NmTesting::MakeVideoPacket(Codec::H264, payload, clip[10].time, clip[10].time);
                      script.AddRecords(clip);
                  }},
                 {"missing record", [](NmTesting::CmSourceScript& script, CmClip& clip) {
                      // One picture per record, so that removing the record at this time takes
                      // away the key frame alone and leaves the nine pictures that depend on it.
                      script.AddPieces(clip, 1);
                      script.RemoveRecord(TimeOfPicture(10));
                  }}};
    for (const auto& c : cases) {
        for (const bool isBackward : {false, true}) {
            SCOPED_TRACE(testing::Message() << c.name << (isBackward ? " backward" : " forward"));
            CmClip clip = MakeVideoClip({.pictures = length, .groupLength = 10});
            SmRecording recording;
            c.damage(recording.script, clip);
            std::vector<std::int64_t> found;
            for (std::size_t i = 0; i < length; ++i) {
                // Going backward, the order is 29, 28 and so on down to 0, so the damaged group is
                // entered from its end instead of its key frame.
                const std::size_t wanted = isBackward ? length - 1 - i : i;
                DxSurfacePtr surface;
                if (recording.decoder.GetSurface(CmTimeStamp(TimeOfPicture(wanted)), TimeMatch::Exact, surface) ==
                    SmPictureSearch::Found)
                    found.push_back(static_cast<std::int64_t>(wanted));
            }
            // These are the first and last pictures of the two whole groups next to the damaged
            // one, where a loss that spreads would show first.
            for (const std::int64_t i : {0, 9, 20, 29}) EXPECT_THAT(found, testing::Contains(i));
            EXPECT_LT(found.size(), length);
            // On average each packet may be read less than three times, 90 reads in all. If each
            // of the ten pictures in the damaged group decoded a neighbouring group of 10 again,
            // that alone would take 100.
            EXPECT_LT(recording.access.packetsRead, 3 * length);
        }
    }
}

TEST(RandomAccess, ALostPictureHidesNoOtherWhereMemoryIsShort) {
    constexpr std::size_t length = 30, lost = 17;
    std::deque<CmRandomAccessVideoDecoder> others(1000);  // They leave memory for a few pictures.
    // The other decoders live until the end of the test, so memory stays short during all the
    // requests below.
    for (CmRandomAccessVideoDecoder& each : others) each.ExpectToGoBack();
    CmClip clip = MakeVideoClip({.pictures = length, .groupLength = 10});
    const Bytes onlyADelimiter{0, 0, 1, 9, 0xF0};
    // The packet keeps its own time, and the time of picture 10 as the start of its group, so it
    // still belongs to the group of 10 to 19 but holds no picture.
    clip[lost] = NmTesting::MakeVideoPacket(Codec::H264, onlyADelimiter, clip[lost].time, clip[10].time);
    SmRecording recording(clip);
    // The index is compared before it is decreased, so the loop runs from 29 to 0 without an
    // unsigned value going below zero. Only picture 17 may be missing: 18 and 19, which follow it
    // in the group, must still be found.
    for (std::size_t i = length; i-- > 0;) {
        DxSurfacePtr surface;
        const auto result = recording.decoder.GetSurface(CmTimeStamp(TimeOfPicture(i)), TimeMatch::Exact, surface);
        EXPECT_EQ(result == SmPictureSearch::Found, i != lost) << i;
    }
}

// All 100 pictures form one group. Decoding from the key frame again for each step back would read
// 100 + 99 + ... + 1 = 5050 packets, while the bound is 200.
TEST(RandomAccess, StepsBackThroughALongGroupDecodeItTwiceAtMost) {
    constexpr std::int64_t length = 100;
    const CmClip clip = MakeVideoClip({.width = 64, .height = 64, .pictures = length, .groupLength = length});
    SmRecording recording(clip);
    for (std::int64_t i = length; i-- > 0;)
        EXPECT_EQ(recording.decoder.GetImage(CmTimeStamp(TimeOfPicture(i)), TimeMatch::Exact).GetAttributes().timeStamp,
                  CmTimeStamp(TimeOfPicture(i)));
    EXPECT_LE(recording.access.packetsRead, 2 * length);
}

// Builds a new packet from the first half of the payload. The time is passed twice because a key
// frame is also the start of its own group, so this suits key frames only.
NmTesting::SmClipPacket CutKeyFrameInHalf(const NmTesting::SmClipPacket& packet, std::uint32_t codec) {
    const auto payload = packet.GetPayload();
    return NmTesting::MakeVideoPacket(codec, payload.first(payload.size() / 2), packet.time, packet.time);
}

// A fast playback backwards can ask for any of the pictures that were decoded ahead, before all of them are.
TEST(RandomAccess, PicturesOfADamagedGroupLookTheSameIfTheyWereDecodedAhead) {
    constexpr std::size_t length = 30, damaged = 10;
    for (const std::uint32_t codec : {Codec::H264, Codec::H265}) {
        SCOPED_TRACE(codec);
        CmClip clip = MakeVideoClip({.codec = codec, .pictures = length, .groupLength = 10});
        if (codec == Codec::H264) {
            clip[damaged] = CutKeyFrameInHalf(clip[damaged], codec);
        } else {  // This key frame seems to lack its first slice, so it does not come out.
            const Bytes sliceBegin{0, 0, 1, 0x28, 1};
            const auto slice = static_cast<std::size_t>(Find(clip[damaged].bytes, sliceBegin));
            // The position must be checked before the next line writes through it, as the search
            // may have found nothing.
            ASSERT_LT(slice, clip[damaged].bytes.size());
            // Clears the top bit of the byte after the pattern. In H.265 this is the first bit of
            // the slice header, the flag for the first slice of a picture.
            clip[damaged].bytes[slice + sliceBegin.size()] &= 0x7F;
        }
        SmRecording recording(clip);
        recording.decoder.ExpectToGoBack();
        CmRecorder inOrder;
        inOrder.DecodeAll(clip);
        for (const std::size_t wanted : {29, 12, 11}) {
            // Looks the picture up by its time and not by its index, since a key frame that does
            // not come out shifts the indices of all later pictures.
            const auto expected = std::ranges::find(inOrder.images, TimeOfPicture(wanted), GetTime);
            ASSERT_NE(expected, inOrder.images.end());
            ExpectSamePictures({recording.decoder.GetImage(CmTimeStamp(TimeOfPicture(wanted)), TimeMatch::Exact)},
                               {*expected});
            // Stops decoding ahead at the fifth call of the function, so the next request meets a
            // group that is only partly decoded.
            int left = 5;
            recording.decoder.DecodeAhead([&] { return --left == 0; });
        }
    }
}

// Decoding begins at an earlier group if that has a whole key frame. A user who drags the time line interrupts it.
TEST(RandomAccess, ADamagedKeyFrameCostsOneGroupAndManyCostLess) {
    constexpr int length = 150, wanted = 145;
    const struct {
        const char* name;
        // Picture 145 is in the group that begins at 135. If only that key frame is damaged,
        // decoding may begin at 120 and reads 26 packets up to 145, within the 30. If all are
        // damaged, going back helps nothing, and the bound of 25 leaves no room for a run from
        // 120. A JPEG picture needs just its own packet.
        std::uint32_t codec;
        int group, firstDamaged, mostPackets;
    } cases[] = {{"one", Codec::H264, 15, 135, 30},
                 {"all", Codec::H264, 15, 0, 25},
                 {"all, and there are no other pictures", Codec::H264, 1, 0, 25},
                 {"pictures that refer to no other", Codec::JPEG, 15, 0, 1}};
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        CmClip clip = MakeVideoClip({.codec = c.codec, .pictures = length, .groupLength = c.group});
        for (std::size_t i = static_cast<std::size_t>(c.firstDamaged); i < clip.size(); ++i)
            if (clip[i].keyFrame) clip[i] = CutKeyFrameInHalf(clip[i], c.codec);
        SmRecording recording(clip);
        int calls = 0;
        // Every tenth call interrupts, and the calls are counted across requests. A request that
        // began from nothing each time might never finish, so the ten attempts below succeed only
        // if progress is kept.
        recording.decoder.SetInterruption([&] { return ++calls % 10 == 0; });
        CmImage image;
        for (int request = 0; !image.IsValid() && request < 10; ++request) {
            try {
                image = recording.decoder.GetImage(CmTimeStamp(TimeOfPicture(wanted)), TimeMatch::Exact);
            } catch (const NmError::CmIntegrityError&) {  // It was interrupted.
            }
        }
        EXPECT_TRUE(image.IsValid());
        // The bound holds for all attempts together, so packets that are read again after an
        // interruption count against it.
        EXPECT_LE(recording.access.packetsRead, c.mostPackets);
    }
}

// A user drags the time line: the next request continues from where the last one was given up, unless its own key frame
// is nearer.
TEST(RandomAccess, AnInterruptedRunIsContinuedUpToTheNextGroup) {
    constexpr std::int64_t length = 50;
    SmRecording recording(MakeVideoClip({.width = 64, .height = 64, .pictures = 2 * length, .groupLength = length}));
    // The function returns true just once, at its twentieth call. After that the counter is below
    // zero and the later requests run undisturbed.
    int left = 20;
    recording.decoder.SetInterruption([&] { return --left == 0; });
    EXPECT_THROW(recording.decoder.GetImage(CmTimeStamp(TimeOfPicture(45)), TimeMatch::Exact),
                 NmError::CmIntegrityError);
    EXPECT_TRUE(recording.decoder.GetImage(CmTimeStamp(TimeOfPicture(40)), TimeMatch::Exact).IsValid());
    // Pictures 0 to 40 are 41 packets, so the bound allows one extra. Starting again at picture 0
    // would add those read before the interruption a second time.
    EXPECT_LE(recording.access.packetsRead, 42);

    recording.access.packetsRead = 0;
    EXPECT_TRUE(recording.decoder.GetImage(CmTimeStamp(TimeOfPicture(length + 2)), TimeMatch::Exact).IsValid());
    // Picture 52 needs 50, 51 and 52 when decoding starts at its own key frame. Continuing from 40
    // would read twelve packets.
    EXPECT_LE(recording.access.packetsRead, 4);
}

// A player follows the end of a recording, and asks for the next picture before there is one.
TEST(RandomAccess, ARunIsContinuedWhenTheRecordingHasGrown) {
    constexpr std::int64_t length = 50, grown = 30;
    const auto clip = MakeVideoClip({.width = 64, .height = 64, .pictures = length, .groupLength = length});
    SmRecording recording;
    for (std::int64_t i = 0; i < length; ++i) {
        recording.script.AddRecord({clip[static_cast<std::size_t>(i)]});
        // The first request comes when 31 pictures are there, so each later one is expensive if it
        // starts again from the key frame.
        if (i < grown) continue;
        EXPECT_TRUE(recording.decoder.GetImage(CmTimeStamp(TimeOfPicture(i)), TimeMatch::Exact).IsValid()) << i;
        DxSurfacePtr next;
        // Asks for a picture that is not recorded yet. This must give no match and must leave the
        // run as it is, since the next round continues it.
        EXPECT_EQ(recording.decoder.GetSurface(CmTimeStamp(TimeOfPicture(i) + 1), TimeMatch::AtOrAfter, next),
                  SmPictureSearch::NoMatch);
    }
    // The first request reads 31 packets and the following 19 need one each, which makes 50. Five
    // more are allowed for the looks beyond the end.
    EXPECT_LE(recording.access.packetsRead, length + 5);
}

// Where one recording ends, the access goes on in the middle of a group of another one, which began earlier.
TEST(RandomAccess, ARunIsNotContinuedInAnotherRecordingOfTheSameTime) {
    // Joins two sources into one access. The first one answers until a search for a later time
    // finds nothing there; from then on hasEnded stays set and only the second one is asked, even
    // for times that both have.
    struct SmTwoRecordings : CmCountingAccess {
        SmTwoRecordings(NmToolkit::ImSourceToolkit& first, NmToolkit::ImSourceToolkit& second)
            : CmCountingAccess(first), next(second) {}
        bool GetVideoData(const CmTimeStamp& time, TimeMatch match, bool keys, CmGenericByteData& packet) override {
            return (!hasEnded && CmCountingAccess::GetVideoData(time, match, keys, packet)) ||
                   next.GetVideoData(time, match, keys, packet);
        }
        bool GetVideoDataTime(const CmTimeStamp& time, TimeMatch match, bool keys, CmTimeStamp& found) override {
            if (!hasEnded && CmCountingAccess::GetVideoDataTime(time, match, keys, found)) return true;
            hasEnded = hasEnded || match == TimeMatch::After;
            return hasEnded && next.GetVideoDataTime(time, match, keys, found);
        }
        CmCountingAccess next;
        bool hasEnded = false;
    };
    constexpr std::size_t length = 20, later = 5;
    // The first clip covers pictures 0 to 19 and the second 5 to 44, each as a single group with
    // different content, so a picture decoded from the wrong references is visible.
    const CmClip first = MakeVideoClip({.pictures = length, .groupLength = length}),
                 second = MakeVideoClip({.pictures = 2 * length,
                                         .groupLength = 2 * length,
                                         .beginTime = TimeOfPicture(later),
                                         .source = "testsrc"});
    NmTesting::CmSourceScript scripts[2];
    scripts[0].AddRecords(first);
    scripts[1].AddRecords(second);
    const auto source = scripts[0].CreateSource(), other = scripts[1].CreateSource();
    source->ConnectSimple(60'000);
    other->ConnectSimple(60'000);
    SmTwoRecordings access(*source, *other);
    CmRandomAccessVideoDecoder decoder;
    decoder.SetDataAccess(&access);
    CmRecorder inOrder[2];
    inOrder[0].DecodeAll(first);
    inOrder[1].DecodeAll(second);
    for (std::size_t i = 0; i < 2 * length; ++i) {
        SCOPED_TRACE(i);
        // Picture 20 is number 15 of the second clip. Its packet follows in time on number 19 of
        // the first, but the decoder has to start again from the second clip's key frame to get it
        // right.
        const CmImage& expected = i < length ? inOrder[0].images.at(i) : inOrder[1].images.at(i - later);
        ExpectSamePictures({decoder.GetImage(CmTimeStamp(TimeOfPicture(i)), TimeMatch::AtOrAfter)}, {expected});
    }
}

TEST(RandomAccess, FindsParameterSetsThatWereSentOnce) {
    constexpr std::int64_t length = 300;
    for (const std::uint32_t codec : {Codec::H264, Codec::H265, Codec::MPEG4}) {
        SCOPED_TRACE(codec);
        SmRecording recording(NmTesting::KeepFirstParameterSets(
            MakeVideoClip({.codec = codec, .width = 64, .height = 64, .pictures = length, .groupLength = 2})));
        // The requests jump far in both directions, and only the very first group holds parameter
        // sets.
        for (const std::int64_t i : {290, 7, 294, 150, 0, 299})
            EXPECT_TRUE(recording.decoder.GetImage(CmTimeStamp(TimeOfPicture(i)), TimeMatch::Exact).IsValid()) << i;
        // Records hold a group of two pictures, 150 records in all. A walk back to the first
        // record for each of the six requests would read about 520, so what one search found has
        // to serve the later ones.
        EXPECT_LT(recording.script.CountCalls(NmTesting::SmCall::GetData), 400);
    }
}

TEST(RandomAccess, APictureDoesNotGetTheParameterSetsOfAnotherCodec) {
    NmTesting::CmClip clip = NmTesting::KeepFirstParameterSets(
        MakeVideoClip({.codec = Codec::MPEG4, .width = 64, .height = 64, .pictures = 12, .groupLength = 1}));
    const auto other = MakeVideoClip({.width = 64, .height = 64, .pictures = 1});
    // Puts one complete H.264 picture among the MPEG-4 ones. Going back from 11, the search for
    // parameter sets passes it and must not take its sets; picture 10 needs exactly those, and 9
    // needs the MPEG-4 ones again.
    clip[10] = NmTesting::MakeVideoPacket(Codec::H264, other[0].GetPayload(), clip[10].time, clip[10].time);
    SmRecording recording(clip);
    for (const std::int64_t i : {11, 10, 9})
        EXPECT_TRUE(recording.decoder.GetImage(CmTimeStamp(TimeOfPicture(i)), TimeMatch::Exact).IsValid()) << i;
}

// A slow camera was connected again with another size. Going back, the search from the last picture gives up before it
// has found anything, which must not count for the pictures that are nearer to the parameter sets.
TEST(RandomAccess, AnEarlierPictureHasItsOwnSearchForParameterSets) {
    constexpr std::int64_t interval = 50'000, length = 29;
    const struct {
        const char* name;
        // Pictures are 50'000 apart. A gap of 2000 therefore separates them all, and every
        // parameter set search must succeed; a gap equal to the interval joins them, and success
        // is required only for pictures 0 to 5 of the second connection.
        std::int64_t sequenceGap, lastPicture;  // The last one whose parameter sets can be found.
    } cases[] = {{"each picture is a sequence", 2000, length - 1}, {"both connections are one sequence", interval, 5}};
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        SmRecording recording;
        recording.script.SetSequenceGap(c.sequenceGap);
        std::int64_t time = NmTesting::ClipBeginTime;
        for (const int size : {64, 128})
            for (const auto& packet : NmTesting::KeepFirstParameterSets(
                     MakeVideoClip({.width = size, .height = size, .pictures = length, .groupLength = 1}))) {
                recording.script.AddRecord({NmTesting::MakeVideoPacket(Codec::H264, packet.GetPayload(), time, time)});
                time += interval;
            }
        for (std::int64_t i = length - 1; i >= 0; --i) {
            DxSurfacePtr surface;
            // Skips the 29 pictures of the first connection, so i counts within the second one,
            // whose picture 0 carries the parameter sets.
            const CmTimeStamp wanted(NmTesting::ClipBeginTime + (length + i) * interval);
            const SmPictureSearch result = recording.decoder.GetSurface(wanted, TimeMatch::Exact, surface);
            // The result of these requests does not matter, but they have to be made: their
            // searches, which give up early, are what could spoil the later ones.
            if (i > c.lastPicture) continue;
            ASSERT_EQ(result, SmPictureSearch::Found) << i;
            // A width of 64 would mean that the parameter sets came from the first connection.
            EXPECT_EQ(surface->GetImageSize().width, 128u) << i;
        }
    }
}

}  // namespace
}  // namespace NmMediaProcessing
