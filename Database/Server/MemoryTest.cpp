// A session that ends while memory is short. Each allocation of its clean-up fails once.
#include <gtest/gtest.h>

#include "Database/ColumnBank/ColumnNames.h"
#include "Database/Operations/DirectRequestHandler.h"
#include "Database/Server/Server.h"
#include "Database/Server/SocketClientForTests.h"
#include "Testing/FailingMemory.h"
#include "Testing/FaultyFiles.h"
#include "Testing/ManualClock.h"
#include "Testing/TemporaryFolder.h"

namespace NmDatabase {
namespace {

// The number of the current thread's next allocation that fails. 0 stands for none.
constinit thread_local int failAt = 0;

TEST(SessionWithoutMemory, EndsWhicheverAllocationFails) {
    if (!NmTesting::CanAllocationsFail()) GTEST_SKIP() << "A sanitizer allocates the memory.";
    NmTesting::allocationFails = [] { return failAt > 0 && --failAt == 0; };
    const NmTesting::CmSkippedSyncs skippedSyncs;
    const NmTesting::CmManualClock clock(NmTesting::SmSleeps::AdvanceTheClock);
    const NmTesting::CmTemporaryFolder folder;
    const std::string bank = folder / "bank";
    CmServer server;
    // Generating a certificate would take most of the time.
    server.Start("<database_server>" + NmTesting::ReadText(SAMPLE_CERTIFICATE) + "<banks><bank><path>" + bank +
                     "</path></bank></banks></database_server>",
                 SmMaintenance::Without);
    int failures = 0;
    for (bool done = false; !done; ++failures) {
        SCOPED_TRACE(failures);
        CmDirectConnection session = server.Connect();
        const CmTableId table = session->OpenTable(
            SmCreateMode::OpenOrCreate,
            {.name = "Gate", .bankDirectory = NmFile::CmDirectory(bank), .columns = SmColumnSet::Standard});
        const CmCursorId cursor = session->OpenCursor(SmCursorKind::RecordingWrite, table);
        session->OpenCursor(SmCursorKind::TableRead, table);
        const CmColumnId media = session->GetColumnIdOfTableWriteCursor(cursor, MediaColumnName);
        CmRecord record = MakeGroup(failures, 1, 1000);
        const SmRecordToWrite toWrite{&record};
        session->AddRecords(cursor, {&toWrite, 1}, {&media, 1});
        failAt = failures + 1;
        try {
            server.Disconnect(session);
            session.reset();
        } catch (const std::exception&) {
            // The caller may be told.
        }
        done = failAt > 0;
        failAt = 0;
    }
    EXPECT_GT(failures, 10);
    server.Stop();
}

}  // namespace
}  // namespace NmDatabase
