#include "Database/Engine/TableChanges.h"

#include <algorithm>
#include <iterator>

#include "Database/Bank/BankFiles.h"
#include "Database/Bank/ConfigurationSerializer.h"
#include "Primitives/Thread/Deadline.h"

using NmError::CmError;
using NmFile::CmDirectory;
using NmThread::CmScopedCriticalSectionLock;
using NmTimeStamp::CmTimeStamp;

namespace NmDatabase {
namespace {

// A split holds a table's name for seconds at most, but an archiving or an import can hold it for hours.
constexpr auto LongestSplit = NmTimeStamp::CmTimeSpan::FromSeconds(10);

SmTableEncryption MakeEncryption(const SmEncryptionRequest& request) {
    if (request.password.empty()) return {};
    return {request.algorithm, request.sizeToEncrypt, AdjustPasswordToKeyLength(request.password, request.algorithm)};
}

bool IsStored(const CmTableBank& tableBank, const SmTableConfiguration& configuration) {
    bool stored = false;
    Attempt([&] {
        stored = ConfigurationSerializer::ReadTableConfigFile(tableBank.GetConfigFile(), nullptr).configuration ==
                 configuration;
    });
    return stored;
}

}  // namespace

void CheckNewTableName(const std::string& name) {
    // A folder's name may have 255 bytes. Archives append "_ARCHIVE_" or "_LOCAL_", a time and possibly a number.
    constexpr std::size_t longest = 220;
    if (name.size() > longest)
        NM_THROW(CmTableError,
                 "The table name '" + name + "' is too long. It may have up to " + std::to_string(longest) +
                     " bytes, because the names of its archives are longer.",
                 CmTableError::Open);
    CheckTableName(name);
}

std::string AdjustPasswordToKeyLength(std::string password, encryption_algorithm_t algorithm) {
    constexpr char replacementForZero = 1;
    const bool aes = algorithm == encryption_algorithm_t::Aes;
    const std::size_t length = aes ? 32 : 8;
    if (password.empty() || (aes && (password.size() == 16 || password.size() == 24))) return password;
    for (std::size_t i = length; i < password.size(); ++i) {
        char& folded = password[i % length];
        folded = static_cast<char>(folded ^ password[i]);
        if (folded == 0) folded = replacementForZero;
    }
    const char padding = password.front();
    password.resize(length, padding);
    return password;
}

password_selection_t GetPasswordSelection(ImStorageBank& bank, const std::string& password) {
    return password.empty() ? password_selection_t::Undefined : password_selection_t{bank.AddPassword(password)};
}

// Records are written with the settings in memory and read with the stored ones, so after a failure the two must agree.
void CmTableChanges::ChangeSettings(CmTable& table, SmRowUpdate rowUpdate, const std::function<void()>& change) {
    EnsureWritable(CmTableLifeCycle::GetBankOfTable(table));
    const CmScopedCriticalSectionLock lock(table.GetLock());
    CmTableBank& tableBank = *table.GetTableBank();
    const auto remember = [&tableBank] {
        return [&tableBank, configuration = tableBank.GetConfiguration(), password = tableBank.GetPassword()] {
            tableBank.ApplyConfiguration(configuration);
            tableBank.SetPassword(password);
        };
    };
    const auto restoreOld = remember();
    try {
        change();
        if (rowUpdate == SmRowUpdate::No) return table.SaveConfiguration();
        mLifeCycle.ChangeTable(table, RecoveryAction::RestoreConfiguration, [&] { table.SaveConfiguration(); });
    } catch (const CmError&) {
        const SmTableConfiguration wanted = tableBank.GetConfiguration();
        const auto restoreNew = remember();
        restoreOld();
        if (!Attempt([&] { table.SaveConfiguration(); }) && IsStored(tableBank, wanted)) restoreNew();
        if (rowUpdate == SmRowUpdate::Yes) Attempt([&] { mLifeCycle.SettleRow(table); });
        throw;
    }
}

// --- Encryption, signing and meta data ---

std::string CmTableChanges::EncryptTable(const std::string& name, const SmEncryptionRequest& request) {
    TableReservationsScope scope(mContext.reservations);
    mContext.WaitAndReserve(scope, name);
    return EncryptTableInternal(name, request, SmRowUpdate::Yes);
}

std::string CmTableChanges::EncryptTableInternal(const std::string& name, const SmEncryptionRequest& request,
                                                 SmRowUpdate rowUpdate) {
    mContext.CheckTableReserved(name);
    return WrapErrors<CmTableError>(NM_LOCATION, "Error encrypting table '" + name + "'!", CmTableError::Encrypt, [&] {
        const CmTablePtr table = mContext.tables.FindExistingTable(name);
        table->ThrowIfNotActive();
        const SmTableEncryption encryption = MakeEncryption(request);
        if (!table->EncryptionDiffers(encryption)) return std::string();

        return mSplitter.SplitAndChange(name, SmContinuity::ContinueSequences, [&] {
            const password_selection_t selector =
                GetPasswordSelection(CmTableLifeCycle::GetBankOfTable(*table), encryption.password);
            ChangeSettings(*table, rowUpdate, [&] { table->SetEncryption(selector, {}, encryption); });
        });
    });
}

void CmTableChanges::SignTable(const std::string& name, SmSignTable signing) {
    WrapErrors<CmTableError>(NM_LOCATION, "Error signing table '" + name + "'!", CmTableError::Sign, [&] {
        TableReservationsScope scope(mContext.reservations);
        mContext.WaitAndReserve(scope, name);
        const CmTablePtr table = mContext.tables.FindExistingTable(name);
        table->ThrowIfNotActive();
        const bool enable = signing == SmSignTable::Yes;
        if (table->GetSigningAlgorithm() == (enable ? signing_algorithm_t::Sha2 : signing_algorithm_t::None)) return;

        mSplitter.SplitAndChange(name, SmContinuity::ContinueSequences, [&] {
            // Players do not mind, but a recorder would go on without signatures, so EnableSigning refuses that.
            if (enable && !table->HasWriteCursor()) mLifeCycle.CreateMissingColumns(*table, {SignatureColumnName});
            ChangeSettings(*table, SmRowUpdate::Yes,
                           [&] { enable ? table->EnableSigning() : table->DisableSigning(); });
        });
    });
}

void CmTableChanges::SetMetaDataOfTable(CmTable& table, const std::string& key, const std::string& value) {
    // An empty key with an empty value erases all entries. With any other value it is a mistake.
    if (key.empty() && !value.empty()) NM_THROW(CmError, "The key of a table's meta data must not be empty.");
    TableReservationsScope scope(mContext.reservations);
    mContext.WaitAndReserve(scope, table.GetName());
    table.ThrowIfNotActive();
    if (key.empty() ? table.GetTableBank()->GetMetaData().empty() : table.GetMetaDataValue(key) == value) return;
    ChangeSettings(table, SmRowUpdate::Yes, [&] { table.SetMetaDataValue(key, value); });
}

// --- Moving ---

void CmTableChanges::MoveTableToOtherBankInternal(const std::string& name, const CmDirectory& target,
                                                  const std::optional<SmMoveSettings>& settings) {
    const std::string message = "Error moving table '" + name + "' to bank '" + target.GetPath() + "'!";
    WrapErrors<CmTableError>(NM_LOCATION, message, CmTableError::Move, [&] {
        TableReservationsScope scope(mContext.reservations);
        scope.ReserveTable(name, SmWait::Yes,
                           [end = NmThread::CmDeadline::After(LongestSplit)] { return end.IsOver(); });
        const CmTablePtr table = mContext.tables.FindExistingTable(name);
        table->ThrowIfNotActive();
        if (!table->IsLiveTable()) NM_THROW(CmDatabaseError, "MoveTableToOtherBank: " + name + " is not a live table");
        // Cameras are often moved because their disk does not answer. Storing the settings again waits for that
        // disk before the target bank's lock is taken, so that other requests for the target continue.
        Attempt([&] { ChangeSettings(*table, SmRowUpdate::Yes, [] {}); });
        const CmScopedCriticalSectionLock bankWriteLock(mContext.bankWriteLocks.Get(target));
        ImStorageBank& targetBank = mContext.banks.FindExistingBank(target);
        if (&targetBank == &CmTableLifeCycle::GetBankOfTable(*table)) return;

        std::unique_ptr<CmTable> moved;
        try {
            mSplitter.SplitAndChange(name, SmContinuity::EndSequences, [&] {
                CmTableLifeCycle::CheckDeletable(*table);
                CreateMovedTable(*table, targetBank, settings, moved);
                // The old table is deleted next, so it must not receive another record.
                table->ReleaseAndDeactivate();
            });
            mLifeCycle.ReplaceTable(*table, std::move(moved));
        } catch (const CmError&) {
            if (moved) {
                mLifeCycle.DiscardNewTable(*moved);
                if (!table->IsActive()) mLifeCycle.ReloadTable(*table);
            }
            throw;
        }
    });
}

void CmTableChanges::CreateMovedTable(CmTable& table, ImStorageBank& target,
                                      const std::optional<SmMoveSettings>& settings, std::unique_ptr<CmTable>& moved) {
    const bool sign = settings ? settings->signing == SmSignTable::Yes : table.GetTableBank()->IsSigned();
    SmTableEncryption encryption = settings ? MakeEncryption(settings->encryption) : table.GetEncryption();
    if (encryption.algorithm == encryption_algorithm_t::Disabled) encryption = {};

    SmTableBankCacheInformation information = table.GetTableBank()->GetCacheInformation();
    SmTableConfiguration& configuration = information.configuration;
    configuration.passwordSelection = GetPasswordSelection(target, encryption.password);
    configuration.encryptedPassword.clear();
    configuration.encryptionAlgorithm = encryption.algorithm;
    configuration.sizeToEncrypt = encryption.sizeToEncrypt;
    configuration.signingAlgorithm = sign ? signing_algorithm_t::Sha2 : signing_algorithm_t::None;
    if (sign && table.GetTableBank()->FindColumnBank(SignatureColumnName) == nullptr)
        information.columns.push_back({.name = SignatureColumnName});

    moved = mLifeCycle.CreateTableFromSettings(target, information);
    {
        const CmScopedTableOpen open(*moved);
        moved->Initialize(information, configuration.passwordSelection, {},
                          sign ? SmSigning::Enabled : SmSigning::Disabled, encryption);
    }
    mLifeCycle.UpdateTableDatabase(*moved, RecoveryAction::None);
}

// --- Handing tables to another live table ---

void CmTableChanges::MakeTableArchiveOfOtherTable(const std::string& name, const std::string& liveName) {
    const CmTablePtr table = mContext.tables.FindTable(name);
    const bool isCamera = table && table->IsLiveTable();
    // A bank may leave or return meanwhile.
    std::vector<std::string> lateBanks = mContext.ListLateBanks();
    (void)HandOver(name, liveName, {});
    std::ranges::copy(mContext.ListLateBanks(), std::back_inserter(lateBanks));
    if (isCamera) mContext.stickers.NoteDeletedCamera(name, liveName, lateBanks);
    mContext.stickerStore.SaveStickers();  // Some may have passed on to the other live table.
}

std::string CmTableChanges::FollowCamera(const CmTable& table, const std::string& liveName, CmTimeStamp place) {
    return HandOver(table.GetName(), liveName, place, &table);
}

std::string CmTableChanges::HandOver(const std::string& name, const std::string& liveName,
                                     std::optional<CmTimeStamp> followed, const CmTable* follower) {
    const std::string message = "Error make table '" + name + "' an archive of '" + liveName + "'!";
    return WrapErrors<CmDatabaseError>(NM_LOCATION, message, SmErrorKind::MakeTableAnArchive, [&] {
        TableReservationsScope scope(mContext.reservations);
        const bool isCamera = mContext.tables.FindExistingTable(name)->IsLiveTable();
        CmNameSet archives;
        std::vector<NmFile::CmDirectory> repairs;
        {
            // Without this lock, an archive could reach another bank, and get another name, before it is reserved.
            const CmScopedCriticalSectionLock lock(mContext.mainLock);
            // Those that have only buffered records are not in the first list.
            if (!followed)
                for (const auto& list :
                     {mContext.archiveMap.GetArchivesOfTable(name), mContext.archiveMap.GetBufferedArchives(name)})
                    archives.insert(list.begin(), list.end());
            if (liveName.empty() || NmCommon::EqualsNoCase(liveName, name) || archives.contains(liveName))
                NM_THROW(CmError, "A table cannot be an archive of itself or of a table without a name.");
            // Nobody would find the recordings of an archive's archives.
            const CmTablePtr live = mContext.tables.FindTable(liveName);
            if (live && !live->IsLiveTable()) NM_THROW(CmError, "Table '" + liveName + "' is not a live table.");
            // What was away follows its camera whatever that is called.
            if (!live && !followed) CheckNewTableName(liveName);
            const auto reserve = [&](const std::string& each) {
                scope.ReserveTable(each);
                const CmTablePtr table = mContext.tables.FindExistingTable(each);
                table->ThrowIfNotActive();
                EnsureWritable(CmTableLifeCycle::GetBankOfTable(*table));
                if (!followed) mLifeCycle.CheckHasFollowed(*table);
            };
            reserve(name);
            // A bank that has returned at the same time may have brought the table of another camera.
            if (follower != nullptr && mContext.tables.FindExistingTable(name).get() != follower)
                NM_THROW(CmError, "Table '" + name + "' has been replaced.");
            for (const std::string& each : archives) {
                reserve(each);
                if (!NmCommon::EqualsNoCase(mContext.tables.FindExistingTable(each)->GetArchiveSource(), name))
                    NM_THROW(CmError, "Table '" + each + "' has just been handed to another camera.");
            }
            if (!followed) repairs = mContext.waitingTables.FindRepairs(name);
            std::erase_if(repairs, [&](const auto& folder) { return mContext.FollowsLater(folder.GetParentPath()); });
            // An archive in another bank can have the same name.
            CmNameSet reserved = archives;
            for (const NmFile::CmDirectory& folder : repairs)
                if (reserved.insert(folder.GetName()).second) scope.ReserveTable(folder.GetName());
        }
        mSplitter.CorrectPlace(*mContext.tables.FindExistingTable(name));
        // The streams of one camera are often recorded into two tables from the same moment on.
        SmPlaces places{mContext.GetPlacesOfArchives(liveName, nullptr), {}};
        if (const CmTablePtr live = mContext.tables.FindTable(liveName)) places.taken.insert(live->GetRecordingPlace());
        // If the server is killed before all have changed, the stickers still have to lock those that have.
        if (!repairs.empty()) mContext.stickers.InheritStickers(liveName, name, AllTime);
        for (const std::string& each : archives) PassOnStickers(*mContext.tables.FindExistingTable(each), liveName);
        mContext.stickerStore.SaveStickers();
        // Earlier changes concern other recordings of that name, and may still wait for a repair in this bank.
        const CmTimeStamp place = followed.value_or(mContext.archiveMap.GetHighestPlace());
        for (const NmFile::CmDirectory& folder : repairs)
            mLifeCycle.ChangeLiveTableOfRepair(folder, name, liveName, place);
        // One is open at a time, because a camera can have more archives than the process has descriptors.
        const auto change = [&](const std::string& each) {
            ChangeLiveTable(CmTableLease(mContext.tables, each).Get(), liveName, places, place);
        };
        std::ranges::for_each(archives, change);
        // This ends the recording. It comes last, because a camera can have so many archives that they take a while.
        const std::string archive = SplitToFreeName(name);
        if (!archive.empty()) scope.ReserveTable(archive);
        PassOnStickers(*mContext.tables.FindExistingTable(archive.empty() ? name : archive), liveName);
        mContext.stickerStore.SaveStickers();
        if (!archive.empty()) change(archive);

        const CmTableLease table(mContext.tables, name);
        if (isCamera) LeaveSettingsTo(liveName, table.Get());
        {
            const CmScopedCriticalSectionLock tableLock(table->GetLock());
            if (!table->IsEmptyOfRecords(SmEmptyTest::CommittedRecords) || mContext.archiveMap.IsLocked(*table)) {
                table->RefreshColumnRecordCache();
                ChangeLiveTable(table.Get(), liveName, places, place);
                return name;
            }
            CmTableLifeCycle::CheckDeletable(*table);
            table->ReleaseAndDeactivate();  // It must not receive a record before it is deleted.
        }
        mContext.archiveMap.ForgetArchiveTable({name, table->GetArchiveSource()});
        mContext.NoteFormerTable(name, mContext.tables.RemoveTable(name));
        mLifeCycle.DeleteUnregisteredTable(*table);
        return archive;
    });
}

// What is left is an empty table, which is deleted. So another camera can get the name, and nobody adds records to an
// archive, where they would not be found.
std::string CmTableChanges::SplitToFreeName(const std::string& name) {
    const CmTablePtr table = mContext.tables.FindExistingTable(name);
    if (!table->IsLiveTable()) return {};
    return mSplitter.SplitAndChange(name, SmContinuity::EndSequences, [&] { table->DeactivateWriter(); });
}

// The camera may be recorded under its new name next, and must not be in the clear from then on. If no archive has its
// encryption, the next start would not know it, so there has to be a table that keeps it.
void CmTableChanges::LeaveSettingsTo(const std::string& liveName, const CmTablePtr& table) {
    const auto isEncrypted = [](const CmTable& each) { return !each.GetEncryption().password.empty(); };
    const CmTablePtr own = mContext.FindFormerTable(liveName);
    if (own && (isEncrypted(*own) || !isEncrypted(*table))) return;
    mContext.NoteFormerTable(liveName, table);
    // Whoever has reserved the name creates the table now.
    TableReservationsScope scope(mContext.reservations);
    if (isEncrypted(*table) && !mContext.tables.HasTable(liveName) && scope.TryReserveTable(liveName))
        mContext.tables.CloseTable(mLifeCycle.CreateOrOpenTable(
            {.name = liveName, .bankDirectory = table->GetParentPath(), .columns = SmColumnSet::Standard}));
}

void CmTableChanges::PassOnStickers(const CmTable& table, const std::string& liveName) {
    const std::string source = table.GetArchiveSource();
    mContext.stickers.InheritStickers(liveName, source.empty() ? table.GetName() : source, table.GetStoredTimeSlice());
}

void CmTableChanges::ChangeLiveTable(const CmTablePtr& table, const std::string& liveName, SmPlaces& places,
                                     CmTimeStamp followed) {
    const std::string previous = table->GetArchiveSource();
    if (NmCommon::EqualsNoCase(previous, liveName)) return;
    PassOnStickers(*table, liveName);  // A client may have created others meanwhile.
    const auto list = [&] {
        // The column banks also count records that are only buffered.
        if (table->IsKeptOpen())
            mContext.archiveMap.AddArchiveTable(liveName, table);
        else
            mContext.archiveMap.AddArchiveTableFromColumnBanks(liveName, table);
        mContext.archiveMap.ForgetArchiveTable({table->GetName(), previous});
    };
    try {
        ChangeSettings(*table, SmRowUpdate::Yes, [&] {
            const auto [place, isNew] = places.changed.try_emplace(table->GetRecordingPlace());
            if (isNew) places.taken.insert(place->second = FindFreePlace(place->first, places.taken));
            table->SetRecordingPlace(place->second);
            table->GetTableBank()->SetArchiveSource(liveName);
            table->SetMetaDataValue(FollowedChangeKey, std::to_string(followed.GetTicks()));
        });
    } catch (const CmError&) {
        // A disk that fails may have stored the new name nevertheless.
        if (NmCommon::EqualsNoCase(table->GetArchiveSource(), liveName)) list();
        throw;
    }
    list();
}

}  // namespace NmDatabase
