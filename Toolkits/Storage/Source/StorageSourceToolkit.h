// Plays one table of the media database, or two tables as one. See doc/toolkits/storage.md.
//
// It reads through a server that another toolkit runs, or through one of its own that exists only while it is
// connected. The description is not read until Connect.
//
// Thread-safe: every call holds one lock. Nothing waits, so Break does nothing. Failures: toolkit errors.
#pragma once

#include <Ostrakit/Toolkit.h>

#include <memory>
#include <optional>
#include <set>
#include <string>
#include <vector>

#include "Database/ArchiveMap/ArchiveTable.h"
#include "Primitives/Lock/CriticalSection.h"
#include "Toolkits/Framework/Factory/ToolkitFactory.h"

namespace NmXerces {
class CmXmlDocumentWrapper;
}

namespace NmToolkit {

class CmQVKStorageServerToolkit;
struct SmStorageSourceSettings;

// A table, and the name under which the source plays it.
struct SmNamedTable {
    std::string name;
    NmDatabase::SmRecordedTable table;
};

struct SmSourceBanks {
    std::set<std::string> missing;  // The paths of those that the server wants but cannot read at the moment.
    std::uint64_t absences = 0;     // How often one of them has been away since the server's start.
};

class CmQVKStorageSourceToolkit final : public ImPlaybackSourceToolkit {
public:
    explicit CmQVKStorageSourceToolkit(std::string description);
    ~CmQVKStorageSourceToolkit() override;

    void Break() override {}
    void Connect(const std::set<std::string>& requested, std::set<std::string>& provided,
                 std::uint64_t timeout) override;
    void ConnectSimple(std::uint64_t timeout) override;
    void Disconnect() override;
    void UpdateConfigurationList(const ConfigurationList&) override {}
    void UpdateConfiguration(const std::string&, const std::string&) override {}

    // Returns the tables with media, and none if the archives are left out. Those of a name are in the order in which
    // they were recorded, but the live table is the last one. Returns nothing while one of them waits for its repair
    // after a crash. The source must be connected.
    std::optional<std::vector<SmNamedTable>> GetRecordedTables();
    // The source must be connected.
    SmSourceBanks GetBanks();

    std::uint32_t MoveFirst() override;
    std::uint32_t MoveLast() override;
    std::uint32_t MoveNext() override;
    std::uint32_t MovePrevious() override;
    std::uint32_t MoveNextSequence() override;
    std::uint32_t MovePreviousSequence() override;
    std::uint32_t MoveTo(std::int64_t time, MoveToMode mode) override;
    std::uint32_t GetData(ImData*& data) override;

private:
    class CmPlayback;

    SmStorageSourceSettings ReadConfiguration() NM_REQUIRES(mLock);
    void CreateSharedServer(const std::string& description) NM_REQUIRES(mLock);
    CmPlayback& GetPlayback() NM_REQUIRES(mLock);
    template <class Step>
    std::uint32_t Move(const Step& step);
    template <class Step>
    std::uint32_t MoveToSequence(const Step& step);

    const std::string mDescription;
    CmToolkitFactory mFactory;
    NmThread::CmCriticalSection mLock{"CmQVKStorageSourceToolkit"};
    // The server from <get_source>. The first Connect creates it, and the factory keeps it until the end.
    CmQVKStorageServerToolkit* mSharedServer NM_GUARDED_BY(mLock) = nullptr;
    std::unique_ptr<CmPlayback> mPlayback NM_GUARDED_BY(mLock);  // Null while not connected.
};

// Creates a server toolkit if the description configures a server, and a source otherwise.
ImToolkit* CreateQVKStorageToolkit(const std::string& description);

}  // namespace NmToolkit
