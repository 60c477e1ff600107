// The operations of CmBankManager on monitored banks and on the availability of added ones.
#include "Database/BankManager/BankManager.h"

#include <algorithm>
#include <iterator>

#include "Database/Bank/BankFiles.h"
#include "Database/Errors/DatabaseError.h"

using NmError::CmError;
using NmFile::CmDirectory;
using NmThread::CmScopedCriticalSectionLock;

namespace NmDatabase {
namespace {

auto IsAt(const CmDirectory& directory) {
    return [&directory](const MonitoredBank& monitored) { return CmDirectory(monitored.info.path) == directory; };
}

// The bank is null if none is added at the directory.
bool IsAccessible(const CmDirectory& directory, const ImStorageBank* bank) {
    // An unmounted disk leaves an empty folder, which would pass the other checks.
    if (!CmDatabaseStorage::FileExists(directory, ConfigFileName) &&
        !CmDatabaseStorage::FileExists(directory, TemporaryConfigFileName))
        return false;
    if (bank != nullptr && bank->IsWritable()) return CmDatabaseStorage::CheckBankAccess(directory);
    try {
        CmDatabaseStorage::HasSubdirectories(directory);
        return true;
    } catch (const CmError&) {
        return false;
    }
}

}  // namespace

std::list<MonitoredBank>::iterator CmBankManager::FindMonitored(const CmDirectory& directory) {
    return std::find_if(mMonitored.begin(), mMonitored.end(), IsAt(directory));
}

bool CmBankManager::IsMonitored(const CmDirectory& directory) const {
    const CmScopedCriticalSectionLock lock(mLock);
    return std::any_of(mMonitored.begin(), mMonitored.end(), IsAt(directory));
}

bool CmBankManager::AddBankOpenedInBackground(const SmBankInfo& info) {
    const CmScopedCriticalSectionLock lock(mLock);
    if (IsMonitored(info.path)) return false;
    mMonitored.push_back({.info = info, .retry = true, .opening = true, .errorText{}, .openedInBackground = true});
    return true;
}

void CmBankManager::AddUnavailableBank(const SmBankInfo& info) {
    const CmScopedCriticalSectionLock lock(mLock);
    mMonitored.push_back(
        {.info = info, .retry = info.value != SmBankValue::GiveUp, .errorText{}, .attemptEnded = true});
}

bool CmBankManager::RemoveMonitoredBank(const CmDirectory& directory, SmUnavailableBank unavailable) {
    const CmScopedCriticalSectionLock lock(mLock);
    const auto monitored = FindMonitored(directory);
    if (monitored == mMonitored.end()) return false;
    if (unavailable == SmUnavailableBank::Refuse)
        NM_THROW(CmDatabaseError, "Cannot remove contents of unavailable bank!", SmErrorKind::RemoveBank);
    mMonitored.erase(monitored);
    return true;
}

void CmBankManager::SetMonitoredBankError(const CmDirectory& directory, const CmError& error) {
    const CmScopedCriticalSectionLock lock(mLock);
    const auto monitored = FindMonitored(directory);
    if (monitored == mMonitored.end()) return;
    monitored->retry = monitored->info.value != SmBankValue::GiveUp;
    monitored->hasError = true;
    monitored->errorText = error.GetDescription();
    monitored->opening = false;
    monitored->attemptEnded = true;
}

std::uint64_t CmBankManager::GetMonitoredBankCount() const {
    const CmScopedCriticalSectionLock lock(mLock);
    return mMonitored.size();
}

std::vector<MonitoredBank> CmBankManager::GetMonitoredBanks() const {
    std::vector<MonitoredBank> banks;
    const CmScopedCriticalSectionLock lock(mLock);
    std::copy_if(mMonitored.begin(), mMonitored.end(), std::back_inserter(banks),
                 [](const MonitoredBank& monitored) { return monitored.retry; });
    return banks;
}

bool CmBankManager::IsBankAccessible(const CmDirectory& directory) const {
    for (const BankEntry& entry : CopyBanks())
        if (entry.bank->IsAtDirectory(directory)) return IsAccessible(entry.bank->GetDirectory(), entry.bank.get());
    return IsAccessible(directory, nullptr);
}

std::vector<SmBankInfo> CmBankManager::GetUnavailableBanks() const {
    std::vector<SmBankInfo> banks;
    for (const BankEntry& entry : CopyBanks()) {
        const ImStorageBank& bank = *entry.bank;
        if (IsAccessible(bank.GetDirectory(), &bank)) continue;
        banks.push_back({.path = bank.GetPath(),
                         .alternateId = bank.GetName(),
                         .password = bank.GetMasterPassword(),
                         .value = entry.value,
                         .readOnly = !bank.IsWritable()});
    }
    return banks;
}

std::vector<SmBankStatus> CmBankManager::GetBankStatusList() const {
    std::vector<SmBankStatus> list;
    const CmScopedCriticalSectionLock lock(mLock);
    for (const BankEntry& entry : mBanks)
        list.push_back({.directory = entry.bank->GetDirectory(),
                        .alternateId = entry.bank->GetName(),
                        .available = true,
                        .attemptEnded = true});
    for (const MonitoredBank& each : mMonitored)
        list.push_back({.directory = each.info.path,
                        .alternateId = each.info.alternateId,
                        .opening = each.opening,
                        .hasError = each.hasError,
                        .attemptEnded = each.attemptEnded});
    return list;
}

}  // namespace NmDatabase
