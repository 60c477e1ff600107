/*
 * Turns one queued request into a move or a deletion of an archive table, and reports the outcome
 * as events. A move runs in a fixed order: room on the target disk, reservation of the source's
 * name, preparation, copy, handover in archive map and catalogue, removal of the source. What the
 * preparation finds out travels through the later steps as one struct, and the reservation scope
 * lives in ArchiveTable, so that the names of source and copy stay reserved until the source is
 * gone. The private steps signal failure by throwing, and the two public methods turn a CmError
 * into the failed event.
 */
#include "Database/Engine/Archiving/TableArchiver.h"

#include <algorithm>
#include <cerrno>
#include <vector>

#include "Database/Engine/Archiving/CopyRoom.h"
#include "Database/Engine/Archiving/ThinningCopy.h"
#include "Database/Recovery/RepairNames.h"
#include "Database/Retention/RetentionEvents.h"
#include "Primitives/Clock/Clock.h"
#include "Primitives/Common/Fips.h"

namespace NmDatabase {
namespace {

using NmError::CmError;
using NmThread::CmScopedCriticalSectionLock;

// Lets a copy of the whole table report to the archive callback. The callback's answer is handed
// back, so a request to stop reaches the copy. It keeps only a reference, so the callback must
// outlive it.
class CmProgressAdapter final : public ImProgressSink {
public:
    explicit CmProgressAdapter(ImArchiveProgressCallback& callback) : mCallback(callback) {}
    bool ReportProgress(double percent) override { return mCallback.OnProgress(percent); }

private:
    ImArchiveProgressCallback& mCallback;
};

// DES is not permitted in FIPS mode, so the records of such a table cannot be decrypted there.
// ChooseCopy and MoveToBank then stay with the copy of the whole table.
bool CanReadRecords(const CmTable& table) {
    return table.GetTableBank()->GetEncryptionAlgorithm() != encryption_algorithm_t::Des ||
           !NmCommon::IsFipsModeEnabled();
}

// The name must not be null, because its first character is read without a check. An empty one
// means that the work was not queued for a limit of space.
bool IsForSpace(const SmArchiveTableWork& work) { return *work.spaceLimitName != '\0'; }

// Returns true if somebody has corrected the bank's limits since the work was queued.
bool IsOutdated(const CmTable& table, const SmArchiveTableWork& work) {
    // Work without a revision is never outdated. Work queued at revision 4 is dropped once the
    // bank's settings are at 5, and the callers then return without an event.
    return work.bankRevision && *work.bankRevision != CmTableLifeCycle::GetBankOfTable(table).GetSettings().revision;
}

[[noreturn]] void ThrowLockedMeanwhile(const std::string& name) {
    NM_THROW(CmError, "Table '" + name + "' has been locked by a sticker!");
}

}  // namespace

void CmTableArchiver::ArchiveTable(ImArchiveProgressCallback& progress, const SmArchiveRequest& request) {
    const CmTablePtr table = mContext.tables.FindTable(request.name);
    if (!table || IsOutdated(*table, request)) return;
    // PrepareToArchive clears this if the live table is missing, because that failure says nothing
    // about the state of the banks.
    bool checkBanksOnFailure = true;
    try {
        // Once it has left its bank, nobody knows which changes of names it has missed.
        mBanks.FollowCamera(*table, mContext.stickers.GetDeletedCameras(table->GetParentPath()));
        // The pointer keeps the table object usable, but does not tell whether the table is still
        // listed after the step above.
        if (!mContext.tables.HasTable(request.name)) return;
        mContext.events.PostEvent(DescribeBegin(request));
        progress.OnBegin();
        // Otherwise the next attempt would make another copy of it.
        CmTableLifeCycle::CheckDeletable(*table);
        // Room is made before the name is reserved, because the deletions that it waits for may
        // include this very table, and DeleteArchiveTable passes over a reserved name. On leaving
        // the block the name is released first, and then the reserved bytes are returned.
        CmCopyRoom room(mContext, mRetention, request.link.destination, *table, progress, IsForSpace(request));
        TableReservationsScope scope(mContext.reservations, request.name);
        if (!mContext.tables.HasTable(request.name)) return;  // The disk was full, so that it was deleted.
        const SmArchivePreparation preparation = PrepareToArchive(request, checkBanksOnFailure);
        // An empty table is not copied, only removed below. The room is passed as the progress, so
        // that each report also updates the space that the copy still claims.
        if (!preparation.isEmpty) MoveToBank(preparation, scope, request.link, room);
        FreeSpace(request, *table, [&] { RemoveSource(preparation); });
    } catch (const CmError& error) {
        // `scope` has released the table names by now. Removing an unavailable bank waits for the names of its tables.
        if (checkBanksOnFailure) mBanks.CheckBankAvailability();
        return mContext.events.PostEvent(DescribeFailure(request, error));
    }
    // Only a completed request gets here, since a failure has returned above.
    progress.OnEnd();
    mContext.events.PostEvent(DescribeSuccess(request));
}

void CmTableArchiver::DeleteArchiveTable(const SmArchiveTableDeletion& request) {
    try {
        TableReservationsScope scope(mContext.reservations);
        if (!scope.TryReserveTable(request.name)) return;
        // The table is looked up after its name is reserved. ArchiveTable reserves the same name,
        // so it cannot start moving the table between these checks and the deletion.
        const CmTablePtr table = mContext.tables.FindTable(request.name);
        if (!table || table->IsLocked() || IsOutdated(*table, request)) return;
        // Until the stickers are initialized, an unlocked table may only look unlocked, so nothing
        // is deleted.
        if (!mContext.stickers.AreStickersInitialized()) return;
        mContext.events.PostEvent(DescribeBegin(request));
        FreeSpace(request, *table, [&] {
            // A sticker may have come after the check above, so the lock is tested again at the
            // deletion itself. The exception skips the measuring in FreeSpace and ends as a failed
            // event.
            if (!mLifeCycle.DeleteTableUnlessLocked(request.name)) ThrowLockedMeanwhile(request.name);
        });
    } catch (const CmError& error) {
        return mContext.events.PostEvent(DescribeFailure(request, error));
    }
    mContext.events.PostEvent(DescribeSuccess(request));
}

// Takes the removal as a function, so that it can measure the disk before and after it. If 100 GB
// are measured before and the archive has 8 GB, the removal counts as effective from 104 GB on.
void CmTableArchiver::FreeSpace(const SmArchiveTableWork& work, const CmTable& archive,
                                const std::function<void()>& remove) {
    if (!IsForSpace(work)) return remove();
    const ImStorageBank& bank = CmTableLifeCycle::GetBankOfTable(archive);
    const auto measure = [&] {
        return bank.GetAvailableDiskSpace() + CmDatabaseStorage::GetUnusableSpace(bank.GetDirectory());
    };
    // Half of it is enough, because cameras and other programs write meanwhile.
    const std::uint64_t enough = measure() + archive.GetSizeUnlocked() / 2;
    // The size of the archive had to be read before this, while its files still existed. If the
    // removal throws, retention is told nothing.
    remove();
    Attempt([&] {
        // Ten waits of 10 ms limit the delay to about a tenth of a second. If the mark is still
        // not reached, retention learns that the deletion has not freed the space.
        bool hasFreedSpace = measure() >= enough;
        for (int i = 0; i < 10 && !hasFreedSpace; ++i) {  // XFS shows deleted space some milliseconds later.
            NmThread::CmClock::Sleep(std::chrono::milliseconds(10));
            hasFreedSpace = measure() >= enough;
        }
        // AskDisk lists the given bank first, so front() is the bank that held the archive.
        mRetention.NoteDeletion(AskDisk(mContext.banks, bank).front(), work.bytes, hasFreedSpace);
    });
}

// Needs the name of the source to be reserved already. For an empty table `endTime` keeps its
// default, which does no harm, because only the name of a copy is made from it.
CmTableArchiver::SmArchivePreparation CmTableArchiver::PrepareToArchive(const SmArchiveRequest& request,
                                                                        bool& checkBanksOnFailure) {
    const CmTablePtr source = mContext.tables.FindExistingTable(request.name);
    source->ThrowIfNotActive();
    // The source can be a live table or an archive that moves on from one bank to another. An
    // archive carries the name of its live table, under which the archive map lists it.
    SmArchivePreparation preparation{source, source->IsLiveTable() ? source->GetName() : source->GetArchiveSource()};
    if (!mContext.IsKnownTable(preparation.liveTableName)) {
        checkBanksOnFailure = false;
        NM_THROW(CmError, "Live table for the archive is missing.");
    }
    if (source->HasBufferedRecords()) DiscardBufferedRecords(preparation, request.dropBuffered);

    const CmTableLease table = mLifeCycle.OpenTableAlreadyReserved(request.name);
    // Unless all buffered records are dropped, those within the keep time survive the step above.
    // The table is then refused, and the move fails before anything is copied.
    if (table->HasBufferedRecords())
        NM_THROW(
            CmError,
            request.dropBuffered == SmDropBuffered::All
                ? "Table contains buffered records even though we have just removed them all!"
                : "Table contains buffered records within the commit window and cannot be archived at this moment!");
    preparation.isEmpty = table->IsEmptyOfRecords(SmEmptyTest::AskBank);
    if (!preparation.isEmpty) preparation.endTime = table->GetLastTimeStamp();
    return preparation;
}

// Ending the first lease closes the table, which stores its indexes. Only then is the table opened again.
void CmTableArchiver::DiscardBufferedRecords(const SmArchivePreparation& preparation, SmDropBuffered drop) {
    const std::string name = preparation.source->GetName();
    {
        const CmTableLease table = mLifeCycle.OpenTableAlreadyReserved(name);
        // The state says Repair while records are taken out, and returns to None only after the
        // table has been closed and opened again. An interruption in between leaves the mark for a
        // repair.
        mLifeCycle.UpdateTableDatabaseState(*table, RecoveryAction::Repair);
        // With a keep time of 30 seconds, the second branch removes only records older than that.
        if (drop == SmDropBuffered::All)
            table->DiscardBufferedRecords();
        else
            table->RemoveOutdatedBufferedRecordsTS(GoBack(table->GetBufferKeepTime()));
    }
    const CmTableLease table = mLifeCycle.OpenTableAlreadyReserved(name);
    mContext.archiveMap.AddArchiveTable(preparation.liveTableName, table.Get());
    mLifeCycle.UpdateTableDatabase(*table, RecoveryAction::None);
}

// Makes at most two attempts. The second one follows only a bad sector in a copy of the whole
// table, and leaves out the records that cannot be read. A locked source gets no second attempt,
// because it must not lose records.
void CmTableArchiver::MoveToBank(const SmArchivePreparation& preparation, TableReservationsScope& scope,
                                 const SmArchiveLink& link, ImArchiveProgressCallback& progress) {
    const SmCopy copy = ChooseCopy(preparation, link);
    try {
        return CopyAndHandOver(preparation, scope, copy, link, progress);
    } catch (const CmError& error) {
        // A bad sector makes its whole file unreadable. Evidence stays where an expert may still save it.
        const auto* const system = NmError::FindCause<NmError::CmSystemError>(error);
        const bool isBadSector = system != nullptr && system->GetErrorCode() == EIO;
        if (!isBadSector || copy == SmCopy::RecordByRecord || preparation.source->IsLocked() ||
            !CanReadRecords(*preparation.source))
            throw;
    }
    // Only the destination is taken over, so the second attempt does not thin the records. The
    // first copy has already been discarded by CopyAndHandOver, and a new table is created.
    SmArchiveLink allRecords;
    allRecords.destination = link.destination;
    CopyAndHandOver(preparation, scope, SmCopy::RecordByRecord, allRecords, progress);
}

void CmTableArchiver::CopyAndHandOver(const SmArchivePreparation& preparation, TableReservationsScope& scope,
                                      SmCopy copy, const SmArchiveLink& link, ImArchiveProgressCallback& progress) {
    // This stands outside the try block, because there is no copy to discard if the creation
    // fails.
    const CmTablePtr archive = CreateArchiveTable(preparation, scope, link.destination);
    try {
        if (copy == SmCopy::RecordByRecord) {
            CopyRecordByRecord(preparation, *archive, link, progress);
        } else {
            CmProgressAdapter adapter(progress);
            ImStorageBank& bank = CmTableLifeCycle::GetBankOfTable(*archive);
            archive->ArchiveFrom(*preparation.source, adapter,
                                 GetPasswordSelection(bank, preparation.source->GetTableBank()->GetPassword()), {});
        }
        RegisterArchive(preparation, archive->GetName(), copy);
    } catch (...) {
        // The map forgets the copy before its files go, so that no reader is sent to a table that
        // is being deleted. The exception goes on unchanged, because MoveToBank looks for its
        // cause.
        mContext.archiveMap.ForgetArchiveTable({archive->GetName(), preparation.liveTableName});
        mLifeCycle.DiscardNewTable(*archive);
        throw;
    }
}

CmTablePtr CmTableArchiver::CreateArchiveTable(const SmArchivePreparation& preparation, TableReservationsScope& scope,
                                               const NmFile::CmDirectory& bankDirectory) {
    const std::string wanted = preparation.liveTableName + "_ARCHIVE_" + FormatRepairTimeStamp(preparation.endTime);
    return WrapErrors<CmTableError>(
        NM_LOCATION, "Error creating table '" + wanted + "' uniquely!", CmTableError::Open, [&] {
            const NmFile::CmDirectory directory = mContext.banks.FindExistingBank(bankDirectory).GetDirectory();
            // A name is taken if a table has it, if a directory is left over under it, or if
            // somebody else has reserved it. The reservation is tried last, so that names ruled
            // out by the first two tests are not reserved.
            const std::string name = FindFreeName(wanted, {}, [&](const std::string& each) {
                return mContext.tables.HasTable(each) || CmDatabaseStorage::DirectoryExists(directory + each) ||
                       !scope.TryReserveTable(each);
            });
            return mLifeCycle.CreateTableInBank({name, directory, preparation.source->GetDescription(),
                                                 preparation.source->GetTableBank()->GetGroup()});
        });
}

CmTableArchiver::SmCopy CmTableArchiver::ChooseCopy(const SmArchivePreparation& preparation,
                                                    const SmArchiveLink& link) const {
    const CmTable& source = *preparation.source;
    // If somebody has corrected the link since, nothing more may be lost by it.
    const bool thins = (link.onlyFirstSubRecord || link.minimumTimeBetweenRecords != NmTimeStamp::CmTimeSpan()) &&
                       link == CmTableLifeCycle::GetBankOfTable(source).GetArchiveLink();
    // If one condition fails, the whole table is copied and nothing is thinned. The lock is tested
    // again in RegisterArchive, because a sticker can arrive during the copy.
    return thins && CanReadRecords(source) && !source.IsLocked() &&
                   mContext.tables.FindExistingTable(preparation.liveTableName)->GetPruneDataDuringArchiving()
               ? SmCopy::RecordByRecord
               : SmCopy::WholeTable;
}

void CmTableArchiver::CopyRecordByRecord(const SmArchivePreparation& preparation, CmTable& archive,
                                         const SmArchiveLink& link, ImArchiveProgressCallback& progress) {
    // The marker stays until the copy is complete and its status is saved. If a step before that
    // throws, the copy is still marked as temporary.
    archive.GetTableBank()->MarkTemporary();
    const SmTableEncryption encryption = preparation.source->GetEncryption();
    // The copy gets the encryption of the source before the first record is written to it.
    mChanges.EncryptTableInternal(
        archive.GetName(), {encryption.password, encryption.algorithm, encryption.sizeToEncrypt}, SmRowUpdate::No);
    {
        const CmTableLease source = mLifeCycle.OpenTableAlreadyReserved(preparation.source->GetName());
        const CmTableLease target = mLifeCycle.OpenTableAlreadyReserved(archive.GetName());
        CmThinningCopy copy(*source, *target, link, progress);
        copy.Run();
        // If the source was deactivated meanwhile, it had no more columns to copy, and Run ended without an error.
        source->ThrowIfNotActive();
        // Suppose 3 records were lost. If one of them can be read now, the disk had only a passing
        // fault, so the move fails and the source stays. Otherwise the move goes on, and the event
        // names the number 3.
        if (copy.GetLostRecords() != 0) {
            if (copy.CanReadLostRecord()) NM_THROW(CmError, "The disk has failed for a moment. Nothing is damaged.");
            // The source will be deleted. If its disk has gone, this fails, because the records are not damaged then.
            source->SaveConfiguration();
            source->PostEvent(SmEventId::DamagedRecords, SmSeverity::Error,
                              "The archive '" + source->GetName() + "' is moved without " +
                                  std::to_string(copy.GetLostRecords()) + " damaged records.");
        }
    }
    archive.GetTableBank()->SetMetaData(preparation.source->GetTableBank()->GetMetaData());
    // PrepareToArchive reads this name when the copy itself is moved later.
    archive.GetTableBank()->SetArchiveSource(preparation.liveTableName);
    archive.SaveStatus();
    archive.ThrowIfNotActive();
    archive.GetTableBank()->UnmarkTemporary();
}

void CmTableArchiver::RegisterArchive(const SmArchivePreparation& preparation, const std::string& archiveName,
                                      SmCopy copy) {
    const CmTable& source = *preparation.source;
    CmArchiveMap& map = mContext.archiveMap;
    const CmTableLease archive = mLifeCycle.OpenTableAlreadyReserved(archiveName);
    mLifeCycle.SkipMissedChanges(*archive);
    // If the copy holds no data, this throws while the source is still listed.
    if (!map.AddArchiveTable(preparation.liveTableName, archive.Get()))
        NM_THROW(CmError, "The archive '" + archiveName + "' holds no data!");
    archive->ThrowIfNotActive();
    {
        // Removing a bank takes this lock too. If it comes first, the checks below fail. Otherwise it finds the copy in
        // the archive map, and does not delete the files of a bank with an archive that a sticker locks.
        const CmScopedCriticalSectionLock lock(mContext.mainLock);
        mContext.CheckBankIsInUse(*archive);
        mContext.CheckBankIsInUse(source);
        // A thinned copy lacks records, so it must not replace a source that a sticker has locked meanwhile.
        if (copy == SmCopy::WholeTable)
            map.RemoveArchiveTable(preparation.liveTableName, source.GetName());
        else if (!map.RemoveArchiveTableUnlessLocked(preparation.liveTableName, source.GetName()))
            ThrowLockedMeanwhile(source.GetName());
    }
    try {
        // If the transaction fails, the source goes back into the map, and CopyAndHandOver then
        // takes the copy out and discards it.
        mContext.catalogue.UpdateTableDatabaseChangeDataOwnership(source.GetStorageId(), source.GetName(), *archive);
    } catch (...) {
        map.AddArchiveTableFromColumnBanks(preparation.liveTableName, preparation.source);
        throw;
    }
}

void CmTableArchiver::RemoveSource(const SmArchivePreparation& preparation) {
    const std::string name = preparation.source->GetName();
    // An empty source has not been through RegisterArchive, so it may still be in the map.
    mContext.archiveMap.ForgetArchiveTable({name, preparation.liveTableName});
    mLifeCycle.DeleteTable(name);
}

}  // namespace NmDatabase
