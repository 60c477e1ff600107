#include "Database/Engine/MissingTables.h"

#include <filesystem>

#include "Database/Engine/TableLifeCycle.h"
#include "Primitives/File/Directory.h"
#include "Primitives/GUID/GUID.h"

using NmFile::CmDirectory;
using NmThread::CmScopedCriticalSectionLock;

namespace NmDatabase {
namespace {

class CmPrivateFolder {
public:
    // The new GUID keeps folders apart even for the same table name. Access is narrowed to the
    // owner before any table file is put in.
    CmPrivateFolder() : mDirectory(CmDirectory(CmDirectory::Temporary) + MakeName()) {
        mDirectory.Make(/*recursive=*/false);
        std::filesystem::permissions(mDirectory.GetPath(), std::filesystem::perms::owner_all);
    }
    ~CmPrivateFolder() {
        // What remains holds no data.
        Attempt([this] { CmDirectory::RemoveTree(mDirectory.GetPath()); });
    }
    CmPrivateFolder(const CmPrivateFolder&) = delete;
    CmPrivateFolder& operator=(const CmPrivateFolder&) = delete;

    const CmDirectory& GetDirectory() const { return mDirectory; }

private:
    static std::string MakeName() {
        NmGUID::CmGUID name;
        name.GenerateNew();
        return name.GetAsString();
    }

    const CmDirectory mDirectory;
};

}  // namespace

CmTablePtr CmMissingTables::OpenTableToPlay(const std::string& name) {
    if (mContext.tables.HasTable(name)) return mContext.tables.OpenTable(name);
    CmTablePtr table = FindStandIn(name);
    if (!table) {
        table = MakeStandIn(name);  // Nobody waits for the disk, so two players may both make one.
        const CmScopedCriticalSectionLock lock(mLock);
        // A new name gets an empty weak pointer, which is treated like one that has expired. If
        // players A and B both build a table and A stores its own first, B finds it here and drops
        // the one it made.
        std::weak_ptr<CmTable>& shared = mStandIns[name];
        if (const CmTablePtr other = shared.lock())
            table = other;
        else
            shared = table;
    }
    table->Open();
    return table;
}

CmTablePtr CmMissingTables::OpenTable(const std::string& name) {
    if (!mContext.tables.HasTable(name)) {
        if (const CmTablePtr table = FindStandIn(name)) {
            table->Open();
            return table;
        }
    }
    return mContext.tables.OpenTable(name);
}

bool CmMissingTables::TableExists(const std::string& name, SmArchives archives) const {
    return mContext.tables.TableExists(name, archives) || FindStandIn(name) != nullptr;
}

CmTablePtr CmMissingTables::FindStandIn(const std::string& name) const {
    const CmScopedCriticalSectionLock lock(mLock);
    const auto found = mStandIns.find(name);
    // Expired entries stay in the map, so null means that there is no entry or that its last user
    // has gone.
    return found != mStandIns.end() ? found->second.lock() : nullptr;
}

CmTablePtr CmMissingTables::MakeStandIn(const std::string& name) const {
    // It needs the columns that are to be played. A table has none before it is opened.
    CmNameSet columns = CmTableLifeCycle::GetStandardColumnIds(SmColumnSet::Standard);
    if (const std::list<std::string> archives = mContext.archiveMap.GetArchivesOfTable(name); !archives.empty())
        Attempt([&] {
            const CmTableLease newest(mContext.tables, archives.back());
            for (const std::string& column : newest->GetColumnNames()) columns.insert(column);
        });
    SmTableBankCacheInformation settings{name, 0, {}, {}};
    for (const std::string& column : columns) settings.columns.push_back({.name = column});

    // If a later step throws, this pointer removes the folder again.
    auto folder = std::make_shared<CmPrivateFolder>();
    CmTableBank::CreateTableFolder(settings, folder->GetDirectory());
    const auto bank = std::make_shared<SmSharedBankState>(folder->GetDirectory(), "", SmDisplayNames::Off,
                                                          /*writable=*/false, mContext.events);
    const auto tableBank = std::make_shared<CmTableBank>(bank, name, /*writable=*/false);
    tableBank->OpenExisting(/*writable=*/false, nullptr);
    std::unique_ptr<CmTable> table = mContext.CreateTable(tableBank);
    table->PlayOnly();
    // The weak pointer in the map would otherwise keep the folder.
    return {table.release(), [folder](const CmTable* done) mutable {
                // The table goes first, because its files lie in the folder.
                delete done;
                folder.reset();
            }};
}

}  // namespace NmDatabase
