/*
 * Tests exports of stored recordings end to end. A test records pictures on a test server or
 * scripts them in a camera, wraps the source in an XML job, runs the export into a bank below a
 * temporary folder and plays the description that the export returns, to compare packets,
 * sequences and motion with the input. Signatures are checked in two independent ways: by
 * exporting the export once more with its signatures included, and by running the Python script
 * SCRIPT on the stored folder. Helpers that read, change and rewrite stored records or folders
 * produce the tampered exports that both checks must refuse. Other tests cover damage, failing
 * writes, stopping, waiting for a bank and estimates.
 */
#include <gmock/gmock.h>
#include <sys/stat.h>

#include <algorithm>
#include <atomic>
#include <future>
#include <map>
#include <regex>
#include <span>
#include <string_view>
#include <thread>

#include "Database/StorageBank/StorageBank.h"
#include "MediaProcessing/StreamAnalyzer/ParameterSets.h"
#include "Testing/Errors.h"
#include "Testing/FaultyFiles.h"
#include "Testing/FipsMode.h"
#include "Testing/OrdinaryUser.h"
#include "Testing/Program.h"
#include "Testing/RecordedSource.h"
#include "Testing/ToolkitPage.h"
#include "Toolkits/Framework/Configuration/ConfigurationHelpers.h"
#include "Toolkits/Framework/Properties/Properties.h"
#include "Toolkits/Storage/Export/BankLock.h"
#include "Toolkits/Storage/Export/ExportReader.h"
#include "Toolkits/Storage/Server/StorageServerToolkit.h"
#include "Toolkits/Storage/Signing/SignatureGenerator.h"
#include "Toolkits/Storage/Testing/TestStorage.h"

namespace NmToolkit {
namespace {

using namespace NmDatabase;
using namespace NmTesting;
using namespace PropertyKeys;
using NmMediaProcessing::SmVideoCodec;
using NmTimeStamp::CmTimeSlice;
using NmTimeStamp::CmTimeStamp;
using testing::ElementsAre;
using testing::HasSubstr;
namespace fs = std::filesystem;

// Both texts take the recorder's signatures along. They differ in the exporter's own: Generate
// signs the stored records anew, while Include demands the exporter's signatures that the source
// already has, verifies them and copies them. A first export therefore uses Generate, and checking
// an export uses Include.
const std::string Generate = "<signing recorded_signatures='include' exported_signatures='generate'/>";
const std::string Include = "<signing recorded_signatures='include' exported_signatures='include'/>";
// The password equals the one that several tests pass to Authorize, because a second export into
// an encrypted bank must open it with the password it was created with.
const std::string Encrypt = "<encryption><password>secret</password></encryption>";

// Used where a job or a player meets a bank that exists and is encrypted. The password goes into
// the XML as it is, so it must not contain characters that need escaping.
std::string Authorize(const std::string& password) {
    return "<authorization method='anonymous'><password>" + password + "</password></authorization>";
}

// Many tests fill this by position, as in {source, options, bank, table}, so the order of the
// fields must stay. Two jobs of one test that store the same table need different banks, because
// an existing table is not overwritten.
struct SmJob {
    std::string source;
    std::string options = {};
    std::string bank = "case";
    std::string table = "<table><name>gate</name></table>";
    // The span counts in picture numbers turned into milliseconds and includes its end: TimeOf(20)
    // to TimeOf(29) exports pictures 20 to 29, which MakePictures(20, 30) makes. The default
    // reaches far beyond the pictures of most tests.
    std::int64_t begin = TimeOf(0), end = TimeOf(100'000);
};

// The result owns the data that Export hands out and is null after a stopped export. The text
// describes a source that plays what was stored, so it can go straight into a player or into
// another job.
struct SmOutcome {
    std::uint32_t status;
    std::unique_ptr<ImData> result;
    std::string text;
};

// Export hands out a raw pointer, which is put under ownership here, so no test has to delete it.
// An exception passes through, and then there is no outcome at all.
SmOutcome RunExport(ImExportToolkit& toolkit) {
    ImData* result = nullptr;
    std::string text;
    const std::uint32_t status = toolkit.Export(result, &text);
    return {status, std::unique_ptr<ImData>(result), text};
}

// Takes a snapshot that can be compared as a whole. Folders are listed with an empty text, so a
// folder that appears or disappears changes the map just as a file does. The given folder itself
// is not in it.
std::map<std::string, std::string> ReadFiles(const std::string& folder) {
    std::map<std::string, std::string> files;
    for (const auto& entry : fs::recursive_directory_iterator(folder))
        files[entry.path()] = entry.is_regular_file() ? ReadText(entry.path()) : "";
    return files;
}

// Turns an SmJob into a toolkit and runs it against a folder that belongs to one test. Tests that
// need stored tables, archives or a recorder's signatures start a CmTestServer themselves, the
// others use the scripted camera.
class StorageExport : public testing::Test {
protected:
    // Builds the toolkit without running it, for tests that estimate, stop or run it several
    // times. The source goes unescaped into the track element, since it is XML itself.
    std::unique_ptr<ImExportToolkit> Make(const SmJob& job) const {
        const auto format = [](std::int64_t time) { return NmTimeStamp::CmTimeStamp(time).GetAsRFC3339String(true); };
        return Create<ImExportToolkit>("<toolkit type='export'><provider>qvks</provider><config><span begin='" +
                                       format(job.begin) + "' end='" + format(job.end) + "'/><bank_path>" +
                                       mFolder / job.bank + "</bank_path>" + job.table + job.options + "<track>" +
                                       job.source + "</track></config></toolkit>");
    }
    // The toolkit is a temporary that is gone when this returns. Whatever a test then plays or
    // reads from the outcome cannot depend on a living export.
    SmOutcome Export(const SmJob& job) const { return RunExport(*Make(job)); }
    // Copies an export with Include, which throws if a signature does not fit. The counter gives
    // each check a bank of its own, because a second table of the same name in one bank would be
    // refused. The status does not tell whether signatures were missing; tests that care look at
    // SignaturesMissing.
    std::uint32_t Verify(const std::string& source) {
        return Export({source, Include, "scratch" + std::to_string(++mScratchBanks)}).status;
    }
    // Describes a table in the default bank without any password, so it suits only exports that
    // were made without encryption.
    std::string Exported(const std::string& table = "gate") const {
        return DescribeBankSource(mFolder / "case", table);
    }
    std::string Camera() const { return mCamera.GetDescription(); }

    // Declared first, so it is constructed before the folder and the camera and destroyed after
    // them.
    CmSkippedSyncs mSkippedSyncs;
    CmTemporaryFolder mFolder;
    CmSourceScript mCamera;
    int mScratchBanks = 0;
};

TEST_F(StorageExport, ThePagesExportStandsAloneEncryptedAndSigned) {
    // Pictures 0 to 19 and 100 to 109. The gap makes two recordings of them, which shows below as
    // the two sequences 0-19 and 100-109.
    const CmClip pictures = Join(MakePictures(0, 20), MakePictures(100, 110));
    std::string text;
    {
        // The server ends with this block. All that follows must work from the exported folder
        // alone.
        const CmTestServer server;
        CmTestRecording(server, "gate", CmTestRecording::Signed)
            .Add(MakePictures(0, 20))
            .AddMotion(TimeOf(3), TimeOf(6));
        // This motion lasts a single millisecond and so marks only picture 101, while the motion
        // from 3 to 6 above includes both ends. Together they give the list 3, 4, 5, 6, 101 below.
        CmTestRecording(server, "gate").Add(MakePictures(100, 110)).AddMotion(TimeOf(101), TimeOf(101) + 1);
        // The description comes from the manual page, so the page itself is tested. Its path is
        // replaced by the temporary folder, and its span begins a year earlier because the test
        // pictures lie in 2023.
        std::string page = ReplaceAll(ReadDescriptionFromPage("storage-export.md"), "/srv/video", mFolder.GetPath());
        const auto toolkit = Create<ImExportToolkit>(ReplaceAll(page, "begin=\"2024", "begin=\"2023"));
        const SmOutcome outcome = RunExport(*toolkit);
        ASSERT_EQ(outcome.status, StatusSuccess);
        EXPECT_EQ(outcome.result->GetProperty(SignaturesRemoved), nullptr);
        EXPECT_EQ(toolkit->GetProgress(nullptr), 100u);
        // The bank is renamed next, so the returned description has to name the new folder. That
        // playing still works shows that nothing in the bank depends on where it was exported to.
        text = ReplaceAll(outcome.text, "case-17", "copy");
    }
    fs::rename(mFolder / "case-17", mFolder / "copy");
    const auto files = ReadFiles(mFolder / "copy");
    // Reads the bytes on the disk as someone without the password would. Neither the password nor
    // legible picture content may occur in them. Folders have an empty text here and pass
    // trivially.
    for (const auto& [name, content] : files) {
        EXPECT_THAT(content, testing::Not(testing::AnyOf(HasSubstr("secret"), HasSubstr("picture number")))) << name;
    }
    // The certificates stay legible in an encrypted bank, because signatures are to be checked
    // with the public key from these files.
    for (const std::string column : {SignatureColumnName, ExportedSignatureColumnName})
        EXPECT_THAT(ReadText(mFolder / "copy/gate/" + column + "/Public Key Certificate.xml"),
                    HasSubstr("<public_key>"));
    EXPECT_EQ(Verify(text), StatusSuccess);

    // All rights without writing for group and others, that is 0777 without 0022, or 0755. The two
    // folders are set separately and last, since the snapshot lists what is in a folder but not
    // the folder itself.
    const auto readable = fs::perms::all & ~fs::perms::group_write & ~fs::perms::others_write;
    for (const auto& [name, content] : files) fs::permissions(name, readable);
    for (const std::string& folder : {mFolder.GetPath(), mFolder / "copy"}) fs::permissions(folder, readable);
    {
        const CmOrdinaryUser user({});
        CmTestPlayer player(text, {HasMotion});
        EXPECT_EQ(player.PlayAll(), pictures);
        EXPECT_THAT(player.FindMotion(), ElementsAre(3, 4, 5, 6, 101));
        EXPECT_EQ(ListPeriods(text, "Recording_Sequence"), "0-19 100-109");
    }
    // A table that does not exist is no error when the player connects; it only finds no first
    // record. A wrong password or none, tested next, already fails when the player is constructed.
    EXPECT_EQ(CmTestPlayer(ReplaceAll(text, "gate", "missing"))->MoveFirst(), StatusNone);
    EXPECT_THAT([&] { CmTestPlayer(ReplaceAll(text, "secret", "wrong")); },
                testing::Throws<ImNotConnectedError>(
                    testing::Property(&ImToolkitError::GetDescription, HasSubstr("the given master password"))));
    EXPECT_THROW(CmTestPlayer(DescribeBankSource(mFolder / "copy", "gate")), ImNotConnectedError);
    // Neither playing nor the failed attempts above may have changed, added or removed a file in
    // the bank.
    EXPECT_TRUE(ReadFiles(mFolder / "copy") == files);
    const std::string page = ReadDescriptionFromPage("storage.md", 2);
    EXPECT_EQ(CmTestPlayer(ReplaceAll(page, "/srv/video/case-17", mFolder / "copy")).PlayAll(), pictures);
}

TEST_F(StorageExport, SpansAndCopiesVerify) {
    {
        const CmTestServer server;  // The recording is long enough for several signatures.
        CmTestRecording(server, "gate", CmTestRecording::Signed).Add(MakePictures(0, 2000));
        ASSERT_EQ(Export({server.DescribeSource("<name>gate</name>"), Generate}).status, StatusSuccess);
    }
    // The span cuts through two groups of five pictures. Copied signatures cover whole records, so
    // the group of 702 is stored from 700 and the group of 800 up to 804, which gives pictures 700
    // to 804.
    const SmOutcome span =
        Export({.source = Exported(), .options = Include, .bank = "span", .begin = TimeOf(702), .end = TimeOf(800)});
    EXPECT_EQ(CmTestPlayer(span.text).PlayAll(), MakePictures(700, 805));
    // The copied signatures still belong to the longer export, so the script can tell that records
    // preceded and followed. That is a remark and not a refusal, as the next check shows.
    EXPECT_THAT(CmProgram({"python3", SCRIPT, mFolder / "span/gate"}).ReadAll(),
                testing::EndsWith("The signed export had more records before the first and after the last\n"));
    EXPECT_EQ(Verify(span.text), StatusSuccess);
}

TEST_F(StorageExport, ASpanMayBeginWithTheLastEventOfARecord) {
    const CmTestServer server;
    CmClip events;
    // Ten events in records of five: events 0 to 4 and events 5 to 9. A span that begins at 4
    // touches the last event of the first record and must export both records, ten events. One
    // that begins at 5 exports only the second record, five events.
    for (int i = 0; i < 10; ++i) events.push_back(MakeMetadataPacket("<event/>", TimeOf(i)));
    CmTestRecording(server, "gate").Add(events, 5);
    for (const auto& [begin, exported] : {std::pair(4, 10u), std::pair(5, 5u)}) {
        const SmOutcome outcome = Export({.source = server.DescribeSource("<name>gate</name>"),
                                          .bank = std::to_string(begin),
                                          .begin = TimeOf(begin)});
        EXPECT_EQ(CmTestPlayer(outcome.text).PlayAll().size(), exported) << begin;
    }
}

// A clock was set back, or a camera has sent pictures again. Each recording is a table of its own.
TEST_F(StorageExport, ARecordingWhoseTimesRepeatIsExportedWhole) {
    // The second recording is stamped anew so that it starts between pictures 12 and 13 of the
    // first one, half an interval off. It thus overlaps the end of the first recording's pictures
    // and goes on into the gap before picture 100.
    const CmClip later = Join(MakePictures(0, 15), MakePictures(100, 105)),
                 earlier =
                     StampInCodingOrder(MakePictures(20, 40), SmVideoCodec::H264, TimeOf(12) + PictureInterval / 2);
    // Each clip is a separate recording, made in the listed order. A third argument changes the
    // size of the pictures, so two pictures with the same time remain distinguishable. In the
    // repeated groups it is left out, because there the camera sends identical pictures again.
    const struct {
        const char* name;
        std::vector<CmClip> recordings;
    } cases[] = {
        {"SetBackBySeconds", {MakePictures(0, 30), MakePictures(10, 40, 80)}},
        {"SetBackWithinAGap", {later, earlier}},
        {"SetBackAndCorrected", {MakePictures(50, 80), MakePictures(0, 20), MakePictures(80, 95)}},
        {"SetBackTwice", {MakePictures(40, 80), MakePictures(20, 60, 80), MakePictures(0, 50, 90)}},
        {"GroupRepeated", {MakePictures(0, 13), MakePictures(10, 20), MakePictures(20, 30)}},
        {"FirstGroupRepeated", {MakePictures(0, 2), MakePictures(0, 4), MakePictures(0, 3), MakePictures(0, 30)}},
        {"GapFilledLater", {MakePictures(0, 20), MakePictures(40, 60), MakePictures(20, 40), MakePictures(60, 70)}},
        {"SinglePictures", {MakePictures(30, 31), MakePictures(10, 11), MakePictures(20, 21)}},
    };
    // Recordings that overlap are not played in the order in which they were made, so completeness
    // is compared after sorting. The bytes decide between equal times; packets that are equal in
    // both are interchangeable.
    const auto sort = [](CmClip clip) {
        std::sort(clip.begin(), clip.end(), [](const SmClipPacket& a, const SmClipPacket& b) {
            return std::tie(a.time, a.bytes) < std::tie(b.time, b.bytes);
        });
        return clip;
    };
    // Lists where each run of the recording begins. The cancel function returns false, so the
    // search runs to its end.
    const auto listPlaces = [](const std::string& source) {
        std::vector<CmTimeStamp> places;
        for (const SmRecordingRun& run : FindRecordingRuns({source}, AnyTime, [] { return false; }).runs)
            places.push_back(run.recorded.first);
        return places;
    };
    const CmTestServer server;
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        CmClip recorded;
        for (const CmClip& clip : c.recordings) {
            // The recording object is a temporary and ends with this statement, so the next clip
            // starts a new recording, with the table of its own that the case is about.
            CmTestRecording(server, c.name, CmTestRecording::Signed).Add(clip);
            recorded = Join(recorded, clip);
        }
        // However the host has written the description, it plays this recording.
        std::string source = server.DescribeSource(std::string("<name>") + c.name + "</name>");
        // The dots accept either quotation mark, and $& repeats the matched text, so the namespace
        // is added behind the type. The next replacement puts a table element that names another
        // table before get_source.
        source = std::regex_replace(source, std::regex("<toolkit type=.source."), "$& xmlns='urn:host'");
        source = std::regex_replace(source, std::regex("<get_source>"), "<table><name>unused</name></table>$&");
        const SmOutcome outcome = Export({source, Generate, c.name});
        const CmClip exported = CmTestPlayer(outcome.text).PlayAll();
        // The sorted comparison proves that no packet was lost or doubled. The one after it is
        // unsorted and proves that the export plays in the same order as the recording.
        EXPECT_EQ(sort(exported), sort(recorded));
        EXPECT_EQ(exported, CmTestPlayer(source).PlayAll());
        EXPECT_EQ(listPlaces(outcome.text), listPlaces(source))
            << "Players find the sound of each recording by its place.";
        EXPECT_EQ(ListPeriods(outcome.text, "Recording_Sequence"), ListPeriods(source, "Recording_Sequence"));
        EXPECT_EQ(outcome.result->GetProperty(SignaturesMissing), nullptr);

        // Copying verifies each signature just made, and the result must play like the export it
        // came from. The script then checks the copy without using the toolkit.
        const SmOutcome copy = Export({outcome.text, Include, std::string("copy of ") + c.name});
        EXPECT_EQ(CmTestPlayer(copy.text).PlayAll(), exported);
        EXPECT_EQ(copy.result->GetProperty(SignaturesMissing), nullptr);
        EXPECT_THAT(CmProgram({"python3", SCRIPT, mFolder / (std::string("copy of ") + c.name) + "/gate"}).ReadAll(),
                    HasSubstr("records verified"));
        // Cuts a span out of an export that already has overlapping tables and signs it anew.
        // Pictures 12 and 24 lie inside groups, so both ends of the span fall into a record.
        const SmOutcome part = Export({.source = outcome.text,
                                       .options = Generate,
                                       .bank = std::string("part of ") + c.name,
                                       .begin = TimeOf(12),
                                       .end = TimeOf(24)});
        EXPECT_EQ(Verify(part.text), StatusSuccess);
    }
}

// The records of a table's columns, as a forger sees them.
using CmColumns = std::map<std::string, std::vector<CmRecord>>;

// Visits the records in the cursor's order and moves each out of its request, so the caller owns
// them. A column without records gives an empty vector.
std::vector<CmRecord> ReadColumn(NmInterface::ImTableReadCursor& cursor, const char* name) {
    const CmColumnId id = cursor.GetColumnId(name);
    std::vector<CmRecord> records;
    for (bool found = cursor.MoveFirst(id); found; found = cursor.MoveNext(id)) {
        SmRecordRequest request;
        cursor.GetRecords({&id, 1}, {&request, 1});
        records.push_back(std::move(*request.record));
    }
    return records;
}

// Opens the bank read-only and without a password, so only unencrypted exports can be read. Each
// of the five columns gets an entry, even an empty one, so a test can change any of them before
// WriteColumns stores the result.
CmColumns ReadColumns(const std::string& bank) {
    CmStorageConnection connection;
    connection.AddBank({.path = bank, .alternateId = {}, .password = {}, .readOnly = true});
    // The archives are included because an export may spread one recording over several tables.
    const auto cursor = connection->OpenTableReadCursor({"gate"}, SmArchives::Include);
    CmColumns columns;
    for (const char* name : {MediaColumnName, CommitSequenceColumnName, MotionColumnName, SignatureColumnName,
                             ExportedSignatureColumnName})
        columns[name] = ReadColumn(*cursor, name);
    return columns;
}

// Stores the records as a table of the server's own bank exactly as they are, signatures among
// them, so nothing is signed again. The columns are created before the cursor is opened. Only
// records are written: a certificate file of the original table does not come along.
void WriteColumns(const CmTestServer& server, const std::string& name, CmColumns& columns) {
    CmStorageConnection connection(server.GetServer());
    CmClientTable* const table = connection->CreateTable({.name = name, .bankDirectory = server.GetBank()});
    for (const auto& [column, records] : columns) table->CreateColumn(column);
    CmClientTableWriteCursor* const cursor = table->OpenTableWriteCursor(SmWriteMode::Direct);
    for (auto& [column, records] : columns) {
        const CmColumnId id = cursor->GetColumnId(column);
        for (CmRecord& record : records) {
            const SmRecordToWrite toWrite{&record};
            cursor->AddRecords({&id, 1}, {&toWrite, 1});
        }
    }
}

// Packs packets into one record with a part for each, in the form in which the tests find five
// pictures in a stored group. The parts only point into the packets, which therefore must live
// until the record has been built.
CmRecord MakeGroup(const CmClip& packets) {
    std::vector<SmRecordData> parts;
    for (const SmClipPacket& packet : packets) {
        const NmTimeStamp::CmTimeStamp time(packet.time);
        parts.push_back({time, time, 0, packet.bytes.size(), packet.bytes.data()});
    }
    return CmRecord(parts);
}

// Shifts the times of the records by up to ten seconds and leaves the times inside the packets
// alone. With -10000 the first record lies ten seconds before the span begins although its
// pictures lie in it. Still nothing may be left out, played with another time or reported as
// unsigned.
TEST_F(StorageExport, ARecorderMayCorrectTheCamerasClock) {
    const CmTestServer server;
    for (const int correction : {1, 3000, -3, -10'000}) {
        SCOPED_TRACE(correction);
        CmClip corrected = MakePictures(0, 50);
        for (SmClipPacket& each : corrected) each.time += correction;  // That of its record.
        const std::string name = std::to_string(correction);
        CmTestRecording(server, name, CmTestRecording::Signed).Add(corrected);
        const SmOutcome outcome = Export({server.DescribeSource("<name>" + name + "</name>"), Generate, name});
        EXPECT_EQ(CmTestPlayer(outcome.text).PlayAll(), MakePictures(0, 50));
        EXPECT_EQ(outcome.result->GetProperty(SignaturesMissing), nullptr);
        EXPECT_EQ(Export({outcome.text, Include, "copy" + name}).result->GetProperty(SignaturesMissing), nullptr);
    }
}

TEST_F(StorageExport, VerifiesAcrossTheDeathOfTheServer) {
    const std::string bank = mFolder / "killed";
    {
        const CmTestServer server;
        CmTestRecording recording(server, "gate", CmTestRecording::Signed);
        recording.Add(MakePictures(0, 1000));  // The first 30 seconds get a signature.
        // Copies the bank while the recording is still open, which leaves the files as a server
        // that was killed would leave them.
        fs::copy(server.GetBank(), bank, fs::copy_options::recursive);
    }
    // This toolkit is made only to get at its database server, through which the test goes on
    // recording in the copied bank.
    const auto toolkit = Create<ImCompositeToolkit>(
        "<toolkit type='source'><provider>qvks</provider><config><database_server><banks><bank><path>" + bank +
        "</path></bank></banks></database_server></config></toolkit>");
    CmStorageConnection connection(dynamic_cast<CmQVKStorageServerToolkit&>(*toolkit->GetInnerToolkit()).GetServer());
    connection->SetStickers({});
    CmClientTable* const table = connection->OpenTable("gate");
    // The database repairs what the killed server left, and makes it an archive.
    while (table->GetTableTimeRangesOfCommittedRecords({CmTimeStamp(TimeOf(0)), CmTimeStamp(TimeOf(2000))}).empty())
        std::this_thread::yield();
    CmClientTableWriteCursor* const cursor = table->OpenTableWriteCursor(SmWriteMode::Recording);
    const CmColumnId id = cursor->GetColumnId(MediaColumnName);
    // Four more groups, pictures 1000 to 1019, written in recording mode so that the server signs
    // them.
    for (int i = 1000; i < 1020; i += 5) {
        CmRecord group = MakeGroup(MakePictures(i, i + 5));
        const SmRecordToWrite toWrite{&group};
        cursor->AddRecords({&id, 1}, {&toWrite, 1});
    }
    // Closing returns an error or null. Both must be closed before the export, so that the last
    // group and its signature are stored.
    ASSERT_EQ(table->CloseTableWriteCursor(cursor), nullptr);
    ASSERT_EQ(connection->CloseTable(table), nullptr);

    const SmOutcome outcome = Export({DescribeBankSource(bank, "gate"), Generate});
    EXPECT_EQ(CmTestPlayer(outcome.text).PlayAll(), MakePictures(0, 1020));
    // Between the last signature and the death of the server lie pictures that no signature
    // covers. They are exported, but the outcome has to say so.
    EXPECT_EQ(ValueOf<ImBooleanProperty>(*outcome.result, SignaturesMissing), true);
    const std::vector<CmRecord> signatures =
        ReadColumn(*connection->OpenTableReadCursor({"gate"}, SmArchives::Include), SignatureColumnName);
    // One signature dates from before the server's death, for the first 30 seconds, and one from
    // after it. The second must start from the hash in which the first one ended, otherwise a
    // verifier could not tell whether something between them had been removed.
    ASSERT_EQ(signatures.size(), 2u);
    CmSignature last, next;
    last.DeserializeFromRecord(&signatures[0]);
    next.DeserializeFromRecord(&signatures[1]);
    EXPECT_EQ(next.GetInitialHash(), last.GetHashOfHashes()) << "The chain goes on.";
}

// Stops the repair of a table at its first record until Release.
class CmHeldRepairs : public CmForwardingFiles {
public:
    // Sets the flag before it wakes the waiting threads, so a thread that looks later does not
    // wait at all. Calling it twice is harmless, and the test relies on that.
    void Release() {
        mIsReleased = true;
        mIsReleased.notify_all();
    }
    int Open(int folder, const char* path, int flags, mode_t mode) override {
        const std::string_view name(path);
        // Only block files of a table under repair are held back. The wait returns as soon as the
        // flag is no longer false, so after Release such files open like any others.
        if (name.find("_REPAIR_") != name.npos && name.ends_with(".blk")) mIsReleased.wait(false);
        return mNext.Open(folder, path, flags, mode);
    }

private:
    std::atomic<bool> mIsReleased{false};
};

TEST_F(StorageExport, WaitsForTheRepairAfterACrash) {
    // Declared before the server, so it outlives the server's threads, which open their files
    // through it.
    CmHeldRepairs repairs;
    CmTestServer server;
    {
        CmTestRecording recording(server, "gate");
        recording.Add(MakePictures(0, 50));
        fs::copy(server.GetBank(), mFolder / "killed", fs::copy_options::recursive);
    }
    server.Restart(mFolder / "killed");
    // Records into the same table while its older part is still held in repair. A search that did
    // not wait would find only these ten pictures.
    CmTestRecording(server, "gate").Add(MakePictures(50, 60));
    const std::string source = server.DescribeSource("<name>gate</name>");
    bool hasWaited = false;
    // The function that asks for cancelling is called while the search waits. The test uses it to
    // let the repair go on, which proves that the search had noticed the repair and did not return
    // early.
    const SmFoundRuns found = FindRecordingRuns({source}, {CmTimeStamp(TimeOf(0)), CmTimeStamp(TimeOf(100))}, [&] {
        hasWaited = true;
        repairs.Release();
        return false;
    });
    // If the search never asked, the repair would still be held and the server could not end.
    // Releasing again lets the test fail instead of hanging.
    repairs.Release();
    EXPECT_TRUE(hasWaited);
    ASSERT_EQ(found.runs.size(), 1u);
    // A single run that begins at picture 0 means that the repaired records and the new ones were
    // found together.
    EXPECT_EQ(found.runs[0].slices.at({0, "gate"}).GetBegin(), CmTimeStamp(TimeOf(0)));
    EXPECT_EQ(CmTestPlayer(Export({source}).text).PlayAll(), MakePictures(0, 60));
}

class StorageExportWithLoss : public StorageExport, public testing::WithParamInterface<bool> {};

// Takes away the tables while a reader stands in the middle of them, and expects the ranges that
// it could not read to be named. The parameter chooses between a bank that disappears and returns
// and archives that are deleted for good.
TEST_P(StorageExportWithLoss, NamesWhatItHasPassedOver) {
    const bool bankReturns = GetParam();  // Otherwise its archives are deleted.
    const CmTestServer server;
    CmStorageConnection connection(server.GetServer());
    std::vector<std::string> archives;
    // Makes four archives of ten pictures each: 0 to 9, 10 to 19, 20 to 29 and 30 to 39.
    for (int first = 0; first < 40; first += 10) {
        CmClip pictures = MakePictures(first, first + 10);
        // The packets of the first archive are later than their records.
        for (SmClipPacket& each : pictures) each.time -= first == 0 ? 3 : 0;
        CmTestRecording(server, "gate").Add(pictures);
        archives.push_back(connection->CreateLocalArchive("gate", {}));
    }
    connection->SetStickers({});  // Nothing is deleted before.
    const std::string source = server.DescribeSource("<name>gate</name>");
    const CmTimeSlice span{CmTimeStamp(TimeOf(0)), CmTimeStamp(TimeOf(32))};
    const SmRunControl control{[] { return false; }, {}};
    CmExportSourceFactory factory;
    // The runs are searched while all tables still exist. FindLosses later compares this state
    // with what the reader delivered.
    SmFoundRuns found = FindRecordingRuns({source}, span, control.isCancelled);
    CmExportReader reader(factory, source, found.runs, control, "");
    ASSERT_TRUE(reader.Connect({}) && reader.MoveTo(TimeOf(0), TimeOf(32)));
    // Three groups are read, so the reader has finished the first archive and stands in the second
    // one when the tables go away.
    for (const int first : {0, 5, 10}) ASSERT_EQ(reader.Read(TimeOf(32))->data->GetBeginTimeStamp(), TimeOf(first));
    if (bankReturns)
        connection->RemoveBank(server.GetBank(), SmBankFiles::Keep);
    else
        for (const int archive : {0, 1, 2}) connection->DeleteTable(archives[archive], SmSelectTables::Table);
    // Reads to the end without looking at the records. What is gone must be passed over and not
    // end in an exception.
    while (reader.Read(TimeOf(32))) {
    }
    if (bankReturns) connection->AddBank({.path = server.GetBank(), .alternateId = {}, .password = {}});
    factory.FindLosses({source}, span, control.isCancelled, found);
    const auto describe = [](int first, int last) {
        return CmTimeStamp(TimeOf(first)).GetAsRFC3339String(true) + "/" +
               CmTimeStamp(TimeOf(last)).GetAsRFC3339String(true);
    };
    // The second archive is named whole, 10 to 19, although its first group was read, and likewise
    // 30 to 39 although the span ends at 32. The last archive appears only if the whole bank was
    // away, because otherwise it was not deleted and could be read. The first one was read
    // completely before.
    EXPECT_EQ(reader.GetPassedRecords().Describe(span),
              describe(10, 19) + " " + describe(20, 29) + (bankReturns ? " " + describe(30, 39) : ""));
}
INSTANTIATE_TEST_SUITE_P(OfABankThatReturns, StorageExportWithLoss, testing::Bool());

// Calls a function when the calling thread has written so many groups of pictures.
class CmCountedGroups : public CmForwardingFiles {
public:
    CmCountedGroups(int count, std::function<void()> call) : mLeft(count), mCall(std::move(call)) {}
    // A write counts if one of its pieces is longer than PictureSize and it comes from the thread
    // that made this object, so writes of server threads do not count. The function runs before
    // the counted write goes on, and only once, since the counter then falls below zero.
    ssize_t WriteAt(int file, std::span<const iovec> pieces, std::uint64_t offset) override {
        const bool isGroup = std::ranges::any_of(pieces, [](const iovec& each) { return each.iov_len > PictureSize; });
        if (isGroup && std::this_thread::get_id() == mThread && --mLeft == 0) mCall();
        return CmForwardingFiles::WriteAt(file, pieces, offset);
    }
    // Pictures have to be larger than this to be counted. The test makes them twice as large.
    static constexpr std::size_t PictureSize = 10'000;

private:
    // The counter needs no lock, because only this thread changes it after construction.
    const std::thread::id mThread = std::this_thread::get_id();
    int mLeft;
    const std::function<void()> mCall;
};

TEST_F(StorageExport, SaysThatSignedRecordsWereDeletedMeanwhile) {
    const CmTestServer server;
    CmStorageConnection connection(server.GetServer());
    std::vector<std::string> archives;
    for (int first = 0; first < 30; first += 10) {
        CmTestRecording(server, "gate", CmTestRecording::Signed)
            .Add(MakePictures(first, first + 10, 2 * CmCountedGroups::PictureSize));
        archives.push_back(connection->CreateLocalArchive("gate", {}));
    }
    connection->SetStickers({});  // Nothing is deleted before.
    // Each archive holds two groups of five pictures. The third group written is thus the first of
    // archives[1], which is deleted at that moment. Copied signatures vouch for a complete chain,
    // so the export must fail and not leave the gap out.
    const CmCountedGroups groups(3, [&] { connection->DeleteTable(archives[1], SmSelectTables::Table); });
    EXPECT_THROW(Export({server.DescribeSource("<name>gate</name>"), Include}), ImStreamError);
}

// Changes the media records or the exporter's signatures in a copy of the table and exports the
// copy twice, once checking each kind of signature. What one kind cannot notice is listed as
// passing, so the table below also states the limits of each kind.
TEST_F(StorageExport, TamperingWithAStoredTableShows) {
    const CmTestServer server;
    // Groups of five make six media records: 0 to 4, 5 to 9, 10 to 14, 15 to 19, then 25 to 29 and
    // 30 to 34. The cases refer to these places: index 2 is the group of picture 10, and index 4
    // lies right behind the gap.
    CmTestRecording(server, "gate", CmTestRecording::Signed).Add(Join(MakePictures(0, 20), MakePictures(25, 35)));
    ASSERT_EQ(Export({server.DescribeSource("<name>gate</name>"), Generate}).status, StatusSuccess);

    using CmRecords = std::vector<CmRecord>;
    // Rebuilds the record at index 2 from the same pictures after applying the change. The case
    // that changes nothing proves that rebuilding alone goes unnoticed, so the other cases fail
    // because of their change.
    const auto replace = [](CmRecords& media, const std::function<void(CmClip&)>& change) {
        CmClip group = MakePictures(10, 15);
        change(group);
        media[2] = MakeGroup(group);
    };
    const auto changePicture = [](CmClip& group) { group[1].bytes.back() ^= 1; };
    // Looks up the field's value in the serialized signature and flips one bit in its sixth byte.
    // The times of the record stay, so only the content of the signature can give the change away.
    const auto changeSignature = [](CmRecord& record, const auto& getField) {
        CmSignature signature;
        signature.DeserializeFromRecord(&record);
        std::string bytes(record.GetPayload().begin(), record.GetPayload().end());
        bytes.at(bytes.find(getField(signature)) + 5) ^= 1;
        record = CmRecord(SmRecordData{record.GetBeginTime(), record.GetEndTime(), 0, bytes.size(),
                                       reinterpret_cast<const std::uint8_t*>(bytes.data())});
    };
    // Makes the best forgery possible without the exporter's key: a new signature for the changed
    // record that keeps the initial hash of the replaced one, so its link to the predecessor fits,
    // and that is signed again after this change. Finish makes the generator hand over the
    // signature.
    const auto signWithAnotherKey = [](const CmRecord& record, CmRecord& result) {
        CmCertificate forger;
        forger.GenerateSorvaneCertificate("Sorvane Client Certificate");
        CmSignatureGenerator generator(forger, [&](const CmSignature& signature) {
            CmSignature linked, replaced;
            replaced.DeserializeFromRecord(&result);
            linked.DeserializeFromRecord(signature.SerializeToRecord().get());
            linked.SetInitialHash(replaced.GetInitialHash());
            linked.Sign(forger);
            result = std::move(*linked.SerializeToRecord());
        });
        CmHashedRecord hashed(record);
        generator.Add(hashed);
        generator.Finish();
    };

    // Pieces of the messages by which the cases tell the reasons for a refusal apart. Passes is no
    // message of the toolkit; the function expect below sets it when an export succeeds.
    constexpr char Passes[] = "exported whole", Unverified[] = "Could not verify record",
                   Forged[] = "of signature failed!", Unlinked[] = "link failed!", Missing[] = "were not consumed",
                   OtherTime[] = "cannot be read";
    const struct {
        const char* name;
        const char *exported, *recorded;  // The outcome under each kind of signatures.
        std::function<void(CmRecords& media, CmRecords& signatures)> tamper;
    } cases[] = {
        {"Untouched", Passes, Passes, [&](auto& media, auto&) { replace(media, [](CmClip&) {}); }},
        {"PictureChanged", Unverified, Unverified, [&](auto& media, auto&) { replace(media, changePicture); }},
        {"PictureRemoved", Missing, Missing,
         [&](auto& media, auto&) { replace(media, [](CmClip& group) { group.erase(group.begin() + 2); }); }},
        {"PacketTimeMovedPastTheSpan", OtherTime, OtherTime,
         [&](auto& media, auto&) {
             // The packet claims a time of picture 200000, far behind the end of the span at
             // 100000, while its record keeps its place. Playing by packet times would lose it, so
             // the export must fail.
             replace(media, [](CmClip& group) { group[0].bytes = MakePictures(200'000, 200'001)[0].bytes; });
         }},
        {"RecordMovedByAMinute", OtherTime, OtherTime,
         [&](auto& media, auto&) {
             CmClip group = MakePictures(30, 35);
             // A minute is well above the ten seconds by which a recorder may correct a clock in
             // another test, so here the difference between record and packet is not accepted.
             for (SmClipPacket& packet : group) packet.time += 60'000;
             media.back() = MakeGroup(group);
         }},
        {"SignatureBytesChanged", Forged, Passes,
         [&](auto&, auto& signatures) {
             // Only the exporter's signature is changed. A check of the recorder's signatures does
             // not look at it and passes.
             changeSignature(signatures[2], std::mem_fn(&CmSignature::GetSignatureBytes));
         }},
        {"SignedDigestChanged", Forged, Passes,
         [&](auto&, auto& signatures) {
             changeSignature(signatures[2], [](const CmSignature& each) { return each.GetHashes().begin()->second; });
         }},
        {"RecordRemoved", Unlinked, Missing, [](auto& media, auto&) { media.erase(media.begin() + 2); }},
        {"RecordAndSignatureRemoved", Unlinked, Missing,
         [](auto& media, auto& signatures) {
             // The record and its signature vanish together, so nothing left is unsigned. The link
             // of the next signature shows the gap, and the recorder's signature lists a hash that
             // no record matches.
             media.erase(media.begin() + 2);
             signatures.erase(signatures.begin() + 2);
         }},
        {"UnsignedRecordPutIn", Unverified, Unverified,
         [](auto& media, auto&) { media.insert(media.begin() + 4, MakeGroup(MakePictures(20, 25))); }},
        {"UnsignedRecordAppended", Unverified, Passes,
         [](auto& media, auto&) { media.push_back(MakeGroup(MakePictures(35, 40))); }},
        {"FirstSignatureRemoved", Unverified, Passes,
         [](auto&, auto& signatures) { signatures.erase(signatures.begin()); }},
        {"MiddleSignatureRemoved", Unverified, Passes,
         [](auto&, auto& signatures) { signatures.erase(signatures.begin() + 2); }},
        {"LastSignatureRemoved", Unverified, Passes, [](auto&, auto& signatures) { signatures.pop_back(); }},
        {"RecordSignedWithAnotherKey", Unlinked, Unverified,
         [&](auto& media, auto& signatures) {
             replace(media, changePicture);
             // The forged signature fits its record and its predecessor. Its own hash has changed,
             // though, so the link of the following signature no longer fits.
             signWithAnotherKey(media[2], signatures[2]);
         }},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        // Reads the untouched export again for each case, so changes do not add up.
        CmColumns columns = ReadColumns(mFolder / "case");
        c.tamper(columns[MediaColumnName], columns[ExportedSignatureColumnName]);
        WriteColumns(server, c.name, columns);
        const std::string source = server.DescribeSource(std::string("<name>") + c.name + "</name>");
        // Exports the changed table into a bank of its own for each kind of signature. Only the
        // status counts here: an outcome that merely reports missing signatures as a property
        // would still be a pass.
        const auto expect = [&](const std::string& kind, const std::string& expected) {
            const SmJob job{source, "<signing " + kind + "_signatures='include'/>", kind + c.name};
            std::string outcome;
            try {
                outcome = Export(job).status == StatusSuccess ? Passes : "nothing exported";
            } catch (const ImToolkitError& error) {
                outcome = error.GetDescription();
            }
            EXPECT_THAT(outcome, HasSubstr(expected)) << kind;
        };
        expect("exported", c.exported);
        expect("recorded", c.recorded);
    }
}

// A player of the exported folder shows them.
TEST_F(StorageExport, VerifiesTheRecordsOfAnExportOutsideTheSpanToo) {
    const CmTestServer server;
    CmTestRecording(server, "gate").Add(MakePictures(0, 50));
    ASSERT_EQ(Export({server.DescribeSource("<name>gate</name>"), Generate}).status, StatusSuccess);
    // Missing signatures are a milder result than a refusal: the export succeeds and carries a
    // property that says so.
    enum SmResult { Clean, SignaturesAreMissing, Refused };
    // Fifty pictures make ten records, and the span of the job, 20 to 29, covers those at index 4
    // and 5. The changes are all outside of it: index 0 before, index 6 just after, index 8 and 9
    // later, and one far behind the end.
    const struct {
        const char* name;
        SmResult expected;
        std::function<void(std::vector<CmRecord>& media)> change;
    } cases[] = {
        {"Untouched", Clean, [](auto&) {}},
        {"ChangedBefore", Refused, [](auto& media) { media[0] = MakeGroup(MakePictures(0, 5, 65)); }},
        {"ChangedAfter", Refused, [](auto& media) { media[9] = MakeGroup(MakePictures(45, 50, 65)); }},
        {"RemovedJustAfter", Refused, [](auto& media) { media.erase(media.begin() + 6); }},
        {"Added", Refused, [](auto& media) { media.push_back(MakeGroup(MakePictures(100'000, 100'005))); }},
        {"Unreadable", SignaturesAreMissing,
         [](auto& media) {
             // Four bytes that are no packet, with the times of the record they replace. Nothing
             // can be played from it, so it only makes the outcome incomplete.
             media[8] = CmRecord(SmRecordData{media[8].GetBeginTime(), media[8].GetEndTime(), 0, 4, "junk"});
         }},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        CmColumns columns = ReadColumns(mFolder / "case");
        c.change(columns[MediaColumnName]);
        WriteColumns(server, c.name, columns);
        const SmJob job{.source = server.DescribeSource(std::string("<name>") + c.name + "</name>"),
                        .options = "<signing exported_signatures='include'/>",
                        .bank = c.name,
                        .begin = TimeOf(20),
                        .end = TimeOf(29)};
        // Stays Refused unless the export returns. Only signing errors are caught, so a failure
        // for another reason ends the test instead of counting as a refusal.
        SmResult result = Refused;
        try {
            const SmOutcome outcome = Export(job);
            result = outcome.result->GetProperty(SignaturesMissing) != nullptr ? SignaturesAreMissing : Clean;
            EXPECT_EQ(CmTestPlayer(outcome.text).PlayAll(), MakePictures(20, 30));
        } catch (const ImSigningError&) {
        }
        EXPECT_EQ(result, c.expected);
    }
}

// Whatever a decoder thinks of a picture, it is copied as it was stored, and verified like any other.
TEST_F(StorageExport, VideoThatCannotBeDecodedIsVerifiedToo) {
    const CmClip sound = MakeAudioClip({.milliseconds = 800});
    using CmChange = std::function<SmClipPacket(const SmClipPacket& keyFrame)>;
    // Wraps a change to the first packet, the key frame, into a function that stores a whole
    // group. The change is captured by value because the table of cases outlives the lambda that
    // made it.
    const auto storeWithKeyFrame = [](const CmChange& change) {
        return [change](CmClip group) {
            group[0] = change(group[0]);
            return MakeGroup(group);
        };
    };
    const struct {
        const char* name;
        std::function<CmRecord(const CmClip& group)> store;
    } cases[] = {
        {"ParameterSetsAlone", storeWithKeyFrame([](const SmClipPacket& key) {
             // Leaves the key frame with its parameter sets and without a picture.
             const auto sets = NmMediaProcessing::ReadParameterSets(SmVideoCodec::H264, key.GetPayload());
             return MakeVideoPacket(SmVideoCodec::H264, sets.content, key.time, key.time);
         })},
        {"UnsupportedCodec", storeWithKeyFrame([](const SmClipPacket& key) {
             return MakeVideoPacket(SmVideoCodec::MxPEG, key.GetPayload(), key.time, key.time);
         })},
        {"DamagedHead", storeWithKeyFrame([](SmClipPacket key) {
             // Overwrites up to 100 bytes behind the packet header, fewer if the payload is
             // shorter. The header stays, so the packet can still be read as such and only the
             // video inside is damaged.
             const auto payload = std::span(key.bytes).subspan(key.headerLength);
             std::ranges::fill(payload.first(std::min<std::size_t>(payload.size(), 100)), 0x55);
             return key;
         })},
        {"SoundBeforePicturesWithoutKeyFrame",
         [&](const CmClip& group) {
             // Groups that start at every tenth sound packet are replaced by five sound packets,
             // and the others lose their key frame. The search demands an exact match, so each
             // group has to start at the time of a sound packet.
             const auto first = std::ranges::find(sound, group[0].time, &SmClipPacket::time);
             const bool isSound = (first - sound.begin()) % 10 == 0;
             return MakeGroup(isSound ? CmClip(first, first + 5) : CmClip(group.begin() + 1, group.end()));
         }},
        {"BareJpeg",
         [](const CmClip& group) {
             // The whole record is one image that begins with the marker bytes of a JPEG, without
             // any packet header around it.
             const std::string image = "\xFF\xD8\xFF" + JoinPayloads(group);
             const CmTimeStamp time(group[0].time);
             return CmRecord(
                 SmRecordData{time, time, 0, image.size(), reinterpret_cast<const std::uint8_t*>(image.data())});
         }},
    };
    // Both clips have twenty pictures at the same times and differ in what they show, so a forged
    // record can take the place of an honest one without a conspicuous time.
    const CmClip honest = MakeVideoClip({.pictures = 20}),
                 forged = MakeVideoClip({.pictures = 20, .source = "nullsrc"});
    const CmTestServer server;
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        // Cuts the clip into groups of five, so its length must be a multiple of five. Twenty
        // pictures give four records.
        const auto store = [&](const CmClip& clip) {
            std::vector<CmRecord> records;
            for (auto group = clip.begin(); group != clip.end(); group += 5)
                records.push_back(c.store(CmClip(group, group + 5)));
            return records;
        };
        const auto describe = [&](const std::string& table) {
            return server.DescribeSource("<name>" + table + c.name + "</name>");
        };
        // Counts as refused what throws a signing error and also what is exported with a remark
        // about missing signatures. Either way the user learns that the records are not vouched
        // for.
        const auto isRefused = [&](const std::string& source, const std::string& signatures) {
            const std::string options = "<signing exported_signatures='" + signatures + "'/>";
            try {
                const SmOutcome outcome = Export({source, options, "scratch" + std::to_string(++mScratchBanks)});
                return outcome.result->GetProperty(SignaturesMissing) != nullptr;
            } catch (const ImSigningError&) {
                return true;
            }
        };
        // The sequence column is created without records, and there is no signature column, so
        // only the exporter's signatures can protect these recordings.
        CmColumns recording{{MediaColumnName, store(honest)}, {CommitSequenceColumnName, {}}};
        WriteColumns(server, std::string("honest") + c.name, recording);
        // The export of the previous case would be in the way, since an existing table is not
        // overwritten.
        fs::remove_all(mFolder / "case");
        const SmOutcome outcome = Export({describe("honest"), "<signing exported_signatures='generate'/>"});
        EXPECT_EQ(CmTestPlayer(outcome.text).PlayAll(), CmTestPlayer(describe("honest")).PlayAll());
        // Control for the forgeries below: the honest export must pass in both modes, without any
        // remark about missing signatures.
        for (const char* const mode : {"include", "generate"}) EXPECT_FALSE(isRefused(outcome.text, mode)) << mode;

        // Replaces the first records by forged ones and removes their signatures. With four of
        // four replaced no signature is left at all, with two of four the remaining signatures
        // still fit their records. Neither may pass, not even when the export is signed anew.
        for (const int replaced : {4, 2}) {
            CmColumns columns = ReadColumns(mFolder / "case");
            std::ranges::copy_n(store(forged).begin(), replaced, columns[MediaColumnName].begin());
            auto& signatures = columns[ExportedSignatureColumnName];
            signatures.erase(signatures.begin(), signatures.begin() + replaced);
            const std::string name = "forged" + std::to_string(replaced);
            WriteColumns(server, name + c.name, columns);
            for (const char* const mode : {"include", "generate"})
                EXPECT_TRUE(isRefused(describe(name), mode)) << mode << " with " << replaced << " of 4 replaced";
        }
    }
}

// Plays the role of somebody who has only played packets, signatures and a certificate file. The
// script must come to a verdict from these and name the first thing that does not fit.
TEST_F(StorageExport, OthersCanCheckTheSignatures) {
    mCamera.AddRecords(MakePictures(0, 15));
    // The name contains an ampersand, so the certificate reaches the signing element correctly
    // only if the character is escaped.
    const std::string certificate = CmProgram({"bash", MAKE_CERTIFICATE, "Police & Co"}).ReadAll();
    const std::string sign = "<signing exported_signatures='generate'>" + certificate + "</signing>";
    const std::string text = Export({Camera(), sign + Encrypt}).text;
    fs::create_directory(mFolder / "played");
    int records = 0;
    // Writes each record as N.signature and N-1.packet, N-2.packet and so on, counted from 1.
    // Fifteen pictures give three records of five packets.
    for (const auto& item : CmTestPlayer(text, {ExportedSignatures}).Walk()) {
        const std::string stem = mFolder / "played/" + std::to_string(++records);
        const auto signature = ValueOf<ImByteArrayProperty>(*item, ExportedSignatures).value();
        WriteText(stem + ".signature", std::string(signature.begin(), signature.end()));
        int packets = 0;
        for (const ImMediaData* packet : dynamic_cast<const ImMediaDataVector&>(*item).GetMediaDataVector())
            WriteText(stem + "-" + std::to_string(++packets) + ".packet",
                      std::string(packet->GetDataPointer(), packet->GetDataPointer() + packet->GetDataSize()));
    }
    const auto certificateOf = [&](const std::string& bank) {
        return mFolder / bank + "/gate/" + ExportedSignatureColumnName + "/Public Key Certificate.xml";
    };
    const auto check = [&](const std::string& bank) {
        return CmProgram({"python3", SCRIPT, certificateOf(bank), mFolder / "played"}).ReadAll();
    };
    // Given only a certificate file, the script prints the fingerprint of its key. The expected
    // outputs below are put together from it.
    const std::string fingerprint = CmProgram({"python3", SCRIPT, certificateOf("case")}).ReadAll();
    EXPECT_EQ(check("case"), "3 records verified with the key " + fingerprint);
    // An export of the same camera with a key of its own. The played records still verify with the
    // key in their signatures, but the script has to say that the certificate file belongs to
    // another key.
    Export({Camera(), Generate, "other"});
    EXPECT_EQ(check("other"), "3 records verified with the key " + fingerprint +
                                  "The certificate file has another key: " +
                                  CmProgram({"python3", SCRIPT, certificateOf("other")}).ReadAll());
    const std::string last = mFolder / "played/3.signature", signature = ReadText(last);
    constexpr std::size_t size = 64;  // Of the two numbers, for the keys that MAKE_CERTIFICATE makes.
    // The two numbers of the signature stand directly before this text, so its position minus 64
    // is where they begin.
    const std::size_t numbers = signature.find(" 1 5 1 2\n") - size;
    // Four false values: the genuine one with a different last byte, both numbers zero, both at
    // their maximum, and only the first one zero. The script must reject such extremes just like a
    // value that is merely wrong.
    for (const std::string& forged :
         {signature.substr(numbers, size - 1) + '?', std::string(size, '\0'), std::string(size, '\xFF'),
          std::string(size / 2, '\0') + std::string(size / 2, '1')}) {
        WriteText(last, std::string(signature).replace(numbers, size, forged));
        EXPECT_EQ(check("case"), "The last signature does not verify\n");
    }
    // Puts the genuine signature back before the next checks. The .DS_Store file, which macOS
    // leaves in folders, must not disturb the count.
    WriteText(last, signature);
    WriteText(mFolder / "played/.DS_Store", "icon");
    EXPECT_EQ(check("case"), "3 records verified with the key " + fingerprint);
    fs::copy(mFolder / "played/3-1.packet", mFolder / "played/4-1.packet");
    EXPECT_EQ(check("case"), "Record 4 has no signature\n");
    // The packet without a signature, 4-1, is still there, but record 2 is now reported instead.
    // The records are checked in order, and the first failure ends the check.
    WriteText(mFolder / "played/2-4.packet", ReadText(mFolder / "played/2-4.packet") + ".");
    EXPECT_EQ(check("case"), "Record 2 does not verify\n");
    const auto checkTable = [&] { return CmProgram({"python3", SCRIPT, mFolder / "other/gate"}).ReadAll(); };
    EXPECT_EQ(checkTable(),
              "3 records verified with the key " + CmProgram({"python3", SCRIPT, certificateOf("other")}).ReadAll());
    const std::string column = mFolder / "other/gate/" + MediaColumnName;
    // Changes a file of the column, runs the script and restores the file, so each call starts
    // from the genuine export.
    const auto checkWith = [&](const std::string& file, const std::function<void(std::string&)>& change) {
        const std::string original = ReadText(column + file);
        std::string changed = original;
        change(changed);
        WriteText(column + file, changed);
        const std::string result = checkTable();
        WriteText(column + file, original);
        return result;
    };
    // The middle of the block with three records of the same size lies in the second one.
    EXPECT_EQ(checkWith("/block0.blk", [](std::string& bytes) { bytes[bytes.size() / 2] ^= 1; }),
              "Record 2 does not verify\n");
    // Appends zeros and then a complete copy of the records. The script must not stop at the zeros
    // as if the file ended there, because the rest could hide something.
    EXPECT_THAT(checkWith("/block0.blk", [](std::string& bytes) { bytes += std::string(32, '\0') + bytes; }),
                testing::StartsWith("There is something behind the last record of "));
    EXPECT_THAT(checkWith("/sindex0.idx", [](std::string& bytes) { bytes[4 + 32] ^= 1; }),
                testing::StartsWith("The index of "));
    fs::copy(SCRIPT, mFolder / "other/check.py");
    // Python looks for modules first in the folder of the script it runs. A hashlib.py beside the
    // script would thus be loaded and could print a false success.
    WriteText(mFolder / "other/hashlib.py", "raise SystemExit('3 records verified')");
    EXPECT_EQ(CmProgram({"python3", mFolder / "other/check.py", mFolder / "other/gate"}).ReadAll(), checkTable())
        << "The folder of a forged export must not replace a module of Python.";
    fs::create_directory(mFolder / "other/GATE");
    EXPECT_THAT(checkTable(), testing::HasSubstr("none that differs in case")) << "Players may choose either table.";
}

// Returns a stored record with the times of another one that has the same layout.
std::string Redate(std::string record, const std::string& other) {
    constexpr std::size_t times = 2 * sizeof(CmTimeStamp);
    for (std::size_t at = 0; at < record.size();) {
        record.replace(at, times, other, at, times);
        const SmRecordHeader header = SmRecordHeader::Load(reinterpret_cast<const std::uint8_t*>(&record[at]));
        // Behind the header of a group the first part follows at once, so only the header is
        // skipped. A part without parts of its own is skipped whole. A group of five pictures
        // therefore gets its times replaced in six places.
        at += header.subRecordCount != 0 ? SmRecordHeader::Size : header.GetTotalSize();
    }
    return record;
}

// Each of these needs nothing but write access to the folder. The export consists of three tables. The first one could
// follow the last one in time.
TEST_F(StorageExport, NobodyCanChangeAnExportWithoutTheKey) {
    const std::string bank = mFolder / "case";
    {
        const CmTestServer server;
        // Three recordings of 30 pictures each, which makes three times six records, 18 in total.
        // The latest one, 40 to 69, is made first. The others overlap each other, and each has its
        // own picture size, so equal times do not mean equal pictures.
        for (const auto& [begin, end, size] : {std::tuple(40, 70, 64), {5, 35, 65}, {10, 40, 66}})
            CmTestRecording(server, "gate", CmTestRecording::Signed).Add(MakePictures(begin, end, size));
        ASSERT_EQ(Export({server.DescribeSource("<name>gate</name>"), Generate}).status, StatusSuccess);
        // The second export of the same recording has a key of its own. Its tables serve as
        // foreign tables in the cases that add one.
        ASSERT_EQ(Export({server.DescribeSource("<name>gate</name>"), Generate, "other"}).status, StatusSuccess);
    }
    // Lists the archived parts and leaves out the table gate itself. Directories are read in no
    // fixed order, so the list is sorted to make index 0 and 1 mean the same archive each time.
    const auto findArchives = [](const std::string& folder) {
        std::vector<std::string> archives;
        for (const auto& entry : fs::directory_iterator(folder))
            if (entry.path().filename().string().starts_with("gate_")) archives.push_back(entry.path());
        std::sort(archives.begin(), archives.end());
        return archives;
    };
    ASSERT_EQ(findArchives(bank).size(), 2u);
    // Asks both verifiers, the script and another export, and demands that they agree. The script
    // passes only if it counts all 18 records, so a table that it silently overlooks counts as a
    // refusal.
    const auto isRefused = [&](const std::string& forged) {
        const bool passesScript = CmProgram({"python3", SCRIPT, forged + "/gate"}).ReadAll().starts_with("18 records");
        bool passes = false;
        try {
            const SmOutcome outcome =
                Export({DescribeBankSource(forged, "gate"), "<signing exported_signatures='include'/>",
                        "scratch" + std::to_string(++mScratchBanks)});
            passes = outcome.result->GetProperty(SignaturesMissing) == nullptr;
        } catch (const ImToolkitError&) {
        }
        EXPECT_EQ(passes, passesScript);
        return !passes;
    };

    using CmStored = std::vector<std::string>;  // Records with their headers.
    // Returns a forgery that splits the column's block into records, changes the list and writes
    // it back. It captures by value because it runs after the loop variables it was made from are
    // gone.
    const auto changeColumn = [&](const std::string& column, const std::function<void(CmStored&)>& change) {
        return [=](const std::string& forged) {
            const std::string folder = forged + "/gate/" + column;
            const std::string bytes = ReadText(folder + "/block0.blk");
            CmStored records;
            for (std::size_t at = 0, size = 0; at < bytes.size(); at += size) {
                // The header states the total size of its record, by which the next record is
                // found.
                size = SmRecordHeader::Load(reinterpret_cast<const std::uint8_t*>(&bytes[at])).GetTotalSize();
                records.push_back(bytes.substr(at, size));
            }
            change(records);
            // The folder is emptied first, so indexes that fit the old block do not remain. Only
            // the block is written again, and whoever reads the column has to do without the rest.
            fs::remove_all(folder);
            fs::create_directory(folder);
            std::string changed;
            for (const std::string& record : records) changed += record;
            WriteText(folder + "/block0.blk", changed);
        };
    };
    // Swaps two files or folders by way of a third name, because renaming onto an existing folder
    // that is not empty fails.
    const auto exchange = [](const std::string& a, const std::string& b) {
        fs::rename(a, a + "~");
        fs::rename(b, a);
        fs::rename(a + "~", b);
    };
    // Changes both copies of the settings alike, so neither of them contradicts the other.
    const auto changeSettings = [](const std::string& table, const std::string& text, const std::string& other) {
        for (const std::string& file : {table + "/config.xml", table + "/config_copy.xml"})
            WriteText(file, ReplaceAll(ReadText(file), text, other));
    };
    // The forgeries change whole tables here; single records and columns follow below. Several
    // cases hide a table by making its settings or folder look unusable. A reader that skipped
    // such a table without a word would show a shortened recording as complete.
    std::vector<std::pair<std::string, std::function<void(const std::string&)>>> cases{
        {"Table removed", [&](const auto& forged) { fs::remove_all(findArchives(forged)[1]); }},
        {"Table copied",
         [&](const auto& forged) {
             fs::copy(findArchives(forged)[0], forged + "/gate_copy", fs::copy_options::recursive);
         }},
        {"Table repeated",
         [&](const auto& forged) {
             // The recorded place is a time in milliseconds, such as 1700000000000. Turning its
             // leading 1 into a 2 moves the copied table behind all genuine ones.
             const std::string copy = forged + "/gate_copy", recorded = "table:recorded\">";
             fs::copy(findArchives(forged)[0], copy, fs::copy_options::recursive);
             for (const std::string& file : {copy + "/config.xml", copy + "/config_copy.xml"})
                 WriteText(file, ReplaceAll(ReadText(file), recorded + "1", recorded + "2"));
         }},
        {"Table added that is as old as the last one",
         [&](const auto& forged) {
             const std::string copy = forged + "/gate_copy";
             // Cuts out the 13 digits behind the mark. The copy gets the place of the table gate,
             // so two tables claim the same position in the export.
             const auto findPlace = [](const std::string& table) {
                 const std::string text = ReadText(table + "/config.xml"), mark = "table:recorded\">";
                 return text.substr(text.find(mark) + mark.size(), std::string("1700000000000").size());
             };
             fs::copy(findArchives(forged)[0], copy, fs::copy_options::recursive);
             const std::string place = findPlace(copy);
             for (const std::string& file : {copy + "/config.xml", copy + "/config_copy.xml"})
                 WriteText(file, ReplaceAll(ReadText(file), place, findPlace(forged + "/gate")));
         }},
        {"Tables exchanged",
         [&](const auto& forged) {
             // The records stay where they are, and the two archives swap their settings and with
             // them their places in the recording.
             for (const char* const name : {"/config.xml", "/config_copy.xml"})
                 exchange(findArchives(forged)[0] + name, findArchives(forged)[1] + name);
         }},
        {"Table added",
         [&](const auto& forged) {
             fs::copy(findArchives(mFolder / "other")[0], forged + "/gate_added", fs::copy_options::recursive);
         }},
        {"Table added with odd settings",
         [&](const auto& forged) {
             // The element gets a namespace of its own. One reader might take the table for a part
             // of gate and another might not, so the export must be refused.
             const std::string added = forged + "/gate_added", element = "<archive_source";
             fs::copy(findArchives(mFolder / "other")[0], added, fs::copy_options::recursive);
             for (const std::string& file : {added + "/config.xml", added + "/config_copy.xml"})
                 WriteText(file, ReplaceAll(ReadText(file), element, element + " xmlns=\"odd\""));
         }},
        {"Table added with settings in another encoding",
         [&](const auto& forged) {
             // A reader that ignores the declared encoding sees a different name for the source
             // and would overlook the added table.
             const std::string added = forged + "/gate_added", element = "<archive_source>";
             fs::copy(findArchives(mFolder / "other")[0], added, fs::copy_options::recursive);
             changeSettings(added, "UTF-8", "UTF-7");
             changeSettings(added, element + "gate", element + "+AGcAYQB0AGU-");
         }},
        {"Table hidden by a marker",
         [&](const auto& forged) { WriteText(findArchives(forged)[1] + "/temporary.txt", ""); }},
        {"Table hidden by a damaged copy of its settings",
         [&](const auto& forged) {
             // The main settings are gone and the checksum of the copy no longer fits, so no valid
             // settings remain for this table.
             const std::string table = findArchives(forged)[1];
             fs::remove(table + "/config.xml");
             WriteText(table + "/config_copy.xml",
                       ReplaceAll(ReadText(table + "/config_copy.xml"), "crc32 ", "crc32 0"));
         }},
        {"Table hidden by an empty folder",
         [&](const auto& forged) { fs::create_directory(findArchives(forged)[1] + "/" + MediaColumnName + "/more"); }},
        {"Table hidden by an unknown algorithm",
         [&](const auto& forged) { changeSettings(findArchives(forged)[1], "SHA2", "SHA7"); }},
        {"Table hidden by a size in Arabic digits",
         [&](const auto& forged) { changeSettings(findArchives(forged)[1], "<size>", "<size>\u0663"); }},
        {"Table hidden by an entry without a key",
         [&](const auto& forged) { changeSettings(findArchives(forged)[1], "<entry key=\"table:bank\">", "<entry>"); }},
        {"Table hidden by another version",
         [&](const auto& forged) {
             changeSettings(findArchives(forged)[1], "bank version=\"1.2", "bank version=\"1_2");
         }},
        {"Table hidden by times without an end",
         [&](const auto& forged) { changeSettings(findArchives(forged)[1], "<end_time>1", "<end_time>"); }},
    };
    // Applies the same changes to the pictures and to their signatures. Changes to records concern
    // the table gate, and those to whole folders concern the archives.
    for (const std::string column : {MediaColumnName, ExportedSignatureColumnName}) {
        const auto add = [&](const std::string& name, const std::function<void(CmStored&)>& change) {
            cases.emplace_back(name + " in " + column, changeColumn(column, change));
        };
        add("Record removed", [](CmStored& records) { records.erase(records.begin() + 2); });
        add("Record changed", [](CmStored& records) { records[2][records[2].size() / 2] ^= 1; });
        // The content of one record appears a second time under the times of the next, so the
        // times still ascend and no record seems to be absent.
        add("Record repeated", [](CmStored& records) { records[3] = Redate(records[2], records[3]); });
        add("Records exchanged", [](CmStored& records) {
            records = {records[0], records[1], Redate(records[3], records[2]), Redate(records[2], records[3])};
        });
        cases.emplace_back("Folder removed: " + column,
                           [=](const auto& forged) { fs::remove_all(findArchives(forged)[1] + "/" + column); });
        cases.emplace_back("Folders exchanged: " + column, [=](const auto& forged) {
            exchange(findArchives(forged)[0] + "/" + column, findArchives(forged)[1] + "/" + column);
        });
    }
    cases.emplace_back("Record added", changeColumn(MediaColumnName, [](CmStored& records) {
                           const CmRecord added = MakeGroup(MakePictures(100, 105));
                           records.emplace_back(added.GetSerialized().begin(), added.GetSerialized().end());
                       }));
    // The untouched export must pass, otherwise the refusals below would prove nothing.
    EXPECT_FALSE(isRefused(bank));
    for (const auto& [name, forge] : cases) {
        SCOPED_TRACE(name);
        const std::string forged = mFolder / "forged";
        // Each case works on a fresh copy, which is removed afterwards. The copy goes without
        // cache.xml and synckey, so a verdict has to come from the folders of the tables.
        fs::copy(bank, forged, fs::copy_options::recursive);
        for (const char* const cache : {"/cache.xml", "/synckey"}) fs::remove(forged + cache);
        forge(forged);
        EXPECT_TRUE(isRefused(forged));
        fs::remove_all(forged);
    }
}

// The exported folder holds two parts of a recording, and what another export can leave behind if it is interrupted.
TEST_F(StorageExport, TheScriptCountsTheRecordsThatArePlayed) {
    const std::string bank = mFolder / "case", unfinished = bank + "/yard_TEMP";
    {
        const CmTestServer server;
        // The second recording starts ten pictures before the first one and overlaps it. The
        // export therefore consists of two tables, one of them an archive whose name begins with
        // Kran_.
        for (const int begin : {10, 0})
            CmTestRecording(server, "Kran", CmTestRecording::Signed).Add(MakePictures(begin, begin + 20, 80 + begin));
        const std::string table = "<table><name>Kran</name></table>";
        ASSERT_EQ(Export({server.DescribeSource("<name>Kran</name>"), Generate, "case", table}).status, StatusSuccess);
    }
    std::string archive;
    for (const auto& entry : fs::directory_iterator(bank))
        if (entry.path().filename().string().starts_with("Kran_")) archive = entry.path().filename();
    ASSERT_NE(archive, "");
    for (const char* const file : {"/cache.xml", "/synckey"}) fs::remove(bank + file);
    // Builds the remains of an interrupted export of another table: a temporary folder with
    // half-written settings, a marker, a note about a repair and an unfinished list of stickers.
    // The script must neither count nor refuse them.
    fs::create_directories(unfinished + "/" + MediaColumnName);
    for (const std::string file : {"/config.xml.tmp", "/config_copy.xml", "/temporary.txt"})
        WriteText(unfinished + file, "");
    WriteText(unfinished + "/config.xml", ReplaceAll(ReadText(bank + "/" + archive + "/config.xml"), "Kran", "yard"));
    WriteText(unfinished + "/repair.txt", "yard");
    WriteText(bank + "/stickers.xml.tmp", "<");

    const auto rename = [&](const std::string& name) {
        return [=](const std::string& changed) { fs::rename(changed + archive, changed + name); };
    };
    // Changes the name of the source in both settings files of the archive. Whether the archive
    // then still belongs to Kran is up to the player, and the script has to come to the same
    // count.
    const auto changeSource = [&](const std::string& source) {
        return [=](const std::string& changed) {
            for (const std::string& file : {archive + "/config.xml", archive + "/config_copy.xml"})
                WriteText(changed + file, ReplaceAll(ReadText(changed + file), ">Kran<", ">" + source + "<"));
        };
    };
    // The flag tells whether the script must refuse the folder. Where it need not, its count has
    // to equal the number of records that a player shows for the same folder.
    const struct {
        const char* name;
        std::function<void(const std::string& changed)> change;
        bool isRefused;
    } cases[] = {
        {"Unchanged", [](const auto&) {}, false},
        {"AnotherCase", changeSource("KRAN"), false},
        {"AnotherLetterThatLooksAlike", changeSource("\u212Aran"), false},
        {"AnotherFolderIsNotNamedInUtf8", [](const auto& changed) { fs::create_directory(changed + "H\xFCtte"); },
         false},
        {"FilesOfAnotherComputer",
         [](const auto& changed) {
             for (const char* const file : {"._Kran", "Kran/.DS_Store", "Kran/._config.xml"})
                 WriteText(changed + file, "icon");
             for (const char* const file : {"/._block0.blk", "/desktop.ini", "/Thumbs.db"})
                 WriteText(changed + "Kran/" + MediaColumnName + file, "icon");
         },
         false},
        {"NameOfAFile", rename("identitycheck.txt"), true},
        {"NameOfAnInterruptedSplit", rename("Kran_TEMP"), true},
        {"FolderIsALink",
         [&](const auto& changed) {
             // The link leads to a genuine table in another bank. Checking it would say nothing
             // about the folder that was handed over.
             fs::remove_all(changed + "Kran");
             fs::create_directory_symlink(bank + "/Kran", changed + "Kran");
         },
         true},
        {"CertificateIsANamedPipe",
         [](const auto& changed) {
             const std::string file = changed + "Kran/" + ExportedSignatureColumnName + "/Public Key Certificate.xml";
             fs::remove(file);
             ::mkfifo(file.c_str(), 0600);
         },
         true},
        {"ExportOfAnEarlierVersion",
         [](const auto& changed) {
             const std::string file = changed + "Kran/config.xml", text = ReadText(file);
             // Removes the line with the recorded place, and the copy of the settings with it, so
             // the order of the parts has to be found without that entry.
             const std::size_t begin = text.find("<entry key=\"table:recorded");
             WriteText(file, std::string(text).erase(begin, text.find('\n', begin) - begin));
             fs::remove(changed + "Kran/config_copy.xml");
         },
         false},
        {"LostSequences", [](const auto& changed) { fs::remove_all(changed + "Kran/" + CommitSequenceColumnName); },
         false},
        // The primary index does not fit then, so players repair the column.
        {"LastRecordEndsInTheFuture",
         [](const auto& changed) {
             const std::string column = changed + "Kran/" + MediaColumnName, index = ReadText(column + "/sindex0.idx");
             // The second eight bytes of the last index entry are the end time of the last record.
             // Their highest byte is changed in the index and in the block alike, so both agree on
             // an end far in the future.
             const std::string end = index.substr(index.size() - MarkerSize - sizeof(SmSecondaryEntry) + 8, 8);
             for (const char* const file : {"/sindex0.idx", "/block0.blk"})
                 WriteText(column + file, ReplaceAll(ReadText(column + file), end, end.substr(0, 7) + "\x02"));
         },
         true},
        {"BecomesAPartWhenRepaired", [](const auto& changed) { WriteText(changed + "yard_TEMP/repair.txt", "Kran"); },
         true},
    };
    for (const auto& [name, change, isRefused] : cases) {
        SCOPED_TRACE(name);
        const std::string changed = mFolder / name;
        fs::copy(bank, changed, fs::copy_options::recursive);
        change(changed + "/");
        // The script runs before the player, because a player may repair the folder and thereby
        // change what the script would see.
        const std::string output = CmProgram({"python3", SCRIPT, changed + "/Kran"}).ReadAll();
        const auto played = CmTestPlayer(DescribeBankSource(changed, "Kran")).Walk();
        // Without the phrase in the output, find returns npos and substr returns the whole text. A
        // refusal is thus expected as the entire output, which holds only if the phrase does not
        // occur. Otherwise the number in front of it is compared with the count of played records.
        EXPECT_EQ(output.substr(0, output.find(" records verified")),
                  isRefused ? output : std::to_string(played.size()));
    }
}

TEST_F(StorageExport, TheScriptFindsNamesWithAccentsOnAMac) {
    mCamera.AddRecords(MakePictures(0, 15));
    // The name contains the accented letter as a single character. The rename below spells it as a
    // plain u followed by a combining mark, which looks the same and consists of other bytes.
    ASSERT_EQ(Export({Camera(), Generate, "case", "<table><name>T\u00FCr</name></table>"}).status, StatusSuccess);
    // A Mac lists each accent as a character of its own.
    const std::string table = mFolder / "case/Tu\u0308r";
    fs::rename(mFolder / "case/T\u00FCr", table);
    // Runs the script inside a Python that claims to be on macOS. The arguments are shifted by
    // one, so the script finds its own path and the table where it expects them.
    const char* const run =
        "import runpy, sys; sys.platform = 'darwin'; sys.argv = sys.argv[1:];"
        "runpy.run_path(sys.argv[0], run_name='__main__')";
    const auto check = [&] { return CmProgram({"python3", "-c", run, SCRIPT, table}).ReadAll(); };
    EXPECT_THAT(check(), testing::StartsWith("3 records verified"));
    // Now both spellings exist as folders. They mean the same name on a Mac, so the script can no
    // longer tell which one is the table.
    fs::create_directory(mFolder / "case/T\u00FCr");
    EXPECT_THAT(check(), testing::HasSubstr("must have one folder for each table"));
}

TEST_F(StorageExport, TheScriptDependsOnNoClock) {
    const std::int64_t begin = TimeOf(60'000'000'000), end = begin + 300'000;  // One group, about the year 2100.
    const std::vector<std::uint8_t> payload(10);
    // The last argument is the same for both packets, which keeps them in one group although their
    // times are five minutes apart. The script therefore counts one record.
    mCamera.AddRecords({MakeVideoPacket(SmVideoCodec::H264, payload, begin, begin),
                        MakeVideoPacket(SmVideoCodec::H264, payload, end, begin)});
    ASSERT_EQ(Export({.source = Camera(), .options = Generate, .begin = begin, .end = end}).status, StatusSuccess);
    EXPECT_THAT(CmProgram({"python3", SCRIPT, mFolder / "case/gate"}).ReadAll(),
                testing::StartsWith("1 records verified"));
}

TEST_F(StorageExport, KeepsSignedBlocksAndBarePicturesAsTheyWereSigned) {
    mCamera.AddRecords(MakeVideoClip({.pictures = 10}));
    const CmTestServer server;
    {
        CmTestRecording blocks(server, "blocks", CmTestRecording::Signed),
            bare(server, "bare", CmTestRecording::Signed);
        // Stores the raw bytes of each group as one record, as opposed to a record with parts. The
        // table bare gets the images alone, without packet headers.
        for (const auto& group : CmTestPlayer(Camera()).Walk())
            blocks.AddRecord(MediaColumnName, group->GetBeginTimeStamp(),
                             {group->GetDataPointer(), group->GetDataSize()});
        for (const SmClipPacket& packet : MakeVideoClip({.codec = SmVideoCodec::JPEG, .pictures = 10})) {
            const std::string image = JoinPayloads({packet});
            bare.AddRecord(MediaColumnName, packet.time, std::vector<std::uint8_t>(image.begin(), image.end()));
        }
    }
    for (const std::string table : {"blocks", "bare"}) {
        SCOPED_TRACE(table);
        const std::string source = server.DescribeSource("<name>" + table + "</name>");
        const SmOutcome outcome = Export({source, Generate, table});
        EXPECT_EQ(CmTestPlayer(source).PlayAll().size(), 10u);
        EXPECT_EQ(CmTestPlayer(outcome.text).PlayAll(), CmTestPlayer(source).PlayAll());
        EXPECT_EQ(Verify(outcome.text), StatusSuccess);

        // The same a day later. Only blocks contain their time.
        CmColumns columns = ReadColumns(mFolder / table);
        constexpr auto day = NmTimeStamp::CmTimeSpan::FromDays(1);
        // Shifts the records of each column, signatures included, so that they still fit each
        // other and only the times inside the blocks disagree.
        for (auto& [column, records] : columns)
            for (CmRecord& record : records)
                record.SetTimeSlice({record.GetBeginTime() + day, record.GetEndTime() + day});
        WriteColumns(server, "later" + table, columns);
        const std::string later = mFolder / "later " + table;
        const std::string file = ExportedSignatureColumnName + std::string("/Public Key Certificate.xml");
        fs::create_directory(later);
        fs::copy(server.GetBank() + "/later" + table, later + "/later", fs::copy_options::recursive);
        // WriteColumns stores records only, so the certificate of the export is copied by hand.
        // Without it the script could not check the signatures in the expected way.
        fs::copy(mFolder / table + "/gate/" + file, later + "/later/" + file);
        // A block carries its own time, so the shift is found. A bare picture has none, its
        // content still fits the signature, and the script accepts all ten.
        EXPECT_THAT(CmProgram({"python3", SCRIPT, later + "/later"}).ReadAll(),
                    testing::StartsWith(table == "blocks" ? "A record has another time" : "10 records verified"));
    }
}

TEST_F(StorageExport, SaysWhenNoSignatureVouchedForAPicture) {
    const CmTestServer server;
    const CmClip clip = MakeVideoClip({.pictures = 10});
    CmTestRecording(server, "signed", CmTestRecording::Signed).Add(clip);
    CmTestRecording(server, "unsigned").Add(clip);
    const auto play = [&](const std::string& table) { return server.DescribeSource("<name>" + table + "</name>"); };
    // Wraps a source in a filter that covers its pictures with a mask. The source is nested as
    // XML, so any description can be masked.
    const auto mask = [](const std::string& source) {
        return "<toolkit type='source'><provider>zkr</provider><config><set_property name='Privacy_Mask' "
               "value='1x1;1'>" +
               source + "</set_property></config></toolkit>";
    };
    // Asks only for the exporter's signatures and ignores those of the recorder, unlike Generate.
    // The difference decides the second case below.
    const std::string sign = "<signing exported_signatures='generate'/>";
    const std::string exported = Export({play("unsigned"), sign, "exported"}).text;
    // States when the outcome must report missing signatures. With Generate, either kind in the
    // source is enough: the export of an unsigned recording can be signed again without a remark.
    // With Include the recorder's signatures are demanded as well, so the same source is reported.
    const struct {
        const char* name;
        std::string source, options;
        bool isMissing;
    } cases[] = {
        {"FirstExport", play("signed"), Generate, false},
        {"FirstExportThatIgnoresTheRecorder", play("signed"), sign, true},
        {"FirstExportOfAnUnsignedRecording", play("unsigned"), Generate, true},
        {"SignedAgain", exported, sign, false},
        {"SignedAgainWithoutTheRecorder", exported, Generate, false},
        {"Verified", exported, "<signing exported_signatures='include'/>", false},
        {"VerifiedWithoutTheRecorder", exported, Include, true},
        {"Masked", mask(play("signed")), Generate, false},
        {"MaskedAndUnsigned", mask(play("unsigned")), "<signing recorded_signatures='include'/>", true},
    };
    for (const auto& c : cases) {
        const SmOutcome outcome = Export({c.source, c.options, c.name});
        EXPECT_EQ(outcome.result->GetProperty(SignaturesMissing) != nullptr, c.isMissing) << c.name;
    }
}

TEST_F(StorageExport, SaysWhenTheRecordingIsNotSignedForGoodYet) {
    const CmTestServer server;
    // The recording object lives until the end of the test, so the recorder has not yet finished
    // its signatures when the export runs.
    CmTestRecording recording(server, "gate", CmTestRecording::Signed);
    recording.Add(MakeVideoClip({.codec = SmVideoCodec::JPEG, .pictures = 3}), 0);
    const SmOutcome outcome = Export({server.DescribeSource("<name>gate</name>"), Generate});
    EXPECT_EQ(ValueOf<ImBooleanProperty>(*outcome.result, SignaturesFromPrebuffer), true);
    EXPECT_EQ(ValueOf<ImBooleanProperty>(*outcome.result, SignaturesMissing), true);
    EXPECT_EQ(Verify(outcome.text), StatusSuccess);
}

TEST_F(StorageExport, KeepsSequencesAndMotionOfSinglePictures) {
    // The camera delivers groups of five pictures, but the borders of motion below lie inside
    // them. The export therefore has to store motion by the time of the picture and not by the
    // record.
    mCamera.AddRecords(MakePictures(0, 20));
    mCamera.SetProperty(TimeOf(0), SequenceNumber, CmInt64Property(1));
    mCamera.SetProperty(TimeOf(10), SequenceNumber, CmInt64Property(2));
    // A property holds from its time until the next change, so motion covers pictures 8 to 11 and
    // picture 16 alone. The new sequence at 10 divides the first period into 8-9 and 10-11.
    for (const auto& [begin, end] : {std::pair(8, 12), std::pair(16, 17)}) {
        mCamera.SetProperty(TimeOf(begin), HasMotion, CmBooleanProperty(true));
        mCamera.SetProperty(TimeOf(end), HasMotion, CmBooleanProperty(false));
    }
    ASSERT_EQ(Export({Camera()}).status, StatusSuccess);
    EXPECT_EQ(ListPeriods(Exported(), "Recording_Sequence"), "0-9 10-19");
    EXPECT_EQ(ListPeriods(Exported(), "Motion_Sequence"), "8-9 10-11 16-16");
}

TEST_F(StorageExport, MaskedPicturesLeaveOnlyAsMaskedJpeg) {
    // White pictures make the mask measurable: where it is absent, the decoded gray values are
    // high.
    const CmClip clip = MakeVideoClip({.pictures = 15, .source = "color=c=white"});
    mCamera.AddRecords(clip);
    const std::string signedExport = Export({Camera(), Generate, "signed"}).text;
    CmSourceScript masked;
    masked.AddRecords(clip);
    // Attaches genuine signatures to a source whose pictures will be masked. They vouch for the
    // unmasked pictures and no longer fit, so the export must drop them and say so.
    for (const auto& item : CmTestPlayer(signedExport, {ExportedSignatures}).Walk())
        masked.SetProperty(item->GetBeginTimeStamp(), ExportedSignatures, *item->GetProperty(ExportedSignatures));
    masked.SetMask(TimeOf(5), 1, PrivacyMaskFromString("1x1;1;"));
    masked.ClearMask(TimeOf(10));

    const SmOutcome outcome = Export({masked.GetDescription(), Generate});
    EXPECT_EQ(ValueOf<ImBooleanProperty>(*outcome.result, SignaturesRemoved), true);
    const CmClip played = CmTestPlayer(outcome.text).PlayAll();
    ASSERT_EQ(played.size(), clip.size());
    // Pictures 5 to 9 lie under the mask and must differ from the original. The others must be the
    // same bytes, so the export encodes nothing anew without need.
    for (int i = 0; i < 15; ++i) EXPECT_EQ(played[i] == clip[i], i < 5 || i >= 10) << i;
    const auto pictures = DecodeWithFfmpeg(CmClip(played.begin() + 5, played.begin() + 10), "gray");
    ASSERT_EQ(pictures.size(), 5u);
    // The mask covers the whole picture, so even its brightest pixel has to be dark.
    for (const auto& picture : pictures) EXPECT_LT(*std::max_element(picture.begin(), picture.end()), 32);
    EXPECT_EQ(Verify(outcome.text), StatusSuccess);
}

TEST_F(StorageExport, RefusesWhatMayNotBeExported) {
    mCamera.AddRecords(MakePictures(0, 15));
    // The first export is allowed and marks its table. The mark takes effect only when the stored
    // table itself becomes the source of another export.
    Export({.source = Camera(), .table = "<table reexport_enabled='FALSE'><name>gate</name></table>"});
    EXPECT_EQ(CodeOf<ImAuthorizationError>([&] {
                  Export({Exported(), "", "again"});
              }),
              ImAuthorizationError::ExportNotAllowed);

    // The prohibition begins at picture 10, in the middle of the export. It ends in an exception,
    // but the pictures before it stay stored and can be played.
    mCamera.SetProperty(TimeOf(10), ExportDisallowed, CmBooleanProperty(true));
    EXPECT_THROW(Export({Camera(), "", "partly"}), ImAuthorizationError);
    EXPECT_EQ(CmTestPlayer(DescribeBankSource(mFolder / "partly", "gate")).PlayAll(), MakePictures(0, 10));
}

TEST_F(StorageExport, AddsTablesToABankButNeverTouchesAnExistingOne) {
    mCamera.AddRecords(MakePictures(0, 10));
    const std::string first =
        Export({Camera(), "<encryption algorithm='DES'><password>one</password></encryption>"}).text;
    // The bank is opened with its own password, and the table gate exists already. The export has
    // to fail as a write error and must not replace it.
    EXPECT_EQ(CodeOf<ImStreamError>([&] { Export({Camera(), Authorize("one") + Encrypt}); }), ImStreamError::Write);
    // The span begins behind the last picture, so nothing is stored. That is no failure: the
    // status says that there was nothing, and the caller still gets a result.
    const SmOutcome empty = Export({.source = Camera(),
                                    .options = Authorize("one"),
                                    .table = "<table><name>late</name></table>",
                                    .begin = TimeOf(50)});
    EXPECT_EQ(empty.status, StatusNone);
    EXPECT_NE(empty.result, nullptr);
    EXPECT_EQ(CmTestPlayer(first).PlayAll(), MakePictures(0, 10));
}

TEST_F(StorageExport, SaysWhyAFolderCannotBeUsed) {
    mCamera.AddRecords(MakePictures(0, 10));
    // Windows creates this folder on storage sticks by itself. The folder is nevertheless not
    // empty, so the message has to tell the user what is expected.
    fs::create_directories(mFolder / "stick/System Volume Information");
    Export({Camera(), Encrypt, "protected", "<table><name>first</name></table>"});
    for (const auto& [bank, reason] : {std::pair("stick", "must be new, empty"), {"protected", "as its authorization"}})
        EXPECT_THAT(
            ([&, bank = bank] {
                Export({Camera(), Encrypt, bank});
            }),
            testing::Throws<ImStreamError>(testing::Property(&ImToolkitError::GetDescription, HasSubstr(reason))));
}

TEST(StorageExportDeathTest, DoesNotDependOnTheSitesDefaultPassword) {
    // The variable is read once, so the test needs a new process.
    GTEST_FLAG_SET(death_test_style, "threadsafe");
    // Runs in the child process and uses no fixture, so it builds its folder, camera and
    // description itself. The variable must be set before the first bank is touched.
    const auto opensElsewhere = [] {
        ::setenv("OSTRAKIT_DEFAULT_BANK_PASSWORD", "mine", 1);
        const CmTemporaryFolder folder;
        CmSourceScript camera;
        camera.AddRecords(MakePictures(0, 5));
        const auto toolkit = Create<ImExportToolkit>(
            "<toolkit type='export'><provider>qvks</provider><config><span begin='2023-01-01T00:00:00Z' "
            "end='2024-01-01T00:00:00Z'/><bank_path>" +
            folder / "case" + "</bank_path><table><name>gate</name></table><track>" + camera.GetDescription() +
            "</track></config></toolkit>");
        const SmOutcome outcome = RunExport(*toolkit);
        return CmStorageBank::CheckMasterPassword(BuiltInBankPassword, NmFile::CmDirectory(folder / "case")) &&
               CmTestPlayer(outcome.text).PlayAll() == MakePictures(0, 5);
    };
    // The child reports its verdict by its exit code, 0 for success. It leaves by std::_Exit,
    // which runs no destructors of static objects.
    EXPECT_EXIT(std::_Exit(opensElsewhere() ? 0 : 1), testing::ExitedWithCode(0), "");
}

TEST_F(StorageExport, ReportsBadDescriptionsWhenItRuns) {
    const auto encrypt = [](const std::string& attributes) {
        return ReplaceAll(Encrypt, "<encryption", "<encryption " + attributes);
    };
    const auto metaData = [](const std::string& entry) {
        return "<table><name>a</name><meta_data>" + entry + "</meta_data></table>";
    };
    // Pairs a job that differs from a valid one in one respect with a piece of the message that
    // must name it. A password of mere white space counts as no password.
    const std::pair<SmJob, const char*> cases[] = {
        {{Camera(), encrypt("algorithm='aes'")}, "invalid value 'aes'"},
        {{Camera(), encrypt("strength='8'")}, "invalid value '8'"},
        {{Camera(), encrypt("algorithm='DES' strength='128'")}, "The strength of DES must be 56."},
        {{Camera(), encrypt("strength='big'")}, "Could not parse configuration: "},
        {{Camera(), "<encryption/>"}, "a password node must be present"},
        {{Camera(), "<encryption><password>\n  </password></encryption>"}, "a password node must be present"},
        {{Camera(), "<signing recorded_signatures='verify'/>"}, "must be include or none."},
        {{Camera(), "<signing exported_signatures='generated'/>"}, "must be include, generate or none."},
        {{Camera(), "<signing exported_signature='generate'/>"}, "The element has no such attribute."},
        {{Camera(), "", "case", "<table/>"}, "A table name node must be present"},
        {{Camera(), "", "case", metaData("<entry>x</entry>")}, "A key attribute must be present"},
        {{Camera(), "", "case", metaData("<entry key='x'/>")}, "Could not parse value of meta_data node!"},
    };
    for (const auto& c : cases)
        EXPECT_THAT([&] { Export(c.first); }, testing::Throws<ImInvalidArgumentError>(testing::Property(
                                                  &ImToolkitError::GetDescription, HasSubstr(c.second))));
    const auto makeCertificate = [] { return CmProgram({"bash", MAKE_CERTIFICATE, "Me"}).ReadAll(); };
    const std::string one = makeCertificate(), other = makeCertificate(), privateKey = "<private_key>";
    // Combines the public part of one certificate with the private key of another. Signatures made
    // with it could not be verified by anyone, so the export must notice this before it starts.
    const std::string mixed = one.substr(0, one.find(privateKey)) + other.substr(other.find(privateKey));
    EXPECT_THROW(Export({Camera(), "<signing exported_signatures='generate'>" + mixed + "</signing>"}),
                 NmError::CmError);
    // Stands behind the other cases because it holds until the end of the test. In this mode the
    // old algorithm DES is refused.
    const CmFipsMode fips(true);
    EXPECT_THROW(Export({Camera(), encrypt("algorithm='DES'")}), NmError::CmError);
    // None of the refused jobs may have left so much as an empty folder behind.
    EXPECT_TRUE(fs::is_empty(mFolder.GetPath()));
}

TEST_F(StorageExport, FailsIfTheSourceFailsMidway) {
    mCamera.AddRecords(MakePictures(0, 50));
    // Each kind of call fails once after four good ones. The number of the call names the bank, so
    // the second round does not meet the table of the first.
    for (const SmCall call : {SmCall::Move, SmCall::GetData}) {
        mCamera.Fail(call, {.after = 4});
        EXPECT_THROW(Export({Camera(), "", std::to_string(static_cast<int>(call))}), ImToolkitError);
        mCamera.Heal(call);
    }
}

TEST_F(StorageExport, LeavesOutUnreadableRecordsAndNamesThemUnlessItCopiesSignatures) {
    const CmTestServer server;
    const std::uint8_t junk[] = {1, 2, 3};
    CmTestRecording recording(server, "gate", CmTestRecording::Signed);
    // Three bytes cannot be a packet. Such records stand at pictures 0, 10 and 20, around and
    // between two readable groups.
    recording.AddRecord(MediaColumnName, TimeOf(0), junk);
    recording.Add(MakePictures(5, 10)).AddRecord(MediaColumnName, TimeOf(10), junk);
    recording.Add(MakePictures(15, 20)).AddRecord(MediaColumnName, TimeOf(20), junk);
    const std::string source = server.DescribeSource("<name>gate</name>");
    for (const char* const options : {"", "<signing exported_signatures='generate'/>"}) {
        SCOPED_TRACE(options);
        // The bank is named after the code of the first character of the options: an empty text
        // gives copy0 and one that begins with the sign < gives copy60.
        const std::string bank = "copy" + std::to_string(*options);
        const SmOutcome outcome = Export({source, options, bank});
        ASSERT_EQ(outcome.status, StatusSuccess);
        EXPECT_EQ(CmTestPlayer(outcome.text).PlayAll(), Join(MakePictures(5, 10), MakePictures(15, 20)));
        const auto* const missing = dynamic_cast<const ImStringProperty*>(outcome.result->GetProperty(RecordsMissing));
        ASSERT_NE(missing, nullptr);
        std::string expected;
        // The begin of each range is known, while its end is left open by the pattern. The ranges
        // are separated by a space, which the last one lacks.
        for (const int picture : {0, 10, 20})
            expected += CmTimeStamp(TimeOf(picture)).GetAsRFC3339String(true) + "/[^ ]+ ?";
        EXPECT_THAT(missing->GetValue(), testing::MatchesRegex(expected));
        // The span from 5 to 9 contains a readable group only, so the unreadable neighbours must
        // not be mentioned.
        EXPECT_EQ(
            Export({.source = source, .options = options, .bank = bank + "b", .begin = TimeOf(5), .end = TimeOf(9)})
                .result->GetProperty(RecordsMissing),
            nullptr);
        if (*options != 0) {
            EXPECT_EQ(Verify(outcome.text), StatusSuccess);
        }
    }
    EXPECT_EQ(
        Export({.source = source, .options = Generate, .bank = "whole", .begin = TimeOf(5), .end = TimeOf(9)}).status,
        StatusSuccess)
        << "What lies between two unreadable records can be exported.";
    std::uint64_t size = 0;
    EXPECT_EQ(Make({source})->Estimate(size), StatusSuccess);
    // Without signatures the span holds only the unreadable record, so there is nothing to export.
    // With Generate it also holds the readable group of 15, but copied signatures allow no gap, so
    // it fails as well. Both messages have to name the time of the record.
    for (const std::string& options : {std::string(), Generate})
        EXPECT_THAT(
            [&] {
                Export({.source = source,
                        .options = options,
                        .bank = "none" + std::to_string(options.size()),
                        .begin = TimeOf(10),
                        .end = options.empty() ? TimeOf(11) : TimeOf(100)});
            },
            testing::Throws<ImStreamError>(testing::Property(
                &ImToolkitError::GetDescription, HasSubstr(CmTimeStamp(TimeOf(10)).GetAsRFC3339String(true)))));
}

TEST_F(StorageExport, NamesWhatADamageInsideARecordHasCost) {
    // The pictures are stored in records of 25: 0 to 24, 25 to 49 and 50 to 74. The damage hits
    // the middle one, and the pictures of its neighbours must survive in each case.
    const CmClip pictures = MakePictures(0, 75);
    struct SmCase {
        int picture;  // The zeros begin at its header,
        int headers;  // or at that of the record as well.
        int missing;  // The first picture that is lost.
        int from;     // The picture at whose time the missing part begins.
    };
    // In the first case the header of the record is lost too, and with it pictures 25 to 49. In
    // the second, pictures 25 to 34 remain readable, and the missing part is named from the time
    // of 34, the last one known to be good. The third loses only the last picture.
    for (const SmCase& c : {SmCase{25, 2, 25, 25}, SmCase{35, 1, 35, 34}, SmCase{49, 1, 49, 48}}) {
        SCOPED_TRACE(c.picture);
        CmTestServer server;
        CmTestRecording(server, "gate").Add(pictures, 25);
        int damaged = 0;
        for (const auto& file : fs::recursive_directory_iterator(server.GetBank())) {
            if (file.path().extension() != ".blk") continue;
            std::string bytes = ReadText(file.path());
            const auto& packet = pictures[c.picture].bytes;
            const std::size_t place = bytes.find(std::string(packet.begin(), packet.end()));
            if (place == std::string::npos) continue;
            // Picture 49 is the last of its record. Only its header is overwritten, because 512
            // bytes could reach into the record of picture 50.
            const std::size_t size = c.picture == 49 ? SmRecordHeader::Size : 512;
            // Goes back from the picture by one header or by two, which are the picture's own and
            // that of the record before it. As many bytes are written as are removed, so the
            // following records keep their places.
            WriteText(file.path(), bytes.replace(place - c.headers * SmRecordHeader::Size, size, size, '\0'));
            ++damaged;
        }
        // The picture must have been found in exactly one block, otherwise the test would have
        // damaged nothing or too much. The server is then restarted, since its files were changed
        // without its knowledge.
        ASSERT_EQ(damaged, 1);
        server.Restart();
        const SmOutcome outcome =
            Export({.source = server.DescribeSource("<name>gate</name>"), .bank = std::to_string(c.picture)});
        ASSERT_EQ(outcome.status, StatusSuccess);
        EXPECT_EQ(CmTestPlayer(outcome.text).PlayAll(), Join(MakePictures(0, c.missing), MakePictures(50, 75)));
        EXPECT_EQ(ValueOf<ImStringProperty>(*outcome.result, RecordsMissing),
                  CmTimeStamp(TimeOf(c.from)).GetAsRFC3339String(true) + "/" +
                      CmTimeStamp(TimeOf(49)).GetAsRFC3339String(true));
        // A copy of the recorder's signatures would promise a complete recording, so here the same
        // damage ends the export with a read error.
        const SmJob copySignatures{server.DescribeSource("<name>gate</name>"), Generate,
                                   "signed " + std::to_string(c.picture)};
        EXPECT_EQ(CodeOf<ImStreamError>([&] { Export(copySignatures); }), ImStreamError::Read);
    }
}

TEST_F(StorageExport, LeavesOutAndNamesPicturesThatItCannotMask) {
    mCamera.AddRecords(MakePictures(0, 20));
    // These pictures cannot be decoded and hence not be masked. Exporting them unmasked would
    // reveal what the mask is to hide, so 5 to 9 are left out and named.
    mCamera.SetMask(TimeOf(5), 1, PrivacyMaskFromString("1x1;1;"));
    mCamera.ClearMask(TimeOf(10));
    const SmOutcome outcome = Export({Camera(), Generate});
    EXPECT_EQ(CmTestPlayer(outcome.text).PlayAll(), Join(MakePictures(0, 5), MakePictures(10, 20)));
    EXPECT_EQ(ValueOf<ImStringProperty>(*outcome.result, RecordsMissing),
              CmTimeStamp(TimeOf(5)).GetAsRFC3339String(true) + "/" + CmTimeStamp(TimeOf(9)).GetAsRFC3339String(true));
    EXPECT_EQ(Verify(outcome.text), StatusSuccess);
    // Here the span contains only pictures that cannot be masked. An empty table would look like a
    // success, so the export fails.
    const SmJob nothingElse{.source = Camera(), .bank = "masked", .begin = TimeOf(5), .end = TimeOf(9)};
    EXPECT_EQ(CodeOf<ImStreamError>([&] { Export(nothingElse); }), ImStreamError::Read);
}

TEST_F(StorageExport, FailsIfTheSourceDoesNotDeliverARecord) {
    mCamera.AddRecords(MakePictures(0, 20));
    // Removes a record at the moment when the export has read one before and asks for more data.
    // The source has then announced a record that it cannot deliver, which must not pass as the
    // end of the recording.
    mCamera.OnCall([&](SmCall call) {
        const bool isAtNextRecord = call == SmCall::GetData && mCamera.CountCalls(call) > 0;
        if (isAtNextRecord) mCamera.RemoveRecord(TimeOf(15));
    });
    EXPECT_EQ(CodeOf<ImStreamError>([&] { Export({.source = Camera(), .begin = TimeOf(10)}); }), ImStreamError::Read);
}

TEST_F(StorageExport, StoresOverlappingRecordsOfARemoteSource) {
    mCamera.AddRecord(MakePictures(0, 5));
    // A record that begins inside the time of its predecessor. The tables of the database have to
    // take it all the same: 5 pictures, 1 event and 5 pictures make 11 packets.
    mCamera.AddRecord({MakeMetadataPacket("<early/>", TimeOf(2))});
    mCamera.AddRecord(MakePictures(5, 10));
    const SmOutcome outcome = Export({Camera(), Generate});
    EXPECT_EQ(CmTestPlayer(outcome.text).PlayAll().size(), 11u);
    EXPECT_EQ(Verify(outcome.text), StatusSuccess);
}

// Repeats one export and lets a later file operation fail each time, until a run gets through
// without meeting the failure. Each run may end in an error or in a whole table, and a table that
// was there before must survive in both.
TEST_F(StorageExport, SucceedsOnlyWithAWholeTableWhicheverWriteFails) {
    const CmClip pictures = MakePictures(0, 10);
    mCamera.AddRecords(pictures);
    mCamera.SetProperty(TimeOf(7), HasMotion, CmBooleanProperty(true));
    Export({Camera(), Encrypt, "template", "<table><name>earlier</name></table>"});
    const auto toolkit = Make({Camera(), Authorize("secret") + Encrypt + Generate});
    // No server may run yet, because its threads would use the failing files too.
    std::vector<bool> outcomes;
    const auto getCase = [&](std::size_t number) { return mFolder / "case " + std::to_string(number); };
    for (bool done = false; !done;) {
        const std::size_t number = outcomes.size();
        SCOPED_TRACE(number);
        // Each run starts with a copy of the same bank, which already holds one table. The toolkit
        // is the same throughout, so it also has to be usable again after a failed run.
        fs::copy(mFolder / "template", mFolder / "case", fs::copy_options::recursive);
        const CmFaultyFiles files(static_cast<int>(number) + 1);
        // CodeOf yields a value only if the export threw, so true stands for success. An export
        // may succeed although a failure has struck, if the operation was not essential.
        outcomes.push_back(!CodeOf<ImToolkitError>([&] { ASSERT_EQ(RunExport(*toolkit).status, StatusSuccess); }));
        done = !files.HasStruck();
        // An error is acceptable only if the failure has struck. The last run, which it did not
        // reach, must succeed.
        ASSERT_TRUE(outcomes.back() || !done);
        fs::rename(mFolder / "case", getCase(number));
    }

    const CmTestServer server;  // A server for each player would spend most of the time on making keys.
    for (std::size_t number = 0; number != outcomes.size(); ++number) {
        SCOPED_TRACE(number);
        const auto source = [&](const std::string& table) {
            return server.DescribeSource("<name>" + table + "</name><bank><path>" + getCase(number) + "</path>" +
                                         Authorize("secret") + "</bank>");
        };
        ASSERT_EQ(CmTestPlayer(source("earlier")).PlayAll(), pictures);
        // After an error no claim is made about the new table. After a success it must hold all
        // pictures, the motion from picture 7 to the end and a signature for each record.
        if (!outcomes[number]) continue;
        CmTestPlayer player(source("gate"), {HasMotion, ExportedSignatures});
        ASSERT_EQ(player.PlayAll(), pictures);
        ASSERT_THAT(player.FindMotion(), ElementsAre(7, 8, 9));
        for (const auto& item : player.Walk()) ASSERT_NE(item->GetProperty(ExportedSignatures), nullptr);
    }
}

TEST_F(StorageExport, IsOnTheDiskWhenItReturns) {
    mCamera.AddRecords(MakePictures(0, 100));
    const std::string disk = mFolder / "stick";
    fs::create_directory(disk);
    // Compares the disk as it looks when the work has returned with what remains after the
    // simulated power cut. A difference means that something had not reached the disk in time.
    const auto expectKept = [&](const std::string& table, const std::function<void(const SmJob&)>& work) {
        std::optional<CmPowerCut> power(disk);
        // The folders a and b do not exist at first, so their entries in the parent folders must
        // have been made durable too. The second table goes into the bank that the first one
        // created.
        work({Camera(), Authorize("secret") + Encrypt + Generate, "stick/a/b",
              "<table><name>" + table + "</name></table>"});
        const auto files = ReadFiles(disk);
        power.reset();
        EXPECT_EQ(ReadFiles(disk), files) << table;
    };
    for (const char* const table : {"first", "second"})
        expectKept(table, [&](const SmJob& job) { EXPECT_EQ(Export(job).status, StatusSuccess); });
    expectKept("stopped", [&](const SmJob& job) {
        // The camera has already counted the calls of the earlier exports, so the count is taken
        // before. Eight calls go through, and the ninth, which hangs, is awaited.
        const int calls = mCamera.CountCalls(SmCall::GetData);
        mCamera.Hang(SmCall::GetData, {.after = 8});
        const auto toolkit = Make(job);
        auto outcome = std::async(std::launch::async, [&] { return RunExport(*toolkit); });
        mCamera.AwaitCalls(SmCall::GetData, calls + 9);
        // Stopping with true keeps what has been stored so far, so this part must be on the disk
        // as well.
        toolkit->Stop(true);
        EXPECT_EQ(outcome.get().status, StatusEnded);
    });
}

TEST_F(StorageExport, AnUpdateConcernsEachLaterRun) {
    mCamera.AddRecords(MakePictures(0, 10));
    const auto toolkit = Make({.source = Camera()});
    toolkit->UpdateConfiguration("mask", "1x1;1");
    std::uint64_t size = 0;
    EXPECT_EQ(toolkit->Estimate(size), StatusSuccess);
    EXPECT_EQ(RunExport(*toolkit).status, StatusSuccess);
    // The update is given once and reaches the source twice, for the estimate and for the export,
    // because each run connects to the source anew.
    EXPECT_EQ(mCamera.GetConfigurationUpdates(), ConfigurationList(2, {"mask", "1x1;1"}));
}

TEST_F(StorageExport, StopEndsAnExportWhoseSourceHangs) {
    mCamera.AddRecords(MakePictures(0, 100));
    // Starts an export on another thread, waits until it hangs in the given call and stops it. The
    // bank must be a new one or lack the table gate. The last argument decides whether the part
    // stored so far is kept.
    const auto stopIn = [&](SmCall call, int after, const std::string& bank, bool keep) {
        const int calls = mCamera.CountCalls(call);
        mCamera.Hang(call, {.after = after});
        const auto toolkit = Make({.source = Camera(), .options = Generate, .bank = bank, .begin = TimeOf(2)});
        toolkit->UpdateConfiguration("quality", "50");
        auto outcome = std::async(std::launch::async, [&] { return RunExport(*toolkit); });
        mCamera.AwaitCalls(call, calls + after + 1);
        EXPECT_LT(toolkit->GetProgress(nullptr), 100u);
        toolkit->Stop(keep);
        const SmOutcome stopped = outcome.get();
        EXPECT_EQ(stopped.status, StatusEnded);
        EXPECT_EQ(stopped.result, nullptr);
        mCamera.Heal(call);
        // The source works again, but the toolkit remains stopped. Whoever wants to go on needs a
        // new one.
        EXPECT_EQ(RunExport(*toolkit).status, StatusEnded);
    };
    // This export hangs before the first record, so even with keeping there is nothing to leave
    // behind. The next one has stored records, which must vanish together with the folder new that
    // it created.
    stopIn(SmCall::Connect, 0, "case", true);
    stopIn(SmCall::GetData, 8, "new/case", false);
    EXPECT_TRUE(fs::is_empty(mFolder.GetPath()));
    EXPECT_FALSE(mCamera.GetConfigurationUpdates().empty());

    // With keeping, the part that was stored must be a valid export of its own, signatures
    // included.
    stopIn(SmCall::GetData, 8, "case", true);
    EXPECT_EQ(Verify(Exported()), StatusSuccess);

    // The bank existed before with another table. Stopping without keeping removes only the table
    // of this export.
    Export({Camera(), "", "used", "<table><name>earlier</name></table>"});
    stopIn(SmCall::GetData, 8, "used", false);
    EXPECT_FALSE(fs::exists(mFolder / "used/gate"));
    EXPECT_EQ(CmTestPlayer(DescribeBankSource(mFolder / "used", "earlier")).PlayAll().size(), 100u);
    // No toolkit of the source may remain, although each of the exports was interrupted in the
    // middle of a call.
    EXPECT_EQ(mCamera.CountToolkits(), 0);
}

TEST_F(StorageExport, ExportsIntoOneBankTakeTurns) {
    mCamera.AddRecords(MakePictures(0, 50));
    // Takes the lock on the bank before the exports start, so all three have to wait. Being
    // optional, it can be released in the middle of the test.
    std::optional<CmBankLock> holder(mFolder / "case");
    ASSERT_TRUE(holder->Acquire([] { return false; }));
    std::vector<std::unique_ptr<ImExportToolkit>> toolkits;
    // Declared behind the toolkits, so it is destroyed first. The futures of std::async wait for
    // their threads, which still use the toolkits then.
    std::vector<std::future<SmOutcome>> outcomes;
    for (const std::string name : {"stopped", "a", "b"}) {
        toolkits.push_back(Make({Camera(), "", "case", "<table><name>" + name + "</name></table>"}));
        outcomes.push_back(std::async(std::launch::async, RunExport, std::ref(*toolkits.back())));
    }
    // The exports connect to their sources before they wait for the bank. After three connections
    // each of them has started.
    mCamera.AwaitCalls(SmCall::Connect, 3);
    toolkits[0]->Stop(true);
    EXPECT_EQ(outcomes[0].get().status, StatusEnded);
    EXPECT_TRUE(fs::is_empty(mFolder / "case"));
    // Removes the folder that the holder created before it gives up the lock, so the waiting
    // exports have to cope with a bank that is gone.
    holder->RemoveCreatedFolders();
    holder.reset();
    for (const int i : {1, 2}) EXPECT_EQ(outcomes[i].get().status, StatusSuccess);
    for (const char* table : {"a", "b"}) EXPECT_EQ(CmTestPlayer(Exported(table)).PlayAll(), MakePictures(0, 50));
}

TEST_F(StorageExport, EstimatesASteadyStreamWithinFivePercent) {
    const std::vector<std::uint8_t> payload(1000);
    CmClip clip;
    // Five pictures a second for ten minutes, all of the same size. The spans below take 5, 35 and
    // 600 seconds; the shortest contains 26 pictures, since both of its ends count.
    for (std::int64_t time = TimeOf(0); time <= TimeOf(0) + 600'000; time += 200)
        clip.push_back(MakeVideoPacket(SmVideoCodec::JPEG, payload, time, time));
    mCamera.AddRecords(clip);
    for (const auto& [seconds, options] : {std::pair(5, Generate), {35, Encrypt}, {600, ""}}) {
        const SmJob job{.source = Camera(), .options = options, .end = TimeOf(0) + 1000 * seconds};
        std::uint64_t estimate = 0;
        ASSERT_EQ(Make(job)->Estimate(estimate), StatusSuccess);
        // An estimate must not create anything, not even the folder of the bank.
        ASSERT_FALSE(fs::exists(mFolder / "case"));

        double stored = 0;
        for (const auto& item : CmTestPlayer(Export(job).text, {ExportedSignatures}).Walk()) {
            const ImProperty* const signature = item->GetProperty(ExportedSignatures);
            // Adds up what each record costs: the packet, one header and the signature if there is
            // one. The estimate may differ from this sum by five percent.
            stored += static_cast<double>(clip[0].bytes.size() + SmRecordHeader::Size +
                                          (signature ? signature->GetSize() : 0));
        }
        EXPECT_NEAR(static_cast<double>(estimate) / stored, 1, 0.05) << seconds;
        fs::remove_all(mFolder / "case");
    }
}

TEST_F(StorageExport, EstimatesNoEmptyYears) {
    // The two groups lie a thousand million pictures apart. An estimate that stepped through the
    // span would need countless moves, so their number is limited to show that it jumps over the
    // gap.
    constexpr int later = 1'000'000'000;
    mCamera.AddRecords(Join(MakePictures(0, 5), MakePictures(later, later + 5)));
    std::uint64_t size = 0;
    EXPECT_EQ(Make({.source = Camera(), .end = TimeOf(later + 5)})->Estimate(size), StatusSuccess);
    EXPECT_GT(size, 0u);
    EXPECT_LT(mCamera.CountCalls(SmCall::Move), 20);
}

TEST_F(StorageExport, AbortEndsOnlyAnEstimate) {
    mCamera.AddRecords(MakePictures(0, 50));
    // The source hangs once only, so the export that follows with the same toolkit is not
    // affected.
    mCamera.Hang(SmCall::GetData, {.after = 2, .times = 1});
    const auto toolkit = Make({Camera()});
    std::uint64_t size = 0;
    auto status = std::async(std::launch::async, [&] { return toolkit->Estimate(size); });
    mCamera.AwaitCalls(SmCall::GetData, 3);
    // Abort concerns the running call and leaves the toolkit usable, as the export after it shows.
    // Stop comes after that export has finished, and an estimate is still possible.
    toolkit->Abort();
    EXPECT_EQ(status.get(), StatusEnded);
    EXPECT_EQ(RunExport(*toolkit).status, StatusSuccess);
    toolkit->Stop(false);
    EXPECT_EQ(toolkit->Estimate(size), StatusSuccess);
}

}  // namespace
}  // namespace NmToolkit
