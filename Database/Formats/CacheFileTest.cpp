/*
 * Tests the writing and reading of cache files through a temporary cache.xml, together with the
 * checksum behind it. The fixture's Write and Read feed and drain the callbacks of the handler, so
 * most tests compare whole lists of tables. The parameterized cases below work on raw texts
 * instead, and check which tables arrive before the file is accepted or refused.
 */
#include <gmock/gmock.h>

#include "Database/Formats/CacheFileChecksum.h"
#include "Database/Formats/MessagesForTests.h"
#include "Database/Formats/SamplesForTests.h"
#include "Database/Formats/XmlCacheConfigHandler.h"
#include "Database/Formats/XmlCacheFileSaxParser.h"
#include "Testing/FaultyFiles.h"
#include "Testing/TemporaryFolder.h"

namespace NmDatabase {
namespace {

using namespace NmSamples;
using namespace NmTesting;
using Handler = CmXmlCacheConfigHandler;
using Tables = std::vector<SmTableBankCacheInformation>;
using Texts = std::vector<std::string>;

class CacheFileTest : public testing::Test {
protected:
    // The handler asks for one table after another until the callback returns false. It must hand
    // over an empty table each time, or fields of the previous table would leak into the next.
    void Write(const Tables& tables) {
        auto next = tables.begin();
        Handler::WriteStorageBankCacheFile(mPath, [&](SmTableBankCacheInformation& table) {
            EXPECT_EQ(table, SmTableBankCacheInformation());
            if (next == tables.end()) return false;
            table = *next++;
            return true;
        });
    }
    // The callback gets the text of a table and not its fields, so each text goes through
    // ReadTableCacheInformation as it arrives.
    Tables Read() {
        Tables tables;
        Handler::ReadStorageBankCacheFile(mPath, [&](BankConfigurationVersion version, std::string& text) {
            EXPECT_EQ(version, BankConfigurationVersion::V12);
            Handler::ReadTableCacheInformation(text, tables.emplace_back());
        });
        return tables;
    }
    // The element form does not hold the password.
    static SmTableBankCacheInformation StoredTable() {
        // AsRead clears the flag that the readers do not set, so the result equals what Read
        // delivers for FullTable.
        SmTableBankCacheInformation table = AsRead(FullTable());
        table.configuration.encryptedPassword.clear();
        return table;
    }

    // Must be declared before mPath, which is built from it during initialization.
    CmTemporaryFolder mFolder;
    const std::string mPath = mFolder / "cache.xml";
};

TEST_F(CacheFileTest, IsWrittenAndReadAsTheFormatSays) {
    const SmTableBankCacheInformation bare{"T", 0, {}, {}};
    Write({FullTable(), bare});
    EXPECT_EQ(ReadText(mPath), CacheFile);
    EXPECT_EQ(Read(), (Tables{StoredTable(), bare}));
    Write({});
    EXPECT_EQ(Read(), Tables());
}

TEST_F(CacheFileTest, HasAChecksumThatFindsEachChangedBitAndThatOtherReadersPassOver) {
    Write({FullTable()});
    EXPECT_NO_THROW(VerifyChecksum(mPath)) << "Older files have none.";
    // Taken before the checksum is appended, so the loop below damages only bytes that the sum
    // covers.
    const std::size_t size = ReadText(mPath).size();
    AppendChecksum(mPath);
    EXPECT_NO_THROW(VerifyChecksum(mPath));
    EXPECT_EQ(Read(), (Tables{StoredTable()}));
    Texts tables;
    // Read gets by with the plain form here, so the SAX parser is called directly to show that it
    // passes over the comment too.
    CmXmlCacheFileSaxParser([&](auto, const std::string& text) { tables.push_back(text); }).Parse(mPath);
    EXPECT_EQ(tables.size(), 1u);
    const std::string text = ReadText(mPath);
    // Steps of 5 bits hit every byte at least once and, because 5 and 8 have no common factor,
    // each of the 8 bit positions in turn. A CRC finds any single changed bit.
    for (std::size_t bit = 0; bit < size * 8; bit += 5) {
        std::string damaged = text;
        damaged[bit / 8] = static_cast<char>(damaged[bit / 8] ^ (1 << bit % 8));
        WriteText(mPath, damaged);
        ASSERT_THROW(VerifyChecksum(mPath), NmError::CmError) << bit;
    }
}

TEST_F(CacheFileTest, HoldsMoreTablesAndLargerOnesThanItsBuffers) {
    Tables written(1000, FullTable()), expected(1000, StoredTable());
    for (std::size_t i = 0; i < written.size(); ++i) expected[i].name = written[i].name = std::to_string(i);
    // 70000 bytes exceed the writer's MaxCapacity of 65536. 600000 also exceed the reader's buffer
    // of 262144, so table 900 is not plain: the SAX parser starts over and must skip the 900
    // tables, 0 to 899, that were already delivered.
    for (const std::size_t length : {70000, 600000}) {
        expected[900].configuration.description = written[900].configuration.description = std::string(length, 'x');
        Write(written);
        // EXPECT_TRUE keeps a failure from printing a thousand tables.
        EXPECT_TRUE(Read() == expected) << length;
    }
}

TEST_F(CacheFileTest, ReportsWhicheverWriteFails) {
    const Tables tables(200, FullTable());
    Write(tables);
    const std::string complete = ReadText(mPath);
    // Each round moves the fault on by one. The loop ends with the first round in which no fault
    // has struck, and that round must leave the complete file.
    for (int failAt = 1, done = 0; !done; ++failAt) {
        SCOPED_TRACE(failAt);
        const CmFaultyFiles files(failAt);
        const bool reported = !MessagesOf([&] { Write(tables); }).empty();
        done = !files.HasStruck();
        // Only the failure of the final close, which follows a successful sync, may go unreported.
        EXPECT_TRUE(reported || (failAt >= files.GetChangeCount() && ReadText(mPath) == complete));
    }
}

TEST_F(CacheFileTest, PassesOnTheErrorOfTheCallback) {
    // The first text is read in the plain form. The second lacks the declaration, so its table
    // comes from the SAX parser. An exception of the caller has to leave both unchanged.
    for (const std::string& text : {CacheFile, std::string("<bank><table/></bank>")}) {
        WriteText(mPath, text);
        EXPECT_THROW(Handler::ReadStorageBankCacheFile(mPath, [](auto, auto&) { throw std::range_error(""); }),
                     std::range_error);
    }
}

// The tables are those delivered in total, even if the file is refused in the end: an error does
// not take back what came before it.
struct SmCacheCase {
    const char* name;
    std::string file;
    BankConfigurationVersion version;
    Texts tables;
    bool valid;
};
class CacheFileContent : public CacheFileTest, public testing::WithParamInterface<SmCacheCase> {};

TEST_P(CacheFileContent, DeliversEachTableOnce) {
    const SmCacheCase& expected = GetParam();
    WriteText(mPath, expected.file);
    Texts tables;
    const auto collect = [&](BankConfigurationVersion version, const std::string& text) {
        EXPECT_EQ(version, expected.version);
        tables.push_back(text);
    };
    // MessagesOf catches only CmError, so another kind of exception fails the test instead of
    // counting as a refusal.
    EXPECT_EQ(MessagesOf([&] { Handler::ReadStorageBankCacheFile(mPath, collect); }).empty(), expected.valid);
    EXPECT_EQ(tables, expected.tables);
}

constexpr auto V11 = BankConfigurationVersion::V11, V12 = BankConfigurationVersion::V12;
const std::string First = "<table><name>1</name></table>";
// The header and the first table are plain, so First is cut out of the file. What a case appends
// then brings in the SAX parser, which meets First again and must not deliver it twice.
const std::string Start = Declaration + "\n<bank version=\"1.2\">\n" + First;

// The expected texts are those that the SAX parser rebuilds: CDATA becomes an entity, a carriage
// return with line feed becomes a line feed, a tab in an attribute becomes a blank, and the
// Latin-1 byte F8 becomes the UTF-8 bytes C3 B8.
INSTANTIATE_TEST_SUITE_P(
    , CacheFileContent,
    testing::Values(
        SmCacheCase{"CommentAndCdata",
                    Start + "<table><!--</table>--><name><![CDATA[<]]></name></table></bank>",
                    V12,
                    {First, "<table><name>&lt;</name></table>"},
                    true},
        SmCacheCase{"LineEndsAndAttributesAreNormalized",
                    Start + "<table>\r\n<entry key=\"\t\"></entry></table></bank>\n",
                    V12,
                    {First, "<table>\n<entry key=\" \"></entry></table>"},
                    true},
        SmCacheCase{"Latin1",
                    "<?xml version='1.0' encoding='ISO-8859-1'?><bank version='1.2'><table>\xF8</table></bank>",
                    V12,
                    {"<table>\xC3\xB8</table>"},
                    true},
        SmCacheCase{"OldFormatDropsItsConfiguration",
                    "<bank>\n<configuration><a>x</a></configuration>\n<table/>" + First + "</bank>",
                    V11,
                    {"<table></table>", First},
                    true},
        SmCacheCase{"UnknownVersionIsTheOldFormat", "<bank version='1.3'>" + First + "</bank>", V11, {First}, true},
        SmCacheCase{"OtherRoot", "<banks>" + First + "</banks>", V11, {First}, false},
        SmCacheCase{"Empty", "", V11, {}, false}, SmCacheCase{"CutOffBetweenTables", Start + "\n", V12, {First}, false},
        SmCacheCase{"WrongEndTag", Start + "<table><name></size></table></bank>", V12, {First}, false},
        SmCacheCase{"ControlCharacter", Start + "<table>\x01</table></bank>", V12, {First}, false},
        SmCacheCase{"UnknownEntity", Start + "<table>&x;</table></bank>", V12, {First}, false},
        SmCacheCase{"TextAfterTheEnd", Start + "</bank>x", V12, {First}, false}),
    [](const auto& row) { return row.param.name; });

}  // namespace
}  // namespace NmDatabase
