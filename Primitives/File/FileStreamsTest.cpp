#include "Primitives/File/FileStreams.h"

#include <gtest/gtest.h>

#include "Primitives/File/ErrorChainForTests.h"
#include "Primitives/File/File.h"
#include "Primitives/File/FileHelpers.h"
#include "Testing/FaultyFiles.h"
#include "Testing/TemporaryFolder.h"

using namespace NmFile;
using NmTesting::ReadText;
using NmTesting::WriteText;

namespace {

constexpr std::uint32_t Standard = 0, System = 1;

std::string ReadSome(NmCommon::ImInputStream& stream, std::size_t count) {
    std::string text(count, '?');
    text.resize(stream.Read(text.data(), count));
    return text;
}

}  // namespace

// These tests run on both implementations.
class CmFileStream : public testing::TestWithParam<std::uint32_t> {
protected:
    NmCountedPtr::CmCountedPtrTSFast<ImFileStream> Open(std::uint32_t openMode, std::uint32_t access,
                                                        std::uint64_t preallocation = 0) const {
        return CmFile(mPath).OpenFileStream(openMode,
                                            CmFile::SmFileStreamOptions(GetParam(), access, 5, preallocation));
    }

    NmTesting::CmTemporaryFolder mFolder;
    const std::string mPath = mFolder / "file";
};
INSTANTIATE_TEST_SUITE_P(, CmFileStream, testing::Values(Standard, System),
                         [](const auto& info) { return std::string(info.param == Standard ? "Standard" : "System"); });

TEST_P(CmFileStream, OpensAsTheModeSays) {
    struct SmCase {
        std::uint32_t mode;
        std::uint32_t access;
        const char* onOld;  // The content after opening an existing file, or null if that fails.
        bool opensMissing;
    };
    using Mode = SmOpenMode;
    const bool standard = GetParam() == Standard;
    for (const std::uint32_t access : {SmAccess::Write, SmAccess::ReadWrite})
        for (const SmCase& c : {SmCase{Mode::CreateNew, access, nullptr, true},
                                {Mode::CreateOrReplace, access, "", true},
                                {Mode::OpenExisting, access, "old", false},
                                {Mode::OpenOrCreate, access, "old", true},
                                {Mode::EmptyExisting, access, "", standard},
                                {99, access, "old", false}}) {
            SCOPED_TRACE(testing::Message() << "mode " << c.mode << " access " << access);
            WriteText(mPath, "old");
            EXPECT_EQ(ErrorsOf([&] { Open(c.mode, c.access); }).substr(0, 1), c.onOld != nullptr ? "n" : "6");
            EXPECT_EQ(ReadText(mPath), c.onOld != nullptr ? c.onOld : "old");
            CmFile(mPath).Delete();
            EXPECT_EQ(ErrorsOf([&] { Open(c.mode, c.access); }).substr(0, 1), c.opensMissing ? "n" : "6");
            EXPECT_EQ(CmFile(mPath).GetState(), c.opensMissing ? 1 : 0);
        }
}

TEST_P(CmFileStream, ReadsAndWritesAtItsPosition) {
    const auto stream = Open(SmOpenMode::CreateNew, SmAccess::ReadWrite);
    EXPECT_EQ(stream->Write("0123456789", 10), 10u);
    EXPECT_EQ(stream->GetStreamOffset(), 10u);
    stream->Seek(-4, SmSeekOrigin::End);
    EXPECT_EQ(ReadSome(*stream, 4), "6789");
    stream->Seek(8, SmSeekOrigin::Begin);
    EXPECT_EQ(ReadSome(*stream, 4), "89") << "the end makes it short and is no error";
    EXPECT_EQ(ReadSome(*stream, 4), "");
    EXPECT_EQ(stream->GetSize(), 10u) << "also right after the end was met";
    EXPECT_EQ(stream->Write("ab", 2), 2u);
    stream->Seek(-3, SmSeekOrigin::Current);
    EXPECT_EQ(ReadSome(*stream, 9), "9ab");
    stream->Seek(1, 7);
    EXPECT_EQ(stream->GetStreamOffset(), 1u) << "an unknown origin is the beginning";
    EXPECT_EQ(stream->GetSize(), 12u);
    EXPECT_EQ(stream->GetStreamOffset(), 1u);
    EXPECT_EQ(ErrorsOf([&] { stream->Seek(-13, SmSeekOrigin::End); }).substr(0, 2), "25");
    stream->Seek(0, SmSeekOrigin::Begin);
    stream->Flush();
    EXPECT_EQ(ReadText(mPath), "0123456789ab");
}

TEST_P(CmFileStream, PreallocationSetsTheLength) {
    for (const std::uint32_t mode : {SmOpenMode::OpenOrCreate, SmOpenMode::CreateOrReplace})
        for (const std::size_t oldSize : {0, 5'000'000}) {
            WriteText(mPath, std::string(oldSize, 'x'));
            {
                const auto stream = Open(mode, SmAccess::Write, 1 << 20);
                EXPECT_EQ(stream->GetSize(), 1u << 20);
                EXPECT_EQ(stream->GetStreamOffset(), 0u);
                stream->Write("abc", 3);
            }
            EXPECT_EQ(CmFile(mPath).GetSize(), 1u << 20);
            EXPECT_EQ(ReadText(mPath).substr(0, 3), "abc");
        }
    const auto reader = Open(SmOpenMode::OpenExisting, SmAccess::Read, 10);
    EXPECT_EQ(reader->GetSize(), 1u << 20) << "reading changes nothing";
}

TEST_P(CmFileStream, ReportsAFullDisk) {
    const auto stream = CmFile(std::string("/dev/full"))
                            .OpenOutputFileStream(SmOpenMode::OpenExisting, CmFile::SmStreamOptions(GetParam(), 0, 0));
    const std::string data(100'000, 'x');
    EXPECT_EQ(ErrorsOf([&] { stream->Write(data.data(), data.size()); }).substr(0, 2), "15");
}

TEST_P(CmFileStream, RefusesToReadWhatItCannotRead) {
    const CmFile::SmStreamOptions options(GetParam(), 0, 0);
    EXPECT_EQ(ErrorsOf([&] { CmFile(mPath).OpenInputFileStream(options); }).substr(0, 1), "6");
    EXPECT_EQ(ErrorsOf([&] { CmFile(mFolder.GetPath()).OpenInputFileStream(options); }).substr(0, 1), "6")
        << "a directory";
    WriteText(mPath, "old");
    EXPECT_EQ(ErrorsOf([&] { Open(SmOpenMode::CreateOrReplace, SmAccess::Read); }), "6");
    EXPECT_EQ(ReadText(mPath), "old");
}

// The system may transfer fewer bytes than requested.
class CmCountingCalls : public CmFileCalls {
public:
    CmCountingCalls() : mReplaced(Replace(*this)) {}
    ~CmCountingCalls() override { Replace(mReplaced); }
    ssize_t Read(int file, void* buffer, std::size_t count) override {
        sizes.push_back(count);
        return CmFileCalls::Read(file, buffer, std::min(count, most));
    }
    ssize_t Write(int file, const void* data, std::size_t count) override {
        sizes.push_back(count);
        return CmFileCalls::Write(file, data, std::min(count, most));
    }
    std::vector<std::size_t> sizes;
    std::size_t most = SIZE_MAX;

private:
    CmFileCalls& mReplaced;
};

TEST(SystemFileStream, RespectsTransferLimitsAndContinuesShortTransfers) {
    const NmTesting::CmTemporaryFolder folder;
    const std::string path = folder / "file", data(10000, 'x');
    using Sizes = std::vector<std::size_t>;
    CmCountingCalls calls;
    NmCountedPtr::CmCountedPtrTSFast<ImOutputFileStream> out;
    CmFileHelpers::OpenOutputFileStream(path, out, SmOpenMode::CreateNew, CmFile::SmStreamOptions::ForOutput(0, 4096));
    EXPECT_EQ(out->Write(data.data(), 0), 0u);
    out->Write(data.data(), data.size());
    EXPECT_EQ(calls.sizes, (Sizes{4096, 4096, 1808}));

    calls.sizes.clear();
    NmCountedPtr::CmCountedPtrTSFast<ImInputFileStream> in;
    CmFileHelpers::OpenInputFileStream(path, in, CmFile::SmStreamOptions::ForInput(5, 0));
    EXPECT_EQ(ReadSome(*in, 10000), data);
    EXPECT_EQ(calls.sizes, (Sizes{10000}));

    calls.most = 3000;
    in->Seek(0, SmSeekOrigin::Begin);
    EXPECT_EQ(ReadSome(*in, 10000), data);
    out->Seek(0, SmSeekOrigin::Begin);
    EXPECT_EQ(out->Write(data.data(), data.size()), data.size());
    EXPECT_EQ(ReadText(path), data);
    calls.most = 0;
    EXPECT_EQ(ErrorsOf([&] { out->Write("abc", 3); }), "15") << "nothing moves and nothing fails";
}

TEST(SystemFileStream, FailedPreallocationKeepsTheFile) {
    const NmTesting::CmTemporaryFolder folder;
    WriteText(folder / "file", "old");
    const NmTesting::CmFaultyFiles fullDisk(2);  // The first change is the opening.
    EXPECT_EQ(ErrorsOf([&] {
                  CmFile(folder / "file")
                      .OpenOutputFileStream(SmOpenMode::OpenOrCreate, CmFile::SmStreamOptions::ForOutput(1000));
              }),
              "26 system");
    EXPECT_EQ(ReadText(folder / "file"), "old");
}

TEST(FileStreamFactory, UnknownImplementationOpensNothing) {
    const NmTesting::CmTemporaryFolder folder;
    EXPECT_FALSE(CmFile(folder / "file").OpenFileStream(SmOpenMode::CreateNew, {7, SmAccess::Write}));
    EXPECT_EQ(CmFile(folder / "file").GetState(), 0);
}
