#include "Database/Documents/ServerSections.h"

#include <algorithm>
#include <limits>
#include <set>
#include <string_view>

#include "Database/Formats/Units.h"
#include "Database/Formats/Xml/ElementReader.h"

using NmError::CmError;

namespace NmDatabase::ServerConfiguration {
namespace {

using namespace NmXml;

// Reads a section. If it contains an unknown key, the error message lists the keys that have a rule.
struct XmlConfigReader {
    template <class... Rules>
    static void Read(const CmDomElement& section, const Rules&... rules) {
        std::string ending = ". Only allowed nodes are ";
        for (const std::string_view key : std::set<std::string_view>{rules.name...}) ending.append(key).append(",");
        ending.back() = '!';
        ReadInContext(section.Name(), [&] { ReadChildren(section, RefuseOthers(ending), rules...); });
    }
};

template <class Number>
auto OnNumber(const char* name, Number& target) {
    return On(name, [&target](const CmDomElement& child) { target = static_cast<Number>(child.Number()); });
}

template <class Target>
auto OnConverted(const char* name, Target (*convert)(std::int64_t), Target& target) {
    return On(name, [convert, &target](const CmDomElement& child) { target = convert(child.Number()); });
}

// A negative limit would become larger than any disk, so that the disk would always count as full.
auto OnDiskLimit(const char* name, std::uint64_t& bytes) {
    return On(name, [&bytes](const CmDomElement& child) { bytes = BytesFromMebibytes(child.NonNegative()); });
}

auto OnPositive(const char* name, std::int64_t& target) {
    return On(name, [&target](const CmDomElement& child) {
        target = child.Number();
        if (target <= 0) NM_THROW(CmError, "'" + child.Name() + "' must be greater than zero!");
    });
}

// A count that is too large saturates. A negative one is stored as its two's complement.
std::uint32_t ToMilliseconds(std::int64_t count) {
    return static_cast<std::uint32_t>(std::min<std::int64_t>(count, std::numeric_limits<std::uint32_t>::max()));
}

void XMLReadBufferSizes(const CmDomElement& element, SmBufferSizes& sizes) {
    ReadChildren(element, IgnoreOthers, OnNumber("read_buffer_size", sizes.read),
                 OnNumber("write_buffer_size", sizes.write));
}

void XMLReadTableDatabasePragmas(const CmDomElement& element, PragmaMap& pragmas) {
    const auto readPragma = [&](const CmDomElement& pragma) {
        const std::string name = NmCommon::TrimCopy(pragma.FindAttribute("name").value_or(""));
        const std::string value = NmCommon::TrimCopy(pragma.FindAttribute("value").value_or(""));
        if (name.empty() || value.empty()) NM_THROW(CmError, "Pragma name or value cannot be empty.");
        if (!pragmas.emplace(name, value).second)
            NM_THROW(CmError, "Pragma name: " + name + " is found more than once.");
    };
    ReadInContext("pragmas", [&] {
        ReadChildren(element, RefuseOthers(". Only allowed node is: 'pragma'!"), On("pragma", readPragma));
    });
}

void ReadAuthentication(const CmDomElement& element, SmSocketCommunicationSettings& settings) {
    const auto onMethod = [](const char* name, bool& enabled) {
        return On(name, [&enabled](const CmDomElement& method) {
            ReadChildren(method, RefuseOthers(". Only allowed nodes are: 'enable'!"), OnBool("enable", enabled));
        });
    };
    ReadChildren(element, RefuseOthers(". Only allowed nodes are: 'anonymous' and 'token'!"),
                 onMethod("anonymous", settings.anonymousEnabled), onMethod("token", settings.tokenEnabled));
}

}  // namespace

void XMLReadLogging(const CmDomElement& section, SmLoggingSettings& settings) {
    ReadInContext("logging", [&] {
        ReadChildren(section, RefuseOthers(". Only allowed nodes are 'path', 'prefix', 'days_to_keep' and 'max_size'!"),
                     OnText("path", settings.path),                    //
                     OnText("prefix", settings.prefix),                //
                     OnPositive("days_to_keep", settings.daysToKeep),  //
                     OnPositive("max_size", settings.maxSize));
    });
}

void XMLReadTableDatabase(const CmDomElement& section, SmTableDatabaseSettings& settings) {
    const auto readPragmas = [&](const CmDomElement& child) { XMLReadTableDatabasePragmas(child, settings.pragmas); };
    ReadInContext("table_database", [&] {
        ReadChildren(section, RefuseOthers(". Only allowed nodes are: 'path' and 'pragmas'!"),
                     OnText("path", settings.path), On("pragmas", readPragmas));
    });
}

void XMLReadThreadPools(const CmDomElement& section, SmThreadPoolSettings& settings) {
    XmlConfigReader::Read(section,  //
                          OnNumber("delete_thread_pool_size", settings.deleteThreads),
                          OnNumber("low_priority_archive_thread_pool_size", settings.lowPriorityArchiveThreads),
                          OnNumber("high_priority_archive_thread_pool_size", settings.highPriorityArchiveThreads));
}

void XMLReadDiskUsageMonitor(const CmDomElement& section, SmDiskUsageMonitorSettings& settings) {
    constexpr std::int64_t Unchanged = -1;
    std::int64_t seconds = Unchanged;
    XmlConfigReader::Read(section,  //
                          OnNumber("check_interval_in_seconds", seconds),
                          OnDiskLimit("force_delete_limit_in_mb", settings.forceDeleteLimit),
                          OnDiskLimit("force_archive_limit_in_mb", settings.forceArchiveLimit));
    if (seconds != Unchanged) settings.checkInterval = SpanFromSeconds(seconds);
}

void XMLReadDiskUtilization(const CmDomElement& section, SmBlockFileSettings& settings) {
    const auto readPrecreateSizes = [&](const CmDomElement& sizes) {
        ReadChildren(sizes, RefuseOthers(". Only allowed nodes are 'regular', 'sequence' and 'signature'!"),
                     OnNumber("regular", settings.precreateSizeRegular),
                     OnNumber("sequence", settings.precreateSizeSequence),
                     OnNumber("signature", settings.precreateSizeSignature));
    };
    const auto onBufferSizes = [](const char* name, SmBufferSizes& sizes) {
        return On(name, [&sizes](const CmDomElement& child) { XMLReadBufferSizes(child, sizes); });
    };
    ReadInContext("disk_utilization", [&] {
        ReadChildren(section,
                     RefuseOthers(". Only allowed nodes are 'max_bytes_in_block_files', 'max_records_in_block_files', "
                                  "'truncate_block_files', 'precreate_block_files', 'precreate_sizes', "
                                  "'reserve_file_handles_for_process' and 'archives_cache_rewrite_trigger'!"),
                     OnNumber("max_bytes_in_block_files", settings.maxBytesInBlockFile),
                     OnNumber("max_records_in_block_files", settings.maxRecordsInBlockFile),
                     OnBool("truncate_block_files", settings.truncateBlockFiles),    //
                     OnBool("precreate_block_files", settings.precreateBlockFiles),  //
                     On("precreate_sizes", readPrecreateSizes),
                     OnNumber("reserve_file_handles_for_process", settings.reservedFileHandles),
                     onBufferSizes("media_block_files", settings.mediaBlockFiles),
                     onBufferSizes("sequence_block_files", settings.sequenceBlockFiles),
                     onBufferSizes("signature_block_files", settings.signatureBlockFiles),
                     onBufferSizes("index_files", settings.indexFiles),  //
                     onBufferSizes("chunk_files", settings.chunkFiles),  //
                     Skip("use_chunk_api_for_archiving"));
    });
}

SmSocketCommunicationSettings XMLReadSocketCommunication(const CmDomElement& section) {
    SmSocketCommunicationSettings settings;
    const auto readPort = [&](const CmDomElement& child) {
        const std::int64_t port = child.Number();
        if (port < 0 || port > std::numeric_limits<std::uint16_t>::max())
            NM_THROW(CmError, "'port_number' must be in range 0 to 65535!");
        settings.port = static_cast<std::uint16_t>(port);
    };
    constexpr std::int64_t NotGiven = -1;
    std::int64_t readCacheSize = NotGiven, writeCacheSize = NotGiven;
    ReadInContext("socket_communication", [&] {
        ReadChildren(section,
                     RefuseOthers(". Only allowed nodes are: 'port_number', 'read_cache_size' and 'write_cache_size'!"),
                     On("port_number", readPort),                   //
                     OnNumber("read_cache_size", readCacheSize),    //
                     OnNumber("write_cache_size", writeCacheSize),  //
                     OnText("serverCertificateHash", settings.serverCertificateHash),
                     On("authentication", [&](const CmDomElement& child) { ReadAuthentication(child, settings); }));
    });
    if (readCacheSize != NotGiven) settings.readCacheSize = static_cast<std::uint64_t>(readCacheSize);
    if (writeCacheSize != NotGiven) settings.writeCacheSize = static_cast<std::uint64_t>(writeCacheSize);
    return settings;
}

SmTableSplitSettings XMLReadTableSplit(const CmDomElement& section) {
    SmTableSplitSettings settings;
    XmlConfigReader::Read(
        section,  //
        On("max_minutes", [&](const CmDomElement& child) { settings.maxTime = SpanFromMinutes(child.NonNegative()); }),
        OnConverted("max_size_in_mb", BytesFromMebibytes, settings.maxSize),
        OnConverted("live_split_table_check_interval_seconds", SpanFromSeconds, settings.checkInterval),
        OnBool("serialize_table_split", settings.serialize),
        OnConverted("live_split_table_warning_threshold_seconds", SpanFromSeconds, settings.warningThreshold),
        OnConverted("live_table_periodic_checks", SpanFromSeconds, settings.periodicCheckInterval),
        OnDiskLimit("live_table_minimum_disk_mb", settings.minimumFreeDisk));
    return settings;
}

SmServerSettings XMLReadServer(const CmDomElement& section) {
    SmServerSettings settings;
    XmlConfigReader::Read(section,
                          OnConverted("client_shutdown_grace_period_milliseconds", ToMilliseconds,
                                      settings.clientShutdownGracePeriodMilliseconds),
                          OnConverted("client_shutdown_grace_sleep_milliseconds", ToMilliseconds,
                                      settings.clientShutdownGraceSleepMilliseconds),
                          OnBool("install_crash_handlers", settings.installCrashHandlers));
    return settings;
}

std::string XMLReadBankPath(const CmDomElement& bank) {
    std::string path;
    ReadInContext("bank", [&] {
        ReadChildren(bank, IgnoreOthers, On("path", [&](const CmDomElement& child) { path = child.NonEmptyText(); }));
    });
    return path;
}

}  // namespace NmDatabase::ServerConfiguration
