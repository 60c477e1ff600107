/*
 * Runs the helpers of the example hosts against real toolkits: a dictionary entry that is still
 * held when its process exits, a recorder that waits for motion, and the event queue of a database
 * connection. The database server runs inside the test process and is reached over TCP, so it has
 * to exist before the first connection is made.
 */
#include "Host.h"

#include <gtest/gtest.h>

#include <chrono>
#include <cstdlib>
#include <memory>
#include <thread>

#include "DatabaseRecorder.h"
#include "Testing/TemporaryFolder.h"

using namespace NmExamples;

// The dictionary's exit handler deletes the toolkit first, because the pointer was initialized before the handler was
// registered.
TEST(RegistrationDeathTest, AStaticOneMayOutliveItsToolkit) {
    const auto run = [] {
        static std::unique_ptr<CmRegistration> registration;
        registration = std::make_unique<CmRegistration>(
            "folder", "<toolkit type='source'><provider>imagefolder</provider></toolkit>");
        std::exit(0);
    };
    // The child starts the program anew instead of continuing a copy of this process, so its
    // static objects are initialized in the order of a fresh start.
    GTEST_FLAG_SET(death_test_style, "threadsafe");
    EXPECT_EXIT(run(), testing::ExitedWithCode(0), "^$");
}

TEST(GroupCollector, RecordsOnMotionOnlyAndTellsWhyThereIsNone) {
    const CmGroupCollector groups("still",
                                  Describe("source", "imagefolder",
                                           "<folder>" FRAMES "</folder><frames_per_second>100</frames_per_second>"
                                           "<frames_to_read_ahead>3</frames_to_read_ahead>"),
                                  /*length=*/10, OnMotion);
    std::string log;
    // Gives up after 6000 waits of 10 ms, about a minute. The entries are joined, because others
    // may come before the expected one.
    for (int i = 0; i < 6000 && log.find("NoMotionProperty") == std::string::npos; ++i) {
        log += groups.ReadLog();
        std::this_thread::sleep_for(std::chrono::milliseconds(10));
    }
    EXPECT_NE(log.find("NoMotionProperty"), std::string::npos) << log;
    EXPECT_EQ(groups.Read(/*timeout=*/0), nullptr);
}

TEST(DatabaseConnection, ReadsEvents) {
    const NmTesting::CmTemporaryFolder folder;
    const std::uint16_t port = FindFreePort();
    const CmToolkit<> server(Describe("source", "qvks",
                                      "<database_server><banks><bank><path>" + (folder / "bank") +
                                          "</path></bank></banks><socket_communication><port_number>" +
                                          std::to_string(port) +
                                          "</port_number></socket_communication>"
                                          "</database_server>"));
    CmDatabaseConnection connection(port);
    connection.ListenForEvents();
    EXPECT_FALSE(connection.ReadEvent(/*timeout=*/0));
    // The constructor logs in, so this second connection fails at once, and the first one gets the
    // event about it.
    EXPECT_THROW(CmDatabaseConnection(port, "wrong"), std::runtime_error);
    const auto event = connection.ReadEvent(/*timeout=*/50000);
    ASSERT_TRUE(event);
    EXPECT_EQ(event->id, 1007u);
    EXPECT_NE(event->message.find("authentication failed"), std::string::npos);
}
