/*
 * Holds the state of one table in a bank: its columns, its configuration and password, and a
 * record of used space and time range. Reports of space and time go through ChangeRecord, which
 * updates the record under mLock and, while the table is registered and not detached, passes the
 * difference on to the bank's counter and notes a change for the cache. Settings change in memory
 * first and reach the disk only through the Save functions, which take mFileLock. Keeping the two
 * locks apart lets readers of the state go on while a file is written.
 */
#include "Database/TableBank/TableBank.h"

#include <algorithm>

#include "Database/Bank/BankFiles.h"
#include "Database/Bank/ConfigurationSerializer.h"
#include "Database/Storage/DatabaseStorage.h"

using NmError::CmError;
using NmFile::CmFile;
using NmThread::CmScopedPlainLock;

namespace NmDatabase {

// An empty folder name means that the folder is called like the table. Only the table name is
// checked here.
CmTableBank::CmTableBank(std::shared_ptr<SmSharedBankState> bank, std::string name, bool writable,
                         const std::string& folder)
    : mBank(std::move(bank)),
      mName(std::move(name)),
      mFolderName(folder.empty() ? mName : folder),
      mWritable(writable) {
    CheckTableName(mName);
}

CmFile CmTableBank::GetConfigFile() const { return {GetPath(), ConfigFileName}; }

ImStorageBank* CmTableBank::GetStorageBank() const {
    const CmScopedPlainLock lock(mLock);
    return mDetached ? nullptr : mBank->bank.load();
}

std::string CmTableBank::GetStorageId() const {
    const CmScopedPlainLock lock(mLock);
    return mDetached ? std::string() : mBank->name;
}

CmDatabaseEvent CmTableBank::CreateColumnEvent(const std::string& columnName, SmEventId id, SmSeverity severity,
                                               const std::string& message) const {
    const CmScopedPlainLock lock(mLock);
    // Once detached, the table no longer belongs to the bank's directory, so the event leaves
    // directory and bank name empty but still names the table and its archive source.
    if (mDetached) return {id, severity, message, {}, {}, mName, mConfiguration.archiveSource, columnName};
    return {id, severity, message, mBank->directory, mBank->name, mName, mConfiguration.archiveSource, columnName};
}

void CmTableBank::ReportColumnEvent(const std::string& columnName, SmEventId id, SmSeverity severity,
                                    const std::string& message) {
    // The event is complete, and mLock free again, before it is posted. A detached table still
    // posts to the queue of its former bank.
    mBank->events.PostEvent(CreateColumnEvent(columnName, id, severity, message));
}

// --- State ---

bool CmTableBank::IsOpen() const {
    const CmScopedPlainLock lock(mLock);
    return mOpen;
}

bool CmTableBank::IsDamaged() const {
    const CmScopedPlainLock lock(mLock);
    return mDamaged ||
           std::any_of(mColumns.begin(), mColumns.end(), [](const auto& column) { return column->IsDamaged(); });
}

void CmTableBank::SetWritable(bool writable) {
    const CmScopedPlainLock lock(mLock);
    mWritable = writable;
    // Covers the columns present now; AddColumn hands the same flag to later ones.
    for (const auto& column : mColumns) column->SetWritable(writable);
}

void CmTableBank::Register() {
    const CmScopedPlainLock lock(mLock);
    mRegistered = true;
    mDetached = false;
    // Adds only what is not counted yet, so a second call does not count the table twice: with 500
    // bytes used, the first call adds 500 and the next one 0. A table that was detached stays
    // read-only until SetWritable is called.
    mBank->usedSpace += mRecord.GetUsed() - mCountedSpace;
    mCountedSpace = mRecord.GetUsed();
}

void CmTableBank::Unregister() {
    const CmScopedPlainLock lock(mLock);
    mRegistered = false;
    // Subtracts what was really added to the counter, and resets it to 0 so that a repeated call
    // takes nothing more. Later changes still reach mRecord, and Register counts them again.
    mBank->usedSpace -= std::exchange(mCountedSpace, 0);
}

void CmTableBank::Detach() {
    // SetWritable takes mLock itself, so it is called before the lock below.
    SetWritable(false);
    const CmScopedPlainLock lock(mLock);
    mDetached = true;
}

// --- Space and time ---

template <class Change>
void CmTableBank::ChangeRecord(const Change& change) {
    {
        const CmScopedPlainLock lock(mLock);
        change(mRecord);
        // The table's own record is up to date by now in any case. Only the bank's share is
        // skipped.
        if (!mRegistered || mDetached) return;
        // Most reports change only the time range. They do not write to the bank's counter, because all tables contend
        // for its cache line.
        if (mRecord.GetUsed() != mCountedSpace) {
            // The difference works in both directions: if the table shrinks from 800 to 500 bytes,
            // the bank's counter drops by 300.
            mBank->usedSpace += mRecord.GetUsed() - mCountedSpace;
            mCountedSpace = mRecord.GetUsed();
        }
    }
    // Called after mLock is released, and also when only the time range has changed.
    mBank->cache.NoteChange();
}

void CmTableBank::AllocateSpace(std::uint64_t bytes) {
    // A report of 0 bytes is dropped here, so it does not mark the cache as changed.
    if (bytes != 0) ChangeRecord([bytes](CmSpaceAndTime& record) { record.AddAllocated(bytes); });
}

void CmTableBank::ReleaseSpace(std::uint64_t bytes) {
    if (bytes != 0) ChangeRecord([bytes](CmSpaceAndTime& record) { record.AddReleased(bytes); });
}

void CmTableBank::OnTimeSliceExtended(const CmTimeSlice& slice) {
    ChangeRecord([&](CmSpaceAndTime& record) { record.Extend(slice); });
}

void CmTableBank::OnTimeSliceChanged() {
    // The lock checker cannot see that ChangeRecord holds mLock.
    ChangeRecord([this](CmSpaceAndTime& record) NM_NO_LOCK_CHECK {
        // Builds the range anew from the columns, since extending alone could not make it shorter
        // after one of them was removed.
        record.ClearRange();
        ExtendByColumns(record);
    });
}

void CmTableBank::RemoveTimeSlice(const CmTimeSlice& slice) {
    // The lock checker cannot see that ChangeRecord holds mLock.
    ChangeRecord([&](CmSpaceAndTime& record) NM_NO_LOCK_CHECK {
        // The columns have the last word: if the cut leaves 20 to 50 but a column still holds 15
        // to 50, the range becomes 15 to 50.
        record.Cut(slice);
        ExtendByColumns(record);
    });
}

// The caller must hold mLock, because this walks mColumns. Columns without a time range are passed
// over.
void CmTableBank::ExtendByColumns(CmSpaceAndTime& record) const {
    for (const auto& column : mColumns) {
        const CmSpaceAndTime ofColumn = column->GetSpaceAndTime();
        if (ofColumn.HasTimeRange()) record.Extend(ofColumn.GetRange());
    }
}

void CmTableBank::ReleaseEverything() {
    // The columns are closed first, so that the record is cleared last and nothing they report
    // while closing remains in it.
    CloseColumnBanks();
    ChangeRecord([](CmSpaceAndTime& record) { record.Clear(); });
}

CmSpaceAndTime CmTableBank::GetSpaceAndTime() const {
    const CmScopedPlainLock lock(mLock);
    return mRecord;
}

std::uint64_t CmTableBank::GetOwnSpace() const {
    const CmScopedPlainLock lock(mLock);
    // What the columns do not account for belongs to the table itself: 1000 bytes used with
    // columns of 600 and 300 leave 100. One lock spans the whole sum, so no column can come or go
    // in between.
    std::uint64_t space = mRecord.GetUsed();
    for (const auto& column : mColumns) space -= column->GetSize();
    return space;
}

void CmTableBank::ExchangeState(CmTableBank& other) {
    // Both values are read before either table is resized. With 100 bytes here and 40 there, this
    // table goes from 100 to 40 and the other from 40 to 100. The space of the columns is left
    // out.
    const std::uint64_t ourSpace = GetOwnSpace(), theirSpace = other.GetOwnSpace();
    ReportResize(ourSpace, theirSpace);
    other.ReportResize(theirSpace, ourSpace);
    if (!GetColumnBanks().empty()) return;

    // Without columns there is nothing to derive a range from, so the two ranges are swapped by
    // hand. They are copied first because OnTimeSliceChanged clears them.
    const CmSpaceAndTime ours = GetSpaceAndTime(), theirs = other.GetSpaceAndTime();
    OnTimeSliceChanged();
    other.OnTimeSliceChanged();
    if (theirs.HasTimeRange()) OnTimeSliceExtended(theirs.GetRange());
    if (ours.HasTimeRange()) other.OnTimeSliceExtended(ours.GetRange());
}

// --- Column banks ---

std::vector<CmColumnBank*> CmTableBank::GetColumnBanks() const {
    // The list is a snapshot, and its pointers do not own the columns. They are valid only as long
    // as the columns live.
    std::vector<CmColumnBank*> columns;
    const CmScopedPlainLock lock(mLock);
    for (const auto& column : mColumns) columns.push_back(column.get());
    return columns;
}

CmColumnBank* CmTableBank::FindColumnBank(std::string_view name) const {
    // Columns are matched by the address of their standard description, so spellings that lead to
    // the same description find the same column. An unknown name gives null, which matches none.
    const SmStandardColumn* const wanted = FindStandardColumn(name);
    const CmScopedPlainLock lock(mLock);
    for (const auto& column : mColumns)
        if (&column->GetStandardColumn() == wanted) return column.get();
    return nullptr;
}

// The disk would accept a second folder whose name differs only in case.
void CmTableBank::CheckColumnIsNew(std::string_view name) const {
    if (FindColumnBank(name) != nullptr) NM_THROW(CmError, "Column directory already exist");
}

CmColumnBank* CmTableBank::AddColumn(std::unique_ptr<CmColumnBank> column) {
    const CmScopedPlainLock lock(mLock);
    // The column was created with a value of mWritable read before this lock. Setting it again
    // here catches a SetWritable call that came in between and did not yet see the column.
    column->SetWritable(mWritable);
    return mColumns.emplace_back(std::move(column)).get();
}

CmColumnBank* CmTableBank::CreateNewColumnBank(const std::string& name) {
    try {
        // The check comes before the creation, so a duplicate is refused before a folder is
        // touched.
        CheckColumnIsNew(name);
        return AddColumn(CmColumnBank::CreateNew(*this, name, mWritable));
    } catch (const CmError& cause) {
        NM_THROW(CmError, "Error creating new sub bank!", cause);
    }
}

CmColumnBank* CmTableBank::CreateColumnBank(const std::string& name) {
    try {
        CheckColumnIsNew(name);
        return AddColumn(CmColumnBank::CreateAndOpen(*this, name, mWritable));
    } catch (const CmError& cause) {
        NM_THROW(CmError, "Error creating new sub bank!", cause);
    }
}

void CmTableBank::RemoveColumnBank(const std::string& name, std::unique_ptr<CmColumnBank>* removed,
                                   SmReplacement removal) {
    CmColumnBank* const column = FindColumnBank(name);
    if (column == nullptr) NM_THROW(CmError, "No such bank!");
    BeginChange();
    // Directory and emptiness are noted now, because the column may be destroyed by the erase
    // below.
    const NmFile::CmDirectory directory = column->GetDirectory();
    const bool hasRecords = !column->IsEmpty();
    column->ReleaseAllSpace();
    column->SetWritable(false);
    {
        const CmScopedPlainLock lock(mLock);
        const auto place =
            std::find_if(mColumns.begin(), mColumns.end(), [column](const auto& each) { return each.get() == column; });
        // The caller can take over the column object, for instance to keep using pointers to it.
        // With a null `removed`, the erase destroys it, and `column` must not be used after this
        // block.
        if (removed != nullptr) *removed = std::move(*place);
        mColumns.erase(place);
    }
    // Has to follow the erase, or the removed column would still contribute its time range.
    OnTimeSliceChanged();
    // A column with records leaves through DeleteFolder, and `removal` plays no part. It matters
    // only for the empty column below.
    if (hasRecords) return CmColumnBank::DeleteFolder(directory);
    // If a power cut leaves half of an empty column, nothing can be misread.
    if (CmDatabaseStorage::DirectoryExists(directory)) CmDatabaseStorage::DeleteDirectoryWithRetry(directory);
    if (removal == SmReplacement::Durable) GetDirectory().Sync();
}

// --- Settings ---

SmTableConfiguration CmTableBank::GetConfiguration() const {
    const CmScopedPlainLock lock(mLock);
    return mConfiguration;
}

SmTableBankCacheInformation CmTableBank::GetCacheInformation() const {
    // Size, settings and columns are collected under one lock, so they describe the same moment.
    const CmScopedPlainLock lock(mLock);
    SmTableBankCacheInformation information{mName, mRecord.GetUsed(), {}, mConfiguration};
    information.columns.reserve(mColumns.size());
    for (const auto& column : mColumns) information.columns.push_back(column->GetCacheInformation());
    return information;
}

bool CmTableBank::HasNoArchiveSource() const {
    const CmScopedPlainLock lock(mLock);
    return mConfiguration.archiveSource.empty();
}

std::string CmTableBank::GetPassword() const {
    const CmScopedPlainLock lock(mLock);
    return mPassword;
}

void CmTableBank::GetTableEncryption(SmTableEncryptionRequest& request) const {
    const CmScopedPlainLock lock(mLock);
    request.algorithm = mConfiguration.encryptionAlgorithm;
    // Size and password in the request keep what the caller put there if encryption is disabled.
    if (request.algorithm == encryption_algorithm_t::Disabled) return;
    request.sizeToEncrypt = mConfiguration.sizeToEncrypt;
    request.password = mPassword;
}

std::string CmTableBank::GetMetaDataValue(const std::string& key) const {
    const CmScopedPlainLock lock(mLock);
    const auto found = mConfiguration.metaData.find(key);
    // A missing key reads as an empty string, which fits SetMetaDataValue, where an empty value
    // removes the key.
    return found == mConfiguration.metaData.end() ? std::string() : found->second;
}

std::string CmTableBank::MakeDisplayText(const SmTableConfiguration& configuration) const {
    const std::string& description = configuration.description;
    // Description "Door" and group "North" give "Door (North)". An archive also gets the end of
    // its records, or "Door (North) - Empty" without any. A table without a description has no
    // display text at all.
    if (description.empty()) return {};
    const std::string text =
        description + (configuration.group.empty() ? std::string() : " (" + configuration.group + ")");
    if (configuration.archiveSource.empty()) return text;
    const CmSpaceAndTime record = GetSpaceAndTime();
    if (record.IsEmpty()) return text + " - Empty";
    try {
        return text + " - " + record.GetEnd().GetAsRFC3339String(/*withFraction=*/false);
    } catch (const CmError&) {
        // An end time that cannot be formatted must not keep the configuration from being saved.
        return text + " - Unknown";
    }
}

bool CmTableBank::SetMetaDataValue(const std::string& key, const std::string& value) {
    const CmScopedPlainLock lock(mLock);
    CmMetaData& metaData = mConfiguration.metaData;
    // An empty key clears all entries except those with the table's own prefix, whatever the value
    // is. The result tells whether anything was removed.
    if (key.empty())
        return std::erase_if(metaData, [](const auto& each) { return !each.first.starts_with(OwnKeyPrefix); }) != 0;
    if (value.empty()) return metaData.erase(key) != 0;
    // A new key starts as an empty string, and the value is not empty here, so adding one counts
    // as a change. Storing the same value again does not.
    return std::exchange(metaData[key], value) != value;
}

void CmTableBank::SetPassword(const std::string& password) {
    const CmScopedPlainLock lock(mLock);
    mPassword = password;
}

void CmTableBank::SetEncryption(password_selection_t selector, const std::string& encryptedPassword,
                                const std::string& password, encryption_algorithm_t algorithm,
                                std::uint64_t sizeToEncrypt) {
    // All five values change under one lock, so GetTableEncryption cannot pair a new algorithm
    // with an old password. The configuration receives the encrypted password, and the plain one
    // goes to mPassword. Nothing is saved here.
    const CmScopedPlainLock lock(mLock);
    mConfiguration.passwordSelection = selector;
    mConfiguration.encryptedPassword = encryptedPassword;
    mConfiguration.encryptionAlgorithm = algorithm;
    mConfiguration.sizeToEncrypt = sizeToEncrypt;
    mPassword = password;
}

void CmTableBank::ApplyConfiguration(SmTableConfiguration configuration) {
    const CmScopedPlainLock lock(mLock);
    mConfiguration = std::move(configuration);
}

bool CmTableBank::ApplyConfigurationUpdate(const SmTableConfigurationUpdate& update) {
    // Kept for the rollback below. Fields without a value in the update are not touched.
    const SmTableConfiguration old = GetConfiguration();
    bool changed = false;
    if (update.description.has_value()) changed |= SetDescription(update.description.value());
    if (update.group.has_value()) changed |= SetGroup(update.group.value());
    if (update.preBufferMode.has_value()) changed |= SetPrebufferMode(update.preBufferMode.value());
    if (update.bufferedTimeToKeep.has_value()) changed |= SetBufferedTimeToKeep(update.bufferedTimeToKeep.value());
    // Only the choice that differs from the default is stored. Pruning is on by default, so true
    // removes the key and false writes "false"; monitoring below is the other way round.
    if (update.pruneDataDuringArchiving.has_value())
        changed |= SetMetaDataValue(PruneKey, update.pruneDataDuringArchiving.value() ? "" : "false");
    if (update.monitorLiveTableForOldData.has_value())
        changed |= SetMetaDataValue(MonitorKey, update.monitorLiveTableForOldData.value() ? "true" : "");
    try {
        if (changed) SaveConfiguration();
    } catch (const CmError&) {
        // Otherwise a second attempt would find nothing to change, and succeed without saving.
        SetDescription(old.description);
        SetGroup(old.group);
        SetPrebufferMode(old.preBufferMode);
        SetBufferedTimeToKeep(old.bufferedTimeToKeep);
        // Restores the whole map, and with it both flags set through SetMetaDataValue.
        SetMetaData(old.metaData);
        throw;
    }
    return changed;
}

void CmTableBank::SaveConfiguration(SmReplacement replacement) {
    // A read-only table skips the write without an error, so its changes stay in memory.
    if (!mWritable) return;
    // The configuration is read inside the writer, while this lock is held. Of two concurrent
    // saves, the later one therefore cannot write older settings over newer ones.
    const CmScopedPlainLock lock(mFileLock);
    WriteConfiguration(
        *this, GetDisplayText(),
        [this](const CmFile& file) { ConfigurationSerializer::WriteTableConfigFile(file, GetConfiguration()); },
        replacement);
}

void CmTableBank::SaveConfigurationWithCache(const SmTableBankCacheInformation& information) {
    if (!mWritable) return;
    const CmScopedPlainLock lock(mFileLock);
    // The display text is made from the settings in the snapshot, so that it agrees with the file
    // written here.
    WriteConfiguration(*this, MakeDisplayText(information.configuration), [&information](const CmFile& file) {
        ConfigurationSerializer::WriteTableConfigFileWithCache(file, information);
    });
}

void CmTableBank::SaveConfigurationOf(const CmTableBank& liveTable, const SmTableConfiguration& configuration) {
    // The file lies in the live table's folder, so its lock is the one that counts: the live
    // table's own saves write there too.
    const CmScopedPlainLock lock(liveTable.mFileLock);
    WriteConfiguration(liveTable, liveTable.GetDisplayText(), [&configuration](const CmFile& file) {
        ConfigurationSerializer::WriteTableConfigFile(file, configuration);
    });
}

// The caller must hold mFileLock of `place`. The folder comes from `place`, but the bank's display
// names come from this object; the two tables differ only in SaveConfigurationOf.
void CmTableBank::WriteConfiguration(const CmTableBank& place, const std::string& displayText,
                                     const BankConfigurationHelper::Writer& writer, SmReplacement replacement) {
    BeginChange();
    BankConfigurationHelper::WriteConfiguration(place.GetDirectory(), mBank->displayNames, displayText, *this, writer,
                                                replacement);
}

}  // namespace NmDatabase
