// The operations of CmTableBank that open and close it.
#include "Database/TableBank/TableBank.h"

#include <algorithm>
#include <set>

#include "Database/Bank/BankFiles.h"
#include "Database/Bank/ConfigurationSerializer.h"
#include "Database/Storage/DatabaseStorage.h"

using NmError::CmError;
using NmFile::CmDirectory;
using NmFile::CmFile;
using NmThread::CmScopedPlainLock;

namespace NmDatabase {
namespace {

// It lacks OwnKeyPrefix, so a client that erases all meta data erases this entry too.
constexpr char DeviceTypeKey[] = "device_type";

// Forwards to the storage bank, and holds its lock meanwhile so that it cannot be destroyed.
class CmBankPasswordConverter : public IPasswordConverter {
public:
    explicit CmBankPasswordConverter(SmSharedBankState& shared) : mShared(shared) {}

    // Without a storage bank the password comes back unchanged with selector 0. The bank's lock is
    // first in the lock order, so the caller must hold neither mFileLock nor mLock.
    SmConvertedPassword ConvertTablePassword(const std::string& passwordA, const std::string& passwordB) override {
        const NmThread::CmScopedCriticalSectionLock lock(mShared.lock);
        ImStorageBank* const bank = mShared.bank;
        return bank != nullptr ? bank->ConvertTablePassword(passwordA, passwordB) : SmConvertedPassword{0, passwordA};
    }

private:
    SmSharedBankState& mShared;
};

// Holds the folder of a read-only table for one scope, and releases it on an exception too.
class CmHeldFolder {
public:
    explicit CmHeldFolder(CmTableBank& table) : mTable(table) { table.HoldFolder(); }
    ~CmHeldFolder() { mTable.ReleaseFolder(); }
    CmHeldFolder(const CmHeldFolder&) = delete;
    CmHeldFolder& operator=(const CmHeldFolder&) = delete;

private:
    CmTableBank& mTable;
};

}  // namespace

// The result of one pass over the table's folder. Each subfolder counts as a column.
struct CmTableBank::SmListing {
    OpenResult markers;
    // Bytes of the files directly in the folder, without markers: a "config.xml" of 900 bytes and
    // a "repair.txt" of 40 give 900.
    std::uint64_t ownSpace = 0;
    std::set<std::string> subfolders;
};

CmTableBank::SmListing CmTableBank::ListFolder() const {
    const CmDirectory directory = GetOpenDirectory();
    if (!CmDatabaseStorage::DirectoryExists(directory))
        NM_THROW(CmError, "The folder " + GetPath() + " does not exist");
    SmListing listing;
    std::map<std::string, std::uint64_t> files;
    CmDatabaseStorage::IndexDirectory(directory, files, listing.subfolders);
    for (const auto& [name, size] : files) {
        if (IsTemporaryFileName(name))
            listing.markers.temporaryMarkerFound = true;
        else if (IsRepairFileName(name))
            listing.markers.repairMarkerFound = true;
        else if (name != TemporaryConfigFileName && name != ConfigCopyFileName)  // These two are never accounted for.
            listing.ownSpace += size;
    }
    return listing;
}

void CmTableBank::CheckClosed() const {
    if (IsOpen()) NM_THROW(CmError, "An already open bank cannot be opened!");
}

void CmTableBank::SetOpen() {
    const CmScopedPlainLock lock(mLock);
    mOpen = true;
}

// Pointers to the column banks dangle afterwards. mRecord keeps its bytes until Reset releases
// them at the next opening from the disk.
void CmTableBank::CloseColumnBanks() {
    const CmScopedPlainLock lock(mLock);
    mColumns.clear();
    mOpen = false;
}

// Erases the settings and the password, so callers fill these in afterwards.
void CmTableBank::Reset(bool writable) {
    ReleaseEverything();
    const CmScopedPlainLock lock(mLock);
    mWritable = writable;
    mConfiguration = {};
    mPassword.clear();
    mDamaged = false;
}

void CmTableBank::OpenNew(bool writable, const std::string& description, const std::string& group,
                          const std::string& deviceType) {
    CheckClosed();
    const CmDirectory directory = GetDirectory();
    BeginChange();
    // This stands outside the try block, so the cleanup below cannot delete a folder that existed
    // before.
    if (!CmDatabaseStorage::CreateDirectoryIfMissing(directory, SmRecursion::NotRecursive))
        NM_THROW(CmError, "Table directory already exists");
    Reset(writable);
    SetDescription(description);
    SetGroup(group);
    SetMetaDataValue(DeviceTypeKey, deviceType);
    try {
        SaveConfiguration();
        // The new folder's entry is in the bank's directory, which needs a sync of its own;
        // otherwise a power cut could lose the whole folder.
        mBank->directory.Sync();
    } catch (const CmError&) {
        // Gives back the bytes that the save may already have counted.
        ReleaseEverything();
        try {
            CmDatabaseStorage::RemoveDirectory(directory, SmRecursion::Recursive);
        } catch (const CmError&) {
            // What remains holds no records. A listing reports it as temporary or loads it as an empty table.
        }
        // The inner handler has ended, so this rethrows the error of the save or the sync, not one
        // of the removal.
        throw;
    }
    SetOpen();
}

OpenResult CmTableBank::OpenExisting(bool writable, const SmTableBankCacheInformation& information,
                                     SmRepairInfo* repairInfo) {
    CheckClosed();
    // The listing is made before OpenListed calls Reset, so a missing folder throws while the old
    // state is intact.
    return OpenListed(writable, ListFolder(), information, repairInfo);
}

OpenResult CmTableBank::OpenExisting(bool writable, SmRepairInfo* repairInfo) {
    CheckClosed();
    const CmHeldFolder folder(*this);
    // The listing comes first: in a folder that may not be entered, the configuration would seem to be missing.
    const SmListing listing = ListFolder();
    CmBankPasswordConverter converter(*mBank);
    const CmFile file = BankConfigurationHelper::FindConfigFile(GetOpenDirectory());
    // An unreadable configuration throws here, before Reset. Without a storage bank there is
    // nobody to convert a password, so the converter is null.
    const SmTableBankCacheInformation information =
        ConfigurationSerializer::ReadTableConfigFile(file, GetStorageBank() ? &converter : nullptr);
    const OpenResult result = OpenListed(writable, listing, information, repairInfo);
    // Another name means that the settings came from the copy. This waits for OpenListed because
    // RestoreConfigFile tests the mWritable that it sets.
    if (file.GetName() != ConfigFileName && !result.temporaryMarkerFound) RestoreConfigFile();
    return result;
}

// The warning is posted for a read-only table too. A failed restoration does not fail the opening,
// which already has its settings in memory.
void CmTableBank::RestoreConfigFile() {
    mBank->events.PostEvent(CreateColumnEvent({}, SmEventId::BankLoadingProgress, SmSeverity::Warning,
                                              "The settings of table '" + mName + "' are taken from '" +
                                                  ConfigCopyFileName + "', because '" + GetConfigFile().GetPath() +
                                                  "' is lost or damaged."));
    if (!mWritable) return;
    try {
        const CmScopedPlainLock lock(mFileLock);
        BeginChange();
        BankConfigurationHelper::RestoreConfigFile(GetDirectory(), *this);
    } catch (const CmError&) {
        // The copy remains for the next opening.
    }
}

void CmTableBank::OpenExisting(bool writable, const std::string& password) {
    CheckClosed();
    OpenExisting(writable, ConfigurationSerializer::ReadTableConfigFile(GetConfigFile(), nullptr), nullptr);
    // The password must follow the opening, because Reset clears it.
    SetPassword(password);
}

// The columns come from the folders found, not from the stored list, which only decides
// cacheConsistent. The table bank is marked as open last, so a stop or a failing column leaves it
// without columns and bytes.
OpenResult CmTableBank::OpenListed(bool writable, const SmListing& listing,
                                   const SmTableBankCacheInformation& information, SmRepairInfo* repairInfo) {
    Reset(writable);
    OpenResult result = listing.markers;
    try {
        for (const std::string& name : listing.subfolders) {
            if (IsStopRequested(repairInfo)) {
                ReleaseEverything();
                result.status = SmOpenStatus::Stopped;
                return result;
            }
            // The set distinguishes case but column names do not, so folders "Video" and "video"
            // throw here.
            CheckColumnIsNew(name);
            AddColumn(CmColumnBank::CreateAndOpen(*this, name, writable));
        }
    } catch (const CmError&) {
        ReleaseEverything();
        throw;
    }
    ApplyConfiguration(information.configuration);
    // Equal counts and distinct matches together prove that each folder has its stored entry. With
    // three entries for two folders, MatchColumns is not called and nothing is applied.
    result.cacheConsistent =
        information.columns.size() == listing.subfolders.size() && MatchColumns(information.columns);
    AllocateSpace(listing.ownSpace);
    SetOpen();
    result.status = SmOpenStatus::Opened;
    return result;
}

// Returns false for an empty list, so a table without columns is never cacheConsistent. After a
// mismatch, the columns handled earlier keep the values applied to them.
bool CmTableBank::MatchColumns(const std::vector<SmColumnInformation>& columns) {
    std::set<CmColumnBank*> matched;
    for (const SmColumnInformation& cached : columns) {
        CmColumnBank* const column = FindColumnBank(cached.name);
        if (column == nullptr) {
            ReportColumnEvent(cached.name, SmEventId::ColumnNotFound, SmSeverity::Warning, "Column not found");
            return false;
        }
        // Entries A and A for folders A and B pass the count check, 2 against 2, but the second
        // insertion fails here.
        if (!matched.insert(column).second) return false;
        try {
            column->ApplyCacheInformation(cached);
        } catch (const NmTimeStamp::CmTimeError&) {
            return false;  // The records are unharmed, and the caller reads the times from them.
        }
    }
    return !matched.empty();
}

OpenResult CmTableBank::OpenDamaged(bool writable) {
    const SmListing listing = ListFolder();
    OpenResult result = listing.markers;
    result.status = SmOpenStatus::Opened;
    // "config.xml" is the first file of a table. A folder without any content is therefore one that was never finished.
    const auto holdsFiles = [this](const std::string& column) {
        return CmDatabaseStorage::CountFiles(GetDirectory() + column) != 0;
    };
    // Three empty column folders, as CreateEmptyFolders leaves them, make the table temporary; a
    // "config.xml" of 700 bytes makes it damaged instead.
    if (listing.ownSpace == 0 && std::none_of(listing.subfolders.begin(), listing.subfolders.end(), holdsFiles) &&
        !result.repairMarkerFound)
        result.temporaryMarkerFound = true;
    result.configurationUnreadable = !result.temporaryMarkerFound;
    // A save would replace what is left of the settings with empty ones.
    Reset(writable && !result.configurationUnreadable);
    // Takes mLock itself, so it precedes the lock below. Bytes inside the column folders are not
    // counted, as no column is opened.
    AllocateSpace(listing.ownSpace);
    // Both flags change under one lock, so no thread sees a damaged table as open and undamaged.
    const CmScopedPlainLock lock(mLock);
    mDamaged = result.configurationUnreadable;
    mOpen = true;
    return result;
}

void CmTableBank::SetCacheInformation(SmTableBankCacheInformation information) {
    // The columns are built aside, so a failure leaves the present ones and the settings
    // untouched.
    std::vector<std::unique_ptr<CmColumnBank>> columns;
    columns.reserve(information.columns.size());
    try {
        for (const SmColumnInformation& cached : information.columns) {
            std::unique_ptr<CmColumnBank> column = CmColumnBank::CreateFromCache(*this, mWritable, cached);
            for (const auto& other : columns)
                if (&other->GetStandardColumn() == &column->GetStandardColumn())
                    NM_THROW(CmError, "Column directory already exist");
            columns.push_back(std::move(column));
        }
    } catch (const CmError& cause) {
        NM_THROW(CmError, "Error adding new sub bank!", cause);
    }
    std::uint64_t oldSize = 0;
    {
        const CmScopedPlainLock lock(mLock);
        mColumns = std::move(columns);
        mConfiguration = std::move(information.configuration);
        mPassword.clear();
        mOpen = true;
        // Only the time range is rebuilt here; the bytes still have their old value, which
        // ReportResize needs.
        mRecord.ClearRange();
        ExtendByColumns(mRecord);
        oldSize = mRecord.GetUsed();
    }
    // Runs after mLock is released, because counting takes it again. Sizes of 5000 and 8000 mean
    // 3000 more bytes for the table.
    ReportResize(oldSize, information.size);
}

void CmTableBank::ReopenWithPassword(password_selection_t selector, const std::string& encryptedPassword,
                                     const std::string& password) {
    // The null pointer selects the overload with repair information, not the one with a password.
    // It rereads the configuration, from which the algorithm and the size to encrypt are kept
    // below.
    OpenExisting(mWritable, nullptr);
    SetEncryption(selector, encryptedPassword, password, GetEncryptionAlgorithm(), GetSizeToEncrypt());
}

}  // namespace NmDatabase
