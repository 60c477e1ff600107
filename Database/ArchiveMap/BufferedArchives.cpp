// The operations of CmArchiveMap on archives that took buffered records with them when their live table was split.
#include "Database/ArchiveMap/ArchiveMap.h"

#include <algorithm>

#include "Database/Errors/DatabaseError.h"
#include "Database/Table/PreBuffer.h"
#include "Database/Table/Table.h"
#include "Primitives/Error/Attempt.h"

namespace NmDatabase {
namespace {

using RecoveryAction = ITableDatabase::RecoveryAction;

// Keeps an archive open and reserved while its buffered records change. Its row says Repair until the change is stored.
class CmArchiveChange {
public:
    CmArchiveChange(ImArchiveMapDatabase& database, const std::string& name)
        : mDatabase(database), mTable(database.OpenTableAndReserve(name)) {}
    ~CmArchiveChange() {
        NmError::Attempt([this] { mDatabase.CloseTable(mTable); });
    }
    CmArchiveChange(const CmArchiveChange&) = delete;
    CmArchiveChange& operator=(const CmArchiveChange&) = delete;

    bool IsActive() const { return mTable->IsActive(); }
    CmTable& Begin() {
        mTable->ThrowIfNotActive();
        mDatabase.UpdateTableDatabaseState(*mTable, RecoveryAction::Repair);
        return *mTable;
    }
    void End(CmArchiveMap& map, const std::string& liveName) {
        if (mTable->IsEmpty()) {
            map.ForgetArchiveTable({mTable->GetName(), liveName});
            return mDatabase.DeleteTable(mTable->GetName());
        }
        // Update the map first, so that the committed records are visible even if a later step fails.
        map.AddArchiveTable(liveName, mTable);
        mDatabase.ReopenTable(*mTable);
        map.AddArchiveTable(liveName, mTable);  // If an earlier attempt has failed, this has repaired the sequence.
        mTable->SaveStatus();
        mDatabase.UpdateTableDatabase(*mTable, RecoveryAction::None);
    }

private:
    ImArchiveMapDatabase& mDatabase;
    const std::shared_ptr<CmTable> mTable;
};

// Returns the time before which buffered records are outdated. If the camera's clock is behind this system's, its
// newest records must not be.
NmTimeStamp::CmTimeStamp GetOldestKeptTime(const CmTable& liveTable) {
    using NmTimeStamp::CmTimeStamp;
    using NmTimeStamp::SmStampKind;
    const NmTimeStamp::CmTimeSpan keepTime = liveTable.GetBufferKeepTime();
    if (keepTime == NmTimeStamp::CmTimeSpan()) return CmTimeStamp(SmStampKind::Minimum);
    return GoBack(keepTime, std::min(CmTimeStamp(SmStampKind::Now), liveTable.GetLastTimeStamp()));
}

}  // namespace

void CmArchiveMap::CommitBufferedArchives(const CmTable& liveTable, CmTimeStamp time, ImArchiveMapDatabase& database) {
    const std::string liveName = liveTable.GetName();
    for (const std::string& name : GetBufferedArchives(liveName)) {
        const CmTimeStamp oldest = GetOldestKeptTime(liveTable);
        CmArchiveChange change(database, name);
        CmTable& archive = change.Begin();
        if (archive.GetLastTimeStamp() < oldest)
            archive.RemoveOutdatedBufferedRecordsTS(oldest);
        else
            archive.CommitRecords(time);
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
    const CmTimeStamp oldest = GetOldestKeptTime(liveTable);
    if (names.empty() || liveTable.GetFirstTimeStamp() > oldest) return;
    for (const std::string& name : names) {
        std::optional<CmArchiveChange> change;
        try {
            change.emplace(database, name);
        } catch (const TableReservationError&) {
            continue;
        }
        if (!change->IsActive()) continue;
        change->Begin().RemoveOutdatedBufferedRecordsTS(oldest);
        change->End(*this, liveTable.GetName());
    }
}

}  // namespace NmDatabase
