#include "Database/ArchiveMap/ArchiveMap.h"

#include <algorithm>

#include "Database/Table/Table.h"

using NmThread::CmScopedCriticalSectionLock;
using NmTimeStamp::CmTimeStamp;

namespace NmDatabase {
namespace {

SmArchiveTable Describe(const std::string& liveName, const std::shared_ptr<CmTable>& table,
                        const CmTable::CmColumnSummaries& summaries) {
    SmArchiveTable archive;
    archive.table = table;
    archive.name = table->GetName();
    archive.archiveSource = liveName;
    archive.bank = table->GetStorageBank();
    archive.storageId = table->GetStorageBankName();
    archive.size = table->GetSizeUnlocked();
    archive.buffering = table->IsKeptOpen();
    for (const auto& [name, summary] : summaries)
        if (summary.hasRecords && summary.firstRecord.IsValid() && summary.lastRecord.IsValid())
            archive.AddColumn(
                {name, summary.firstRecord, summary.firstMetaData, summary.lastRecord, summary.lastMetaData});
    archive.recordingTime = table->GetRecordingTime();
    return archive;
}

SmArchiveTableInfo GetInfo(const SmArchiveTable& archive) {
    return {archive.name,
            archive.archiveSource,
            std::min(archive.slice.GetBegin(), archive.recordingTime),
            std::min(archive.slice.GetEnd(), archive.recordingTime),
            archive.size,
            archive.locked};
}

std::list<std::string> GetNames(const CmArchiveTimeline::CmArchives& archives) {
    std::list<std::string> names;
    for (const SmArchiveTable* const archive : archives) names.push_back(archive->name);
    return names;
}

}  // namespace

// --- Registration ---

void CmArchiveMap::CmBankArchives::Add(const SmArchiveTable& archive) {
    const SmArchiveTableInfo info = GetInfo(archive);
    byRecordingTime.emplace(std::pair(archive.recordingTime, info.dataBegin), &archive);
    byDataBegin.emplace(std::pair(info.dataBegin, info.dataEnd), &archive);
}

void CmArchiveMap::CmBankArchives::Remove(const SmArchiveTable& archive) {
    const SmArchiveTableInfo info = GetInfo(archive);
    const auto removeFrom = [&archive](CmIndex& index, const CmIndex::key_type& key) {
        const auto same = index.equal_range(key);
        index.erase(std::find_if(same.first, same.second, [&](const auto& each) { return each.second == &archive; }));
    };
    removeFrom(byRecordingTime, {archive.recordingTime, info.dataBegin});
    removeFrom(byDataBegin, {info.dataBegin, info.dataEnd});
}

bool CmArchiveMap::AddArchiveTable(const std::string& liveName, const CmTablePtr& table) {
    try {
        // Closing the table would sign what is pending, and the map would not know of that signature.
        table->CommitSignature();
    } catch (const NmError::CmError&) {
        // The records stay without a signature.
    }
    return Register(Describe(liveName, table, table->ComputeColumnSummaries()));
}

bool CmArchiveMap::AddArchiveTableOfSource(const CmTablePtr& table) {
    return AddArchiveTable(table->GetArchiveSource(), table);
}

bool CmArchiveMap::AddArchiveTableFromColumnBanks(const std::string& liveName, const CmTablePtr& table) {
    return Register(Describe(liveName, table, table->GetColumnSummaries()));
}

bool CmArchiveMap::Register(SmArchiveTable archive) {
    const bool hasData = archive.slice.IsValid();
    CmTablePtr replaced;
    {
        const CmScopedCriticalSectionLock lock(mLock);
        replaced = Unregister(archive.archiveSource, archive.name);
        mChangedLiveTables.insert(archive.archiveSource);
        CmTableArchiveMap& live = mLiveTables[archive.archiveSource];
        if (archive.buffering) live.buffering.emplace(archive.name, archive.bank);
        if (hasData) {
            SmArchiveTable& stored = live.archives[archive.name];
            stored = std::move(archive);
            live.timeline.Add(stored);
            mBanks[stored.bank].Add(stored);
            UpdateLock(live, stored);
        }
    }
    FlushArchiveChangeEvents();
    return hasData;
}

CmArchiveMap::CmTablePtr CmArchiveMap::Unregister(const std::string& liveName, const std::string& name) {
    const auto entry = mLiveTables.find(liveName);
    if (entry == mLiveTables.end()) return nullptr;
    CmTableArchiveMap& live = entry->second;
    if (live.buffering.erase(name) != 0) mChangedLiveTables.insert(entry->first);
    const auto found = live.archives.find(name);
    if (found == live.archives.end()) return nullptr;

    SmArchiveTable& archive = found->second;
    CmBankArchives& bank = mBanks[archive.bank];
    bank.Remove(archive);
    if (bank.byDataBegin.empty()) mBanks.erase(archive.bank);
    live.timeline.Remove(archive);
    CmTablePtr table = std::move(archive.table);
    live.archives.erase(found);
    mChangedLiveTables.insert(entry->first);
    return table;
}

std::vector<CmArchiveMap::CmTablePtr> CmArchiveMap::UnregisterBank(const ImStorageBank* bank) {
    std::vector<CmTablePtr> tables;
    // Removing the newest first moves the fewest entries of each timeline.
    while (!FindBank(bank).byDataBegin.empty()) {
        const SmArchiveTableInfo newest = GetInfo(*FindBank(bank).byDataBegin.rbegin()->second);
        tables.push_back(Unregister(newest.archiveSource, newest.name));
    }
    for (auto& live : mLiveTables)
        std::erase_if(live.second.buffering, [bank](const auto& each) { return each.second == bank; });
    return tables;
}

void CmArchiveMap::RemoveArchiveTable(const std::string& liveName, const std::string& name) {
    CmTablePtr removed;
    const CmScopedCriticalSectionLock lock(mLock);
    removed = Unregister(liveName, name);
}

bool CmArchiveMap::RemoveArchiveTableUnlessLocked(const std::string& liveName, const std::string& name) {
    CmTablePtr removed;
    const CmScopedCriticalSectionLock lock(mLock);
    const CmNameMap<SmArchiveTable>& archives = FindLiveTable(liveName).archives;
    if (const auto found = archives.find(name); found != archives.end() && found->second.locked) return false;
    removed = Unregister(liveName, name);
    return true;
}

void CmArchiveMap::ForgetArchiveTable(const SmArchiveTableEntry& entry) {
    if (entry.archiveSource.empty()) return;
    RemoveArchiveTable(entry.archiveSource, entry.name);
    FlushArchiveChangeEvents();
}

void CmArchiveMap::RemoveArchivesOfBank(const ImStorageBank* bank) {
    std::vector<CmTablePtr> removed;
    const CmScopedCriticalSectionLock lock(mLock);
    removed = UnregisterBank(bank);
}

bool CmArchiveMap::RemoveArchivesOfBankUnlessLocked(const ImStorageBank* bank) {
    std::vector<CmTablePtr> removed;
    const CmScopedCriticalSectionLock lock(mLock);
    const CmBankArchives::CmIndex& archives = FindBank(bank).byDataBegin;
    if (std::any_of(archives.begin(), archives.end(), [](const auto& each) { return each.second->locked; }))
        return false;
    removed = UnregisterBank(bank);
    return true;
}

void CmArchiveMap::FlushArchiveChangeEvents() {
    CmNameSet changed;
    {
        const CmScopedCriticalSectionLock lock(mLock);
        changed.swap(mChangedLiveTables);
    }
    for (const std::string& liveName : changed)
        mEvents.PostEvent(
            {SmEventId::ArchiveTableChanged, SmSeverity::Internal, "Archive table was changed!", {}, {}, {}, liveName});
}

void CmArchiveMap::Clear() {
    CmNameMap<CmTableArchiveMap> removed;
    const CmScopedCriticalSectionLock lock(mLock);
    removed.swap(mLiveTables);
    mBanks.clear();
    mChangedLiveTables.clear();
    mStickersInitialized = false;
    mStickerVersion = {};
    mStickersRequired = false;
    mStickerState = {};
}

const CmArchiveMap::CmTableArchiveMap& CmArchiveMap::FindLiveTable(const std::string& liveName) const {
    static const CmTableArchiveMap none;
    const auto found = mLiveTables.find(liveName);
    return found == mLiveTables.end() ? none : found->second;
}

const CmArchiveMap::CmBankArchives& CmArchiveMap::FindBank(const ImStorageBank* bank) const {
    static const CmBankArchives none;
    const auto found = mBanks.find(bank);
    return found == mBanks.end() ? none : found->second;
}

// --- The archives of one live table ---

bool CmArchiveMap::TableHasArchives(const std::string& liveName) const {
    const CmScopedCriticalSectionLock lock(mLock);
    return !FindLiveTable(liveName).archives.empty();
}

std::list<std::string> CmArchiveMap::GetArchivesOfTable(const std::string& liveName) const {
    const CmScopedCriticalSectionLock lock(mLock);
    return GetNames(FindLiveTable(liveName).timeline.GetAll());
}

std::list<std::string> CmArchiveMap::GetBufferedArchives(const std::string& liveName) const {
    const CmScopedCriticalSectionLock lock(mLock);
    std::list<std::string> names;
    for (const auto& each : FindLiveTable(liveName).buffering) names.push_back(each.first);
    return names;
}

std::list<std::string> CmArchiveMap::GetArchivesInTimeSlice(const std::string& liveName,
                                                            const CmTimeSlice& slice) const {
    const CmScopedCriticalSectionLock lock(mLock);
    return GetNames(FindLiveTable(liveName).timeline.GetOverlapping(slice));
}

std::optional<CmTimeStamp> CmArchiveMap::GetEarliestMediaTime(const std::string& liveName) const {
    const CmScopedCriticalSectionLock lock(mLock);
    const CmArchiveTimeline::CmArchives& archives = FindLiveTable(liveName).timeline.GetAll();
    if (archives.empty()) return std::nullopt;
    return archives.front()->slice.GetBegin();
}

CmNameMap<SmArchiveBankUsage> CmArchiveMap::GetBankInfo(const CmTable& table) const {
    CmNameMap<SmArchiveBankUsage> usage;
    usage[table.GetStorageBankName()].size = table.GetSizeUnlocked();
    const CmScopedCriticalSectionLock lock(mLock);
    for (const SmArchiveTable* const archive : FindLiveTable(table.GetName()).timeline.GetAll()) {
        if (archive->storageId.empty()) continue;
        SmArchiveBankUsage& bank = usage[archive->storageId];
        bank.size += archive->size;
        if (archive->locked) bank.lockedSize += archive->size;
    }
    return usage;
}

SmArchiveTableSelection CmArchiveMap::SelectArchiveTables(const CmTable& table, std::uint16_t options) const {
    const SmArchiveTableEntry self{table.GetName(), table.GetArchiveSource()};
    const ImStorageBank* const bank = table.GetStorageBank();
    const bool ignoreStickers = (options & SmSelectTables::IgnoreStickers) != 0;
    const bool selectSelf = (options & SmSelectTables::Table) != 0;
    SmArchiveTableSelection selection;
    if (!self.archiveSource.empty()) {
        if (selectSelf && (ignoreStickers || !table.IsLocked())) selection.entries.push_back(self);
        return selection;
    }

    const CmScopedCriticalSectionLock lock(mLock);
    const CmTableArchiveMap& live = FindLiveTable(self.name);
    for (const auto option : {SmSelectTables::ArchivesInOtherBanks, SmSelectTables::ArchivesInSameBank}) {
        if ((options & option) == 0) continue;
        const bool sameBank = option == SmSelectTables::ArchivesInSameBank;
        for (const SmArchiveTable* const archive : live.timeline.GetAll())
            if ((archive->bank == bank) == sameBank && (ignoreStickers || !archive->locked))
                selection.entries.push_back({archive->name, archive->archiveSource});
    }
    if (selectSelf) {
        selection.incomplete = selection.entries.size() != live.archives.size();
        // An archive that has only buffered records can never be committed once its live table is gone.
        for (const auto& each : live.buffering)
            if (!live.archives.contains(each.first)) selection.entries.push_back({each.first, self.name});
        selection.entries.push_back(self);
    }
    return selection;
}

// --- The archives of one bank ---

std::uint64_t CmArchiveMap::GetLockedArchiveSizeOfBank(const ImStorageBank* bank) const {
    const CmScopedCriticalSectionLock lock(mLock);
    std::uint64_t size = 0;
    for (const auto& each : FindBank(bank).byDataBegin)
        if (each.second->locked) size += each.second->size;
    return size;
}

std::list<std::string> CmArchiveMap::GetLockedArchivesOfBank(const ImStorageBank* bank) const {
    const CmScopedCriticalSectionLock lock(mLock);
    std::list<std::string> names;
    for (const auto& each : FindBank(bank).byDataBegin)
        if (each.second->locked) names.push_back(each.second->name);
    return names;
}

std::optional<ImDatabaseArchives::SmEarliest> CmArchiveMap::GetEarliestOfBank(const ImStorageBank* bank) const {
    const CmScopedCriticalSectionLock lock(mLock);
    const CmBankArchives& archives = FindBank(bank);
    if (archives.byDataBegin.empty()) return std::nullopt;
    return SmEarliest{archives.byRecordingTime.begin()->first.first, archives.byDataBegin.begin()->first.first};
}

std::list<SmArchiveTableInfo> CmArchiveMap::GetArchivesToFreeSpace(const ImStorageBank* bank, std::uint64_t bytes,
                                                                   CmTimeStamp olderThan,
                                                                   const CmArchiveFilter* filter) const {
    const CmScopedCriticalSectionLock lock(mLock);
    const CmBankArchives& archives = FindBank(bank);
    std::list<SmArchiveTableInfo> result;
    std::set<const SmArchiveTable*> taken;
    const auto take = [&](const SmArchiveTable* archive) {
        if (filter != nullptr && !filter->Accept(*archive)) return false;
        if (taken.insert(archive).second) result.push_back(GetInfo(*archive));
        return true;
    };
    std::uint64_t total = 0;
    for (auto each = archives.byRecordingTime.begin(); total < bytes && each != archives.byRecordingTime.end(); ++each)
        if (take(each->second)) total += each->second->size;
    for (const auto& [begin, archive] : archives.byDataBegin) {
        if (begin.first >= olderThan) break;
        take(archive);
    }
    return result;
}

std::list<SmArchiveTableInfo> CmArchiveMap::GetArchivesOlderThan(const ImStorageBank* bank,
                                                                 CmTimeSpan maximumAge) const {
    return GetArchivesToFreeSpace(bank, 0, GetTimeAgo(maximumAge), nullptr);
}

}  // namespace NmDatabase
