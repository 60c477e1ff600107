#include "Database/Server/ServerConfiguration.h"

#include "Database/Formats/Xml/DomElement.h"
#include "Database/Formats/Xml/ElementReader.h"
#include "Database/Server/ServerError.h"
#include "Primitives/Error/Attempt.h"

using NmError::CmError;

namespace NmDatabase {
namespace {

using namespace NmXml;
using namespace ServerConfiguration;

void Require(bool condition, const char* message) {
    if (!condition) NM_THROW(NmError::CmIntegrityError, message, NmError::CmIntegrityErrorCode::InvalidState);
}

void ReadSections(const CmDomElement& root, CmServerConfiguration& all) {
    using CmElement = const CmDomElement&;
    const auto readLogging = [&](CmElement section) {
        XMLReadLogging(section, all.logging);
        Require(!all.logging.path.empty(), "The 'path' must be specified in the 'logging' element!");
        Require(!all.logging.prefix.empty(), "The 'prefix' must be specified in the 'logging' element!");
    };
    const auto readSocket = [&](CmElement section) {
        all.socket = XMLReadSocketCommunication(section);
        Require(all.socket.port.has_value(), "Invalid content of the 'socket_communication' element!");
    };
    const auto readEyeCandy = [&](CmElement section) {
        ReadChildren(section, RefuseOthers(". Only allowed node is: 'use_descriptive_folder_names'!"),
                     OnBool("use_descriptive_folder_names", all.useDescriptiveFolderNames));
    };
    const auto readCounters = [&](CmElement section) {
        ReadChildren(section, RefuseOthers(". Only allowed node is: 'performance_counter_method'!"),
                     OnText("performance_counter_method", all.performanceCounterMethod));
    };
    const auto readBank = [&](CmElement bank) {
        all.bankPaths.push_back(XMLReadBankPath(bank));
        for (CmDomElement child = bank.FirstChild(); child; child = child.NextSibling())
            if (child.Name() != "path") all.ignoredSettings.push_back("banks/bank/" + child.Name());
    };
    const auto readBanks = [&](CmElement section) {
        ReadChildren(section, RefuseOthers(". Only allowed node is: 'bank'!"), On("bank", readBank));
    };
    ReadChildren(
        root, RefuseOthers(" in 'database_server'!"),  //
        On("logging", readLogging),                    //
        On("table_database", [&](CmElement section) { XMLReadTableDatabase(section, all.tableDatabase); }),
        On("socket_communication", readSocket),
        On("table_split", [&](CmElement section) { all.tableSplit = XMLReadTableSplit(section); }),
        On("thread_pools", [&](CmElement section) { XMLReadThreadPools(section, all.threadPools); }),
        On("disk_usage_monitor", [&](CmElement section) { XMLReadDiskUsageMonitor(section, all.diskUsageMonitor); }),
        On("certificate", [&](CmElement section) { all.certificate.emplace().ReadXML(section.GetNode()); }),
        On("eye_candy", readEyeCandy),  //
        On("performance_counters", readCounters),
        On("server", [&](CmElement section) { all.server = XMLReadServer(section); }),
        On("disk_utilization", [&](CmElement section) { XMLReadDiskUtilization(section, all.diskUtilization); }),
        On("banks", readBanks));
}

}  // namespace

CmServerConfiguration CmServerConfiguration::ReadConfiguration(const std::string& document) {
    constexpr char Message[] = "Error reading configuration of database!";
    try {
        CmServerConfiguration configuration;
        NmXml::ReadSecretDocument(document, "Configuration Error detected", [&](const NmXml::CmDomElement& root) {
            Require(root.Name() == "database_server",
                    "Document element of xml configuration must be 'database_server'!");
            ReadSections(root, configuration);
        });
        return configuration;
    } catch (const CmError& cause) {
        NM_THROW(CmServerError, Message, CmServerError::Configuration, cause);
    } catch (...) {
        NM_THROW(CmServerError, Message, CmServerError::Configuration);
    }
}

SmLoggingSettings CmServerConfiguration::FindLogging(const std::string& document) {
    SmLoggingSettings logging;
    NmError::Attempt([&] {
        NmXml::ReadSecretDocument(document, "Configuration Error detected", [&](const NmXml::CmDomElement& root) {
            for (CmDomElement section = root.FirstChild(); section; section = section.NextSibling())
                if (section.Name() == "logging") XMLReadLogging(section, logging);
        });
    });
    if (logging.prefix.empty()) logging.path.clear();
    return logging;
}

}  // namespace NmDatabase
