#include <gmock/gmock.h>

#include <future>
#include <map>

#include "Testing/Errors.h"
#include "Testing/FaultyFiles.h"
#include "Testing/FipsMode.h"
#include "Testing/OrdinaryUser.h"
#include "Testing/RecordedSource.h"
#include "Testing/ToolkitPage.h"
#include "Toolkits/Framework/Configuration/ConfigurationHelpers.h"
#include "Toolkits/Framework/Properties/Properties.h"
#include "Toolkits/Storage/Export/BankLock.h"
#include "Toolkits/Storage/Export/ExportReader.h"
#include "Toolkits/Storage/Testing/TestStorage.h"

namespace NmToolkit {
namespace {

using namespace NmDatabase;
using namespace NmTesting;
using namespace PropertyKeys;
using NmMediaProcessing::SmVideoCodec;
using testing::ElementsAre;
using testing::HasSubstr;
namespace fs = std::filesystem;

const std::string Generate = "<signing recorded_signatures='include' exported_signatures='generate'/>";
const std::string Include = "<signing recorded_signatures='include' exported_signatures='include'/>";
const std::string Encrypt = "<encryption><password>secret</password></encryption>";

std::string Authorize(const std::string& password) {
    return "<authorization method='anonymous'><password>" + password + "</password></authorization>";
}

struct SmJob {
    std::string source;
    std::string options = {};
    std::string bank = "case";
    std::string table = "<table><name>gate</name></table>";
    std::int64_t begin = TimeOf(0), end = TimeOf(100'000);
};

struct SmOutcome {
    std::uint32_t status;
    std::unique_ptr<ImData> result;
    std::string text;
};

SmOutcome RunExport(ImExportToolkit& toolkit) {
    ImData* result = nullptr;
    std::string text;
    const std::uint32_t status = toolkit.Export(result, &text);
    return {status, std::unique_ptr<ImData>(result), text};
}

std::map<std::string, std::string> ReadFiles(const std::string& folder) {
    std::map<std::string, std::string> files;
    for (const auto& entry : fs::recursive_directory_iterator(folder))
        files[entry.path()] = entry.is_regular_file() ? ReadText(entry.path()) : "";
    return files;
}

class StorageExport : public testing::Test {
protected:
    std::unique_ptr<ImExportToolkit> Make(const SmJob& job) const {
        const auto format = [](std::int64_t time) { return NmTimeStamp::CmTimeStamp(time).GetAsRFC3339String(true); };
        const std::string source = job.source.substr(job.source.find("<toolkit"));
        return Create<ImExportToolkit>("<toolkit type='export'><provider>qvks</provider><config><span begin='" +
                                       format(job.begin) + "' end='" + format(job.end) + "'/><bank_path>" +
                                       mFolder / job.bank + "</bank_path>" + job.table + job.options + "<track>" +
                                       source + "</track></config></toolkit>");
    }
    SmOutcome Export(const SmJob& job) const { return RunExport(*Make(job)); }
    std::uint32_t Verify(const std::string& source) {
        return Export({source, Include, "scratch" + std::to_string(++mScratchBanks)}).status;
    }
    std::string Exported(const std::string& table = "gate") const {
        return DescribeBankSource(mFolder / "case", table);
    }
    std::string Camera() const { return mCamera.GetDescription(); }

    CmSkippedSyncs mSkippedSyncs;
    CmTemporaryFolder mFolder;
    CmSourceScript mCamera;
    int mScratchBanks = 0;
};

TEST_F(StorageExport, ThePagesExportStandsAloneEncryptedAndSigned) {
    const CmClip pictures = Join(MakePictures(0, 20), MakePictures(100, 110));
    std::string text;
    {
        const CmTestServer server;
        CmTestRecording(server, "gate", CmTestRecording::Signed)
            .Add(MakePictures(0, 20))
            .AddMotion(TimeOf(3), TimeOf(6));
        CmTestRecording(server, "gate").Add(MakePictures(100, 110)).AddMotion(TimeOf(101), TimeOf(101) + 1);
        std::string page = Replace(ReadDescriptionFromPage("storage-export.md"), "/srv/video", mFolder.GetPath());
        const auto toolkit = Create<ImExportToolkit>(Replace(page, "begin=\"2024", "begin=\"2023"));
        const SmOutcome outcome = RunExport(*toolkit);
        ASSERT_EQ(outcome.status, StatusSuccess);
        EXPECT_EQ(outcome.result->GetProperty(SignaturesRemoved), nullptr);
        EXPECT_EQ(toolkit->GetProgress(nullptr), 100u);
        text = Replace(outcome.text, "case-17", "copy");
    }
    fs::rename(mFolder / "case-17", mFolder / "copy");
    const auto files = ReadFiles(mFolder / "copy");
    for (const auto& [name, content] : files) {
        EXPECT_THAT(content, testing::Not(testing::AnyOf(HasSubstr("secret"), HasSubstr("picture number")))) << name;
    }
    for (const std::string column : {SignatureColumnName, ExportedSignatureColumnName})
        EXPECT_THAT(ReadText(mFolder / "copy/gate/" + column + "/Public Key Certificate.xml"),
                    HasSubstr("<public_key>"));
    EXPECT_EQ(Verify(text), StatusSuccess);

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
    EXPECT_EQ(CmTestPlayer(Replace(text, "gate", "missing"))->MoveFirst(), StatusNone);
    EXPECT_THROW(CmTestPlayer(Replace(text, "secret", "wrong")), ImNotConnectedError);
    EXPECT_THROW(CmTestPlayer(DescribeBankSource(mFolder / "copy", "gate")), ImNotConnectedError);
    EXPECT_TRUE(ReadFiles(mFolder / "copy") == files);
    const std::string page = ReadDescriptionFromPage("storage.md", 2);
    EXPECT_EQ(CmTestPlayer(Replace(page, "/srv/video/case-17", mFolder / "copy")).PlayAll(), pictures);
}

TEST_F(StorageExport, SpansAndCopiesVerifyButAChangedPictureDoesNot) {
    {
        const CmTestServer server;  // The recording is long enough for several signatures.
        CmTestRecording(server, "gate", CmTestRecording::Signed).Add(MakePictures(0, 2000));
        ASSERT_EQ(Export({server.DescribeSource("<name>gate</name>"), Generate}).status, StatusSuccess);
    }
    const SmOutcome span =
        Export({.source = Exported(), .options = Include, .bank = "span", .begin = TimeOf(702), .end = TimeOf(800)});
    EXPECT_EQ(CmTestPlayer(span.text).PlayAll(), MakePictures(700, 805));
    EXPECT_EQ(Verify(span.text), StatusSuccess);

    int changed = 0;
    for (const auto& [name, content] : ReadFiles(mFolder / "span")) {
        if (content.find("number 751") == std::string::npos) continue;
        WriteText(name, Replace(content, "number 751", "number 157"));
        ++changed;
    }
    ASSERT_EQ(changed, 1);
    EXPECT_THROW(Export({span.text, "<signing recorded_signatures='include'/>", "a"}), ImSigningError);
    EXPECT_THROW(Export({span.text, "<signing exported_signatures='generate'/>", "b"}), ImSigningError);
}

TEST_F(StorageExport, KeepsASignedVideoBlockAsItWasSigned) {
    mCamera.AddRecords(MakeVideoClip({.pictures = 10}));
    const CmTestServer server;
    {
        CmTestRecording recording(server, "gate", CmTestRecording::Signed);
        for (const auto& group : CmTestPlayer(Camera()).Walk())
            recording.AddRecord(MediaColumnName, group->GetBeginTimeStamp(),
                                {group->GetDataPointer(), group->GetDataSize()});
    }
    const std::string source = server.DescribeSource("<name>gate</name>");
    const SmOutcome outcome = Export({source, Generate});
    EXPECT_EQ(CmTestPlayer(source).PlayAll().size(), 10u);
    EXPECT_EQ(CmTestPlayer(outcome.text).PlayAll(), CmTestPlayer(source).PlayAll());
    EXPECT_EQ(Verify(outcome.text), StatusSuccess);
}

TEST_F(StorageExport, SaysWhenTheRecordingIsNotSignedForGoodYet) {
    const CmTestServer server;
    CmTestRecording recording(server, "gate", CmTestRecording::Signed);
    recording.Add(MakeVideoClip({.codec = SmVideoCodec::JPEG, .pictures = 3}), 0);
    const SmOutcome outcome = Export({server.DescribeSource("<name>gate</name>"), Generate});
    EXPECT_EQ(ValueOf<ImBooleanProperty>(*outcome.result, SignaturesFromPrebuffer), true);
    EXPECT_EQ(Verify(outcome.text), StatusSuccess);
}

TEST_F(StorageExport, KeepsSequencesAndMotionOfSinglePictures) {
    mCamera.AddRecords(MakePictures(0, 20));
    mCamera.SetProperty(TimeOf(0), SequenceNumber, CmInt64Property(1));
    mCamera.SetProperty(TimeOf(10), SequenceNumber, CmInt64Property(2));
    for (const auto& [begin, end] : {std::pair(8, 12), std::pair(16, 17)}) {
        mCamera.SetProperty(TimeOf(begin), HasMotion, CmBooleanProperty(true));
        mCamera.SetProperty(TimeOf(end), HasMotion, CmBooleanProperty(false));
    }
    ASSERT_EQ(Export({Camera()}).status, StatusSuccess);
    EXPECT_EQ(ListPeriods(Exported(), "Recording_Sequence"), "0-9 10-19");
    EXPECT_EQ(ListPeriods(Exported(), "Motion_Sequence"), "8-9 10-11 16-16");
}

TEST_F(StorageExport, MaskedPicturesLeaveOnlyAsMaskedJpeg) {
    const CmClip clip = MakeVideoClip({.pictures = 15, .source = "color=c=white"});
    mCamera.AddRecords(clip);
    const std::string signedExport = Export({Camera(), Generate, "signed"}).text;
    CmSourceScript masked;
    masked.AddRecords(clip);
    for (const auto& item : CmTestPlayer(signedExport, {ExportedSignatures}).Walk())
        masked.SetProperty(item->GetBeginTimeStamp(), ExportedSignatures, *item->GetProperty(ExportedSignatures));
    masked.SetMask(TimeOf(5), 1, PrivacyMaskFromString("1x1;1;"));
    masked.ClearMask(TimeOf(10));

    const SmOutcome outcome = Export({masked.GetDescription(), Generate});
    EXPECT_EQ(ValueOf<ImBooleanProperty>(*outcome.result, SignaturesRemoved), true);
    const CmClip played = CmTestPlayer(outcome.text).PlayAll();
    ASSERT_EQ(played.size(), clip.size());
    for (int i = 0; i < 15; ++i) EXPECT_EQ(played[i] == clip[i], i < 5 || i >= 10) << i;
    const auto pictures = DecodeWithFfmpeg(CmClip(played.begin() + 5, played.begin() + 10), "gray");
    ASSERT_EQ(pictures.size(), 5u);
    for (const auto& picture : pictures) EXPECT_LT(*std::max_element(picture.begin(), picture.end()), 32);
    EXPECT_EQ(Verify(outcome.text), StatusSuccess);
}

TEST_F(StorageExport, RefusesWhatMayNotBeExported) {
    mCamera.AddRecords(MakePictures(0, 15));
    Export({.source = Camera(), .table = "<table reexport_enabled='FALSE'><name>gate</name></table>"});
    EXPECT_EQ(CodeOf<ImAuthorizationError>([&] {
                  Export({Exported(), "", "again"});
              }),
              ImAuthorizationError::ExportNotAllowed);

    mCamera.SetProperty(TimeOf(10), ExportDisallowed, CmBooleanProperty(true));
    EXPECT_THROW(Export({Camera(), "", "partly"}), ImAuthorizationError);
    EXPECT_EQ(CmTestPlayer(DescribeBankSource(mFolder / "partly", "gate")).PlayAll(), MakePictures(0, 10));
}

TEST_F(StorageExport, AddsTablesToABankButNeverTouchesAnExistingOne) {
    mCamera.AddRecords(MakePictures(0, 10));
    const std::string first =
        Export({Camera(), "<encryption algorithm='DES'><password>one</password></encryption>"}).text;
    EXPECT_EQ(CodeOf<ImStreamError>([&] { Export({Camera(), Authorize("one") + Encrypt}); }), ImStreamError::Write);
    const SmOutcome empty = Export({.source = Camera(),
                                    .options = Authorize("one"),
                                    .table = "<table><name>late</name></table>",
                                    .begin = TimeOf(50)});
    EXPECT_EQ(empty.status, StatusNone);
    EXPECT_NE(empty.result, nullptr);
    EXPECT_EQ(CmTestPlayer(first).PlayAll(), MakePictures(0, 10));
}

TEST_F(StorageExport, ReportsBadDescriptionsWhenItRuns) {
    const auto encrypt = [](const std::string& attributes) {
        return Replace(Encrypt, "<encryption", "<encryption " + attributes);
    };
    const auto metaData = [](const std::string& entry) {
        return "<table><name>a</name><meta_data>" + entry + "</meta_data></table>";
    };
    const std::pair<SmJob, const char*> cases[] = {
        {{Camera(), encrypt("algorithm='aes'")}, "invalid value 'aes'"},
        {{Camera(), encrypt("strength='7'")}, "invalid value '7'"},
        {{Camera(), encrypt("strength='big'")}, "Could not parse configuration: "},
        {{Camera(), "<encryption/>"}, "a password node must be present"},
        {{Camera(), "", "case", "<table/>"}, "A table name node must be present"},
        {{Camera(), "", "case", metaData("<entry>x</entry>")}, "A key attribute must be present"},
        {{Camera(), "", "case", metaData("<entry key='x'/>")}, "Could not parse value of meta_data node!"},
    };
    for (const auto& c : cases)
        EXPECT_THAT([&] { Export(c.first); }, testing::Throws<ImInvalidArgumentError>(testing::Property(
                                                  &ImToolkitError::GetDescription, HasSubstr(c.second))));
    const CmFipsMode fips(true);
    EXPECT_THROW(Export({Camera(), encrypt("algorithm='DES'")}), NmError::CmError);
    EXPECT_TRUE(fs::is_empty(mFolder.GetPath()));
}

TEST_F(StorageExport, FailsIfTheSourceFailsMidway) {
    mCamera.AddRecords(MakePictures(0, 50));
    for (const SmCall call : {SmCall::Move, SmCall::GetData}) {
        mCamera.Fail(call, {.after = 4});
        EXPECT_THROW(Export({Camera(), "", std::to_string(static_cast<int>(call))}), ImToolkitError);
        mCamera.Heal(call);
    }
    const CmTestServer server;
    const std::uint8_t junk[] = {1, 2, 3};
    CmTestRecording(server, "gate")
        .Add(MakePictures(0, 5))
        .AddRecord(MediaColumnName, TimeOf(5), junk)
        .Add(MakePictures(10, 15));
    EXPECT_THROW(Export({server.DescribeSource("<name>gate</name>")}), ImStreamError);
}

TEST_F(StorageExport, FailsIfTheSourceGoesBackInTime) {
    const SmRunControl control{[] { return false; }, [] { return std::nullopt; }, {}};
    mCamera.AddRecords(MakePictures(0, 5));
    CmExportSourceFactory factory;
    CmExportReader reader(factory, Camera(), control, "");
    ASSERT_TRUE(reader.Connect({}) && reader.MoveTo(TimeOf(0)) && reader.Read(TimeOf(100)));
    mCamera.RemoveRecord(TimeOf(0));
    mCamera.AddRecord({MakeMetadataPacket("<early/>", TimeOf(2))});
    EXPECT_EQ(CodeOf<ImStreamError>([&] { reader.Read(TimeOf(100)); }), ImStreamError::Read);
}

TEST_F(StorageExport, SucceedsOnlyWithAWholeTableWhicheverWriteFails) {
    const CmClip pictures = MakePictures(0, 10);
    mCamera.AddRecords(pictures);
    mCamera.SetProperty(TimeOf(7), HasMotion, CmBooleanProperty(true));
    Export({Camera(), Encrypt, "template", "<table><name>earlier</name></table>"});
    const auto toolkit = Make({Camera(), Authorize("secret") + Encrypt + Generate});
    const CmTestServer server;  // A server for each player would spend most of the time on making keys.
    const auto source = [&](const std::string& table) {
        return server.DescribeSource("<name>" + table + "</name><bank><path>" + mFolder / "case" + "</path>" +
                                     Authorize("secret") + "</bank>");
    };
    for (int failAt = 1, done = 0; !done; ++failAt) {
        SCOPED_TRACE(failAt);
        fs::remove_all(mFolder / "case");
        fs::copy(mFolder / "template", mFolder / "case", fs::copy_options::recursive);
        bool succeeded = false;
        {
            const CmFaultyFiles files(failAt);
            succeeded = !CodeOf<ImToolkitError>([&] { ASSERT_EQ(RunExport(*toolkit).status, StatusSuccess); });
            done = !files.HasStruck();
        }
        ASSERT_EQ(CmTestPlayer(source("earlier")).PlayAll(), pictures);
        ASSERT_TRUE(succeeded || !done);
        if (!succeeded) continue;
        CmTestPlayer player(source("gate"), {HasMotion, ExportedSignatures});
        ASSERT_EQ(player.PlayAll(), pictures);
        ASSERT_THAT(player.FindMotion(), ElementsAre(7, 8, 9));
        for (const auto& item : player.Walk()) ASSERT_NE(item->GetProperty(ExportedSignatures), nullptr);
    }
}

TEST_F(StorageExport, StopEndsAnExportWhoseSourceHangs) {
    mCamera.AddRecords(MakePictures(0, 100));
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
        EXPECT_EQ(RunExport(*toolkit).status, StatusEnded);
    };
    stopIn(SmCall::Connect, 0, "case", true);
    stopIn(SmCall::GetData, 8, "new/case", false);
    EXPECT_TRUE(fs::is_empty(mFolder.GetPath()));
    EXPECT_FALSE(mCamera.GetConfigurationUpdates().empty());

    stopIn(SmCall::GetData, 8, "case", true);
    EXPECT_EQ(Verify(Exported()), StatusSuccess);

    Export({Camera(), "", "used", "<table><name>earlier</name></table>"});
    stopIn(SmCall::GetData, 8, "used", false);
    EXPECT_FALSE(fs::exists(mFolder / "used/gate"));
    EXPECT_EQ(CmTestPlayer(DescribeBankSource(mFolder / "used", "earlier")).PlayAll().size(), 100u);
    EXPECT_EQ(mCamera.CountToolkits(), 0);
}

TEST_F(StorageExport, ExportsIntoOneBankTakeTurns) {
    mCamera.AddRecords(MakePictures(0, 50));
    std::optional<CmBankLock> holder(mFolder / "case");
    ASSERT_TRUE(holder->Acquire([] { return false; }));
    std::vector<std::unique_ptr<ImExportToolkit>> toolkits;
    std::vector<std::future<SmOutcome>> outcomes;
    for (const std::string name : {"stopped", "a", "b"}) {
        toolkits.push_back(Make({Camera(), "", "case", "<table><name>" + name + "</name></table>"}));
        outcomes.push_back(std::async(std::launch::async, RunExport, std::ref(*toolkits.back())));
    }
    mCamera.AwaitCalls(SmCall::Connect, 3);
    toolkits[0]->Stop(true);
    EXPECT_EQ(outcomes[0].get().status, StatusEnded);
    EXPECT_TRUE(fs::is_empty(mFolder / "case"));
    holder->RemoveCreatedFolders();
    holder.reset();
    for (const int i : {1, 2}) EXPECT_EQ(outcomes[i].get().status, StatusSuccess);
    for (const char* table : {"a", "b"}) EXPECT_EQ(CmTestPlayer(Exported(table)).PlayAll(), MakePictures(0, 50));
}

TEST_F(StorageExport, EstimatesASteadyStreamWithinFivePercent) {
    const std::vector<std::uint8_t> payload(1000);
    CmClip clip;
    for (std::int64_t time = TimeOf(0); time <= TimeOf(0) + 600'000; time += 200)
        clip.push_back(MakeVideoPacket(SmVideoCodec::JPEG, payload, time, time));
    mCamera.AddRecords(clip);
    for (const auto& [seconds, options] : {std::pair(5, Generate), {35, Encrypt}, {600, ""}}) {
        const SmJob job{.source = Camera(), .options = options, .end = TimeOf(0) + 1000 * seconds};
        std::uint64_t estimate = 0;
        ASSERT_EQ(Make(job)->Estimate(estimate), StatusSuccess);
        ASSERT_FALSE(fs::exists(mFolder / "case"));

        double stored = 0;
        for (const auto& item : CmTestPlayer(Export(job).text, {ExportedSignatures}).Walk()) {
            const ImProperty* const signature = item->GetProperty(ExportedSignatures);
            stored += static_cast<double>(clip[0].bytes.size() + SmRecordHeader::Size +
                                          (signature ? signature->GetSize() : 0));
        }
        EXPECT_NEAR(static_cast<double>(estimate) / stored, 1, 0.05) << seconds;
        fs::remove_all(mFolder / "case");
    }
}

TEST_F(StorageExport, AbortEndsOnlyAnEstimate) {
    mCamera.AddRecords(MakePictures(0, 50));
    mCamera.Hang(SmCall::GetData, {.after = 2, .times = 1});
    const auto toolkit = Make({Camera()});
    std::uint64_t size = 0;
    auto status = std::async(std::launch::async, [&] { return toolkit->Estimate(size); });
    mCamera.AwaitCalls(SmCall::GetData, 3);
    toolkit->Abort();
    EXPECT_EQ(status.get(), StatusEnded);
    EXPECT_EQ(RunExport(*toolkit).status, StatusSuccess);
    toolkit->Stop(false);
    EXPECT_EQ(toolkit->Estimate(size), StatusSuccess);
}

}  // namespace
}  // namespace NmToolkit
