/*
 * Prepares a bank's table catalogue and decides what the load may read from. Begin has
 * PrepareStorage check or rebuild the catalogue, registers the bank, and returns the void
 * catalogue if none is configured or the real one was just emptied. OpenStorageBank then loads
 * through that choice, and mPopulateNeeded tells the caller whether the catalogue must be filled
 * afterwards. Begin has to run first, because it sets the id that the destructor unregisters.
 */
#include "Database/BankLoader/TableDatabaseScope.h"

#include <exception>

#include "Database/Errors/DatabaseError.h"
#include "Database/Errors/FatalError.h"
#include "Database/Events/Logger.h"

namespace NmDatabase {

bool PrepareStorage(TableDatabaseWrapper& wrapper, const ImStorageBank& bank) {
    using VerifyResult = ITableDatabase::VerifyResult;
    const std::string id = bank.GetName();
    switch (wrapper.GetTableDatabase()->Verify(bank.IsWritable(), id, bank.ReadStorageSyncKey())) {
        case VerifyResult::Valid:
            return true;
        case VerifyResult::FileMissing:
            wrapper.Create(id, bank.GetPath());
            return false;
        case VerifyResult::TablesMissing:
            wrapper.Recreate(id, bank.GetPath());
            return false;
        case VerifyResult::OutOfDate:
            wrapper.Truncate(id);
            return false;
        case VerifyResult::NoAccess:
            NM_THROW(CmDatabaseError, "An error occurred while trying to use database : '" + id +
                                          "'. Insufficient access rights to perform the operation.");
        case VerifyResult::InvalidPragmas: {
            constexpr char text[] = "Invalid pragma configuration";
            wrapper.GetLogger().LogError(std::string(text) +
                                         ": the catalogue needs 'journal_mode' and 'synchronous', for example "
                                         "'truncate' and 'FULL', and takes no pragma that SQLite does not know.");
            NM_THROW(CmDatabaseError, text);
        }
    }
    constexpr char text[] = "Unknown return value from TableDatabase::Verify";
    wrapper.GetLogger().LogError(text);
    // Reached only if Verify returns a value that has no case above. No return follows, so
    // RaiseFatalError must not come back.
    RaiseFatalError(text);
}

TableDatabaseScope::~TableDatabaseScope() {
    try {
        // An exception that left the destructor would end the process, so it stops here.
        if (mRegistered) mWrapper.Unregister(mStorageId);
    } catch (const std::exception&) {
        // The wrapper has logged it.
    }
}

ITableDatabase& TableDatabaseScope::Begin(const ImStorageBank& bank) {
    if (!mWrapper.IsConfigured()) return mVoidCatalogue;
    // If this or Register throws, mRegistered is still false and the destructor has nothing to
    // undo.
    mPopulateNeeded = !PrepareStorage(mWrapper, bank);
    mStorageId = bank.GetName();
    mWrapper.Register(mStorageId);
    mRegistered = true;
    // An emptied catalogue would look like a bank without tables, so the load gets the void one.
    if (mPopulateNeeded) return mVoidCatalogue;
    return *mWrapper.GetTableDatabase();
}

LoadResult TableDatabaseScope::OpenStorageBank(ImStorageBank& bank, const std::string& password,
                                               ITableDatabase& catalogue, SmRepairInfo* repairInfo) {
    LoadResult result =
        bank.HasBankContents() ? bank.OpenExisting(password, catalogue, repairInfo) : bank.OpenNew(password);
    // A catalogue that passed the check but could not be read was recreated during the load.
    if (mWrapper.IsConfigured() && result.source == SmLoadSource::Listing) mPopulateNeeded = true;
    return result;
}

}  // namespace NmDatabase
