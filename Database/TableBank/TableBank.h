// The folder of one table: its stored settings, its column banks, its marker files, the bytes it uses and the time
// range of its records.
//
// A storage bank creates table banks and shares them with the table layer. While a table bank is registered, every
// change in its bytes or times reaches the bank's count and invalidates the bank's cache file. Setters change memory
// only; SaveConfiguration stores the result.
//
// Getters, setters, saves and the columns' reports are thread-safe. The caller serializes opening, closing, resetting,
// and adding or removing columns, and keeps other threads away from the column banks that these destroy.
// Failures throw NmError::CmError.
//
// Locks: a column reports an appended record with none of its own locks held. The table bank updates its record and the
// bank's atomic counter under mLock, which is never held during I/O. After releasing mLock it tells the bank's cache
// state, which normally costs one atomic load. Saves and marker operations hold mFileLock while they wait for the disk,
// so they delay neither reports nor other tables. The order is: the bank's lock, mFileLock, the cache state's lock,
// mLock, a column's lock.
#pragma once

#include <atomic>
#include <cstdint>
#include <map>
#include <memory>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "Database/Bank/ImColumnBankParent.h"
#include "Database/Bank/ImStorageBank.h"
#include "Database/Bank/SharedBankState.h"
#include "Database/ColumnBank/ColumnBank.h"
#include "Database/TableBank/FollowedFolder.h"
#include "Primitives/Lock/PlainLock.h"

namespace NmDatabase {

// Keys of the meta data under which a table keeps settings of its own. So they are stored, copied and cached with the
// table, and older versions can read its files. A client that erases all meta data does not reach them.
inline constexpr std::string_view OwnKeyPrefix = "table:";
inline constexpr char BankFolderKey[] = "table:bank";  // For a live table: the inode of its bank's folder.
inline constexpr char PruneKey[] = "table:prune";      // "false", or missing.
inline constexpr char MonitorKey[] = "table:monitor";  // "true", or missing.

class CmTableBank final : public ImColumnBankParent, private IFileSpace {
public:
    using CmTimeSlice = NmTimeStamp::CmTimeSlice;
    using CmTimeSpan = NmTimeStamp::CmTimeSpan;
    using CmTimeStamp = NmTimeStamp::CmTimeStamp;
    using CmMetaData = std::map<std::string, std::string>;

    // Creates a closed table bank that is not registered. Throws if the name fails CheckTableName. The folder has the
    // same name unless another one is given.
    CmTableBank(std::shared_ptr<SmSharedBankState> bank, std::string name, bool writable,
                const std::string& folder = {});
    CmTableBank(const CmTableBank&) = delete;
    CmTableBank& operator=(const CmTableBank&) = delete;

    // --- Identity ---

    const std::string& GetName() const { return mName; }
    NmFile::CmDirectory GetDirectory() const override { return mBank->directory + mFolderName; }
    std::string GetPath() const { return GetDirectory().GetPath(); }
    // A table of a read-only bank holds its folder while it is open; see FollowedFolder.h. In other banks, these do
    // nothing.
    void HoldFolder() {
        if (!mWritable) mFolder.Hold(GetDirectory());
    }
    void ReleaseFolder() { mFolder.Release(); }
    bool IsFolderDeleted() const { return mFolder.IsDeleted(); }
    std::uint64_t GetFolderInode() const { return mFolder.GetInode(); }
    NmFile::CmDirectory GetOpenDirectory() const override {
        const std::string path = mFolder.GetPath();
        return path.empty() ? GetDirectory() : NmFile::CmDirectory(path);
    }
    std::string GetParentPath() const { return mBank->directory.GetPath(); }
    NmFile::CmFile GetConfigFile() const;
    // These return null and an empty string after Detach. The pointer is also null once the bank is destroyed.
    ImStorageBank* GetStorageBank() const;
    std::string GetStorageId() const;
    // These return an event that names the bank, the table and its archive source. They do not post it.
    CmDatabaseEvent CreateColumnEvent(const std::string& columnName, SmEventId id, SmSeverity severity,
                                      const std::string& message) const;
    CmDatabaseEvent CreateEvent(SmEventId id, SmSeverity severity, const std::string& message) const {
        return CreateColumnEvent({}, id, severity, message);
    }

    // --- Opening and closing, in TableBankOpening.cpp. Opening an open table bank is an error. ---

    // Creates the folder and its configuration, durably. After a failure it tries to remove the folder again.
    void OpenNew(bool writable, const std::string& description, const std::string& group,
                 const std::string& deviceType);
    // These measure the folder and open its columns. The repair information may be null. The first takes the settings
    // from the argument, and the other two from "config.xml"; the last does not convert a password of format 1.1.
    OpenResult OpenExisting(bool writable, const SmTableBankCacheInformation& information, SmRepairInfo* repairInfo);
    OpenResult OpenExisting(bool writable, SmRepairInfo* repairInfo);
    void OpenExisting(bool writable, const std::string& password);
    // Opens a damaged folder without settings or columns, so that it can be moved away or deleted. The table bank may
    // be open already.
    OpenResult OpenDamaged(bool writable);
    // Opens the table from a cache file or a catalogue row without looking at the disk. The name is not used.
    void SetCacheInformation(SmTableBankCacheInformation information);
    // Opens a folder that was rewritten after ResetToTemporary. The caller saves the configuration.
    void ReopenWithPassword(password_selection_t selector, const std::string& encryptedPassword,
                            const std::string& password);
    // Destroys the column banks and closes the table bank. Files and counts do not change.
    void CloseColumnBanks();
    bool IsOpen() const;
    // Returns true if the last opening reported an unreadable configuration, or if the repair of a column has failed.
    bool IsDamaged() const;

    // For the storage bank: adds the table's bytes to the bank's count, and takes them out again.
    void Register();
    void Unregister();
    // Forgets the storage bank: the table bank becomes read-only and stops reporting to it.
    void Detach();
    bool IsWritable() const { return mWritable; }
    // Also sets the flag of every column bank.
    void SetWritable(bool writable);

    // --- Column banks. The table bank owns them. Names are compared ignoring case. ---

    std::vector<CmColumnBank*> GetColumnBanks() const;
    // Returns null if there is none.
    CmColumnBank* FindColumnBank(std::string_view name) const;
    CmColumnBank* CreateNewColumnBank(const std::string& name);
    // Opens a column folder that is not in the list yet.
    CmColumnBank* CreateColumnBank(const std::string& name);
    // Deletes the column's folder and releases its space. The object is handed to the caller, in `removed` if that is
    // not null, before the folder is deleted; it must not outlive the table bank. If the removal is not durable, a
    // power cut may bring a column without records back.
    void RemoveColumnBank(const std::string& name, std::unique_ptr<CmColumnBank>* removed = nullptr,
                          SmReplacement removal = SmReplacement::Durable);

    // --- Space and time. The time range is the union of the columns' ranges. ---

    CmSpaceAndTime GetSpaceAndTime() const;
    std::uint64_t GetUsedSpace() const { return GetSpaceAndTime().GetUsed(); }
    bool IsEmpty() const { return GetSpaceAndTime().IsEmpty(); }
    CmTimeSlice GetTimeRange() const { return GetSpaceAndTime().GetRange(); }
    CmTimeStamp GetBeginTime() const { return GetSpaceAndTime().GetBegin(); }
    CmTimeStamp GetEndTime() const { return GetSpaceAndTime().GetEnd(); }
    CmTimeSpan GetDataDuration() const { return GetSpaceAndTime().GetDuration(); }
    // Cuts the slice off the range, and then extends the range by those of the columns.
    void RemoveTimeSlice(const CmTimeSlice& slice);
    // For two tables whose folders were swapped: exchanges the bytes of their own files, and their time ranges if this
    // table has no columns. CmColumnBank::ExchangeState does the rest.
    void ExchangeState(CmTableBank& other);

    // --- Settings. A setter that returns a bool returns true if it changed something. ---

    SmTableConfiguration GetConfiguration() const;
    SmTableBankCacheInformation GetCacheInformation() const;
    std::string GetDescription() const { return Get(&SmTableSettings::description); }
    std::string GetGroup() const { return Get(&SmTableSettings::group); }
    std::string GetArchiveSource() const { return Get(&SmTableSettings::archiveSource); }
    bool HasNoArchiveSource() const;
    pre_buffer_mode_t GetPrebufferMode() const { return Get(&SmTableSettings::preBufferMode); }
    CmTimeSpan GetBufferedTimeToKeep() const { return Get(&SmTableSettings::bufferedTimeToKeep); }
    signing_algorithm_t GetSigningAlgorithm() const { return Get(&SmTableSettings::signingAlgorithm); }
    bool IsSigned() const { return GetSigningAlgorithm() != signing_algorithm_t::None; }
    encryption_algorithm_t GetEncryptionAlgorithm() const { return Get(&SmTableSettings::encryptionAlgorithm); }
    std::uint64_t GetSizeToEncrypt() const { return Get(&SmTableSettings::sizeToEncrypt); }
    // The result of ImStorageBank::AddPassword. It can be any number, not only an enumerator.
    password_selection_t GetPasswordSelector() const { return Get(&SmTableSettings::passwordSelection); }
    std::string GetEncryptedPassword() const { return Get(&SmTableConfiguration::encryptedPassword); }
    // The plain password, which the table never stores.
    std::string GetPassword() const;
    CmMetaData GetMetaData() const { return Get(&SmTableSettings::metaData); }
    // Returns an empty string if the key is missing.
    std::string GetMetaDataValue(const std::string& key) const;
    std::string GetBankFolderId() const { return std::to_string(mBank->folder.GetInode()); }
    // The folder's display name, such as "Front door (Site A) - 2021-05-01T12:00:00+02:00" for an archive.
    std::string GetDisplayText() const { return MakeDisplayText(GetConfiguration()); }

    bool SetDescription(const std::string& text) { return Set(&SmTableSettings::description, text); }
    bool SetGroup(const std::string& text) { return Set(&SmTableSettings::group, text); }
    bool SetArchiveSource(const std::string& name) { return Set(&SmTableSettings::archiveSource, name); }
    bool SetPrebufferMode(pre_buffer_mode_t mode) { return Set(&SmTableSettings::preBufferMode, mode); }
    bool SetBufferedTimeToKeep(CmTimeSpan time) { return Set(&SmTableSettings::bufferedTimeToKeep, time); }
    bool SetSigningAlgorithm(signing_algorithm_t algorithm) {
        return Set(&SmTableSettings::signingAlgorithm, algorithm);
    }
    bool SetMetaData(const CmMetaData& metaData) { return Set(&SmTableSettings::metaData, metaData); }
    // An empty value erases the key, and an empty key erases everything.
    bool SetMetaDataValue(const std::string& key, const std::string& value);
    void SetPassword(const std::string& password);
    void SetEncryption(password_selection_t selector, const std::string& encryptedPassword, const std::string& password,
                       encryption_algorithm_t algorithm, std::uint64_t sizeToEncrypt);
    void ClearEncryption() { SetEncryption({}, {}, {}, encryption_algorithm_t::Disabled, 0); }
    void ApplyConfiguration(SmTableConfiguration configuration);
    // Saves the configuration if it changed.
    bool ApplyConfigurationUpdate(const SmTableConfigurationUpdate& update);

    // These replace "config.xml", and do nothing if the table bank is read-only. The second also stores the columns'
    // sizes and times, which saves a later listing of the bank from opening them.
    void SaveConfiguration(SmReplacement replacement = SmReplacement::Durable);
    void SaveConfigurationWithCache() { SaveConfigurationWithCache(GetCacheInformation()); }
    // These two are for a split, which gives this table's folder to an archive. The first stores what the folder will
    // be. The second stores the live table's settings after it has got this table's folder; until ExchangeState, the
    // file counts as one of this table.
    void SaveConfigurationWithCache(const SmTableBankCacheInformation& information);
    void SaveConfigurationOf(const CmTableBank& liveTable, const SmTableConfiguration& configuration);

    // --- Markers and whole folders, in TableFolder.cpp. All changes are durable, except for a deletion. ---

    void MarkTemporary();
    bool IsTemporary() const;
    // Syncs the whole folder first.
    void UnmarkTemporary();
    // "repair.txt" holds the archive source, or the name if there is none. Removing a missing marker is an error.
    void MarkForRepair();
    void UnmarkRepair();
    static bool IsTemporaryFileName(std::string_view name);
    static bool IsRepairFileName(std::string_view name);

    // Closes the table bank and replaces its folder with one that holds only "temporary.txt".
    void ResetToTemporary();
    // These two work without a table bank and count no space. Call ImStorageBank::BeginChange first.
    // Creates the folders of a table and its columns, without files. Recovery deletes such a folder.
    static void CreateEmptyFolders(const SmTableBankCacheInformation& information,
                                   const NmFile::CmDirectory& bankDirectory);
    // Creates a table folder with its configuration and its empty columns.
    static void CreateTableFolder(const SmTableBankCacheInformation& information,
                                  const NmFile::CmDirectory& bankDirectory);
    // Marks the folder as temporary and deletes that marker last, so that a half-deleted table is never loaded. A power
    // cut can bring the marked folder back, and the next opening then deletes it.
    static void DeleteTableFolder(const NmFile::CmDirectory& directory);

    // --- ImColumnBankParent ---

    void GetTableEncryption(SmTableEncryptionRequest& request) const override;
    void BeginChange() override { mBank->BeginChange(); }
    void OnSpaceAllocated(std::uint64_t bytes) override { AllocateSpace(bytes); }
    void OnSpaceReleased(std::uint64_t bytes) override { ReleaseSpace(bytes); }
    void OnTimeSliceExtended(const CmTimeSlice& slice) override;
    void OnTimeSliceChanged() override;
    void ReportColumnEvent(const std::string& columnName, SmEventId id, SmSeverity severity,
                           const std::string& message) override;

private:
    struct SmListing;

    template <class T, class Owner>
    T Get(T Owner::*field) const {
        const NmThread::CmScopedPlainLock lock(mLock);
        return mConfiguration.*field;
    }
    template <class T>
    bool Set(T SmTableSettings::*field, const T& value) {
        const NmThread::CmScopedPlainLock lock(mLock);
        return std::exchange(mConfiguration.*field, value) != value;
    }
    // Applies a change to mRecord and passes it on to the bank.
    template <class Change>
    void ChangeRecord(const Change& change);

    void AllocateSpace(std::uint64_t bytes) override;
    void ReleaseSpace(std::uint64_t bytes) override;
    void ExtendByColumns(CmSpaceAndTime& record) const NM_REQUIRES(mLock);
    std::uint64_t GetOwnSpace() const;
    // Closes the table bank, releases its space and forgets its settings.
    void Reset(bool writable);
    // Destroys the column banks, and releases the table's space and time.
    void ReleaseEverything();
    void SetOpen();
    void CheckClosed() const;
    SmListing ListFolder() const;
    OpenResult OpenListed(bool writable, const SmListing& listing, const SmTableBankCacheInformation& information,
                          SmRepairInfo* repairInfo);
    void RestoreConfigFile();
    bool MatchColumns(const std::vector<SmColumnInformation>& columns);
    void CheckColumnIsNew(std::string_view name) const;
    CmColumnBank* AddColumn(std::unique_ptr<CmColumnBank> column);
    std::string MakeDisplayText(const SmTableConfiguration& configuration) const;
    // Writes into the folder of `place`, and counts the bytes here.
    void WriteConfiguration(const CmTableBank& place, const std::string& displayText,
                            const BankConfigurationHelper::Writer& writer,
                            SmReplacement replacement = SmReplacement::Durable) NM_REQUIRES(place.mFileLock);

    const std::shared_ptr<SmSharedBankState> mBank;
    const std::string mName, mFolderName;
    std::atomic<bool> mWritable;
    CmFollowedFolder mFolder;
    mutable NmThread::CmPlainLock mFileLock;

    mutable NmThread::CmPlainLock mLock;
    std::vector<std::unique_ptr<CmColumnBank>> mColumns NM_GUARDED_BY(mLock);
    SmTableConfiguration mConfiguration NM_GUARDED_BY(mLock);
    std::string mPassword NM_GUARDED_BY(mLock);
    CmSpaceAndTime mRecord NM_GUARDED_BY(mLock);
    // The table's share of the bank's count. It equals mRecord's bytes while the table is registered and not detached.
    std::uint64_t mCountedSpace NM_GUARDED_BY(mLock) = 0;
    bool mRegistered NM_GUARDED_BY(mLock) = false;
    bool mDetached NM_GUARDED_BY(mLock) = false;
    bool mOpen NM_GUARDED_BY(mLock) = false;
    bool mDamaged NM_GUARDED_BY(mLock) = false;
};

}  // namespace NmDatabase
