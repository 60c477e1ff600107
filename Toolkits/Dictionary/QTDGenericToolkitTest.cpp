/*
 * Tests the dictionary through the calls that a host makes, with probe toolkits in place of real
 * ones. The CreateInstance and DeleteInstance defined here make and delete the probes, which count
 * themselves and may hold a reference to another name. Hooks let a test act in the middle of a
 * creation or a deletion; they are globals, so a test that sets one in the main process has to
 * clear it. The tests about exit run in death test children, which show the order of the deletions
 * on stderr.
 */
#include "Toolkits/Dictionary/QTDGenericToolkit.h"

#include <Ostrakit/Ostrakit.h>
#include <gtest/gtest.h>
#include <sys/wait.h>
#include <unistd.h>

#include <atomic>
#include <cstdio>
#include <cstdlib>
#include <functional>
#include <thread>
#include <vector>

#include "Primitives/Thread/Thread.h"
#include "Testing/Errors.h"
#include "Testing/ManualClock.h"

using namespace NmToolkit;
using NmTesting::CodeOf;

namespace {

std::atomic<int> alive{0};
std::function<void()> duringCreation;
std::function<void(const std::string& label)> duringDeletion;
bool printDeletions = false;

std::unique_ptr<ImToolkit> Create(const std::string& settings) {
    return std::unique_ptr<ImToolkit>(CreateQTDToolkit("<toolkit><config>" + settings + "</config></toolkit>"));
}
std::unique_ptr<ImToolkit> Lookup(const std::string& name) { return Create("<lookup name='" + name + "'/>"); }

// The description "a>b" makes a toolkit with the label "a" that holds a reference to the name "b".
struct CmProbeToolkit : ImToolkit {
    // For "middle>b", find returns 6, so the label is "middle" and the reference goes to "b".
    // Without a '>' the label is the whole description and no lookup takes place.
    explicit CmProbeToolkit(const std::string& description) : label(description.substr(0, description.find('>'))) {
        if (label != description) reference = Lookup(description.substr(label.size() + 1));
        // Counted last, because a lookup that throws leaves no object whose destructor would count
        // down again.
        ++alive;
    }
    // The body runs before the member reference is destroyed, so the label is printed while the
    // toolkit it refers to is still held.
    ~CmProbeToolkit() override {
        --alive;
        if (printDeletions) std::fprintf(stderr, "[%s]", label.c_str());
        if (duringDeletion) duringDeletion(label);
    }
    void Break() override {}

    const std::string label;
    std::unique_ptr<ImToolkit> reference;
};

std::string LabelOf(const std::unique_ptr<ImToolkit>& reference) {
    return dynamic_cast<CmProbeToolkit&>(*dynamic_cast<ImCompositeToolkit&>(*reference).GetInnerToolkit()).label;
}

}  // namespace

ImToolkit* CreateInstance(const char* description) {
    if (duringCreation) duringCreation();
    // An empty description plays a toolkit that cannot be created: Add is expected to answer the
    // null with ImFileError.
    return *description != 0 ? new CmProbeToolkit(description) : nullptr;
}
void DeleteInstance(ImToolkit* toolkit) { delete toolkit; }

TEST(Dictionary, AToolkitOutlivesItsDictionaryAndStaysWhileItHasReferences) {
    CmQTDGenericToolkit("").Add("gate", "first");
    CmQTDGenericToolkit other("");
    EXPECT_EQ(CodeOf<ImInvalidArgumentError>([&] { other.Add("gate", "second"); }),
              ImInvalidArgumentError::InvalidValue);
    auto reference = Lookup("gate");
    EXPECT_EQ(LabelOf(reference), "first");
    EXPECT_EQ(CodeOf<ImInvalidOperationError>([&] { other.Remove("gate"); }), ImInvalidOperationError::WrongState);
    reference.reset();
    EXPECT_TRUE(other.Remove("gate"));
    EXPECT_EQ(alive, 0);
    EXPECT_EQ(CodeOf<ImInvalidArgumentError>([&] { other.Remove("gate"); }), ImInvalidArgumentError::InvalidValue);
}

TEST(Dictionary, ANameIsReservedDuringAddAndFreeAfterAFailedOne) {
    CmQTDGenericToolkit dictionary("");
    // Runs inside Add, when the entry exists but its toolkit is null: the name is taken, not
    // removable and not yet available for a lookup.
    duringCreation = [&] {
        EXPECT_THROW(dictionary.Add("gate", "other"), ImInvalidArgumentError);
        EXPECT_THROW(dictionary.Remove("gate"), ImInvalidOperationError);
        EXPECT_THROW(Lookup("gate"), ImConfigurationError);
    };
    EXPECT_THROW(dictionary.Add("gate", ""), ImFileError);
    // The hook captures the local dictionary by reference, and would run again in the next Add.
    duringCreation = nullptr;
    dictionary.Add("gate", "second");
    EXPECT_TRUE(dictionary.Remove("gate"));
}

TEST(Dictionary, TheConfigurationSelectsADictionaryOrAReference) {
    CmQTDGenericToolkit dictionary("");
    dictionary.Add("gate", "first");
    for (const char* plain : {"", "<other/>"})
        EXPECT_NE(dynamic_cast<ImDictionaryToolkit*>(Create(plain).get()), nullptr) << plain;
    for (const char* invalid : {"<lookup/>", "<lookup name='Gate'/>", "<lookup name='gate'/><other/>",
                                "<lookup name='gate'/><lookup name='gate'/>", "<lookup"})
        EXPECT_THROW(Create(invalid), ImConfigurationError) << invalid;
    EXPECT_THROW(CreateQTDToolkit("<toolkit/>"), ImConfigurationError);
    EXPECT_TRUE(dictionary.Remove("gate"));
}

TEST(Dictionary, ThreadsCompeteForOneName) {
    CmQTDGenericToolkit dictionary("");
    const auto attempt = [](const std::function<void()>& work) {
        try {
            work();
        } catch (const ImToolkitError&) {
        }
    };
    std::vector<std::jthread> threads;
    for (int i = 0; i < 4; ++i)
        threads.emplace_back([&] {
            for (int round = 0; round < 200; ++round) {
                attempt([&] { dictionary.Add("gate", "shared"); });
                attempt([&] { EXPECT_EQ(LabelOf(Lookup("gate")), "shared"); });
                // Remove fails while another thread is adding the toolkit or holds a reference,
                // but that thread's own Remove comes later, so nothing is left after the final
                // round.
                attempt([&] { dictionary.Remove("gate"); });
            }
        });
    threads.clear();
    EXPECT_EQ(alive, 0);
}

TEST(DictionaryDeathTest, ExitDeletesWhatHasNoReferencesNewestFirst) {
    const auto run = [] {
        // Its destructor is registered before the first Add registers the exit handler, and exit
        // works backwards.
        static std::unique_ptr<ImToolkit> heldByTheHost;  // Destroyed after the registry's exit handler has run.
        CmQTDGenericToolkit dictionary("");
        // The serials are 1 for b, 2 for held, 3 for c and 4 for a. The exit handler takes a,
        // skips held because of its reference, and takes c, which releases b.
        dictionary.Add("b", "oldest");
        dictionary.Add("held", "held");
        dictionary.Add("c", "middle>b");
        dictionary.Add("a", "newest");
        heldByTheHost = Lookup("held");
        printDeletions = true;
        std::exit(0);
    };
    GTEST_FLAG_SET(death_test_style, "threadsafe");
    EXPECT_EXIT(run(), testing::ExitedWithCode(0), R"(\[newest\]\[middle\]\[oldest\]$)");
}

TEST(DictionaryDeathTest, AForkedChildThatExitsDeletesOnlyItsOwnToolkits) {
    const auto run = [] {
        CmQTDGenericToolkit dictionary("");
        dictionary.Add("parent", "parent's");
        printDeletions = true;
        // The first child adds nothing and so prints nothing. The second deletes its own toolkit
        // but not the parent's, although that has no references any more.
        for (const bool adds : {false, true}) {
            const pid_t child = fork();
            if (child == 0) {
                if (adds) dictionary.Add("child", "child's>parent");
                std::exit(0);
            }
            waitpid(child, nullptr, 0);
            std::fprintf(stderr, "|");
        }
        std::exit(0);
    };
    GTEST_FLAG_SET(death_test_style, "threadsafe");
    EXPECT_EXIT(run(), testing::ExitedWithCode(0), R"(^\|\[child's\]\|\[parent's\]$)");
}

TEST(DictionaryDeathTest, AHandlerMayExit) {
    const auto run = [] {
        CmQTDGenericToolkit dictionary("");
        dictionary.Add("database", "database");
        dictionary.Add("caller", "caller");
        static auto& clock = *new NmTesting::CmManualClock;  // It outlives the exit handler.
        duringDeletion = [](const std::string& label) {
            if (label != "caller") return;
            // Moves the clock past the five seconds that the exit handler waits, so it gives up on
            // this toolkit and goes on to the database.
            clock.Advance(NmTimeStamp::CmTimeSpan::FromSeconds(60));
            for (;;) pause();  // It waits for the handler.
        };
        printDeletions = true;
        NmThread::CmThread([](void*) -> bool { std::exit(0); }).Run(nullptr);
        for (;;) pause();
    };
    GTEST_FLAG_SET(death_test_style, "threadsafe");
    EXPECT_EXIT(run(), testing::ExitedWithCode(0), R"(^\[caller\]\[database\]$)");
}
