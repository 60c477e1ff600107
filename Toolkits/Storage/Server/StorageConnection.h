// A connection to a database server in this process, with the banks that were added through it.
//
// The destructor undoes everything in order: it removes those banks, disconnects, and stops the server if that is its
// own. Close cursors and tables first.
//
// Not thread-safe. Failures: NmError::CmError; the destructor ignores them.
#pragma once

#include <memory>
#include <string>
#include <vector>

#include "Database/Client/ClientConnection.h"

namespace NmToolkit {

class CmStorageConnection {
public:
    // Without a server, this starts one of its own that has no banks, no port and no maintenance.
    explicit CmStorageConnection(NmDatabase::CmServer* sharedServer = nullptr);
    ~CmStorageConnection();
    CmStorageConnection(const CmStorageConnection&) = delete;
    CmStorageConnection& operator=(const CmStorageConnection&) = delete;

    NmDatabase::CmClientConnection* operator->() const { return mConnection.get(); }

    void AddBank(const NmDatabase::SmBankInfo& bank);
    // Removes the banks that AddBank has added, and keeps their files. Failures are ignored.
    void RemoveBanks();
    // Does what the destructor does, but reports a server that did not stop cleanly. Nothing may be called afterwards.
    void Close();

private:
    std::unique_ptr<NmDatabase::CmServer> mOwnServer;
    std::unique_ptr<NmDatabase::CmClientConnection> mConnection;
    std::vector<std::string> mBanks;
};

}  // namespace NmToolkit
