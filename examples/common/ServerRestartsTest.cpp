// The database server, a process of its own, is restarted, killed and blocked while a host records pictures with motion
// and sound. What is played must be what the recorder has stored.
#include <gtest/gtest-spi.h>
#include <gtest/gtest.h>
#include <sys/prctl.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <chrono>
#include <csignal>
#include <iostream>
#include <memory>
#include <optional>
#include <thread>
#include <utility>
#include <vector>

#include "DatabaseRecorder.h"
#include "Host.h"
#include "Testing/ClipTimes.h"
#include "Testing/PacketData.h"
#include "Testing/TemporaryFolder.h"

namespace {

using namespace NmExamples;
using namespace NmTesting;
using namespace NmToolkit;

// It is made by fork, which is safe because this process has no other threads.
class CmServerProcess {
public:
    // One object stands for a chain of processes: Stop and Start can replace the server in
    // between, with the same description.
    explicit CmServerProcess(std::string description) : mDescription(std::move(description)) { Start(); }
    ~CmServerProcess() { Stop(SIGKILL); }
    // The parent returns right after the fork, when the server need not be listening yet, so a
    // caller has to retry its first connection. The child stays in here until SIGTERM comes.
    void Start() {
        mProcess = fork();
        if (mProcess != 0) return;
        // Otherwise the server would live on and keep its port if the test process died without
        // reaching the destructor.
        prctl(PR_SET_PDEATHSIG, SIGKILL);
        sigset_t end;
        sigemptyset(&end);
        sigaddset(&end, SIGTERM);
        // The signal is blocked before the server exists, because threads created later inherit
        // the mask and a SIGTERM that comes during the start then stays pending until sigwait
        // takes it. Unblocked, it would end the process without the server's destructor.
        sigprocmask(SIG_BLOCK, &end, nullptr);
        {
            const CmToolkit<> server(mDescription);
            int signal;
            sigwait(&end, &signal);
        }
        // The server is already destroyed here, which makes SIGTERM the orderly end and SIGKILL
        // the abrupt one. The exit handlers and stream buffers copied from the parent are skipped.
        _exit(0);
    }
    void Stop(int signal) {
        // This lets the destructor follow an explicit Stop.
        if (mProcess == 0) return;
        kill(mProcess, signal);
        // After the wait the old process is gone, so Start can use the same port and bank again.
        waitpid(std::exchange(mProcess, 0), nullptr, 0);
    }
    // Another process lets it go on, because this one waits for its answer.
    void Block() const {
        // A stopped process keeps its connections open but does not answer, so the recorder meets
        // a delay and not a broken connection.
        kill(mProcess, SIGSTOP);
        const pid_t helper = fork();
        if (helper == 0) {
            std::this_thread::sleep_for(std::chrono::milliseconds(200));
            kill(mProcess, SIGCONT);
            _exit(0);
        }
        // A real wait would last until the helper has resumed the server, and no record would meet
        // a blocked one.
        waitpid(helper, nullptr, WNOHANG);
    }

private:
    const std::string mDescription;
    pid_t mProcess = 0;
};

// Calls the function until it succeeds.
template <class Function>
void Insist(Function function) {
    const auto end = std::chrono::steady_clock::now() + std::chrono::minutes(5);
    for (;;) try {
            return function();
        } catch (const std::runtime_error&) {
            // The clock is read after a failure, so the function is called at least once and the
            // caller gets the last error. Other kinds of exceptions pass through at once.
            if (std::chrono::steady_clock::now() > end) throw;
            std::this_thread::sleep_for(std::chrono::milliseconds(10));
        }
}

CmClip MakeGroup(int first, int length) {
    CmClip pictures;
    for (int i = first; i < first + length; ++i) {
        // The number makes each payload unique, so a lost, doubled or misplaced picture shows when
        // the lists are compared. MakeGroup(130, 10) gives "picture 130" to "picture 139", all
        // with the time of picture 130 as the last argument.
        const std::string text = "picture " + std::to_string(i);
        const auto* const payload = reinterpret_cast<const std::uint8_t*>(text.data());
        pictures.push_back(
            MakeVideoPacket(NmMediaProcessing::SmVideoCodec::H264, {payload, text.size()}, TimeOf(i), TimeOf(first)));
    }
    return pictures;
}

// What the database has to play.
struct SmPlainList {
    // Pictures and sound in the order in which they were stored, without the records that were
    // lost.
    std::vector<std::string> payloads;
    std::vector<std::int64_t> moving, still;  // The times of pictures.
};

std::string GetPayload(const ImMediaData& packet) {
    return {reinterpret_cast<const char*>(packet.GetMediaBodyPointer()), packet.GetMediaBodySize()};
}

// Returns how many records were lost.
int Record(const std::string& description, std::uint16_t port, const std::string& bank, SmPlainList& list,
           SmPlainList& door) {
    constexpr int groups = 40, length = 10;
    const CmClip sound = MakeAudioClip({.milliseconds = groups * length * PictureInterval});
    CmServerProcess server(description);
    std::optional<CmDatabaseConnection> connection;
    // The server has just been forked and may not listen yet.
    Insist([&] { connection.emplace(port); });
    CmTableRecorder table(*connection, bank, "gate", SmSigning::On);
    // It is used so rarely that only the other one notices that the connection was lost.
    CmTableRecorder doorTable(*connection, bank, "door", SmSigning::On);
    int lost = 0;
    const auto add = [&](const CmClip& packets, std::optional<bool> hasMotion) {
        std::vector<std::unique_ptr<CmPacketData>> owned;
        std::vector<ImMediaData*> record;
        for (const SmClipPacket& packet : packets)
            record.push_back(owned.emplace_back(std::make_unique<CmPacketData>(packet, hasMotion)).get());
        try {
            table.Add(record);
        } catch (const std::runtime_error&) {
            // A lost record is counted but not repeated, and its packets do not enter the lists.
            ++lost;
            return;
        }
        for (const ImMediaData* packet : record) {
            list.payloads.push_back(GetPayload(*packet));
            if (hasMotion) (*hasMotion ? list.moving : list.still).push_back(packet->GetBeginTimeStamp());
        }
    };
    // A group becomes three records: five pictures, one packet of sound, five pictures. The server
    // is stopped or blocked after the first of them, in the middle of a group.
    for (int group = 0; group < groups; ++group) {
        const CmClip pictures = MakeGroup(group * length, length);
        const auto middle = pictures.begin() + length / 2;
        // Groups 0 to 2 of every ten are still and 3 to 9 are moving.
        const bool hasMotion = group % 10 >= 3;
        add({pictures.begin(), middle}, hasMotion);
        if (group == 5) server.Stop(SIGTERM);
        if (group == 15) server.Stop(SIGKILL);
        if (group == 25) server.Block();
        add({sound[static_cast<std::size_t>(group * length + length / 2)]}, std::nullopt);
        // Four records fall into each outage: sound and second half of group 5, first half and
        // sound of group 6. The second half of group 6 has no key frame and is the fifth, so two
        // outages make the 10 that the test expects.
        if (group == 6 || group == 16) {
            server.Start();
            // Without this wait the number of lost records would depend on how fast the server
            // starts.
            Insist([&] { const CmDatabaseConnection probe(port); });
        }
        add({middle, pictures.end()}, hasMotion);
        if (group % 10 == 9) {
            CmPacketData picture(pictures.front(), /*hasMotion=*/false);
            doorTable.Add({&picture});
            door.payloads.push_back(GetPayload(picture));
        }
    }
    doorTable.Close();
    table.Close();
    server.Stop(SIGTERM);
    return lost;
}

void ExpectPlayed(const CmRegistration& database, const std::string& table, const SmPlainList& list) {
    std::vector<std::string> played;
    const auto end = std::chrono::steady_clock::now() + std::chrono::minutes(5);
    do {  // What was recorded before the kill is repaired first.
        // Play begins at the front again, so an incomplete earlier pass must not remain.
        played.clear();
        Play(DescribeTable(database, table), [&](const ImData& record) {
            for (const ImMediaData* packet : dynamic_cast<const ImMediaDataVector&>(record).GetMediaDataVector())
                played.push_back(GetPayload(*packet));
        });
    } while (played.size() < list.payloads.size() && std::chrono::steady_clock::now() < end);
    EXPECT_EQ(played, list.payloads);

    std::vector<std::pair<std::int64_t, std::int64_t>> periods;
    Play(DescribeTable(database, table, "column='Motion_Sequence'"),
         [&](const ImData& motion) { periods.emplace_back(motion.GetBeginTimeStamp(), motion.GetEndTimeStamp()); });
    // Sound can have moved a picture by a millisecond.
    const auto isMoving = [&](std::int64_t time) {
        // The period is widened by a millisecond on both sides: one from 1000 to 2000 covers the
        // times 999 to 2000.
        return std::any_of(periods.begin(), periods.end(),
                           [&](const auto& each) { return each.first <= time + 1 && time < each.second + 1; });
    };
    for (const std::int64_t time : list.moving) EXPECT_TRUE(isMoving(time)) << time - ClipBeginTime;
    // A still picture may begin just where a motion ends. With an end of 2000, isMoving(2000) is
    // true but isMoving(2001) is false, hence the added millisecond.
    for (const std::int64_t time : list.still) EXPECT_FALSE(isMoving(time + 1)) << time - ClipBeginTime;
}

TEST(RecorderDeathTest, GoesOnWhenTheServerIsRestartedKilledAndBlocked) {
    const auto run = [] {
        const CmTemporaryFolder folder;
        const std::uint16_t port = FindFreePort();
        const std::string bank = folder / "bank";
        const std::string description =
            Describe("source", "qvks",
                     "<database_server><banks><bank><path>" + bank +
                         "</path></bank></banks><socket_communication><port_number>" + std::to_string(port) +
                         "</port_number></socket_communication></database_server>");
        SmPlainList gate, door;
        // Twice, two records come while the server is down. The third continues a group whose key frame was lost.
        EXPECT_EQ(Record(description, port, bank, gate, door), 10);
        // Record has stopped its own server by now, so this one can take over the bank and the
        // port.
        const CmRegistration database("database", description);
        ExpectPlayed(database, "gate", gate);
        ExpectPlayed(database, "door", door);
    };
    GTEST_FLAG_SET(death_test_style, "threadsafe");  // The server is made by fork, so there must be no other threads.
    const auto runAndReport = [&] {
        using CmReporter = testing::ScopedFakeTestPartResultReporter;
        testing::TestPartResultArray failures;
        {
            // The expectations fail in the child process of the death test, where the parent does
            // not see them. They are collected here, printed, and turned into the exit code.
            const CmReporter reporter(CmReporter::INTERCEPT_ALL_THREADS, &failures);
            run();
        }
        for (int i = 0; i < failures.size(); ++i) std::cerr << failures.GetTestPartResult(i);
        std::exit(failures.size() == 0 ? 0 : 1);
    };
    EXPECT_EXIT(runAndReport(), testing::ExitedWithCode(0), "");
}

}  // namespace
