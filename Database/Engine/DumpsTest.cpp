// Exports and imports of tables.
#include <gmock/gmock.h>

#include <filesystem>

#include "Database/Engine/EngineForTests.h"
#include "Testing/Errors.h"
#include "Testing/FaultyFiles.h"

using namespace NmDatabase;
using namespace NmTesting;
using NmError::CmError;
using testing::HasSubstr;
namespace fs = std::filesystem;

namespace {

// The copy of `Gate` brings the numbers 0 to 3, and `Door` has 3 to 5 in the other bank. With
// `Door` as its archive source, the copy must be read together with it as 0 to 5, also after a
// restart.
TEST_P(Engine, ImportsAnEncryptedTableIntoAnotherBank) {
    db.Record("Gate", "a", 0, 0);
    db->Public_EncryptTable("Gate", {"first", encryption_algorithm_t::Des, 0});
    db->Public_EncryptTable("Gate", {"second", encryption_algorithm_t::Aes, 0});
    db.Record("Gate", "a", 0, 3);
    db.Record("Door", "b", 3, 5);
    const auto writer = Copy("Gate", "Copy");
    EXPECT_EQ(CodeOf<CmTableError>([&] { db->Public_OpenTable("Copy"); }), CmTableError::BeingDumped);
    db->Public_CloseTableDumpWriter("Copy", writer.get(), SmImport::Commit, "Door");
    EXPECT_EQ(db.Read("Door"), Numbers(0, 5));
    RestartWithoutCache();
    EXPECT_EQ(db.Read("Door"), Numbers(0, 5));
}

TEST_P(Engine, NeverKeepsHalfAnImport) {
    db.Record("Gate", "a", 0, 3);
    const CmTablePtr open = db->Public_OpenTable("Gate");
    EXPECT_EQ(CodeOf<CmTableError>([&] { db->Public_OpenTableDumpWriter("Gate"); }), CmTableError::OpenDumpWriter);
    db->Public_CloseTable(open);

    // In the first round the disk works and the empty chunk itself is refused. In the second the
    // disk fails as well. Either way the later commit must fail and leave no table.
    for (const int failAt : {CmFaultyFiles::Never, 1}) {
        const auto writer = Copy("Gate", "Copy");
        {
            // The disk may also refuse to remove what has been stored so far.
            const CmFaultyFiles disk(failAt, CmFaultyFiles::SmFault::AllAfter);
            EXPECT_THROW(db->Public_PutNextChunkOfTableDump(*writer, CmChunk()), CmError);
        }
        EXPECT_THROW(db->Public_CloseTableDumpWriter("Copy", writer.get(), SmImport::Commit, {}), CmError);
        EXPECT_FALSE(Exists("Copy"));
    }

    auto writer = Copy("Gate", "Copy");
    // The table goes with its bank while the writer is still open, so the commit finds none.
    // Adding the bank again must not bring the copy back.
    db->Public_RemoveBank(db.GetPath("b"), SmBankFiles::Keep);
    EXPECT_THROW(db->Public_CloseTableDumpWriter("Copy", writer.get(), SmImport::Commit, {}), CmError);
    db->Public_AddBank(db.Describe("b"));
    EXPECT_FALSE(Exists("Copy"));

    writer = Copy("Gate", "Copy");
    // This import is never closed. The request for its configuration would wait for the writer,
    // and the stop request makes it give up.
    db.repairInfo.RequestStop();
    EXPECT_THAT(FailureOf([&] { db->Public_GetConfigurationOfTable("Copy"); }),
                HasSubstr("Error getting configuration"));
    // A pending stop request would also end the loading of banks after the restart, which has to
    // delete the unfinished folder.
    db.repairInfo.ClearStopRequest();
    Restart();
    EXPECT_FALSE(fs::exists(db.GetPath("b") + "/Copy"));
    RestartWithoutCache();
    EXPECT_EQ(db.Read("Gate"), Numbers(0, 3));
}

TEST_P(Engine, ASplitEndsTheExportOfALiveTable) {
    db.Record("Gate", "a", 0, 3);
    const auto reader = db->Public_OpenTableDumpReader("Gate");
    CmChunk chunk;
    ASSERT_TRUE(db->Public_GetNextChunkOfTableDump(*reader, chunk));
    db.Record("Gate", "a", 3, 6);  // The folder now has other files with the same names.
    EXPECT_THROW(db->Public_GetNextChunkOfTableDump(*reader, chunk), CmDumpReaderError);
    // Closing must still work after the reader has failed.
    db->Public_CloseTableDumpReader("Gate", reader.get());
}

}  // namespace
