#include "Database/Server/Server.h"

#include <thread>

#include "Database/Server/ServerImpl.h"
#include "Primitives/Thread/Signals.h"

namespace NmDatabase {

CmServer::CmServer() : mImpl(std::make_shared<CmServerImpl>()) {}

CmServer::~CmServer() = default;

std::shared_ptr<CmServerImpl> CmServer::GetImpl() const {
    const NmThread::CmScopedPlainLock lock(mLock);
    return mImpl;
}

void CmServer::Start(const CmServerConfiguration& configuration, SmMaintenance maintenance) {
    const std::shared_ptr<CmServerImpl> impl = GetImpl();
    try {
        impl->Start(configuration, maintenance);
    } catch (const CmServerError&) {
        if (impl->IsWaitingForDisk()) {
            const NmThread::CmBlockedSignals blocked;
            std::thread([impl] { impl->FinishFailedStart(); }).detach();
            const NmThread::CmScopedPlainLock lock(mLock);
            mImpl = std::make_shared<CmServerImpl>();
        }
        throw;
    }
}

void CmServer::Start(const std::string& configuration, SmMaintenance maintenance) {
    const CmServerConfiguration settings = [&] {
        try {
            return CmServerConfiguration::ReadConfiguration(configuration);
        } catch (const CmServerError& error) {
            GetImpl()->LogRefusal(CmServerConfiguration::FindLogging(configuration), error);
            throw;
        }
    }();
    Start(settings, maintenance);
}

void CmServer::StartWithDefaults(SmMaintenance maintenance) { Start(CmServerConfiguration(), maintenance); }

void CmServer::Stop() { GetImpl()->Stop(); }

std::uint16_t CmServer::GetPort() const { return GetImpl()->GetPort(); }

CmDirectConnection CmServer::Connect() { return GetImpl()->Connect(); }

void CmServer::Disconnect(const CmDirectConnection& connection) { GetImpl()->Disconnect(connection); }

}  // namespace NmDatabase
