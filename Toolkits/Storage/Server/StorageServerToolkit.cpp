/*
 * Starts a database server from the description when constructed and stops it when destroyed, or
 * has none if the description does not ask for one.
 */
#include "Toolkits/Storage/Server/StorageServerToolkit.h"

#include "Database/Server/Server.h"
#include "Primitives/Xerces/Xerces.h"
#include "Toolkits/Framework/Configuration/Description.h"

namespace NmToolkit {

using NmXerces::CmXmlWrapper;

CmQVKStorageServerToolkit::CmQVKStorageServerToolkit(const std::string& description) {
    const auto document = LoadDescription(description);
    const auto element = document->SelectSingleNode("/toolkit/config/database_server");
    if (!element) return;
    const auto configuration = CmXmlWrapper::CreateDocument("database_server");
    for (const auto& child : element->GetChildNodes()) configuration->GetDocumentElement()->AddChild(child);
    ReportUnreadSettings(*document);
    mServer = std::make_unique<NmDatabase::CmServer>();
    // If this throws, the destructor below does not run, because construction has not finished.
    // The server is then destroyed through mServer, without the call to Stop.
    mServer->Start(configuration->ToString("UTF-8"), NmDatabase::SmMaintenance::With);
}

CmQVKStorageServerToolkit::~CmQVKStorageServerToolkit() {
    try {
        if (mServer) mServer->Stop();
    } catch (const std::exception&) {  // The server has logged it, and has stopped anyway.
    }
}

}  // namespace NmToolkit
