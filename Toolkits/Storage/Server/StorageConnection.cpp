/*
 * Connects to the given server or to one that it starts itself, and undoes this in Close according
 * to who owns the server.
 */
#include "Toolkits/Storage/Server/StorageConnection.h"

#include "Database/Server/Server.h"

using namespace NmDatabase;

namespace NmToolkit {

CmStorageConnection::CmStorageConnection(CmServer* sharedServer) {
    if (sharedServer == nullptr) {
        mOwnServer = std::make_unique<CmServer>();
        mOwnServer->StartWithDefaults(SmMaintenance::Without);
    }
    mConnection = std::make_unique<CmClientConnection>(mOwnServer ? *mOwnServer : *sharedServer);
}

CmStorageConnection::~CmStorageConnection() {
    try {
        Close();
    } catch (const std::exception&) {  // Callers who need to know have called Close.
    }
}

void CmStorageConnection::AddBank(const SmBankInfo& bank) {
    mConnection->AddBank(bank);
    mBanks.push_back(bank.path);
}

void CmStorageConnection::RemoveBanks() {
    for (; !mBanks.empty(); mBanks.pop_back()) {
        try {
            mConnection->RemoveBank(mBanks.back(), SmBankFiles::Keep);
        } catch (const NmError::CmError&) {  // The other banks must still go.
        }
    }
}

void CmStorageConnection::Close() {
    // The destructor comes here again after an explicit Close. Since mConnection is reset before
    // Stop, this returns even if Stop has thrown.
    if (mConnection == nullptr) return;
    // A shared server lives on and would keep the banks.
    if (!mOwnServer) RemoveBanks();
    mConnection.reset();
    if (mOwnServer) mOwnServer->Stop();
}

}  // namespace NmToolkit
