// Covers the loading of one bank with the table catalogue: it checks the bank's catalogue, registers it, and
// unregisters it again unless the bank was added.
//
//     TableDatabaseScope scope(wrapper);
//     ITableDatabase& catalogue = scope.Begin(bank);
//     LoadResult result = scope.OpenStorageBank(bank, password, catalogue, &repairInfo);
//     if (scope.IsPopulateNeeded()) wrapper.PopulateTableDatabase(...);
//     scope.KeepRegistration();
//
// Not thread-safe. Failures throw NmError::CmError.
#pragma once

#include <string>

#include "Database/Bank/ImStorageBank.h"
#include "Database/Catalogue/TableDatabaseWrapper.h"

namespace NmDatabase {

// Returns true if the bank's catalogue is valid and has the bank's sync key. Otherwise it leaves an empty catalogue.
bool PrepareStorage(TableDatabaseWrapper& wrapper, const ImStorageBank& bank);

class TableDatabaseScope {
public:
    explicit TableDatabaseScope(TableDatabaseWrapper& wrapper) : mWrapper(wrapper) {}
    ~TableDatabaseScope();
    TableDatabaseScope(const TableDatabaseScope&) = delete;
    TableDatabaseScope& operator=(const TableDatabaseScope&) = delete;

    // Returns the catalogue to load from. It is one that stores nothing unless the real one can be trusted.
    ITableDatabase& Begin(const ImStorageBank& bank);
    // Opens the bank in the directory, or creates one if there is none.
    LoadResult OpenStorageBank(ImStorageBank& bank, const std::string& password, ITableDatabase& catalogue,
                               SmRepairInfo* repairInfo);
    // Returns true if the catalogue is empty and must be filled with the tables that were loaded.
    bool IsPopulateNeeded() const { return mPopulateNeeded; }
    void KeepRegistration() { mRegistered = false; }

private:
    TableDatabaseWrapper& mWrapper;
    VoidTableDatabase mVoidCatalogue;
    std::string mStorageId;
    bool mPopulateNeeded = false;
    bool mRegistered = false;
};

}  // namespace NmDatabase
