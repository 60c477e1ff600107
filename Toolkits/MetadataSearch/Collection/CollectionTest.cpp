/*
 * Tests a collection from its configuration to the merged results of concurrent searches, using a
 * search engine that is scripted through its XML settings. CmSearcher plays the client: Start
 * makes a new queue and Read drains it up to the end mark. The fixture has two workers, so two
 * blocked searches are enough to keep a third one queued. The last test compares random searches
 * with a simple model, then repeats them with more workers, other queue sizes and a limit.
 */
#include <array>
#include <climits>
#include <random>

#include "Primitives/Xerces/Xerces.h"
#include "Toolkits/MetadataSearch/Collection/SearchSession.h"
#include "Toolkits/MetadataSearch/Results/QueryError.h"
#include "Toolkits/MetadataSearch/Testing/Helpers.h"

using namespace NmToolkit;
using namespace NmTesting;
using testing::ElementsAre;

namespace {

auto Element(const std::string& xml) { return NmXerces::CmXmlWrapper::LoadXml(xml)->GetDocumentElement(); }

std::shared_ptr<CmSearchEngineCollection> MakeCollection(std::size_t workers) {
    auto collection = std::make_shared<CmSearchEngineCollection>(workers);
    collection->AddSearchEngine(*Element(Engine()));
    return collection;
}

// One search client. Its properties are named "p0", "p1" and so on.
class CmSearcher {
public:
    CmSearcher(const std::shared_ptr<CmSearchEngineCollection>& collection, const CmStrings& settings,
               bool tracked = true)
        : session(collection, Declare(settings, tracked), {}) {}

    void Start(std::uint32_t limit = UINT32_MAX, std::size_t capacity = 4) {
        mQueue = std::make_shared<CmDataQueue>(capacity);
        session.Start(0, 9999, limit, mQueue);
    }
    // Reads up to the end mark. An error is shown as "error".
    CmStrings Read() {
        CmStrings results;
        std::unique_ptr<ImData> item;
        // Stops at the null item that marks the end. There is no timeout, so a search without an
        // end mark hangs the test.
        while (mQueue->Take(item, NmThread::CmDeadline::Never()) == CmDataQueue::SmOutcome::Taken && item)
            results.push_back(GetQueryErrorText(*item) ? "error" : ShowResult(*item));
        return results;
    }
    CmStrings Search(std::uint32_t limit = UINT32_MAX, std::size_t capacity = 4) {
        Start(limit, capacity);
        return Read();
    }

    CmSearchSession session;

private:
    static SmClientDeclarations Declare(const CmStrings& settings, bool tracked) {
        SmClientDeclarations client{"d", tracked, {}};
        for (std::size_t i = 0; i < settings.size(); ++i)
            client.properties['p' + std::to_string(i)] = Engine(settings[i]);
        return client;
    }

    std::shared_ptr<CmDataQueue> mQueue;
};

const std::string Waits = "<then>wait</then>", Endless = "<then>endless</then>";

class CmCollection : public testing::Test {
protected:
    // Declared first, so destroyed last: the watch is still there while the collection shuts down.
    CmEngineWatch watch;
    const std::shared_ptr<CmSearchEngineCollection> collection = MakeCollection(2);
};

std::string Declaration(const std::string& content) { return Tag("base_declaration", content); }
const std::string Device = Tag("device_id", "d") + Tag("objects_tracked", "TRUE"), Property = Tag("property_name", "p");

TEST_F(CmCollection, RefusesFaultyConfigurations) {
    const std::string good = Declaration(Property + Engine());
    const std::pair<std::string, std::string> cases[] = {
        {Tag("objects_tracked", "true") + good, "exactly one 'device_id'"},
        {Device + Tag("objects_tracked", "true") + good, "exactly one 'objects_tracked'"},
        {Device, "at least one 'base_declaration'"},
        {Device + Declaration("<property_name/>" + Engine()), "exactly one 'property_name'"},
        {Device + Declaration(Property), "exactly one 'search_engine'"},
        {Device + Declaration(Property + "<search_engine/>"), "must have an 'id' attribute"},
        {Device + Declaration(Property + "<search_engine id='x'/>"),
         "set to 'x' but that search engine does not exist"},
        {Device + good + good, "already has a base declaration with property name 'p'"}};
    const auto add = [&](const std::string& content) {
        return ErrorOf([&] { collection->AddDeviceConfiguration(*Element(Tag("device_configuration", content))); });
    };
    for (const auto& [content, error] : cases) EXPECT_THAT(add(content), IsError("ImConfigurationError 0", error));
    // All but the first refused case name device 'd', and the last fails only at its second
    // declaration. This addition still succeeds, so a refused configuration must leave nothing
    // behind.
    EXPECT_EQ(add(Device + good), "none");
    EXPECT_THAT(add(Device + good), IsError("ImConfigurationError 0", "'d' is already added"));
    EXPECT_THAT(ErrorOf([&] { collection->AddSearchEngine(*Element(Engine())); }),
                IsError("ImConfigurationError 0", "'e' is already added"));
}

TEST_F(CmCollection, CompletesARequestFromTheBaseDeclaration) {
    collection->AddDeviceConfiguration(
        *Element(Tag("device_configuration", Device + Declaration(Property + Engine("<a>1</a><b>2</b>")))));
    collection->CreateIndex(
        "d", false, "p",
        "<search_engine id='other'><plugin_configuration><b>3</b></plugin_configuration></search_engine>");
    // Without settings of its own, this request gets both of the base, a = 1 and b = 2. In the
    // request above, its own b = 3 wins and only the missing a = 1 is added.
    collection->CreateIndex("d", false, "p", "<another_root/>");
    // Both calls pass false for tracking, but the plug-in is told "tracked": the device's own
    // setting decides.
    const std::string head = std::string("CreateIndex p d tracked ") + Prolog;
    EXPECT_THAT(watch.GetCalls("CreateIndex"), ElementsAre(head + Tag("plugin_configuration", "<b>3</b><a>1</a>"),
                                                           head + Tag("plugin_configuration", "<a>1</a><b>2</b>")));
    EXPECT_THAT(ErrorOf([&] { collection->CreateAssistant("d", false, "q", "<search_engine/>"); }),
                IsError("ImInvalidArgumentError 2"));
    collection->Clear();
    EXPECT_THAT(ErrorOf([&] { collection->CreateAssistant("d", false, "p", Engine()); }),
                IsError("ImInvalidArgumentError 1"));
}

TEST_F(CmCollection, StopsTheQueriesAtTheLimitAndLetsTheOldTasksLeave) {
    CmSearcher searcher(collection, {Endless, "<then>slow</then>"});
    for (int i = 0; i < 10; ++i) EXPECT_THAT(searcher.Search(2), ElementsAre("1000-1005 x", "1010-1015 x"));
    EXPECT_THAT(searcher.Search(0), ElementsAre());
    // Ten searches with a limit of 2 and one with 0 make 11 stops for each query. Read may return
    // before the queries are stopped, so the counts are awaited.
    watch.AwaitCalls("Stop p0", 11);
    watch.AwaitCalls("Stop p1", 11);
}

TEST_F(CmCollection, StopsTheStartedQueriesWhenALaterOneFails) {
    CmSearcher searcher(collection, {Waits, "<refuse>Start</refuse>", Waits});
    EXPECT_THAT(ErrorOf([&] { searcher.Start(); }), IsError("ImStreamError 0", "'Start'"));
    // p0 was running and has to be stopped; p2 was never started and must not be. The stop comes
    // before Start throws, so nothing is awaited.
    EXPECT_THAT(watch.GetCalls("Stop"), ElementsAre("Stop p0"));
}

TEST_F(CmCollection, PutsAnErrorBeforeWhatTheFailureCutShort) {
    CmSearcher searcher(collection, {"<hits>1 2 3 a 5 6 3 a 8 9 3 a</hits><throw>GetData</throw>"});
    // An error goes to the results at once, while the slicer and the stages behind it can still
    // hold earlier spans. Those, here 5-6 and 8-9, come out when the query leaves the group.
    EXPECT_THAT(searcher.Search(), ElementsAre("1-2 a", "error", "5-6 a", "8-9 a"));
}

TEST_F(CmCollection, StopsASearchThatIsQueuedBehindUnreadOnes) {
    CmSearcher unread(collection, {Endless}), waiting(collection, {Waits}),
        queued(collection, {"<hits>1 2 3 a</hits>"});
    // The unread search fills its queue of 4 and then blocks one worker, and the waiting search
    // holds the other, so no task of the third can begin.
    unread.Start();
    waiting.Start();
    queued.Start();
    queued.session.Stop();
    EXPECT_THAT(queued.Read(), ElementsAre());
    queued.Start();  // The first task is still queued, and must not take this search's hit.
    unread.session.End();
    EXPECT_THAT(queued.Read(), ElementsAre("1-2 a"));
}

TEST_F(CmCollection, KeepsNothingOfSearchesThatEndedWhileAllWorkersWereBusy) {
    CmSearcher first(collection, {Waits}), second(collection, {Waits}), impatient(collection, {Waits, Waits});
    first.Start();
    second.Start();
    std::vector<std::weak_ptr<CmDataQueue>> queues;  // Each of a server's queues holds a file descriptor.
    for (int i = 0; i < 20; ++i) {
        const auto queue = std::make_shared<CmDataQueue>(1);
        queues.push_back(queue);
        impatient.session.Start(0, 9, 9, queue);
        impatient.session.Stop();
    }
    // Ended searches are cleared from the scheduler when the next one is assigned. The twentieth
    // has no successor, so its queue survives, and the nineteen before it must be gone.
    EXPECT_EQ(std::count_if(queues.begin(), queues.end(), [](const auto& queue) { return !queue.expired(); }), 1);
}

TEST_F(CmCollection, ClearFailsRunningAndQueuedSearches) {
    // The hit's flag 1 opens a sequence that nothing closes, so its result is still held back when
    // Clear comes and must not follow the error.
    CmSearcher unread(collection, {Endless}), waiting(collection, {"<hits>1 2 1 a</hits>" + Waits}),
        queued(collection, {"<hits>1 2 3 a</hits>"});
    unread.Start();
    waiting.Start();
    queued.Start();
    // Makes sure that Clear meets this search while its query is running, not while it is still
    // queued.
    watch.AwaitCalls("Waiting");
    collection->Clear();
    // How many results came before the error depends on the timing, so only the last entry is
    // checked.
    EXPECT_EQ(unread.Read().back(), "error");
    EXPECT_THAT(waiting.Read(), ElementsAre("error"));
    EXPECT_THAT(queued.Read(), ElementsAre("error"));
    EXPECT_THAT(queued.Search(), ElementsAre("1-2 a"));  // Its query outlives the engine.
}

// Random hits, and a model that knows nothing of slices: it asks for each millisecond which objects have every
// property.
class CmRandomSearch {
public:
    CmRandomSearch(unsigned seed, bool tracked) : mRandom(seed), mTracked(tracked), mHolds(1 + seed % 3) {
        for (auto& holds : mHolds) {
            // The sequences are made one object after another; the map puts their hits into the
            // order of their begin times.
            std::multimap<int, std::string> hits;
            if (tracked)
                for (int object = 0; object < Objects; ++object) AddSequences(holds, hits, object);
            else
                AddSequences(holds, hits, AnyObject);
            std::string text;
            for (const auto& [begin, hit] : hits) text += hit;
            settings.push_back(Tag("hits", text));
        }
    }

    // Without tracking, a result has only its span here.
    CmStrings GetExpected() const {
        CmStrings results;
        for (int object = 0; object < (mTracked ? Objects : 1); ++object) {
            const auto matches = [&](int time) { return mTracked ? Matches(object, time) : AnyMatches(time); };
            // The end is exclusive and did not match, so the next span can start at end + 1.
            // Matches at 50, 51 and 52 give 50 and 53, written as "0-3 " once Zero is taken off.
            for (int begin = 0, end = 0; begin < Duration; begin = end + 1) {
                for (end = begin; end < Duration && matches(end);) ++end;
                if (end > begin)
                    results.push_back(std::to_string(begin - Zero) + '-' + std::to_string(end - Zero) + ' ' +
                                      (mTracked ? Name(object) : ""));
            }
        }
        return results;
    }

    // Checks that the ids of an untracked result are the objects that matched at some time within it.
    bool HasPlausibleObjects(int begin, int end, std::string ids) const {
        // The names are single letters in ascending order, so "c, b" becomes "bc", which is what
        // the loop below builds for objects 1 and 2. The scene's empty name adds nothing.
        std::erase_if(ids, [](char c) { return c == ',' || c == ' '; });
        std::sort(ids.begin(), ids.end());
        for (int time = begin + Zero; time < end + Zero; ++time) {
            std::string matching;
            for (int object = 0; object < Objects; ++object)
                if (Matches(object, time)) matching += Name(object);
            if (matching == ids) return true;
        }
        return false;
    }

    CmStrings settings;

private:
    // Object 0 is the scene, whose id is empty. The times run from -Zero, so that they include 0.
    static constexpr int Objects = 4, Scene = 0, AnyObject = -1, Duration = 400, Zero = 50;
    using CmHolds = std::array<std::array<bool, Duration>, Objects>;

    static std::string Name(int object) {
        return object == Scene ? "" : std::string(1, static_cast<char>('a' + object));
    }
    int Pick(int low, int high) { return std::uniform_int_distribution(low, high)(mRandom); }

    void AddSequences(CmHolds& holds, std::multimap<int, std::string>& hits, int owner) {
        // A sequence starts at 349 at the latest and has at most 5 hits of up to 9 each, so it
        // ends by 394, within the 400 entries. A pause of 0 makes two sequences touch.
        for (int time = Pick(0, 30); time < Duration - 50; time += Pick(0, owner == Scene ? 150 : 25)) {
            const int count = Pick(1, 5);
            for (int i = 0; i < count; ++i) {
                const int object = owner == AnyObject ? Pick(0, Objects - 1) : owner, next = time + Pick(1, 9);
                const bool isLast = i == count - 1;
                // Only the last hit gives its true end, and an object may still be in view at the end of the search.
                const int end = isLast ? next : time;
                const bool closes = isLast && (next < Duration - 50 || Pick(0, 1));
                // In the third number, 1 marks the first hit of a sequence and 2 a closed last
                // one. Hits of object 1 from 60 to 64 and from 64 to 70 become "10 10 1 b" and "14
                // 20 2 b".
                hits.emplace(time, std::to_string(time - Zero) + ' ' + std::to_string(end - Zero) + ' ' +
                                       std::to_string((i == 0) + 2 * closes) + ' ' +
                                       (object == Scene ? "-" : Name(object)) + ' ');
                for (; time < next; ++time) holds[object][time] = true;
            }
        }
    }

    bool Matches(int object, int time) const {
        bool isInView = false;
        for (const CmHolds& holds : mHolds) {
            // A hit of the scene counts for each object, but at least one property must hold for
            // the object itself. If p0 holds for the scene and p1 for b, then b matches and c does
            // not.
            if (!holds[object][time] && !holds[Scene][time]) return false;
            isInView = isInView || holds[object][time];
        }
        return isInView;
    }
    bool AnyMatches(int time) const {
        for (int object = 0; object < Objects; ++object)
            if (Matches(object, time)) return true;
        return false;
    }

    std::mt19937 mRandom;
    const bool mTracked;
    std::vector<CmHolds> mHolds;  // One for each property.
};

TEST(SearchModel, AgreesWhateverTheWorkersAndTheQueue) {
    const CmEngineWatch watch;
    const auto oneWorker = MakeCollection(1), manyWorkers = MakeCollection(4);
    for (unsigned seed = 0; seed < 300; ++seed) {
        SCOPED_TRACE(seed);
        const bool tracked = seed % 2 == 0;
        const CmRandomSearch model(seed, tracked);
        const CmStrings results = CmSearcher(oneWorker, model.settings, tracked).Search(UINT32_MAX, 1);

        CmStrings comparable;
        int previousBegin = INT_MIN;
        for (const std::string& result : results) {
            std::size_t length;
            // Skipping exactly one character after the first number keeps the sign of the second:
            // "-5--2 b" gives -5 and -2.
            const int begin = std::stoi(result, &length), end = std::stoi(result.substr(length + 1));
            const std::size_t ids = result.find(' ') + 1;
            EXPECT_GE(begin, previousBegin);
            previousBegin = begin;
            EXPECT_TRUE(tracked || model.HasPlausibleObjects(begin, end, result.substr(ids))) << result;
            comparable.push_back(tracked ? result : result.substr(0, ids));
        }
        // The model goes through its objects in turn, not through time, so the order is left out
        // of this comparison.
        ASSERT_THAT(comparable, testing::UnorderedElementsAreArray(model.GetExpected()));

        CmSearcher parallel(manyWorkers, model.settings, tracked);
        // Ranges from 0 to the full count: with 10 results, seed 21 gives all 10 and seed 22 none.
        // The same session then searches again without a limit.
        const std::uint32_t limit = seed % (results.size() + 1);
        ASSERT_EQ(parallel.Search(limit, 1 + seed % 16), CmStrings(results.begin(), results.begin() + limit));
        ASSERT_EQ(parallel.Search(UINT32_MAX, 1 + seed % 16), results);
    }
}

}  // namespace
