// Every setting of the database server, with the defaults that hold for whatever its document leaves out. A plain
// value. doc/database-documents.md lists the keys.
#pragma once

#include <optional>
#include <string>
#include <vector>

#include "Database/Documents/ServerSections.h"
#include "Database/Signing/Certificate.h"

namespace NmDatabase {

class CmServerConfiguration {
public:
    // Reads a "database_server" document. Every failure throws CmServerError with the code Configuration.
    static CmServerConfiguration ReadConfiguration(const std::string& document);
    // For a document that cannot be read: finds its log, so that the reason gets there. The path is empty if that fails
    // too. Never throws.
    static SmLoggingSettings FindLogging(const std::string& document);

    SmLoggingSettings logging;
    SmTableDatabaseSettings tableDatabase;
    SmSocketCommunicationSettings socket;  // Without a port, the server does not listen.
    SmTableSplitSettings tableSplit;
    SmThreadPoolSettings threadPools;
    SmDiskUsageMonitorSettings diskUsageMonitor;
    SmBlockFileSettings diskUtilization = SmBlockFileSettings::GetServerDefaults();
    SmServerSettings server;
    std::optional<CmCertificate> certificate;  // Without one, each start generates a new one.
    bool useDescriptiveFolderNames = true;
    std::string performanceCounterMethod;
    std::vector<std::string> bankPaths;
    std::vector<std::string> ignoredSettings;  // What the document has set to no effect, to be reported.
};

}  // namespace NmDatabase
