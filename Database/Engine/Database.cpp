/*
 * Offers the calls by which clients use the database, and hands the work to the parts that do it.
 * A call typically resolves the directory of a bank, reserves the table's name where this is
 * needed, and passes on to the banks, the life cycle, the splitter or the changes of tables. These
 * share the tables, banks, reservations and the catalogue in mContext. Many calls wrap failures in
 * an error that names the operation. Close finishes the workers before it empties the shared
 * state.
 */
#include "Database/Engine/Database.h"

#include "Database/TableRegistry/ArchiveTableReadCursor.h"
#include "Database/Workers/Monitors.h"

using NmFile::CmDirectory;
using NmThread::CmScopedCriticalSectionLock;

namespace NmDatabase {
namespace {

// The notifications append the outcome, as in "Archiving from bank /a to bank /b begun!".
std::string DescribeArchiving(const CmDirectory& source, const CmDirectory& destination) {
    return "Archiving from bank " + source.GetPath() + " to bank " + destination.GetPath();
}

}  // namespace

void CmDatabase::Open() {
    // The exchange tests and sets the flag in one step, so of two callers only one gets through.
    // The failed call leaves the flag set, and the database stays open for the other.
    if (mOpen.exchange(true)) NM_THROW(CmDatabaseError, "Database is already open!", SmErrorKind::AlreadyOpen);
}

void CmDatabase::Close() {
    // All workers are finished before the main lock is taken. A worker that needed this lock for
    // its last step would otherwise wait for Close, while Close waited for it.
    mWriter.Finish();
    mRuns.Finish();
    mStickers.Finish();
    mRepair.Stop();
    mBanks.Finish();
    mContext.stickerStore.Finish();
    const CmScopedCriticalSectionLock lock(mContext.mainLock);
    // Half-imported tables must not appear in the cache files. The next opening deletes their folders.
    for (const auto& each : std::exchange(mContext.imports, {})) {
        // Each import has its own attempt, so one that fails does not keep the others from being
        // abandoned. Its reservation is released in either case.
        Attempt([&] {
            if (const CmTablePtr table = mContext.tables.FindTable(each.first)) mLifeCycle.AbandonTable(*table);
        });
        mContext.reservations.ReleaseTable(each.first);
    }
    mContext.archiveMap.Clear();
    mContext.stickerStore.ForgetBanks();
    // Unfinished imports are gone by now, so only complete tables are retired. A failure must not
    // prevent the clearing of the tables and banks below.
    Attempt([&] {
        for (const CmTablePtr& table : mContext.tables.GetAllTables(SmArchives::Include))
            mLifeCycle.RetireTable(*table);
    });
    mContext.tables.Clear();
    mContext.banks.Clear();
    mOpen = false;
    // This comes last, and its failure is not passed on: the database counts as closed even if the
    // catalogue cannot be changed.
    Attempt([&] { mContext.catalogue.UnregisterAllStorages(); });
}

// --- Notifications from the workers ---

void CmDatabase::OnArchivingBegun(const CmDirectory& source, const CmDirectory& destination) {
    // Both notifications are posted for the bank that receives the recordings, not for their
    // source.
    mContext.PostBankEvent(destination, SmEventId::ArchivingBankBegun, SmSeverity::Info,
                           DescribeArchiving(source, destination) + " begun!");
}

void CmDatabase::OnArchivingCompleted(const CmDirectory& source, const CmDirectory& destination) {
    mContext.PostBankEvent(destination, SmEventId::ArchivingBankCompleted, SmSeverity::Info,
                           DescribeArchiving(source, destination) + " completed successfully!");
}

// --- Banks and directories ---

SmCreateTable CmDatabase::LocateBank(SmCreateTable request) const {
    // The request is a copy, so the caller's own keeps the directory as it was given.
    request.bankDirectory = Locate(request.bankDirectory);
    return request;
}

void CmDatabase::Public_AddBank(const SmBankInfo& info) {
    if (info.openInBackground) return mBanks.AddBankInBackground(info);
    mBanks.AddBankNow(info);
}

void CmDatabase::Public_SetMasterPasswordOfBank(const CmDirectory& directory, const std::string& password) {
    // Locate is called inside the wrapper, so an unknown directory is also reported as a failure
    // to set the password.
    WrapErrors<CmDatabaseError>(NM_LOCATION, "Error setting master password of bank '" + directory.GetPath() + "'",
                                SmErrorKind::SetMasterPassword,
                                [&] { mBanks.SetMasterPassword(Locate(directory), password); });
}

void CmDatabase::Public_ApplyConfiguration(const std::string& document, SmMissingBank missing) {
    // Clients receive this message twice in the chain of nested errors.
    const std::string message = "Error applying configuration of database!";
    WrapErrors<CmDatabaseError>(NM_LOCATION, message, SmErrorKind::ApplyConfiguration, [&] {
        WrapErrors<CmDatabaseError>(NM_LOCATION, message, SmErrorKind::ApplyConfiguration,
                                    [&] { mLifeCycle.ApplyConfiguration(document, missing); });
    });
    // Reached only if the whole document was applied, since a failure leaves the method above.
    mContext.scheduleMonitor.TriggerCheck();
}

bool CmDatabase::Public_VerifyDirectoryAsNewBank(const CmDirectory& directory) {
    // The directory is passed on without Locate, as it is not a bank yet. The check gets a storage
    // created just for it.
    return WrapErrors<CmDatabaseError>(
        NM_LOCATION, "Error verifying directory as bank!", SmErrorKind::VerifyDirectoryAsBank,
        [&] { return mContext.banks.VerifyDirectoryAsNewBank(directory, *mContext.storages.CreateStorage()); });
}

bool CmDatabase::Public_VerifyDirectoryExistence(const CmDirectory& directory) {
    return WrapErrors<CmDatabaseError>(NM_LOCATION, "Error verifying directory exists!",
                                       SmErrorKind::VerifyDirectoryExists,
                                       [&] { return CmDatabaseStorage::DirectoryExists(directory); });
}

void CmDatabase::Public_MakeDirectory(const CmDirectory& directory) {
    WrapErrors<CmDatabaseError>(NM_LOCATION, "Error making directory on database server!", SmErrorKind::MakeDirectory,
                                [&] { mContext.banks.MakeDirectory(directory); });
}

// --- Tables ---

CmTablePtr CmDatabase::Public_CreateTable(const SmCreateTable& request) {
    // The scope starts empty, and WaitAndReserve fills it once the name can be had. It holds the
    // reservation until the table has been created or opened.
    TableReservationsScope scope(mContext.reservations);
    mContext.WaitAndReserve(scope, request.name);
    return mLifeCycle.CreateOrOpenTable(LocateBank(request));
}

CmTablePtr CmDatabase::Public_CreateTableExclusively(const SmCreateTable& request) {
    // The name is reserved directly by the scope, without the wait of Public_CreateTable.
    const TableReservationsScope scope(mContext.reservations, request.name);
    return mLifeCycle.CreateTableExclusively(LocateBank(request));
}

std::string CmDatabase::Public_CreateLocalArchiveOfTable(const std::string& name, const std::string& archiveName,
                                                         SmEmptyTest emptyTest) {
    const std::string message = "Error creating local archive of table '" + name + "' with name '" + archiveName + "'!";
    return WrapErrors<CmTableError>(NM_LOCATION, message, CmTableError::CreateLocalArchive, [&] {
        // The reservation is made within the wrapper, so a failure to get it carries the message
        // about the archive too. Only the source table's name is reserved here.
        TableReservationsScope scope(mContext.reservations);
        mContext.WaitAndReserve(scope, name);
        return mSplitter.CreateLocalArchiveInternal(name, archiveName, emptyTest);
    });
}

void CmDatabase::Public_MoveTableToOtherBank(const std::string& name, const CmDirectory& target,
                                             const SmEncryptionRequest& encryption, SmSignTable signing) {
    WrapErrors<CmTableError>(
        NM_LOCATION, "Error moving table '" + name + "' to bank '" + target.GetPath() + "'!", CmTableError::Move, [&] {
            // No name is reserved at this level, unlike in the calls that create tables or
            // archives.
            mChanges.MoveTableToOtherBankInternal(name, Locate(target), SmMoveSettings{encryption, signing});
        });
}

CmDatabase::CmReadCursorHandle CmDatabase::Public_OpenArchiveTableReadCursor(CmTable& table,
                                                                             const SmRecordedSpan& recorded) {
    // The table's own cursor is wrapped in one that also consults the map of archives, within the
    // span `recorded`. The table opens the combined cursor, so it has to be closed through the
    // same table.
    return table.OpenTableReadCursor(
        std::make_unique<CmArchiveTableReadCursor>(mContext.configuration.certificate, mContext.archiveMap,
                                                   mMissingTables, table, table.CreateTableReadCursor(), recorded));
}

}  // namespace NmDatabase
