// A storage bank: one directory of tables, with its settings, its passwords and the count of the bytes that it uses.
//
// A bank is closed until OpenNew or OpenExisting succeeds. A change to its settings or passwords is on the disk when
// the call returns. A read-only bank accepts such changes, keeps them in memory and saves nothing.
//
// Thread-safe. Opening holds the bank's lock throughout. Failures throw NmError::CmError.
#pragma once

#include <cstdint>
#include <memory>
#include <string>

#include "Database/Bank/LoadResult.h"
#include "Database/Bank/RepairInfo.h"
#include "Database/Bank/SpaceAndTime.h"
#include "Database/Configuration/DatabaseConfiguration.h"
#include "Database/Events/DatabaseEvent.h"

namespace NmDatabase {

enum class SmWriteCacheFile { No, Yes };
enum class SmRegisterTable { No, Yes };

struct SmConvertedPassword {
    std::uint32_t selector = 0;
    std::string cipherText;  // The one of the two passwords that could be decrypted.
};

// Moves the password of a format 1.1 table into the bank's list of passwords.
class IPasswordConverter {
public:
    virtual ~IPasswordConverter() = default;
    virtual SmConvertedPassword ConvertTablePassword(const std::string& passwordA, const std::string& passwordB) = 0;
};

class ImStorageBank : public IFileSpace, public IPasswordConverter {
public:
    using CmDirectory = NmFile::CmDirectory;

    // --- Identity. Directories are compared as text, ignoring case. ---

    // The alternate id, which is also the storage id in the catalogue.
    virtual std::string GetName() const = 0;
    virtual const CmDirectory& GetDirectory() const = 0;
    std::string GetPath() const { return GetDirectory().GetPath(); }
    bool IsAtDirectory(const CmDirectory& directory) const { return directory == GetDirectory(); }
    bool ContainsDirectory(const CmDirectory& directory) const { return directory.IsSubdirectoryOf(GetDirectory()); }
    bool IsInsideDirectory(const CmDirectory& directory) const { return GetDirectory().IsSubdirectoryOf(directory); }
    bool OverlapsDirectory(const CmDirectory& directory) const {
        return ContainsDirectory(directory) || IsInsideDirectory(directory);
    }
    // Returns true if the directory is the bank's or overlaps it, or if the bank sees the probe file that the caller
    // has created in that directory. The probe name may be null.
    virtual bool RefersToSameLocation(const CmDirectory& directory, const char* probeName) const = 0;

    // These return an event that names this bank. They do not post it.
    CmDatabaseEvent CreateEvent(SmEventId id, SmSeverity severity, const std::string& message) const {
        return {id, severity, message, GetDirectory(), GetName()};
    }
    CmDatabaseEvent CreateEventWithDetails(const std::string& tableName, const std::string& tableText,
                                           const std::string& subjectText, SmEventId id, SmSeverity severity,
                                           const std::string& message) const {
        return {id, severity, message, GetDirectory(), GetName(), tableName, tableText, subjectText};
    }

    // --- Opening and closing. An empty password stands for the default bank password. ---

    // Returns true if the directory holds one of the bank's files or any subdirectory other than "lost+found".
    virtual bool HasBankContents() const = 0;
    virtual void EnsureParentDirectory() = 0;
    // Makes this bank the owner of its folder. Throws if another process is, or unless the bank's files can be opened
    // for writing.
    virtual void CheckWritable() = 0;
    // Returns false if the folder in which the bank was opened is no longer at its path. Thread-safe, and takes no
    // lock.
    virtual bool IsInPlace() const = 0;
    virtual bool IsWritable() const = 0;
    virtual LoadResult OpenNew(const std::string& password) = 0;
    // The repair information may be null. If it asks to stop, the source is Stopped and the bank stays closed.
    virtual LoadResult OpenExisting(const std::string& password, ITableDatabase& catalogue,
                                    SmRepairInfo* repairInfo) = 0;
    // Detaches all table banks and leaves the bank read-only.
    virtual void Close(SmWriteCacheFile writeCacheFile) = 0;

    // --- The cache file and the sync key ---

    // Allows Close to write "cache.xml", and optionally writes it now.
    virtual void EnableCacheFile(SmWriteCacheFile writeNow) = 0;
    // Deletes "cache.xml" durably, or throws. Call it before creating, moving or changing a table folder by other means
    // than the bank and its table banks. It is cheap if the file is already gone.
    virtual void BeginChange() = 0;
    // Returns an empty string if there is no key or if it cannot be read.
    virtual std::string ReadStorageSyncKey() const = 0;
    // A key that equals the catalogue's says that the catalogue knows every table. So if the listing had to skip a
    // folder because of a system failure, this removes the key instead, and the next opening lists the folders again.
    virtual void WriteStorageSyncKey(const std::string& key) = 0;

    // --- Space ---

    virtual std::uint64_t GetUsedSpace() const = 0;
    virtual std::uint64_t GetAvailableDiskSpace() const = 0;
    // The available disk space, limited by the maximum size.
    virtual std::uint64_t GetFreeSpace() const = 0;

    // --- Tables. Names are compared ignoring case. A table counts as used space while it is registered. ---

    virtual std::shared_ptr<CmTableBank> CreateTableBank(const std::string& name, const std::string& description,
                                                         const std::string& group, const std::string& deviceType) = 0;
    // Registers a table without looking at its folder. Throws if the name, a column or the password is invalid.
    virtual std::shared_ptr<CmTableBank> AddTableBank(SmTableBankCacheInformation information) = 0;
    // Opens a table folder. A damaged folder is reported in the open result; system failures and cryptographic errors
    // throw. A table whose opening was stopped is not registered.
    virtual LoadedTableEntry OpenTableBankForRepair(const std::string& name, SmRepairInfo* repairInfo,
                                                    SmRegisterTable registerTable) = 0;
    // Opens a table folder without registering it, and throws if it is damaged.
    virtual std::shared_ptr<CmTableBank> CreateTableBankFromRepair(const std::string& name) = 0;
    // Opens a table folder that nobody may change through this table bank, without registering it. The table can have
    // another name than its folder.
    virtual std::shared_ptr<CmTableBank> OpenTableBankForReading(const std::string& folder,
                                                                 const std::string& name) = 0;
    // Registers a table bank that this bank has opened.
    virtual void AttachTableBank(std::shared_ptr<CmTableBank> tableBank) = 0;
    // Both destroy the table's column banks. RemoveTableBank also deletes its folder.
    virtual void DetachTableBank(const std::string& name) = 0;
    virtual void RemoveTableBank(const std::string& name) = 0;
    virtual bool AreAllTableBanksEmpty() const = 0;

    // --- Passwords. After a failed save, the bank holds the passwords that "config.xml" holds. ---

    virtual std::string GetMasterPassword() const = 0;
    virtual void ChangeMasterPassword(const std::string& password) = 0;
    // Returns the selector of a table password, after storing the password if it is new.
    virtual std::uint32_t AddPassword(const std::string& password) = 0;

    // --- Settings ---

    virtual void ApplyConfiguration(const SmBankConfigurationUpdate& update) = 0;
    virtual void SetLastSuccessfulArchiveRun(NmTimeStamp::CmTimeStamp time) = 0;
    // This time is not stored.
    virtual void SetNextArchiveTime(NmTimeStamp::CmTimeStamp time) = 0;
    virtual NmTimeStamp::CmTimeStamp GetNextArchiveTime() const = 0;
    virtual SmBankSettings GetSettings() const = 0;
    std::string GetDescription() const { return GetSettings().description; }
    std::uint64_t GetMaximumSize() const { return GetSettings().maxSize; }
    NmTimeStamp::CmTimeSpan GetMaximumTime() const { return GetSettings().maxTime; }
    SmArchiveLink GetArchiveLink() const { return GetSettings().archiveLink; }
    NmTimeStamp::CmTimeSpan GetArchiveSkipTime() const { return GetSettings().archiveSkipTime; }
    NmSchedule::CmSchedule GetArchiveSchedule() const { return GetSettings().archiveSchedule; }
};

}  // namespace NmDatabase
