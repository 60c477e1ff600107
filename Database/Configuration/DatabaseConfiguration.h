// The settings of storage banks and tables, the cached descriptions of tables and columns, and updates to the settings.
//
// All of these are plain values. Database/Formats reads and writes them; doc/database-files.md describes the files.
#pragma once

#include <cstdint>
#include <limits>
#include <map>
#include <string>
#include <vector>

#include "Database/Configuration/Enumerations.h"
#include "Database/Configuration/Optional.h"
#include "Primitives/File/Directory.h"
#include "Primitives/Schedule/Schedule.h"
#include "Primitives/TimeStamp/TimeStamp.h"

namespace NmDatabase {

// The link along which one bank archives into another.
struct SmArchiveLink {
    SmArchiveLink() = default;
    SmArchiveLink(const NmFile::CmDirectory& sourceBank, const NmFile::CmDirectory& destinationBank, bool onlyFirst,
                  NmTimeStamp::CmTimeSpan minimumTime)
        : source(sourceBank),
          destination(destinationBank),
          onlyFirstSubRecord(onlyFirst),
          minimumTimeBetweenRecords(minimumTime) {}
    // A link without a destination is undefined.
    bool HasDestination() const { return !destination.GetPath().empty(); }
    bool operator==(const SmArchiveLink&) const = default;

    NmFile::CmDirectory source;  // Not stored: it is empty after reading a file.
    NmFile::CmDirectory destination;
    bool onlyFirstSubRecord = false;
    NmTimeStamp::CmTimeSpan minimumTimeBetweenRecords;
};

// The bank settings that formats 1.1 and 1.2 have in common. A limit or skip time of zero means "not set".
struct SmBankSettings {
    std::string description;
    std::uint64_t maxSize = 0;  // bytes
    NmTimeStamp::CmTimeSpan maxTime;
    NmTimeStamp::CmTimeSpan archiveSkipTime;
    NmSchedule::CmSchedule archiveSchedule;
    SmArchiveLink archiveLink;
    // The minimum time stamp means "never".
    NmTimeStamp::CmTimeStamp lastSuccessfulArchiveRun{NmTimeStamp::SmStampKind::Minimum};
    std::uint64_t revision = 0;  // Rises whenever a client changes the limits or the link. It is not stored.
};

struct SmBankConfiguration : SmBankSettings {
    std::string id;
    // Maps a selector to a password that is encrypted with `passwordEncryption` under the bank's master password.
    std::map<std::string, std::string> passwords;
    encryption_algorithm_t passwordEncryption = encryption_algorithm_t::Des;
    tablepasswordsfipsstate_t tablePasswordsFipsState = tablepasswordsfipsstate_t::Undetermined;
};

// Format 1.1 is only read; the bank converts it when it is loaded.
struct SmBankConfigurationV11 : SmBankSettings {
    std::string group;
    password_selection_t passwordSelection = password_selection_t::Undefined;  // Selects one of the two cookies.
    std::string cookieA;
    std::string cookieB;
    encryption_algorithm_t cookieEncryption = encryption_algorithm_t::Des;
};

// A bank's config.xml. Only the member that `version` names is filled.
struct SmVersionedBankConfiguration {
    BankConfigurationVersion version = BankConfigurationVersion::V12;
    SmBankConfigurationV11 v11;
    SmBankConfiguration v12;
};

// The table settings that all formats have in common.
struct SmTableSettings {
    bool operator==(const SmTableSettings&) const = default;

    pre_buffer_mode_t preBufferMode = pre_buffer_mode_t::Disabled;
    password_selection_t passwordSelection = password_selection_t::Undefined;
    encryption_algorithm_t encryptionAlgorithm = encryption_algorithm_t::Disabled;
    signing_algorithm_t signingAlgorithm = signing_algorithm_t::None;
    std::uint64_t sizeToEncrypt = 0;
    std::string description;
    std::string group;
    NmTimeStamp::CmTimeSpan bufferedTimeToKeep;
    std::string archiveSource;
    std::map<std::string, std::string> metaData;
};

struct SmTableConfiguration : SmTableSettings {
    bool operator==(const SmTableConfiguration&) const = default;

    std::string encryptedPassword;
};

struct SmTableConfigurationV11 : SmTableSettings {
    bool operator==(const SmTableConfigurationV11&) const = default;

    std::string passwordA;
    std::string passwordB;
};

// The cached description of a column.
struct SmColumnInformation {
    // The value of a time that does not exist.
    static constexpr std::uint64_t NoTime = std::numeric_limits<std::uint64_t>::max();

    bool operator==(const SmColumnInformation&) const = default;

    std::string name;
    // The writers store the meta data and the times only if this is set. The readers leave it false, so after
    // reading compare the times with NoTime instead.
    bool timesValid = false;
    std::uint64_t size = 0;  // bytes
    std::uint64_t metaDataFirstRecord = 0;
    std::uint64_t metaDataLastRecord = 0;
    // Milliseconds since 1970; earlier times are in two's complement.
    std::uint64_t beginTime = NoTime;  // of the first record
    std::uint64_t endTime = NoTime;    // of the last record
    std::uint64_t beginTimeLastRecord = NoTime;
    std::uint64_t endTimeFirstRecord = NoTime;
};

// The cached description of a table, which lets a bank load it without opening its columns.
struct SmTableBankCacheInformation {
    bool operator==(const SmTableBankCacheInformation&) const = default;

    std::string name;
    std::uint64_t size = 0;  // bytes
    std::vector<SmColumnInformation> columns;
    SmTableConfiguration configuration;
};

struct SmTableBankCacheInformationV11 {
    bool operator==(const SmTableBankCacheInformationV11&) const = default;

    std::string name;
    std::uint64_t size = 0;  // bytes
    std::vector<SmColumnInformation> columns;
    SmTableConfigurationV11 configuration;
};

// A table's config.xml. Only the member that `version` names is filled.
struct SmVersionedTableConfiguration {
    BankConfigurationVersion version = BankConfigurationVersion::V12;
    SmTableConfigurationV11 v11;
    SmTableBankCacheInformation v12;
};

// Changes to the settings of an existing bank.
struct SmBankConfigurationUpdate {
    // Copies the settings that are set here, but not the path. Returns true if there was at least one.
    bool MergeInto(SmBankConfigurationUpdate& target) const;

    std::string path;
    optional<std::string> description;
    optional<std::uint64_t> maxSize;  // bytes
    optional<NmTimeStamp::CmTimeSpan> maxTime;
    optional<NmSchedule::CmSchedule> archiveSchedule;
    optional<NmTimeStamp::CmTimeSpan> archiveSkipTime;
    optional<SmArchiveLink> archiveLink;
};

// Changes to the settings of a table.
struct SmTableConfigurationUpdate {
    // Copies the settings that are set here, but not the name. Returns true if there was at least one.
    bool MergeInto(SmTableConfigurationUpdate& target) const;

    std::string name;
    optional<std::string> description;
    optional<std::string> group;
    optional<pre_buffer_mode_t> preBufferMode;
    optional<NmTimeStamp::CmTimeSpan> bufferedTimeToKeep;
    optional<bool> pruneDataDuringArchiving;
    optional<bool> monitorLiveTableForOldData;
};

}  // namespace NmDatabase
