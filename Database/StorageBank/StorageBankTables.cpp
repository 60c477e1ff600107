// The operations of CmStorageBank on its table banks and its cache file.
#include "Database/StorageBank/StorageBank.h"

#include <algorithm>
#include <exception>
#include <utility>

#include "Database/Bank/BankFiles.h"
#include "Database/Errors/DatabaseError.h"
#include "Database/Formats/CacheFileChecksum.h"
#include "Database/Formats/XmlCacheConfigHandler.h"

using NmError::CmError;
using NmFile::CmFile;
using NmThread::CmScopedCriticalSectionLock;

namespace NmDatabase {

std::shared_ptr<CmTableBank> CmStorageBank::MakeTableBank(std::string name) const {
    return std::make_shared<CmTableBank>(mShared, std::move(name), mWritable);
}

void CmStorageBank::ApplyTablePassword(CmTableBank& table) const {
    if (table.GetEncryptionAlgorithm() == encryption_algorithm_t::Disabled) return;
    const auto selector = static_cast<std::uint32_t>(table.GetPasswordSelector());
    const CmScopedCriticalSectionLock lock(mLock);
    if (mPasswords.HasPassword(selector)) return table.SetPassword(mPasswords.GetPassword(selector));
    mPasswords.ReserveSelector(selector);
    NM_THROW(CmDatabaseError, "The password of the table '" + table.GetName() +
                                  "' is missing in the bank's configuration. The table stays closed until a "
                                  "configuration that holds it is restored.");
}

std::shared_ptr<CmTableBank> CmStorageBank::CreateTableBank(const std::string& name, const std::string& description,
                                                            const std::string& group, const std::string& deviceType) {
    try {
        std::shared_ptr<CmTableBank> table = MakeTableBank(name);
        {
            // The disk would accept a second folder whose name differs only in case, but the catalogue would not.
            const CmScopedCriticalSectionLock lock(mLock);
            const CmTableBank* const other = mTables.Find(name);
            if (other != nullptr && other->GetName() != name) NM_THROW(CmError, "Table directory already exists");
        }
        table->OpenNew(mWritable, description, group, deviceType);
        AttachTableBank(table);
        return table;
    } catch (const CmError& cause) {
        NM_THROW(CmError, "Error creating new sub bank!", cause);
    }
}

std::shared_ptr<CmTableBank> CmStorageBank::AddTableBank(SmTableBankCacheInformation information) {
    std::shared_ptr<CmTableBank> table = MakeTableBank(std::move(information.name));
    table->SetCacheInformation(std::move(information));
    ApplyTablePassword(*table);
    const CmScopedCriticalSectionLock lock(mLock);
    mTables.Add(table);
    return table;
}

void CmStorageBank::ClearTableBanks() {
    const CmScopedCriticalSectionLock lock(mLock);
    mTables.Clear();
}

LoadedTableEntry CmStorageBank::OpenTableBankForRepair(const std::string& name, SmRepairInfo* repairInfo,
                                                       SmRegisterTable registerTable) {
    LoadedTableEntry entry;
    entry.name = name;
    entry.tableBank = MakeTableBank(name);
    try {
        entry.openResult = entry.tableBank->OpenExisting(mWritable, repairInfo);
        if (entry.openResult.status == SmOpenStatus::Stopped) return entry;
    } catch (const CmError& error) {
        // The engine moves a damaged table out of the bank, so a table is reported as damaged only because of its own
        // content.
        if (IsSystemFailure(error) || IsCryptographicFailure(error)) throw;
        entry.openResult = entry.tableBank->OpenDamaged(mWritable);
    }
    const bool hasContent = !entry.openResult.configurationUnreadable && !entry.openResult.temporaryMarkerFound;
    if (hasContent) ApplyTablePassword(*entry.tableBank);
    if (registerTable == SmRegisterTable::Yes) AttachTableBank(entry.tableBank);
    return entry;
}

std::shared_ptr<CmTableBank> CmStorageBank::CreateTableBankFromRepair(const std::string& name) {
    try {
        std::shared_ptr<CmTableBank> table = MakeTableBank(name);
        table->OpenExisting(mWritable, nullptr);
        ApplyTablePassword(*table);
        return table;
    } catch (const CmError& cause) {
        NM_THROW(CmError, "Error adding repaired table" + name, cause);
    }
}

std::shared_ptr<CmTableBank> CmStorageBank::OpenTableBankForReading(const std::string& folder,
                                                                    const std::string& name) {
    auto table = std::make_shared<CmTableBank>(mShared, name, /*writable=*/false, folder);
    table->OpenExisting(/*writable=*/false, nullptr);
    ApplyTablePassword(*table);
    return table;
}

void CmStorageBank::AttachTableBank(std::shared_ptr<CmTableBank> tableBank) {
    const CmScopedCriticalSectionLock lock(mLock);
    NoteChange();
    mTables.Add(std::move(tableBank));
}

std::shared_ptr<CmTableBank> CmStorageBank::TakeTableBank(const std::string& name) {
    const CmScopedCriticalSectionLock lock(mLock);
    std::shared_ptr<CmTableBank> table = mTables.Take(name);
    table->SetWritable(false);
    table->CloseColumnBanks();
    NoteChange();
    return table;
}

void CmStorageBank::DetachTableBank(const std::string& name) {
    try {
        TakeTableBank(name);
    } catch (const CmError& cause) {
        NM_THROW(CmError, "Error detaching sub bank!", cause);
    }
}

void CmStorageBank::RemoveTableBank(const std::string& name) {
    try {
        const CmDirectory directory = TakeTableBank(name)->GetDirectory();
        try {
            BeginChange();
            CmTableBank::DeleteTableFolder(directory);
        } catch (const CmError&) {
            // The next opening would not look for the remaining files if there were a cache file. They would take up
            // space for good, and no table could be created with this name.
            mTablesSkipped = true;
            throw;
        }
    } catch (const CmError& cause) {
        NM_THROW(CmError, "Error removing sub bank!", cause);
    }
}

bool CmStorageBank::AreAllTableBanksEmpty() const {
    const CmScopedCriticalSectionLock lock(mLock);
    const CmTableBankList::CmList& tables = mTables.GetAll();
    return std::all_of(tables.begin(), tables.end(), [](const auto& table) { return table->IsEmpty(); });
}

// --- The cache file ---

void CmStorageBank::EnableCacheFile(SmWriteCacheFile writeNow) {
    const CmScopedCriticalSectionLock lock(mLock);
    mCacheFileEnabled = true;
    if (writeNow == SmWriteCacheFile::Yes) FlushCacheFile();
}

void CmStorageBank::FlushCacheFile() {
    if (!mOpen || !mCacheFileEnabled || mTablesSkipped || !IsInPlace()) return;
    const CmTableBankList::CmList& tables = mTables.GetAll();
    mShared->cache.Refresh([&] { WriteCacheFile(tables); });
}

void CmStorageBank::WriteCacheFile(const CmTableBankList::CmList& tables) const {
    const CmFile file(GetPath(), CacheFileName);
    const std::string writing = "Writing cache file for bank '" + GetPath();
    Post(SmEventId::WritingCacheFileBegun, SmSeverity::Info, writing + "' begun!");
    try {
        RemoveSpecialFile(file);
        auto next = tables.begin();
        CmXmlCacheConfigHandler::WriteStorageBankCacheFile(file, [&](SmTableBankCacheInformation& information) {
            // The file would describe a damaged table as an empty one. Without it, the next opening examines the table.
            while (next != tables.end() && (*next)->IsDamaged()) ++next;
            if (next == tables.end()) return false;
            information = (*next++)->GetCacheInformation();
            return true;
        });
        AppendChecksum(file);
    } catch (const CmError& error) {
        Post(SmEventId::WritingCacheFileFailed, SmSeverity::Info,
             writing + "' failed with the following error:\n\n" + error.GetDescription());
        // If the deletion of the incomplete file fails too, the next opening recognizes it as damaged.
        mShared->cache.NoteChange();
        return;
    } catch (const std::exception&) {  // There is no memory for the file.
        mShared->cache.NoteChange();
        return;
    }
    Post(SmEventId::WritingCacheFileSucceeded, SmSeverity::Info, writing + "' succeeded!");
}

}  // namespace NmDatabase
