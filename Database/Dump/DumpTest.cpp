/*
 * Copies a small folder through a reader and a writer that are opened on two temporary folders,
 * and compares what arrived with what was there. The tests share one chunk object, which still
 * holds the last delivered chunk when a transfer ends. The failure tests break the source, a chunk
 * or the target and check what remains.
 */
#include "Database/Dump/Dump.h"

#include <gtest/gtest.h>

#include "Database/Errors/CodedErrors.h"
#include "Testing/Errors.h"
#include "Testing/TemporaryFolder.h"

namespace {

namespace fs = std::filesystem;
using namespace NmDatabase;
using namespace NmTesting;
using CmFiles = std::map<std::string, std::string>;

class CmDump : public testing::Test {
protected:
    CmDump() {
        fs::create_directories(mSource / "media");
        for (const auto& [name, content] : mFiles) WriteText(mSource / name, content);
        // ReadTarget expects this marker, so a comparison also proves that the marker survived.
        WriteText(mTarget / "temporary.txt", "");
        mReader.Open(mSource.GetPath(), "key", "value");
        mWriter.Open(mTarget.GetPath());
    }
    CmFiles ReadTarget() const {
        CmFiles files;
        for (const auto& entry : fs::recursive_directory_iterator(mTarget.GetPath()))
            if (entry.is_regular_file())
                files[entry.path().lexically_relative(mTarget.GetPath())] = ReadText(entry.path());
        EXPECT_EQ(files.erase("temporary.txt"), 1u);
        return files;
    }
    void Transfer() {
        while (mReader.GetNextChunk(mChunk)) mWriter.PutNextChunk(mChunk);
    }

    const CmFiles mFiles{{"config.xml", "<table/>"}, {"empty", ""}, {"media/block0.blk", std::string(100'000, 'b')}};
    const CmTemporaryFolder mSource, mTarget;
    CmDumpReader mReader{SmBlockFileSettings()};
    CmDumpWriter mWriter{SmBlockFileSettings()};
    CmChunk mChunk;
};

TEST_F(CmDump, CopiesAllFilesAndProperties) {
    EXPECT_EQ(CodeOf<CmDumpReaderError>([&] { mReader.Open(mTarget.GetPath(), {}); }), CmDumpReaderError::Open);
    // Three files and one property make 3 + 1 = 4. The refused second Open has not disturbed the
    // list.
    EXPECT_EQ(mReader.GetNumberOfChunks(), 4u);
    Transfer();
    EXPECT_EQ(mChunk.GetType(), SmChunkType::Property);
    EXPECT_EQ(ReadTarget(), mFiles);
    EXPECT_EQ(mWriter.GetProperty("key", "none"), "value");
    EXPECT_EQ(mWriter.GetProperty("other", "none"), "none");
}

TEST_F(CmDump, AReaderThatLostAFileFailsForGood) {
    // The file was listed at Open, so its loss shows up when its chunk is requested.
    fs::remove(mSource / "empty");
    EXPECT_EQ(CodeOf<CmDumpReaderError>([&] { Transfer(); }), CmDumpReaderError::TransferChunk);
    // Putting the file back does not help, because the reader stays failed.
    WriteText(mSource / "empty", "");
    EXPECT_EQ(CodeOf<CmDumpReaderError>([&] { Transfer(); }), CmDumpReaderError::TransferChunk);
}

TEST_F(CmDump, ABadChunkUndoesTheImportButLeavesItsMarker) {
    Transfer();
    CmChunk unknown(4);
    unknown.Write("\0\0\0\3", 4);
    // The second chunk was accepted during the transfer. It is refused now because the first
    // failure is permanent.
    for (const CmChunk* chunk : {&unknown, &mChunk})
        EXPECT_EQ(CodeOf<CmDumpWriterError>([&] { mWriter.PutNextChunk(*chunk); }), CmDumpWriterError::TransferChunk);
    EXPECT_FALSE(mWriter.IsActive());
    EXPECT_EQ(ReadTarget(), CmFiles());
}

TEST_F(CmDump, ADeactivatedWriterLeavesTheFolderAlone) {
    Transfer();
    mWriter.Deactivate();
    // The same chunk was accepted before, so the deactivation alone causes the refusal, and unlike
    // a failed chunk it deletes nothing.
    EXPECT_THROW(mWriter.PutNextChunk(mChunk), CmDumpWriterError);
    EXPECT_EQ(ReadTarget(), mFiles);
}

TEST_F(CmDump, AFolderThatVanishedIsNotMadeAgain) {
    fs::remove_all(mTarget.GetPath());
    EXPECT_THROW(Transfer(), CmDumpWriterError);
    EXPECT_FALSE(fs::exists(mTarget.GetPath()));
}

}  // namespace
