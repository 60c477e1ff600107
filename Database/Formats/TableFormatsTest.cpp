/*
 * Tests the texts of single tables: the compact 1.3 text, the 1.2 configuration file and the two
 * dialects of the old format 1.1. The helpers run one text through one reader and return a fresh
 * result, so that a field the reader leaves out shows as its default. Written texts are compared
 * byte for byte with the samples, and refused ones by their complete chain of messages.
 */
#include <gmock/gmock.h>

#include "Database/Formats/MessagesForTests.h"
#include "Database/Formats/SamplesForTests.h"
#include "Database/Formats/XmlCacheConfigHandler.h"
#include "Testing/Program.h"
#include "Testing/TemporaryFolder.h"

namespace NmDatabase {
namespace {

using namespace NmSamples;
using namespace NmTesting;
using Handler = CmXmlCacheConfigHandler;

SmTableBankCacheInformation ReadTableText(std::string text) {
    SmTableBankCacheInformation table;
    Handler::ReadTableCacheInformation(text, table);
    return table;
}

// Reads a table entry in the old format. ReadConfigFile reaches the other old dialect, that of
// configuration files, if the root has no version or an old one.
SmTableBankCacheInformationV11 ReadEntryV11(const std::string& text) {
    SmTableBankCacheInformationV11 table;
    Handler::ReadTableCacheInformationV11(text, table);
    return table;
}

// The version in the result tells which of its members, v11 or v12, has been filled. Errors of the
// reader pass through, and the folder is removed either way.
SmVersionedTableConfiguration ReadConfigFile(const std::string& text) {
    const CmTemporaryFolder folder;
    WriteText(folder / "config.xml", text);
    SmVersionedTableConfiguration result;
    Handler::ReadVersionedTableConfigFile(folder / "config.xml", result);
    return result;
}

std::string Repeat(const std::string& text, int count) {
    std::string all;
    while (count-- > 0) all += text;
    return all;
}

TEST(TableText, IsWrittenAndReadAsTheFormatSays) {
    EXPECT_EQ(Handler::WriteTableCacheInformation(FullTable()), CompactText);
    // A table with nothing but a name still gets its size, archive source and signing algorithm.
    // The other attributes are left out.
    EXPECT_EQ(Handler::WriteTableCacheInformation({"T", 0, {}, {}}),
              Declaration + R"(<bank version="1.3"><t t1="T" t4="0" t7="" t8="none"/></bank>)");
    EXPECT_EQ(ReadTableText(CompactText), AsRead(FullTable()));
}

TEST(TableConfigFile, IsWrittenAndReadAsTheFormatSays) {
    const CmTemporaryFolder folder;
    Handler::WriteTableConfigFileWithCache(folder / "config.xml", FullTable());
    EXPECT_EQ(ReadText(folder / "config.xml"), ConfigFile);
    Handler::WriteTableConfigFile(folder / "config.xml", {});
    EXPECT_EQ(ReadText(folder / "config.xml"), Declaration + "\t<bank version=\"1.2\">\n\t</bank>\n");

    SmTableBankCacheInformation expected = AsRead(FullTable());
    // The configuration file holds neither name nor size, and no password, so these come back as
    // defaults.
    expected.name.clear();
    expected.size = 0;
    expected.configuration.encryptedPassword.clear();
    const SmVersionedTableConfiguration result = ReadConfigFile(ConfigFile);
    EXPECT_EQ(result.version, BankConfigurationVersion::V12);
    EXPECT_EQ(result.v12, expected);
    // ReadTableCacheInformation takes the element form too, and must agree with the file reader on
    // it.
    EXPECT_EQ(ReadTableText(ConfigFile), expected);
}

// Four writers get the same bad bytes, in element text as well as in attributes. xmllint serves as
// an independent judge of the results, and reading two of them back shows what became of the
// bytes.
TEST(AllWriters, ProduceXmlWhateverBytesTheSettingsHold) {
    // A control character, a zero, a lone continuation byte, an overlong form, a surrogate, U+FFFF, a valid character
    // of four bytes, and a character that is cut off.
    const std::string hostile(
        "a\x01\0b\x80"
        "c\xC0\xAF"
        "d\xED\xA0\x80"
        "e\xEF\xBF\xBF\xF0\x9F\x8E\xA5\xE2\x82",
        22);
    // Each refused byte becomes one blank, so the length stays 22: the surrogate ED A0 80 gives
    // three blanks and the cut-off E2 82 gives two. The valid character of four bytes survives
    // whole.
    const std::string cleaned = "a  b c  d   e   \xF0\x9F\x8E\xA5  ";
    std::string everyByte;
    for (int byte = 0; byte < 256; ++byte) everyByte += static_cast<char>(byte);

    SmTableBankCacheInformation table = FullTable();
    table.configuration.description = hostile;
    // The sequence `]]>` may not stand in the text of an element, so its last character has to be
    // escaped.
    table.configuration.group = everyByte + "]]>";
    table.configuration.metaData = {{everyByte, hostile}};
    SmBankConfiguration bank;
    bank.description = hostile + everyByte;
    bank.passwords = {{everyByte, hostile}};

    const CmTemporaryFolder folder;
    bool first = true;
    Handler::WriteStorageBankCacheFile(folder / "1", [&](auto& next) {
        next = table;
        // Returns true once and then false, so the file gets exactly one table.
        return std::exchange(first, false);
    });
    Handler::WriteTableConfigFileWithCache(folder / "2", table);
    WriteText(folder / "3", Handler::WriteTableCacheInformation(table));
    Handler::WriteStorageConfigFile(folder / "4", bank);

    // With --noout the documents themselves are not printed, so anything there is to read would be
    // a complaint.
    CmProgram xmllint({"xmllint", "--noout", folder / "1", folder / "2", folder / "3", folder / "4"});
    EXPECT_EQ(xmllint.ReadAll(), "");
    EXPECT_EQ(xmllint.Wait(), 0);
    EXPECT_EQ(ReadConfigFile(ReadText(folder / "2")).v12.configuration.description, cleaned);
    EXPECT_EQ(ReadTableText(ReadText(folder / "3")).configuration.description, cleaned);
}

TEST(TableText, ReadsNumbersLeniently) {
    constexpr std::uint64_t Max = 18446744073709551615u;
    // Reading stops at the first character that is not a digit, after blanks and a sign. A minus
    // wraps around, so -1 gives 2^64 - 1, and a number that is too large stops at the same
    // maximum.
    const std::pair<const char*, std::uint64_t> cases[] = {{"12abc", 12},
                                                           {"abc", 0},
                                                           {" \n+7", 7},
                                                           {"-1", Max},
                                                           {"18446744073709551615", Max},
                                                           {"99999999999999999999", Max}};
    for (const auto& [text, size] : cases)
        EXPECT_EQ(ReadTableText(std::string("<table><size>") + text + "</size></table>").size, size) << text;
    // 2^64 / 10000 milliseconds, rounded up, would wrap to less than one.
    EXPECT_GT(
        ReadTableText(R"(<b version="1.3"><t t6="1844674407370956"/></b>)").configuration.bufferedTimeToKeep.GetDays(),
        1000000);
}

TEST(TableText, ChoosesTheReaderByVersion) {
    // The same content carries a name for both readers, once as an element and once as an
    // attribute, so the name that comes back tells which reader ran. The unknown `colour` and `t9`
    // must not disturb either.
    const std::string children = R"(><name>element</name><colour/><t t1="attribute" t9=""/></b>)";
    EXPECT_EQ(ReadTableText("<b" + children).name, "element");
    EXPECT_EQ(ReadTableText("<b version=''" + children).name, "element");
    // Neither the spelling of the attribute in capitals nor a version above 1.3 keeps the text
    // from the attribute reader.
    EXPECT_EQ(ReadTableText("<b VERSION='2.0'" + children).name, "attribute");
}

TEST(TableText, FindsAMetaDataKeyOnlyInTheFirstAttribute) {
    // Both readers get the same entry, whose key comes second. The table text reader drops the
    // entry without an error, while the file reader finds the key by its name.
    const std::string text = R"(<bank version="1.2"><meta_data><entry x="" key="k">v</entry></meta_data></bank>)";
    EXPECT_TRUE(ReadTableText(text).configuration.metaData.empty());
    EXPECT_EQ(ReadConfigFile(text).v12.configuration.metaData.at("k"), "v");
}

TEST(TableText, LimitsTheDepthHoweverTheTagsAreDisguised) {
    // Exactly 1000 levels are still allowed.
    EXPECT_NO_THROW(ReadTableText(Repeat("<a>", 1000) + Repeat("</a>", 1000)));
    // These 2000 groups lie side by side, so the depth never exceeds two. The tag that closes
    // itself after a quoted `>` and the tag inside the comment must not be counted as open levels.
    EXPECT_NO_THROW(ReadTableText("<a>" + Repeat("<a b='>'/><!--<a>--><a></a>", 2000) + "</a>"));
    // Each piece opens one level and hides it behind a false end, such as `/>` in a quoted value
    // or `</a>` in a comment. Some pieces are not well-formed, yet the message must be that of the
    // limit, so the limit has to strike before any complaint about syntax.
    for (const char* level : {"<a>", "<a b='/>'>", "<a><!-- > </a> -->", "<a><![CDATA[> </a>]]>", "<a><?p > </a>?>",
                              "<a><!DOCTYPE [[]> </a>]>", "<a='>", "<a '=\"/>\">", "<a><!x </a>"})
        EXPECT_EQ(MessagesOf([&] { ReadTableText(Repeat(level, 200000)); }),
                  "XML Parse error:elements nest deeper than 1000 levels")
            << level;
}

// One set of settings goes through the file reader and the entry reader, and both must give the
// same configuration. `stickers` and `link` have no field to go to and are passed over.
TEST(FormatV11, ReadsEveryFieldInBothDialects) {
    const std::string settings = R"(
        <description>Yard</description><group>South</group><enable_buffering>true</enable_buffering>
        <buffered_millisecs_to_keep>500</buffered_millisecs_to_keep><stickers><s/></stickers>
        <archive><link/><source>Live</source></archive>
        <encryption><enabled>true</enabled><size_to_encrypt>64</size_to_encrypt>
          <password_selection>password_b</password_selection>
          <passwords><password_a>AA</password_a><password_b>BB</password_b></passwords></encryption>
        <meta_data><entry key="k">v</entry></meta_data><signing><algorithm>SHA2</algorithm></signing>)";
    SmTableConfigurationV11 expected;
    expected.description = "Yard";
    expected.group = "South";
    // In this format buffering is only a flag, and `true` stands for buffering on disk.
    expected.preBufferMode = pre_buffer_mode_t::Disk;
    expected.bufferedTimeToKeep = NmTimeStamp::CmTimeSpan::FromMilliseconds(500);
    expected.archiveSource = "Live";
    // The text names no algorithm. Enabled encryption alone means DES here.
    expected.encryptionAlgorithm = encryption_algorithm_t::Des;
    expected.sizeToEncrypt = 64;
    expected.passwordSelection = password_selection_t::PasswordB;
    expected.passwordA = "AA";
    expected.passwordB = "BB";
    expected.metaData = {{"k", "v"}};
    expected.signingAlgorithm = signing_algorithm_t::Sha2;

    // The unknown `colour` is passed over in an old file, whereas a file of version 1.2 is refused
    // for it.
    const SmVersionedTableConfiguration file = ReadConfigFile("<bank version='1.1'><colour/>" + settings + "</bank>");
    EXPECT_EQ(file.version, BankConfigurationVersion::V11);
    EXPECT_EQ(file.v11, expected);
    // The blanks around the size do not matter. The begin time of -5 wraps to 2^64 - 5, and the
    // flag for valid times stays false although a time was read.
    EXPECT_EQ(
        ReadEntryV11("<table><name>Old</name><size> 9 </size>" + settings +
                     "<column><name>c</name><type>x</type><size>8</size><begin_time>-5</begin_time></column></table>"),
        (SmTableBankCacheInformationV11{"Old", 9, {{"c", false, 8, 0, 0, std::uint64_t(-5)}}, expected}));
}

TEST(FormatV11, TheDialectsDiffer) {
    // Each block has two children that contradict each other. The entry reader ends with what the
    // last one says, the file reader with what the first one says. An `enabled` of true counts as
    // DES for encryption and as MD5 for signing, so for AES followed by `enabled` the entry gives
    // DES and the file AES.
    const std::string text = R"(<table>
        <encryption><algorithm>AES</algorithm><enabled>true</enabled></encryption>
        <signing><enabled>true</enabled><algorithm>SHA2</algorithm></signing>
        <archive><source>first</source><source>last</source></archive></table>)";
    const SmTableConfigurationV11 entry = ReadEntryV11(text).configuration, file = ReadConfigFile(text).v11;
    EXPECT_EQ(entry.encryptionAlgorithm, encryption_algorithm_t::Des);
    EXPECT_EQ(file.encryptionAlgorithm, encryption_algorithm_t::Aes);
    EXPECT_EQ(entry.signingAlgorithm, signing_algorithm_t::Sha2);
    EXPECT_EQ(file.signingAlgorithm, signing_algorithm_t::Md5);
    EXPECT_EQ(entry.archiveSource, "last");
    EXPECT_EQ(file.archiveSource, "first");
}

enum class SmReader { TableText, ConfigFile, EntryV11 };
// The messages are in the form of MessagesOf: the outermost first, and nested ones behind " / ".
struct SmBadTable {
    const char* name;
    SmReader reader;
    const char* text;
    const char* messages;
};
class BadTable : public testing::TestWithParam<SmBadTable> {};

TEST_P(BadTable, IsRefused) {
    const SmBadTable& bad = GetParam();
    const auto read = [&] {
        // Exactly one of the three conditions holds for a row, so each text meets one reader.
        if (bad.reader == SmReader::TableText) ReadTableText(bad.text);
        if (bad.reader == SmReader::ConfigFile) ReadConfigFile(bad.text);
        if (bad.reader == SmReader::EntryV11) ReadEntryV11(bad.text);
    };
    // An accepted text gives an empty string, which no row expects, so this also fails if nothing
    // is thrown.
    EXPECT_EQ(MessagesOf(read), bad.messages);
}

// The readers differ in strictness. A size above 64 bits is refused in a 1.2 file, while the table
// text reader takes the maximum for it. File rows without a version go to the old format, whose
// messages stand alone without an outer one.
const SmBadTable BadTables[] = {
    {"Empty", SmReader::TableText, "", "XML Parse error:no root element"},
    {"CutOff", SmReader::TableText, "<table><size>14", "XML Parse error:unexpected end of data"},
    {"NegativeBufferTime", SmReader::TableText, "<b version='1.3'><t t6='-1'/></b>", "Error reading 'bank' node!"},
    {"MetaDataWithoutKey", SmReader::TableText, "<b version='1.3'><m v='1'/></b>", "Error reading 'bank' node!"},
    {"MetaDataWithAThirdAttribute", SmReader::TableText, "<b version='1.3'><m k='k' x=''/></b>",
     "Error reading 'bank' node!"},
    {"UnknownEncryptionChild", SmReader::TableText, "<b><encryption><x/></encryption></b>",
     "Error reading 'bank' node!"},
    {"UnknownChildInAFile", SmReader::ConfigFile, "<b version='1.2'><colour/></b>",
     "Error reading 'bank' node! / Node 'colour' is not allowed. "},
    {"NumberAbove64Bits", SmReader::ConfigFile,
     "<b version='1.2'><column><size>18446744073709551616</size></column></b>",
     "Error reading 'bank' node! / Error reading 'bank' node! Error reading number: '18446744073709551616'!"},
    {"EntryWithoutKey", SmReader::ConfigFile, "<b version='1.2'><meta_data><entry/></meta_data></b>",
     "Error reading 'bank' node! / Error reading 'meta_data' node! / 'key' attribute of 'entry' element was not found!"},
    {"OldFileWithNegativeBufferTime", SmReader::ConfigFile,
     "<b><buffered_millisecs_to_keep>-1</buffered_millisecs_to_keep></b>",
     "'buffered_millisecs_to_keep' must be greater than zero"},
    {"OldFileWithCookies", SmReader::ConfigFile, "<b><encryption><cookies/></encryption></b>",
     "Error reading 'encryption' node!"},
    {"OldFileWithUnknownMetaData", SmReader::ConfigFile, "<b><meta_data><x/></meta_data></b>",
     "Error reading 'meta_data' node"},
    {"OldEntryWithBadFlag", SmReader::EntryV11, "<t><encryption><enabled>1</enabled></encryption></t>",
     "Error reading 'bank' node! / Error reading 'encryption' node! Error reading boolean: '1' must be either 'true' or "
     "'false'!"},
};
// The name of a row becomes part of the test's name, so it must be unique and consist of letters
// and digits.
INSTANTIATE_TEST_SUITE_P(, BadTable, testing::ValuesIn(BadTables), [](const auto& row) { return row.param.name; });

}  // namespace
}  // namespace NmDatabase
