/*
 * Runs CmRandomAccessFile on real temporary files while replaced system calls count, shorten or
 * fail its transfers. A replacement takes effect where it is constructed, so its place before or
 * after the opening of the file decides whether the opening passes through it too. The last test
 * feeds made-up numbers to the free-space queries of CmDirectory.
 */
#include "Primitives/File/RandomAccessFile.h"

#include <gtest/gtest.h>

#include "Primitives/File/Directory.h"
#include "Testing/Errors.h"
#include "Testing/FaultyFiles.h"
#include "Testing/TemporaryFolder.h"

using namespace NmFile;
using NmTesting::CodeOf;
using NmTesting::ReadText;

namespace {

// Transfers at most three bytes in each call, which the system is allowed to do.
class CmShortTransfers : public NmTesting::CmForwardingFiles {
    ssize_t ReadAt(int file, void* buffer, std::size_t count, std::uint64_t offset) override {
        return mNext.ReadAt(file, buffer, std::min<std::size_t>(count, 3), offset);
    }
    // Joins the pieces first because the limit can cut across them: "abcd", "", "e" and "fghijkl"
    // give "abc" in the first call and "def" in the next.
    ssize_t WriteAt(int file, std::span<const iovec> pieces, std::uint64_t offset) override {
        std::string all;
        for (const iovec& piece : pieces) all.append(static_cast<const char*>(piece.iov_base), piece.iov_len);
        const iovec first{all.data(), std::min<std::size_t>(all.size(), 3)};
        return mNext.WriteAt(file, std::span(&first, 1), offset);
    }
};

TEST(RandomAccessFile, SplitsTransfersAtItsLimits) {
    const NmTesting::CmTemporaryFolder folder;
    CmRandomAccessFile file(folder / "file", SmOpenMode::CreateNew, SmAccess::ReadWrite);
    file.SetTransferLimits(3, 5);
    // Constructed after the file was created, so the count below covers the writes alone.
    const NmTesting::CmFaultyFiles counter;
    // These are 12 bytes with a limit of 5, so the calls carry 5, 5 and 2 bytes. The empty piece
    // must not cost a call.
    file.WriteAt(0, {{"abcd", 4}, {"", 0}, {"e", 1}, {"fghijkl", 7}});
    EXPECT_EQ(counter.GetChangeCount(), 3);
    std::string text(20, '?');
    text.resize(file.ReadAt(0, text.data(), text.size()));
    EXPECT_EQ(text, "abcdefghijkl");
}

TEST(RandomAccessFile, ReadsAndWritesAtOffsetsDespiteShortTransfers) {
    const NmTesting::CmTemporaryFolder folder;
    const CmShortTransfers shortTransfers;
    const CmRandomAccessFile file(folder / "file", SmOpenMode::CreateNew, SmAccess::ReadWrite);
    file.WriteAt(2, {{"abcd", 4}, {"", 0}, {"e", 1}, {"fghijkl", 7}});
    file.WriteAt(3, "B", 1);
    file.StartWriteBack();
    // The explicit length keeps the two zeros of the gap before offset 2, at which a plain literal
    // would end.
    EXPECT_EQ(ReadText(folder / "file"), std::string("\0\0aBcdefghijkl", 14));

    // Cuts the 14 bytes to 10, so a read from offset 2 gets 8 bytes and one from offset 11 gets
    // none.
    file.SetSize(10);
    std::string text(20, '?');
    text.resize(file.ReadAt(2, text.data(), text.size()));
    EXPECT_EQ(text, "aBcdefgh");
    EXPECT_EQ(file.ReadAt(11, text.data(), 1), 0u);

    // A three-byte transfer ends in the middle of a two-byte piece, so the next call has to resume
    // inside it.
    const std::vector<CmRandomAccessFile::SmPiece> many(200, {"xy", 2});
    file.WriteAt(0, many);
    EXPECT_EQ(file.GetSize(), 400u);
}

TEST(RandomAccessFile, ReportsEachFailure) {
    const NmTesting::CmTemporaryFolder folder;
    CmRandomAccessFile file(folder / "file", SmOpenMode::CreateNew, SmAccess::Write);
    // Constructed after the opening, which therefore succeeds.
    const NmTesting::CmFaultyFiles files(1, NmTesting::CmFaultyFiles::SmFault::AllAfter);
    char byte;
    EXPECT_EQ(CodeOf<CmFileError>([&] { (void)file.ReadAt(0, &byte, 1); }), CmFileError::ReadFile);
    EXPECT_EQ(CodeOf<CmFileError>([&] { file.WriteAt(0, "abcd", 4); }), CmFileError::WriteFile);
    EXPECT_EQ(CodeOf<CmFileError>([&] { file.SetSize(0); }), CmFileError::SetFileSize);
    EXPECT_EQ(CodeOf<CmFileError>([&] { file.Sync(); }), CmFileError::Flush);
    EXPECT_EQ(CodeOf<CmFileError>([&] { file.Close(); }), CmFileError::WriteFile);
    EXPECT_FALSE(file.IsOpen());
    // Half of the failed write has reached the file, and the failed SetSize has not removed it.
    EXPECT_EQ(ReadText(folder / "file"), "ab");
}

TEST(FreeSpace, CanBeSetByATest) {
    NmTesting::CmFakeFreeSpace space;
    space.Set("/disk", SmSpace{10, 100});
    space.Set("/disk/broken", std::nullopt);
    // "/disk/bank" has no entry of its own and gets the numbers of "/disk".
    EXPECT_EQ(CmDirectory::GetAvailableSpace("/disk/bank"), 10u);
    EXPECT_EQ(CmDirectory::GetTotalSpace("/disk/bank"), 100u);
    EXPECT_EQ(CodeOf<CmFileError>([] { CmDirectory::GetAvailableSpace("/disk/broken"); }), CmFileError::GetSpace);
}

}  // namespace
