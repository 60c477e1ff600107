#include <gmock/gmock.h>

#include "Database/Formats/MessagesForTests.h"
#include "Database/Formats/XmlCacheConfigHandler.h"
#include "Testing/TemporaryFolder.h"

namespace NmDatabase {
namespace {

using namespace NmTesting;
using Handler = CmXmlCacheConfigHandler;
using NmTimeStamp::CmTimeSpan;
using NmTimeStamp::CmTimeStamp;
using testing::HasSubstr;
using testing::Not;

const std::string SharedSettings = R"(
    <name>ignored</name><group>G</group><description>Hall &amp; yard</description>
    <max_size_in_mb>5000</max_size_in_mb><max_minutes> 14400 minutes</max_minutes>
    <archive>
      <source>dropped</source>
      <link><source_bank>/x</source_bank><destination_bank>/archive</destination_bank>
        <only_first_subrecord>TRUE</only_first_subrecord>
        <minimum_millisecs_between_records>1500</minimum_millisecs_between_records></link>
      <skip_minutes>5</skip_minutes><skip_hours>2 h</skip_hours>
      <last_successful_archive_run>2023-11-14T23:13:20+01:00</last_successful_archive_run>
      <schedule creationtime="2021-09-17T10:36:59Z">
        <frequency type="daily"><daily every="1"/></frequency><subday type="once"><once timeofday="3600"/></subday>
      </schedule>
    </archive>)";

void ExpectSharedSettings(const SmBankSettings& bank) {
    EXPECT_EQ(bank.description, "Hall & yard");
    EXPECT_EQ(bank.maxSize, 5242880000u);
    EXPECT_EQ(bank.maxTime, CmTimeSpan::FromDays(10));
    EXPECT_EQ(bank.archiveLink.source.GetPath(), "");
    EXPECT_EQ(bank.archiveLink.destination.GetPath(), "/archive");
    EXPECT_TRUE(bank.archiveLink.onlyFirstSubRecord);
    EXPECT_EQ(bank.archiveLink.minimumTimeBetweenRecords.GetMilliseconds(), 1500);
    EXPECT_EQ(bank.archiveSkipTime.GetMinutes(), 120);
    EXPECT_EQ(bank.lastSuccessfulArchiveRun, CmTimeStamp(1700000000000));
    EXPECT_TRUE(bank.archiveSchedule.IsDefined());
    EXPECT_EQ(bank.archiveSchedule.GetCreationTime(), CmTimeStamp(1631875019000));
}

class BankFile : public testing::Test {
protected:
    SmVersionedBankConfiguration Read() {
        SmVersionedBankConfiguration result;
        Handler::ReadVersionedStorageConfiguration(mPath, result);
        return result;
    }
    SmVersionedBankConfiguration Read(const std::string& text) {
        WriteText(mPath, text);
        return Read();
    }

    CmTemporaryFolder mFolder;
    const std::string mPath = mFolder / "config.xml";
};

TEST_F(BankFile, ReadsFormat12AndWritesAllOfItBack) {
    SmVersionedBankConfiguration result = Read(R"(<any version="1.2" id="B1">)" + SharedSettings + R"(
        <passwords><password selector="1" value="old"/><other/><password selector="1" value="AA"/>
          <password selector="2" value="BB"/></passwords>
        <password_encryption>AES-256</password_encryption>
        <table_passwords_are_fips_compliant>0</table_passwords_are_fips_compliant></any>)");
    for (const char* source : {"typed", "written"}) {
        SCOPED_TRACE(source);
        ASSERT_EQ(result.version, BankConfigurationVersion::V12);
        ExpectSharedSettings(result.v12);
        EXPECT_EQ(result.v12.id, "B1");
        EXPECT_EQ(result.v12.passwords, (std::map<std::string, std::string>{{"1", "AA"}, {"2", "BB"}}));
        EXPECT_EQ(result.v12.passwordEncryption, encryption_algorithm_t::Aes);
        EXPECT_EQ(result.v12.tablePasswordsFipsState, tablepasswordsfipsstate_t::NotCompliant);
        Handler::WriteStorageConfigFile(mPath, result.v12);
        result = Read();
    }
}

TEST_F(BankFile, ReadsEveryOtherVersionAsFormat11) {
    const SmVersionedBankConfiguration result = Read(R"(<bank version="1.20">)" + SharedSettings + R"(
        <encryption><enabled/><password_selection>password_a</password_selection>
          <cookies><cookie_a>AA</cookie_a><cookie_b>BB</cookie_b></cookies></encryption></bank>)");
    ASSERT_EQ(result.version, BankConfigurationVersion::V11);
    ExpectSharedSettings(result.v11);
    EXPECT_EQ(result.v11.group, "G");
    EXPECT_EQ(result.v11.passwordSelection, password_selection_t::PasswordA);
    EXPECT_EQ(result.v11.cookieA, "AA");
    EXPECT_EQ(result.v11.cookieB, "BB");
}

TEST_F(BankFile, LeavesOutWhatIsNotSet) {
    SmBankConfiguration bank;
    bank.maxTime = CmTimeSpan::FromSeconds(59);
    bank.archiveLink.onlyFirstSubRecord = true;
    Handler::WriteStorageConfigFile(mPath, bank);
    const std::string text = ReadText(mPath);
    for (const char* present : {"id=\"\"", "<passwords/>", ">DES-EDE2<", "<archive/>"})
        EXPECT_THAT(text, HasSubstr(present));
    for (const char* absent : {"description", "max_", "fips"}) EXPECT_THAT(text, Not(HasSubstr(absent)));
}

TEST_F(BankFile, HugeLimitsDoNotWrapToSmallOnes) {
    const SmBankConfiguration bank = Read(R"(<bank version="1.2">
        <max_minutes>4294967297</max_minutes><max_size_in_mb>17592186044417</max_size_in_mb>
        <archive><skip_hours>9223372036854775807</skip_hours></archive></bank>)")
                                         .v12;
    EXPECT_EQ(bank.maxTime.GetMinutes(), 2147483647);
    EXPECT_EQ(bank.archiveSkipTime.GetMinutes(), 2147483647);
    EXPECT_GT(bank.maxSize, std::uint64_t{1} << 62);
}

TEST_F(BankFile, ReportsFilesThatCannotBeLoadedOrSaved) {
    EXPECT_FALSE(IsLoadableXmlFile(mFolder.GetPath(), "config.xml"));
    EXPECT_THROW(Read(), NmError::CmError);
    EXPECT_THROW(Read("<bank><max_minutes>14"), NmError::CmError);
    EXPECT_FALSE(IsLoadableXmlFile(mFolder.GetPath(), "config.xml"));
    Read("<bank/>");
    EXPECT_TRUE(IsLoadableXmlFile(mFolder.GetPath(), "config.xml"));
    EXPECT_THAT(MessagesOf([&] { Handler::WriteStorageConfigFile(mFolder / "missing/config.xml", {}); }),
                testing::StartsWith("Error saving table configuration / "));
}

struct SmBadBank {
    const char* name;
    const char* children;
    const char* messages;
};
class BadBankFile : public BankFile, public testing::WithParamInterface<SmBadBank> {};

TEST_P(BadBankFile, IsRefused) {
    EXPECT_EQ(MessagesOf([&] { Read(std::string("<bank version='1.2'>") + GetParam().children + "</bank>"); }),
              std::string("Error reading 'bank' node!") + GetParam().messages);
}

const SmBadBank BadBanks[] = {
    {"NegativeSize", "<max_size_in_mb>-1</max_size_in_mb>", " / 'max_size_in_mb' must not be a negative number!"},
    {"NotANumber", "<max_minutes>x</max_minutes>", " Error reading number: 'x'!"},
    {"ElementOfFormat11", "<encryption/>", " / Node 'encryption' is not allowed"},
    {"CipherNameOfTables", "<password_encryption>AES</password_encryption>",
     " / Incorrect password encryption format: AES"},
    {"PasswordWithoutValue", "<passwords><password selector='1'/></passwords>",
     " Error reading string. Unexpected DOM tree node found!"},
    {"NegativeSkip", "<archive><skip_hours>-1</skip_hours></archive>",
     " / Error reading 'archive' node! / 'skip_hours' must not be a negative number!"},
    {"LinkIsNotNestedUnderArchive", "<archive><link><only_first_subrecord>yes</only_first_subrecord></link></archive>",
     " / Error reading 'link' node! Error reading boolean: 'yes' must be either 'true' or 'false'!"},
};
INSTANTIATE_TEST_SUITE_P(, BadBankFile, testing::ValuesIn(BadBanks), [](const auto& row) { return row.param.name; });

}  // namespace
}  // namespace NmDatabase
