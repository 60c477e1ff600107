/*
 * Pins down the byte layout of file and property chunks and checks that damaged or hostile input
 * is refused. The helpers move whole strings in and out of a chunk, so that expected bytes can be
 * written as literals. The name cases run through one parameterized test, which writes into a
 * temporary folder and then looks at what is on disk.
 */
#include "Database/Chunks/Chunk.h"

#include <gtest/gtest.h>

#include "Testing/Errors.h"
#include "Testing/TemporaryFolder.h"

namespace {

using namespace NmDatabase;
using namespace NmTesting;
using namespace std::string_literals;

// Allocate comes first because it drops the old content and makes the capacity exactly that of the
// new bytes, so one chunk can be refilled.
void Fill(CmChunk& chunk, const std::string& bytes) {
    chunk.Allocate(bytes.size());
    chunk.Write(bytes.data(), bytes.size());
}

std::string ReadAll(CmChunk& chunk) {
    std::string bytes(1000, '\0');
    bytes.resize(chunk.Read(bytes.data(), bytes.size()));
    return bytes;
}

TEST(Chunk, HasTheDocumentedBytes) {
    const CmTemporaryFolder folder;
    WriteText(folder / "a.txt", "Hi");
    CmChunk chunk;
    CmFileChunk::ReadFromFile(chunk, folder.GetPath(), "a.txt"s, {});
    // Type 1, name length 5, the name, then the content without a length of its own: it runs to
    // the end of the chunk.
    EXPECT_EQ(ReadAll(chunk), "\0\0\0\1\0\0\0\5a.txtHi"s);
    CmPropertyChunk::SetKeyAndValue(chunk, "k", "vw");
    EXPECT_EQ(ReadAll(chunk), "\0\0\0\2\0\0\0\1k\0\0\0\2vw"s);
    // The property takes 4 + 4 + 1 + 4 + 2 = 15 bytes, so 15 of the 20 offered bytes are stored.
    EXPECT_EQ(chunk.Write(std::string(20, 'x').data(), 20), 15u);
}

TEST(Chunk, RefusesAPropertyThatIsCutAnywhere) {
    const std::string whole = "\0\0\0\2\0\0\0\1k\0\0\0\2vw"s;
    CmChunk chunk;
    for (std::size_t size = 0; size < whole.size(); ++size) {
        Fill(chunk, whole.substr(0, size));
        EXPECT_THROW(CmPropertyChunk::GetKeyAndValue(chunk), NmError::CmError) << size;
    }
    Fill(chunk, whole);
    EXPECT_EQ(CmPropertyChunk::GetKeyAndValue(chunk), std::pair("k"s, "vw"s));
}

struct SmNameCase {
    // Names the case in test output, whereas fileName is a std::string because one case contains a
    // NUL.
    const char* name;
    std::string fileName;
    const char* written;  // Null if the name is refused.
};
void PrintTo(const SmNameCase& c, std::ostream* out) { *out << c.name; }
class CmChunkFileName : public testing::TestWithParam<SmNameCase> {};

TEST_P(CmChunkFileName, StaysInsideTheFolder) {
    const SmNameCase& c = GetParam();
    const CmTemporaryFolder folder;
    CmChunk chunk;
    // The length must fit the last byte of its field. The longest name, 33 components, has 33 + 32
    // = 65 characters.
    Fill(chunk, "\0\0\0\1\0\0\0"s + static_cast<char>(c.fileName.size()) + c.fileName + "content");
    const auto code = CodeOf<NmFile::CmFileError>([&] { CmFileChunk::WriteToFile(chunk, folder / "table", {}); });
    if (c.written != nullptr) {
        EXPECT_EQ(ReadText(folder / "table/" + c.written), "content");
    } else {
        EXPECT_EQ(code, NmFile::CmFileError::WriteFile);
        // The table folder does not exist beforehand, so this also shows that a refused name
        // creates no folder.
        EXPECT_TRUE(std::filesystem::is_empty(folder.GetPath()));
    }
}
// Nested(3) gives "a/a/a". The depth must be at least 1, or the recursion does not end.
std::string Nested(int depth) { return depth == 1 ? "a" : "a/" + Nested(depth - 1); }
INSTANTIATE_TEST_SUITE_P(
    , CmChunkFileName,
    testing::Values(SmNameCase{"BackslashSeparates", "media\\block0.blk", "media/block0.blk"},
                    SmNameCase{"DotsInsideAName", "a..b/..c", "a..b/..c"}, SmNameCase{"Parent", "../x", nullptr},
                    SmNameCase{"ParentAfterBackslash", "a\\..\\..\\x", nullptr}, SmNameCase{"Absolute", "/x", nullptr},
                    SmNameCase{"AbsoluteWithBackslash", "\\x", nullptr}, SmNameCase{"Drive", "C:x", nullptr},
                    SmNameCase{"Empty", "", nullptr}, SmNameCase{"Folder", "a/", nullptr},
                    SmNameCase{"NulHidesAParent", "..\0/x"s, nullptr},
                    SmNameCase{"TooDeepToRemove", Nested(CmFileChunk::MaxDepth + 1), nullptr}),
    [](const auto& info) { return std::string(info.param.name); });

}  // namespace
