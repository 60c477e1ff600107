/*
 * Checks the video reader against simulated recordings: which picture it finds for a time, which
 * key frame a picture depends on, how much it reads from the source, and which privacy mask a
 * packet carries. The tests build a source, either from lists of frame times or from a script of
 * packets, put a reader on it and compare its answers with values worked out independently.
 * Several tests also bound the source's counters of moves or of GetData calls, because a reader
 * that forgot what it had read would still give the right pictures, only slowly. Those counters
 * run on through a test, so a later limit includes the calls of earlier requests.
 */
#include <Ostrakit/PropertyKeys.h>
#include <gmock/gmock.h>

#include "MediaProcessing/GenericByteData/GenericByteDataSinglePacket.h"
#include "Testing/RecordedSource.h"
#include "Toolkits/Framework/Errors/ToolkitErrors.h"
#include "Toolkits/Framework/Playback/PlaybackCache.h"
#include "Toolkits/Framework/Playback/RecordsForTests.h"
#include "Toolkits/Framework/Playback/VideoReader.h"
#include "Toolkits/Framework/Properties/ItemNotes.h"
#include "Toolkits/Framework/Properties/PrivacyMaskProperty.h"

using namespace NmToolkit;
using namespace NmMediaProcessing;
using NmTimeStamp::CmTimeStamp;

namespace {

CmTimeStamp At(std::int64_t time) { return CmTimeStamp(time); }

// Returns the time that the found packet carries in its own header, so that a test sees which
// packet was really delivered. 0 stands for no picture, so recordings used with this must not have
// a picture at time 0.
std::int64_t FrameFor(CmVideoReader& reader, std::int64_t time, TimeMatch match, bool sequenceStart = false) {
    CmGenericByteData packet;
    if (!reader.GetVideoData(At(time), match, sequenceStart, packet)) return 0;
    return CmGenericVideoStreamDataPacket(packet.GetData(), packet.GetLength()).GetEndTimeStamp().GetAsMilliseconds();
}

}  // namespace

TEST(VideoReader, FindsTheFrameForEveryTimeAndMatch) {
    // The records differ in length, and one has a single frame. The gaps between them are searched
    // too: at 125, After must give 150 from the next record and Before must give 120 from the
    // previous one.
    const std::vector<NmTesting::CmFrames> records{{100, 110, 120}, {150}, {200, 205, 230}, {260, 270}};
    NmTesting::CmFrames frames;
    for (const auto& record : records) frames.insert(frames.end(), record.begin(), record.end());
    NmTesting::CmRecordedSource source(records);
    // The range goes 5 ms beyond both ends, so that searches with no result are covered in both
    // directions.
    for (std::int64_t time = 95; time <= 275; ++time) {
        SCOPED_TRACE(time);
        // A new reader for each time makes the result independent of what earlier requests left in
        // memory.
        CmVideoReader reader(&source);
        // The expected values come from a plain sorted list. The first frame later than the time
        // answers After, and the one before it answers AtOrBefore. The first frame not earlier
        // than the time does the same for AtOrAfter and Before. At 110 that gives 120, 110, 110
        // and 100.
        const auto after = std::upper_bound(frames.begin(), frames.end(), time);
        const auto atOrAfter = std::lower_bound(frames.begin(), frames.end(), time);
        EXPECT_EQ(FrameFor(reader, time, TimeMatch::After), after != frames.end() ? *after : 0);
        EXPECT_EQ(FrameFor(reader, time, TimeMatch::Before), atOrAfter != frames.begin() ? *std::prev(atOrAfter) : 0);
        EXPECT_EQ(FrameFor(reader, time, TimeMatch::AtOrAfter), atOrAfter != frames.end() ? *atOrAfter : 0);
        EXPECT_EQ(FrameFor(reader, time, TimeMatch::AtOrBefore), after != frames.begin() ? *std::prev(after) : 0);
        const bool exists = atOrAfter != frames.end() && *atOrAfter == time;
        EXPECT_EQ(FrameFor(reader, time, TimeMatch::Exact), exists ? time : 0);
    }
}

// A recording has one letter for each packet, 100 ms apart, and a bar between its records: K for a key frame, X for one
// that is lost, p for any other picture, and m for metadata. Each picture names the time of its key frame. An o is from
// a second recorder, whose key frame lies in the time of the first one.
struct SmKeyCase {
    const char* name;
    const char* recording;
    // Added to the key frame time that a p names. With 50, the picture at 200 names 150 although
    // its key frame is at 100, and the reader must still find 100.
    std::int64_t errorOfNamedTime;
    const char* keys;  // The number of the packet that each picture depends on, or '-'.
};
// GoogleTest calls this to show the parameter in its messages. Without it, the struct would be
// printed as raw bytes.
void PrintTo(const SmKeyCase& c, std::ostream* out) { *out << c.recording; }
class CmKeySearch : public testing::TestWithParam<SmKeyCase> {};

TEST_P(CmKeySearch, GoesBackToTheKeyFrameOfTheGroup) {
    NmTesting::CmSourceScript script;
    NmTesting::CmClip record;
    std::vector<std::int64_t> pictures;
    std::int64_t time = 0, keyTime = 0;
    // The added bar closes the last record, which would otherwise never reach the script.
    for (const char each : GetParam().recording + std::string("|")) {
        const std::uint8_t payload[] = {1};
        if (each == '|') {
            // The exchange leaves an empty clip for the next record. A lone X between two bars has
            // put no packet in, so it makes no record, only a gap in time.
            if (!record.empty()) script.AddRecord(std::exchange(record, {}));
            continue;
        }
        // Metadata and lost key frames take a number as well, while bars do not. In "K|m|p" the p
        // is therefore packet 3, at time 300.
        time += 100;
        if (each == 'K' || each == 'X') keyTime = time;
        // An o names a time 150 after the last key frame. In "Kp|pp|oo" that is 250, between the
        // first recorder's pictures at 200 and 300, where no packet lies, so the answer must be
        // '-' and not the key frame at 100.
        const std::int64_t namedTime = each == 'K' ? time : keyTime + (each == 'o' ? 150 : GetParam().errorOfNamedTime);
        if (each == 'm') record.push_back(NmTesting::MakeMetadataPacket("<a/>", time));
        if (each == 'K' || each == 'p' || each == 'o') {
            record.push_back(NmTesting::MakeVideoPacket(SmVideoCodec::H264, payload, time, namedTime));
            pictures.push_back(time);
        }
    }
    const auto source = script.CreateSource();
    source->ConnectSimple(0);
    const auto find = [](CmVideoReader& reader, std::int64_t at) {
        CmTimeStamp found;
        const bool exists = reader.GetVideoDataTime(At(at), TimeMatch::AtOrBefore, /*sequenceStart=*/true, found);
        // One character for each picture keeps the result aligned with the expected string. That
        // holds only while the key frames are among the first nine packets; a key frame at 1000
        // would give two characters.
        return exists ? std::to_string(found.GetAsMilliseconds() / 100) : "-";
    };
    CmVideoReader reader(source.get());
    std::string forward, backward, separately;
    for (const std::int64_t at : pictures) forward += find(reader, at);
    // The same reader goes back through the pictures with all that it remembers from the way
    // forward. Each result is put in front, so that the string is again in time order.
    for (auto at = pictures.rbegin(); at != pictures.rend(); ++at) backward = find(reader, *at) + backward;
    for (const std::int64_t at : pictures) {
        // Here nothing is remembered, so the answer for a picture cannot lean on that of its
        // neighbour.
        CmVideoReader fresh(source.get());
        separately += find(fresh, at);
    }
    EXPECT_EQ(forward, GetParam().keys);
    EXPECT_EQ(backward, GetParam().keys);
    EXPECT_EQ(separately, GetParam().keys);
}
// The case names become parts of the test names, so they must be unique and without spaces or
// punctuation.
INSTANTIATE_TEST_SUITE_P(, CmKeySearch,
                         testing::Values(SmKeyCase{"WholeGroups", "Kpp|Kpp", 0, "111444"},
                                         SmKeyCase{"SeveralRecords", "Kp|pp|p|Kp|p", 0, "11111666"},
                                         SmKeyCase{"SinglePicturesWithMetadata", "K|m|p|m|m|p|K|p", 0, "11177"},
                                         SmKeyCase{"CamerasNameWrongTimes", "Kp|m|pp|p|Kp|p", 50, "11111777"},
                                         SmKeyCase{"SeveralKeyFramesInARecord", "KKpK|pK|p", 0, "1224466"},
                                         SmKeyCase{"TheKeyFrameIsLost", "Kp|X|pp|p|Kp", 0, "11---77"},
                                         SmKeyCase{"AnotherRecorderGoesOn", "Kp|pp|oo|m|o|Kp", 0, "1111---99"},
                                         SmKeyCase{"TheRecordingBeginsInAGroup", "pp|m|p|Kp", 0, "---55"}),
                         [](const auto& info) { return std::string(info.param.name); });

TEST(VideoReader, ReadsALongStretchWithoutVideoOnce) {
    NmTesting::CmSourceScript script;
    const std::uint8_t payload[] = {1};
    constexpr std::int64_t last = 1000;
    for (std::int64_t time = 2; time < last; ++time) script.AddRecord({NmTesting::MakeMetadataPacket("<a/>", time)});
    for (const std::int64_t time : {std::int64_t{1}, last})
        script.AddRecord({NmTesting::MakeVideoPacket(SmVideoCodec::H264, payload, time, time)});
    const auto source = script.CreateSource();
    source->ConnectSimple(0);
    CmVideoReader reader(source.get());
    // The 20 rounds ask from different places in the same stretch of 998 metadata records. Reading
    // it anew in each round would take about 20000 calls, far above the limit of 2000 below.
    for (std::int64_t time = 2; time < last; time += 50) {
        EXPECT_EQ(FrameFor(reader, time, TimeMatch::AtOrBefore), 1);
        EXPECT_EQ(FrameFor(reader, time, TimeMatch::AtOrAfter), last);
    }
    EXPECT_LT(script.CountCalls(NmTesting::SmCall::GetData), 2 * last);
}

// The camera was off for hours, but its microphone was not.
TEST(VideoReader, FindsTheNextPictureWithoutReadingAllSoundBeforeIt) {
    NmTesting::CmSourceScript script;
    const std::uint8_t payload[] = {1};
    constexpr std::int64_t interval = 1000, last = 1000 * interval;
    for (std::int64_t time = interval; time < last; time += interval)
        script.AddRecord({NmTesting::MakeMetadataPacket("<a/>", time)});
    script.AddRecord({NmTesting::MakeVideoPacket(SmVideoCodec::H264, payload, last, last)});
    const auto source = script.CreateSource();
    source->ConnectSimple(0);
    CmVideoReader reader(source.get());
    // Only ten intervals lie between this time and the picture, but 989 records lie before it. The
    // limit of 50 calls fails a reader that starts from the beginning.
    EXPECT_EQ(FrameFor(reader, last - 10 * interval, TimeMatch::AtOrAfter), last);
    EXPECT_LT(script.CountCalls(NmTesting::SmCall::GetData), 50);
    // The search from 10000 may now stop at 20000, so it reports no picture although one exists at
    // 1000000. The limit of 100 includes the calls of the first search.
    reader.SetEnd(interval * 20);
    EXPECT_EQ(FrameFor(reader, interval * 10, TimeMatch::AtOrAfter), 0);
    EXPECT_LT(script.CountCalls(NmTesting::SmCall::GetData), 100);
    // The end binds forward searches only, so a picture far beyond it is still found backward.
    EXPECT_EQ(FrameFor(reader, last + 1, TimeMatch::AtOrBefore), last);
}

TEST(VideoReader, ASearchThroughSoundCanBeInterruptedAndContinued) {
    NmTesting::CmSourceScript script;
    const std::uint8_t payload[] = {1};
    constexpr std::int64_t last = 2000;
    for (std::int64_t time = 2; time < last; ++time) script.AddRecord({NmTesting::MakeMetadataPacket("<a/>", time)});
    for (const std::int64_t time : {std::int64_t{1}, last})
        script.AddRecord({NmTesting::MakeVideoPacket(SmVideoCodec::H264, payload, time, time)});
    const auto source = script.CreateSource();
    source->ConnectSimple(0);
    CmVideoReader reader(source.get());
    const int half = last / 2;
    // True at exactly one count, so the search can go on once it has read another record. The
    // reader asks only now and then, so the count must be one at which it does ask; otherwise
    // nothing is thrown.
    reader.SetInterruption([&] { return script.CountCalls(NmTesting::SmCall::GetData) == half; });
    EXPECT_THROW(FrameFor(reader, 1, TimeMatch::After), ImBreakError);
    // The break must leave the reader usable and its memory intact.
    EXPECT_EQ(FrameFor(reader, 1, TimeMatch::AtOrBefore), 1);
    EXPECT_EQ(FrameFor(reader, 1, TimeMatch::After), last);
    // About 2000 records exist in all. Starting again after the break would repeat some 1000 reads
    // and exceed the limit of 2010.
    EXPECT_LT(script.CountCalls(NmTesting::SmCall::GetData), last + 10);
}

// A player that is late asks this at each picture.
TEST(VideoReader, ReadsNoLongGroupToFindAKeyFrameThatIsTooFarAway) {
    NmTesting::CmSourceScript script;
    const std::uint8_t payload[] = {1};
    constexpr std::int64_t last = 1000;
    // Each record holds one picture. All name the key frame at 1 except the last, which names
    // itself and so is a key frame.
    for (std::int64_t time = 1; time <= last; ++time)
        script.AddRecord({NmTesting::MakeVideoPacket(SmVideoCodec::H264, payload, time, time == last ? last : 1)});
    const auto source = script.CreateSource();
    source->ConnectSimple(0);
    CmVideoReader reader(source.get());
    // The key frame is at 1000, so the search must give up soon after 10 instead of walking
    // through the remaining records.
    EXPECT_EQ(reader.FindKeyFrameAfter(5, 10), std::nullopt);
    EXPECT_LT(script.CountCalls(NmTesting::SmCall::GetData), 30);
    // A key frame exactly at the end still counts as found.
    EXPECT_EQ(reader.FindKeyFrameAfter(5, last), last);
}

TEST(VideoReader, UsesTheGroupThatWasFetchedLast) {
    constexpr std::int64_t nextDay = 86'400'000;
    NmTesting::CmRecordedSource source({{100, 110, 120}, {200, 210}, {nextDay}});
    CmVideoReader reader(&source);
    EXPECT_EQ(FrameFor(reader, 210, TimeMatch::After), nextDay);
    // The search has just gone on to the next day's record. Going back to 210 must need no move,
    // so the record before it has to be still in memory.
    int moves = source.moves;
    EXPECT_EQ(FrameFor(reader, 210, TimeMatch::AtOrBefore), 210);
    EXPECT_EQ(source.moves, moves);
    EXPECT_EQ(FrameFor(reader, 105, TimeMatch::AtOrAfter), 110);
    // The request for 105 may move the source, so the count is taken again after it. Only the
    // second request in the same record must be free.
    moves = source.moves;
    EXPECT_EQ(FrameFor(reader, 115, TimeMatch::AtOrAfter), 120);
    EXPECT_EQ(source.moves, moves);
    // With sequenceStart only key frames count: from 115 the search skips 120 and goes on to 200,
    // and backward it passes 110 and ends at 100.
    EXPECT_EQ(FrameFor(reader, 115, TimeMatch::AtOrAfter, true), 200);
    EXPECT_EQ(FrameFor(reader, 115, TimeMatch::AtOrBefore, true), 100);
}

TEST(VideoReader, AsksACacheForTimesFirst) {
    NmTesting::CmRecordedSource source({{100, 110, 120}, {200, 210}});
    CmPlaybackCache cache(&source);
    CmVideoReader reader(&cache);
    CmTimeStamp found;
    EXPECT_TRUE(reader.GetVideoDataTime(At(105), TimeMatch::AtOrBefore, true, found));
    EXPECT_EQ(found, At(100));
    // The moves are counted at the source behind the cache, so the next request must be answered
    // from what the reader or the cache already holds.
    const int moves = source.moves;
    EXPECT_TRUE(reader.GetVideoDataTime(At(111), TimeMatch::After, false, found));
    EXPECT_EQ(found, At(120));
    EXPECT_EQ(source.moves, moves);
    // An unknown match value must raise the toolkit error rather than count as a search without
    // result. The same error is expected for a null source.
    EXPECT_THROW((void)reader.GetVideoDataTime(At(1), static_cast<TimeMatch>(6), true, found),
                 CmToolkitIntegrityError<ImToolkitIntegrityError::Unspecified>);
    EXPECT_THROW(CmVideoReader(nullptr), CmToolkitIntegrityError<ImToolkitIntegrityError::Unspecified>);
}

TEST(VideoReader, GivesEachPacketItsOwnMask) {
    using CmIds = std::vector<std::uint64_t>;  // One for each picture. 0 means no mask.
    // The rows cover a mask that goes on into the next record, one that ends between records, and
    // changes inside a record. In the last row the records have the masks 0 and 7, 7 and 8, 8 and
    // 9.
    for (const CmIds& ids : {CmIds{7, 7, 0}, CmIds{7, 0, 0}, CmIds{7, 8, 9}, CmIds{0, 7, 7, 8, 8, 9}}) {
        const auto timeOf = [](std::size_t picture) { return static_cast<std::int64_t>(picture + 1) * 100; };
        NmTesting::CmSourceScript script;
        NmTesting::CmClip clip;
        for (std::size_t i = 0; i < ids.size(); ++i) {
            const std::uint8_t payload[] = {1};
            // Rounds down to the first picture of the record. With six pictures a record has two,
            // so picture 3 names picture 2, at time 300. A row needs at least three pictures, as
            // the division would otherwise give 0 for the remainder.
            const std::size_t keyFrame = i - i % (ids.size() / 3);  // Three records.
            clip.push_back(NmTesting::MakeVideoPacket(SmVideoCodec::H264, payload, timeOf(i), timeOf(keyFrame)));
            ids[i] != 0 ? script.SetMask(timeOf(i), ids[i], {}) : script.ClearMask(timeOf(i));
        }
        script.AddRecords(clip);
        const auto source = script.CreateSource();
        source->ConnectSimple(0);
        CmVideoReader reader(source.get());
        // A picture without a mask of its own has that of its record, so no row clears a mask inside a record.
        CmIds found;
        for (std::size_t i = 0; i < ids.size(); ++i) {
            CmGenericByteData packet;
            // Stops the test here on failure, because the lines below need a filled packet.
            ASSERT_TRUE(reader.GetVideoData(At(timeOf(i)), TimeMatch::Exact, false, packet));
            const auto notes = std::dynamic_pointer_cast<const SmItemNotes>(packet.GetNotes());
            const auto* const mask = AsPrivacyMaskProperty(notes->GetProperty(PropertyKeys::PrivacyMask));
            // A packet without a mask property is recorded as 0, to match the rows above.
            found.push_back(mask != nullptr ? mask->GetMaskId() : 0);
        }
        EXPECT_EQ(found, ids);
    }
}
