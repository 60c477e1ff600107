#include "Database/Engine/TableRepair.h"

#include <algorithm>
#include <cerrno>
#include <optional>

#include "Database/Recovery/PostponedRepairs.h"
#include "Database/Recovery/RepairNames.h"
#include "Database/Workers/RepairThread.h"
#include "Primitives/Common/Strings.h"
#include "Primitives/Xerces/Xerces.h"

using NmError::CmError;
using NmTimeStamp::CmTimeStamp;

namespace NmDatabase {
namespace {

// Such a repair is worth another attempt while the server runs.
bool IsLackOfRoom(const CmError& error) {
    const auto* const cause = NmError::FindCause<NmError::CmSystemError>(error);
    if (cause == nullptr) return false;
    const std::uint32_t code = cause->GetErrorCode();
    return code == ENOSPC || code == EDQUOT || code == EMFILE || code == ENFILE;
}

}  // namespace

void CmTableRepair::RepairTable(const CmDirectory& queued, SmRepairInfo& repairInfo) {
    TableReservationsScope scope(mContext.reservations);
    CmDirectory directory = queued;
    std::string formerName;
    Attempt([&] {
        // If a camera's tables in two banks were moved aside in the same second, the other may be under repair.
        scope.ReserveTable(queued.GetName(), SmWait::Yes,
                           [&] { return repairInfo.IsStopRequested() || mContext.IsBeingImported(queued.GetName()); });
        formerName = CmDatabaseStorage::ReadRepairFile(queued);
        const CmTablePtr other = mContext.tables.FindTable(queued.GetName());
        if (other && CmDirectory(other->GetParentPath()) != CmDirectory(queued.GetParentPath()))
            directory = GiveFreeName(queued, scope);
    });
    repairInfo.ClearProgress();
    if (formerName.empty()) return;

    const std::string name = directory.GetName();
    const CmDirectory parent(directory.GetParentPath());
    const std::string storageId = mContext.banks.GetBankName(parent);
    const auto post = [&](SmEventId id, SmSeverity severity, const std::string& ending) {
        mContext.events.PostEvent({id, severity, "Repairing table '" + name + "' in background" + ending, parent,
                                   storageId, name, formerName});
    };
    post(SmEventId::RepairingTableBegun, SmSeverity::Info,
         ". The table was originally named '" + formerName + "' and will be made an archive of this!");
    try {
        const bool kept = AddTableDirectoryOfBank(directory, formerName, repairInfo);
        repairInfo.ClearProgress();
        post(SmEventId::RepairingTableSucceeded, SmSeverity::Info,
             kept ? " succeeded!" : " succeeded. The repaired table was empty and thus deleted!");
    } catch (const CmError& error) {
        repairInfo.ClearProgress();
        post(SmEventId::RepairingTableFailed, SmSeverity::Error, " failed!\n\n" + error.GetDescription());
        if (!IsLackOfRoom(error)) return;
        const NmThread::CmScopedCriticalSectionLock lock(mContext.mainLock);
        mContext.postponedTables.emplace(name, parent);
    }
}

CmTableRepair::CmDirectory CmTableRepair::GiveFreeName(const CmDirectory& folder, TableReservationsScope& scope) {
    ImStorageBank& bank = mContext.banks.FindExistingBank(folder.GetParentPath());
    const std::string name = FindFreeName(folder.GetName(), {}, [&](const std::string& candidate) {
        return mContext.tables.HasTable(candidate) ||
               (bank.GetDirectory() + candidate).GetState() != NmFile::SmDirectoryState::Missing ||
               !scope.TryReserveTable(candidate);
    });
    bank.BeginChange();
    mContext.catalogue.Add(bank.GetName(), name, RecoveryAction::RepairInBackground);
    MoveDirectoryWithRetry(folder, bank.GetDirectory() + name);
    Attempt([&] { mContext.catalogue.RemoveFromTableDatabase(bank.GetName(), folder.GetName()); });
    return bank.GetDirectory() + name;
}

bool CmTableRepair::AddTableDirectoryOfBank(const CmDirectory& directory, const std::string& formerName,
                                            SmRepairInfo& repairInfo) {
    const std::string name = directory.GetName();
    if (mContext.tables.HasTable(name))
        NM_THROW(CmError, "Cannot add table directory of bank since another table with the same name already exists!");
    ImStorageBank& bank = mContext.banks.FindExistingBank(directory.GetParentPath());
    const std::optional<CmTimeStamp> storeTime = CmTable::FindStoreTime(directory);
    std::unique_ptr<CmTable> table = WrapErrors<CmDatabaseError>(
        NM_LOCATION, "Error adding directory of bank to database!", SmErrorKind::AddTableDirectory, [&] {
            std::unique_ptr<CmTable> repaired = mContext.CreateTable(bank.CreateTableBankFromRepair(name));
            repaired->RefreshColumnBanks(repairInfo);
            return repaired;
        });

    bool empty = false;
    std::string chainLink;
    {
        const CmScopedTableOpen open(*table);
        empty = table->IsEmptyOfRecords(SmEmptyTest::AskBank);
        chainLink = table->GetOpenChainLink();
    }
    if (empty) {
        table.reset();
        bank.BeginChange();
        CmTableBank::DeleteTableFolder(bank.GetDirectory() + name);
        Attempt([&] { mContext.catalogue.RemoveFromTableDatabase(bank.GetName(), name); });
        return false;
    }

    const std::shared_ptr<CmTableBank> tableBank = table->GetTableBank();
    const bool knowsTime = !table->GetMetaDataValue(RecordingTimeKey).empty();
    table->SetRecordingTime(storeTime && !knowsTime ? *storeTime : table->GetRecordingTime());
    tableBank->SetArchiveSource(formerName);
    table->SaveStatus();
    table->GetTableBank()->UnmarkRepair();
    mContext.catalogue.UpdateTableDatabase(*table, RecoveryAction::None);

    {
        const NmThread::CmScopedCriticalSectionLock lock(mContext.mainLock);
        if (mContext.banks.FindBankByDirectory(bank.GetDirectory()) != &bank)
            NM_THROW(CmError, "Bank '" + bank.GetPath() + "' is unavailable!");
        mContext.archiveMap.AddArchiveTableFromColumnBanks(
            formerName, mContext.tables.AddTableOfBank(name, std::move(table), tableBank, bank));
    }
    if (const CmTablePtr live = mContext.tables.FindTable(formerName)) live->ContinueChain(chainLink);
    return true;
}

void CmTableRepair::PostponeRepairs(const std::map<CmDirectory, std::set<CmDirectory>>& directories) {
    for (const auto& each : directories) {
        // Write nothing for a bank that has been removed. Its directory may be the mount point of a missing disk.
        ImStorageBank* const bank = mContext.banks.FindBankByDirectory(each.first);
        if (bank != nullptr && bank->IsInPlace())
            Attempt([&] { bank->AllocateSpace(WritePostponedRepairs(bank->GetDirectory(), each.second)); });
    }
}

bool CmTableRepair::IsRepairing(const std::string& liveName) const {
    const std::vector<CmDirectory> directories = mContext.repairThread.GetDirectories();
    return std::any_of(directories.begin(), directories.end(), [&](const CmDirectory& each) {
        std::string formerName;
        Attempt([&] { formerName = CmDatabaseStorage::ReadRepairFile(each); });
        return formerName.empty() || NmCommon::EqualsNoCase(formerName, liveName);  // It can be almost finished.
    });
}

std::string CmTableRepair::GetRepairInfo() const {
    const SmRepairProgress progress = mContext.repairThread.GetRepairProgress();
    const auto document = NmXerces::CmXmlWrapper::CreateDocument("repair_info");
    const auto root = document->GetDocumentElement();
    root->AddChild("is_repairing")->SetValue(std::string(progress.isRepairing ? "1" : "0"));
    if (progress.isRepairing) {
        root->AddChild("progress")->SetValue(std::to_string(progress.progress));
        root->AddChild("begin_time")->SetValue(progress.beginTime.GetAsRFC3339String(/*withFraction=*/false));
    }
    return document->ToString("UTF-16");
}

}  // namespace NmDatabase
