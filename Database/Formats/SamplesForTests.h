// A table that uses every field, and its three texts typed from the format.
#pragma once

#include <string>

#include "Database/Configuration/DatabaseConfiguration.h"

namespace NmDatabase::NmSamples {

// Each test that changes this table works on its own copy. The texts below are typed by hand to
// match it, so a change here has to be repeated in all of them.
inline SmTableBankCacheInformation FullTable() {
    SmTableBankCacheInformation table;
    table.name = "Gate";
    table.size = 4096;
    // The sizes add up to the table's 4096. The last record number is one below the largest 64-bit
    // value, which a signed or floating-point conversion would spoil. The audio column has no
    // valid times, so only its name and size appear in the texts.
    table.columns = {
        {"video", true, 4000, 1, 18446744073709551614u, 1700000000000, 1700000060000, 1700000059960, 1700000000040},
        {"audio", false, 96}};
    SmTableConfiguration& settings = table.configuration;
    settings.preBufferMode = pre_buffer_mode_t::Memory;
    settings.passwordSelection = password_selection_t::PasswordB;
    settings.encryptionAlgorithm = encryption_algorithm_t::Aes;
    settings.signingAlgorithm = signing_algorithm_t::Sha2;
    settings.sizeToEncrypt = 1024;
    // Holds all five characters that need an entity, a character of two bytes, and a tab, which is
    // written as it is.
    settings.description = "<\"Bj\xC3\xB8rn's\" &\tco>";
    settings.group = "North";
    settings.bufferedTimeToKeep = NmTimeStamp::CmTimeSpan::FromSeconds(3);
    settings.archiveSource = "Live";
    settings.encryptedPassword = "C0FFEE";
    // The texts have these keys in the opposite order, sorted, and keep the entry whose value is
    // empty.
    settings.metaData = {{"z", ""}, {"a\"", "1"}};
    return table;
}

// Returns the table as the readers deliver it.
inline SmTableBankCacheInformation AsRead(SmTableBankCacheInformation table) {
    // The readers deliver the times but leave this flag false, so a comparison with a written
    // table needs it cleared.
    for (SmColumnInformation& column : table.columns) column.timesValid = false;
    return table;
}

// Typed again rather than taken from TableFormat.h, so that a change of the constant there makes
// the tests fail.
inline const std::string Declaration = R"(<?xml version="1.0" encoding="UTF-8" standalone="no" ?>)";

// The part that a cache file and a configuration file share. The uneven indentation belongs to the
// fixed bytes. The fields of a column follow the order of ColumnFields, with the size last.
inline const std::string FullTableElements =
    "\t\t\t<description>&lt;&quot;Bj\xC3\xB8rn&apos;s&quot; &amp;\tco&gt;</description>\n"
    "\t\t\t<group>North</group>\n"
    "\t<enable_buffering>memory</enable_buffering>\n"
    "\t\t\t<buffered_millisecs_to_keep>3000</buffered_millisecs_to_keep>\n"
    "\t\t\t<encryption>\n"
    "\t\t\t\t<algorithm>AES</algorithm>\n"
    "\t\t\t\t<size_to_encrypt>1024</size_to_encrypt>\n"
    "\t\t\t\t<password_selection>2</password_selection>\n"
    "\t\t\t</encryption>\n"
    "\t\t\t<archive_source>Live</archive_source>\n"
    "\t\t\t<meta_data>\n"
    "\t\t\t\t<entry key=\"a&quot;\">1</entry>\n"
    "\t\t\t\t<entry key=\"z\"></entry>\n"
    "\t\t\t</meta_data>\n"
    "\t\t\t<signing_algorithm>SHA2</signing_algorithm>\n"
    "\t\t<column>\n"
    "\t\t\t<name>video</name>\n"
    "\t\t\t<begin_time>1700000000000</begin_time>\n"
    "\t\t\t<end_time>1700000060000</end_time>\n"
    "\t\t\t<meta_data_first_record>1</meta_data_first_record>\n"
    "\t\t\t<meta_data_last_record>18446744073709551614</meta_data_last_record>\n"
    "\t\t\t<begin_time_last_record>1700000059960</begin_time_last_record>\n"
    "\t\t\t<end_time_first_record>1700000000040</end_time_first_record>\n"
    "\t\t\t<size>4000</size>\n"
    "\t\t</column>\n"
    "\t\t<column>\n"
    "\t\t\t<name>audio</name>\n"
    "\t\t\t<size>96</size>\n"
    "\t\t</column>\n";

// FullTable and a table with nothing but the name "T".
inline const std::string CacheFile = Declaration +
                                     "\n<bank version=\"1.2\">\n"
                                     "\t<table>\n\t\t\t<name>Gate</name>\n\t\t\t<size>4096</size>\n" +
                                     FullTableElements +
                                     "\t</table>\n"
                                     "\t<table>\n\t\t\t<name>T</name>\n\t\t\t<size>0</size>\n\t</table>\n"
                                     "</bank>";

// A tab follows the declaration here, where a cache file has a line feed. Neither the name nor the
// size of the table is in this file.
inline const std::string ConfigFile = Declaration + "\t<bank version=\"1.2\">\n" + FullTableElements + "\t</bank>\n";

// The only one of the three texts with the encrypted password, in e4.
inline const std::string CompactText =
    Declaration +
    R"(<bank version="1.3"><t t1="Gate" t2="North" )"
    "t3=\"&lt;&quot;Bj\xC3\xB8rn&apos;s&quot; &amp;\tco&gt;\" "
    R"(t4="4096" t5="memory" t6="3000" t7="Live" t8="SHA2" e1="AES" e2="1024" e3="2" e4="C0FFEE"/>)"
    R"(<c c1="video" c2="1700000000000" c3="1700000060000" c4="1" c5="18446744073709551614" c6="1700000059960" )"
    R"(c7="1700000000040" c8="4000"/><c c1="audio" c8="96"/><m k="a&quot;" v="1"/><m k="z" v=""/></bank>)";

}  // namespace NmDatabase::NmSamples
