/*
 * Tests the text functions of the log by themselves, and then CmLog on real files in a temporary
 * folder. The fixture gives the log a clock that returns mNow, so a test moves through days by
 * changing that member and then adds an entry, which makes the log act on the new time. Most
 * checks compare the folder's file names or contents afterwards. Some tests replace the file calls
 * or the rights of files to bring about failures that a disk, another process or another user
 * would cause.
 */
#include "Primitives/Log/Log.h"

#include <gmock/gmock.h>
#include <sys/stat.h>

#include <filesystem>
#include <regex>
#include <thread>

#include "Testing/FaultyFiles.h"
#include "Testing/TemporaryFolder.h"

using namespace NmLog;
using NmTesting::ReadText;
using NmTesting::WriteText;
using NmTimeStamp::CmTimeSpan;
using NmTimeStamp::CmTimeStamp;
using testing::ElementsAre;
namespace fs = std::filesystem;

TEST(LogFormat, NamesFilesByPrefixDateAndNumber) {
    EXPECT_EQ(FormatLogFileName("server", {2024, 3, 5, 12}), "server_2024_03_05-12.log");
    struct SmCase {
        const char *prefix, *name;
        std::uint32_t number;  // 0 if the file does not belong to this log.
    };
    // The prefix is compared literally and from the first character, so "db(1" needs no escaping
    // and "backlog" is not taken for "log". 4294967297 is 2^32 + 1, which would become 1 if it
    // wrapped around in 32 bits.
    for (const SmCase& c : {SmCase{"server", "server_2024_03_05-12.log", 12},
                            {"log", "backlog_2024_03_05-1.log", 0},
                            {"db(1", "db(1_2024_03_05-1.log", 1},
                            {"", "_2024_03_05-1.log", 1},
                            {"server", "server_2024_03_05-0.log", 0},
                            {"server", "server_2024_03_05-.log", 0},
                            {"server", "server_2024_03_05-4294967297.log", 0},
                            {"server", "server_2024_3_05-1.log", 0},
                            {"server", "server_-024_03_05-1.log", 0},
                            {"server", "server_2024_03_05-1.log.gz", 0},
                            {"server", "server_2024_03_05-1", 0},
                            {"server", "server", 0}}) {
        const auto name = ParseLogFileName(c.prefix, c.name);
        EXPECT_EQ(name ? name->number : 0, c.number) << c.name;
    }
}

TEST(LogFormat, WritesALine) {
    const std::string line =
        FormatLogEntry(CmTimeStamp(2024, 3, 5, 14, 7, 9, 45, false), 4712, "ERROR", "Bank not found");
    // The offset from UTC is matched by a pattern because it depends on the time zone of the
    // machine.
    EXPECT_TRUE(std::regex_match(
        line, std::regex(R"(2024-03-05 14:07:09\.045[+-]\d\d:\d\d \[  4712\] ERROR       - Bank not found)")))
        << line;
    // Lies in the second that this thread formatted last, so the text comes from the cache and
    // just the milliseconds are replaced. 45 followed by 7 shows that no digit of the former entry
    // remains.
    const CmTimeStamp later = CmTimeStamp(2024, 3, 5, 14, 7, 9, 7, false);
    EXPECT_EQ(FormatLogEntry(later, 1, "", "").substr(0, 23), "2024-03-05 14:07:09.007") << "in the same second";
    EXPECT_EQ(EncodeLogEntry("a\nb\n", true), "\r\na\r\nb\r\n");
}

class CmLogOnDisk : public testing::Test {
protected:
    // With the small default limit of 100 bytes, a few entries are enough to start another file.
    void Open(std::uint32_t maxAge = 30, std::uint64_t maxSize = 100) { mLog.Open(mPath, "log", maxAge, maxSize); }
    // Asks for a leading line break, so each entry takes two bytes more than its text.
    void Add(const std::string& entry) { mLog.AddLogEntryNoFormatting(entry, true, true); }
    std::string Read(const std::string& name) const { return ReadText(mPath + "/" + name); }
    std::vector<std::string> GetNames() const {
        std::vector<std::string> names;
        for (const auto& each : fs::directory_iterator(mPath)) names.push_back(each.path().filename());
        std::sort(names.begin(), names.end());
        return names;
    }

    NmTesting::CmTemporaryFolder mFolder;
    // Neither folder of this path exists at first, so Open has to create both unless the test does
    // so.
    const std::string mPath = mFolder / "new/logs";
    // An hour before midnight, so that adding one or two hours reaches the next day. It is
    // declared before mLog, whose clock reads it, and so outlives the log.
    CmTimeStamp mNow{2024, 3, 5, 23, 0, 0, 0, false};
    CmLog mLog{[this] { return mNow; }};
};

TEST_F(CmLogOnDisk, StartsAFileWhenTheSizeOrTheDayIsOver) {
    Open();
    Add(std::string(60, 'a'));
    // On disk the file has 62 + 40 = 102 bytes, since both line breaks of this entry are stored as
    // two bytes.
    Add(std::string(36, 'b') + "\n");  // 62 + 37 + 1 bytes are exactly the limit.
    Add("c");
    EXPECT_EQ(Read("log_2024_03_05-1.log"), "\r\n" + std::string(60, 'a') + "\r\n" + std::string(36, 'b') + "\r\n");
    EXPECT_EQ(Read("log_2024_03_05-2.log"), "\r\nc");
    Add(std::string(200, 'd'));
    EXPECT_EQ(Read("log_2024_03_05-3.log").size(), 202u) << "a long entry goes whole into a file of its own";
    mNow += CmTimeSpan(0, 2);
    Add("e");
    EXPECT_EQ(Read("log_2024_03_06-1.log"), "\r\ne");
    mNow -= CmTimeSpan(0, 2);
    // File 3 already exceeds the limit with its 202 bytes, so the entry needs number 4 on the
    // former day.
    Add("f");
    EXPECT_EQ(Read("log_2024_03_05-4.log"), "\r\nf") << "the clock went back";
}

TEST_F(CmLogOnDisk, ContinuesExistingFiles) {
    fs::create_directories(mPath);
    // Number 2 is absent, so the log has to continue after the highest number instead of counting
    // files. The last two names pass ParseLogFileName, which does not validate dates, and Open
    // must cope with days that do not exist.
    for (const char* name : {"log_2024_03_05-1.log", "log_2024_03_05-3.log", "backlog_2024_03_05-9.log",
                             "log_2024_02_30-1.log", "log_0000_00_00-1.log"})
        WriteText(mPath + "/" + name, "x");
    Open();
    Add("a");
    EXPECT_EQ(Read("log_2024_03_05-3.log"), "x\r\na");
    Add(std::string(100, 'b'));
    EXPECT_EQ(Read("log_2024_03_05-4.log").size(), 102u);
    EXPECT_EQ(Read("backlog_2024_03_05-9.log"), "x");
}

TEST_F(CmLogOnDisk, DeletesFilesThatAreTooOld) {
    fs::create_directories(mPath);
    for (const char* name : {"log_2024_03_02-1.log", "log_2024_03_03-1.log", "log_2024_03_04-1.log",
                             "log_2024_03_04-7.log", "backlog_2020_01_01-1.log"})
        WriteText(mPath + "/" + name, "x");
    // An age of 2 keeps today and the day before: on 5 March the files of 2 and 3 March go, and an
    // hour later those of 4 March.
    Open(2);
    // The log has already found this file in Open, so deleting it fails later. Add would throw if
    // that counted as an error.
    fs::remove(mPath + "/log_2024_03_02-1.log");  // As if another process had deleted it.
    Add("a");
    EXPECT_THAT(GetNames(), ElementsAre("backlog_2020_01_01-1.log", "log_2024_03_04-1.log", "log_2024_03_04-7.log",
                                        "log_2024_03_05-1.log"));
    mNow += CmTimeSpan(0, 1);
    Add("b");
    EXPECT_THAT(GetNames(), ElementsAre("backlog_2020_01_01-1.log", "log_2024_03_05-1.log", "log_2024_03_06-1.log"));
    mLog.Close();
    // The extremes of the age: 0 must not reach today's file, and the largest value must not upset
    // the calculation of the oldest day to keep.
    for (const std::uint32_t age : {0u, 0xFFFFFFFFu}) {
        Open(age);
        Add("c");
        mLog.Close();
    }
    EXPECT_EQ(Read("log_2024_03_06-1.log"), "\r\nb\r\nc\r\nc") << "today's file is never deleted";
}

TEST_F(CmLogOnDisk, AClockThatIsAheadForAMomentDeletesNothing) {
    Open(30);
    // The entries fall on 6 March, 7 March, 6 May, 7 March and 8 March, which makes four files. On
    // 6 May those of March are 60 days old, twice the maximum age, and still stay.
    for (const int days : {1, 1, 60, -60, 1}) {
        mNow += CmTimeSpan::FromDays(days);
        Add("a");
    }
    EXPECT_EQ(GetNames().size(), 4u);
    // A real pause of a month is over after a day.
    mNow += CmTimeSpan::FromDays(40);
    // This is 17 April. The files of March are too old now, but the first entry after the gap
    // leaves them alone, and the one on the next day deletes them. The file of 6 May lies in the
    // future and stays.
    Add("a");
    EXPECT_EQ(GetNames().size(), 5u);
    mNow += CmTimeSpan::FromDays(1);
    Add("a");
    EXPECT_THAT(GetNames(), ElementsAre("log_2024_04_17-1.log", "log_2024_04_18-1.log", "log_2024_05_06-1.log"));
}

TEST_F(CmLogOnDisk, RemovesTheOldestDetailOfADayThatIsTooLarge) {
    constexpr std::uint64_t maxSize = 1000, maxSizeOfDay = 5000;
    mLog.Open(mPath, "log", 30, maxSize, maxSizeOfDay);
    const auto readAll = [&] {
        std::string text;
        for (const std::string& name : GetNames()) text += Read(name);
        return text;
    };
    // The lines after the first, one of them empty, carry no level of their own. They must be kept
    // with the error that they belong to.
    mLog.AddLogEntry("ERROR", "first problem\n\nits cause");
    for (int i = 0; i < 1000; ++i) {
        // An entry takes about 76 bytes in two lines, so 1000 of them are some 15 times the limit
        // of the day. Removing one must take its second line along.
        mLog.AddLogEntry("INFO", "refused " + std::to_string(i) + "\nand more");
        // Puts an entry that must stay right behind "refused 500", which must go, so whole files
        // cannot simply be dropped.
        if (i == 500) mLog.AddLogEntry("WARNING", "second problem");
        // Checked after each entry, because the limit must hold all the time and not just at the
        // end. One file's size is allowed on top: 5000 + 1000 bytes.
        ASSERT_LE(readAll().size(), maxSizeOfDay + maxSize);
    }
    const std::string text = readAll();
    EXPECT_THAT(text, testing::StartsWith("\r\n2024-03-05 23:00:00.000"));
    for (const char* kept : {"ERROR       - first problem\r\n\r\nits cause\r\n", "second problem\r\n", "refused 999"})
        EXPECT_THAT(text, testing::HasSubstr(kept));
    EXPECT_THAT(text, testing::Not(testing::HasSubstr("refused 500")));
    // Dozens of files are begun on the way, so those that have lost their content must not remain
    // as empty files.
    EXPECT_LE(GetNames().size(), 8u);
}

TEST_F(CmLogOnDisk, WritesTheEntryEvenIfAnOldFileCannotBeDeleted) {
    fs::create_directories(mPath);
    const std::string old = mPath + "/log_2020_01_01-1.log";
    WriteText(old, "x");
    // Stands for a log that was in use the day before. After a long gap the first entry would not
    // try to delete anything, as the test of the clock shows.
    WriteText(mPath + "/log_2024_03_04-1.log", "x");
    ::chmod(old.c_str(), 0444);
    Open();
    // Add reports the failed deletion, yet both entries must be in the file. The second one throws
    // again because the deletion is tried anew.
    for (const char* entry : {"a", "b"}) EXPECT_THROW(Add(entry), CmLogError);
    EXPECT_EQ(Read("log_2024_03_05-1.log"), "\r\na\r\nb");
    ::chmod(old.c_str(), 0644);
    Add("c");
    EXPECT_FALSE(fs::exists(old));
}

TEST_F(CmLogOnDisk, FileRemovedByHandIsStartedAnew) {
    Open();
    for (const std::string& removed : {mPath + "/log_2024_03_05-1.log", mPath}) {
        Add(std::string(90, 'a'));
        fs::remove_all(removed);
        // The log looks at its file again when the second changes. Until then it would go on
        // writing to the removed file, which stays usable through the open handle.
        mNow += CmTimeSpan::FromSeconds(1);
        Add("b");
        EXPECT_EQ(Read("log_2024_03_05-1.log"), "\r\nb") << removed;
    }
}

TEST_F(CmLogOnDisk, OnlyTheFoldersGroupMayShareTheFiles) {
    const auto getRights = [&](const std::string& path) {
        return static_cast<unsigned>(fs::status(path).permissions());
    };
    const std::string file = mPath + "/log_2024_03_05-1.log";
    struct SmCase {
        mode_t umask;
        unsigned folder;  // 0 if the log creates it.
        unsigned expected;
    };
    // The expected rights are 0600 plus the group's read and write bits of the folder: 0755 & 0060
    // is 0040, which gives 0640. A umask of 0077 does not take the group's bits away, and the bits
    // for others in 0777 are not passed on.
    for (const SmCase& c :
         {SmCase{0, 0, 0600}, {0022, 0, 0600}, {0, 0777, 0660}, {0077, 0770, 0660}, {0, 0755, 0640}}) {
        fs::remove_all(mPath);
        // The umask belongs to the whole process, so it is put back before the checks.
        const mode_t before = ::umask(c.umask);
        if (c.folder != 0) {
            fs::create_directories(mPath);
            ::chmod(mPath.c_str(), c.folder);
        }
        Open();
        Add("a");
        mLog.Close();
        ::umask(before);
        EXPECT_EQ(getRights(file), c.expected) << std::oct << c.umask << " " << c.folder;
        EXPECT_EQ(getRights(mPath), c.folder != 0 ? c.folder : 0700);
    }
    ::chmod(file.c_str(), 0644);
    // The file has content by now, and the log adjusts the rights of empty files alone.
    Open();
    Add("b");
    EXPECT_EQ(getRights(file), 0644u) << "the host's change is kept";
}

// Two processes that log to the same folder may create it, or delete its old files, at the same time.
TEST_F(CmLogOnDisk, ToleratesAnotherProcessInTheSameFolder) {
    // Installs itself in place of the current file calls while it exists. Both overrides do the
    // work and then report the error that a caller sees if another process was faster, so the
    // result on disk is right although the call fails.
    class CmFasterOther : public NmFile::CmFileCalls {
    public:
        CmFasterOther() : mReplaced(Replace(*this)) {}
        ~CmFasterOther() override { Replace(mReplaced); }
        int MakeFolder(int folder, const char* name) override {
            (void)CmFileCalls::MakeFolder(folder, name);
            errno = EEXIST;
            return -1;
        }
        int Remove(int folder, const char* name, int flags) override {
            (void)CmFileCalls::Remove(folder, name, flags);
            errno = ENOENT;
            return -1;
        }

    private:
        CmFileCalls& mReplaced;
    };
    const CmFasterOther other;
    Open();
    Add("a");
    // Leads to 14 April. The file of 5 March is too old by then but survives this first entry
    // after a gap, so Remove is exercised by the entry of the next day.
    mNow += CmTimeSpan(39, 12);
    Add("b");
    mNow += CmTimeSpan::FromDays(1);
    Add("c");
    EXPECT_THAT(GetNames(), ElementsAre("log_2024_04_14-1.log", "log_2024_04_15-1.log"));
}

// Such as one of another user. Root could open that, so a pipe and a folder stand for it.
TEST_F(CmLogOnDisk, TheNextFileReplacesOneThatCannotBeOpened) {
    fs::create_directories(mPath + "/log_2024_03_06-1.log");
    // Opening a pipe for writing without a reader fails at once with O_NONBLOCK, where it would
    // otherwise wait forever.
    ASSERT_EQ(::mkfifo((mPath + "/log_2024_03_05-1.log").c_str(), 0600), 0);
    mLog.Open(mPath, "log", 30, 100, 150);
    Add("a");
    EXPECT_EQ(Read("log_2024_03_05-2.log"), "\r\na");
    mNow += CmTimeSpan(0, 2);
    // Each entry takes 2 + 91 = 93 bytes and fills a file, so they get the numbers 2 to 4 behind
    // the folder. Their 279 bytes exceed the day's 150, which makes the log go through the day's
    // files.
    for (const char* entry : {"b", "c", "d"}) Add(entry + std::string(90, '.'));
    EXPECT_EQ(Read("log_2024_03_06-4.log").substr(0, 3), "\r\nd") << "the limit of a day passes over the folder";
}

TEST_F(CmLogOnDisk, ADiskErrorLosesOnlyOneEntry) {
    // Moves the failure one call further in each round, until a round ends without one. That last
    // round must keep all three entries, the others exactly two.
    for (int failAt = 1, done = 0; !done; ++failAt) {
        SCOPED_TRACE(failAt);
        fs::remove_all(mPath);
        fs::create_directories(mPath);
        Open();
        {
            // Lives in its own block so that Open, Close and the reading of the result are not
            // disturbed.
            const NmTesting::CmFaultyFiles files(failAt);
            for (const char* entry : {"first", "second", "third"}) Add(entry);
            done = !files.HasStruck();
        }
        mLog.Close();
        const std::string text = Read("log_2024_03_05-1.log");
        int whole = 0;
        for (const char* entry : {"\r\nfirst", "\r\nsecond", "\r\nthird"})
            whole += text.find(entry) != std::string::npos;
        EXPECT_EQ(whole, done ? 3 : 2) << text;
    }
}

TEST_F(CmLogOnDisk, ReportsErrors) {
    const auto codeAndCause = [](const auto& work) -> std::string {
        try {
            work();
        } catch (const CmLogError& error) {
            const NmError::CmError* cause = error.GetNestedError();
            return std::to_string(error.GetErrorCode()) + " " + error.what() +
                   (cause ? std::string("|") + cause->what() : "");
        }
        return "none";
    };
    EXPECT_EQ(codeAndCause([&] { mLog.AddLogEntry("INFO", "x"); }),
              "1 Error adding log entry!|The log must be opened before an entry can be added");
    // A plain file where the parent folder should be makes creating the folder fail. The failed
    // Open must leave the log closed, or the later one would be refused.
    WriteText(mFolder / "new", "a file in the way");
    EXPECT_THAT(codeAndCause([&] { Open(); }), testing::StartsWith("0 Error creating log file directory!|"));
    fs::remove(mFolder / "new");
    Open();
    EXPECT_EQ(codeAndCause([&] { Open(); }), "0 Opening log failed because it is already open!");
}

TEST_F(CmLogOnDisk, EntriesOfManyThreadsStayWhole) {
    // 400 entries of 62 bytes are 24800 bytes, far below this limit, so all of them are in file 1.
    Open(30, 1 << 20);
    std::vector<std::thread> threads;
    for (int i = 0; i < 4; ++i)
        threads.emplace_back([this] {
            for (int n = 0; n < 100; ++n) mLog.AddLogEntry("INFO", "Started");
        });
    for (std::thread& each : threads) each.join();
    const std::string text = Read("log_2024_03_05-1.log");
    const std::regex line("\r\n2024-03-05 23:00:00\\.000[+-]\\d\\d:\\d\\d \\[ *\\d+\\] INFO        - Started");
    EXPECT_EQ(std::distance(std::sregex_iterator(text.begin(), text.end(), line), {}), 400);
    // All entries are equally long if the thread IDs fit their column, so a remainder would reveal
    // stray bytes between the matches.
    EXPECT_EQ(text.size() % 400, 0u);
}
