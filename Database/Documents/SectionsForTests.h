// Passes each section of a server document to its reader, for the tests and the fuzzer of this module.
#pragma once

#include <string>
#include <vector>

#include "Database/Documents/ServerSections.h"
#include "Database/Formats/Xml/ElementReader.h"

namespace NmDatabase {

struct SmServerSections {
    SmLoggingSettings logging;
    SmTableDatabaseSettings catalogue;
    SmSocketCommunicationSettings socket;
    SmTableSplitSettings split;
    SmThreadPoolSettings pools;
    SmDiskUsageMonitorSettings monitor;
    SmBlockFileSettings blockFiles = SmBlockFileSettings::GetServerDefaults();
    SmServerSettings server;
    std::vector<std::string> banks;
};

inline SmServerSections ReadServerSections(const std::string& text) {
    using namespace NmXml;
    using namespace ServerConfiguration;
    SmServerSections all;
    const auto readBank = [&](const auto& bank) { all.banks.push_back(XMLReadBankPath(bank)); };
    ReadSecretDocument(text, "Error parsing the document!", [&](const CmDomElement& root) {
        ReadChildren(
            root, IgnoreOthers, On("logging", [&](const auto& section) { XMLReadLogging(section, all.logging); }),
            On("table_database", [&](const auto& section) { XMLReadTableDatabase(section, all.catalogue); }),
            On("socket_communication", [&](const auto& section) { all.socket = XMLReadSocketCommunication(section); }),
            On("table_split", [&](const auto& section) { all.split = XMLReadTableSplit(section); }),
            On("thread_pools", [&](const auto& section) { XMLReadThreadPools(section, all.pools); }),
            On("disk_usage_monitor", [&](const auto& section) { XMLReadDiskUsageMonitor(section, all.monitor); }),
            On("disk_utilization", [&](const auto& section) { XMLReadDiskUtilization(section, all.blockFiles); }),
            On("server", [&](const auto& section) { all.server = XMLReadServer(section); }),
            On("banks", [&](const auto& section) { ReadChildren(section, IgnoreOthers, On("bank", readBank)); }));
    });
    return all;
}

}  // namespace NmDatabase
