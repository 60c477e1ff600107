// The metadata search: what merging costs beyond the engine, what HTTP costs, and how a search grows with its hits.
#include <sqlite3.h>

#include <thread>

#include "Primitives/Thread/ThreadQueue.h"
#include "Testing/Clips.h"
#include "Testing/IdleSource.h"
#include "Testing/TemporaryFolder.h"
#include "Toolkits/Framework/Data/ToolkitMediaDataFactory.h"
#include "Toolkits/MetadataSearch/Engine/MetadataSearchLibrary.h"
#include "Toolkits/MetadataSearch/Testing/Conversations.h"
#include "Toolkits/MetadataSearch/Testing/Helpers.h"
#include "Toolkits/ToolkitCreators.h"
#include "benchmarks/Compare.h"

using namespace NmToolkit;
using namespace NmTesting;

namespace {

constexpr int Rounds = 7;
// A global, because CreateInstance gets only a string and could not be handed the item.
// CompareIndexing has to fill it before it creates the index, whose source clones it on demand.
std::unique_ptr<ImData> liveItem;

// Delivers liveItem as fast as it is asked.
class CmEndlessSource : public NmTesting::CmIdleLiveSource {
public:
    // Returns at once whatever the timeout. Each call hands out a new clone, because the receiver
    // deletes what it gets while liveItem has to last for the next call.
    std::uint32_t GetLiveData(ImData*& data, std::int64_t) override {
        data = liveItem->Clone();
        return StatusSuccess;
    }
};

// The inner shared_ptr owns the toolkit before the cast. If the toolkit lacks the interface, the
// result is null and the toolkit is deleted with the temporary.
template <class Interface>
std::shared_ptr<Interface> Create(const std::string& config) {
    return std::dynamic_pointer_cast<Interface>(
        std::shared_ptr<ImToolkit>(CreateMetadataSearchToolkit(Describe(config))));
}

// The time and the object are SQL expressions of the row number i.
void Fill(const std::string& path, const std::string& property, int rows, const std::string& time,
          const std::string& object) {
    sqlite3* database;
    sqlite3_open(path.c_str(), &database);
    // The recursive query counts i from 0 to rows - 1, and LIMIT is what ends it. One INSERT for
    // all rows means one transaction, where a commit for each of a million rows would take far
    // longer.
    const std::string sql = "WITH RECURSIVE n(i) AS (SELECT 0 UNION ALL SELECT i + 1 FROM n LIMIT " +
                            std::to_string(rows) + ") INSERT INTO hits SELECT 'd', '" + property + "', " + time + ", " +
                            object + ", 'v', NULL FROM n";
    // The table hits is not created here, so it has to exist already. Stopping at once keeps a
    // benchmark from running on an empty table.
    if (sqlite3_exec(database, sql.c_str(), nullptr, nullptr, nullptr) != SQLITE_OK) std::abort();
    sqlite3_close(database);
}

// Search passes this for its property and CompareWithEngine puts it into the query configuration,
// so both sides merge hits by the same gap.
const std::string Gap = Tag("max_gap", "10");

// Connects once and returns a function that runs the whole search, so that connecting is not
// measured. The function holds a copy of the shared_ptr, which keeps the toolkit alive, and can be
// called repeatedly because it starts a new search each time.
auto Search(const std::string& uri, const std::string& property, bool tracked, int results,
            std::int64_t end = INT64_MAX) {
    const auto search = Create<ImSearchSourceToolkit>(Client("search", uri, {{property, Gap}}, tracked));
    std::set<std::string> provided;
    search->Connect({PropertyKeys::TriggerTime}, provided, UINT64_MAX);
    return [=] {
        search->StartSearch(0, end, UINT32_MAX);
        int count = 0;
        // Each result belongs to this loop and is deleted before the next one is fetched.
        for (ImData* result = nullptr; search->GetSearchResult(result, -1); delete result) ++count;
        // The number of results is a lower bound: a search that finds too little would look fast,
        // so it ends the program instead.
        if (count < results) std::abort();
    };
}

// Calls the engine's own GetData, with a WriteResult that only counts.
void CompareWithEngine(const std::string& engineSettings, bool tracked) {
    // Resolves the link to the running program and swaps the file name, so the engine is found
    // beside the program from any working directory.
    const auto path = std::filesystem::read_symlink("/proc/self/exe").replace_filename("value-engine.so");
    const auto create = reinterpret_cast<decltype(&taviCreateSearchEngine)>(
        dlsym(dlopen(path.c_str(), RTLD_NOW), "taviCreateSearchEngine"));
    const CmMetadataSearchLibrary library;
    const std::string querySettings = Tag("plugin_configuration", Gap);
    const taviString_t engineText = ToPlugInString(engineSettings), queryText = ToPlugInString(querySettings),
                       device = ToPlugInString("d"), property = ToPlugInString("Sequences");
    taviSearchEngine_t engine{};
    taviQuery_t query{};
    create(&engineText, library.GetInterface(), &engine);
    engine.CreateQuery(&engine, &device, tracked, &property, &queryText, library.GetInterface(), nullptr, &query);
    // The callback has no captures, so that it converts to a plain function pointer, and reaches
    // the counter through the context. The loop goes on while each GetData call adds exactly one
    // hit. After the last of 10,000 hits one more call adds none, which leaves calls at 10,001 and
    // hits at 10,000 and ends it.
    const auto loop = [&] {
        int hits = 0;
        taviQueryResult_t result{
            &hits, [](taviQueryResult_t* self, auto...) { return ++*static_cast<int*>(self->context) > 0; }, nullptr};
        query.Start(&query, 0, INT64_MAX);
        for (int calls = 0; calls == hits; ++calls) query.GetData(&query, &result);
    };
    // The count is the million rows of Sequences, not the 10,000 results that they form at 100
    // rows each.
    NmMeasure::Compare(tracked ? "direct search, tracked, one hit" : "direct search, not tracked, one hit", 1e6,
                       Search("direct://s", "Sequences", tracked, 10'000), "the engine's GetData", loop, Rounds);
    // The query came from the engine, so it goes first.
    query.Destroy(&query);
    engine.Destroy(&engine);
}

void CompareIndexing(const std::string& uri, std::size_t size, int items) {
    const SmClipPacket packet = MakeMetadataPacket(std::string(size, 'x'), 1);
    liveItem = CmMediaDataFactory().CreateSingleMediaData(packet.bytes.data(), packet.bytes.size(), {}, nullptr);
    // The engine id is that of the idle engine in the server's configuration in main. Nothing is
    // stored, so what is measured is the way to the engine and not the work in it.
    const auto index = Create<ImLiveSourceToolkit>(
        Tag("index", Tag("server_uri", uri) + Tag("device_id", "d") +
                         Tag("index_declaration", Tag("property_name", "p") + "<search_engine id='idle'/>")) +
        "<toolkit/>");
    index->ConnectSimple(UINT64_MAX);
    index->StartLiveStream({});

    const CmListener listener;
    // Connecting before accepting works on one thread, because the system completes the connection
    // while it waits in the listener's backlog.
    const CmDescriptor sender = ConnectTo(listener.GetPort()), receiver = listener.Accept();
    const int on = 1;
    // Without this, the system could hold back the last part of a packet until earlier data is
    // acknowledged.
    setsockopt(sender.Get(), IPPROTO_TCP, TCP_NODELAY, &on, sizeof on);
    // Holds pointers to the one packet, so queueing copies no bytes.
    NmThread::CmThreadQueue<const SmClipPacket*> queue(4);
    // Both threads are declared after the packet, the sockets and the queue, so their destructors
    // join them while everything they use still exists.
    const std::jthread writer([&] {
        for (const SmClipPacket* next = nullptr; queue.DequeueBlocking(next);)
            send(sender.Get(), next->bytes.data(), next->bytes.size(), MSG_NOSIGNAL);
        shutdown(sender.Get(), SHUT_WR);
    });
    const std::jthread reader([&] {
        // MSG_WAITALL makes each call wait for a whole packet. The loop ends when the writer shuts
        // down its side and recv returns 0.
        for (std::vector<char> buffer(packet.bytes.size());
             recv(receiver.Get(), buffer.data(), buffer.size(), MSG_WAITALL) > 0;) {
        }
    });
    NmMeasure::Compare(("indexing over HTTP, " + std::to_string(size / 1024) + " KiB").c_str(), items,
                       [&] {
                           ImData* data = nullptr;
                           for (int i = 0; i < items; ++i, delete data) index->GetLiveData(data, -1);
                       },
                       "a queue and a socket",
                       [&] {
                           for (int i = 0; i < items; ++i) queue.EnqueueBlocking(&packet);
                       },
                       Rounds);
    // Has to come before the threads are joined. It ends the writer's loop, the writer then shuts
    // down the socket, and that ends the reader. Otherwise the join would wait forever.
    queue.CancelBlocking();
}

}  // namespace

// The only place that makes a CmEndlessSource. The object is given up to the caller and deleted by
// DeleteInstance, in the same program that allocated it.
ImToolkit* CreateInstance(const char*) { return new CmEndlessSource; }
void DeleteInstance(ImToolkit* toolkit) { delete toolkit; }

int main() {
    const CmTemporaryFolder folder;
    const std::string database = folder / "values.db", port = std::to_string(FindFreePort()),
                      uri = "http://127.0.0.1:" + port;
    // Used for the server's engine and for the one that CompareWithEngine creates, so both read
    // the same database.
    const std::string settings = Tag(
        "plugin_configuration",
        Tag("database", database) +
            "<property name='Sequences'>.</property><property name='Singles'>.</property><property name='Crowd'>.</property>");
    const auto server =
        Create<ImServiceToolkit>("<server id='s' port='" + port + "'><search_engine id='e' plugin='value-engine'>" +
                                 settings + "</search_engine><search_engine id='idle' plugin='idle-engine'/></server>");
    std::string response;
    // Has to come before the first Fill, which needs the table hits in a database that is new in
    // this folder.
    server->ProcessRequest("<start_server/>", response);
    // Rows of an object are 10 apart, which is within the gap. Between objects it is 110: row 99
    // is at 990 and row 100 at 1,100. This makes 10,000 objects of 100 rows.
    Fill(database, "Sequences", 1'000'000, "10 * i + 100 * (i / 100)", "i / 100");
    // Every row has its own object and is 100 from the next, so nothing merges and 50,000 rows
    // give 50,000 results.
    Fill(database, "Singles", 50'000, "100 * i", "i");
    // Each frame has 200 objects. Object 0 stays, and each of the others is replaced after 50 frames.
    Fill(database, "Crowd", 1'000'000, "10 * (i / 200)",
         "iif(i % 200 = 0, 0, i % 200 + 200 * ((i / 200 + i % 200) / 50))");

    for (const bool tracked : {true, false}) CompareWithEngine(settings, tracked);
    NmMeasure::Compare("search over HTTP, one result", 50'000, Search(uri, "Singles", true, 50'000), "the same, direct",
                       Search("direct://s", "Singles", true, 50'000), Rounds);
    CompareIndexing(uri, 2 * 1024, 20'000);
    CompareIndexing(uri, 64 * 1024, 2'000);
    // The million rows are 5,000 frames, 10 apart. With 199 objects replaced every 50 frames, that
    // is about 19,900 results, so 19,000 is a safe minimum. The end at 4,990 keeps frames 0 to
    // 499, a tenth of the rows, with about 1,990 results.
    NmMeasure::Compare("a million hits, 200 objects in view", 1, Search("direct://s", "Crowd", true, 19'000),
                       "a tenth of them", Search("direct://s", "Crowd", true, 1'900, 4'990), Rounds);
}
