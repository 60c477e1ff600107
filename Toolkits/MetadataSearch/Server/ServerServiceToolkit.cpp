/*
 * Starts and stops the search server on XML requests from its host. LoadAndListen reads the
 * description, registers and fills the collection, and finally opens the port; StopServer takes
 * these steps back, listener first. A non-null mCollection means that there is something to undo,
 * and it is set before the engines are loaded, so StopServer also cleans up after a start that
 * failed halfway.
 */
#include "Toolkits/MetadataSearch/Server/ServerServiceToolkit.h"

#include <sys/socket.h>

#include <cstdint>
#include <limits>

#include "Primitives/Common/ValueText.h"
#include "Primitives/Xerces/Xerces.h"
#include "Toolkits/Framework/Configuration/Description.h"
#include "Toolkits/Framework/Errors/ToolkitErrors.h"

namespace NmToolkit {
namespace {

using NmXerces::CmXmlNodeWrapper;
using CmCannotStart = CmNotConnectedError<ImNotConnectedError::ConnectFailed>;
using CmInvalidValue = CmInvalidArgumentError<ImInvalidArgumentError::InvalidValue>;
using CmMissingValue = CmInvalidArgumentError<ImInvalidArgumentError::MissingValue>;

constexpr char ServerPath[] = "/toolkit/config/server";
constexpr std::int64_t DefaultConcurrentQueries = 10, MostConcurrentQueries = 200;

// Returns 0 if the server has no listener.
std::uint16_t ReadPort(const CmXmlNodeWrapper& server) {
    // Read with 32 bits so that a value out of range is noticed. In 16 bits, 65616 would silently
    // become 80.
    std::uint32_t port = 0;
    server.GetAttributeValue("port", port);
    if (port > std::numeric_limits<std::uint16_t>::max())
        throw CmInvalidValue(std::string(ServerPath) + " port", std::to_string(port),
                             "The port must be a number between 0 and 65535!");
    return static_cast<std::uint16_t>(port);
}

std::size_t ReadMaxConcurrentQueries(const CmXmlNodeWrapper& server) {
    const std::string path = std::string(ServerPath) + "/max_concurrent_queries";
    const auto nodes = server.SelectNodes("max_concurrent_queries");
    if (nodes.empty()) return DefaultConcurrentQueries;
    if (nodes.size() > 1) throw CmMissingValue(path, "Max concurrent queries must only be specified once!");
    std::string text;
    nodes.front()->GetValue(text);
    std::int64_t count;
    // The conversion is checked first, because count has no value if it fails. Both limits are
    // inclusive: 200 is accepted, and 201 is refused.
    if (!NmCommon::FromString(count, text) || count < 1 || count > MostConcurrentQueries)
        throw CmInvalidValue(path, text, "Max concurrent queries must be a number between 1 and 200!");
    return static_cast<std::size_t>(count);
}

}  // namespace

CmServerServiceToolkit::~CmServerServiceToolkit() {
    // An exception that leaves a destructor would terminate the process.
    try {
        StopServer();
    } catch (const std::exception&) {
    }
}

void CmServerServiceToolkit::ProcessRequest(const std::string& request, std::string& response) {
    try {
        const auto document = NmXerces::CmXmlWrapper::LoadXml(request);
        if (document->SelectSingleNode("/start_server"))
            StartServer();
        else if (document->SelectSingleNode("/stop_server"))
            StopServer();
        else
            throw CmInvalidOperationError<ImInvalidOperationError::WrongState>(
                document->GetDocumentElement()->GetName(), "Requests supported are 'start_server' and 'stop_server'!");
    } catch (const NmError::CmError& error) {
        // The text is left out, because a host may have sent a description with the passwords of plug-ins.
        throw CmInvalidValue("Configuration XML", "***", error.GetDescription());
    }
    response = std::string(XmlDeclaration) + "<success/>";
}

void CmServerServiceToolkit::StartServer() {
    // This check must stay outside the try block. Inside it, a second start request would reach
    // StopServer and shut down the running server.
    if (mCollection) throw CmCannotStart("Server has already been started!");
    try {
        LoadAndListen();
    } catch (const NmError::CmError& error) {
        // Does nothing if the start failed before registration. An id that another toolkit has
        // registered therefore keeps its entry.
        StopServer();
        throw CmCannotStart(error.GetDescription());
    } catch (...) {
        // Toolkit errors, such as the one for a missing id, keep their type.
        StopServer();
        throw;
    }
}

void CmServerServiceToolkit::LoadAndListen() {
    const auto document = LoadDescription(mDescription);
    const auto servers = document->SelectNodes(ServerPath);
    if (servers.size() != 1) throw CmMissingValue(ServerPath, "Exactly one server node is expected!");
    const CmXmlNodeWrapper& server = *servers.front();
    if (!server.GetAttributeValue("id", mServerId))
        throw CmMissingValue(std::string(ServerPath) + " id", "Missing 'id' attribute of server!");
    const std::uint16_t port = ReadPort(server);

    mCollection = mRegistry.CreateCollection(mServerId, ReadMaxConcurrentQueries(server));
    for (const auto& engine : server.SelectNodes("search_engine")) mCollection->AddSearchEngine(*engine);
    for (const auto& device : server.SelectNodes("device_configuration")) mCollection->AddDeviceConfiguration(*device);
    // Comes after the engines and devices have been added, since their settings would still be
    // unread before.
    ReportUnreadSettings(*document);
    if (port == 0) return;
    mGatewayPrototype = std::make_unique<CmServerConnectionGateway>(mCollection);
    mSocketServer.Start(port, *mGatewayPrototype, AF_UNSPEC, /*certificate=*/"", /*reusePort=*/false);
}

void CmServerServiceToolkit::StopServer() {
    if (!mCollection) return;
    // Also reached when no listener was started, for instance with port 0. The listener stops
    // before the prototype that it was given is destroyed.
    mSocketServer.Stop();
    mGatewayPrototype.reset();
    mRegistry.RemoveCollection(mServerId);
    // mCollection is null before Clear runs, so even if Clear throws, the toolkit counts as
    // stopped and the entry is not removed twice.
    std::exchange(mCollection, nullptr)->Clear();
}

}  // namespace NmToolkit
