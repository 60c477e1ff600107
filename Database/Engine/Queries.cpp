/*
 * Puts each answer together anew from the table list, the archive map, the waiting tables and the
 * banks, and keeps nothing between calls. Questions about a table's records combine the live table
 * with the archives that were split off from it. Because a split can move records between the two
 * while a query runs, the order of the steps and the table's lock matter there. Questions about
 * banks start from the bank list and add events, waiting tables or locked archive sizes to it.
 */
#include "Database/Engine/Queries.h"

#include <algorithm>

using NmError::CmError;
using NmFile::CmDirectory;
using NmTimeStamp::CmTimeStamp;

namespace NmDatabase {

bool CmQueries::TableHasData(const std::string& name) {
    const std::string message = "Error determining whether table '" + name + "' has any data!";
    return WrapErrors<CmTableError>(NM_LOCATION, message, CmTableError::BanksUnavailable, [&] {
        // Archives or waiting repairs settle the answer before the live table has to be leased.
        if (mContext.archiveMap.TableHasArchives(name) || !mContext.waitingTables.FindRepairs(name).empty())
            return true;
        const CmTableLease table(mContext.tables, name);
        // Ask the map again, because a split may have moved the table's records into a new archive in between.
        if (table->HasBufferedRecords() || table->HasData() || mContext.archiveMap.TableHasArchives(name)) return true;
        // One record found is enough for true, but false needs a view of every bank, since an
        // archive may lie on one that is away.
        if (!mContext.banks.ListUnavailableBanks().empty())
            NM_THROW(CmTableError, "Can't determine if table has data when banks are unavailable!",
                     CmTableError::BanksUnavailable);
        return false;
    });
}

// The progress covers all waiting tables, so the repair of a different table makes this throw too.
void CmQueries::CheckTableIsAvailableForReadingRecords(const std::string& name) const {
    if (!mContext.tables.HasTable(name)) NM_THROW(CmError, "Table '" + name + "' doesn't exist");
    if (mContext.waitingTables.GetProgress().left != 0) NM_THROW(CmError, "Some table is currently being repaired.");
    if (!mContext.banks.ListUnavailableBanks().empty())
        NM_THROW(CmError, "Error getting info of table, because a bank is unavailable!");
}

CmTimeStamp CmQueries::GetEarliestMediaTime(const std::string& name) {
    const std::string message = "Error getting earliest media time of table!";
    return WrapErrors<CmDatabaseError>(NM_LOCATION, message, SmErrorKind::GetEarliestMediaTime, [&] {
        CheckTableIsAvailableForReadingRecords(name);
        const CmTableLease table(mContext.tables, name);
        // Without the lock, a split between IsEmpty() and GetFirstTimeStamp() could take away the
        // very records whose time is asked for.
        const NmThread::CmScopedCriticalSectionLock noSplit(table->GetLock());
        const CmTimeStamp live =
            table->IsEmpty() ? CmTimeStamp(NmTimeStamp::SmStampKind::Now) : table->GetFirstTimeStamp();
        // With a live table from 10:00 and an archive from 08:00 this gives 08:00. Without
        // archives, value_or() leaves the live time.
        return std::min(live, mContext.archiveMap.GetEarliestMediaTime(name).value_or(live));
    });
}

std::list<SmTableDiskUsage> CmQueries::GetDiskUsageOfTable(const std::string& name) {
    const CmTableLease table(mContext.tables, name);
    std::list<SmTableDiskUsage> result;
    // If the banks arrive as A, B, C and the live table is in C, the result is C, A, B.
    for (const auto& [storageId, usage] : mContext.archiveMap.GetBankInfo(*table))
        result.insert(NmCommon::EqualsNoCase(storageId, table->GetStorageBankName()) ? result.begin() : result.end(),
                      {usage.size, mContext.banks.GetAvailableSpaceByAlternateId(storageId), usage.lockedSize,
                       mContext.banks.GetLocationByAlternateId(storageId)});
    return result;
}

CmDataFiles CmQueries::GetDataFilesOfTable(const CmTable& table, const NmTimeStamp::CmTimeSlice& slice) {
    CmDataFiles files;
    table.GetDataFiles(slice, files);
    // The temporary lease ends with its statement, so the archives are leased one after the other
    // and not all at once.
    for (const std::string& name : mContext.archiveMap.GetArchivesInTimeSlice(table.GetName(), slice))
        CmTableLease(mContext.tables, name)->GetDataFiles(slice, files);
    return files;
}

SmTableConfiguration CmQueries::GetConfigurationOfTable(const std::string& name) {
    const std::string message = "Error getting configuration of table '" + name + "'!";
    return WrapErrors<CmTableError>(NM_LOCATION, message, CmTableError::GetConfiguration, [&] {
        TableReservationsScope scope(mContext.reservations);
        // The scope outlives the lease, so the table stays reserved until its configuration has
        // been read and the lease has ended.
        mContext.WaitAndReserve(scope, name);
        const CmTableLease table(mContext.tables, name);
        // A table that is only played need not be active for its configuration to be read.
        if (!table->IsPlayedOnly()) table->ThrowIfNotActive();
        return table->GetConfiguration();
    });
}

std::vector<SmBankStatus> CmQueries::ListBankStatus() const {
    std::vector<SmBankStatus> banks = mContext.banks.GetBankStatusList();
    const std::vector<CmDatabaseEvent> problems = mContext.events.GetProblems().GetAll();
    for (SmBankStatus& bank : banks) {
        for (const CmDatabaseEvent& each : problems) {
            if (each.GetBankDirectory() != bank.directory) continue;
            // An error flag that the bank list has already set stays set. Problems of lower
            // severity add only their message.
            bank.hasError |= each.GetSeverity() == SmSeverity::Error;
            bank.problems.push_back(each.GetMessage());
        }
        auto tables = mContext.waitingTables.GetTables(bank.directory, SmTableWait::ForDiskCheck);
        tables.merge(mContext.waitingTables.GetTables(bank.directory, SmTableWait::Unreadable));
        for (const auto& each : tables) {
            const CmTablePtr played = mContext.tables.FindTable(each.first);
            // A waiting table is hidden unless the table list has it from this same bank. If T
            // waits in bank A while a T from bank B is listed, it is still hidden in A.
            if (!played || CmDirectory(played->GetParentPath()) != bank.directory)
                bank.hiddenTables.push_back(each.second.camera.empty() ? each.first : each.second.camera);
        }
    }
    return banks;
}

bool CmQueries::BankHasData(const CmDirectory& directory) const {
    const ImStorageBank* const bank = mContext.banks.FindBankByDirectory(directory);
    // An unknown directory counts as having no data, whereas GetBankDiskUsage() throws for it.
    if (bank == nullptr) return false;
    const auto hasTables = [&](SmTableWait wait) { return !mContext.waitingTables.GetTables(directory, wait).empty(); };
    // Tables that wait for a repair or a disk check count as data, even if all table banks are
    // empty.
    return !bank->AreAllTableBanksEmpty() || hasTables(SmTableWait::ForRepair) || hasTables(SmTableWait::ForDiskCheck);
}

SmBankDiskUsage CmQueries::GetBankDiskUsage(const CmDirectory& directory) const {
    const ImStorageBank* const bank = mContext.banks.FindBankByDirectory(directory);
    if (bank == nullptr)
        NM_THROW(CmDatabaseError, "Could not find bank '" + directory.GetName() + "'", SmErrorKind::GetBankDiskUsage);
    return {bank->GetName(), bank->GetUsedSpace(), bank->GetAvailableDiskSpace(),
            mContext.archiveMap.GetLockedArchiveSizeOfBank(bank)};
}

// Sums are taken over the banks of a volume, but its space is asked once, because the banks share
// it. Banks that use 30 and 20 GB on a volume of 100 GB with 40 GB available give database 50,
// total 100 and used 60, which includes 10 GB of other files.
std::list<SmFilesystemDiskUsage> CmQueries::BuildFilesystemDiskUsage() const {
    std::list<SmFilesystemDiskUsage> result;
    for (const auto& volume : mContext.banks.GetBanksByVolume()) {
        SmFilesystemDiskUsage& usage = result.emplace_back();
        for (const ImStorageBank* const bank : volume.second.banks) {
            usage.database += bank->GetUsedSpace();
            usage.locked += mContext.archiveMap.GetLockedArchiveSizeOfBank(bank);
        }
        const CmDirectory directory(volume.second.path);
        usage.root = directory.GetPath();
        // A silent volume is still listed with its root and the sums of its banks, but its disk is
        // not asked for space.
        if (volume.second.isSilent) continue;
        const SmDiskSpace space = CmDatabaseStorage::GetSpace(directory);
        usage.available = space.available;
        usage.total = space.total;
        usage.used = space.total - space.available;
    }
    return result;
}

}  // namespace NmDatabase
