// The operations of CmArchiveMap on archives that took buffered records with them when their live table was split.
#include "Database/ArchiveMap/ArchiveMap.h"

#include "Database/Errors/DatabaseError.h"
#include "Database/Table/Table.h"
#include "Primitives/Error/CleanUp.h"

namespace NmDatabase {
namespace {

using RecoveryAction = ITableDatabase::RecoveryAction;

// Keeps an archive open and reserved while its buffered records change. Its row says Repair until the change is stored.
class CmArchiveChange {
public:
    CmArchiveChange(ImArchiveMapDatabase& database, const std::string& name)
        : mDatabase(database), mTable(database.OpenTableAndReserve(name)) {}
    ~CmArchiveChange() {
        NmError::CleanUpQuietly([this] { mDatabase.CloseTable(mTable); });
    }
    CmArchiveChange(const CmArchiveChange&) = delete;
    CmArchiveChange& operator=(const CmArchiveChange&) = delete;

    bool IsActive() const { return mTable->IsActive(); }
    CmTable& Begin() {
        mTable->ThrowIfNotActive();
        mDatabase.UpdateTableDatabaseState(*mTable, RecoveryAction::Repair);
        return *mTable;
    }
    void EndUnchanged() { mDatabase.UpdateTableDatabaseState(*mTable, RecoveryAction::None); }
    void End(CmArchiveMap& map, const std::string& liveName) {
        if (mTable->IsEmpty()) {
            map.ForgetArchiveTable({mTable->GetName(), liveName});
            return mDatabase.DeleteTable(mTable->GetName());
        }
        // Update the map first, so that the committed records are visible even if a later step fails.
        map.AddArchiveTable(liveName, mTable);
        mDatabase.ReopenTable(*mTable);
        mTable->SaveStatus();
        mDatabase.UpdateTableDatabase(*mTable, RecoveryAction::None);
    }

private:
    ImArchiveMapDatabase& mDatabase;
    const std::shared_ptr<CmTable> mTable;
};

}  // namespace

void CmArchiveMap::CommitBufferedArchives(const std::string& liveName, CmTimeStamp time, CmTimeSpan bufferingSpan,
                                          ImArchiveMapDatabase& database) {
    for (const std::string& name : GetBufferedArchives(liveName)) {
        CmArchiveChange change(database, name);
        CmTable& archive = change.Begin();
        if (archive.GetLastTimeStamp() < GetTimeAgo(bufferingSpan)) {
            archive.RemoveOutdatedBufferedRecords();
        } else if (!archive.CommitRecords(time)) {
            change.EndUnchanged();
            continue;
        }
        change.End(*this, liveName);
    }
}

void CmArchiveMap::ClearBufferedArchives(const std::string& liveName, SmClearBuffer clear,
                                         ImArchiveMapDatabase& database) {
    for (const std::string& name : GetBufferedArchives(liveName)) {
        CmArchiveChange change(database, name);
        change.Begin().ClearBuffer(clear);
        change.End(*this, liveName);
    }
}

void CmArchiveMap::CommitAgedBufferedArchives(const CmTable& liveTable, ImArchiveMapDatabase& database) {
    const std::list<std::string> names = GetBufferedArchives(liveTable.GetName());
    if (names.empty() || liveTable.GetFirstTimeStamp() > GetTimeAgo(liveTable.GetBufferKeepTime())) return;
    for (const std::string& name : names) {
        std::optional<CmArchiveChange> change;
        try {
            change.emplace(database, name);
        } catch (const TableReservationError&) {
            continue;
        }
        if (!change->IsActive()) continue;
        change->Begin().RemoveOutdatedBufferedRecords();
        change->End(*this, liveTable.GetName());
    }
}

}  // namespace NmDatabase
