// Runs a database server in the host's process for as long as the toolkit exists. See doc/toolkits/storage.md.
//
// Storage sources find it through GetInnerToolkit, and any number of threads may connect to its server.
// Failures: the constructor throws NmError::CmError if the server does not start.
#pragma once

#include <Ostrakit/WorkToolkits.h>

#include <memory>
#include <string>

namespace NmDatabase {
class CmServer;
}

namespace NmToolkit {

class CmQVKStorageServerToolkit final : public ImCompositeToolkit {
public:
    explicit CmQVKStorageServerToolkit(const std::string& description);
    ~CmQVKStorageServerToolkit() override;

    void Break() override {}
    ImToolkit* GetInnerToolkit() override { return this; }

    // Returns null if the description has no <database_server>.
    NmDatabase::CmServer* GetServer() const { return mServer.get(); }

private:
    std::unique_ptr<NmDatabase::CmServer> mServer;
};

}  // namespace NmToolkit
