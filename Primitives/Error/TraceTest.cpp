/*
 * Checks which trace events errors and critical sections write, and what the events contain. A
 * CmSession hands matching events to its sink, while the fixture keeps the provider registered for
 * the length of a test. WriteEverything produces a fixed sequence of events, so the tests can
 * compare exact ids. The registration test does without the fixture, because it needs to start
 * unregistered.
 */
#include "Primitives/Lock/TraceSession.h"

#include <gmock/gmock.h>

#include <cstring>
#include <thread>

#include "Primitives/Error/Error.h"
#include "Primitives/Lock/CriticalSection.h"

using namespace NmTrace;
using testing::ElementsAre;
using testing::IsEmpty;

class CmPrimitivesTrace : public testing::Test {
protected:
    CmPrimitivesTrace() { RegisterPrimitivesTracing(); }
    ~CmPrimitivesTrace() override { UnregisterPrimitivesTracing(); }

    // The ids of the events that one error and one use of a section write to a session.
    static std::vector<int> IdsFor(std::uint8_t level, std::uint64_t matchAny, std::uint64_t matchAll = 0) {
        // Declared before the session, so that the ids outlive the sink that fills them.
        std::vector<int> ids;
        const CmSession session(PrimitivesProvider, level, matchAny, matchAll,
                                [&](const SmEventDescriptor& event, const auto&) { ids.push_back(event.id); });
        WriteEverything();
        return ids;
    }
    static void WriteEverything() {
        const NmError::CmError error("L", "m");
        NmThread::CmCriticalSection section("S");
        section.Enter();
        section.Leave();
        // The thread is joined at once, which keeps the order of the events fixed.
        std::thread([&] {
            if (section.TryEnter()) section.Leave();
        }).join();
    }
};

TEST_F(CmPrimitivesTrace, SessionsGetTheirLevelAndKeywords) {
    EXPECT_THAT(IdsFor(4, KeywordErrors), ElementsAre(1));
    EXPECT_THAT(IdsFor(4, KeywordCriticalSections), ElementsAre(100, 101));
    EXPECT_THAT(IdsFor(5, KeywordCriticalSections), ElementsAre(100, 102, 103, 105, 104, 103, 105, 101));
    // Level 0 lets events of every level through here, while level 3 below is too low for any of
    // them. A matchAll of KeywordErrors then leaves only event 1.
    EXPECT_THAT(IdsFor(0, ~0ull), ElementsAre(1, 100, 102, 103, 105, 104, 103, 105, 101));
    EXPECT_THAT(IdsFor(0, ~0ull, KeywordErrors), ElementsAre(1));
    EXPECT_THAT(IdsFor(3, ~0ull), IsEmpty());
    EXPECT_EQ(primitivesEnableBits, 0);
}

TEST_F(CmPrimitivesTrace, PayloadIsFieldAfterField) {
    std::vector<std::vector<std::uint8_t>> payloads;
    const CmSession session(PrimitivesProvider, 4, ~0ull, 0, [&](const SmEventDescriptor&, const auto& payload) {
        payloads.push_back(payload);
        // An error made inside a sink is not traced. Otherwise, payloads would grow beyond the
        // three expected entries.
        const NmError::CmError nested("not", "traced");
    });
    const NmError::CmError error("Loc", "msg");
    { NmThread::CmCriticalSection unnamed; }
    ASSERT_EQ(payloads.size(), 3u);
    const void* address = &error;
    // The 24 bytes are the error's address (8), "Loc" and "msg" with their terminators (4 each),
    // and 8 bytes that stay zero.
    std::vector<std::uint8_t> expected(8 + 4 + 4 + 8, 0);
    std::memcpy(expected.data(), &address, 8);
    std::memcpy(expected.data() + 8, "Loc\0msg", 8);
    EXPECT_EQ(payloads[0], expected);
    EXPECT_EQ(std::string(payloads[1].begin() + 8, payloads[1].end()), std::string("NULL", 5));
}

TEST_F(CmPrimitivesTrace, AFailingSinkHarmsNeitherOthersNorTheTracedError) {
    int seen = 0;
    const CmSession failing(PrimitivesProvider, 4, KeywordErrors, 0,
                            [](const auto&, const auto&) { NM_THROW(NmError::CmSystemError, "Error in the sink!"); });
    const CmSession counting(PrimitivesProvider, 4, KeywordErrors, 0, [&](const auto&, const auto&) { ++seen; });
    // The failing sink builds a system error too, while the traced one is under construction. The
    // code must go to the outer error, which takes it before its base class is built.
    NmError::SetSystemErrorCode(10061);
    EXPECT_EQ(NmError::CmSystemError("L", "m").GetErrorCode(), 10061u);
    EXPECT_EQ(seen, 1);
}

TEST(TraceRegistration, CountsItsRequests) {
    int events = 0;
    const CmSession session(PrimitivesProvider, 0, ~0ull, 0, [&](const SmEventDescriptor& event, const auto&) {
        if (event.id == 1) ++events;
    });
    const auto writes = [&] {
        const int before = events;
        const NmError::CmError error("", "");
        return events > before;
    };
    EXPECT_FALSE(writes());
    RegisterPrimitivesTracing();
    RegisterPrimitivesTracing();
    UnregisterPrimitivesTracing();
    EXPECT_TRUE(writes());
    UnregisterPrimitivesTracing();
    EXPECT_FALSE(writes());
    // One request too many to unregister must not push the count below zero, or the next
    // registration would have no effect.
    UnregisterPrimitivesTracing();
    RegisterPrimitivesTracing();
    EXPECT_TRUE(writes());
    UnregisterPrimitivesTracing();
}

TEST_F(CmPrimitivesTrace, SessionsComeAndGoWhileThreadsWrite) {
    std::atomic<bool> stop{false};
    std::vector<std::thread> writers;
    for (int i = 0; i < 3; ++i)
        writers.emplace_back([&] {
            while (!stop) WriteEverything();
        });
    for (int i = 0; i < 100; ++i) {
        NmThread::CmCriticalSection section("Sink");
        int seen = 0;
        const CmSession session(PrimitivesProvider, 0, ~0ull, 0, [&](const SmEventDescriptor&, const auto&) {
            const NmThread::CmScopedCriticalSectionLock lock(section);
            ++seen;
        });
        // The sink enters this section again on the same thread. The lock is declared after the
        // session and so released before the session ends, when sinks of the writer threads may
        // still be waiting for it.
        const NmThread::CmScopedCriticalSectionLock lock(section);
        const NmError::CmError error("", "");
    }
    stop = true;
    for (std::thread& writer : writers) writer.join();
}
