// Every export has to say what it lacks: what a disk holds that is away, and what was deleted before it was read.
#include <Ostrakit/PropertyKeys.h>
#include <gmock/gmock.h>

#include <algorithm>
#include <atomic>
#include <filesystem>
#include <future>
#include <map>
#include <memory>

#include "Host.h"
#include "Testing/FaultyFiles.h"
#include "Toolkits/Export/ExportsForTests.h"
#include "Toolkits/Export/MatroskaExport/MKVExportToolkit.h"
#include "Toolkits/Export/StillImages/QVStillImageExportToolkit.h"
#include "Toolkits/Storage/Export/StorageExportToolkit.h"
#include "Toolkits/Storage/Testing/TestStorage.h"

namespace NmToolkit {
namespace {

using namespace NmTesting;

// Returns the exports of "gate", by their providers. All write into the folder.
std::map<std::string, std::unique_ptr<ImToolkit>> CreateExports(const CmTestServer& server, const std::string& folder) {
    // The providers differ in the element that names their target. The span and the track are the
    // same for all of them, so the loop below adds these.
    const std::tuple<const char*, ImToolkit* (*)(const std::string&), std::string> exports[] = {
        {"mkv", CreateMKVExportToolkit, "<file>" + folder + "/film.mkv</file>"},
        {"qvsi", CreateQVStillImageExportToolkit,
         "<codec_name>bitmap</codec_name><directory>" + folder + "/images</directory>"},
        {"qvks", CreateQVKStorageExportToolkit,
         "<bank_path>" + folder + "/bank</bank_path><table><name>gate</name></table>"}};
    std::map<std::string, std::unique_ptr<ImToolkit>> toolkits;
    // The span from 0 to twice ClipBeginTime covers everything that the tests record, because
    // their times lie at ClipBeginTime or some seconds after it.
    for (const auto& [provider, create, settings] : exports)
        toolkits[provider].reset(
            create(DescribeExport(provider, NmExamples::DescribeSpan(0, 2 * ClipBeginTime) + settings +
                                                DescribeTrack(server.DescribeSource("<name>gate</name>")))));
    return toolkits;
}

// Returns a property of the result, or an empty string.
std::string Export(ImToolkit& toolkit, const char* property) {
    // The result belongs to the caller, also if a check fails later. An export may succeed without
    // a result, and a result may lack the property. Both give an empty string, so the callers read
    // that as "nothing is missing".
    ImData* data = nullptr;
    EXPECT_EQ(dynamic_cast<ImExportToolkit&>(toolkit).Export(data, nullptr), StatusSuccess);
    const std::unique_ptr<ImData> result(data);
    return result ? ValueOf<ImStringProperty>(*result, property).value_or("") : "";
}

TEST(MissingDisk, IsNamedByEveryExport) {
    const CmTestServer server;
    CmTestRecording(server, "gate").Add(MakeVideoClip({.width = 64, .height = 48}));
    const CmTemporaryFolder folder;
    WriteText(folder / "file", "");
    const std::string disk = folder / "file/disk";  // It can't be created there.
    CmStorageConnection connection(server.GetServer());
    // The counterpart to the check below: as long as all banks are there, no export may name one.
    for (const auto& [provider, toolkit] : CreateExports(server, folder / "whole"))
        EXPECT_EQ(Export(*toolkit, PropertyKeys::BanksMissing), "") << provider;
    // This call has to succeed although the path cannot be opened, because the exports can only
    // name a bank that the server knows.
    connection.AddBank({.path = disk,
                        .alternateId = {},
                        .password = {},
                        .value = NmDatabase::SmBankValue::KeepTrying,
                        .openInBackground = true});
    // The server has moved some damaged tables there.
    const std::string moved = server.GetBank() + "_unrepairable_tables/2024-03-05_14-00-00/";
    // The first name is that of an archive of "gate", apart from the capital letter, and has to be
    // reported. "gate 2" is a table of its own, so the expected texts below do not contain it.
    for (const char* const table : {"Gate_LOCAL_2024-03-05_13-00-00", "gate 2"})
        std::filesystem::create_directories(moved + table + "/column");
    for (const auto& [provider, toolkit] : CreateExports(server, folder / "away"))
        EXPECT_THAT(Export(*toolkit, PropertyKeys::BanksMissing),
                    testing::AnyOf(disk + "\n" + moved + "Gate_LOCAL_2024-03-05_13-00-00",
                                   moved + "Gate_LOCAL_2024-03-05_13-00-00\n" + disk))
            << provider;
}

TEST(UnreadableRecords, AreNamedOnceByEveryExport) {
    constexpr int count = 150;
    const CmTestServer server;
    const std::int64_t time = ClipBeginTime + 10'000;
    const std::uint8_t junk[] = {1, 2, 3};
    CmTestRecording recording(server, "gate");
    recording.Add(MakeVideoClip({.width = 64, .height = 48}));
    // Puts 150 records that are not media at consecutive milliseconds, from 10,000 ms after the
    // first clip's begin. The next clip starts 1000 ms after the first of them, so readable video
    // lies on both sides.
    for (int i = 0; i < count; ++i) recording.AddRecord(NmDatabase::MediaColumnName, time + i, junk);
    recording.Add(MakeVideoClip({.width = 64, .height = 48, .beginTime = time + 1000}));
    const CmTemporaryFolder folder;
    auto exports = CreateExports(server, folder.GetPath());
    const std::string source = server.DescribeSource("<name>gate</name>");
    // Replaces the film by one with two tracks from the same table. Both tracks meet the same
    // unreadable records, but the film must name them once: 150 periods, not 300.
    exports["mkv"].reset(CreateMKVExportToolkit(
        DescribeExport("mkv", "<file>" + folder / "film.mkv</file>" + NmExamples::DescribeSpan(0, 2 * ClipBeginTime) +
                                  DescribeTrack(source) + DescribeTrack(source, "audio"))));
    for (const auto& [provider, toolkit] : exports) {
        const std::string missing = Export(*toolkit, PropertyKeys::RecordsMissing);
        EXPECT_THAT(missing, testing::StartsWith(NmTimeStamp::CmTimeStamp(time).GetAsRFC3339String(true))) << provider;
        // Every period has one slash between its begin and its end, so the slashes count the
        // periods.
        EXPECT_EQ(std::ranges::count(missing, '/'), count) << provider;
    }
}

// Holds the thread that reads from the archive after Hold, until Release.
class CmHeldArchive : public CmForwardingFiles {
public:
    // The name is set before the flag, because Open runs on another thread and looks at the name
    // only when it finds the flag set. So the name must not change while the archive is held.
    void Hold(const std::string& name) {
        mName = name;
        mIsHeld = true;
    }
    int Open(int folder, const char* path, int flags, mode_t mode) override {
        const std::string_view file(path);
        if (mIsHeld && file.find(mName) != file.npos && file.ends_with(".blk")) {
            Reach();
            // Blocks as long as the flag is true. If Release came first, this returns at once, so
            // no wake-up can be missed.
            mIsHeld.wait(true);
        }
        return mNext.Open(folder, path, flags, mode);
    }
    void Reach() {
        mIsReached = true;
        mIsReached.notify_all();
    }
    // The flag is not reset, so an object serves for one export. The test makes a new one for each
    // provider.
    void AwaitReader() { mIsReached.wait(false); }
    void Release() {
        mIsHeld = false;
        mIsHeld.notify_all();
    }

private:
    std::string mName;
    std::atomic<bool> mIsReached{false}, mIsHeld{false};
};

TEST(DeletedArchive, IsNamedByEveryExportThatHasNotReadIt) {
    const CmTemporaryFolder folder;
    for (const char* const provider : {"mkv", "qvsi", "qvks"}) {
        SCOPED_TRACE(provider);
        // Declared before the server, and thus destroyed after it, because the server's files are
        // opened through this object.
        CmHeldArchive held;
        const CmTestServer server;
        CmStorageConnection connection(server.GetServer());
        connection->SetStickers({});  // Nothing is deleted before.
        std::vector<std::string> archives;
        for (const int second : {0, 10, 20, 30}) {
            CmTestRecording(server, "gate")
                .Add(MakeVideoClip({.width = 64, .height = 48, .beginTime = ClipBeginTime + 1000 * second}));
            archives.push_back(connection->CreateLocalArchive("gate", {}));
        }
        const auto exports = CreateExports(server, folder / provider);
        // The export stops when it opens the second archive. By then it is past the first one and
        // has not come to the third.
        held.Hold(archives[1]);
        std::future<std::string> missing = std::async(std::launch::async, [&] {
            std::string records = Export(*exports.at(provider), PropertyKeys::RecordsMissing);
            held.Reach();  // Otherwise, the test would hang if nothing was read.
            return records;
        });
        held.AwaitReader();
        // Deletes one archive that has been read and one that has not. Only the second may be
        // reported, so the expected period begins at 20 seconds, where the third recording starts,
        // and there is no other period.
        for (const int archive : {0, 2}) connection->DeleteTable(archives[archive], NmDatabase::SmSelectTables::Table);
        held.Release();
        const std::string begin = NmTimeStamp::CmTimeStamp(ClipBeginTime + 20'000).GetAsRFC3339String(true);
        EXPECT_THAT(missing.get(),
                    testing::AllOf(testing::StartsWith(begin + "/"), testing::Not(testing::HasSubstr(" "))));
    }
}

}  // namespace
}  // namespace NmToolkit
