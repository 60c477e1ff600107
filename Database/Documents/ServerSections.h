// Reads the sections of the server's configuration document. doc/database-documents.md lists their keys.
//
// The server walks the children of "database_server" and passes each section to its reader. A reader that takes its
// settings by reference changes only the keys that occur, so repeated sections add up. A reader that returns its
// settings starts from the defaults each time.
//
// Thread-safe. Failures throw NmError::CmError with the name of the section, and may leave the settings partly changed.
#pragma once

#include <cstdint>
#include <optional>
#include <string>

#include "Database/Configuration/BlockFileSettings.h"
#include "Database/Formats/Xml/DomElement.h"
#include "Database/SQLite/Pragmas.h"
#include "Primitives/TimeStamp/TimeSpan.h"

namespace NmDatabase {

struct SmLoggingSettings {
    std::string path;
    std::string prefix;
    std::int64_t daysToKeep = 30;
    std::int64_t maxSize = 10 << 20;  // Bytes in one file.
};

struct SmTableDatabaseSettings {
    std::string path;  // If it is empty, the server runs without a catalogue.
    PragmaMap pragmas;
};

struct SmSocketCommunicationSettings {
    std::optional<std::uint16_t> port;  // The server refuses a section without one.
    std::uint64_t readCacheSize = 1 << 20;
    std::uint64_t writeCacheSize = 1 << 20;
    bool anonymousEnabled = true;
    bool tokenEnabled = false;
    std::string serverCertificateHash;
};

struct SmTableSplitSettings {
    NmTimeStamp::CmTimeSpan maxTime;
    std::uint64_t maxSize = 0;  // In bytes.
    NmTimeStamp::CmTimeSpan checkInterval;
    bool serialize = true;
    NmTimeStamp::CmTimeSpan warningThreshold = NmTimeStamp::CmTimeSpan::FromSeconds(10);
    NmTimeStamp::CmTimeSpan periodicCheckInterval = NmTimeStamp::CmTimeSpan::FromSeconds(10);
    std::uint64_t minimumFreeDisk = 250 << 20;  // In bytes.
};

// The sizes are not checked here. A negative number arrives as its two's complement.
struct SmThreadPoolSettings {
    std::uint64_t deleteThreads = 2;
    std::uint64_t lowPriorityArchiveThreads = 1;
    std::uint64_t highPriorityArchiveThreads = 4;
};

struct SmDiskUsageMonitorSettings {
    NmTimeStamp::CmTimeSpan checkInterval = NmTimeStamp::CmTimeSpan::FromSeconds(10);
    std::uint64_t forceDeleteLimit = std::uint64_t{1} << 30;   // In bytes.
    std::uint64_t forceArchiveLimit = std::uint64_t{5} << 30;  // In bytes.
};

struct SmServerSettings {
    std::uint32_t clientShutdownGracePeriodMilliseconds = 0;
    std::uint32_t clientShutdownGraceSleepMilliseconds = 1;
    bool installCrashHandlers = false;
};

namespace ServerConfiguration {

void XMLReadLogging(const NmXml::CmDomElement& section, SmLoggingSettings& settings);
void XMLReadTableDatabase(const NmXml::CmDomElement& section, SmTableDatabaseSettings& settings);
void XMLReadThreadPools(const NmXml::CmDomElement& section, SmThreadPoolSettings& settings);
void XMLReadDiskUsageMonitor(const NmXml::CmDomElement& section, SmDiskUsageMonitorSettings& settings);
// The server starts from SmBlockFileSettings::GetServerDefaults.
void XMLReadDiskUtilization(const NmXml::CmDomElement& section, SmBlockFileSettings& settings);

SmSocketCommunicationSettings XMLReadSocketCommunication(const NmXml::CmDomElement& section);
SmTableSplitSettings XMLReadTableSplit(const NmXml::CmDomElement& section);
SmServerSettings XMLReadServer(const NmXml::CmDomElement& section);
// Reads one "bank" of the "banks" section. Returns an empty string if it has no "path".
std::string XMLReadBankPath(const NmXml::CmDomElement& bank);

}  // namespace ServerConfiguration
}  // namespace NmDatabase
