#include "Database/Server/Server.h"

#include "Database/Server/ServerImpl.h"

namespace NmDatabase {

CmServer::CmServer() : mImpl(std::make_unique<CmServerImpl>()) {}

CmServer::~CmServer() = default;

void CmServer::Start(const std::string& configuration, SmMaintenance maintenance) {
    mImpl->Start(CmServerConfiguration::ReadConfiguration(configuration), maintenance);
}

void CmServer::StartWithDefaults(SmMaintenance maintenance) { mImpl->Start({}, maintenance); }

void CmServer::Stop() { mImpl->Stop(); }

std::uint16_t CmServer::GetPort() const { return mImpl->GetPort(); }

CmDirectConnection CmServer::Connect() { return mImpl->Connect(); }

void CmServer::Disconnect(const CmDirectConnection& connection) { mImpl->Disconnect(connection); }

}  // namespace NmDatabase
