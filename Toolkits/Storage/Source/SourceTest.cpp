/*
 * Tests the storage source from outside: CmTestRecording stores numbered pictures on a test
 * server, and CmTestPlayer plays a description of them. TimeOf turns a picture number into its
 * time, and At gives the number of the picture where the player stands, or -1 if the move has
 * found nothing. Unless a test says otherwise, a record holds five pictures, so a clip from 0 to 9
 * has positions 0 and 5. Many tests split, move or delete tables while a player is open, since it
 * has to keep its place.
 */
#include <gmock/gmock.h>

#include <atomic>
#include <filesystem>
#include <functional>
#include <string_view>
#include <thread>

#include "Database/ArchiveMap/ArchiveTable.h"
#include "Database/Signing/Signature.h"
#include "Testing/Errors.h"
#include "Testing/FaultyFiles.h"
#include "Testing/ToolkitPage.h"
#include "Toolkits/Framework/Playback/PlaybackCache.h"
#include "Toolkits/Storage/Source/RecordingRuns.h"
#include "Toolkits/Storage/Testing/TestStorage.h"

namespace NmToolkit {
namespace {

using namespace NmDatabase;
using namespace NmTesting;
using namespace PropertyKeys;
using testing::ElementsAre;

// It is a bare element, so tests can append a second name or bank elements to it.
const std::string Gate = "<name>gate</name>";

// The skipped syncs are declared before the server, so they are there before it starts and until
// it has gone.
class StorageSource : public testing::Test {
protected:
    // Two sequences: the pictures 0 to 9 in an archive, and 100 to 109 in the table.
    void RecordTwoSequences() {
        CmTestRecording(mServer, "gate").Add(MakePictures(0, 10));
        // The split turns what was stored so far into an archive. The next recording therefore
        // goes to a new live table.
        CmStorageConnection(mServer.GetServer())->CreateLocalArchive("gate", {});
        CmTestRecording(mServer, "gate").Add(MakePictures(100, 110));
    }

    CmSkippedSyncs mSkippedSyncs;
    CmTestServer mServer;
};

TEST_F(StorageSource, PlaysEveryKindOfMediaByteForByte) {
    // PlayAll joins the packets of all records, so the result must equal the clip however many
    // packets were put into a record.
    const struct {
        const char* table;
        CmClip clip;
        std::size_t packetsPerRecord;
    } cases[] = {
        {"groups", MakeVideoClip(), 5},
        {"pictures", MakeVideoClip({.codec = NmMediaProcessing::SmVideoCodec::JPEG, .pictures = 4}), 0},
        {"audio", MakeAudioClip(), 10},
        {"metadata", {MakeMetadataPacket("<a/>", TimeOf(0)), MakeMetadataPacket("<b/>", TimeOf(1))}, 1},
    };
    for (const auto& c : cases) {
        CmTestRecording(mServer, c.table).Add(c.clip, c.packetsPerRecord);
        EXPECT_EQ(CmTestPlayer(mServer.DescribeSource(std::string("<name>") + c.table + "</name>")).PlayAll(), c.clip);
    }
}

TEST_F(StorageSource, MovesAcrossArchivesInEveryMode) {
    using enum MoveToMode;
    RecordTwoSequences();
    CmTestPlayer player(mServer.DescribeSource(Gate), {HasMotion, SequenceNumber});
    EXPECT_EQ(player.PlayAll(), Join(MakePictures(0, 10), MakePictures(100, 110)));
    // The records begin at 0, 5, 100 and 105. Time takes the record that contains the time, as 5
    // for 7, or else the nearest one: 80 is 20 pictures from 100, but 71 from picture 9.
    // TimeBefore skips the record that contains the time, so 7 leads to 0. TimeOrBefore and
    // TimeOrAfter accept that record.
    const struct {
        int picture;
        MoveToMode mode;
        int found;
    } cases[] = {{7, Time, 5},        {80, Time, 100},       {7, TimeBefore, 0},  {100, TimeBefore, 5},
                 {0, TimeBefore, -1}, {50, TimeOrBefore, 5}, {5, TimeAfter, 100}, {105, TimeAfter, -1},
                 {7, TimeOrAfter, 5}, {50, TimeOrAfter, 100}};
    for (const auto& c : cases) EXPECT_EQ(player.At(player->MoveTo(TimeOf(c.picture), c.mode)), c.found) << c.picture;
    EXPECT_EQ(player.At(player->MoveFirst()), 0);
    EXPECT_EQ(player.At(player->MoveNextSequence()), 100);
    EXPECT_EQ(player.At(player->MovePreviousSequence()), 0);
    EXPECT_EQ(player.At(player->MoveLast()), 105);
    // From 105 the steps go to 100 in the live table and then to 5, the last record of the
    // archive.
    EXPECT_EQ(player.At(player->MovePrevious()), 100);
    EXPECT_EQ(player.At(player->MovePrevious()), 5);

    // The capitals check that the attribute is read without regard to case.
    EXPECT_EQ(CmTestPlayer(mServer.DescribeSource(Gate, "include_archives='NO'")).PlayAll(), MakePictures(100, 110));
    EXPECT_EQ(ListPeriods(mServer.DescribeSource(Gate), "Recording_Sequence"), "0-9 100-109");
}

TEST_F(StorageSource, DeliversNeighboursSequencesAndSignatures) {
    CmTestRecording(mServer, "gate", CmTestRecording::Signed).Add(MakePictures(0, 15));
    const std::set<std::string> supported{NextBeginTime,  NextEndTime,      PreviousBeginTime,  PreviousEndTime,
                                          SequenceNumber, ExportDisallowed, RecordedSignatures, "Motion_Sequence"};
    std::set<std::string> requested = supported;
    // The table has no columns for these two, so the player must leave them out of what it
    // provides.
    requested.insert({ExportedSignatures, PrivacyMask});
    const CmStorageConnection observer(mServer.GetServer());
    // Listening has to begin before the player connects, or an event from opening its cursor would
    // be missed.
    observer->StartListeningForEvents(10, {static_cast<std::int32_t>(SmEventId::GetReadCursorColumnFailed)});
    CmTestPlayer player(mServer.DescribeSource(Gate), requested);
    EXPECT_EQ(player.provided, supported);
    EXPECT_EQ(observer->GetEvent(0).GetId(), SmEventId::NoEventPending);  // A missing column is no error.

    const auto items = player.Walk();
    ASSERT_EQ(items.size(), 3u);
    // The 15 pictures make three records. The middle one holds 5 to 9, so its neighbours are 0 to
    // 4 and 10 to 14.
    EXPECT_EQ(ValueOf<ImUTCTimeProperty>(*items[1], PreviousBeginTime), TimeOf(0));
    EXPECT_EQ(ValueOf<ImUTCTimeProperty>(*items[1], PreviousEndTime), TimeOf(4));
    EXPECT_EQ(ValueOf<ImUTCTimeProperty>(*items[1], NextBeginTime), TimeOf(10));
    EXPECT_EQ(ValueOf<ImUTCTimeProperty>(*items[1], NextEndTime), TimeOf(14));
    // At either end of the recording, the property is absent instead of holding an invalid time.
    EXPECT_EQ(items[0]->GetProperty(PreviousBeginTime), nullptr);
    EXPECT_EQ(items[2]->GetProperty(NextEndTime), nullptr);
    // The sequence number is the begin time of the sequence, so the third record still gives the
    // time of picture 0.
    EXPECT_EQ(ValueOf<ImInt64Property>(*items[2], SequenceNumber), TimeOf(0));
    EXPECT_EQ(ValueOf<ImBooleanProperty>(*items[2], ExportDisallowed), false);
    CmSignature signature;
    signature.DeserializeFromByteArray(ValueOf<ImByteArrayProperty>(*items[2], RecordedSignatures).value());
    // There is one hash for each picture, so the signature covers all three records.
    EXPECT_EQ(signature.GetHashes().size(), 15u);
}

TEST_F(StorageSource, ReportsMotionPictureByPicture) {
    // The first motion ends one time unit after picture 1 and so marks that picture alone. The
    // second reaches from the record of 0 into that of 5, and the last from the record of 15 into
    // that of 20.
    CmTestRecording(mServer, "gate")
        .Add(MakePictures(0, 30))
        .AddMotion(TimeOf(1), TimeOf(1) + 1)
        .AddMotion(TimeOf(3), TimeOf(5))
        .AddMotion(TimeOf(11), TimeOf(12))  // Nearer to the start of its group than the motion before it.
        .AddMotion(TimeOf(19), TimeOf(20));
    // The source must find the same motion with and without archives.
    for (const char* attributes : {"", "include_archives='no'"}) {
        CmTestPlayer player(mServer.DescribeSource(Gate, attributes), {HasMotion});
        EXPECT_THAT(player.FindMotion(), ElementsAre(1, 3, 4, 5, 11, 12, 19, 20)) << attributes;
        std::vector<bool> groups;
        for (const auto& item : player.Walk()) groups.push_back(ValueOf<ImBooleanProperty>(*item, HasMotion).value());
        // The records begin at 0, 5, 10, 15, 20 and 25. Only the last, with pictures 25 to 29, is
        // touched by no motion.
        EXPECT_THAT(groups, ElementsAre(true, true, true, true, true, false)) << attributes;
    }
    EXPECT_EQ(ListPeriods(mServer.DescribeSource(Gate), "Motion_Sequence"), "1-1 3-5 11-12 19-20");
    // If the cursor follows the motion column, each step is one motion, so four periods give four
    // items.
    EXPECT_EQ(CmTestPlayer(mServer.DescribeSource(Gate, "column='Motion_Sequence'"), {HasMotion}).Walk().size(), 4u);
}

TEST_F(StorageSource, APictureDoesNotGetTheMotionOfAnotherRecordingOfTheSameTime) {
    CmTestRecording(mServer, "gate").Add(MakePictures(0, 10));
    CmTestRecording(mServer, "gate").Add(MakePictures(0, 10)).AddMotion(TimeOf(7), TimeOf(8));
    // Pictures 7 and 8 exist twice, but the motion was stored with the second recording. Finding
    // them once shows that the first recording did not get it.
    EXPECT_THAT(CmTestPlayer(mServer.DescribeSource(Gate), {HasMotion}).FindMotion(), ElementsAre(7, 8));
}

// A camera has lost its clock, and gets it back later. Nobody searches meanwhile.
TEST_F(StorageSource, LookingForMotionKeepsTheOrderOfRecordings) {
    // At 25 pictures a second, 3600 seconds make 90,000 pictures.
    constexpr int hour = 90'000;  // In pictures.
    CmTestRecording(mServer, "gate").Add(MakePictures(0, 5));
    CmTestRecording(mServer, "gate")
        .Add(MakePictures(2 * hour, 2 * hour + 10))
        .AddMotion(TimeOf(2 * hour), TimeOf(2 * hour + 1));
    CmTestPlayer player(mServer.DescribeSource(Gate), {HasMotion});
    // The player takes its position before the later recordings exist, so it has to find their
    // order while it is playing.
    ASSERT_EQ(player.At(player->MoveTo(TimeOf(2 * hour), MoveToMode::Time)), 2 * hour);
    CmTestRecording(mServer, "gate").Add(MakePictures(-hour, 5 - hour)).AddMotion(TimeOf(-hour), TimeOf(1 - hour));
    // The recording at minus one hour is earlier in time but was stored later, so it comes after
    // the end of the current one. The one at three hours comes after that.
    for (const int picture : {2 * hour + 5, -hour}) EXPECT_EQ(player.At(player->MoveNext()), picture);
    CmTestRecording(mServer, "gate").Add(MakePictures(3 * hour, 3 * hour + 5));
    EXPECT_EQ(player.At(player->MoveNext()), 3 * hour);
}

// Its camera stores one picture for an alarm, and the server splits the table in the quiet time.
TEST_F(StorageSource, NextSequenceEndsAfterASequenceOfOnePictureWasSplit) {
    CmTestRecording recording(mServer, "gate");
    // The 0 puts each picture into a record of its own.
    recording.Add(MakePictures(0, 1), 0);
    recording.connection->CreateLocalArchive("gate", "");
    CmTestPlayer player(mServer.DescribeSource(Gate));
    ASSERT_EQ(player.At(player->MoveFirst()), 0);
    // The split must not turn the one picture into two sequences, so there is nothing to find in
    // either direction.
    EXPECT_EQ(player->MoveNextSequence(), StatusNone);
    EXPECT_EQ(player->MovePreviousSequence(), StatusNone);
}

// The clock was set back, so a time was recorded twice.
TEST_F(StorageSource, FindsMotionAndSequencesOfTheRecordingThatItPlays) {
    CmTestRecording(mServer, "gate").Add(MakePictures(0, 10));
    CmTestRecording(mServer, "gate").Add(MakePictures(2, 12)).AddMotion(TimeOf(7), TimeOf(8));
    CmTestRecording(mServer, "gate").Add(MakePictures(100, 110));
    EXPECT_THAT(CmTestPlayer(mServer.DescribeSource(Gate), {HasMotion}).FindMotion(), ElementsAre(7, 8));

    // In the order of recording, the records begin at 0 and 5, then 2 and 7, then 100 and 105. The
    // next sequence after the one with 5 thus begins at 2, although that is earlier in time.
    CmTestPlayer player(mServer.DescribeSource(Gate));
    player->MoveFirst();
    EXPECT_EQ(player.At(player->MoveNext()), 5);
    EXPECT_EQ(player.At(player->MoveNextSequence()), 2);
    EXPECT_EQ(player.At(player->MoveNext()), 7);
    EXPECT_EQ(player.At(player->MoveNextSequence()), 100);
    player->MoveLast();
    // The player stands at 105. A move to the previous sequence leaves the current one at once
    // instead of going to its begin at 100, so 2 comes first.
    for (const int begin : {2, 0, -1}) EXPECT_EQ(player.At(player->MovePreviousSequence()), begin);
}

TEST_F(StorageSource, GoesOnFromTheSequenceThatItPlaysWhereAClockWasSetBackALittle) {
    CmTestRecording(mServer, "gate").Add(MakePictures(0, 10));
    // The times of pictures 7 and 8 lie in the first recording as well. A search by time alone
    // could continue from there, but the sequence after the one that is being played begins at
    // 100.
    CmTestRecording(mServer, "gate").Add(MakePictures(7, 9), 0);
    CmTestRecording(mServer, "gate").Add(MakePictures(100, 110));
    CmTestPlayer player(mServer.DescribeSource(Gate));
    player->MoveFirst();
    for (const int begin : {5, 7, 8}) ASSERT_EQ(player.At(player->MoveNext()), begin);
    EXPECT_EQ(player.At(player->MoveNextSequence()), 100);
}

// The rest of a sequence begins with the last picture of the archive that was deleted.
TEST_F(StorageSource, FindsTheRestOfASequenceAfterAnArchiveWasDeleted) {
    CmTestRecording recording(mServer, "gate");
    CmStorageConnection server(mServer.GetServer());
    server->SetStickers({});
    std::vector<std::string> archives;
    for (const int begin : {0, 50, 100, 150}) {
        recording.Add(MakePictures(begin, begin + 50));
        archives.push_back(server->CreateLocalArchive("gate", {}));
    }
    // This removes pictures 50 to 99 from the middle of what was one sequence, so 0 to 49 and 100
    // to 199 remain.
    server->DeleteTable(archives[1], SmSelectTables::Table);
    CmTestPlayer player(mServer.DescribeSource(Gate));
    player->MoveLast();
    for (const int begin : {0, -1}) EXPECT_EQ(player.At(player->MovePreviousSequence()), begin);
    // The move has to end at a record that still exists, which is the one that begins with picture
    // 100.
    EXPECT_EQ(player.At(player->MoveNextSequence()), 100);
}

TEST_F(StorageSource, DeliversMotionLevelGrids) {
    const std::vector<std::uint8_t> grid{0x30, 0x75, 0x6C, 0x6D, 2, 0, 0, 0, 1, 0, 0, 0, 64, 0, 0,
                                         0,    32,   0,    0,    0, 0, 0, 0, 0, 1, 0, 0, 0,  5, 9};
    CmTestRecording(mServer, "gate")
        .Add(MakePictures(0, 10))
        .AddRecord(MotionLevelGridColumnName, TimeOf(0), grid)
        .AddRecord(MotionLevelGridColumnName, TimeOf(5), std::span(grid).first(6));
    EXPECT_EQ(ValueOf<ImByteArrayProperty>(*CmTestPlayer(mServer.DescribeSource(Gate), {MotionLevelGrid}).Walk().at(0),
                                           MotionLevelGrid),
              grid);

    CmTestPlayer player(mServer.DescribeSource(Gate, "column='motion_level_grid'"));
    ASSERT_EQ(player->MoveFirst(), StatusSuccess);
    EXPECT_THAT(dynamic_cast<ImMotionLevelGridData&>(*player.Get()).GetMotionLevels(), ElementsAre(5, 9));
    // The move finds the record without reading it. The grid that was cut to six bytes is noticed
    // when Get reads it.
    ASSERT_EQ(player->MoveNext(), StatusSuccess);
    EXPECT_THROW(player.Get(), ImToolkitIntegrityError);
}

TEST_F(StorageSource, PlaysTwoTablesAsOne) {
    RecordTwoSequences();
    CmTestRecording(mServer, "edge").Add(MakePictures(5, 30));
    const std::string description = mServer.DescribeSource(Gate + "<name>edge</name>");
    CmTestPlayer player(description, {HasMotion, MotionLevelGrid, NextBeginTime, RecordedSignatures, SequenceNumber});
    // Of the five requested properties, a source with two tables provides just the neighbours'
    // times and the sequence number.
    EXPECT_THAT(player.provided, ElementsAre(NextBeginTime, SequenceNumber));
    // Pictures 5 to 9 are in both tables but must be played once, and the change from one table to
    // the other must leave no gap.
    EXPECT_EQ(player.PlayAll(), Join(MakePictures(0, 30), MakePictures(100, 110)));
    EXPECT_EQ(player.At(player->MoveTo(TimeOf(27), MoveToMode::Time)), 25);
    // Record 25 is the last one of the second table, so its next neighbour comes from the first
    // table.
    EXPECT_EQ(ValueOf<ImUTCTimeProperty>(*player.Get(), NextBeginTime), TimeOf(100));
    EXPECT_EQ(ListPeriods(description, "Recording_Sequence"), "0-9 10-29 100-109");

    CmTestRecording live(mServer, "gate");
    // The player was connected before these pictures were stored and must find them without
    // connecting again.
    live.Add(MakePictures(200, 210));
    EXPECT_EQ(player.PlayAll(), Join(Join(MakePictures(0, 30), MakePictures(100, 110)), MakePictures(200, 210)));
}

TEST_F(StorageSource, FollowsATableThatIsBeingRecorded) {
    CmTestRecording recording(mServer, "gate");
    recording.Add(MakePictures(0, 5));
    CmTestPlayer player(mServer.DescribeSource(Gate), {HasMotion, SequenceNumber, NextBeginTime});
    ASSERT_EQ(player.At(player->MoveFirst()), 0);
    for (int picture = 5; picture < 100; picture += 5) {
        // The thread is joined at the end of each pass, so the next five pictures are not stored
        // before these were found. Until they arrive, MoveNext fails and must leave the position
        // where it is.
        const std::jthread recorder([&] { recording.Add(MakePictures(picture, picture + 5)); });
        while (player->MoveNext() != StatusSuccess) std::this_thread::yield();
        ASSERT_EQ(player.At(StatusSuccess), picture);
    }
    EXPECT_EQ(player.PlayAll(), MakePictures(0, 100));
}

TEST_F(StorageSource, ServesThePlaybackCache) {
    RecordTwoSequences();
    const auto source = Create<ImPlaybackSourceToolkit>(mServer.DescribeSource(Gate));
    CmPlaybackCache cache(source.get());
    cache.ConnectSimple(0);
    cache.SetPlaybackRate(1);
    std::vector<std::int64_t> times;
    for (auto status = cache.MoveFirst(); status == StatusSuccess; status = cache.MoveNext()) {
        ImData* data = nullptr;
        ASSERT_EQ(cache.GetData(data), StatusSuccess);
        // GetData hands over the item as a raw pointer, which the temporary unique_ptr deletes
        // after its time was read.
        times.push_back(std::unique_ptr<ImData>(data)->GetBeginTimeStamp());
    }
    EXPECT_THAT(times, ElementsAre(TimeOf(0), TimeOf(5), TimeOf(100), TimeOf(105)));
}

TEST_F(StorageSource, ReportsARecordThatIsNoPacketAndMovesPastIt) {
    const std::uint8_t junk[] = {1, 2, 3};
    CmTestRecording(mServer, "gate")
        .Add(MakePictures(0, 5))
        .AddRecord(MediaColumnName, TimeOf(5), junk)
        .Add(MakePictures(10, 15));
    CmTestPlayer player(mServer.DescribeSource(Gate));
    // The move succeeds, since the record has a time. Its content is needed only by Get, which
    // reports the error and leaves the position usable for MoveNext.
    ASSERT_EQ(player->MoveTo(TimeOf(5), MoveToMode::Time), StatusSuccess);
    EXPECT_EQ(CodeOf<ImStreamError>([&] { player.Get(); }), ImStreamError::Read);
    EXPECT_EQ(player.At(player->MoveNext()), 10);
}

TEST_F(StorageSource, StaysInItsRecordingAtADamagedRecord) {
    const std::vector<std::uint8_t> noPacket(50, 7);
    // Both recordings have the same times. A player that looked for its place by time after the
    // damaged record could land in the other recording.
    for (int recording = 0; recording < 2; ++recording)
        CmTestRecording(mServer, "gate")
            .Add(MakePictures(0, 5))
            .AddRecord(MediaColumnName, TimeOf(5), noPacket)
            .Add(MakePictures(10, 15));
    CmTestPlayer player(mServer.DescribeSource(Gate));
    for (const bool isForward : {true, false}) {
        std::string met;
        // The expected text has 14 characters. The limit of 50 ends the loop if the player goes
        // round in circles between the two recordings.
        for (auto status = isForward ? player->MoveFirst() : player->MoveLast();
             status == StatusSuccess && met.size() < 50;
             status = isForward ? player->MoveNext() : player->MovePrevious())
            try {
                met += std::to_string(player.At(status)) + " ";
            } catch (const ImStreamError&) {
                met += "x ";
            }
        EXPECT_EQ(met, isForward ? "0 x 10 0 x 10 " : "10 x 0 10 x 0 ");
    }
}

// Neither a tile nor its reconnection may need anything that a recorder needs.
TEST_F(StorageSource, KeepsNoCameraFromRecordingWhileItPlaysItsMissingTable) {
    const CmStorageConnection administrator(mServer.GetServer());
    administrator->SetStickers({});
    std::vector<std::string> cameras;
    for (int camera = 0; camera != 8; ++camera) cameras.push_back("camera " + std::to_string(camera));
    // The players connect before any of the tables exists.
    std::vector<CmTestPlayer> players;
    for (const std::string& name : cameras)
        players.emplace_back(mServer.DescribeSource("<name>" + name + "</name>"), std::set<std::string>{HasMotion});

    // The table is deleted at the end of each pass, so the second pass checks that the same player
    // finds a table that was made anew.
    for (int first = 0; first != 200; first += 100) {
        const CmClip clip = MakePictures(first, first + 10);
        for (std::size_t i = 0; i != cameras.size(); ++i) {
            SCOPED_TRACE(cameras[i]);
            CmTestPlayer& player = players[i];
            EXPECT_THAT(player.provided, ElementsAre(HasMotion));
            EXPECT_EQ(player->MoveFirst(), StatusNone);
            // Without a position there is no record to read, and Get must say so with an error.
            EXPECT_EQ(CodeOf<ImStreamError>([&] { player.Get(); }), ImStreamError::Read);
            CmTestRecording(mServer, cameras[i]).Add(clip);
            EXPECT_EQ(player.PlayAll(), clip);
            administrator->DeleteTable(cameras[i], SmSelectTables::Table | SmSelectTables::ArchivesInSameBank);
        }
    }
}

TEST_F(StorageSource, PlaysTwoTablesOfWhichOneIsMissing) {
    // Neither table exists yet when the player connects. Each of them has to appear in the
    // playback once it is recorded.
    CmTestPlayer player(mServer.DescribeSource(Gate + "<name>edge</name>"));
    CmTestRecording(mServer, "edge").Add(MakePictures(0, 10));
    EXPECT_EQ(player.PlayAll(), MakePictures(0, 10));
    CmTestRecording(mServer, "gate").Add(MakePictures(10, 20));
    EXPECT_EQ(player.PlayAll(), MakePictures(0, 20));
    // Three names are refused, while the two names above could connect with both tables missing.
    EXPECT_THROW(CmTestPlayer(mServer.DescribeSource(Gate + "<name>b</name><name>c</name>")), ImNotConnectedError);
}

// The disk with the live table is away, or the archives' disk was lent to somebody.
TEST_F(StorageSource, PlaysArchivesWithoutTheirLiveTableAndLeavesNothingBehind) {
    // This creates the table with its signatures first, so that the archive that is split off
    // later has them as well.
    CmTestRecording(mServer, "gate", CmTestRecording::Signed);
    RecordTwoSequences();
    const CmTemporaryFolder bank, temporary;
    CmStorageConnection().AddBank({.path = bank.GetPath(), .alternateId = {}, .password = {}});
    for (const auto& folder : std::filesystem::directory_iterator(mServer.GetBank()))
        if (folder.path().filename().string().starts_with("gate_"))
            std::filesystem::copy(folder, bank / folder.path().filename(), std::filesystem::copy_options::recursive);
    const char* const previous = std::getenv("TMPDIR");
    // The variable is copied before setenv changes it, because the pointer from getenv may not be
    // valid afterwards.
    const std::string restored = previous != nullptr ? previous : "/tmp";
    ::setenv("TMPDIR", temporary.GetPath().c_str(), 1);
    EXPECT_EQ(CmTestPlayer(DescribeBankSource(bank.GetPath(), "gate")).PlayAll(), MakePictures(0, 10));
    EXPECT_THAT(CmTestPlayer(DescribeBankSource(bank.GetPath(), "gate"), {RecordedSignatures}).provided,
                ElementsAre(RecordedSignatures));
    {
        CmStorageConnection administrator(mServer.GetServer());
        administrator->SetStickers({});
        // The live table and its archives leave the server's bank before the bank with the copies
        // is added, so the pictures 0 to 9 can come only from the copies.
        administrator->DeleteTable("gate", SmSelectTables::Table | SmSelectTables::ArchivesInSameBank);
        administrator.AddBank({.path = bank.GetPath(), .alternateId = {}, .password = {}});
        CmTestPlayer player(mServer.DescribeSource(Gate));
        EXPECT_EQ(player.PlayAll(), MakePictures(0, 10));
        CmTestRecording(mServer, "gate").Add(MakePictures(100, 110));
        EXPECT_EQ(player.PlayAll(), Join(MakePictures(0, 10), MakePictures(100, 110)));
    }
    ::setenv("TMPDIR", restored.c_str(), 1);
    // The players have been destroyed by now, so whatever they had put into the temporary folder
    // must be gone.
    EXPECT_TRUE(std::filesystem::is_empty(temporary.GetPath()));
}

// The source has a server of its own, as in another process.
TEST_F(StorageSource, PlaysABankWhoseServerSplitsMovesAndDeletes) {
    const CmTemporaryFolder folder;
    const std::string other = folder / "other";
    CmStorageConnection server(mServer.GetServer());
    server.AddBank({.path = other, .alternateId = {}, .password = {}});
    server->SetStickers({});
    // Each call leaves an archive of ten pictures, with motion at the first two, and returns its
    // name.
    const auto record = [&](int first) {
        CmTestRecording(mServer, "gate")
            .Add(MakePictures(first, first + 10))
            .AddMotion(TimeOf(first), TimeOf(first + 1));
        return server->CreateLocalArchive("gate", {});
    };
    const std::string deleted = record(0), moved = record(10), alsoMoved = record(20);
    CmTestRecording(mServer, "gate").Add(MakePictures(30, 40)).AddMotion(TimeOf(30), TimeOf(31));

    const std::string description =
        DescribeBankSource(mServer.GetBank(), "gate", "</bank><bank><path>" + other + "</path>");
    CmTestPlayer player(description, {HasMotion});
    // The live table that the player has opened becomes an archive here, and pictures 40 to 49 go
    // to a new one.
    server->CreateLocalArchive("gate", {});
    record(40);
    EXPECT_EQ(player.PlayAll(), MakePictures(0, 40)) << "What was stored before it connected.";
    EXPECT_THAT(player.FindMotion(), ElementsAre(0, 1, 10, 11, 20, 21, 30, 31));
    EXPECT_EQ(player.At(player->MoveLast()), 35);
    EXPECT_EQ(player.At(player->MoveTo(TimeOf(10), MoveToMode::Time)), 10);

    const auto move = [&](const std::string& archive) {
        const std::filesystem::path source = mServer.GetBank() + "/" + archive;
        // The copy is complete before anything is taken from the source, so at each moment one of
        // the banks has the whole archive.
        std::filesystem::copy(source, other + "/" + archive, std::filesystem::copy_options::recursive);
        std::filesystem::rename(source / "config.xml", source / "temporary.txt");
        std::filesystem::remove_all(source);
    };
    move(moved);
    // The player stands in the archive that was just moved and has to go on to its second record
    // in the other bank.
    EXPECT_EQ(player.At(player->MoveNext()), 15);
    move(alsoMoved);
    EXPECT_EQ(player.At(player->MoveNext()), 20);
    server->DeleteTable(deleted, SmSelectTables::Table);
    // With pictures 0 to 9 deleted, the first record is now the one that begins at 10.
    EXPECT_EQ(player.At(player->MoveFirst()), 10);
    for (const int next : {15, 20, 25, 30}) EXPECT_EQ(player.At(player->MoveNext()), next);
    for (const int previous : {25, 20, 15, 10, -1}) EXPECT_EQ(player.At(player->MovePrevious()), previous);
}

// Exports name these losses. The server has moved the tables out of the bank, because it cannot open them.
TEST_F(StorageSource, MissesTheDamagedTablesOfItsCameraOnly) {
    const std::string moved = mServer.GetBank() + "_unrepairable_tables/2024-03-05_14-00-00/";
    const std::string time = "2024-03-05_13-00-00";
    // The camera's table is itself called Hall_LOCAL_1. Its losses are that name in any case,
    // alone or followed by a kind, a time and perhaps a number.
    const std::set<std::string> own = {moved + "hall_LOCAL_1", moved + "Hall_LOCAL_1_LOCAL_" + time,
                                       moved + "Hall_LOCAL_1_ARCHIVE_" + time + "_2",
                                       moved + "Hall_LOCAL_1_REPAIR_" + time};
    for (const std::string& table : own) std::filesystem::create_directories(table);
    // These names differ from the camera's in the part before the time, so they belong to other
    // tables, even where they begin alike.
    for (const char* const table : {"Hall", "Hall_LOCAL_", "Hall_LOCAL_10", "Hall_LOCAL_10_LOCAL_"})
        std::filesystem::create_directories(moved + table + time);
    // What follows the last LOCAL is not a time, so this is the name of another table and not of a
    // part of this one.
    std::filesystem::create_directories(moved + "Hall_LOCAL_1_LOCAL_2");
    const std::string source = mServer.DescribeSource("<name>Hall_LOCAL_1</name>");
    EXPECT_EQ(FindRecordingRuns({source}, {}, [] { return false; }).missingBanks, own);
}

TEST_F(StorageSource, GoesOnWhereItWasAfterTheServerHasMovedTheTable) {
    const CmTemporaryFolder other;
    CmStorageConnection server(mServer.GetServer());
    server.AddBank({.path = other.GetPath(), .alternateId = {}, .password = {}});
    CmTestRecording(mServer, "gate").Add(MakePictures(0, 20)).AddMotion(TimeOf(12), TimeOf(13));
    CmTestPlayer player(mServer.DescribeSource(Gate), {HasMotion});
    const auto move = [&](const std::string& bank) {
        server->GetSession().MoveTableToOtherBank("gate", NmFile::CmDirectory(bank), {}, {}, 0, SmSignTable::No);
    };
    ASSERT_EQ(player.At(player->MoveTo(TimeOf(5), MoveToMode::Time)), 5);
    move(other.GetPath());
    // No move was made since the table went to the other bank, so reading alone has to find the
    // record again.
    EXPECT_EQ(player.At(StatusSuccess), 5);
    move(mServer.GetBank());
    EXPECT_EQ(player.At(player->MoveNext()), 10);
}

TEST_F(StorageSource, GoesOnInTwoTablesAfterAnotherProcessHasDeletedTheArchive) {
    CmStorageConnection server(mServer.GetServer());
    server->SetStickers({});
    CmTestRecording(mServer, "edge").Add(MakePictures(40, 50));
    std::map<int, std::string> archives;
    for (const int first : {0, 10, 20, 30}) {
        CmTestRecording(mServer, "gate").Add(MakePictures(first, first + 10));
        archives[first] = server->CreateLocalArchive("gate", {});
    }
    // The text closes the first name element and opens a second one, which makes this a source
    // with two tables.
    CmTestPlayer player(DescribeBankSource(mServer.GetBank(), "gate</name><name>edge"));
    EXPECT_EQ(player.At(player->MoveFirst()), 0);
    // This deletes the archive in which the player stands. The next record after its old position
    // is the one that begins at 10.
    server->DeleteTable(archives[0], SmSelectTables::Table);
    EXPECT_EQ(player.At(player->MoveNext()), 10);
    EXPECT_EQ(player.At(player->MoveTo(TimeOf(35), MoveToMode::Time)), 35);
    server->DeleteTable(archives[30], SmSelectTables::Table);
    // Archive 30 is gone together with the current record, so the step back ends at 25, the last
    // record of archive 20.
    EXPECT_EQ(player.At(player->MovePrevious()), 25);
}

// The camera's clock was set back, so two recordings have the same times.
TEST_F(StorageSource, StaysInItsRecordingWhileAnotherProcessSplitsAndMovesTheTables) {
    const CmTemporaryFolder folder;
    std::string from = mServer.GetBank(), to = folder / "other";
    CmStorageConnection server(mServer.GetServer());
    server.AddBank({.path = to, .alternateId = {}, .password = {}});
    using CmRecords = std::vector<std::pair<std::int64_t, std::uint64_t>>;  // The time, and the size of a picture.
    CmRecords expected;
    const auto record = [&](int first, int end, std::size_t size) {
        // The split comes first, so the pictures go to a new live table and the earlier ones to an
        // archive.
        server->CreateLocalArchive("gate", {});
        CmTestRecording(mServer, "gate").Add(MakePictures(first, end, size));
        for (; first < end; first += 5) expected.emplace_back(TimeOf(first), size);
    };
    CmTestRecording(mServer, "gate");
    // Another camera has recorded the first archive.
    CmTestRecording(mServer, "front").Add(MakePictures(10, 20, 66));
    server->GetSession().MakeTableArchiveOfOtherTable("front", "gate");
    // The other camera's two records are expected first, and their size of 66 tells them from
    // records with the same times.
    expected.insert(expected.begin(), {{TimeOf(10), 66}, {TimeOf(15), 66}});
    // Pictures 50 to 99 are stored with size 64 and again with 65, after the clock went back to 0.
    for (const auto& [first, size] : {std::pair(50, 64), {100, 64}, {0, 65}, {50, 65}}) record(first, first + 50, size);

    CmTestPlayer player(DescribeBankSource(from, "gate", "</bank><bank><path>" + to + "</path>"));
    record(100, 150, 65);
    const auto moveArchives = [&] {
        using CmFolders = std::filesystem::directory_iterator;
        // The folder is listed completely before the loop, because the loop removes entries from
        // it.
        for (const auto& each : std::vector<std::filesystem::path>(CmFolders(from), CmFolders())) {
            const std::string name = each.filename();
            if (name == "gate" || !std::filesystem::exists(each / "config.xml")) continue;
            std::filesystem::copy(each, to + "/" + name, std::filesystem::copy_options::recursive);
            std::filesystem::rename(each / "config.xml", each / "temporary.txt");
            std::filesystem::remove_all(each);
        }
        // After the swap, the next call moves the archives back the other way.
        std::swap(from, to);
    };
    for (const bool isForward : {true, false}) {
        CmRecords played;
        for (auto status = isForward ? player->MoveFirst() : player->MoveLast();
             status == StatusSuccess && played.size() <= expected.size();
             status = isForward ? player->MoveNext() : player->MovePrevious()) {
            // This happens with 3, 10, 17 and so on records played, after the move and before Get.
            // The other call, at multiples of 7, falls between Get and the next move.
            if (played.size() % 7 == 3) moveArchives();  // Between finding a record and reading it.
            const auto item = player.Get();
            played.emplace_back(item->GetBeginTimeStamp(), ElementsOf(*item).front()->GetMediaBodySize());
            if (played.size() % 7 == 0) moveArchives();
        }
        // What was played backwards is turned round, so both directions can be compared with the
        // same list.
        if (!isForward) std::reverse(played.begin(), played.end());
        EXPECT_EQ(played, expected);
    }
}

TEST_F(StorageSource, FindsAllRecordsOfABankThatIsSplitWhileItIsOpened) {
    CmStorageConnection server(mServer.GetServer());
    CmTestRecording recording(mServer, "gate");
    recording.Add(MakePictures(0, 5));
    // The splitting thread writes this count while the test goes on, so it has to be atomic.
    std::atomic<int> stored{5};
    for (int attempt = 0; attempt < 15; ++attempt) {
        const int before = stored;
        // If the splits went on until the bank is open, that could take forever.
        const std::jthread splitter([&] {
            // Each attempt adds 20 records of five pictures, with a split after each one, while
            // the player opens the bank.
            for (int first = before; first < before + 100; first += 5) {
                recording.Add(MakePictures(first, first + 5));
                stored = first + 5;
                server->CreateLocalArchive("gate", {});
            }
        });
        const CmClip clip = CmTestPlayer(DescribeBankSource(mServer.GetBank(), "gate")).PlayAll();
        // What had been stored before the opening began must be there. How much of the rest is
        // found depends on the timing, so the clip's own size sets what the next line expects,
        // which still rules out gaps and repeats.
        EXPECT_GE(clip.size(), static_cast<std::size_t>(before));
        EXPECT_EQ(clip, MakePictures(0, static_cast<int>(clip.size())));
    }
}

// Does something once, when a file below the folder is opened first.
class CmMomentOfOpening : public CmForwardingFiles {
public:
    void Set(std::string folder, std::function<void()> action) {
        mFolder = std::move(folder);
        mAction = std::move(action);
        // The flag is set last, so a thread that sees it finds the folder and the action complete.
        mIsSet = true;
    }
    int Open(int folder, const char* path, int flags, mode_t mode) override {
        // The exchange lets one thread alone run the action. It also clears the flag before the
        // action starts, so files that the action opens itself do not start it again.
        if (mIsSet && std::string_view(path).starts_with(mFolder) && mIsSet.exchange(false)) mAction();
        // The file is opened after the action, so the path may lead to something else by then.
        return mNext.Open(folder, path, flags, mode);
    }

private:
    std::atomic<bool> mIsSet{false};
    std::string mFolder;
    std::function<void()> mAction;
};

TEST(StorageSourceOpening, FindsAnArchiveThatReachesABankWhichIsOpenAlready) {
    CmMomentOfOpening moment;
    const CmTestServer server;
    const CmTemporaryFolder folder;
    const std::string other = folder / "other";
    CmStorageConnection connection(server.GetServer());
    connection.AddBank({.path = other, .alternateId = {}, .password = {}});
    CmTestRecording(server, "gate").Add(MakePictures(0, 10));
    // The action runs when the first file in the server's bank is opened. It splits the table and
    // brings the archive to the other bank.
    moment.Set(server.GetBank(), [&] {
        const std::string archive = connection->CreateLocalArchive("gate", {});
        std::filesystem::copy(server.GetBank() + "/" + archive, other + "/" + archive,
                              std::filesystem::copy_options::recursive);
        std::filesystem::remove_all(server.GetBank() + "/" + archive);
    });
    // The other bank is named first, so it has been opened when the archive arrives there. A
    // player that looked at each bank just once would miss pictures 0 to 9.
    const std::string source = DescribeBankSource(other, "gate", "</bank><bank><path>" + server.GetBank() + "</path>");
    EXPECT_EQ(CmTestPlayer(source).PlayAll(), MakePictures(0, 10));
}

// Each split gives the live table's folder the same temporary name for a moment.
TEST(StorageSourceOpening, PlaysInOrderIfAnotherSplitUsesTheTemporaryNameBeforeItIsOpened) {
    const CmSkippedSyncs skippedSyncs;
    CmMomentOfOpening moment;
    const CmTestServer server;
    CmTestRecording recording(server, "gate");
    const auto split = [&](int first, int end) {
        recording.Add(MakePictures(first, end));
        return server.GetBank() + "/" + recording.connection->CreateLocalArchive("gate", {});
    };
    const std::string archive = split(0, 5), temporary = server.GetBank() + "/gate_TEMP";
    // The archive with pictures 0 to 4 gets the temporary name, as if its split were still going
    // on.
    std::filesystem::rename(archive, temporary);
    // As soon as the player opens a file under the temporary name, the archive gets its own name
    // back. Pictures 5 to 49 are then split off, and the archive with 50 to 54 takes the temporary
    // name, which now stands for a different table.
    moment.Set(temporary, [&] {
        std::filesystem::rename(temporary, archive);
        split(5, 50);
        std::filesystem::rename(split(50, 55), temporary);
    });
    // The live table had been opened before, so it ends with the second split.
    EXPECT_EQ(CmTestPlayer(DescribeBankSource(server.GetBank(), "gate")).PlayAll(), MakePictures(0, 50));
}

TEST_F(StorageSource, RemovesExactlyItsOwnBanksFromASharedServer) {
    RecordTwoSequences();
    const CmTemporaryFolder other;
    CmStorageConnection().AddBank({.path = other.GetPath(), .alternateId = {}, .password = {}});
    const auto bank = [](const std::string& path) { return "<bank><path>" + path + "</path></bank>"; };
    const std::string first = Gate + bank(other.GetPath());
    // The second bank does not exist, so connecting fails after the first bank was named. That one
    // must not stay on the shared server.
    EXPECT_THROW(CmTestPlayer(mServer.DescribeSource(first + bank(other / "missing"))), ImNotConnectedError);
    // Here the second bank is one that the server has already. The failure must not remove it,
    // since the last check still plays the ten pictures of the live table from it.
    EXPECT_THROW(CmTestPlayer(mServer.DescribeSource(first + bank(mServer.GetBank()))), ImNotConnectedError);
    EXPECT_EQ(CmTestPlayer(mServer.DescribeSource(first)).PlayAll().size(), 20u);
}

TEST_F(StorageSource, ReportsBadDescriptionsAtConnect) {
    // This describes a source whose inner toolkit holds the server's settings, with the table
    // element beside it.
    const auto shared = [](const std::string& server) {
        return "<toolkit type='source'><provider>qvks</provider><config><get_source><toolkit type='source'>"
               "<provider>qvks</provider><config>" +
               server + "</config></toolkit><table>" + Gate + "</table></get_source></config></toolkit>";
    };
    // Each text is a part of the expected error. The argument paths name the missing element, with
    // get_source in them where the source uses a shared server.
    const std::pair<std::string, const char*> cases[] = {
        {"<toolkit type='source'><provider>qvks</provider></toolkit>", "argument '/toolkit/config/table'"},
        {mServer.DescribeSource(""), "argument '/toolkit/config/table/name'"},
        {mServer.DescribeSource(Gate + "<name>b</name>", "column='Motion_Sequence'"), "table[column]"},
        {mServer.DescribeSource(Gate + "<bank><path/></bank>"), "/toolkit/config/get_source/table/bank/path"},
        {mServer.DescribeSource(Gate, "include_archives='no'"), "Not all of the tables can be opened."},
        {DescribeBankSource("/no\"where", "gate"), "Specified database bank directory '/no\"where' does not exist"},
        {shared(""), "Could not parse toolkit configuration xml!"},
        {shared("<database_server><table_database><path>/dev/null/a</path></table_database></database_server>"),
         "Could not parse toolkit configuration xml!"},
        {shared("<remote_database_server/>"), "Unable to connect to toolkit!"},
    };
    for (const auto& c : cases) {
        // Creating the toolkit must succeed even with a bad description, because the error is
        // expected from ConnectSimple.
        const auto source = Create<ImSourceToolkit>(c.first);
        EXPECT_THAT([&] { source->ConnectSimple(0); },
                    testing::Throws<ImToolkitError>(
                        testing::Property(&ImToolkitError::GetDescription, testing::HasSubstr(c.second))));
    }
}

TEST_F(StorageSource, ThePagesExamplesWork) {
    const CmTemporaryFolder folder;
    // The examples name a fixed folder, which is replaced by a temporary one so that they can run
    // anywhere.
    const auto read = [&](int index) {
        return ReplaceAll(ReadDescriptionFromPage("storage.md", index), "/srv/video", folder.GetPath());
    };
    // A fixed port could be taken.
    Create<ImCompositeToolkit>(
        ReplaceAll(read(0), "<socket_communication><port_number>15000</port_number></socket_communication>", ""));
    // Creating the first example's toolkit must have made its bank folder.
    EXPECT_TRUE(std::filesystem::is_directory(folder / "bank"));
    RecordTwoSequences();
    // The two sequences have ten pictures each, which makes 20.
    EXPECT_EQ(CmTestPlayer(read(1)).PlayAll().size(), 20u);
}

}  // namespace
}  // namespace NmToolkit
