/*
 * Translates calls about tables into row operations on the shared catalogue and gives them one way
 * of reporting errors. Each operation passes a label and a lambda to Run, which logs a CmError and
 * throws it again as a CmDatabaseError. Descriptions of tables are produced inside those lambdas,
 * so a table that fails to describe itself is reported in the same way as a failing database.
 */
#include "Database/Catalogue/TableDatabaseWrapper.h"

#include <utility>

#include "Database/Errors/DatabaseError.h"
#include "Database/Events/Logger.h"
#include "Database/Formats/XmlCacheConfigHandler.h"

namespace NmDatabase {

TableDatabaseWrapper::TableDatabaseWrapper(ILogger& logger, std::shared_ptr<ITableDatabase> catalogue)
    : mLogger(logger), mCatalogue(std::move(catalogue)) {}

// Catches only NmError::CmError. Other exceptions, such as std::bad_alloc, pass through without a
// log entry. The label serves only as text for the message.
template <class Operation>
void TableDatabaseWrapper::Run(const char* label, Operation&& operation) {
    try {
        operation();
    } catch (const NmError::CmError& error) {
        const std::string text = DescribeError(error, label);
        mLogger.LogError(text);
        NM_THROW(CmDatabaseError, text, error);
    }
}

// Asks the table for its cache information and serializes it as XML. The result goes into the Data
// column unchanged.
std::string TableDatabaseWrapper::GetTableData(const ImCatalogueTable& table) {
    SmTableBankCacheInformation information;
    table.GetCacheInformation(information);
    return CmXmlCacheConfigHandler::WriteTableCacheInformation(information);
}

void TableDatabaseWrapper::Create(const StorageId& storageId, const std::string& storagePath) {
    Run("TableDatabaseWrapper::Create", [&] { mCatalogue->Create(storageId, storagePath); });
}

void TableDatabaseWrapper::Recreate(const StorageId& storageId, const std::string& storagePath) {
    Run("TableDatabaseWrapper::Recreate", [&] { mCatalogue->Recreate(storageId, storagePath); });
}

void TableDatabaseWrapper::Truncate(const StorageId& storageId) {
    Run("TableDatabaseWrapper::Truncate", [&] { mCatalogue->Truncate(storageId); });
}

void TableDatabaseWrapper::Remove(const StorageId& storageId) {
    Run("TableDatabase::Remove", [&] { mCatalogue->Remove(storageId); });
}

void TableDatabaseWrapper::SetSyncKey(const StorageId& storageId, const std::string& syncKey) {
    Run("TableDatabase::SetSyncKey", [&] { mCatalogue->SetSyncKey(storageId, syncKey); });
}

void TableDatabaseWrapper::Register(const StorageId& storageId) {
    Run("TableDatabaseWrapper::Register", [&] { mCatalogue->Register(storageId); });
}

void TableDatabaseWrapper::Unregister(const StorageId& storageId) {
    Run("TableDatabase::Unregister", [&] { mCatalogue->Unregister(storageId); });
}

void TableDatabaseWrapper::UnregisterAllStorages() {
    Run("TableDatabase::UnregisterAllStorages", [&] { mCatalogue->UnregisterAllStorages(); });
}

void TableDatabaseWrapper::PopulateTableDatabase(const StorageId& storageId,
                                                 const std::map<std::string, const ImCatalogueTable*>& tables,
                                                 const std::list<NmFile::CmDirectory>& directoriesToRepair) {
    using TableData = ITableDatabase::TableData;
    // The lambda below captures both iterators by reference and advances them, so they hold the
    // progress between calls. This works because AddBulk calls the generator only while it runs.
    auto table = tables.begin();
    auto directory = directoriesToRepair.begin();
    // Yields the tables first, then the directories, then nullopt. With two tables and one
    // directory, AddBulk gets two rows with None, one with RepairInBackground, and stops at the
    // fourth call.
    const auto nextRow = [&]() -> std::optional<TableData> {
        if (table != tables.end()) {
            // The iterator moves on at once, but the reference stays valid because map elements do
            // not move. The pointer in the entry must not be null.
            const auto& entry = *table++;
            return TableData{entry.first, RecoveryAction::None, GetTableData(*entry.second)};
        }
        // These directories have been moved aside already. The action Repair would move them a second time.
        if (directory != directoriesToRepair.end())
            return TableData{directory++->GetName(), RecoveryAction::RepairInBackground, ""};
        return std::nullopt;
    };
    // GetTableData runs while AddBulk has its transaction open, so one table that cannot be
    // described leaves the catalogue without any of the new rows. The same happens if a directory
    // has the name of a table, ignoring case.
    Run("CmDatabase::PopulateTableDatabase failed.", [&] { mCatalogue->AddBulk(storageId, nextRow); });
}

void TableDatabaseWrapper::Add(const StorageId& storageId, const std::string& tableName, RecoveryAction state) {
    // Fails if the name already has a row. The description can follow later through
    // UpdateTableDatabase or UpdateTableDatabaseData.
    Run("TableDatabase::Add", [&] { mCatalogue->Add(storageId, tableName, state, ""); });
}

void TableDatabaseWrapper::RemoveFromTableDatabase(const StorageId& storageId, const std::string& tableName) {
    // Throws if the table has no row, so a second removal of the same name is an error.
    Run("TableDatabase::RemoveFromTableDatabase", [&] { mCatalogue->Delete(storageId, tableName); });
}

void TableDatabaseWrapper::UpdateTableDatabase(const ImCatalogueTable& table, RecoveryAction state) {
    Run("TableDatabase::UpdateTableDatabase",
        [&] { mCatalogue->Update(table.GetStorageId(), table.GetName(), state, GetTableData(table)); });
}

void TableDatabaseWrapper::UpdateTableDatabaseData(const ImCatalogueTable& table) {
    Run("TableDatabase::UpdateTableDatabaseData",
        [&] { mCatalogue->UpdateData(table.GetStorageId(), table.GetName(), GetTableData(table)); });
}

void TableDatabaseWrapper::UpdateTableDatabaseState(const ImCatalogueTable& table, RecoveryAction state) {
    // Does not ask the table for its description, so the stored data stays as it was.
    Run("TableDatabase::UpdateTableDatabaseState",
        [&] { mCatalogue->UpdateState(table.GetStorageId(), table.GetName(), state); });
}

void TableDatabaseWrapper::UpdateTableDatabaseChangeDataOwnership(const StorageId& previousStorageId,
                                                                  const std::string& previousTableName,
                                                                  const ImCatalogueTable& table) {
    // Both rows must exist beforehand, since the catalogue updates them and inserts nothing. The
    // previous table is given by id and name only, so no open table object is needed for it.
    Run("TableDatabase::UpdateTableDatabaseChangeDataOwnership", [&] {
        mCatalogue->ChangeDataOwnership(previousStorageId, previousTableName, RecoveryAction::Delete,
                                        table.GetStorageId(), table.GetName(), RecoveryAction::None,
                                        GetTableData(table));
    });
}

}  // namespace NmDatabase
