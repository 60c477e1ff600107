// Does the work that retention has queued: it moves one archive table to another bank, or deletes it.
//
// A move copies the table, hands the copy over, and only then deletes the source:
//
// 1. The copy is made under the marker "temporary.txt" and a catalogue row that says Delete. Removing the marker syncs
//    it.
// 2. The copy enters the archive map before the source leaves it, so a reader always finds the records. The map plays
//    only one of the two.
// 3. One catalogue transaction turns the copy's row to None and the source's to Delete.
// 4. The source is deleted.
//
// A failure up to and including step 3 deletes the copy and leaves the source listed.
//
// Thread-safe. The caller holds no lock and no reservation. An NmError::CmError becomes the request's failed event.
#pragma once

#include <functional>
#include <string>

#include "Database/Engine/BankOperations.h"
#include "Database/Engine/TableChanges.h"
#include "Database/Retention/DatabaseArchiver.h"
#include "Database/Workers/ImDatabase.h"

namespace NmDatabase {

class CmTableArchiver {
public:
    CmTableArchiver(CmEngineContext& context, CmTableLifeCycle& lifeCycle, CmTableChanges& changes,
                    CmBankOperations& banks, CmDatabaseArchiver& retention)
        : mContext(context), mLifeCycle(lifeCycle), mChanges(changes), mBanks(banks), mRetention(retention) {}

    // Makes room on the other disk first. Fails if the table's name is reserved.
    void ArchiveTable(ImArchiveProgressCallback& progress, const SmArchiveRequest& request);
    // Leaves a table alone, without an event, if a sticker locks it, if its name is reserved, or if deleting frees no
    // space.
    void DeleteArchiveTable(const SmArchiveTableDeletion& request);

private:
    struct SmArchivePreparation {
        CmTablePtr source;
        std::string liveTableName;
        bool isEmpty = false;
        NmTimeStamp::CmTimeStamp endTime{};
    };
    enum class SmCopy { WholeTable, RecordByRecord };

    SmArchivePreparation PrepareToArchive(const SmArchiveRequest& request, bool& checkBanksOnFailure);
    void DiscardBufferedRecords(const SmArchivePreparation& preparation, SmDropBuffered drop);
    void MoveToBank(const SmArchivePreparation& preparation, TableReservationsScope& scope, const SmArchiveLink& link,
                    ImArchiveProgressCallback& progress);
    void CopyAndHandOver(const SmArchivePreparation& preparation, TableReservationsScope& scope, SmCopy copy,
                         const SmArchiveLink& link, ImArchiveProgressCallback& progress);
    CmTablePtr CreateArchiveTable(const SmArchivePreparation& preparation, TableReservationsScope& scope,
                                  const NmFile::CmDirectory& bankDirectory);
    SmCopy ChooseCopy(const SmArchivePreparation& preparation, const SmArchiveLink& link) const;
    void CopyRecordByRecord(const SmArchivePreparation& preparation, CmTable& archive, const SmArchiveLink& link,
                            ImArchiveProgressCallback& progress);
    void RegisterArchive(const SmArchivePreparation& preparation, const std::string& archiveName, SmCopy copy);
    void RemoveSource(const SmArchivePreparation& preparation);
    // Removes an archive. If that is done for space, tells retention what the disk has gained.
    void FreeSpace(const SmArchiveTableWork& work, const CmTable& archive, const std::function<void()>& remove);

    CmEngineContext& mContext;
    CmTableLifeCycle& mLifeCycle;
    CmTableChanges& mChanges;
    CmBankOperations& mBanks;
    CmDatabaseArchiver& mRetention;
};

}  // namespace NmDatabase
