/*
 * Feeds text to the readers of the database document and of the server document and checks the
 * values that come out or the messages of the refusal. Complete examples come from the
 * documentation page, special cases from literals in the tests. Refusals are listed in two tables
 * of rows, each run by a parameterized test. MessagesOf joins the messages of nested errors with "
 * / ", so the expected texts also fix which context is added to an error.
 */
#include <gmock/gmock.h>

#include "Database/Documents/DatabaseDocument.h"
#include "Database/Documents/SectionsForTests.h"
#include "Database/Formats/MessagesForTests.h"
#include "Testing/TemporaryFolder.h"

namespace NmDatabase {
namespace {

using namespace NmTesting;
using NmInternal::CmSimpleOfflineConfigurationHelper;
using NmTimeStamp::CmTimeSpan;

// Returns the example of the documentation that starts with the tag, so that the page cannot go stale.
std::string ExampleOf(const std::string& root) {
    const std::string page = ReadText(SOURCE_ROOT "/doc/database-documents.md");
    // 7 is the length of the fence "```xml" plus its line break, so `start` is the position of the
    // tag itself. The page must contain such a block for the root.
    const std::size_t start = page.find("```xml\n<" + root + ">") + 7;
    // The search begins behind the opening fence and therefore finds the closing one.
    return page.substr(start, page.find("```", start) - start);
}

// The helper has nothing kept, so the update holds only what the document says.
SmDatabaseConfigurationUpdate ReadUpdate(const std::string& text) {
    CmSimpleOfflineConfigurationHelper helper;
    return CmXmlReaders::XMLReadDatabaseConfiguration(text, helper);
}

TEST(DatabaseDocument, ReadsEveryKey) {
    const SmDatabaseConfigurationUpdate update = ReadUpdate(ExampleOf("database"));
    // An assertion and not an expectation, because indexing an empty list below would be
    // undefined.
    ASSERT_EQ(update.banks.size(), 2u);
    const SmBankConfigurationUpdate& bank = update.banks[0];
    EXPECT_EQ(bank.path, "/srv/live");
    // value() throws for a setting that is unset, so these lines also prove that the key reached
    // the update.
    EXPECT_EQ(bank.description.value(), "Live recordings");
    // 500000 mebibytes of 1048576 bytes each.
    EXPECT_EQ(bank.maxSize.value(), 524288000000u);
    EXPECT_EQ(bank.maxTime.value(), CmTimeSpan::FromDays(10));
    EXPECT_EQ(bank.archiveSkipTime.value().GetMinutes(), 120);
    EXPECT_TRUE(update.banks[1].archiveSchedule.value().IsDefined());
    const SmArchiveLink& link = bank.archiveLink.value();
    // The source is the bank's own path, which the reader fills in.
    EXPECT_EQ(link.source.GetPath(), "/srv/live");
    EXPECT_EQ(link.destination.GetPath(), "/srv/archive");
    EXPECT_TRUE(link.onlyFirstSubRecord);
    EXPECT_EQ(link.minimumTimeBetweenRecords, CmTimeSpan::FromSeconds(1));

    ASSERT_EQ(update.tables.size(), 1u);
    const SmTableConfigurationUpdate& table = update.tables[0];
    EXPECT_EQ(table.name, "Gate");
    EXPECT_EQ(table.description.value(), "Camera at the gate");
    EXPECT_EQ(table.group.value(), "North");
    EXPECT_EQ(table.preBufferMode.value(), pre_buffer_mode_t::Memory);
    EXPECT_EQ(table.bufferedTimeToKeep.value(), CmTimeSpan::FromSeconds(3));
    EXPECT_TRUE(table.pruneDataDuringArchiving.value());
    EXPECT_FALSE(table.monitorLiveTableForOldData.value());
}

TEST(DatabaseDocument, ReadsAndVerifiesCertificates) {
    std::string text = ReadText(SOURCE_ROOT "/Database/Documents/DocumentsFuzzer/certificate.xml");
    const SmDatabaseConfigurationUpdate update = ReadUpdate(text);
    ASSERT_EQ(update.certificates.size(), 1u);
    EXPECT_EQ(update.certificates[0].GetIdentity(), "Me");
    // Swaps the four characters of ">Me<" for another identity, so the content no longer matches
    // what was signed and reading must fail. If the search found nothing, replace would throw
    // std::out_of_range, which does not satisfy this expectation. The line changes `text`, so the
    // intact certificate has to be read before it.
    EXPECT_THROW(ReadUpdate(text.replace(text.find(">Me<"), 4, ">You<")), NmError::CmError);
}

// Bank "/a" holds only children that leave no trace: the marker, keys without a member in the
// update, and empty elements. The marker is written with &lt; so that the parser returns it as
// text and does not take it for a tag. Bank "/b" holds values that look like nothing but do count,
// and a limit that is too large.
TEST(DatabaseDocument, LeavesAloneWhatABankCannotStoreOrDoesNotMention) {
    const SmDatabaseConfigurationUpdate update = ReadUpdate(R"(<database>
        <bank><path>/a</path><description>&lt;--not-set--></description><type>&lt;--not-set--></type><group>g</group>
          <enable_buffering>true</enable_buffering><buffered_millisecs_to_keep>0</buffered_millisecs_to_keep>
          <permanent_delete>1</permanent_delete><stickers_synchronized/><version>1</version><archive/></bank>
        <bank><path>/b</path><description/><max_minutes>4294967297</max_minutes>
          <archive><link><only_first_subrecord>true</only_first_subrecord></link></archive></bank></database>)");
    ASSERT_EQ(update.banks.size(), 2u);
    SmBankConfigurationUpdate merged;
    // False means that not one setting is set. The path "/a" does not count, since MergeInto does
    // not copy it.
    EXPECT_FALSE(update.banks[0].MergeInto(merged));
    // An empty element sets an empty description, whereas the marker in the first bank sets none.
    EXPECT_EQ(update.banks[1].description.value(), "");
    // 4294967297 is 2^32 + 1 and would turn into 1 if it were cut to 32 bits. The expected number
    // is the largest signed 32-bit integer.
    EXPECT_EQ(update.banks[1].maxTime.value().GetMinutes(), 2147483647);
    // The link has no destination, so a default link replaces it: the source is not "/b", and the
    // flag that the document sets to true is false again.
    EXPECT_EQ(update.banks[1].archiveLink.value().source.GetPath(), "");
    EXPECT_FALSE(update.banks[1].archiveLink.value().onlyFirstSubRecord);
}

TEST(DatabaseDocument, ATableStartsFromItsKeptSettings) {
    CmSimpleOfflineConfigurationHelper helper;
    SmTableConfigurationUpdate kept;
    kept.description = "kept";
    kept.group = "kept";
    // Stored in capitals and looked up as "Gate", which works because the helper ignores case.
    helper.SetTableConfiguration("GATE", kept);
    const SmDatabaseConfigurationUpdate update = CmXmlReaders::XMLReadDatabaseConfiguration(
        R"(<database><table><name>Gate</name><group>new</group><enable_buffering>TRUE</enable_buffering>
           <prune_data_during_archiving>TRUE</prune_data_during_archiving><column/><version/></table></database>)",
        helper);
    const SmTableConfigurationUpdate& table = update.tables.at(0);
    // The name keeps the spelling of the document, not that of the helper's key.
    EXPECT_EQ(table.name, "Gate");
    // The document has no description, so the kept one comes through; it does have a group, which
    // replaces the kept one.
    EXPECT_EQ(table.description.value(), "kept");
    EXPECT_EQ(table.group.value(), "new");
    // 'enable_buffering' is read as a boolean, which accepts "TRUE", and true stands for buffering
    // on disk.
    EXPECT_EQ(table.preBufferMode.value(), pre_buffer_mode_t::Disk);
    // This key is compared with "true" as text, so the same "TRUE" gives false. It is set
    // nevertheless, or value() would throw.
    EXPECT_FALSE(table.pruneDataDuringArchiving.value());
}

// The entity names a file that exists and whose content is known, so a parser that followed it
// would put "secret" into the table's name.
TEST(DatabaseDocument, DoesNotReadExternalEntities) {
    const CmTemporaryFolder folder;
    WriteText(folder / "secret", "secret");
    std::string name;
    // The reader may refuse the document or drop the entity. In the first case MessagesOf takes
    // the error and `name` stays empty; both outcomes pass.
    MessagesOf([&] {
        name = ReadUpdate("<!DOCTYPE database [<!ENTITY e SYSTEM 'file://" + folder / "secret" +
                          "'>]><database><table><name>x&e;</name></table></database>")
                   .tables.at(0)
                   .name;
    });
    EXPECT_THAT(name, testing::Not(testing::HasSubstr("secret")));
}

// One row of a table of refusals. For the database document `text` is the whole document and
// `messages` leaves out the outermost context; for the server document `text` is only what stands
// inside the root, and `messages` is complete.
struct SmBadDocument {
    const char* name;
    std::string text;
    const char* messages;
};
// Puts the row's name into the test's name in place of an index. GoogleTest accepts only letters,
// digits and underscores there, and no name may occur twice in a table.
const auto NameOfRow = [](const auto& row) { return row.param.name; };

class BadDatabaseDocument : public testing::TestWithParam<SmBadDocument> {};

TEST_P(BadDatabaseDocument, IsRefused) {
    // XMLReadDatabaseConfiguration wraps each error in this context, so it is added here once and
    // not in every row.
    EXPECT_EQ(MessagesOf([&] { ReadUpdate(GetParam().text); }),
              std::string("Error reading configuration of database! / ") + GetParam().messages);
}

// Supplies a path, because a bank without one is refused before its other settings are looked at.
std::string Bank(const std::string& children) {
    return "<database><bank><path>/a</path>" + children + "</bank></database>";
}
// Adds no name: the rows that use this are refused before the name matters.
std::string Table(const std::string& children) { return "<database><table>" + children + "</table></database>"; }

// A slash separates nested errors, while a bad number carries its context in the same message.
// Numbers must fill the whole text: "10.080" and "2 days" are refused and not read as 10 and 2.
// The first row is cut off inside a number, and the 14 that is left must not be taken for the
// limit. Several rows use empty elements to show that the presence of a key is enough for a
// refusal.
const SmBadDocument BadDatabaseDocuments[] = {
    {"CutOffInANumber", "<database><bank><path>/a</path><max_minutes>14", "Error parsing xml configuration!"},
    {"OtherRoot", "<configuration/>", "Document element of xml configuration must be 'database'!"},
    {"OtherChild", "<database><x/></database>",
     "Node 'x' is not allowed. Allowed nodes are: 'certificate', 'bank' and 'table'!"},
    {"NoPath", "<database><bank/></database>",
     "You did not specify the path of the bank to apply the configuration to!"},
    {"EmptyPath", Bank("<path/>"), "Error reading 'bank' node! / 'path' must not be the empty string!"},
    {"NotANumber", Bank("<max_minutes>x</max_minutes>"), "Error reading 'bank' node! Error reading number: 'x'!"},
    {"LimitWithASeparator", Bank("<max_minutes>10.080</max_minutes>"),
     "Error reading 'bank' node! Error reading number: '10.080'!"},
    {"SkipTimeWithAUnit", Bank("<archive><skip_hours>2 days</skip_hours></archive>"),
     "Error reading 'archive' node! Error reading number: '2 days'!"},
    {"Type", Bank("<type/>"), "You cannot change the type of a bank!"},
    {"ArchiveSource", Bank("<archive><source>s</source></archive>"),
     "You are not allowed to specify archive source of a bank!"},
    {"LastRun",
     Bank("<archive><last_successful_archive_run>2020-01-01T00:00:00Z</last_successful_archive_run></archive>"),
     "You are not allowed to specify the last successful archive run!"},
    {"BankEncryption", Bank("<encryption/>"), "You cannot change the encryption parameters!"},
    {"MetaData", Bank("<meta_data/>"), "You cannot change the meta data!"},
    {"Signing", Bank("<signing/>"), "You cannot change signing parameters!"},
    {"StickersSynchronized", Bank("<stickers_synchronized>1</stickers_synchronized>"),
     "You cannot set stickers synchronized!"},
    {"PruneEvenIfFalse", Bank("<prune_data_during_archiving>false</prune_data_during_archiving>"),
     "You cannot set prune data during archiving!"},
    {"Stickers", Bank("<stickers/>"), "You cannot add stickers!"},
    {"SubBank", Bank("<column/>"), "You are not allowed to specify any sub banks (tables and columns) of a bank!"},
    {"TableEncryption", Table("<encryption/>"), "You cannot change the encryption parameters!"},
    {"TableArchive", Table("<archive/>"), "Specifying archive parameters is not allowed for a table!"},
    {"UnusedKeyIsStillChecked", Table("<permanent_delete>-1</permanent_delete>"),
     "Error reading 'table' node! / 'permanent_delete' must not be a negative number!"},
};
// The empty first argument leaves out the prefix, so the test names begin with the suite's name.
INSTANTIATE_TEST_SUITE_P(, BadDatabaseDocument, testing::ValuesIn(BadDatabaseDocuments), NameOfRow);

TEST(ServerSections, ReadEveryKey) {
    const SmServerSections all = ReadServerSections(ExampleOf("database_server"));
    EXPECT_EQ(all.logging.path, "/var/log/recorder");
    EXPECT_EQ(all.logging.prefix, "Database");
    EXPECT_EQ(all.logging.daysToKeep, 7);
    EXPECT_EQ(all.logging.maxSize, 1000000);
    EXPECT_EQ(all.catalogue.path, "/var/lib/recorder");
    EXPECT_EQ(all.catalogue.pragmas, (PragmaMap{{"journal_mode", "truncate"}, {"synchronous", "FULL"}}));

    EXPECT_EQ(all.socket.port, 7474);
    EXPECT_EQ(all.socket.readCacheSize, 65536u);
    EXPECT_EQ(all.socket.writeCacheSize, 131072u);
    EXPECT_EQ(all.socket.serverCertificateHash, "0A1B2C");
    EXPECT_FALSE(all.socket.anonymousEnabled);
    EXPECT_TRUE(all.socket.tokenEnabled);

    EXPECT_EQ(all.split.maxTime.GetMinutes(), 60);
    // 4294967296 is 2^32 and does not fit into 32 bits; a narrower type on the way would make it
    // 0.
    EXPECT_EQ(all.split.maxSize, 4294967296u);
    EXPECT_EQ(all.split.checkInterval.GetSeconds(), 30);
    EXPECT_FALSE(all.split.serialize);
    EXPECT_EQ(all.split.warningThreshold.GetSeconds(), 15);
    EXPECT_EQ(all.split.periodicCheckInterval.GetSeconds(), 20);
    // 500 mebibytes of 1048576 bytes.
    EXPECT_EQ(all.split.minimumFreeDisk, 524288000u);

    EXPECT_EQ(all.pools.deleteThreads, 3u);
    EXPECT_EQ(all.pools.lowPriorityArchiveThreads, 2u);
    EXPECT_EQ(all.pools.highPriorityArchiveThreads, 8u);
    EXPECT_EQ(all.monitor.checkInterval.GetSeconds(), 5);
    // 2^31 is one more than a signed 32-bit integer holds, and the 2^33 of the next line exceeds
    // an unsigned one as well.
    EXPECT_EQ(all.monitor.forceDeleteLimit, 2147483648u);
    EXPECT_EQ(all.monitor.forceArchiveLimit, 8589934592u);
    // Compared as a whole, with the values in the order of the members. The pairs at the end all
    // differ, so mixing up two of them fails the test.
    EXPECT_EQ(all.blockFiles, (SmBlockFileSettings{33554432,
                                                   5000,
                                                   false,
                                                   false,
                                                   8388608,
                                                   32768,
                                                   1048576,
                                                   4096,
                                                   {262144, 524288},
                                                   {4096, 8192},
                                                   {16384, 32768},
                                                   {1024, 2048},
                                                   {65536, 131072}}));
    EXPECT_EQ(all.server.clientShutdownGracePeriodMilliseconds, 2000u);
    EXPECT_EQ(all.server.clientShutdownGraceSleepMilliseconds, 50u);
    EXPECT_TRUE(all.server.installCrashHandlers);
    // The paths are expected in this order, since vectors compare element by element.
    EXPECT_EQ(all.banks, (std::vector<std::string>{"/srv/live", "/srv/archive"}));
}

// Each section except the last appears twice with different content, to pin down what is left of
// the first one. The last section holds only empty elements.
TEST(ServerSections, ARepeatedSectionAddsUpOrStartsAgain) {
    const SmServerSections all = ReadServerSections(R"(<database_server>
        <table_split><live_table_minimum_disk_mb>1</live_table_minimum_disk_mb></table_split>
        <table_split><live_table_periodic_checks>4294967297</live_table_periodic_checks></table_split>
        <disk_usage_monitor><check_interval_in_seconds>30</check_interval_in_seconds></disk_usage_monitor>
        <disk_usage_monitor><check_interval_in_seconds>-1</check_interval_in_seconds></disk_usage_monitor>
        <table_database><pragmas><pragma name=" a " value=" 1 "/></pragmas></table_database>
        <table_database><pragmas><pragma name="b" value="2"/></pragmas></table_database>
        <disk_utilization><use_chunk_api_for_archiving/><index_files><cache_size/></index_files></disk_utilization>
        </database_server>)");
    // 250 mebibytes, and not the single one that the first section asks for.
    EXPECT_EQ(all.split.minimumFreeDisk, 262144000u);
    // Too large for 32 bits, and expected as the largest signed 32-bit integer, not as the 1 that
    // cutting would give.
    EXPECT_EQ(all.split.periodicCheckInterval.GetSeconds(), 2147483647);
    // A negative interval does not throw, unlike the negative limits of the same section in
    // BadServerSections.
    EXPECT_EQ(all.monitor.checkInterval.GetSeconds(), 30);
    EXPECT_EQ(all.catalogue.pragmas, (PragmaMap{{"a", "1"}, {"b", "2"}}));
    // Empty elements change nothing, so the defaults remain.
    EXPECT_EQ(all.blockFiles, SmBlockFileSettings::GetServerDefaults());
}

class BadServerSection : public testing::TestWithParam<SmBadDocument> {};

TEST_P(BadServerSection, IsRefused) {
    // The rows give only the sections, and the root is added here. No outer context precedes the
    // messages, in contrast to the database document.
    EXPECT_EQ(MessagesOf([&] { ReadServerSections("<database_server>" + GetParam().text + "</database_server>"); }),
              GetParam().messages);
}

const SmBadDocument BadServerSections[] = {
    {"LimitWithAUnit",
     "<disk_usage_monitor><force_delete_limit_in_mb>2 GB</force_delete_limit_in_mb></disk_usage_monitor>",
     "Error reading 'disk_usage_monitor' node! Error reading number: '2 GB'!"},
    {"UnknownKeyListsTheKnownOnes", "<thread_pools><x/></thread_pools>",
     "Error reading 'thread_pools' node! / Node 'x' is not allowed. Only allowed nodes are delete_thread_pool_size,"
     "high_priority_archive_thread_pool_size,low_priority_archive_thread_pool_size!"},
    {"BooleanBetweenBlanks", "<server><install_crash_handlers> true</install_crash_handlers></server>",
     "Error reading 'server' node! Error reading boolean: ' true' must be either 'true' or 'false'!"},
    {"NegativeDeleteLimit",
     "<disk_usage_monitor><force_delete_limit_in_mb>-1</force_delete_limit_in_mb></disk_usage_monitor>",
     "Error reading 'disk_usage_monitor' node! / 'force_delete_limit_in_mb' must not be a negative number!"},
    {"NegativeArchiveLimit",
     "<disk_usage_monitor><force_archive_limit_in_mb>-1</force_archive_limit_in_mb></disk_usage_monitor>",
     "Error reading 'disk_usage_monitor' node! / 'force_archive_limit_in_mb' must not be a negative number!"},
    {"NegativeMinimumDisk", "<table_split><live_table_minimum_disk_mb>-1</live_table_minimum_disk_mb></table_split>",
     "Error reading 'table_split' node! / 'live_table_minimum_disk_mb' must not be a negative number!"},
    {"NegativeSplitTime", "<table_split><max_minutes>-1</max_minutes></table_split>",
     "Error reading 'table_split' node! / 'max_minutes' must not be a negative number!"},
    {"NoDaysToKeep", "<logging><days_to_keep>0</days_to_keep></logging>",
     "Error reading 'logging' node! / 'days_to_keep' must be greater than zero!"},
    {"PortAboveTheRange", "<socket_communication><port_number>65536</port_number></socket_communication>",
     "Error reading 'socket_communication' node! / 'port_number' must be in range 0 to 65535!"},
    {"PragmaTwice",
     "<table_database><pragmas><pragma name='a' value='1'/><pragma name='A' value='1'/></pragmas></table_database>",
     "Error reading 'table_database' node! / Error reading 'pragmas' node! / Pragma name: A is found more than once."},
    {"PragmaWithoutValue", "<table_database><pragmas><pragma name='a'/></pragmas></table_database>",
     "Error reading 'table_database' node! / Error reading 'pragmas' node! / Pragma name or value cannot be empty."},
    {"EmptyBankPath", "<banks><bank><path/></bank></banks>",
     "Error reading 'bank' node! / 'path' must not be the empty string!"},
};
INSTANTIATE_TEST_SUITE_P(, BadServerSection, testing::ValuesIn(BadServerSections), NameOfRow);

}  // namespace
}  // namespace NmDatabase
