#include "Database/BankManager/BankManager.h"

#include <algorithm>

#include "Database/Bank/BankFiles.h"
#include "Database/Errors/DatabaseError.h"

using NmCommon::cistring_t;
using NmError::CmError;
using NmFile::CmDirectory;
using NmThread::CmScopedCriticalSectionLock;

namespace NmDatabase {
namespace {

auto HasAlternateId(const std::string& alternateId) {
    return [id = cistring_t(alternateId)](const ImStorageBank& bank) { return cistring_t(bank.GetName()) == id; };
}

}  // namespace

// --- Lookups ---

std::list<CmBankManager::BankEntry> CmBankManager::CopyBanks() const {
    const CmScopedCriticalSectionLock lock(mLock);
    return mBanks;
}

template <class Predicate>
std::shared_ptr<ImStorageBank> CmBankManager::FindBank(const Predicate& matches) const {
    const CmScopedCriticalSectionLock lock(mLock);
    for (const BankEntry& entry : mBanks)
        if (matches(*entry.bank)) return entry.bank;
    return nullptr;
}

CmDirectory CmBankManager::Locate(const CmDirectory& given) const {
    const std::string absolute = MakeAbsolutePath(given.GetPath());
    if (absolute == given.GetPath()) return given;
    const CmScopedCriticalSectionLock lock(mLock);
    const auto known = mRelativePaths.find(given);
    return known != mRelativePaths.end() ? known->second : CmDirectory(absolute);
}

std::string CmBankManager::LocateNewBank(const std::string& given) {
    const std::string absolute = MakeAbsolutePath(given);
    if (absolute == given) return given;
    const CmScopedCriticalSectionLock lock(mLock);
    mRelativePaths[given] = absolute;
    return absolute;
}

ImStorageBank* CmBankManager::FindBankByDirectory(const CmDirectory& directory) const {
    return FindBank([&](const ImStorageBank& bank) { return bank.IsAtDirectory(directory); }).get();
}

ImStorageBank& CmBankManager::FindExistingBank(const CmDirectory& directory) const {
    ImStorageBank* const bank = FindBankByDirectory(directory);
    if (bank == nullptr) NM_THROW(CmError, "Could not find bank '" + directory.GetPath() + "'");
    return *bank;
}

ImStorageBank* CmBankManager::FindBankByAlternateId(const std::string& alternateId) const {
    return FindBank(HasAlternateId(alternateId)).get();
}

std::vector<ImStorageBank*> CmBankManager::FindBanksByArchiveDestination(const CmDirectory& destination) const {
    std::vector<ImStorageBank*> banks;
    for (const BankEntry& entry : CopyBanks())
        if (entry.bank->GetArchiveLink().destination == destination) banks.push_back(entry.bank.get());
    return banks;
}

std::string CmBankManager::GetBankName(const CmDirectory& directory) const {
    const CmScopedCriticalSectionLock lock(mLock);
    const ImStorageBank* const bank = FindBankByDirectory(directory);
    return bank != nullptr ? bank->GetName() : std::string();
}

std::string CmBankManager::GetLocationByAlternateId(const std::string& alternateId) const {
    const std::shared_ptr<ImStorageBank> bank = FindBank(HasAlternateId(alternateId));
    return bank ? bank->GetPath() : std::string();
}

std::uint64_t CmBankManager::GetAvailableSpaceByAlternateId(const std::string& alternateId) const {
    const std::shared_ptr<ImStorageBank> bank = FindBank(HasAlternateId(alternateId));
    return bank ? bank->GetAvailableDiskSpace() : 0;
}

std::optional<SmArchiveLink> CmBankManager::GetBankArchiveLink(const ImStorageBank* bank) const {
    if (bank == nullptr) return std::nullopt;
    return bank->GetArchiveLink();
}

std::string CmBankManager::GetMasterPasswordOfBank(const ImStorageBank* bank) {
    return bank != nullptr ? bank->GetMasterPassword() : std::string();
}

bool CmBankManager::IsSameBankDirectory(const ImStorageBank* first, const ImStorageBank* second) {
    return first != nullptr && second != nullptr && first->IsAtDirectory(second->GetDirectory());
}

std::vector<std::string> CmBankManager::ListBankPaths() const {
    std::vector<std::string> paths;
    for (const BankEntry& entry : CopyBanks()) paths.push_back(entry.bank->GetPath());
    return paths;
}

std::vector<SmArchiveSchedule> CmBankManager::GetArchiveSchedules() const {
    std::vector<SmArchiveSchedule> schedules;
    for (const BankEntry& entry : CopyBanks())
        schedules.push_back(
            {entry.bank->GetDirectory(), entry.bank->GetArchiveSchedule(), entry.bank->GetNextArchiveTime()});
    return schedules;
}

CmBanksByVolume CmBankManager::GetBanksByVolume() const {
    CmBanksByVolume volumes;
    for (const BankEntry& entry : CopyBanks()) {
        const auto place = volumes.try_emplace(entry.volumeName, SmVolumeBanks{entry.bank->GetPath(), {}}).first;
        place->second.banks.push_back(entry.bank.get());
    }
    for (const SmVolume& volume : CmDatabaseStorage::GetFixedVolumes())
        volumes.try_emplace(volume.name, SmVolumeBanks{volume.rootPath, {}});
    return volumes;
}

// --- Adding ---

std::unique_ptr<ImStorageBank> CmBankManager::CreateStorageBank(std::shared_ptr<ImStorage> storage,
                                                                const CmDirectory& directory, const std::string& name,
                                                                SmDisplayNames displayNames, SmBankAccess access,
                                                                ImEventSink& events) {
    return std::make_unique<CmStorageBank>(std::move(storage), directory, name, displayNames, access, events);
}

void CmBankManager::VerifyDirectoryForAddBank(const CmDirectory& directory, const std::string& alternateId) const {
    const CmDirectoryLocation location(directory);
    const CmScopedCriticalSectionLock lock(mLock);
    VerifyLocation(directory, alternateId, location);
}

void CmBankManager::VerifyLocation(const CmDirectory& directory, const std::string& alternateId,
                                   const CmDirectoryLocation& location) const {
    // Stored locations are compared first, so that a dead disk is not accessed for every other bank. A match is then
    // confirmed on the disk, because inode numbers are reused.
    for (const BankEntry& entry : mBanks)
        if (entry.bank->IsAtDirectory(directory) ||
            (location.IsSameAs(entry.location) && location.IsSameAs(CmDirectoryLocation(entry.bank->GetDirectory()))))
            NM_THROW(CmError, "Bank '" + directory.GetPath() + "' has already been added!");
    if (IsAlternateIdInUse(alternateId)) NM_THROW(CmError, "Alternateid '" + alternateId + "' is already in use.");
    for (const BankEntry& entry : mBanks)
        if (entry.bank->OverlapsDirectory(directory) ||
            (location.Overlaps(entry.location) && location.Overlaps(CmDirectoryLocation(entry.bank->GetDirectory()))))
            NM_THROW(CmError,
                     "Cannot add a bank '" + directory.GetPath() + "' overlaps bank '" + entry.bank->GetPath() + "'!");
}

bool CmBankManager::VerifyDirectoryAsNewBank(const CmDirectory& directory, ImStorage& storage) const {
    const std::list<BankEntry> banks = CopyBanks();
    const CmScopedCriticalSectionLock lock(mProbeLock);
    try {
        if (!storage.IsAbsolutePath(directory) || storage.IsOccupiedByFile(directory)) return false;
        const bool existed = storage.DirectoryExists(directory);
        if (banks.empty()) return existed || storage.CanCreateDirectory(directory);

        // This comes first so that no folder is created inside a bank, where it would look like a table.
        const CmDirectoryLocation location(directory);
        for (const BankEntry& entry : banks) {
            const CmDirectoryLocation ofBank(entry.bank->GetDirectory());
            if (entry.bank->RefersToSameLocation(directory, nullptr) || location.IsSameAs(ofBank) ||
                location.Overlaps(ofBank))
                return false;
        }
        // If a network share is mounted twice, only a probe file shows that both mounts are the same directory.
        if (!existed) storage.CreateDirectory(directory, SmRecursion::Recursive);
        storage.TouchFile(directory, IdentityCheckFileName);
        const bool taken = std::any_of(banks.begin(), banks.end(), [&](const BankEntry& entry) {
            return entry.bank->RefersToSameLocation(directory, IdentityCheckFileName);
        });
        storage.DeleteFileIfExists(directory, IdentityCheckFileName);
        if (!existed) storage.RemoveDirectory(directory, SmRecursion::NotRecursive);
        return !taken;
    } catch (const CmError& cause) {
        NM_THROW(CmDatabaseError, "Error verifying directory as bank!", SmErrorKind::VerifyDirectoryAsBank, cause);
    }
}

CmBankManager::AddReservation CmBankManager::ReserveBankForAdd(const CmDirectory& directory,
                                                               const std::string& alternateId) {
    const CmDirectoryLocation location(directory);
    const CmScopedCriticalSectionLock lock(mLock);
    VerifyLocation(directory, alternateId, location);
    for (const SmPendingAddition& other : mPendingAdditions)
        if (other.directory == directory || other.alternateId == cistring_t(alternateId) ||
            other.location.IsSameAs(location))
            return {nullptr, directory};
    // If both were added, the outer bank would treat the inner one as one of its tables.
    for (const SmPendingAddition& other : mPendingAdditions)
        if (other.location.Overlaps(location))
            NM_THROW(CmError, "Cannot add a bank '" + directory.GetPath() + "' overlaps bank '" +
                                  other.directory.GetPath() + "'!");
    mPendingAdditions.push_back({directory, alternateId, location});
    return {this, directory};
}

CmBankManager::AddReservation::~AddReservation() {
    if (mManager == nullptr) return;
    const CmScopedCriticalSectionLock lock(mManager->mLock);
    mManager->EndAddition(mDirectory);
    const auto monitored = mManager->FindMonitored(mDirectory);
    if (monitored != mManager->mMonitored.end()) monitored->attemptEnded = true;
}

void CmBankManager::EndAddition(const CmDirectory& directory) {
    mPendingAdditions.remove_if([&](const SmPendingAddition& each) { return each.directory == directory; });
}

CmBankManager::BankEntry CmBankManager::MakeEntry(std::unique_ptr<ImStorageBank> bank, SmBankValue value) {
    const CmDirectory directory = bank->GetDirectory();
    return {std::move(bank), value, directory.GetVolumeName(), CmDirectoryLocation(directory)};
}

void CmBankManager::CommitBankAdd(AddReservation& reservation, std::unique_ptr<ImStorageBank> bank, SmBankValue value) {
    if (!reservation.IsReserved()) return;
    BankEntry entry = MakeEntry(std::move(bank), value);
    entry.isComplete = false;
    const CmScopedCriticalSectionLock lock(mLock);
    mBanks.push_back(std::move(entry));
    EndAddition(reservation.mDirectory);
    RemoveMonitoredBank(reservation.mDirectory, SmUnavailableBank::Remove);
    reservation.mManager = nullptr;
}

void CmBankManager::CompleteBankAdd(const ImStorageBank& bank) {
    const CmScopedCriticalSectionLock lock(mLock);
    for (BankEntry& entry : mBanks)
        if (entry.bank.get() == &bank) entry.isComplete = true;
}

void CmBankManager::AddBank(std::unique_ptr<ImStorageBank> bank, SmBankValue value) {
    BankEntry entry = MakeEntry(std::move(bank), value);
    const CmScopedCriticalSectionLock lock(mLock);
    mBanks.push_back(std::move(entry));
}

void CmBankManager::MakeDirectory(const CmDirectory& directory) const {
    const CmDirectoryLocation location(directory);
    for (const BankEntry& entry : CopyBanks())
        if (entry.bank->ContainsDirectory(directory) ||
            (location.IsBelow(entry.location) && location.IsBelow(CmDirectoryLocation(entry.bank->GetDirectory()))))
            NM_THROW(CmError, "Cannot create directory '" + directory.GetPath() + "' within an existing bank '" +
                                  entry.bank->GetPath() + "'!");
    CmDatabaseStorage::CreateDirectory(directory, SmRecursion::Recursive);
}

// --- Removing ---

CmBankManager::RemoveReservation CmBankManager::ReserveBankForRemove(const CmDirectory& directory,
                                                                     SmUnavailableBank unavailable) {
    const CmScopedCriticalSectionLock lock(mLock);
    if (RemoveMonitoredBank(directory, unavailable)) return {*this, nullptr};
    const auto entry = std::find_if(mBanks.begin(), mBanks.end(),
                                    [&](const BankEntry& each) { return each.bank->IsAtDirectory(directory); });
    if (entry == mBanks.end())
        NM_THROW(NmError::CmIntegrityError, "Could not remove bank. It has not been added!",
                 NmError::CmIntegrityErrorCode::OutOfRange);
    mRemovedBanks.splice(mRemovedBanks.end(), mBanks, entry);
    return {*this, entry->bank.get()};
}

CmBankManager::RemoveReservation::~RemoveReservation() {
    if (mBank == nullptr) return;
    const CmScopedCriticalSectionLock lock(mManager.mLock);
    std::list<BankEntry>& removed = mManager.mRemovedBanks;
    const auto entry = std::find_if(removed.begin(), removed.end(),
                                    [this](const BankEntry& each) { return each.bank.get() == mBank; });
    if (entry != removed.end()) mManager.mBanks.splice(mManager.mBanks.end(), removed, entry);
}

void CmBankManager::DeleteAllBanks() {
    const CmScopedCriticalSectionLock lock(mLock);
    mBanks.clear();
    mRemovedBanks.clear();
}

// --- Configuration updates ---

void CmBankManager::ApplyConfiguration(const SmBankConfigurationUpdate& update, SmMissingBank missing) {
    const CmDirectory directory(update.path);
    ImStorageBank* bank = nullptr;
    SmBankConfigurationUpdate merged;
    {
        // The lock keeps a bank from being added between the look-up and the storing of its update.
        const CmScopedCriticalSectionLock lock(mLock);
        bank = FindBankByDirectory(directory);
        if (bank == nullptr && missing == SmMissingBank::Refuse)
            NM_THROW(CmError, "Specified bank '" + directory.GetPath() + "' does not exist!");
        if (bank == nullptr) return StorePendingConfiguration(directory, update);
        merged = TakePendingConfiguration(directory);
    }
    update.MergeInto(merged);
    bank->ApplyConfiguration(merged);
}

void CmBankManager::StorePendingConfiguration(const CmDirectory& directory, const SmBankConfigurationUpdate& update) {
    const CmScopedCriticalSectionLock lock(mLock);
    update.MergeInto(mPendingConfigurations[directory]);
}

SmBankConfigurationUpdate CmBankManager::TakePendingConfiguration(const CmDirectory& directory) {
    auto node = mPendingConfigurations.extract(directory);
    return node ? std::move(node.mapped()) : SmBankConfigurationUpdate();
}

void CmBankManager::ApplyPendingConfiguration(ImStorageBank& bank) {
    const CmScopedCriticalSectionLock lock(mLock);
    SmBankConfigurationUpdate update;
    if (TakePendingConfiguration(bank.GetDirectory()).MergeInto(update)) bank.ApplyConfiguration(update);
}

}  // namespace NmDatabase
