// The example engine as a host sees it, through CreateInstance alone: directly, and behind a server in a second
// process.
#include <ctime>
#include <optional>
#include <thread>

#include "Testing/TemporaryFolder.h"
#include "Testing/ToolkitPage.h"
#include "Toolkits/MetadataSearch/Testing/Conversations.h"
#include "Toolkits/MetadataSearch/Testing/Helpers.h"

using namespace NmToolkit;
using namespace NmTesting;
using testing::ElementsAre;

namespace {

// Takes the engine through what a host does with it: start a server, index a stream, search,
// erase, and restart on the same database. The fixture runs this once within the process and twice
// over HTTP, on frames whose contents and spacing are known, so the expected results can be
// written out in milliseconds from the first frame. StartServer has to come before Index, and
// Index before Search, because Index sets the time that Search counts from. The last test builds
// its toolkits from the descriptions on a page instead.
template <class Interface>
std::shared_ptr<Interface> Create(const std::string& description) {
    return std::dynamic_pointer_cast<Interface>(
        std::shared_ptr<ImToolkit>(CreateInstance(description.c_str()), DeleteInstance));
}

std::string Request(ImServiceToolkit& service, const std::string& request) {
    std::string response;
    service.ProcessRequest(request, response);
    return response;
}

std::string ToRFC3339(std::int64_t time) {
    const std::time_t seconds = time / 1000;
    char text[32];
    std::strftime(text, sizeof text, "%FT%T.", std::gmtime(&seconds));
    // Adding 1000 and dropping the first digit pads the milliseconds to three digits: 7 becomes
    // 1007 and then 007. So 61,007 gives 1970-01-01T00:01:01.007Z.
    return text + std::to_string(1000 + time % 1000).substr(1) + 'Z';
}

// Ten frames, 10 ms apart. Object 1 is in all of them and gains speed. Object 2 is in frames 3 to 6. Another object 1
// is in the last frame, as after a restart of the camera that has set its clock back.
void WriteFrames(const std::string& folder, bool asPayload) {
    std::filesystem::create_directory(folder);
    const auto object = [](const char* id, const char* type, int speed, bool isRed) {
        return "<tt:Object ObjectId='"s + id + "'>" + Tag("tt:Class", Tag("tt:Type", type)) +
               Tag("tt:Speed", std::to_string(speed)) + (isRed ? Tag("tt:Colour", "it's red") : "") + "</tt:Object>";
    };
    for (int frame = 0; frame < 10; ++frame) {
        // The first object is red in frames 2 to 4 and 6 to 7. The gap at frame 5 is there to
        // split its results, while object 2 is red throughout, from 3 to 6. The speed of the first
        // object equals the frame number, so a search by speed can pick out a single frame.
        const std::string objects = object("1", "Human", frame, frame >= 2 && frame != 5 && frame <= 7) +
                                    (frame >= 3 && frame <= 6 ? object("2", "Vehicle", 20, true) : "") +
                                    (frame == 9 ? object("1", "Animal", 10, false) : "");
        const std::string document = "<tt:MetadataStream xmlns:tt='http://www.onvif.org/ver10/schema'>" +
                                     Tag("tt:VideoAnalytics", Tag("tt:Frame", objects)) + "</tt:MetadataStream>";
        const std::string name = folder + '/' + std::to_string(frame);
        // As a payload, the metadata takes the place of the picture itself. Otherwise it lies in
        // an XML file of the same name beside the picture.
        WriteText(name + ".jpg", asPayload ? document : "picture");
        if (!asPayload) WriteText(name + ".xml", document);
    }
}

struct SmWay {
    const char* name;
    bool isDirect, asPayload;
};
// GoogleTest finds this function by the type of its argument, and prints the name instead of the
// bytes of the struct.
void PrintTo(const SmWay& way, std::ostream* out) { *out << way.name; }

class CmValueEngine : public testing::TestWithParam<SmWay> {
protected:
    using Settings = std::map<std::string, std::string>;

    // Can be called again after StopServer, and then serves the same values.db. The direct server
    // is kept and only started again, while the other way gets a new process and a new port. That
    // changes uri, so clients have to be created afresh.
    void StartServer() {
        std::string engine = Tag("database", folder / "values.db");
        // local-name() ignores the namespace prefix, so tt:Type is found as Type.
        for (const std::string name : {"Type", "Speed", "Colour"})
            engine += "<property name='" + name + "'>.//*[local-name()='" + name + "']</property>";
        const auto describe = [&](std::uint16_t port) {
            return Describe("<server id='s' port='" + std::to_string(port) +
                            "'><search_engine id='e' plugin='value-engine'>" + Tag("plugin_configuration", engine) +
                            "</search_engine></server>");
        };
        if (GetParam().isDirect) {
            if (!server) server = Create<ImServiceToolkit>(describe(0));
            Request(*server, "<start_server/>");
            return;
        }
        const std::string program = std::filesystem::read_symlink("/proc/self/exe").replace_filename("search-folder");
        // Another process may take the port before the server does. A server that doesn't report
        // that it is serving is therefore replaced by one with another port, up to 20 times.
        for (int attempt = 0; attempt < 20; ++attempt) {
            const std::uint16_t port = FindFreePort();
            uri = "http://127.0.0.1:" + std::to_string(port);
            WriteText(folder / "server.xml", describe(port));
            process.emplace(CmStrings{program, folder / "server.xml"});
            if (process->ReadUntil("serving\n").ends_with("serving\n")) return;
        }
        FAIL() << "The server did not start.";
    }
    void StopServer() {
        if (server) return void(Request(*server, "<stop_server/>"));
        // The end of its input tells the server process to stop. Exit code 0 is expected, and the
        // rest of its output is only read for the message if the code differs.
        process->CloseInput();
        EXPECT_EQ(process->Wait(), 0) << process->ReadAll();
    }

    // Starts the stream, reads 20 frames, stops it, and waits until all but the queued ones are in the index.
    void Index(ImLiveSourceToolkit& source) {
        source.StartLiveStream({});
        // The folder has ten frames, so 20 reads go through it twice. The searches up to 90 ms
        // thus concern the first pass, which lies before the frame awaited below.
        for (int frame = 0; frame < 20; ++frame) {
            ImData* data = nullptr;
            ASSERT_EQ(source.GetLiveData(data, -1), StatusSuccess);
            if (frame == 0) first = data->GetBeginTimeStamp();
            delete data;
        }
        source.StopLiveStream();
        const auto sixteenthFrame = Connect({{"Type", ""}});
        // Nothing announces that a frame is in the index, so this polls every 10 ms, for a minute
        // or somewhat longer. At 10 ms per frame, the sixteenth is at 150.
        for (int i = 0; i < 6000 && Search(*sixteenthFrame, 1, 150, 150).empty(); ++i)
            std::this_thread::sleep_for(std::chrono::milliseconds(10));
        ASSERT_THAT(Search(*sixteenthFrame, 1, 150, 150), ElementsAre("150-151 1"));
    }

    std::shared_ptr<ImSearchSourceToolkit> Connect(Settings properties, bool tracked = true) {
        // Frames are 10 ms apart, so a max_gap of 10 joins matches in neighbouring frames, and a
        // single frame without a match splits them. The settings were passed by value, so those of
        // the caller stay as they are.
        for (auto& [name, settings] : properties) settings += Tag("max_gap", "10");
        const auto search = Create<ImSearchSourceToolkit>(Describe(Client("search", uri, properties, tracked)));
        std::set<std::string> provided;
        search->Connect({PropertyKeys::TriggerTime}, provided, UINT64_MAX);
        return search;
    }

    // All times are relative to the first frame.
    CmStrings Search(ImSearchSourceToolkit& search, std::uint32_t limit = 9, int from = 0, int to = 90) {
        search.StartSearch(first + from, first + to, limit);
        CmStrings results;
        // The step of the loop deletes each result after its use, and the loop ends when no
        // further one is delivered.
        for (ImData* result = nullptr; search.GetSearchResult(result, -1); delete result) {
            EXPECT_NE(result->GetProperty(PropertyKeys::TriggerTime), nullptr);
            // An end is 1 ms after the last matching frame: a match in the frame at 90 alone reads
            // 90-91.
            results.push_back(std::to_string(result->GetBeginTimeStamp() - first) + '-' +
                              std::to_string(result->GetEndTimeStamp() - first) + ' ' +
                              dynamic_cast<ImSearchData&>(*result).GetText());
        }
        return results;
    }

    // Declared first and so destroyed last, after the server or the process that has its database
    // in there.
    const CmTemporaryFolder folder;
    std::string uri = "direct://s";
    std::shared_ptr<ImServiceToolkit> server;
    std::optional<CmProgram> process;
    std::int64_t first = 0;
};

TEST_P(CmValueEngine, IndexesFindsErasesAndRestarts) {
    WriteFrames(folder / "frames", GetParam().asPayload);
    ASSERT_NO_FATAL_FAILURE(StartServer());
    // The client for indexing wraps the image folder as its source, so reading frames from it also
    // feeds the engine. 100 frames per second give the spacing of 10 ms that the expected times
    // rest on.
    const auto source = Create<ImLiveSourceToolkit>(
        Describe(Client("index", uri, {{"Type", ""}, {"Speed", ""}, {"Colour", ""}, {"Metadata", ""}}) +
                 "<toolkit type='source'><provider>imagefolder</provider>" +
                 Tag("config", Tag("folder", folder / "frames") + Tag("frames_per_second", "100") +
                                   Tag("frames_to_read_ahead", "2")) +
                 "</toolkit>"));
    source->ConnectSimple(UINT64_MAX);
    source->UpdateConfiguration("meant for the camera", "1");
    ASSERT_NO_FATAL_FAILURE(Index(*source));

    // The apostrophe is deliberate: the value must come through the markup and the database
    // unchanged.
    const Settings red{{"Colour", Tag("value", "it's red")}};
    const CmStrings redObjects{"20-41 1", "30-61 2", "60-71 1"};
    EXPECT_EQ(Search(*Connect(red)), redObjects);
    EXPECT_THAT(Search(*Connect(red), 2), ElementsAre("20-41 1", "30-61 2"));
    // Both objects in the last frame have the id 1, and each must be found by its own type.
    for (const char* type : {"Human", "Animal"})
        EXPECT_THAT(Search(*Connect({{"Type", Tag("value", type)}}), 9, 90), ElementsAre("90-91 1"));
    EXPECT_THAT(Search(*Connect({{"Speed", Tag("minimum", "9")}}), 9, 90), ElementsAre("90-91 1"));
    // Without tracking, matches of different objects join. Object 2 is red in frame 5, where the
    // first object is not, so one result spans 20 to 71.
    EXPECT_THAT(Search(*Connect(red, false)), ElementsAre("20-71 2"));
    const Settings three{
        *red.begin(), {"Type", Tag("value", "Human")}, {"Speed", Tag("minimum", "3") + Tag("maximum", "8")}};
    // Even without tracking, the conditions must hold for one and the same object. In frame 5 one
    // object is red and the other is human, so the gap stays.
    EXPECT_THAT(Search(*Connect(three, false)), ElementsAre("30-50 1", "60-71 1"));
    const Settings onlyInTheLastRedFrame{*red.begin(), {"Speed", Tag("value", "4")}};
    EXPECT_THAT(Search(*Connect(onlyInTheLastRedFrame)), ElementsAre("40-41 1"));
    const auto updated = Connect(three);
    EXPECT_THAT(Search(*updated), ElementsAre("30-41 1", "60-71 1"));
    updated->StartSearch(first, first + 90, 9);
    // Changes the settings while a search is running; the next search must follow them. The empty
    // maximum lifts the limit of 8, so object 2 with its speed of 20 now matches, from frame 3 to
    // 6.
    updated->UpdateConfigurationList({{"Type.value", "Vehicle"}, {"Speed.maximum", ""}});
    updated->StopSearch();
    EXPECT_THAT(Search(*updated), ElementsAre("30-61 2"));
    EXPECT_NE(ErrorOf([&] { updated->UpdateConfiguration("Speed.minimum", "fast"); }), "none");

    // The next Index overwrites first, but the query of the database below is about the first run.
    const std::int64_t firstOfFirstRun = first;
    ASSERT_NO_FATAL_FAILURE(Index(*source));
    EXPECT_EQ(Search(*Connect(red)), redObjects);
    source->Disconnect();

    StopServer();
    const std::string sql = "SELECT time - " + std::to_string(firstOfFirstRun) +
                            ", value FROM hits WHERE property = 'Type' AND object = '2' ORDER BY time LIMIT 1";
    // Object 2 appears first in frame 3, hence 30 ms. Reading the file with sqlite3 shows that the
    // first run is still stored after the second.
    EXPECT_EQ(CmProgram({"sqlite3", folder / "values.db", sql}).ReadAll(), "30|Vehicle\n");
    ASSERT_NO_FATAL_FAILURE(StartServer());
    EXPECT_EQ(Search(*Connect(red)), redObjects);

    const auto assistant = Create<ImServiceToolkit>(Describe(
        Tag("assistant", Tag("server_uri", uri) + Tag("device_id", "d") + Tag("property_name", "Colour") + Engine())));
    // stoi stops at the closing tag, so only the opening one has to be cut off.
    const auto count = [&] { return std::stoi(Request(*assistant, "<count/>").substr(std::string("<count>").size())); };
    const int before = count();
    Request(*assistant, "<erase from='" + ToRFC3339(first) + "' to='" + ToRFC3339(first + 40) + "'/>");
    // Both ends of the span are erased: the first object is red at 20, 30 and 40, and object 2 at
    // 30 and 40, which makes five entries.
    EXPECT_EQ(count(), before - 5);
    EXPECT_THAT(Search(*Connect(red)), ElementsAre("50-61 2", "60-71 1"));

    // Neither erasing nor a client that doesn't read its results may block the indexes of a long recording.
    const auto sqlite = [&](const std::string& statement) {
        return CmProgram({"sqlite3", folder / "values.db", ".timeout 10000", statement}).ReadAll();
    };
    sqlite(
        "INSERT INTO hits WITH RECURSIVE hit(i) AS (SELECT 1 UNION ALL SELECT i + 1 FROM hit WHERE i < 250000) "
        "SELECT 'd', 'Colour', i * 1000, i, 'blue', NULL FROM hit");
    // SQLite has emptied the log after this. A reader only holds what is in it when the reader begins.
    sqlite("UPDATE hits SET number = 1 WHERE device = 'd' AND property = 'Colour' AND time = 1000");
    if (!GetParam().isDirect) {
        // A plain socket lets the test ask for 250,000 results, take at most 20 bytes of the reply
        // and leave the rest unread while the connection stays open.
        const CmDescriptor window = ConnectTo(static_cast<std::uint16_t>(std::stoi(uri.substr(uri.rfind(':') + 1))));
        const std::string engine = "<?xml version='1.0' encoding='utf-8'?><search_engine id='e'/>";
        const auto ask = [&](const std::string& request) {
            Checked(static_cast<int>(send(window.Get(), request.data(), request.size(), 0)));
            char reply[20];
            Checked(static_cast<int>(recv(window.Get(), reply, sizeof reply, 0)));
            return std::string(reply, 12);
        };
        // Chunk sizes are hexadecimal: 6 for Colour, and 3d for the 61 characters of the engine
        // element. Whoever changes that text must change the size as well.
        EXPECT_EQ(
            ask("POST /query_config HTTP/1.1\r\nDeviceId: d\r\nObjectsTracked: true\r\nRequestedProperties: TriggerTime;\r\n" +
                ChunkedHeaders + "6\r\nColour\r\n3d\r\n" + engine + "\r\n" + EndOfBody),
            "HTTP/1.1 200");
        EXPECT_EQ(ask("GET /query_start HTTP/1.1\r\nBeginTime: 0\r\nEndTime: 250000000\r\nMaxResults: 250000\r\n\r\n"),
                  "HTTP/1.1 200");
        // The first number would be 1 if a reader blocked the checkpoint, and the others show that
        // the log is empty. So the unfinished search must not keep the database locked while it
        // waits for its client.
        EXPECT_EQ(sqlite("PRAGMA wal_checkpoint(TRUNCATE)"), "0|0|0\n");
    }
    // The inserted entries are one second apart and end after 250,000 seconds, less than three
    // days into 1970. This span removes them all and spares the indexed frames, so the count is
    // back where it was.
    Request(*assistant, "<erase from='1970-01-01T00:00:00Z' to='1971-01-01T00:00:00Z'/>");
    EXPECT_EQ(count(), before - 5);
    StopServer();
}
INSTANTIATE_TEST_SUITE_P(, CmValueEngine,
                         testing::Values(SmWay{"Direct", true, false}, SmWay{"HTTP", false, false},
                                         SmWay{"PayloadOverHTTP", false, true}),
                         NameOfRow);

TEST(MetadataSearchPage, DescribesToolkitsThatWorkTogether) {
    const CmTemporaryFolder folder;
    const auto previousFolder = std::filesystem::current_path();
    // WriteFrames gets a relative path below, so the frames land in the temporary folder only
    // after this change.
    std::filesystem::current_path(folder.GetPath());
    WriteFrames("frames", false);
    const auto page = [](int index) { return ReadDescriptionFromPage("metadata-search.md", index); };
    {
        const auto server = Create<ImServiceToolkit>(page(0));
        Request(*server, "<start_server/>");
        const auto source = Create<ImLiveSourceToolkit>(page(1));
        source->ConnectSimple(0);
        source->StartLiveStream({});
        const auto search = Create<ImSearchSourceToolkit>(page(2));
        search->ConnectSimple(0);
        search->StartSearch(0, INT64_MAX, 1);
        // The test never reads a frame from the source, so an empty index is expected. What counts
        // is that the four descriptions fit together and every call gets its answer.
        EXPECT_THAT(ReadResults(*search), ElementsAre());
        EXPECT_EQ(Request(*Create<ImServiceToolkit>(page(3)), "<count/>"), "<count>0</count>");
    }
    // The block above has ended, so the toolkits are gone before the working directory changes
    // back and the temporary folder is deleted.
    std::filesystem::current_path(previousFolder);
}

}  // namespace
