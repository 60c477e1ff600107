#include "Database/Server/ServerConfiguration.h"

#include <xercesc/dom/DOMException.hpp>

#include "Database/Formats/Xml/ElementReader.h"
#include "Database/Server/ServerError.h"

using NmError::CmError;

namespace NmDatabase {
namespace {

using namespace NmXml;
using namespace ServerConfiguration;

void Require(bool condition, const char* message) {
    if (!condition) NM_THROW(NmError::CmIntegrityError, message, NmError::CmIntegrityErrorCode::InvalidState);
}

CmDomDocument Parse(const std::string& text) {
    try {
        return CmDomDocument::FromText(text);
    } catch (const CmError&) {
        // The parser's message is left out because it may quote the document, which can hold a private key.
        NM_THROW(CmError, "Configuration Error detected");
    }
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
    const auto readBanks = [&](CmElement section) {
        ReadChildren(section, RefuseOthers(". Only allowed node is: 'bank'!"),
                     On("bank", [&](CmElement bank) { all.bankPaths.push_back(XMLReadBankPath(bank)); }));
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

// Turns the XML library's exceptions into NmError::CmError.
CmServerConfiguration ReadDocument(const std::string& text) {
    try {
        const CmDomDocument document = Parse(text);
        Require(document.Root().Name() == "database_server",
                "Document element of xml configuration must be 'database_server'!");
        CmServerConfiguration configuration;
        ReadSections(document.Root(), configuration);
        return configuration;
    } catch (const NmXerces::XMLExceptionUtils& exception) {
        NM_THROW(CmError, exception.GetMessage());
    } catch (const xercesc::XMLException& exception) {
        NM_THROW(CmError, NmXerces::ToUtf8(exception.getMessage()));
    } catch (const xercesc::DOMException& exception) {
        NM_THROW(CmError, NmXerces::ToUtf8(exception.getMessage()));
    }
}

}  // namespace

CmServerConfiguration CmServerConfiguration::ReadConfiguration(const std::string& document) {
    constexpr char Message[] = "Error reading configuration of database!";
    try {
        return ReadDocument(document);
    } catch (const CmError& cause) {
        NM_THROW(CmServerError, Message, CmServerError::Configuration, cause);
    } catch (...) {
        NM_THROW(CmServerError, Message, CmServerError::Configuration);
    }
}

}  // namespace NmDatabase
