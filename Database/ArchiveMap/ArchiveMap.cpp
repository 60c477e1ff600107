/*
 * Keeps the registered archives of live tables and answers questions about them, with mLock
 * guarding the shared state. A table is first described without that lock, then entered in the map
 * of its live table, in the timeline there and in the three orders of its storage bank. Timeline
 * and orders point at the entry in the map, so removal has to clear them first. Names of changed
 * live tables gather until a flush posts their events. Long work on a bank is done in portions, so
 * that other threads get the lock in between.
 */
#include "Database/ArchiveMap/ArchiveMap.h"

#include <algorithm>
#include <unordered_set>
#include <utility>

#include "Database/ColumnBank/ColumnNames.h"
#include "Database/Table/Table.h"
#include "Primitives/Clock/Clock.h"
#include "Primitives/Lock/GiveWay.h"

using NmThread::CmScopedCriticalSectionLock;
using NmTimeStamp::CmTimeSlice;
using NmTimeStamp::CmTimeSpan;
using NmTimeStamp::CmTimeStamp;
using NmTimeStamp::SmStampKind;

namespace NmDatabase {
namespace {

// Work on all archives of a bank gives the lock back after so many of them, which take less than a millisecond.
constexpr std::size_t ArchivesInPortion = 500;

// Takes all that the map needs from the table before mLock is taken. The callers differ in where
// the summaries come from.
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
    // Columns without records, or with an invalid first or last record, are left out.
    archive.columns.reserve(summaries.size());
    for (const auto& [name, summary] : summaries)
        if (summary.hasRecords && summary.firstRecord.IsValid() && summary.lastRecord.IsValid())
            archive.AddColumn(
                {name, summary.firstRecord, summary.firstMetaData, summary.lastRecord, summary.lastMetaData});
    archive.isReopened = !table->GetMetaDataValue(ReopenedKey).empty();
    archive.recordingPlace = table->GetRecordingPlace();
    // The recording place is taken even if none is stored in the meta data. This flag keeps the
    // difference, on which RegisterQuietly and FollowClock decide how far to rely on the place.
    archive.isPlaceStored = !table->GetMetaDataValue(RecordingPlaceKey).empty();
    // Has to come after the columns and the recording place are set, since it is derived from
    // both.
    archive.arrival = FindArrival(archive.recordingPlace, table->GetNotedArrival(), archive.GetMediaSlice());
    return archive;
}

std::list<std::string> GetNames(const CmArchiveTimeline::CmArchives& archives) {
    std::list<std::string> names;
    for (const SmArchiveTable* const archive : archives) names.push_back(archive->name);
    return names;
}

}  // namespace

// --- Registration ---

bool CmArchiveMap::AddArchiveTable(const std::string& liveName, const CmTablePtr& table) {
    // Closing the table would sign what is pending, and the map would not know of that signature.
    table->CommitSignature();
    // The result tells whether the archive has a valid time slice. Without one, it is not entered
    // in the timeline.
    return Register(Describe(liveName, table, table->ComputeColumnSummaries()));
}

bool CmArchiveMap::AddArchiveTableOfSource(const CmTablePtr& table) {
    return AddArchiveTable(table->GetArchiveSource(), table);
}

// Unlike AddArchiveTable, this takes the summaries that the table already offers and does not
// commit a signature.
bool CmArchiveMap::AddArchiveTableFromColumnBanks(const std::string& liveName, const CmTablePtr& table) {
    return Register(Describe(liveName, table, table->GetColumnSummaries()));
}

bool CmArchiveMap::Register(SmArchiveTable archive) {
    // Has to be read before the archive is moved away.
    const bool hasData = archive.slice.IsValid();
    // Declared outside the locked block, so that the last reference to a replaced table is dropped
    // only after mLock is given back.
    CmTablePtr replaced;
    {
        const CmScopedCriticalSectionLock lock(mLock);
        replaced = RegisterQuietly(std::move(archive));
    }
    FlushArchiveChangeEvents();
    return hasData;
}

// Describes all tables before taking the lock once for all of them. As the changed names form a
// set, a live table with many new archives gets one event from the flush.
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

// The caller must hold mLock, flush the events later and let go of the returned table only after
// unlocking.
CmArchiveMap::CmTablePtr CmArchiveMap::RegisterQuietly(SmArchiveTable archive) {
    // An archive of the same name must leave first, because the timeline and the orders of its
    // bank still point at the entry that is filled below.
    CmTablePtr replaced = Unregister(archive.archiveSource, archive.name);
    mChangedLiveTables.insert(archive.archiveSource);
    CmTableArchiveMap& live = mLiveTables[archive.archiveSource];
    // Buffering is noted even if there is no valid slice. Such an archive is then known only by
    // this entry, and SelectArchiveTables takes care of it.
    if (archive.buffering) live.buffering.emplace(archive.name, archive.bank);
    if (!archive.slice.IsValid()) return replaced;
    SmMappedArchive& stored = live.archives[archive.name];
    static_cast<SmArchiveTable&>(stored) = std::move(archive);
    // Keeps the arrival as the table told it. FollowClock may change the other one and return to
    // this later.
    stored.storedArrival = stored.arrival;
    stored.placeInOrder = stored.isPlaceStored ? stored.recordingPlace : GetPlaceWithoutNote(stored.slice.GetEnd());
    mHighestPlace = std::max(mHighestPlace, stored.placeInOrder);
    live.timeline.Add(stored);
    // Needs the arrival and the place in order, which are the keys, so both are set before.
    AddToOrder(mBanks[stored.bank], stored);
    // Versions that know no places copy that of the live table into all archives that they make. The records are right.
    const SmArchiveTable* const previous = live.timeline.GetPrevious(stored);
    // Two neighbours with the same recording place but different begins show such a copy. Both are
    // then ordered by the ends of their records.
    if (previous != nullptr && previous->recordingPlace == stored.recordingPlace &&
        previous->slice.GetBegin() != stored.slice.GetBegin())
        for (SmMappedArchive* const each : {&live.archives.at(previous->name), &stored}) {
            // With a copied place of 100 and records that end at 200 and 300, the places in order
            // become 200 and 300. The limit to the present keeps records from a clock that was
            // ahead from moving an archive into the future. The recording place itself stays as it
            // is.
            const CmTimeStamp end = each->slice.GetEnd();
            each->storedArrival = std::max(each->storedArrival, end);
            if (each->isPlaceStored)
                each->placeInOrder = std::max(each->placeInOrder, std::min(end, CmTimeStamp(SmStampKind::Now)));
            ChangeArrival(mBanks[each->bank], *each, each->storedArrival);
        }
    // Locked time can be set before an archive exists, so each new one is checked against it here.
    UpdateLock(live, stored);
    return replaced;
}

// Returns null if no archive of this name is mapped, though a buffering entry may have been
// removed even then. The entry of the live table stays, since it also holds the locked time and
// the browse lock.
CmArchiveMap::CmTablePtr CmArchiveMap::Unregister(const std::string& liveName, const std::string& name) {
    const auto entry = mLiveTables.find(liveName);
    if (entry == mLiveTables.end()) return nullptr;
    CmTableArchiveMap& live = entry->second;
    if (live.buffering.erase(name) != 0) mChangedLiveTables.insert(entry->first);
    const auto found = live.archives.find(name);
    if (found == live.archives.end()) return nullptr;
    mChangedLiveTables.insert(entry->first);
    return Unregister(live, found);
}

// Removes an archive that is known to be mapped. The caller must hold mLock and mark the live
// table as changed.
CmArchiveMap::CmTablePtr CmArchiveMap::Unregister(CmTableArchiveMap& live, CmNameMap<SmMappedArchive>::iterator found) {
    SmMappedArchive& archive = found->second;
    SmBankArchives& bank = mBanks[archive.bank];
    RemoveFromOrder(bank, archive);
    // A bank without archives has no entry in mBanks. The reference to it is dangling after this
    // line.
    if (bank.byPlace.empty()) mBanks.erase(archive.bank);
    live.timeline.Remove(archive);
    // The table is moved out before its entry is erased, so that the caller decides when it is
    // released.
    CmTablePtr table = std::move(archive.table);
    live.archives.erase(found);
    return table;
}

// The three orders always get an entry together, so if one is empty, all are. The archive keeps
// the iterators, because several archives may have the same key and removal must hit the right
// one.
void CmArchiveMap::AddToOrder(SmBankArchives& bank, SmMappedArchive& archive) {
    archive.period = GetPeriod(archive.arrival, archive.GetMediaSlice());
    archive.entryByPlace = bank.byPlace.emplace(archive.placeInOrder, &archive);
    archive.entryByArrival = bank.byArrival.emplace(archive.arrival, &archive);
    archive.entryByBegin = bank.byBegin.emplace(archive.period.GetBegin(), &archive);
}

void CmArchiveMap::RemoveFromOrder(SmBankArchives& bank, const SmMappedArchive& archive) {
    bank.byPlace.erase(archive.entryByPlace);
    bank.byArrival.erase(archive.entryByArrival);
    bank.byBegin.erase(archive.entryByBegin);
}

// The keys cannot be changed in place, so the archive leaves all orders and enters them again.
// This also applies a new placeInOrder that was set before the call. Loops over an order must step
// on before they call this.
void CmArchiveMap::ChangeArrival(SmBankArchives& bank, SmMappedArchive& archive, CmTimeStamp time) {
    RemoveFromOrder(bank, archive);
    archive.arrival = time;
    AddToOrder(bank, archive);
}

// Pulls archives whose arrival lies in the future back to the present or before it. Returns false
// if more are left after one portion, and the caller should then call again after giving way.
bool CmArchiveMap::FollowClock(const ImStorageBank* bank) const {
    const CmScopedCriticalSectionLock lock(mLock);
    const auto found = mBanks.find(bank);
    if (found == mBanks.end()) return true;
    SmBankArchives& archives = found->second;
    const CmTimeStamp now(SmStampKind::Now);
    // If the clock has been set forward, it was behind for a while, and the tables were right.
    const CmTimeStamp monotonicStart = now - CmTimeSpan::FromTicks(NmThread::CmClock::GetMonotonicTime() / 100);
    // Stores the new start and compares it with the old one. Up to a minute of difference is
    // ignored.
    if (std::exchange(archives.monotonicStart, monotonicStart) + CmTimeSpan::FromMinutes(1) < monotonicStart)
        for (auto next = archives.byArrival.begin(); next != archives.byArrival.end();) {
            // An archive that moves further back in the order can be met again, but its arrival
            // then equals the stored one and it is skipped.
            SmMappedArchive& archive = *next++->second;
            if (archive.arrival != archive.storedArrival) ChangeArrival(archives, archive, archive.storedArrival);
        }
    auto next = archives.byArrival.upper_bound(now);
    if (next == archives.byArrival.end()) return true;
    // What has no stored place came before everything that has one.
    const auto first =
        std::ranges::find_if(archives.byArrival, [](const auto& each) { return each.second->isPlaceStored; });
    // One millisecond before the first archive with a stored place, but not later than now. If
    // that one arrived at 12:00:00.000, the others are put at 11:59:59.999 at the latest.
    const CmTimeStamp earlier =
        first == archives.byArrival.end() ? now : std::min(first->first - CmTimeSpan::FromMilliseconds(1), now);
    // New arrivals are never later than now, while the walk began behind now. So a changed archive
    // lands behind the iterator and is not met twice.
    for (std::size_t i = 0; i < ArchivesInPortion && next != archives.byArrival.end(); ++i) {
        SmMappedArchive& archive = *next++->second;
        // Only its records tell when it arrived. Those whose clock was also ahead keep their order.
        ChangeArrival(archives, archive, std::min(archive.slice.GetEnd(), archive.isPlaceStored ? now : earlier));
    }
    return next == archives.byArrival.end();
}

// The pointer is declared before the lock and therefore released after it. No event is posted
// here, as the change waits for the next flush.
void CmArchiveMap::RemoveArchiveTable(const std::string& liveName, const std::string& name) {
    CmTablePtr removed;
    const CmScopedCriticalSectionLock lock(mLock);
    removed = Unregister(liveName, name);
}

// The check and the removal share one lock, so the archive cannot become locked in between. An
// unknown archive also gives true.
bool CmArchiveMap::RemoveArchiveTableUnlessLocked(const std::string& liveName, const std::string& name) {
    CmTablePtr removed;
    const CmScopedCriticalSectionLock lock(mLock);
    const CmNameMap<SmMappedArchive>& archives = FindLiveTable(liveName).archives;
    if (const auto found = archives.find(name); found != archives.end() && found->second.locked) return false;
    removed = Unregister(liveName, name);
    return true;
}

// An entry without a source stands for a live table, which is not an archive in this map.
void CmArchiveMap::ForgetArchiveTable(const SmArchiveTableEntry& entry) {
    if (entry.archiveSource.empty()) return;
    RemoveArchiveTable(entry.archiveSource, entry.name);
    FlushArchiveChangeEvents();
}

void CmArchiveMap::RemoveArchivesOfBank(const ImStorageBank* bank) {
    // The lock and the removed tables belong to one round, so they are gone before the thread
    // gives way. The lock goes first, and the tables are released without it.
    for (bool done = false; !done; NmThread::GiveWay()) {
        std::vector<CmTablePtr> removed;
        const CmScopedCriticalSectionLock lock(mLock);
        // The bank is looked up anew each time, because removing its last archive erases its
        // entry.
        for (done = FindBank(bank).byPlace.empty(); !done && removed.size() < ArchivesInPortion;
             done = FindBank(bank).byPlace.empty()) {
            // Stay with one live table, because its archives lie close together in memory. Removing the newest first
            // moves the fewest entries of its timeline.
            const SmArchiveTable* next = FindBank(bank).byPlace.rbegin()->second;
            const auto entry = mLiveTables.find(next->archiveSource);
            CmTableArchiveMap& live = entry->second;
            mChangedLiveTables.insert(entry->first);
            while (next != nullptr && next->bank == bank && removed.size() < ArchivesInPortion) {
                const auto archive = live.archives.find(next->name);
                // The previous archive must be found before this one is unregistered, which
                // destroys the entry that next points to. An archive of another bank ends the run,
                // and the outer loop then starts from the newest one left.
                next = live.timeline.GetPrevious(*next);
                removed.push_back(Unregister(live, archive));
            }
        }
    }
    // Archives with only buffered records are in no order of the bank, so the loop above cannot
    // find them.
    const CmScopedCriticalSectionLock lock(mLock);
    for (auto& live : mLiveTables)
        std::erase_if(live.second.buffering, [bank](const auto& each) { return each.second == bank; });
}

// One locked archive is enough to refuse. Otherwise the bank is marked under the same lock, and
// from then on UpdateLock leaves its archives unlocked.
bool CmArchiveMap::GiveUpArchivesOfBankUnlessLocked(const ImStorageBank* bank) {
    const CmScopedCriticalSectionLock lock(mLock);
    const CmArchiveOrder& archives = FindBank(bank).byPlace;
    if (std::any_of(archives.begin(), archives.end(), [](const auto& each) { return each.second->locked; }))
        return false;
    mGivenUpBanks.insert(bank);
    return true;
}

// Takes the names under the lock but posts the events without it. A change that comes meanwhile
// goes into the emptied set and waits for the next flush.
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
    // Takes over the entries so that their tables are released after the lock, which is declared
    // later. By then, the orders that point at them are cleared.
    CmNameMap<CmTableArchiveMap> removed;
    const CmScopedCriticalSectionLock lock(mLock);
    removed.swap(mLiveTables);
    mBanks.clear();
    mGivenUpBanks.clear();
    mChangedLiveTables.clear();
    mHighestPlace = {};
}

// An unknown name gives a shared empty entry, so queries need no special case and do not add
// entries as the index operator would. The caller must hold mLock as long as it uses the result.
const CmArchiveMap::CmTableArchiveMap& CmArchiveMap::FindLiveTable(const std::string& liveName) const {
    static const CmTableArchiveMap none;
    const auto found = mLiveTables.find(liveName);
    return found == mLiveTables.end() ? none : found->second;
}

const CmArchiveMap::SmBankArchives& CmArchiveMap::FindBank(const ImStorageBank* bank) const {
    static const SmBankArchives none;
    const auto found = mBanks.find(bank);
    return found == mBanks.end() ? none : found->second;
}

// --- The archives of one live table ---

bool CmArchiveMap::HasLiveTable(const std::string& liveName) const {
    const CmScopedCriticalSectionLock lock(mLock);
    // Also true for a live table without archives, since locking time or browsing creates the
    // entry.
    return mLiveTables.contains(liveName);
}

// Archives that have only buffered records do not count here, but GetBufferedArchives names them.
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

// Each archive that overlaps the slice counts in full. One of 100 bytes adds 100, however small
// the common part is.
std::uint64_t CmArchiveMap::GetSizeInTimeSlice(const std::string& liveName, const CmTimeSlice& slice) const {
    const CmScopedCriticalSectionLock lock(mLock);
    std::uint64_t size = 0;
    for (const SmArchiveTable* const archive : FindLiveTable(liveName).timeline.GetOverlapping(slice))
        size += archive->size;
    return size;
}

std::vector<SmRecordedTable> CmArchiveMap::GetRecordedTables(const std::string& liveName) const {
    const CmScopedCriticalSectionLock lock(mLock);
    std::vector<SmRecordedTable> tables;
    for (const SmArchiveTable* const archive : FindLiveTable(liveName).timeline.GetRecorded()) {
        const SmArchiveColumnRange* const media = archive->FindColumn(MediaColumnName);
        if (media == nullptr) continue;
        tables.push_back({archive->recordingPlace, media->GetRange(), media->last.GetBegin()});
        // Thinning may have removed the last pictures.
        if (const SmArchiveColumnRange* const sequences = archive->FindColumn(CommitSequenceColumnName))
            tables.back().slice.SetEnd(std::max(media->last.GetEnd(), sequences->last.GetEnd()));
    }
    return tables;
}

std::uint64_t CmArchiveMap::GetRevision(const std::string& liveName) const {
    const CmScopedCriticalSectionLock lock(mLock);
    return FindLiveTable(liveName).timeline.GetRevision();
}

std::optional<CmTimeStamp> CmArchiveMap::GetEarliestMediaTime(const std::string& liveName) const {
    const CmScopedCriticalSectionLock lock(mLock);
    const CmArchiveTimeline::CmArchives& archives = FindLiveTable(liveName).timeline.GetAll();
    if (archives.empty()) return std::nullopt;
    // Reading only the front relies on a timeline that is ordered by begin.
    return archives.front()->slice.GetBegin();
}

std::optional<CmTimeStamp> CmArchiveMap::GetPlaceBefore(const std::string& liveName, CmTimeStamp time) const {
    const CmScopedCriticalSectionLock lock(mLock);
    std::optional<CmTimeStamp> place;
    // Looks at all archives, because a later one need not have a higher place. An archive that
    // ends exactly at the time counts, and an empty optional is less than any place.
    for (const SmArchiveTable* const archive : FindLiveTable(liveName).timeline.GetAll())
        if (archive->slice.GetEnd() <= time) place = std::max(place, {archive->recordingPlace});
    return place;
}

CmTimeStamp CmArchiveMap::GetHighestPlace() const {
    const CmScopedCriticalSectionLock lock(mLock);
    return mHighestPlace;
}

// Reading and raising the highest place under one lock keeps two callers from starting at the same
// place.
CmTimeStamp CmArchiveMap::TakePlace() {
    const CmScopedCriticalSectionLock lock(mLock);
    return mHighestPlace = GetPlaceAfter(mHighestPlace);
}

void CmArchiveMap::NotePlace(CmTimeStamp place) {
    // The highest place only rises until Clear, so a single place beyond the limit would spoil all
    // that are taken after it.
    if (place > CmTimeStamp(LatestPlace)) return;
    const CmScopedCriticalSectionLock lock(mLock);
    mHighestPlace = std::max(mHighestPlace, place);
}

// Without the key, the table has no stored place, and what it returns must not raise the highest
// one.
void CmArchiveMap::NotePlace(const CmTable& table) {
    if (!table.GetMetaDataValue(RecordingPlaceKey).empty()) NotePlace(table.GetRecordingPlace());
}

void CmArchiveMap::NoteArrival(CmTable& liveTable) {
    // The table must see the highest place from before its own is noted, so the order of these two
    // calls matters.
    liveTable.NoteArrival(GetHighestPlace());
    NotePlace(liveTable);
}

// The live table counts towards its own bank, even if it has no archives. The locked size is a
// part of the size and not an addition to it: archives of 30 and 20 bytes, the second locked, add
// 50 and 20.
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
    // A table that is itself an archive can select only itself, and the options for archives have
    // no effect.
    if (!self.archiveSource.empty()) {
        if (selectSelf && (ignoreStickers || !table.IsLocked())) selection.entries.push_back(self);
        return selection;
    }

    const CmScopedCriticalSectionLock lock(mLock);
    const CmTableArchiveMap& live = FindLiveTable(self.name);
    // Archives in other banks come before those in the bank of the live table.
    for (const auto option : {SmSelectTables::ArchivesInOtherBanks, SmSelectTables::ArchivesInSameBank}) {
        if ((options & option) == 0) continue;
        const bool sameBank = option == SmSelectTables::ArchivesInSameBank;
        for (const SmArchiveTable* const archive : live.timeline.GetAll())
            if ((archive->bank == bank) == sameBank && (ignoreStickers || !archive->locked))
                selection.entries.push_back({archive->name, archive->archiveSource});
    }
    if (selectSelf) {
        // Compared before buffered archives and the live table are added, so that only mapped
        // archives count. If 2 of 10 are locked and stickers are respected, 8 differs from 10 and
        // the selection is incomplete.
        selection.incomplete = selection.entries.size() != live.archives.size();
        // An archive that has only buffered records can never be committed once its live table is gone.
        for (const auto& each : live.buffering)
            if (!live.archives.contains(each.first)) selection.entries.push_back({each.first, self.name});
        // The live table comes last, behind all its archives.
        selection.entries.push_back(self);
    }
    return selection;
}

// Walks back from the newest archive and adds each to the live part, which is a copy. The names
// are returned newest first.
std::vector<std::string> CmArchiveMap::GetNewestHour(const std::string& liveName, SmLivePart live, CmTimeSpan longest,
                                                     std::uint64_t largest) const {
    std::vector<std::string> names;
    const CmScopedCriticalSectionLock lock(mLock);
    const CmArchiveTimeline::CmArchives recorded = FindLiveTable(liveName).timeline.GetRecorded();
    for (auto next = recorded.rbegin(); next != recorded.rend(); ++next) {
        const SmArchiveTable* const archive = *next;
        const CmTimeSlice media = archive->GetMediaSlice();
        const CmTimeSpan duration = media.GetEnd() - media.GetBegin();
        live.media = live.media.Unite(media);
        // Arrival and media time are limited separately, as they drift apart when a clock is set.
        // The time of arrival is taken to last as long as the media.
        live.arrivals = live.arrivals.Unite({archive->arrival, archive->arrival + duration});
        live.size += archive->size;
        const auto isShort = [&](const CmTimeSlice& slice) { return slice.GetEnd() - slice.GetBegin() < longest; };
        // The sums already include this archive, so the one that reaches a limit is left out. With
        // a limit of 60 minutes, 20 live and adjoining archives of 25 and 20, the first gives 45
        // and is taken, while the second gives 65 and ends the walk. A largest size of 0 means no
        // limit.
        if (!archive->isReopened || !isShort(live.media) || !isShort(live.arrivals) ||
            (largest != 0 && live.size >= largest))
            break;
        names.push_back(archive->name);
    }
    return names;
}

// --- Locked time ---

bool CmArchiveMap::IsLocked(const CmTableArchiveMap& live, const CmTimeSlice& slice) {
    // The search needs locked slices that are sorted and apart. For 30 to 45 and locked slices 10
    // to 20 and 40 to 50, it skips the first, because 20 is less than 30, and tests only the
    // second.
    const auto first =
        std::partition_point(live.lockedSlices.begin(), live.lockedSlices.end(),
                             [&](const CmTimeSlice& locked) { return locked.GetEnd() < slice.GetBegin(); });
    return first != live.lockedSlices.end() && first->Overlaps(slice);
}

// Sets the flag in the map and in the table together, so that both give the same answer. The
// caller must hold mLock.
void CmArchiveMap::UpdateLock(const CmTableArchiveMap& live, SmArchiveTable& archive) {
    archive.locked = IsLocked(live, archive.slice) && !mGivenUpBanks.contains(archive.bank);
    archive.table->SetLocked(archive.locked);  // SetLocked only marks the table and takes no mutex.
}

// The new slices replace all old ones, but only archives that overlap the changed range are
// checked again. That range must therefore cover every difference between the old and the new
// slices.
void CmArchiveMap::LockTime(const std::string& liveName, CmSlices locked, const CmTimeSlice& changed) {
    const CmScopedCriticalSectionLock lock(mLock);
    CmTableArchiveMap& live = mLiveTables[liveName];
    live.lockedSlices = std::move(locked);
    for (SmArchiveTable* const archive : live.timeline.GetOverlapping(changed)) UpdateLock(live, *archive);
}

bool CmArchiveMap::HasLockedTime() const {
    const CmScopedCriticalSectionLock lock(mLock);
    return std::ranges::any_of(mLiveTables, [](const auto& live) { return !live.second.lockedSlices.empty(); });
}

bool CmArchiveMap::HasLockedTimeIn(const std::string& liveName, const CmTimeSlice& slice) const {
    const CmScopedCriticalSectionLock lock(mLock);
    return IsLocked(FindLiveTable(liveName), slice);
}

bool CmArchiveMap::IsLocked(const CmTable& table) const {
    // An archive carries the flag that UpdateLock has set. For a live table, the answer is worked
    // out from its stored time instead.
    if (!table.IsLiveTable()) return table.IsLocked();
    return !table.IsEmpty() && HasLockedTimeIn(table.GetName(), table.GetStoredTimeSlice());
}

// --- The archives of one bank ---

std::uint64_t CmArchiveMap::GetLockedArchiveSizeOfBank(const ImStorageBank* bank) const {
    const CmScopedCriticalSectionLock lock(mLock);
    std::uint64_t size = 0;
    for (const auto& each : FindBank(bank).byPlace)
        if (each.second->locked) size += each.second->size;
    return size;
}

std::list<std::string> CmArchiveMap::GetLockedArchivesOfBank(const ImStorageBank* bank) const {
    const CmScopedCriticalSectionLock lock(mLock);
    std::list<std::string> names;
    for (const auto& each : FindBank(bank).byPlace)
        if (each.second->locked) names.push_back(each.second->name);
    return names;
}

std::optional<ImDatabaseArchives::SmEarliest> CmArchiveMap::GetEarliestInBank(const ImStorageBank* bank) const {
    while (!FollowClock(bank)) NmThread::GiveWay();
    const CmScopedCriticalSectionLock lock(mLock);
    const SmBankArchives& archives = FindBank(bank);
    // One check is enough for both orders, since they are filled together. The earliest place and
    // the earliest begin may come from different archives.
    if (archives.byPlace.empty()) return std::nullopt;
    return SmEarliest{archives.byPlace.begin()->first, archives.byBegin.begin()->first};
}

// Finds the latest arrival strictly before the time in each bank and returns the greatest. With
// arrivals 10, 20 and 30 and a time of 30, that is 20.
std::optional<CmTimeStamp> CmArchiveMap::GetNewestArrival(CmTimeStamp before) const {
    const CmScopedCriticalSectionLock lock(mLock);
    std::optional<CmTimeStamp> newest;
    for (const auto& [bank, archives] : mBanks)
        if (const auto next = archives.byArrival.lower_bound(before); next != archives.byArrival.begin())
            newest = std::max(newest, {std::prev(next)->first});
    return newest;
}

// Continues behind the key in last, because an iterator would not survive the time without the
// lock. An empty portion means the end.
std::vector<SmArchiveTableInfo> CmArchiveMap::GetPortion(const ImStorageBank* bank,
                                                         CmArchiveOrder SmBankArchives::*order, std::size_t count,
                                                         std::optional<CmTimeStamp>& last) const {
    if (last) NmThread::GiveWay();
    std::vector<SmArchiveTableInfo> portion;
    const CmScopedCriticalSectionLock lock(mLock);
    const CmArchiveOrder& archives = FindBank(bank).*order;
    // Archives with the same key are returned together, even beyond the count, as the next call
    // would skip the rest of them. With keys 5, 7, 7 and 9 and a count of 2, the first portion is
    // 5, 7 and 7, and the next begins at 9.
    for (auto next = last ? archives.upper_bound(*last) : archives.begin();
         next != archives.end() && (portion.size() < count || next->first == *last); ++next) {
        const SmMappedArchive& archive = *next->second;
        const CmTimeStamp lastArrival = archive.arrival + (archive.period.GetEnd() - archive.period.GetBegin());
        portion.push_back({archive.name, archive.archiveSource, archive.period, lastArrival, archive.size,
                           archive.locked, archive.isReopened, archive.placeInOrder});
        last = next->first;
    }
    return portion;
}

// Searches twice: by place until enough bytes would be freed, then by begin for all archives that
// are too old, whatever their size. Locked archives are not left out here. Their flag is in the
// information that the filter gets.
std::list<SmArchiveTableInfo> CmArchiveMap::GetArchivesToFreeSpace(const ImStorageBank* bank, std::uint64_t bytes,
                                                                   CmTimeStamp olderThan,
                                                                   const CmArchiveFilter* filter) const {
    std::list<SmArchiveTableInfo> result;
    std::unordered_set<std::string> judged;  // Those that the second search would find again.
    const auto search = [&](CmArchiveOrder SmBankArchives::*order, const auto& isEnough, const auto& wasJudged) {
        std::optional<CmTimeStamp> last;
        // Mostly, a few archives are enough.
        for (std::size_t count = 8;; count = std::min(2 * count, ArchivesInPortion)) {
            std::vector<SmArchiveTableInfo> portion = GetPortion(bank, order, count, last);
            if (portion.empty()) return;
            for (SmArchiveTableInfo& each : portion) {
                if (isEnough(each)) return;
                if (wasJudged(each) || (filter != nullptr && !filter->Accept(each))) continue;
                // The smaller value is subtracted, because the unsigned rest would wrap around:
                // with 100 bytes left and 150 freed, it becomes 0.
                bytes -= std::min(bytes, filter != nullptr ? filter->GetFreedBytes(each) : each.size);
                result.push_back(std::move(each));
            }
        }
    };
    const auto isOld = [&](const SmArchiveTableInfo& each) { return each.period.GetBegin() < olderThan; };
    // Remembers old archives as it passes them, even those that the filter then rejects, so that
    // the filter is not asked twice. The others need no note, because the second search ends at
    // the first archive that is not old.
    search(
        &SmBankArchives::byPlace, [&](const auto&) { return bytes == 0; },
        [&](const auto& each) { return isOld(each) && !judged.insert(each.name).second; });
    search(
        &SmBankArchives::byBegin, [&](const auto& each) { return !isOld(each); },
        [&](const auto& each) { return judged.contains(each.name); });
    return result;
}

std::list<SmArchiveTableInfo> CmArchiveMap::GetArchivesOlderThan(const ImStorageBank* bank,
                                                                 CmTimeSpan maximumAge) const {
    // Without a limit, this includes what is ahead of a clock that was set back.
    const bool isAll = maximumAge == CmTimeSpan();
    // With 0 bytes to free, the search by place ends at its first archive, so age alone decides.
    return GetArchivesToFreeSpace(bank, 0, isAll ? CmTimeStamp(SmStampKind::Maximum) : GoBack(maximumAge), nullptr);
}

}  // namespace NmDatabase
