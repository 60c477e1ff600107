/*
 * Keeps one record per bank directory and moves it through its states. WantBank marks a directory
 * as Unavailable, BeginOpening claims it with a CmOpening, PutIntoUse stores the loaded bank, and
 * CompleteArrival ends the arrival; BeginRemoval and EndRemoval lead back to Unavailable or
 * Absent. Records outlast their banks, so pending settings and the count of absences survive a
 * removal. mLock guards the records, and some methods call others that take it again, so it must
 * be re-entrant. CopyBanks gives the longer queries a snapshot that they can work through without
 * the lock.
 */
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

// The predicate owns its converted copy of the id, so it does not depend on the caller's string.
auto HasAlternateId(const std::string& alternateId) {
    return [id = cistring_t(alternateId)](const ImStorageBank& bank) { return cistring_t(bank.GetName()) == id; };
}

}  // namespace

// --- Records ---

// The stored locations are compared first, so that a dead disk is not accessed for every other bank. A match is then
// confirmed on the disk, because inode numbers are reused.
bool CmBankManager::SmRecord::IsAt(const CmDirectory& other, const CmDirectoryLocation& place) const {
    // The location must have been set, which BeginOpening does. Records that were merely wanted or
    // noted may have none, so callers filter by state before they ask.
    return directory == other || (place.IsSameAs(*location) && place.IsSameAs(CmDirectoryLocation(directory)));
}

// Both directions count: a bank may neither lie inside another nor enclose it. As in IsAt, the
// stored location is asked before the disk is.
bool CmBankManager::SmRecord::Overlaps(const CmDirectory& other, const CmDirectoryLocation& place) const {
    return directory.IsSubdirectoryOf(other) || other.IsSubdirectoryOf(directory) ||
           (place.Overlaps(*location) && place.Overlaps(CmDirectoryLocation(directory)));
}

// The caller must hold mLock, and the pointer is only good for as long as the record exists. Null
// means that nothing was ever recorded for the directory.
const CmBankManager::SmRecord* CmBankManager::FindRecord(const CmDirectory& directory) const {
    for (const SmRecord& record : mRecords)
        if (record.directory == directory) return &record;
    return nullptr;
}

// Adds a record if there is none, so that each directory has one at most. The caller must hold
// mLock. An opening keeps a pointer to its record while others are appended here, so mRecords must
// not move its elements.
CmBankManager::SmRecord& CmBankManager::GetRecord(const CmDirectory& directory) {
    for (SmRecord& record : mRecords)
        if (record.directory == directory) return record;
    return mRecords.emplace_back(SmRecord{.directory = directory});
}

// The copies share ownership of the banks, so a bank stays alive while the caller works on it
// without the lock. Changes to a copy do not reach mRecords.
std::list<CmBankManager::SmRecord> CmBankManager::CopyBanks() const {
    std::list<SmRecord> banks;
    const CmScopedCriticalSectionLock lock(mLock);
    std::copy_if(mRecords.begin(), mRecords.end(), std::back_inserter(banks),
                 [](const SmRecord& record) { return record.IsInUse(); });
    return banks;
}

// The predicate runs under mLock. Banks that are still arriving are found too, while a bank that
// is leaving is not.
template <class Predicate>
std::shared_ptr<ImStorageBank> CmBankManager::FindBank(const Predicate& matches) const {
    const CmScopedCriticalSectionLock lock(mLock);
    for (const SmRecord& record : mRecords)
        if (record.IsInUse() && matches(*record.bank)) return record.bank;
    return nullptr;
}

// --- Look-ups ---

CmDirectory CmBankManager::Locate(const CmDirectory& given) const {
    // A relative path leads to the directory that LocateNewBank recorded for it, even if
    // MakeAbsolutePath would give another result by now. Without such a record, the newly made
    // absolute path is used.
    const std::string absolute = MakeAbsolutePath(given.GetPath());
    if (absolute == given.GetPath()) return given;
    const CmScopedCriticalSectionLock lock(mLock);
    for (const SmRecord& record : mRecords)
        if (!record.givenPath.empty() && CmDirectory(record.givenPath) == given) return record.directory;
    return absolute;
}

// The plain pointer outlives the shared one that is dropped here: the record owns the bank, and
// after a removal mRemovedBanks keeps it until Clear.
ImStorageBank* CmBankManager::FindBankByDirectory(const CmDirectory& directory) const {
    return FindBank([&](const ImStorageBank& bank) { return bank.IsAtDirectory(directory); }).get();
}

ImStorageBank& CmBankManager::FindExistingBank(const CmDirectory& directory) const {
    ImStorageBank* const bank = FindBankByDirectory(directory);
    if (bank == nullptr) NM_THROW(CmError, "Could not find bank '" + directory.GetPath() + "'");
    return *bank;
}

std::vector<ImStorageBank*> CmBankManager::FindBanksByArchiveDestination(const CmDirectory& destination) const {
    std::vector<ImStorageBank*> banks;
    for (const SmRecord& record : CopyBanks())
        if (record.bank->GetArchiveLink().destination == destination) banks.push_back(record.bank.get());
    return banks;
}

bool CmBankManager::IsAlternateIdInUse(const std::string& alternateId) const {
    return FindBank(HasAlternateId(alternateId)) != nullptr;
}

std::string CmBankManager::GetBankName(const CmDirectory& directory) const {
    const ImStorageBank* const bank = FindBankByDirectory(directory);
    return bank != nullptr ? bank->GetName() : std::string();
}

std::string CmBankManager::GetLocationByAlternateId(const std::string& alternateId) const {
    const std::shared_ptr<ImStorageBank> bank = FindBank(HasAlternateId(alternateId));
    return bank ? bank->GetPath() : std::string();
}

// An unknown id gives 0, the same as a full disk, so the caller cannot tell the two apart.
std::uint64_t CmBankManager::GetAvailableSpaceByAlternateId(const std::string& alternateId) const {
    const std::shared_ptr<ImStorageBank> bank = FindBank(HasAlternateId(alternateId));
    return bank ? bank->GetAvailableDiskSpace() : 0;
}

std::vector<std::string> CmBankManager::ListBankPaths() const {
    std::vector<std::string> paths;
    for (const SmRecord& record : CopyBanks()) paths.push_back(record.bank->GetPath());
    return paths;
}

std::vector<SmArchiveSchedule> CmBankManager::GetArchiveSchedules() const {
    std::vector<SmArchiveSchedule> schedules;
    for (const SmRecord& record : CopyBanks())
        schedules.push_back(
            {record.bank->GetDirectory(), record.bank->GetArchiveSchedule(), record.bank->GetNextArchiveTime()});
    return schedules;
}

// The volume name is the one that PutIntoUse stored, so this query does not ask the disk for it.
std::vector<SmBankDiskSpace> CmBankManager::GetBanks() const {
    std::vector<SmBankDiskSpace> banks;
    for (const SmRecord& record : CopyBanks()) banks.push_back({record.bank.get(), record.volumeName});
    return banks;
}

CmBanksByVolume CmBankManager::GetBanksByVolume() const {
    CmBanksByVolume volumes;
    for (const SmRecord& record : CopyBanks()) {
        // The first bank on a volume supplies the path, and later ones only join the list. A
        // single silent bank marks the whole volume as silent.
        SmVolumeBanks& volume =
            volumes.try_emplace(record.volumeName, SmVolumeBanks{record.bank->GetPath(), {}}).first->second;
        volume.banks.push_back(record.bank.get());
        volume.isSilent |= record.isSilent;
    }
    // Fixed volumes without a bank are added with an empty list. For the others, the root replaces
    // a bank's path below it: with the root "D:\", the path "D:\data\bank" becomes "D:\". A path
    // that is not below this root is kept.
    for (const SmVolume& volume : CmDatabaseStorage::GetFixedVolumes()) {
        std::string& path = volumes.try_emplace(volume.name, SmVolumeBanks{volume.rootPath, {}}).first->second.path;
        if (CmDirectory(path).IsSubdirectoryOf(volume.rootPath)) path = volume.rootPath;
    }
    return volumes;
}

// Returns false for a place that cannot be used, whereas a failing check throws a CmDatabaseError
// of the kind VerifyDirectoryAsBank. The banks are copied before mProbeLock is taken, so the two
// locks are never held together here. mProbeLock keeps two checks from creating and deleting the
// same probe file at once.
bool CmBankManager::VerifyDirectoryAsNewBank(const CmDirectory& directory, ImStorage& storage) const {
    const std::list<SmRecord> banks = CopyBanks();
    const CmScopedCriticalSectionLock lock(mProbeLock);
    try {
        if (!storage.IsAbsolutePath(directory) || storage.IsOccupiedByFile(directory)) return false;
        const bool existed = storage.DirectoryExists(directory);
        // Without other banks there is nothing to collide with, so neither a folder nor a probe
        // file is created.
        if (banks.empty()) return existed || storage.CanCreateDirectory(directory);

        // This comes first so that no folder is created inside a bank, where it would look like a table.
        const CmDirectoryLocation location(directory);
        for (const SmRecord& record : banks)
            if (record.IsAt(directory, location) || record.Overlaps(directory, location)) return false;
        // If a network share is mounted twice, only a probe file shows that both mounts are the same directory.
        if (!existed) storage.CreateDirectory(directory, SmRecursion::Recursive);
        storage.TouchFile(directory, IdentityCheckFileName);
        // Each bank looks for the probe file through its own path. Silent banks are left out, so
        // the probe does not wait for them.
        const bool taken = std::any_of(banks.begin(), banks.end(), [&](const SmRecord& record) {
            return !record.isSilent && record.bank->RefersToSameLocation(directory, IdentityCheckFileName);
        });
        storage.DeleteFileIfExists(directory, IdentityCheckFileName);
        if (!existed) storage.RemoveDirectory(directory, SmRecursion::NotRecursive);
        return !taken;
    } catch (const CmError& cause) {
        NM_THROW(CmDatabaseError, "Error verifying directory as bank!", SmErrorKind::VerifyDirectoryAsBank, cause);
    }
}

// The path is tested first, and then the location, which also finds a bank that is reached by
// another path. The location must match both as stored and as read now, for the same reason as in
// IsAt.
void CmBankManager::MakeDirectory(const CmDirectory& directory) const {
    const CmDirectoryLocation location(directory);
    for (const SmRecord& record : CopyBanks())
        if (record.bank->ContainsDirectory(directory) ||
            (location.IsBelow(*record.location) && location.IsBelow(CmDirectoryLocation(record.directory))))
            NM_THROW(CmError, "Cannot create directory '" + directory.GetPath() + "' within an existing bank '" +
                                  record.bank->GetPath() + "'!");
    CmDatabaseStorage::CreateDirectory(directory, SmRecursion::Recursive);
}

// --- Banks that are wanted but not in use ---

std::string CmBankManager::LocateNewBank(const std::string& given) {
    // An absolute path is returned without leaving a record. For a relative one, the record
    // remembers what was given, so that Locate can find the same directory later.
    const std::string absolute = MakeAbsolutePath(given);
    if (absolute == given) return given;
    const CmScopedCriticalSectionLock lock(mLock);
    GetRecord(absolute).givenPath = given;
    return absolute;
}

// Only an absent bank becomes wanted. For one that is already wanted, opening, in use or leaving,
// the call returns false and changes nothing, so the earlier information stays. Clearing wasTried
// and the error gives the bank a fresh attempt, whose failure will be reported again.
bool CmBankManager::WantBank(const SmBankInfo& info) {
    const CmScopedCriticalSectionLock lock(mLock);
    SmRecord& record = GetRecord(info.path);
    if (record.state != SmBankState::Absent) return false;
    record.state = SmBankState::Unavailable;
    record.info = info;
    record.isInDocument |= info.fromDocument;
    record.wasTried = false;
    record.error.clear();
    return true;
}

bool CmBankManager::IsWanted(const CmDirectory& directory) const {
    const CmScopedCriticalSectionLock lock(mLock);
    const SmRecord* const record = FindRecord(directory);
    return record != nullptr && (record->IsInUse() || record->IsUnavailable());
}

std::vector<std::string> CmBankManager::ListUnavailableBanks() const {
    std::vector<std::string> paths;
    const CmScopedCriticalSectionLock lock(mLock);
    for (const SmRecord& record : mRecords)
        if (record.IsUnavailable()) paths.push_back(record.directory.GetPath());
    return paths;
}

// A bank with the value GiveUp is offered only until wasTried is set, which a failed opening, a
// reported error or a finished removal does. Banks with another value are offered for as long as
// they stay Unavailable. A bank that is being opened has another state and is not offered twice.
std::vector<SmBankInfo> CmBankManager::GetBanksToOpen() const {
    std::vector<SmBankInfo> banks;
    const CmScopedCriticalSectionLock lock(mLock);
    for (const SmRecord& record : mRecords)
        if (record.state == SmBankState::Unavailable && (!record.wasTried || record.info.value != SmBankValue::GiveUp))
            banks.push_back(record.info);
    return banks;
}

// Unlike GetBanksToOpen, this ignores wasTried, so even a bank that was given up can be opened
// when its directory is named.
std::optional<SmBankInfo> CmBankManager::FindBankToOpen(const CmDirectory& directory) const {
    const CmScopedCriticalSectionLock lock(mLock);
    const SmRecord* const record = FindRecord(directory);
    if (record == nullptr || record->state != SmBankState::Unavailable) return std::nullopt;
    return record->info;
}

void CmBankManager::SetOpeningError(const CmDirectory& directory, const std::string& reason, SmSeverity severity) {
    std::string alternateId;
    {
        // The lock ends with this block, before the event is posted, so the sink does not run
        // under it.
        const CmScopedCriticalSectionLock lock(mLock);
        SmRecord& record = GetRecord(directory);
        if (!record.IsUnavailable()) return;
        record.wasTried = true;
        // Repeated attempts do not post the same error again. If "disk missing" is stored, then
        // "Retry failed: disk missing" is dropped and the stored text stays, while "access denied"
        // replaces it and is posted.
        if (!record.error.empty() && reason.find(record.error) != reason.npos) return;
        record.error = reason;
        alternateId = record.info.alternateId;
    }
    mEvents.PostEvent({SmEventId::BankUnavailable, severity,
                       "Bank '" + directory.GetPath() + "' is unavailable!\n\n" + reason, directory, alternateId});
    if (!IsWanted(directory)) mEvents.GetProblems().ForgetBank(directory);  // A client has removed it meanwhile.
}

// Banks in use come first, then the unavailable ones. An arriving bank is listed as opening and
// not yet available, until CompleteArrival is called. Both passes run under one lock, so no bank
// can change its state in between and appear twice.
std::vector<SmBankStatus> CmBankManager::GetBankStatusList() const {
    std::vector<SmBankStatus> list;
    const CmScopedCriticalSectionLock lock(mLock);
    for (const SmRecord& record : mRecords) {
        if (!record.IsInUse()) continue;
        const bool isComplete = record.state == SmBankState::InUse;
        list.push_back({.directory = record.directory,
                        .alternateId = record.bank->GetName(),
                        .opening = !isComplete,
                        .available = isComplete,
                        .attemptEnded = isComplete,
                        .absences = record.absences});
    }
    for (const SmRecord& record : mRecords)
        if (record.IsUnavailable())
            list.push_back({.directory = record.directory,
                            .alternateId = record.info.alternateId,
                            .opening = !record.wasTried,
                            .hasError = !record.error.empty(),
                            .attemptEnded = record.wasTried,
                            .absences = record.absences});
    return list;
}

// --- Changing the state ---

std::optional<CmBankManager::CmOpening> CmBankManager::BeginOpening(const SmBankInfo& info, const SmRepairInfo& whole) {
    // The location is read before the lock is taken, so other threads do not wait for the disk
    // here. The result is empty if another thread is already opening the same directory, location
    // or alternate id, and CheckPlace throws if the place or the id is taken.
    const CmDirectoryLocation location(info.path);
    auto repairInfo = std::make_unique<SmRepairInfo>(&whole);
    const CmScopedCriticalSectionLock lock(mLock);
    CheckPlace(info, location);
    for (const SmRecord& other : mRecords)
        if (other.state == SmBankState::Opening &&
            (other.directory == CmDirectory(info.path) ||
             cistring_t(other.info.alternateId) == cistring_t(info.alternateId) || other.location->IsSameAs(location)))
            return std::nullopt;
    // The record is touched only after all checks, so a refused opening leaves it unchanged. The
    // old state is kept in next, where the opening returns if it fails: an Unavailable bank
    // becomes Unavailable again, unless BeginRemoval chooses another state meanwhile.
    SmRecord& record = GetRecord(info.path);
    record.next = std::exchange(record.state, SmBankState::Opening);
    SmBankInfo previousInfo = std::exchange(record.info, info);
    record.location = location;
    // This pointer does not own the repair information. It lets BeginRemoval ask a running load to
    // stop, and the CmOpening must clear it before it frees the object.
    record.opening = repairInfo.get();
    return CmOpening(*this, record, std::move(previousInfo), std::move(repairInfo));
}

// The caller must hold mLock, so that the answer still holds when the record is claimed. A leaving
// bank still occupies its directory until EndRemoval.
void CmBankManager::CheckPlace(const SmBankInfo& info, const CmDirectoryLocation& location) const {
    const CmDirectory directory(info.path);
    for (const SmRecord& record : mRecords)
        if ((record.IsInUse() || record.state == SmBankState::Leaving) && record.IsAt(directory, location))
            NM_THROW(CmError, "Bank '" + info.path + "' has already been added!");
    // This covers banks in use only. BeginOpening itself compares the id with those of banks that
    // are being opened.
    if (IsAlternateIdInUse(info.alternateId))
        NM_THROW(CmError, "Alternateid '" + info.alternateId + "' is already in use.");
    for (const SmRecord& record : mRecords) {
        // These records hold no open bank, and their location may not be set.
        if (record.state == SmBankState::Absent || record.state == SmBankState::Unavailable) continue;
        // If both were added, the outer bank would treat the inner one as one of its tables.
        if (!record.IsAt(directory, location) && record.Overlaps(directory, location))
            NM_THROW(CmError,
                     "Cannot add a bank '" + info.path + "' overlaps bank '" + record.directory.GetPath() + "'!");
    }
}

// Takes back an opening that did not reach PutIntoUse, for example because the load threw.
CmBankManager::CmOpening::~CmOpening() {
    if (mRecord == nullptr) return;
    const CmScopedCriticalSectionLock lock(mManager.mLock);
    // This happens under the lock and before the members are destroyed. Otherwise BeginRemoval
    // could call RequestStop on repair information that no longer exists.
    mRecord->opening = nullptr;
    mRecord->state = mRecord->next;
    mRecord->wasTried = true;
    // The load may have noted files for a bank that is no longer wanted, so that note is dropped.
    // A bank that stays wanted gets back the information it had before this attempt.
    if (mRecord->state == SmBankState::Absent)
        mRecord->hadFiles = false;
    else
        mRecord->info = std::move(mPreviousInfo);
}

// Takes ownership of the bank. The location and the volume name are read before the lock is taken,
// because they come from the disk.
void CmBankManager::PutIntoUse(CmOpening& opening, std::unique_ptr<ImStorageBank> bank) {
    const CmDirectoryLocation location(bank->GetDirectory());
    const std::wstring volumeName = bank->GetDirectory().GetVolumeName();
    const CmScopedCriticalSectionLock lock(mLock);
    SmRecord& record = *opening.mRecord;
    // BeginRemoval has set the state to Leaving during the load. The opening still holds its
    // record, so its destructor moves it on to the state that the removal chose.
    if (record.state != SmBankState::Opening)
        NM_THROW(CmError, "Bank '" + record.directory.GetPath() + "' has been removed while it was opened.");
    // From here on the destructor of the opening does nothing, so it cannot undo the new state.
    opening.mRecord = nullptr;
    record.opening = nullptr;
    record.state = SmBankState::Arriving;
    record.bank = std::move(bank);
    record.location = location;
    record.volumeName = volumeName;
    record.error.clear();
    record.hadFiles = record.wasInUse = true;
    record.isInDocument |= record.info.fromDocument;
}

void CmBankManager::CompleteArrival(const ImStorageBank& bank) {
    const CmScopedCriticalSectionLock lock(mLock);
    // The bank may have been removed during its arrival, and another one may even have taken its
    // directory. Comparing the pointers keeps this call from completing the arrival of the wrong
    // bank.
    if (FindBankByDirectory(bank.GetDirectory()) == &bank) GetRecord(bank.GetDirectory()).state = SmBankState::InUse;
}

// Starts a removal that ends in the state given by next. A bank in use is returned, and the caller
// must finish with EndRemoval. Null means that there is no bank to take down: the record was
// unavailable and has already changed, or it was being opened and its CmOpening will finish the
// removal.
ImStorageBank* CmBankManager::BeginRemoval(const CmDirectory& directory, SmBankState next) {
    const CmScopedCriticalSectionLock lock(mLock);
    SmRecord& record = GetRecord(directory);
    if (!record.IsInUse() && !record.IsUnavailable() && record.state != SmBankState::Opening)
        NM_THROW(NmError::CmIntegrityError, "Could not remove bank. It has not been added!",
                 NmError::CmIntegrityErrorCode::OutOfRange);
    // Absent means a removal for good, so the traces of earlier use go as well. A bank that
    // becomes Unavailable keeps them.
    if (next == SmBankState::Absent) record.hadFiles = record.wasInUse = false;
    record.next = next;
    if (record.state == SmBankState::Unavailable) record.state = next;
    if (record.opening != nullptr) record.opening->RequestStop();
    // Leaving makes PutIntoUse refuse the bank, even if the load finishes before it notices the
    // request to stop.
    if (record.state == SmBankState::Opening) record.state = SmBankState::Leaving;
    if (!record.IsInUse()) return nullptr;
    // A source adds a bank of its own for reading, and removes it when it disconnects.
    if (next == SmBankState::Unavailable || !record.info.readOnly) ++record.absences;
    record.state = SmBankState::Leaving;
    // The record gives up the bank, but callers may still hold plain pointers to it. They stay
    // valid because mRemovedBanks owns the bank until Clear.
    return mRemovedBanks.emplace_back(std::move(record.bank)).get();
}

// Must follow BeginRemoval, which has set next. The bank's current password is stored, so that a
// later opening does not use an outdated one. Setting wasTried means that GetBanksToOpen does not
// offer a GiveUp bank again.
void CmBankManager::EndRemoval(const ImStorageBank& bank) {
    const std::string password = bank.GetMasterPassword();
    const CmScopedCriticalSectionLock lock(mLock);
    SmRecord& record = GetRecord(bank.GetDirectory());
    record.state = record.next;
    record.info.password = password;
    record.wasTried = true;
}

// Ends the life of the removed banks too, so no plain pointer from a look-up may be used
// afterwards. An opening points into mRecords, so none may be left at this point.
void CmBankManager::Clear() {
    const CmScopedCriticalSectionLock lock(mLock);
    mRecords.clear();
    mRemovedBanks.clear();
}

// --- What outlasts a removal ---

bool CmBankManager::WasInUse(const CmDirectory& directory) const {
    // PutIntoUse sets this flag, and it survives a removal to Unavailable but not one to Absent.
    const CmScopedCriticalSectionLock lock(mLock);
    const SmRecord* const record = FindRecord(directory);
    return record != nullptr && record->wasInUse;
}

// Adds a record if the directory has none, so files can be noted before the bank is in use.
void CmBankManager::NoteFiles(const CmDirectory& directory) {
    const CmScopedCriticalSectionLock lock(mLock);
    GetRecord(directory).hadFiles = true;
}

bool CmBankManager::HadFiles(const CmDirectory& directory) const {
    const CmScopedCriticalSectionLock lock(mLock);
    const SmRecord* const record = FindRecord(directory);
    return record != nullptr && record->hadFiles;
}

// WantBank and PutIntoUse only add to this flag, so a later request from elsewhere does not clear
// it.
bool CmBankManager::IsInDocument(const CmDirectory& directory) const {
    const CmScopedCriticalSectionLock lock(mLock);
    const SmRecord* const record = FindRecord(directory);
    return record != nullptr && record->isInDocument;
}

// True for a bank that was opened read-only although its information asks for write access. The
// pointers are compared so that a bank already removed gives false.
bool CmBankManager::IsToBeWritable(const ImStorageBank& bank) const {
    const CmScopedCriticalSectionLock lock(mLock);
    const SmRecord* const record = FindRecord(bank.GetDirectory());
    return record != nullptr && record->bank.get() == &bank && !bank.IsWritable() && !record->info.readOnly;
}

// Returns true only if the value changes, so the caller can report each change once: starting from
// false, the calls true, true, false return true, false, true. For a bank that is no longer the
// record's own, the comparison stops before the flag is written.
bool CmBankManager::NoteSilence(const ImStorageBank& bank, bool isSilent) {
    const CmScopedCriticalSectionLock lock(mLock);
    SmRecord& record = GetRecord(bank.GetDirectory());
    return record.bank.get() == &bank && std::exchange(record.isSilent, isSilent) != isSilent;
}

// --- Configuration updates ---

std::string CmBankManager::FindCircleOfLinks(const CmDirectory& directory,
                                             const std::vector<SmBankConfigurationUpdate>& updates) const {
    // Maps each bank to the destination it would have after all updates. The order matters,
    // because later entries replace earlier ones: first the links of the banks, then the pending
    // settings, and last the given updates.
    std::map<CmDirectory, CmDirectory> destinations;
    const auto setDestination = [&](const CmDirectory& source, const SmBankConfigurationUpdate& update) {
        if (SmArchiveLink link; update.archiveLink.CopyTo(link)) destinations[source] = link.destination;
    };
    {
        const CmScopedCriticalSectionLock lock(mLock);
        for (const SmRecord& record : mRecords) {
            if (record.bank) destinations[record.directory] = record.bank->GetArchiveLink().destination;
            setDestination(record.directory, record.pendingConfiguration);
        }
    }
    for (const SmBankConfigurationUpdate& update : updates) setDestination(update.path, update);
    std::string circle = "'" + directory.GetPath() + "'";
    // Follows the links from the directory. With A to B and B to A, the two steps reach B and then
    // A, and the circle is returned. With A to B, B to C and C to B, the three steps end at B, and
    // the result is empty because A is not part of the circle.
    CmDirectory next = directory;
    // The links may also end in a circle that the bank is not part of.
    for (std::size_t steps = destinations.size(); steps > 0; --steps) {
        // A directory without an entry gets an empty destination, which ends the walk. The number
        // of steps was fixed before, so such additions do not lengthen it.
        next = destinations[next];
        if (next.GetPath().empty()) break;
        circle += " to '" + next.GetPath() + "'";
        if (next == directory) return circle;
    }
    return {};
}

// Only updates that set a link are checked, since a new circle must pass through one of them. All
// updates count together, so one document can remove the link from A to B and add one from B to A.
void CmBankManager::CheckArchiveLinks(const std::vector<SmBankConfigurationUpdate>& updates) const {
    for (const SmBankConfigurationUpdate& update : updates) {
        if (!update.archiveLink.has_value()) continue;
        if (const std::string circle = FindCircleOfLinks(update.path, updates); !circle.empty())
            NM_THROW(CmError, "The archive links lead back to where they begin: " + circle +
                                  "! To reverse a link, remove it first, or send both banks in one document.");
    }
}

// Settings for a missing bank wait in its record until ApplyPendingConfiguration is called for it,
// unless the caller asks for a refusal, which throws before anything is stored.
void CmBankManager::ApplyConfiguration(const SmBankConfigurationUpdate& update, SmMissingBank missing) {
    const CmDirectory directory(update.path);
    ImStorageBank* bank = nullptr;
    {
        // The lock keeps a bank from being added between the look-up and the storing of its update.
        const CmScopedCriticalSectionLock lock(mLock);
        bank = FindBankByDirectory(directory);
        if (bank == nullptr && missing == SmMissingBank::Refuse)
            NM_THROW(CmError, "Specified bank '" + directory.GetPath() + "' does not exist!");
        SmBankConfigurationUpdate& pending = GetRecord(directory).pendingConfiguration;
        update.MergeInto(pending);
        if (bank == nullptr) return;
    }
    // Called after the lock is released, because the bank applies its settings without it.
    ApplyPendingConfiguration(*bank);
}

// Moves the waiting settings out under the lock and applies them outside it. Settings that another
// thread merges in meanwhile stay pending for that thread's own call.
void CmBankManager::ApplyPendingConfiguration(ImStorageBank& bank) {
    SmBankConfigurationUpdate update;
    {
        const CmScopedCriticalSectionLock lock(mLock);
        SmBankConfigurationUpdate& pending = GetRecord(bank.GetDirectory()).pendingConfiguration;
        const bool hasSettings = pending.MergeInto(update);
        // A bank that cannot store them gets them again when it is reopened.
        if (bank.IsWritable()) pending = {};
        if (!hasSettings) return;
    }
    bank.ApplyConfiguration(update);
}

}  // namespace NmDatabase
