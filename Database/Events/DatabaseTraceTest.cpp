/*
 * Checks the trace provider from the receiving end. A recorder opens a session, the test calls
 * trace functions, and the recorded descriptors and raw payload bytes are compared with literal
 * values. The fixture keeps the provider registered during its tests, while the last test
 * registers by itself to follow the count.
 */
#include "Database/Events/DatabaseTrace.h"

#include <gmock/gmock.h>

#include <tuple>

#include "Database/Events/EventQueue.h"
#include "Primitives/Lock/TraceSession.h"

namespace NmDatabase {
namespace {

using namespace std::string_literals;
using testing::ElementsAre;

// Joins the object bytes of the arguments, so their types fix the field widths: Raw(1,
// std::uint16_t{4000}) gives 4 + 2 = 6 bytes. An empty call does not compile, because a fold over
// + needs an operand.
template <class... Values>
std::string Raw(const Values&... values) {
    return (std::string(reinterpret_cast<const char*>(&values), sizeof values) + ...);
}

// Id, channel, level, opcode, task, keyword and payload.
using CmTraced = std::tuple<int, int, int, int, int, std::uint64_t, std::string>;

class CmRecorder {
public:
    explicit CmRecorder(std::uint8_t level = 0, std::uint64_t matchAny = ~0ull)
        : mSession(DatabaseProvider, level, matchAny, 0, [this](const auto& event, const auto& payload) {
              ids.push_back(event.id);
              events.emplace_back(event.id, event.channel, event.level, event.opcode, event.task, event.keyword,
                                  std::string(payload.begin(), payload.end()));
          }) {}

    // Both vectors are declared before mSession, so they exist before its callback can run and are
    // destroyed after it.
    std::vector<int> ids;
    std::vector<CmTraced> events;

private:
    const NmTrace::CmSession mSession;
};

class DatabaseTrace : public testing::Test {
protected:
    DatabaseTrace() { RegisterDatabaseTraceProvider(); }
    ~DatabaseTrace() override { UnregisterDatabaseTraceProvider(); }
};

TEST_F(DatabaseTrace, APostedEventIsTracedWithAllItsFields) {
    CmRecorder recorder;
    VoidLogger logger;
    CmEventQueue queue(logger, 0);
    const CmDatabaseEvent event(SmEventId::RecordIgnored, SmSeverity::Warning, "Text", "/bank"s, "id", "T", "", "C");
    queue.PostEvent(event);
    // The keyword is OperationalChannel | Events. The message is passed third but comes last in
    // the payload, and the empty string leaves only its terminator. The s suffix keeps the
    // embedded zeros.
    EXPECT_THAT(recorder.events, ElementsAre(CmTraced(2, 16, 3, 0, 1, 0x8000000000000002,
                                                      Raw(&queue, &event, event.GetTime().GetTicks(), 7001, 1) +
                                                          "/bank\0id\0T\0\0C\0Text\0"s)));
}

TEST_F(DatabaseTrace, SessionsChooseByLevelAndKeyword) {
    CmRecorder everything, operational(4, SmTraceKeyword::Events);
    for (const std::uint32_t severity : {0, 1, 2, 3, 4, 7})
        TraceDatabaseEvent(nullptr, {SmEventId{}, SmSeverity{severity}, ""});
    TraceTableOpenStop(nullptr);
    // Severities 0 to 3 give the ids 3 to 0, and both 4 and 7 give 4.
    EXPECT_THAT(everything.ids, ElementsAre(3, 2, 1, 0, 4, 4, 101));
    EXPECT_THAT(operational.ids, ElementsAre(3, 2, 1, 0));
}

TEST_F(DatabaseTrace, CallsTablesAndConnectionsHaveTheirPayloads) {
    CmRecorder recorder;
    const NmFile::CmDirectory directory("/d");
    const SmCallDescription call{{5, 6, SmCallDescription::NoIdentifier}, {"a"}, &directory};
    const SmConnectionDescription connection{"host", "10.0.0.1", 4000, true};
    // The served flag takes four bytes and the port two, and the address precedes the host name.
    const std::string self = Raw(this), peer = Raw(1, std::uint16_t{4000}) + "10.0.0.1\0host\0"s;
    TraceServerClientCallStart(this, "Op", call);
    TraceServerClientCallStop(this, "Op", call);
    TraceTableOpenStart(this, "T");
    TraceTableCloseStart(this, nullptr);
    TraceTableCloseStop(this);
    TraceAuthenticationSucceeded(this, &connection);
    TraceAuthenticationFailed(this, nullptr);
    TraceUnsupportedAuthenticationMethod(this, 8, 3, &connection);
    TraceSocketWorkerServeStart(this, &connection);
    TraceSocketWorkerServeEnd(this, &connection);
    // NoIdentifier has the same bytes as -1. The null second text becomes NULL, the directory
    // replaces the third, and the stop event carries no texts. A null connection gives six zero
    // bytes for flag and port.
    const std::vector<CmTraced> expected{
        {200, 0, 5, 1, 3, 1, self + "Op\0"s + Raw(5, 6, -1) + "a\0NULL\0/d\0"s},
        {201, 0, 5, 2, 3, 1, self + "Op\0"s + Raw(5, 6, -1)},
        {100, 0, 4, 1, 4, 4, self + "T\0"s},
        {102, 0, 4, 1, 5, 4, self + "NULL\0"s},
        {103, 0, 4, 2, 5, 4, self},
        {111, 0, 4, 2, 6, 16, self + peer},
        {112, 0, 2, 2, 6, 16, self + "\0\0\0\0\0\0NULL\0NULL\0"s},
        {114, 0, 2, 2, 6, 16, self + "\x08\0\x03\0"s + peer},
        {120, 0, 4, 1, 7, 8, self + peer},
        {121, 0, 4, 2, 7, 8, self + peer},
    };
    EXPECT_EQ(recorder.events, expected);
}

TEST(DatabaseTraceProvider, BothProvidersLiveUntilTheLastServerEnds) {
    CmRecorder recorder;
    int errors = 0;
    const NmTrace::CmSession primitives(NmTrace::PrimitivesProvider, 0, NmTrace::KeywordErrors, 0,
                                        [&](const auto&, const auto&) { ++errors; });
    UnregisterDatabaseTraceProvider();  // Without a registration this does nothing.
    RegisterDatabaseTraceProvider();
    RegisterDatabaseTraceProvider();
    for (int round = 0; round < 2; ++round) {
        // The count goes from 2 to 1 and then to 0, so only the first round records anything and
        // both totals stay at 1.
        UnregisterDatabaseTraceProvider();
        TraceTableOpenStop(nullptr);
        const NmError::CmError error("here", "Traced by the primitives");
        EXPECT_EQ(recorder.ids.size(), 1u);
        EXPECT_EQ(errors, 1);
    }
}

}  // namespace
}  // namespace NmDatabase
