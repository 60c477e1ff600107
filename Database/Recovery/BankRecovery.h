// Turns what the loader found in a bank into usable tables, and finishes or undoes whatever a crash interrupted.
// doc/database-recovery.md lists the states that each operation can leave behind.
//
// Every folder ends up in one of five ways: it is loaded, queued for background repair, deleted, moved to the
// unrepairable tables, or left alone and reported because the disk refused something. The catalogue's rows follow. In a
// read-only bank nothing changes, and a folder that would need a change is left out.
//
// The work has three passes. The first takes the loader's entries and the catalogue's rows, the second the folders that
// neither of them names. The third handles the folders that were taken from a live table, because only then is it known
// whether that table still has a folder of its own. Each step can be interrupted and is then found again.
//
// One object serves one opening, on one thread. A table's failure never fails the bank.
#pragma once

#include <list>
#include <memory>
#include <optional>
#include <set>
#include <string>
#include <utility>
#include <vector>

#include "Database/Bank/ImStorageBank.h"
#include "Database/Events/EventSink.h"
#include "Database/Recovery/TableFactory.h"
#include "Database/Table/Table.h"
#include "Database/TableRegistry/TableManager.h"

namespace NmDatabase {

struct SmRecoveredBank {
    CmNameMap<std::unique_ptr<CmTable>> tables;  // They are closed, and their table banks are attached.
    std::list<NmFile::CmDirectory> directoriesToRepair;
    // The tables that are missing from the bank because the disk refused something, such as room for a marker. Their
    // folders are as the next attempt needs them.
    CmNameSet postponed;
};

class TableRecoveryActionHandler {
public:
    // `otherTables` are those in use, whose names recovery must not take.
    TableRecoveryActionHandler(ImStorageBank& bank, ITableDatabase& catalogue, ImTableFactory& factory,
                               const ImTableManager& otherTables, ImEventSink& events, SmRepairInfo& repairInfo)
        : mBank(bank),
          mCatalogue(catalogue),
          mFactory(factory),
          mOtherTables(otherTables),
          mEvents(events),
          mRepairInfo(repairInfo) {}

    // Returns nothing if the repair information asked to stop. Throws NmError::CmError if the bank cannot be listed.
    std::optional<SmRecoveredBank> RecoverTables(LoadResult loaded);
    // Tries the postponed tables of a bank that is in use again. Nobody else may open or create them meanwhile. It
    // posts no events for those that fail again. Throws NmError::CmError if the bank or its rows cannot be listed.
    std::optional<SmRecoveredBank> RecoverPostponed(const CmNameSet& names);

private:
    using RecoveryAction = ITableDatabase::RecoveryAction;
    enum class SmSuspicion {
        Examine,      // The folder's own state decides.
        Interrupted,  // A writer was cut off.
        NewAndEmpty,  // Recovery has just made the folder.
    };

    // --- BankRecovery.cpp ---
    void ReadRows(LoadResult& loaded);
    void ListFolders();
    std::vector<std::string> FindUnnamedFolders() const;
    void LoadFolder(const std::string& name);
    void LoadRecentFolders();
    std::optional<SmRecoveredBank> HandleTables(LoadResult loaded, bool listed);
    // Returns false if the step failed, in which case the named folder is reported and left out.
    template <class Step>
    bool RunStep(const std::string& name, const Step& step);
    void LoadListedTable(LoadedTableEntry& entry);
    void HandleRecoveryActions(const LoadedTableEntry& row);
    void HandleRecoveryActionRecreate(const LoadedTableEntry& row);
    void HandleRecoveryActionResolveTemporary(const std::string& name);
    void HandleRecoveryActionRestoreConfiguration(const LoadedTableEntry& row);
    void RestoreLiveTable(const std::string& folder, const std::string& liveName);

    // --- TableExamination.cpp ---
    void OpenAndExamine(const std::string& name, SmSuspicion suspicion);
    void Examine(const LoadedTableEntry& entry, SmSuspicion suspicion);
    void DeleteIncompleteTable(const std::string& name);
    bool CheckArchiveSource(CmTable& table);
    bool QueueIfMovedAside(const CmTable& table);
    void MoveTableAsideForRepair(std::unique_ptr<CmTable> table);
    void MoveUnrepairableTableAway(const std::string& name);
    void Keep(std::unique_ptr<CmTable> table);

    NmFile::CmDirectory GetFolder(const std::string& name) const { return mBank.GetDirectory() + name; }
    bool FolderExists(const std::string& name) const;
    bool IsInUse(const std::string& name) const;
    std::string TakeFreeName(const std::string& stem);
    void MoveFolder(const std::string& name, const std::string& newName);
    // These do nothing in a read-only bank. It does not matter whether the row exists.
    void PutRow(const std::string& name, RecoveryAction action, const std::string& data);
    void DropRow(const std::string& name);

    ImStorageBank& mBank;
    ITableDatabase& mCatalogue;
    ImTableFactory& mFactory;
    const ImTableManager& mOtherTables;
    ImEventSink& mEvents;
    SmRepairInfo& mRepairInfo;

    bool mIsRetry = false;
    SmRecoveredBank mResult;
    std::set<std::string> mFolders;  // As they were at the start.
    std::vector<LoadedTableEntry> mEntries;
    CmNameMap<RecoveryAction> mRows;
    CmNameSet mTakenNames;  // Empty until a table needs a new name.
    std::vector<std::string> mSplitFolders;
    // Folders in repair that still look like the live table that they came from, each with that table's name.
    std::vector<std::pair<std::string, std::string>> mFormerLiveFolders;
};

}  // namespace NmDatabase
