// The clients against the real server, in one process: directly and over HTTP.
#include <random>
#include <sstream>

#include "Testing/RecordedSource.h"
#include "Testing/Resources.h"
#include "Testing/Threads.h"
#include "Toolkits/Framework/Data/EventData.h"
#include "Toolkits/MetadataSearch/Testing/Conversations.h"
#include "Toolkits/MetadataSearch/Testing/Helpers.h"
#include "Toolkits/ToolkitCreators.h"

using namespace NmToolkit;
using namespace NmTesting;
using testing::ElementsAre;

ImToolkit* CreateInstance(const char* description) { return CreateScriptedSource(description); }
void DeleteInstance(ImToolkit* toolkit) { delete toolkit; }

namespace {

template <class Interface>
std::unique_ptr<Interface> Create(const std::string& config) {
    return std::unique_ptr<Interface>(&dynamic_cast<Interface&>(*CreateMetadataSearchToolkit(Describe(config))));
}

std::string Request(ImServiceToolkit& service, const std::string& request) {
    std::string response;
    service.ProcessRequest(request, response);
    return response;
}

std::int64_t GetLiveTime(ImLiveSourceToolkit& source) {
    ImData* data = nullptr;
    source.GetLiveData(data, -1);
    return std::unique_ptr<ImData>(data)->GetBeginTimeStamp();
}

struct SmRunningServer {
    explicit SmRunningServer(int workers) {
        for (int attempt = 0; attempt < 20; ++attempt) {
            const std::string port = std::to_string(FindFreePort());
            httpUri = "http://127.0.0.1:" + port;
            toolkit = Create<ImServiceToolkit>("<server id='s' port='" + port + "'>" + Engine() +
                                               Tag("max_concurrent_queries", std::to_string(workers)) + "</server>");
            if (ErrorOf([&] { Request(*toolkit, "<start_server/>"); }) == "none") return;
        }
        throw std::runtime_error("No port was free.");
    }
    std::unique_ptr<ImServiceToolkit> toolkit;
    std::string httpUri, directUri = "direct://s";
};

std::unique_ptr<ImSearchSourceToolkit> ConnectSearch(const std::string& uri,
                                                     const std::map<std::string, std::string>& properties) {
    auto search = Create<ImSearchSourceToolkit>(Client("search", uri, properties));
    search->ConnectSimple(UINT64_MAX);
    return search;
}

const std::string Waits = "<then>wait</then>", Endless = "<then>endless</then>", OneHit = "<hits>1 2 3 a</hits>";

class CmEitherWay : public testing::TestWithParam<bool> {
protected:
    std::unique_ptr<ImLiveSourceToolkit> ConnectIndex(const std::map<std::string, std::string>& properties) {
        auto index = Create<ImLiveSourceToolkit>(Client("index", uri, properties) + camera.GetDescription());
        index->ConnectSimple(UINT64_MAX);
        return index;
    }

    CmEngineWatch watch;
    CmSourceScript camera;
    const SmRunningServer server{2};
    const bool isDirect = GetParam();
    const std::string uri = isDirect ? server.directUri : server.httpUri;
};
INSTANTIATE_TEST_SUITE_P(, CmEitherWay, testing::Bool(),
                         [](const auto& info) { return info.param ? "Direct" : "HTTP"; });

TEST_P(CmEitherWay, ASearchFollowsTheOrderOfCalls) {
    const auto search = Create<ImSearchSourceToolkit>(Client("search", uri, {{"p", Endless}}));
    EXPECT_THAT(ErrorOf([&] { search->StartSearch(0, 1, 1); }), IsError("ImNotConnectedError 1"));
    search->ConnectSimple(UINT64_MAX);
    search->StartSearch(1, 2, UINT32_MAX);
    search->StartSearch(3, 4, 1);
    search->UpdateConfiguration("k", "");
    EXPECT_THAT(watch.GetCalls("Update"), ElementsAre());
    search->StopSearch();
    search->StartSearch(5, 6, 1);
    EXPECT_THAT(ReadResults(*search), ElementsAre("1000-1005 x"));
    EXPECT_THAT(ErrorOf([&] { ReadResults(*search); }), IsError("ImInvalidOperationError 1"));
    EXPECT_THAT(watch.GetCalls("Start"), ElementsAre("Start p 1 2", "Start p 5 6"));
    EXPECT_THAT(watch.GetCalls("Update"), ElementsAre("UpdateConfiguration p k="));
}

TEST_P(CmEitherWay, AFailedSearchNeverLooksComplete) {
    for (const std::string fault :
         {"<refuse>GetData</refuse>", "<throw>GetData</throw>", "<hits>1 9999999999999999 3 a</hits>"}) {
        const auto search = ConnectSearch(uri, {{"p", fault}, {"q", Waits}});
        for (int i = 0; i < 2; ++i) {
            search->StartSearch(0, 9, 9);
            EXPECT_THAT(ErrorOf([&] { ReadResults(*search); }), IsError("ImStreamError 0", "'GetData'"));
        }
    }
    watch.AwaitCalls("Stop q", 6);

    const auto search = ConnectSearch(uri, {{"p", Waits}});
    search->StartSearch(0, 9, 9);
    watch.AwaitCalls("Waiting p");
    Request(*server.toolkit, "<stop_server/>");
    EXPECT_THAT(ErrorOf([&] { ReadResults(*search); }), IsError("ImStreamError 0"));
}

TEST_P(CmEitherWay, AQueryThatRefusesFailsTheCall) {
    const auto unstartable = ConnectSearch(uri, {{"p", "<refuse>Start</refuse>"}});
    EXPECT_THAT(ErrorOf([&] {
                    unstartable->StartSearch(0, 9, 9);
                    ReadResults(*unstartable);
                }),
                IsError("ImStreamError 0"));
    const auto unstoppable = ConnectSearch(uri, {{"p", Waits + "<refuse>Stop</refuse>"}});
    unstoppable->StartSearch(0, 9, 9);
    EXPECT_THAT(ErrorOf([&] { unstoppable->StopSearch(); }), IsError("ImStreamError 0"));
    const auto fixed = ConnectSearch(uri, {{"p", "<refuse>UpdateConfiguration</refuse>"}});
    EXPECT_NE(ErrorOf([&] { fixed->UpdateConfiguration("k", "v"); }), "none");
    EXPECT_NE(ErrorOf([&] { fixed->StartSearch(0, 9, 9); }), "none");
    EXPECT_THAT(ErrorOf([&] {
                    ConnectSearch(uri, {{"p", "<refuse>CreateQuery</refuse>"}});
                }),
                IsError("ImNotConnectedError 0", "'CreateQuery'"));
}

TEST_P(CmEitherWay, BreakAndDisconnectStopTheQueries) {
    const auto broken = ConnectSearch(uri, {{"p", Waits}}), disconnected = ConnectSearch(uri, {{"q", Waits}});
    broken->StartSearch(0, 9, 9);
    disconnected->StartSearch(0, 9, 9);
    watch.AwaitCalls("Waiting", 2);
    CmWaitingThread host([&] { EXPECT_THAT(ErrorOf([&] { ReadResults(*broken); }), IsError("ImBreakError 0")); });
    host.AwaitSleep();
    broken->Break();
    host.Join();
    disconnected->Disconnect();
    watch.AwaitCalls("Stop p");
    watch.AwaitCalls("Stop q");
    EXPECT_THAT(ErrorOf([&] { ReadResults(*broken); }), IsError("ImBreakError 0"));
}

TEST_P(CmEitherWay, ItemsAndUpdatesReachEveryIndexInOrder) {
    const auto index = ConnectIndex({{"b", ""}, {"a", ""}});
    EXPECT_THAT(ErrorOf([&] { GetLiveTime(*index); }), IsError("ImStreamError 0", "has not been started"));
    index->UpdateConfiguration("k", "v");
    camera.PushLive(std::make_unique<CmEventData>("<event/>", NmTimeStamp::CmTimeStamp(std::int64_t{4}), nullptr));
    camera.PushLive(MakeMetadataPacket("<x/>", 5));
    index->StartLiveStream({});
    EXPECT_EQ(GetLiveTime(*index), 4);
    EXPECT_EQ(GetLiveTime(*index), 5);
    watch.AwaitCalls("Index b");
    EXPECT_THAT(watch.GetCalls(""), testing::IsSupersetOf({"UpdateConfiguration a k=v", "UpdateConfiguration b k=v"}));
    EXPECT_THAT(watch.GetCalls("Index"), ElementsAre("Index a 5 <x/>", "Index b 5 <x/>"));
    EXPECT_EQ(camera.GetConfigurationUpdates().size(), 1u);
    index->Disconnect();
    EXPECT_EQ(camera.CountToolkits(), 0);
}

TEST_P(CmEitherWay, AFailingIndexEndsTheLiveStream) {
    EXPECT_THAT(ErrorOf([&] {
                    ConnectIndex({{"p", "<refuse>CreateIndex</refuse>"}})->StartLiveStream({});
                }),
                IsError(isDirect ? "ImConfigurationError 0" : "ImStreamError 2", "'CreateIndex'"));
    const auto index = ConnectIndex({{"p", "<throw>Index</throw>"}});
    index->StartLiveStream({});
    EXPECT_THAT(ErrorOf([&] {
                    for (int time = 1;; ++time) {
                        camera.PushLive(MakeMetadataPacket("<x/>", time));
                        GetLiveTime(*index);
                    }
                }),
                IsError("ImStreamError 0", isDirect ? "'Index'" : "Scheduling data for indexing failed!"));
}

TEST_P(CmEitherWay, TheAssistantSurvivesFaultyRequests) {
    const auto assistant = Create<ImServiceToolkit>(Assistant(uri));
    const auto errorOf = [&](const char* request) { return ErrorOf([&] { Request(*assistant, request); }); };
    const auto kind = [&](const char* direct) { return isDirect ? direct : "ImNotConnectedError 0"; };
    EXPECT_THAT(errorOf("<erase from='2024-01-01T00:00:00Z'/>"), IsError(kind("ImInvalidArgumentError 2"), "'to'"));
    EXPECT_THAT(errorOf("<erase from='2024-01-01T00:00:00'/>"), IsError(kind("ImInvalidArgumentError 1"), "'from'"));
    EXPECT_THAT(errorOf("no XML"), IsError(kind("ImInvalidOperationError 0")));
    EXPECT_EQ(Request(*assistant, "<silent/>"), "");
    EXPECT_EQ(Request(*assistant, "<ping/>"), "<ping/>");

    std::string response = "that of an earlier request";
    assistant->ProcessRequest("<erase from='2024-01-01T00:00:00Z' to='2024-01-02T00:00:00Z'/>", response);
    EXPECT_EQ(response, "");
}

class CmFullIndexQueue : public testing::Test {
protected:
    // The index holds the first item, and the next four fill the queue.
    void Fill(const std::string& settings) {
        index =
            Create<ImLiveSourceToolkit>(Client("index", server.directUri, {{"p", settings}}) + camera.GetDescription());
        index->ConnectSimple(0);
        index->StartLiveStream({});
        watch.HoldIndex(true);
        for (int time = 1; time <= 7; ++time) camera.PushLive(MakeMetadataPacket("<x/>", time));
        for (int time = 1; time <= 5; ++time) GetLiveTime(*index);
    }

    CmEngineWatch watch;
    CmSourceScript camera;
    const SmRunningServer server{1};
    std::unique_ptr<ImLiveSourceToolkit> index;
};

TEST_F(CmFullIndexQueue, BreakEndsTheWaitOnceAndLosesNothing) {
    Fill("");
    CmWaitingThread host([&] { EXPECT_THAT(ErrorOf([&] { GetLiveTime(*index); }), IsError("ImBreakError 0")); });
    camera.AwaitCalls(SmCall::GetLiveData, 6);
    host.AwaitSleep();
    index->Break();
    host.Join();
    watch.HoldIndex(false);
    EXPECT_EQ(GetLiveTime(*index), 6);
    EXPECT_EQ(GetLiveTime(*index), 7);
    EXPECT_EQ(watch.AwaitCalls("Index", 7).back(), "Index p 7 <x/>");
    index->Break();
    EXPECT_THAT(ErrorOf([&] { GetLiveTime(*index); }), IsError("ImBreakError 0"));
}

TEST_F(CmFullIndexQueue, AFailureEndsTheWait) {
    Fill("<refuse>Index</refuse>");
    CmWaitingThread host([&] { EXPECT_EQ(GetLiveTime(*index), 6); });
    camera.AwaitCalls(SmCall::GetLiveData, 6);
    host.AwaitSleep();
    watch.HoldIndex(false);
    host.Join();
    EXPECT_THAT(ErrorOf([&] { GetLiveTime(*index); }), IsError("ImStreamError 0"));
}

TEST(MetadataSearch, ManySearchesAtOnceGetTheirOwnResults) {
    const CmEngineWatch watch;
    const SmRunningServer server(3);
    std::vector<std::jthread> hosts;
    for (int host = 0; host < 12; ++host)
        hosts.emplace_back([&, host] {
            const std::string id = std::to_string(host);
            std::string first, second;
            CmStrings expected;
            for (int time = 0; time < 2000; time += 10) {
                first += std::to_string(time) + ' ' + std::to_string(time + 6) + " 3 " + id + ' ';
                second += std::to_string(time + 2) + ' ' + std::to_string(time + 8) + " 3 " + id + ' ';
                expected.push_back(std::to_string(time + 2) + '-' + std::to_string(time + 6) + ' ' + id);
            }
            const auto search = ConnectSearch(host % 2 ? server.directUri : server.httpUri,
                                              {{"p", Tag("hits", first)}, {"q", Tag("hits", second)}});
            for (const std::uint32_t limit : {200, 7, 0, 200}) {
                search->StartSearch(0, 9999, limit);
                EXPECT_EQ(ReadResults(*search), CmStrings(expected.begin(), expected.begin() + limit));
            }
        });
}

// Leaves a search in a random way after a random number of results.
void SearchAndLeave(const std::string& uri, std::mt19937& random) {
    const std::string behaviours[] = {Endless, Waits, "<then>slow</then>", OneHit};
    const auto search = ConnectSearch(uri, {{"p", behaviours[random() % 4]}, {"q", behaviours[random() % 2 * 2]}});
    std::jthread breaker;
    if (random() % 3 == 0)
        breaker = std::jthread([&search, pause = random() % 3000] {
            std::this_thread::sleep_for(std::chrono::microseconds(pause));
            search->Break();
        });
    for (int round = 0; round < 2; ++round) {
        search->StartSearch(0, 9999, UINT32_MAX);
        bool isRunning = true;
        for (unsigned left = random() % 6; isRunning && left > 0; --left) {
            ImData* result = nullptr;
            isRunning = search->GetSearchResult(result, 1);
            delete result;
        }
        if (random() % 2) break;
        search->StopSearch();
    }
    if (random() % 2) search->Disconnect();
}

TEST(MetadataSearch, LeavesNothingBehindWhateverEndsItsSearches) {
    for (unsigned round = 0; round < 8; ++round) {
        const CmLeakCheck leaks;
        CmEngineWatch watch;
        const SmRunningServer server(4);
        // These two read nothing and are still there when the server stops.
        const auto unreadDirect = ConnectSearch(server.directUri, {{"u", Endless}});
        const auto unreadHttp = ConnectSearch(server.httpUri, {{"u", Endless}});
        unreadDirect->StartSearch(0, 9, UINT32_MAX);
        unreadHttp->StartSearch(0, 9, UINT32_MAX);
        {
            CmProgram killed({"ncat", "127.0.0.1", server.httpUri.substr(server.httpUri.rfind(':') + 1)});
            const std::string engine = Engine(Endless);
            killed.Write("POST /query_config HTTP/1.1\r\n" + DeviceHeaders + "RequestedProperties: .\r\n" +
                         ChunkedHeaders + "1\r\nk\r\n" + (std::ostringstream() << std::hex << engine.size()).str() +
                         "\r\n" + engine + "\r\n" + EndOfBody +
                         "GET /query_start HTTP/1.1\r\nBeginTime: 0\r\nEndTime: 9\r\nMaxResults: -1\r\n\r\n");
            watch.AwaitCalls("Start k");
        }
        watch.AwaitCalls("Destroy k");

        std::vector<std::jthread> hosts;
        for (unsigned host = 0; host < 6; ++host)
            hosts.emplace_back([&, host](std::stop_token stop) {
                std::mt19937 random(round * 10 + host);
                while (!stop.stop_requested())
                    ErrorOf([&] { SearchAndLeave(host % 2 ? server.directUri : server.httpUri, random); });
            });
        watch.AwaitCalls("Destroy q", 10 + 5 * round);
        Request(*server.toolkit, "<stop_server/>");
        hosts.clear();
        EXPECT_THAT(ErrorOf([&] { ReadResults(*unreadDirect); }), IsError("ImStreamError 0"));
        EXPECT_THAT(ErrorOf([&] { ReadResults(*unreadHttp); }), IsError("ImStreamError 0"));
    }
}

}  // namespace
