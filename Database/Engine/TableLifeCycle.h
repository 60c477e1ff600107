// Creates, configures, opens and deletes tables, and keeps their catalogue rows in step.
//
// A table's row says Delete from before its folder exists until it is complete, and again while it is deleted. A create
// that fails takes back what it made. Thread-safe. Failures throw NmError::CmError, mostly CmTableError.
#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "Database/Engine/EngineContext.h"
#include "Database/Engine/TableRequests.h"

namespace NmDatabase {

// The highest place in the order of recording, in ticks, when a table was handed to its live table, or came to a bank
// that still had changes to follow. Only later changes of names concern it.
inline constexpr char FollowedChangeKey[] = "table:followed";

// The camera that owns a table's recordings by now, because its bank has missed changes of names.
struct SmNewOwner {
    std::string camera;
    // The change that has given them to this camera. Nothing if they had its name before.
    std::optional<NmTimeStamp::CmTimeStamp> since{};
    bool isDeleted = false;  // They are to be deleted with this camera.
};
// Returns nothing if the table has nothing to follow. See CmStickers::GetDeletedCameras.
std::optional<SmNewOwner> FindNewOwner(const CmTable& table, const std::vector<SmDeletedCamera>& changes);

class CmTableLifeCycle final : public ImArchiveMapDatabase {
public:
    explicit CmTableLifeCycle(CmEngineContext& context) : mContext(context) {}

    // --- Creating, in TableCreation.cpp. The caller has reserved the name. ---

    // These two return the table opened once. `action` is what a new table's row says afterwards.
    CmTablePtr CreateOrOpenTable(const SmCreateTable& request, RecoveryAction action = RecoveryAction::None);
    CmTablePtr CreateTableExclusively(const SmCreateTable& request, RecoveryAction action = RecoveryAction::None);
    // Returns the table registered and closed. Its row still says Delete.
    CmTablePtr CreateTableInBank(const SmCreateTable& request);
    // Creates a table whose folder never exists with other settings than the given ones. The table is closed and not
    // registered, and its row says Delete. The caller holds the bank's write lock, or has reserved the name of a
    // registered table of the same bank.
    std::unique_ptr<CmTable> CreateTableFromSettings(ImStorageBank& bank, const SmTableBankCacheInformation& settings);
    // The same, but the folder gets no files, not even its configuration.
    std::unique_ptr<CmTable> CreateTableWithoutFiles(ImStorageBank& bank, const SmTableBankCacheInformation& settings);
    // Throws, and leaves the table with the caller, if its bank is being removed or its name is taken by now. A table
    // of another bank that can only be played is taken out of use.
    CmTablePtr RegisterNewTable(std::unique_ptr<CmTable>&& table);
    // Takes back a table that this operation has created, registered or not. Never throws NmError::CmError.
    void DiscardNewTable(CmTable& table);
    // Also replaces a row that a failed deletion has left behind. The table must have no folder.
    void AddToTableDatabase(const ImStorageBank& bank, const std::string& name, RecoveryAction action);
    // Creates a column unless it exists.
    void CreateTableColumn(CmTable& table, const std::string& column, SmCreateColumn mode);
    // This one also works while somebody reads or writes the table. Their cursors do not get the new columns.
    void CreateMissingColumns(CmTable& table, const CmNameSet& columns);
    // Throws CmDatabaseError if the table has left its bank.
    static ImStorageBank& GetBankOfTable(const CmTable& table);
    static CmNameSet GetStandardColumnIds(SmColumnSet columns);

    // --- Opening and closing ---

    // The name must be reserved. The lease closes the table.
    CmTableLease OpenTableAlreadyReserved(const std::string& name);
    CmTablePtr OpenTableAndReserve(const std::string& name) override;
    void CloseTable(const CmTablePtr& table) override;
    // If this throws, the caller's opening is gone.
    void ReopenTable(CmTable& table) override;

    // --- Deleting ---

    // The caller has reserved the name and has taken an archive out of the archive map.
    void DeleteTable(const std::string& name) override;
    // Deletes the files of a table that the caller has taken out of the registry.
    void DeleteUnregisteredTable(CmTable& table);
    // Takes an archive out of the archive map and deletes it. A live table must have no archives. Returns false if a
    // sticker locks its records. The caller has reserved the name.
    [[nodiscard]] bool DeleteTableUnlessLocked(const std::string& name);
    // Puts a new table in the place of an empty one with the same name, and deletes the old one. The new table stays
    // with the caller if this throws before it has taken the place.
    void ReplaceTable(CmTable& old, std::unique_ptr<CmTable>&& table);
    // Returns false if the table can only be played, because its disk is full or read-only.
    static bool CanBeWritten(const CmTable& table);
    // Throws if the table's bank is read-only, or if the rights on its folder do not allow its deletion.
    static void CheckDeletable(const CmTable& table);
    // Deletes what the SmSelectTables options cover, waiting for each name. Of a live table's archives, those that
    // stickers lock stay. Throws if stickers lock the named table itself.
    void DeleteTables(const std::string& name, std::uint16_t options);
    // Throws if the table still has the name of a camera that does not own it. It may have come to its bank just now.
    void CheckHasFollowed(const CmTable& table) const;
    // Deletes a folder with records of the camera that waits for its repair.
    void DeleteTableInRepair(const NmFile::CmDirectory& folder, const std::string& camera);
    // Hands such a folder to another live table. The caller has reserved the folder's name. See FollowedChangeKey.
    void ChangeLiveTableOfRepair(const NmFile::CmDirectory& folder, const std::string& previous,
                                 const std::string& liveName, NmTimeStamp::CmTimeStamp followed);
    // Call this for a table that is new in its bank. The changes of names that the bank has missed do not concern it.
    void SkipMissedChanges(CmTable& table);
    // Deactivates a table whose bank leaves. Its buffered records are dropped, and the catalogue knows that.
    void RetireTable(CmTable& table);
    // Takes a table out of use without touching its folder, which the next disk check examines.
    void AbandonTable(CmTable& table);
    // Replaces a table that a failure has deactivated by a new object for the same folder, so that clients can open it
    // again. If that fails too, the next disk check tries again. The caller has reserved the name.
    void ReloadTable(CmTable& table);

    // --- Configuration ---

    void ApplyConfiguration(const std::string& document, SmMissingBank missing);
    // These two post a failure as an event. The first returns true if the table's settings changed.
    bool ApplyPostponedOfflineConfigurationOfTable(CmTable& table);
    void ApplyPostponedOfflineConfigurationOfBank(ImStorageBank& bank);

    // --- Rows ---

    void UpdateTableDatabase(const CmTable& table, RecoveryAction action) override {
        mContext.catalogue.UpdateTableDatabase(table, action);
    }
    void UpdateTableDatabaseState(const CmTable& table, RecoveryAction action) override {
        mContext.catalogue.UpdateTableDatabaseState(table, action);
    }
    // Changes the settings and columns in the row, but not its recovery action.
    void UpdateTableDatabaseData(const CmTable& table);
    // Writes the row of a table that no operation is changing. It says Repair while a write cursor is open.
    void SettleRow(const CmTable& table);
    // Runs the change while the row holds the action, and settles the row if it succeeds.
    void ChangeTable(CmTable& table, RecoveryAction action, const std::function<void()>& change);

private:
    // The new table stays with the caller if this throws.
    void ExchangeTable(const CmTable& old, std::unique_ptr<CmTable>&& table);
    std::vector<NmFile::CmDirectory> SelectRepairs(const CmTable& named, std::uint16_t options) const;
    template <class Create>
    std::unique_ptr<CmTable> CreateUnregisteredTable(ImStorageBank& bank, const std::string& name,
                                                     const Create& create);
    // Returns true if no table of this name can be created in the bank.
    bool IsNameTaken(const std::string& name, const NmFile::CmDirectory& bankDirectory) const;
    void CheckNewTable(ImStorageBank& bank, const std::string& name);
    void DiscardNewFolder(ImStorageBank& bank, const std::string& name);
    void CopySettings(const CmTable& former, CmTable& table);
    CmTablePtr CreateAndOpenTable(const SmCreateTable& request, RecoveryAction action);
    CmTablePtr OpenExistingTable(const CmTablePtr& table, const SmCreateTable& request);
    void PostOfflineConfigurationError(const NmError::CmError& error);

    CmEngineContext& mContext;
};

// Applies the update, after dropping the archives' buffered records if it turns the disk pre-buffer off. Returns true
// if the table's settings changed.
bool ApplyTableConfigurationUpdate(CmTable& table, const SmTableConfigurationUpdate& update, CmArchiveMap& archiveMap,
                                   ImArchiveMapDatabase& database);

}  // namespace NmDatabase
