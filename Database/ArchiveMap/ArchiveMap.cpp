#include "Database/ArchiveMap/ArchiveMap.h"

#include <algorithm>

#include "Database/Table/Table.h"
#include "Primitives/Lock/GiveWay.h"

using NmThread::CmScopedCriticalSectionLock;
using NmTimeStamp::CmTimeStamp;

namespace NmDatabase {
namespace {

// Work on all archives of a bank gives the lock back after so many of them, which take less than a millisecond.
constexpr std::size_t ArchivesInPortion = 500;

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
        replaced = RegisterQuietly(std::move(archive));
    }
    FlushArchiveChangeEvents();
    return hasData;
}

void CmArchiveMap::AddArchiveTablesFromColumnBanks(const std::list<CmTablePtr>& tables) {
    std::vector<SmArchiveTable> archives;
    for (const CmTablePtr& table : tables)
        archives.push_back(Describe(table->GetArchiveSource(), table, table->GetColumnSummaries()));
    std::vector<CmTablePtr> replaced;
    {
        const CmScopedCriticalSectionLock lock(mLock);
        for (SmArchiveTable& archive : archives) replaced.push_back(RegisterQuietly(std::move(archive)));
    }
    FlushArchiveChangeEvents();
}

CmArchiveMap::CmTablePtr CmArchiveMap::RegisterQuietly(SmArchiveTable archive) {
    CmTablePtr replaced = Unregister(archive.archiveSource, archive.name);
    mChangedLiveTables.insert(archive.archiveSource);
    CmTableArchiveMap& live = mLiveTables[archive.archiveSource];
    if (archive.buffering) live.buffering.emplace(archive.name, archive.bank);
    if (!archive.slice.IsValid()) return replaced;
    SmArchiveTable& stored = live.archives[archive.name];
    stored = std::move(archive);
    live.timeline.Add(stored);
    mBanks[stored.bank].Add(stored);
    UpdateLock(live, stored);
    return replaced;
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
    for (bool done = false; !done; NmThread::GiveWay()) {
        std::vector<CmTablePtr> removed;
        const CmScopedCriticalSectionLock lock(mLock);
        // Removing the newest first moves the fewest entries of each timeline.
        for (done = FindBank(bank).byDataBegin.empty(); !done && removed.size() < ArchivesInPortion;
             done = FindBank(bank).byDataBegin.empty()) {
            const SmArchiveTable& newest = *FindBank(bank).byDataBegin.rbegin()->second;
            removed.push_back(Unregister(std::string(newest.archiveSource), std::string(newest.name)));
        }
    }
    const CmScopedCriticalSectionLock lock(mLock);
    for (auto& live : mLiveTables)
        std::erase_if(live.second.buffering, [bank](const auto& each) { return each.second == bank; });
}

bool CmArchiveMap::GiveUpArchivesOfBankUnlessLocked(const ImStorageBank* bank) {
    const CmScopedCriticalSectionLock lock(mLock);
    const CmBankArchives::CmIndex& archives = FindBank(bank).byDataBegin;
    if (std::any_of(archives.begin(), archives.end(), [](const auto& each) { return each.second->locked; }))
        return false;
    mGivenUpBanks.insert(bank);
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
    mHeirs.clear();
    mGivenUpBanks.clear();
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

template <class Visitor>
void CmArchiveMap::VisitInPortions(const ImStorageBank* bank, CmBankArchives::CmIndex CmBankArchives::*index,
                                   const Visitor& visitor) const {
    std::optional<CmBankArchives::CmIndex::key_type> done;
    for (;; NmThread::GiveWay()) {
        const CmScopedCriticalSectionLock lock(mLock);
        const CmBankArchives::CmIndex& archives = FindBank(bank).*index;
        auto next = done ? archives.upper_bound(*done) : archives.begin();
        // Archives with the same key are in one portion, because the next portion begins with another key.
        for (std::size_t count = 0; next != archives.end() && (count < ArchivesInPortion || next->first == *done);
             ++count, ++next) {
            if (!visitor(next->first.first, *next->second)) return;
            done = next->first;
        }
        if (next == archives.end()) return;
    }
}

std::list<SmArchiveTableInfo> CmArchiveMap::GetArchivesToFreeSpace(const ImStorageBank* bank, std::uint64_t bytes,
                                                                   CmTimeStamp olderThan,
                                                                   const CmArchiveFilter* filter) const {
    std::list<SmArchiveTableInfo> result;
    std::set<std::string> taken;
    const auto take = [&](const SmArchiveTable& archive) {
        if (filter != nullptr && !filter->Accept(archive)) return false;
        if (!taken.contains(archive.name)) result.push_back(GetInfo(archive));
        return true;
    };
    std::uint64_t total = 0;
    if (bytes != 0)
        VisitInPortions(bank, &CmBankArchives::byRecordingTime, [&](CmTimeStamp, const SmArchiveTable& archive) {
            if (!take(archive)) return true;
            taken.insert(archive.name);
            total += archive.size;
            return total < bytes;
        });
    VisitInPortions(bank, &CmBankArchives::byDataBegin, [&](CmTimeStamp begin, const SmArchiveTable& archive) {
        if (begin >= olderThan) return false;
        take(archive);
        return true;
    });
    return result;
}

std::list<SmArchiveTableInfo> CmArchiveMap::GetArchivesOlderThan(const ImStorageBank* bank,
                                                                 CmTimeSpan maximumAge) const {
    return GetArchivesToFreeSpace(bank, 0, GetTimeAgo(maximumAge), nullptr);
}

}  // namespace NmDatabase
