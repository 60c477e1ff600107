#include "Database/Engine/TableSplitter.h"

#include <algorithm>
#include <exception>
#include <optional>

#include "Database/Recovery/RepairNames.h"

using NmError::CmError;
using NmThread::CmScopedCriticalSectionLock;
using NmTimeStamp::CmTimeSpan;
using NmTimeStamp::CmTimeStamp;
using NmTimeStamp::SmStampKind;

namespace NmDatabase {
namespace {

// Runs steps that must all be tried, even if an earlier one fails. Throw then reports the first error.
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

void WaitUntilFree(NmThread::CmCriticalSection& lock) { const CmScopedCriticalSectionLock wait(lock); }

std::string ToText(CmTimeStamp time) { return std::to_string(time.GetAsMilliseconds()); }

// What the live table's folder is as an archive, from which the empty columns will be deleted.
SmTableBankCacheInformation DescribeArchive(const CmTable& live, const std::string& name,
                                            const std::vector<std::string>& emptyColumns) {
    SmTableBankCacheInformation archive = live.GetTableBank()->GetCacheInformation();
    archive.name = name;
    archive.configuration.archiveSource = live.GetName();
    archive.configuration.metaData[RecordingPlaceKey] = ToText(live.GetRecordingPlace());
    std::erase_if(archive.columns, [&](const SmColumnInformation& column) {
        const bool isEmpty = std::count(emptyColumns.begin(), emptyColumns.end(), column.name) != 0;
        if (isEmpty) archive.size -= column.size;
        return isEmpty;
    });
    return archive;
}

// The settings with which the live table continues. Only its place differs. A writer goes on at once.
SmTableConfiguration GetFollowingSettings(const CmTable& live, CmTimeStamp highestPlace) {
    SmTableConfiguration settings = live.GetConfiguration();
    settings.metaData.erase(ReopenedKey);
    CmTimeStamp place = live.GetRecordingPlace() + CmTimeSpan::FromMilliseconds(1);
    if (live.HasWriteCursor()) {
        const CmTimeStamp now(SmStampKind::Now);
        place = std::max(place, GetPlaceAfter(highestPlace));
        settings.metaData.erase(ArrivalKey);
        if (now < place) settings.metaData[ArrivalKey] = ToText(now);
    }
    settings.metaData[RecordingPlaceKey] = ToText(place);
    return settings;
}

}  // namespace

std::string CmTableSplitter::CreateLocalArchiveInternal(const std::string& name, std::string archiveName,
                                                        SmEmptyTest emptyTest) {
    std::string created = Split(name, std::move(archiveName), emptyTest, SmContinuity::ContinueSequences, {});
    if (const CmTablePtr archive = mContext.tables.FindTable(created))
        NmFile::CmDirectory(archive->GetParentPath()).Sync();
    return created;
}

std::string CmTableSplitter::SplitAndChange(const std::string& name, SmContinuity continuity, const CmChange& change) {
    CmFirstError error;  // It must not be reported as a failure of the split.
    std::string archive = Split(name, {}, SmEmptyTest::AskBank, continuity, [&] { error.Try(change); });
    error.Throw();
    return archive;
}

std::string CmTableSplitter::Split(const std::string& name, std::string archiveName, SmEmptyTest emptyTest,
                                   SmContinuity continuity, const CmChange& change) {
    try {
        if (mContext.tables.HasTable(archiveName))
            NM_THROW(CmTableError, "Table '" + archiveName + "' already exists!", CmTableError::AlreadyExists);
        const CmTableLease live = mLifeCycle.OpenTableAlreadyReserved(name);
        live->ThrowIfNotActive();
        if (!live->IsLiveTable())
            NM_THROW(CmError, "Cannot create a local archive of a table that is already an archive!");
        {
            const CmScopedCriticalSectionLock lock(live->GetLock());
            if (live->IsEmptyOfRecords(emptyTest) || live->GetTableBank()->IsTemporary()) {
                if (change) change();
                return {};
            }
        }

        TableReservationsScope scope(mContext.reservations);
        if (archiveName.empty())
            archiveName = ReserveFreeName(*live, CmTableManager::MakeLocalTableName(live->GetName()), {}, scope);
        else
            scope.ReserveTable(archiveName);
        const std::string temporaryName = ReserveFreeName(*live, live->GetName(), SplitSuffix, scope);
        SplitInto(live.Get(), CreateArchive(*live, archiveName), temporaryName, continuity, change);
        return archiveName;
    } catch (const CmError& cause) {
        NM_THROW(CmTableError, "Error creating local archive of '" + name + "' named '" + archiveName + "'!",
                 CmTableError::CreateLocalArchive, cause);
    }
}

// Finds a name that neither a table nor a folder of the bank has. Nobody else can take it meanwhile, because a table's
// name must be reserved before the table is created.
std::string CmTableSplitter::ReserveFreeName(const CmTable& live, const std::string& stem, std::string_view suffix,
                                             TableReservationsScope& scope) {
    const NmFile::CmDirectory bank(live.GetParentPath());
    return FindFreeName(stem, suffix, [&](const std::string& name) {
        return mContext.tables.HasTable(name) || (bank + name).GetState() != NmFile::SmDirectoryState::Missing ||
               !scope.TryReserveTable(name);
    });
}

// The archive gets all columns of the live table, because the two tables then exchange their folders. The new folder
// has no files until it is the live table's, so there is nothing in it that has to reach the disk first.
std::unique_ptr<CmTable> CmTableSplitter::CreateArchive(const CmTable& live, const std::string& name) {
    SmTableBankCacheInformation settings{name, 0, {}, live.GetConfiguration()};
    settings.configuration.archiveSource = live.GetName();
    for (const std::string& column : live.GetColumnNames()) settings.columns.push_back({.name = column});
    return mLifeCycle.CreateTableWithoutFiles(mContext.banks.FindExistingBank(live.GetParentPath()), settings);
}

void CmTableSplitter::SplitInto(const CmTablePtr& live, std::unique_ptr<CmTable> newArchive,
                                const std::string& temporaryName, SmContinuity continuity, const CmChange& change) {
    CmTable& archive = *newArchive;
    CmTablePtr registered;
    CmFolderSwap swap(mContext, mLifeCycle, *live, archive, temporaryName);
    CmFirstError error;
    const bool done = error.Try([&] {
        // Every look-up of a table takes the main lock, so it is not held while the split waits for the disk.
        NmThread::CmCriticalSectionLock mainLock(mContext.mainLock);
        // Readers of the live table wait for this lock, so none looks for the records before the archive is in the map.
        NmThread::CmCriticalSectionLock liveLock(live->GetLock(), /*lockNow=*/false);
        while (!liveLock.TryLock()) {
            mainLock.Unlock();
            WaitUntilFree(live->GetLock());
            mainLock.Lock();
        }
        {
            // Any thread that finds the archive in the registry waits for this lock, and then sees the complete
            // archive.
            const CmScopedCriticalSectionLock archiveLock(archive.GetLock());
            live->ThrowIfNotActive();
            registered = mLifeCycle.RegisterNewTable(std::move(newArchive));
            mainLock.Unlock();
            ExchangeContents(*live, registered, swap, continuity);
        }
        if (change) change();
    });

    if (swap.GetState() == CmFolderSwap::SmState::Unchanged) {
        mLifeCycle.DiscardNewTable(archive);
    } else if (swap.GetState() == CmFolderSwap::SmState::Stuck) {
        mLifeCycle.AbandonTable(*live);
        mLifeCycle.AbandonTable(archive);
        mContext.waitingTables.Add(live->GetParentPath(), temporaryName, {.wait = SmTableWait::ForDiskCheck});
    } else {
        // A change may deactivate the table too, but it does so on purpose.
        if (!done && !live->IsActive()) mLifeCycle.ReloadTable(*live);
        // If the bank is being removed, the new archive goes with it. The caller must not believe that it was kept.
        error.Try([&] { mContext.CheckBankIsInUse(archive); });
    }
    error.Throw();
}

void CmTableSplitter::ExchangeContents(CmTable& live, const CmTablePtr& archive, CmFolderSwap& swap,
                                       SmContinuity continuity) {
    CmFirstError error;
    const bool done = error.Try([&] { HandOverRecords(live, archive, swap, continuity); });
    if (swap.GetState() != CmFolderSwap::SmState::Swapped) return error.Throw();
    // After a failure, the object may not know what its files hold, so the next opening of the bank examines them.
    if (done) error.Try([&] { mLifeCycle.UpdateTableDatabase(*archive, RecoveryAction::None); });
    error.Try([&] { mContext.catalogue.UpdateTableDatabaseData(live); });
    error.Throw();
}

// Some earlier versions leave the live table its place when they split it.
void CmTableSplitter::CorrectPlace(CmTable& live) {
    const CmScopedCriticalSectionLock lock(live.GetLock());
    const std::optional<CmTimeStamp> before =
        mContext.archiveMap.GetPlaceBefore(live.GetName(), live.GetStoredTimeSlice().GetBegin());
    if (before <= live.GetRecordingPlace()) return;
    live.SetRecordingPlace(*before + CmTimeSpan::FromMilliseconds(1));
    live.SetMetaDataValue(ArrivalKey, {});
}

void CmTableSplitter::HandOverRecords(CmTable& live, const CmTablePtr& archive, CmFolderSwap& swap,
                                      SmContinuity continuity) {
    // Buffered records can still be committed in the archive.
    Attempt([&] { mContext.archiveMap.NoteArrival(live); });
    CorrectPlace(live);
    const CmScopedTableOpen open(*archive);
    std::optional<CmTableSplit> split(std::in_place, live, *archive);
    const std::vector<std::string> emptyColumns = split->GetEmptyColumns();
    const SmTableBankCacheInformation archived = DescribeArchive(live, archive->GetName(), emptyColumns);
    const SmTableConfiguration continued = GetFollowingSettings(live, mContext.archiveMap.GetHighestPlace());
    CmFirstError error;
    error.Try([&] { swap.Run(archived, continued); });
    if (swap.GetState() == CmFolderSwap::SmState::Stuck) {
        live.ReleaseAndDeactivate();
        archive->ReleaseAndDeactivate();
    }
    if (swap.GetState() != CmFolderSwap::SmState::Swapped) return error.Throw();

    // The records are in the archive's folder now, so it has to be finished whatever else fails.
    error.Try([&] { split->ExchangeStorage(); });
    archive->GetTableBank()->ApplyConfiguration(archived.configuration);
    live.GetTableBank()->ApplyConfiguration(continued);
    mContext.archiveMap.NotePlace(live);
    error.Try([&] { archive->SetPrebufferConfiguration(live.GetPrebufferMode(), live.GetBufferKeepTime()); });
    error.Try([&] { split->Resume(continuity); });
    split.reset();
    for (const std::string& column : emptyColumns)
        error.Try([&] { archive->DeleteTableColumn(column, SmReplacement::Eventual); });
    if (!error.Try([&] { mContext.archiveMap.AddArchiveTableOfSource(archive); }))
        mContext.archiveMap.AddArchiveTableFromColumnBanks(live.GetName(), archive);
    error.Throw();
}

std::string CmTableSplitter::SplitLiveTable(const std::string& name, SmContinuity continuity) {
    mContext.CheckTableReserved(name);
    return Split(name, {}, SmEmptyTest::CommittedRecords, continuity, {});
}

void CmTableSplitter::SplitForWriter(CmTable& table) {
    table.SetMetaDataValue(ReopenedKey, "true");
    if (SplitLiveTable(table.GetName()).empty()) table.SetMetaDataValue(ReopenedKey, {});
}

CmTimeSpan CmTableSplitter::GetLongestSpan() const {
    const CmTimeSpan configured = mContext.configuration.tableSplit.maxTime;
    return configured != CmTimeSpan() ? configured : CmTimeSpan::FromDays(1);
}

std::uint64_t CmTableSplitter::GetLargestSize(const CmTable& table) {
    const std::uint64_t configured = mContext.configuration.tableSplit.maxSize;
    const CmScopedCriticalSectionLock lock(mCheckLock);
    const auto share = mShares.find(NmFile::CmDirectory(table.GetParentPath()));
    if (share == mShares.end() || share->second == 0) return configured;
    return configured == 0 ? share->second : std::min(configured, share->second);
}

void CmTableSplitter::MeasureDisk(const NmFile::CmDirectory& bank) {
    // When the disk is full, this leaves most of it to archives, or of the room that limits and other programs leave.
    constexpr std::uint64_t partsOfDisk = 8, partsOfRoom = 4, mostParts = 64;
    const std::vector<SmBankDiskSpace> banks = mContext.banks.GetBanks();
    const auto own = std::ranges::find_if(banks, [&](const auto& each) { return each.bank->IsAtDirectory(bank); });
    if (own == banks.end()) return;
    const SmDiskSpace disk = CmDatabaseStorage::GetSpace(bank);
    // Cameras that record only events have no write cursor now, but their newest hour is spared, too.
    std::map<const ImStorageBank*, std::uint64_t> cameras;
    for (const CmTablePtr& table : mContext.tables.GetAllTables(SmArchives::Exclude))
        ++cameras[table->GetStorageBank()];
    std::uint64_t ours = disk.available, allCameras = 0;
    for (const SmBankDiskSpace& each : banks) {
        if (each.volumeName != own->volumeName) continue;
        ours += each.bank->GetUsedSpace();
        allCameras += cameras[each.bank];
    }
    const std::uint64_t deleteLimit = mContext.configuration.forceDeleteLimit;
    const std::uint64_t limit = std::max(deleteLimit, mContext.configuration.forceArchiveLimit);
    const std::uint64_t room = ours - std::min(ours, limit);
    const std::uint64_t largest = disk.total / partsOfDisk;
    const std::uint64_t least = std::min(disk.total / mostParts, ours / partsOfDisk);
    std::uint64_t share = std::clamp(room / partsOfRoom, least, largest) / std::max<std::uint64_t>(1, allCameras);
    // Half of the bank's maximum size, so that its newest hour is spared if it has twice the space.
    if (const std::uint64_t maximum = own->bank->GetMaximumSize(); maximum != 0)
        share = std::min(share, maximum / 2 / std::max<std::uint64_t>(1, cameras[own->bank]));
    // If other programs have filled the disk, smaller archives would not help.
    if (ours <= std::min(largest, deleteLimit)) share = 0;
    const CmScopedCriticalSectionLock lock(mCheckLock);
    mShares[bank] = share;
}

std::vector<std::string> CmTableSplitter::GetNewestHour(const std::string& name) {
    const CmTablePtr table = mContext.tables.FindTable(name);
    SmLivePart live;
    if (table && table->GetStoredTimeSlice().IsValid()) {
        const CmTimeStamp arrival = table->FindNotedArrival().value_or(CmTimeStamp(SmStampKind::Now));
        live = {table->GetStoredTimeSlice(), {arrival, arrival + table->GetDuration()}, table->GetSizeUnlocked()};
    }
    return mContext.archiveMap.GetNewestHour(name, live, GetLongestSpan(), table ? GetLargestSize(*table) : 0);
}

bool CmTableSplitter::IsSplitDue(CmTable& table, std::uint64_t maximumSize, CmTimeSpan maximumSpan) {
    if (!table.HasData()) return false;
    const CmTimeStamp begun = table.GetNotedArrival(), now(SmStampKind::Now);
    return (maximumSize != 0 && table.GetSize() >= maximumSize &&
            table.GetSize() - table.GetUnusedSize() >= maximumSize) ||
           table.GetDuration() >= maximumSpan || (begun < now && now - begun >= maximumSpan);
}

void CmTableSplitter::SplitTableIfNeeded(CmTable& table, CmTimeSpan longestSpan) {
    const SmTableSplitSettings& settings = mContext.configuration.tableSplit;
    if (!IsSplitDue(table, GetLargestSize(table), longestSpan)) return;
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
    if (table && table->IsLiveTable() && !table->IsPlayedOnly() &&
        mContext.archiveMap.HasLockedTimeIn(name, table->GetTimeSlice()))
        SplitLiveTable(name);
}

void CmTableSplitter::SplitLiveTablesWithOldData(const NmFile::CmDirectory& bank, CmTimeSpan age) {
    CmFirstError error;
    for (const CmTablePtr& table : mContext.tables.GetTablesInDirectory(bank, SmArchives::Exclude)) {
        if (mContext.repairInfo.IsStopRequested()) break;
        if (table->IsPlayedOnly() || !table->HasOldData(age)) continue;
        TableReservationsScope scope(mContext.reservations);
        if (scope.TryReserveTable(table->GetName())) error.Try([&] { SplitLiveTable(table->GetName()); });
    }
    error.Throw();
}

void CmTableSplitter::CheckLiveTables(const NmFile::CmDirectory& bank) {
    MeasureDisk(bank);
    const SmTableSplitSettings& settings = mContext.configuration.tableSplit;
    if (settings.checkInterval == CmTimeSpan()) return;
    {
        const CmScopedCriticalSectionLock lock(mCheckLock);
        const auto next = mNextChecks.find(bank);
        if (next != mNextChecks.end() && !next->second.IsOver()) return;
    }
    SplitLiveTablesWithOldData(bank, GetLongestSpan());
    const CmScopedCriticalSectionLock lock(mCheckLock);
    mNextChecks.insert_or_assign(bank, NmThread::CmDeadline::ExactlyAfter(settings.checkInterval));
}

}  // namespace NmDatabase
