#include "Database/Engine/TableSplitter.h"

#include <exception>
#include <optional>

#include "Database/Engine/FolderSwap.h"
#include "Database/Recovery/RepairNames.h"

using NmError::CmError;
using NmThread::CmScopedCriticalSectionLock;
using NmTimeStamp::CmTimeSpan;
using NmTimeStamp::CmTimeStamp;
using NmTimeStamp::SmStampKind;

namespace NmDatabase {
namespace {

// Runs steps that must all be tried, and keeps the first error for later.
class CmFirstError {
public:
    template <class Step>
    bool Try(const Step& step) {
        try {
            step();
            return true;
        } catch (const CmError&) {
            if (!mError) mError = std::current_exception();
            return false;
        }
    }
    void Throw() const {
        if (mError) std::rethrow_exception(mError);
    }

private:
    std::exception_ptr mError;
};

}  // namespace

std::string CmTableSplitter::CreateLocalArchiveInternal(const std::string& name, std::string archiveName,
                                                        SmEmptyTest emptyTest, SmContinuity continuity) {
    const CmScopedCriticalSectionLock lock(mContext.mainLock);
    try {
        if (mContext.tables.HasTable(archiveName))
            NM_THROW(CmTableError, "Table '" + archiveName + "' already exists!", CmTableError::AlreadyExists);
        const CmTableLease live = mLifeCycle.OpenTableAlreadyReserved(name);
        // Readers wait for this lock, so none looks for the records before the archive is registered.
        const CmScopedCriticalSectionLock tableLock(live->GetLock());
        live->ThrowIfNotActive();
        if (!live->IsLiveTable())
            NM_THROW(CmError, "Cannot create a local archive of a table that is already an archive!");
        if (live->IsEmptyOfRecords(emptyTest) || live->IsTemporary()) return {};

        ImStorageBank& bank = mContext.banks.FindExistingBank(live->GetParentPath());
        if (archiveName.empty())
            archiveName = FindFreeName(CmTableManager::MakeLocalTableName(live->GetName()), {}, [&](const auto& each) {
                return mContext.tables.HasTable(each) || mContext.reservations.IsTableReserved(each) ||
                       CmDatabaseStorage::DirectoryExists(bank.GetDirectory() + each);
            });
        const TableReservationsScope scope(mContext.reservations, archiveName);
        SmTableBankCacheInformation settings{archiveName, 0, {}, live->GetConfiguration()};
        settings.configuration.archiveSource = live->GetName();
        SplitInto(live.Get(), mContext.tables.AddTable(archiveName, mLifeCycle.CreateTableFromSettings(bank, settings)),
                  continuity);
        return archiveName;
    } catch (const CmError& cause) {
        NM_THROW(CmTableError, "Error creating local archive of '" + name + "' named '" + archiveName + "'!",
                 CmTableError::CreateLocalArchive, cause);
    }
}

void CmTableSplitter::SplitInto(const CmTablePtr& live, const CmTablePtr& archive, SmContinuity continuity) {
    CmFirstError error;
    CmFolderSwap swap(mContext, mLifeCycle, *live, *archive);
    std::optional<CmScopedTableOpen> open;
    std::optional<CmTableSplit> split;
    error.Try([&] {
        open.emplace(*archive);
        split.emplace(*live, *archive);
        swap.Run();
    });
    if (swap.GetState() == CmFolderSwap::SmState::Stuck) {
        mLifeCycle.AbandonTable(*live);
        mLifeCycle.AbandonTable(*archive);
        return error.Throw();
    }
    if (swap.GetState() == CmFolderSwap::SmState::Unchanged) {
        split.reset();
        mLifeCycle.DiscardNewTable(*archive);
        return error.Throw();
    }

    // The records are in the archive's folder now, so it has to be finished whatever else fails.
    error.Try([&] { split->ExchangeStorage(); });
    error.Try([&] { archive->SetPrebufferConfiguration(live->GetPrebufferMode(), live->GetBufferKeepTime()); });
    error.Try([&] { live->SaveConfiguration(); });
    error.Try([&] { split->Resume(continuity); });
    const std::vector<std::string> emptyColumns = split->GetEmptyColumns();
    split.reset();
    for (const std::string& column : emptyColumns) error.Try([&] { archive->DeleteTableColumn(column); });
    error.Try([&] { archive->SaveStatus(); });
    if (!error.Try([&] { mContext.archiveMap.AddArchiveTableOfSource(archive); }))
        mContext.archiveMap.AddArchiveTableFromColumnBanks(live->GetName(), archive);
    open.reset();
    error.Try([&] { mLifeCycle.UpdateTableDatabase(*archive, RecoveryAction::None); });
    error.Try([&] { mContext.catalogue.UpdateTableDatabaseData(*live); });
    if (!live->IsActive()) mLifeCycle.ReloadTable(*live);
    error.Throw();
}

void CmTableSplitter::SplitLiveTable(const std::string& name) {
    mContext.CheckTableReserved(name);
    CreateLocalArchiveInternal(name, {}, SmEmptyTest::CommittedRecords);
}

bool CmTableSplitter::IsSplitDue(CmTable& table, std::uint64_t maximumSize, CmTimeSpan maximumSpan) {
    if (!table.HasData()) return false;
    return (maximumSize != 0 && table.GetSize() >= maximumSize) ||
           (maximumSpan != CmTimeSpan() && table.GetDuration() >= maximumSpan);
}

void CmTableSplitter::SplitTableIfNeeded(CmTable& table) {
    const SmTableSplitSettings& settings = mContext.configuration.tableSplit;
    if (!IsSplitDue(table, settings.maxSize, settings.maxTime)) return;
    const CmTimeStamp begin(SmStampKind::Now);
    SplitLiveTable(table.GetName());
    const CmTimeSpan duration = CmTimeStamp(SmStampKind::Now) - begin;
    if (settings.warningThreshold > CmTimeSpan() && duration > settings.warningThreshold)
        table.PostEvent(SmEventId::SlowTableSplit, SmSeverity::Warning,
                        "Creating table split for " + table.GetName() + " took " + duration.GetAsString() +
                            " which was above the threshold");
}

void CmTableSplitter::SplitTableIfStickered(const std::string& name) {
    TableReservationsScope scope(mContext.reservations);
    mContext.WaitAndReserve(scope, name);
    const CmTablePtr table = mContext.tables.FindTable(name);
    if (table && table->IsLiveTable() && mContext.archiveMap.HasStickerInTimeSlice(name, table->GetTimeSlice()))
        SplitLiveTable(name);
}

void CmTableSplitter::SplitLiveTablesWithOldData(CmTimeSpan age) {
    CmFirstError error;
    for (const std::string& name : mContext.tables.GetTableNamesWithOldData(age)) {
        TableReservationsScope scope(mContext.reservations);
        if (scope.TryReserveTable(name)) error.Try([&] { SplitLiveTable(name); });
    }
    error.Throw();
}

void CmTableSplitter::CheckLiveTables() {
    const SmTableSplitSettings& settings = mContext.configuration.tableSplit;
    if (settings.checkInterval == CmTimeSpan() || GetTimeAgo(settings.checkInterval) <= mLastCheck.load()) return;
    SplitLiveTablesWithOldData(settings.maxTime);
    mLastCheck = CmTimeStamp(SmStampKind::Now);
}

}  // namespace NmDatabase
