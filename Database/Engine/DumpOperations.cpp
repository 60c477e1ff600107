/*
 * Exports need the table's name only while the reader is being opened, whereas an import keeps it
 * reserved from the opened writer to its close. Opening a writer passes the checks of BeginImport,
 * marks the catalogue row with Delete and enters the writer in `imports`. Closing takes it out of
 * that map under the main lock, so that one caller alone finishes it, and then commits or discards
 * the table. The row loses its Delete mark only after the configuration has been stored and the
 * writer closed.
 */
#include "Database/Engine/DumpOperations.h"

#include "Database/Bank/BankConfigurationHelper.h"
#include "Database/Bank/ConfigurationSerializer.h"
#include "Database/Encryption/EncryptionHelper.h"
#include "Database/Engine/TableChanges.h"

using NmError::CmError;
using NmThread::CmScopedCriticalSectionLock;

namespace NmDatabase {
namespace {

// The dump property with the table's password; see doc/database-dumps.md.
constexpr char PasswordProperty[] = "TablePasswordEncrypted";

// Stores the archive source while the imported table is still marked as temporary. So a crash either leaves a table
// with this archive source, or the next start deletes the whole import.
void SetArchiveSourceOfImport(const CmTable& table, const std::string& requested) {
    // Reads back the configuration in the table's folder and changes nothing but the archive
    // source, so the other settings from the dump survive.
    SmTableConfiguration settings =
        ConfigurationSerializer::ReadTableConfigFile(table.GetTableBank()->GetConfigFile(), nullptr).configuration;
    // For a table `Copy`, a request for `Door` replaces the source. A request for `copy` counts
    // like an empty one, because case is ignored, and the source from the dump stays.
    if (!requested.empty() && !NmCommon::EqualsNoCase(requested, table.GetName())) settings.archiveSource = requested;
    // An archive may be imported under the name of its live table. It must not become its own archive source.
    if (NmCommon::EqualsNoCase(settings.archiveSource, table.GetName())) settings.archiveSource.clear();
    BankConfigurationHelper::WriteConfigFile(table.GetDirectory(), [&settings](const NmFile::CmFile& file) {
        ConfigurationSerializer::WriteTableConfigFile(file, settings);
    });
}

}  // namespace

std::shared_ptr<CmDumpReader> CmDumpOperations::OpenTableDumpReader(const std::string& name) {
    // The reservation ends with this method, not with the reader. So the table can be recorded to
    // and split during an export, and the reader has to cope with that.
    const TableReservationsScope scope(mContext.reservations, name);
    const CmTablePtr table = WrapErrors<CmTableError>(
        NM_LOCATION, "Error opening table dump reader for table '" + name + "'!", CmTableError::OpenDumpReader, [&] {
            // The lease covers only the dropping of the records. Afterwards the returned shared
            // pointer keeps the table object alive.
            const CmTableLease lease(mContext.tables, name);
            RemoveBufferedRecords(lease.Get());
            return lease.Get();
        });
    // The password travels encrypted as a property of the dump. CommitImport reads the same
    // property and decrypts it with the counterpart of this call.
    return std::static_pointer_cast<CmDumpReader>(table->OpenDumpReader(
        PasswordProperty, CmEncryptionHelper::EncryptConfiguredPassword(table->GetTableBank()->GetPassword())));
}

void CmDumpOperations::RemoveBufferedRecords(const CmTablePtr& table) {
    if (!table->HasBufferedRecords()) return;
    mLifeCycle.ChangeTable(*table, RecoveryAction::Repair, [&] { table->DiscardBufferedRecords(); });
    if (!table->IsLiveTable()) mContext.archiveMap.AddArchiveTableOfSource(table);
}

// The table may have been deleted since the reader was opened, so a missing one is no error.
void CmDumpOperations::CloseTableDumpReader(const std::string& name, const CmDumpReader* reader) {
    if (const CmTablePtr table = mContext.tables.FindTable(name)) table->CloseDumpReader(reader);
}

std::shared_ptr<CmDumpWriter> CmDumpOperations::OpenTableDumpWriter(const std::string& name) {
    const CmTablePtr table = mContext.tables.FindExistingTable(name);
    // Must come before the reservation. A running import holds the name, so a second one would
    // otherwise fail with a reservation error instead of the error about the open writer.
    table->EnsureNoDumpWriter();
    TableReservationsScope scope(mContext.reservations, name);
    std::shared_ptr<CmDumpWriter> writer;
    // Tells whether a failure may cost the table. If BeginImport refuses, for example because the
    // table is open, this is still false and the table stays as it was. Once the row says Delete,
    // the table has to go.
    bool doomed = false;
    try {
        // The lock keeps others from opening the table between the checks and the wiping of its folder.
        const CmScopedCriticalSectionLock lock(table->GetLock());
        table->ThrowIfNotActive();
        WrapErrors<CmTableError>(NM_LOCATION, "Error opening table dump writer for table '" + name + "'!",
                                 CmTableError::OpenDumpWriter, [&] { BeginImport(table); });
        doomed = true;
        writer = std::static_pointer_cast<CmDumpWriter>(table->OpenDumpWriter());
    } catch (const CmError&) {
        // Unwinding has already released the table's lock, so the deletion runs without it.
        if (doomed) Attempt([&] { mLifeCycle.DeleteTable(name); });
        throw;
    }
    // The table's lock ended with the try block. It must not be held here, because the main lock
    // comes before a table in the lock order.
    const CmScopedCriticalSectionLock lock(mContext.mainLock);
    mContext.imports[name] = writer;
    // From here on the entry in `imports` stands for the reservation, until CloseTableDumpWriter
    // takes it over.
    scope.Dismiss();
    return writer;
}

// Makes all checks before it writes the catalogue row that tells recovery to delete the table.
void CmDumpOperations::BeginImport(const CmTablePtr& table) {
    if (table->IsOpen()) NM_THROW(CmError, "Cannot open table dump writer for table which is already in use!");
    table->EnsureNotArchivingOrDumping();
    if (!table->GetTableBank()->IsWritable())
        NM_THROW(CmError, "The bank '" + table->GetParentPath() + "' is a read only directory!");
    const std::string source = table->GetArchiveSource();
    // The table's own lock is asked first, because the second call already takes the table out of
    // the archive map.
    if (mContext.archiveMap.IsLocked(*table) ||
        !mContext.archiveMap.RemoveArchiveTableUnlessLocked(source, table->GetName()))
        NM_THROW(CmError, "Table '" + table->GetName() + "' is locked by a sticker.");
    try {
        mLifeCycle.UpdateTableDatabaseState(*table, RecoveryAction::Delete);
    } catch (const CmError&) {
        // The row was not written, so the old table lives on and needs its entry in the archive
        // map back. A table without an archive source had none.
        if (!source.empty()) mContext.archiveMap.AddArchiveTableFromColumnBanks(source, table);
        throw;
    }
    mContext.archiveMap.FlushArchiveChangeEvents();
}

void CmDumpOperations::CloseTableDumpWriter(const std::string& name, const CmDumpWriter* writer, SmImport outcome,
                                            const std::string& archiveSource) {
    // Starts empty and takes over the import's reservation below. Being declared first, it is
    // destroyed last, so the name becomes free only after the commit or the deletion.
    TableReservationsScope scope(mContext.reservations);
    std::shared_ptr<ImDumpWriter> keepAlive;
    CmTablePtr table;
    {
        const CmScopedCriticalSectionLock lock(mContext.mainLock);
        const auto found = mContext.imports.find(name);
        if (found == mContext.imports.end() || found->second.get() != writer) return;
        // The map may hold the last reference, and the plain pointer `writer` is still used after
        // the entry has been erased.
        keepAlive = std::move(found->second);
        mContext.imports.erase(found);
        scope.AddTable(name);
        table = mContext.tables.FindTable(name);
    }
    const auto discard = [&] {
        if (!table) return;
        table->CloseDumpWriter({}, {}, {}, writer, SmDumpOutcome::Discard);
        mContext.archiveMap.ForgetArchiveTable({name, table->GetArchiveSource()});
        Attempt([&] { mLifeCycle.DeleteTable(name); });
    };
    if (outcome == SmImport::Discard) return discard();
    try {
        if (!table) NM_THROW(CmTableError, "Table '" + name + "' does not exist!", CmTableError::DoesNotExist);
        // A failed commit ends like a discarded import, and the client still gets the error.
        CommitImport(table, *writer, archiveSource);
    } catch (const CmError&) {
        discard();
        throw;
    }
}

void CmDumpOperations::CommitImport(const CmTablePtr& table, const CmDumpWriter& writer,
                                    const std::string& archiveSource) {
    const std::string name = table->GetName();
    table->ThrowIfNotActive();
    if (!writer.IsActive())
        NM_THROW(CmDumpWriterError, "The dump of table '" + name + "' is incomplete!", CmDumpWriterError::Deactivated);
    const std::string protectedPassword = writer.GetProperty(PasswordProperty, {});
    const std::string password = CmEncryptionHelper::DecryptConfiguredPassword(protectedPassword);
    // A table without a password gives two empty strings. An empty result from a property with
    // content means that the decryption failed, and going on would finish the table without its
    // password.
    if (password.empty() && !protectedPassword.empty())
        NM_THROW(CmError, "The password in the dump of table '" + name + "' cannot be decrypted!");
    SetArchiveSourceOfImport(*table, archiveSource);
    table->CloseDumpWriter(GetPasswordSelection(CmTableLifeCycle::GetBankOfTable(*table), password), {}, password,
                           &writer, SmDumpOutcome::Finish);

    // An archive without records is not worth keeping, but an empty live table stays because it
    // can still be recorded to.
    if (!table->IsLiveTable() && table->IsEmpty()) return mLifeCycle.DeleteTable(name);
    mLifeCycle.SkipMissedChanges(*table);
    // Takes back the Delete mark from BeginImport. Any earlier, a crash could leave an unfinished
    // import that the next start would keep.
    mLifeCycle.UpdateTableDatabase(*table, RecoveryAction::None);
    if (table->IsLiveTable()) return;
    const CmScopedTableOpen open(*table);
    mContext.archiveMap.AddArchiveTableOfSource(table);
}

}  // namespace NmDatabase
