// The operations of CmBankOperations on banks that this server only reads. Another one may record into them, and split,
// move and delete their tables.
#include <algorithm>

#include "Database/Engine/BankOperations.h"
#include "Database/Recovery/RepairNames.h"
#include "Database/TableBank/FollowedFolder.h"

using NmThread::CmScopedCriticalSectionLock;
using NmTimeStamp::CmTimeSpan;
using NmTimeStamp::CmTimeStamp;

namespace NmDatabase {
namespace {

// How long a client waits for the folders of all banks together, and for other clients before that.
constexpr std::chrono::seconds Patience(2);
// In milliseconds. The time of a folder rises in steps, so a change can have the same one as a listing before it.
constexpr std::int64_t LongestStep = 100;
// The folder of a large site changes every few seconds. Listing it takes no more than this part of the time.
constexpr std::int64_t PartForListings = 10;

bool HasMoved(const CmTable& table) {
    const CmTableBank& bank = *table.GetTableBank();
    return CmFollowedFolder::FindInode(bank.GetDirectory()) != bank.GetFolderInode();
}

}  // namespace

void CmBankOperations::FollowBanks(const std::string& table) {
    std::vector<SmBankDiskSpace> followed = mContext.banks.GetBanks();
    std::erase_if(followed, [&](const SmBankDiskSpace& each) { return !IsFollowed(*each.bank); });
    const auto end = std::chrono::steady_clock::now() + Patience;
    // A table that has just moved is left out of its new bank until the old one has dropped it.
    const std::size_t rounds = std::min<std::size_t>(followed.size(), 2);
    for (std::size_t round = 0; round < rounds && (round == 0 || !mContext.tables.HasTable(table)); ++round) {
        std::vector<SmBankDiskSpace> banks = followed;
        // The thread of a bank may still be busy with the table of another client.
        while (!banks.empty() && std::chrono::steady_clock::now() < end) {
            std::erase_if(banks, [&](const SmBankDiskSpace& each) {
                const auto follow = [=, this, bank = each.bank] { FollowBank(*bank, table); };
                return mFollowers.Start(each.bank->GetDirectory(), follow) != SmWorkStart::StillBusy;
            });
            mFollowers.Wait(Patience);
        }
    }
}

bool CmBankOperations::IsFollowed(const ImStorageBank& bank) {
    const CmScopedCriticalSectionLock lock(mListingsLock);
    return mListings.contains(&bank);
}

void CmBankOperations::NoteListing(const ImStorageBank& bank) {
    const SmListing listing{CmFollowedFolder::FindChangeTime(bank.GetDirectory()),
                            CmTimeStamp(NmTimeStamp::SmStampKind::Now).GetAsMilliseconds()};
    const CmScopedCriticalSectionLock lock(mListingsLock);
    mListings.insert_or_assign(&bank, listing);
}

void CmBankOperations::FollowBank(ImStorageBank& bank, const std::string& table) {
    ListIfChanged(bank, table);
    const CmTablePtr known = mContext.tables.FindTable(table);
    if (known && known->IsLiveTable() && known->IsOpen() && bank.IsAtDirectory(known->GetParentPath()))
        ReplaceLiveTable(bank, known, OpenAnew(bank, *known));
}

// Returns true if the table was split or created, or has lost its oldest archive, which goes first.
bool CmBankOperations::HasChanged(const ImStorageBank& bank, const std::string& table) const {
    const CmTablePtr live = mContext.tables.FindTable(table);
    if (!live) return IsValidTableName(table) && CmFollowedFolder::FindInode(bank.GetDirectory() + table) != 0;
    if (bank.IsAtDirectory(live->GetParentPath()) && HasMoved(*live)) return true;
    const std::list<std::string> archives = mContext.archiveMap.GetArchivesOfTable(table);
    const CmTablePtr oldest = archives.empty() ? nullptr : mContext.tables.FindTable(archives.front());
    return oldest && bank.IsAtDirectory(oldest->GetParentPath()) &&
           CmFollowedFolder::FindInode(oldest->GetTableBank()->GetDirectory()) == 0;
}

void CmBankOperations::ListIfChanged(ImStorageBank& bank, const std::string& table) {
    SmListing last;
    {
        const CmScopedCriticalSectionLock lock(mListingsLock);
        last = mListings[&bank];
    }
    const bool isListed =
        CmFollowedFolder::FindChangeTime(bank.GetDirectory()) == last.changed && last.changed + LongestStep < last.time;
    if (isListed && (mContext.tables.HasTable(table) || !HasChanged(bank, table))) return;
    if (!last.next.IsOver() && !HasChanged(bank, table)) return;

    NoteListing(bank);
    if (UpdateTables(bank)) return;
    const CmScopedCriticalSectionLock lock(mListingsLock);
    mListings[&bank].changed = 0;
}

// Opens the folder that has the table's name now.
std::unique_ptr<CmTable> CmBankOperations::OpenAnew(ImStorageBank& bank, const CmTable& table) {
    const std::string folder = table.GetTableBank()->GetDirectory().GetName();
    std::unique_ptr<CmTable> fresh = mContext.CreateTable(bank.OpenTableBankForReading(folder, table.GetName()));
    fresh->SetArchiveSource({});  // A split has set it just before it renames the folder.
    SmRepairInfo unwatched;
    fresh->RefreshColumnBanks(unwatched);
    return fresh;
}

// Those who have the old table open keep what it held then.
void CmBankOperations::ReplaceLiveTable(ImStorageBank& bank, const CmTablePtr& old, std::unique_ptr<CmTable> table) {
    const std::string name = old->GetName();
    const CmScopedCriticalSectionLock lock(mContext.mainLock);
    if (mContext.banks.FindBankByDirectory(bank.GetDirectory()) != &bank || mContext.tables.FindTable(name) != old)
        return;
    mContext.tables.RemoveTable(name);
    mContext.tables.AddTable(name, std::move(table));
    const CmScopedCriticalSectionLock listingsLock(mListingsLock);
    std::erase_if(mRenewedTables, [](const auto& each) { return each.second.expired(); });
    mRenewedTables.emplace(name, old);
}

// Returns false if it has to be repeated, because a live table could not be opened, or because another bank still has a
// table that is being moved.
bool CmBankOperations::UpdateTables(ImStorageBank& bank) {
    const CmDirectory& directory = bank.GetDirectory();
    // What is split off from these from now on waits for the next time. Otherwise, the archive that was split off
    // between the listing and the opening of a live table would be missing.
    CmNameMap<std::unique_ptr<CmTable>> fresh;
    CmTableList moved;
    bool isWhole = true;
    for (const CmTablePtr& table : mContext.tables.GetTablesInDirectory(directory, SmArchives::Exclude)) {
        if (!HasMoved(*table)) continue;
        if (Attempt([&] { fresh[table->GetName()] = OpenAnew(bank, *table); }))
            moved.push_back(table);
        else
            isWhole = false;
    }

    const CmTimeStamp begin(NmTimeStamp::SmStampKind::Now);
    std::map<std::string, std::uint64_t> files;
    std::set<std::string> folders;
    CmDatabaseStorage::IndexDirectory(directory, files, folders);
    const auto isBeingSplit = [&](const std::string& live) {
        return std::ranges::any_of(folders, [&](const std::string& folder) { return IsSplitName(folder, live); });
    };
    CmTableList gone;
    CmNameSet found;
    for (const CmTablePtr& table : mContext.tables.GetTablesInDirectory(directory, SmArchives::Include)) {
        const std::string folder = table->GetTableBank()->GetDirectory().GetName();
        // While another bank had the live table, the disk checks have made an archive of this one.
        const bool isLiveNow = !table->IsLiveTable() && table->GetName() != folder && !mContext.tables.HasTable(folder);
        if (isLiveNow || (!folders.contains(folder) && !(table->IsLiveTable() && isBeingSplit(folder)))) {
            gone.push_back(table);
            continue;
        }
        found.insert(folder);
    }
    {
        const CmTimeSpan duration = CmTimeStamp(NmTimeStamp::SmStampKind::Now) - begin;
        const CmScopedCriticalSectionLock lock(mListingsLock);
        mListings[&bank].next =
            NmThread::CmDeadline::ExactlyAfter(CmTimeSpan::FromTicks(duration.GetTicks() * PartForListings));
    }
    std::erase_if(folders, [&](const std::string& name) {
        return found.contains(name) || !IsValidTableName(name) || NmCommon::EndsWithNoCase(name, SplitSuffix);
    });
    if (gone.empty() && moved.empty() && folders.empty()) return isWhole;

    const CmScopedCriticalSectionLock bankWriteLock(mContext.bankWriteLocks.Get(directory));
    if (mContext.banks.FindBankByDirectory(directory) != &bank) return true;
    for (const CmTablePtr& table : gone) {
        if (!table->IsLiveTable()) mContext.archiveMap.RemoveArchiveTable(table->GetArchiveSource(), table->GetName());
        mContext.tables.RemoveTable(table->GetName());
    }
    Retire(gone);
    for (const CmTablePtr& table : gone)
        if (!table->IsActive()) Attempt([&] { bank.DetachTableBank(table->GetName()); });

    VoidTableDatabase noCatalogue;
    std::optional<SmRecoveredBank> recovered =
        TableRecoveryActionHandler(bank, noCatalogue, mContext, mContext.tables, mContext.events, mContext.repairInfo)
            .RecoverPostponed({folders.begin(), folders.end()});
    if (!recovered) return true;
    CmNameSet splitAgain;
    for (const auto& each : recovered->tables) {
        const std::string camera = each.second->GetArchiveSource();
        const auto live = fresh.find(camera);
        if (live != fresh.end() &&
            live->second->GetTableBank()->GetFolderInode() == each.second->GetTableBank()->GetFolderInode())
            splitAgain.insert(camera);
    }
    std::erase_if(recovered->tables, [&](const auto& each) {
        const std::string camera = each.second->GetArchiveSource();
        if (!splitAgain.contains(camera) || each.second->GetRecordingPlace() < fresh[camera]->GetRecordingPlace())
            return false;
        Attempt([&] { bank.DetachTableBank(each.first); });
        return true;
    });
    RegisterTables(bank, *recovered);
    mContext.archiveMap.FlushArchiveChangeEvents();
    for (const CmTablePtr& table : moved) ReplaceLiveTable(bank, table, std::move(fresh[table->GetName()]));
    Retire(moved);
    return isWhole && splitAgain.empty() && std::ranges::none_of(folders, [&](const std::string& name) {
               const CmTablePtr table = mContext.tables.FindTable(name);
               return table && !bank.IsAtDirectory(table->GetParentPath());
           });
}

// The cursors of these tables fail from now on, and sessions replace them by new ones. A dump goes on.
void CmBankOperations::Retire(CmTableList tables) {
    {
        const CmScopedCriticalSectionLock lock(mListingsLock);
        for (const CmTablePtr& table : CmTableList(tables)) {
            const auto [first, last] = mRenewedTables.equal_range(table->GetName());
            for (auto each = first; each != last; ++each)
                if (const CmTablePtr renewed = each->second.lock()) tables.push_back(renewed);
            mRenewedTables.erase(first, last);
        }
    }
    for (const CmTablePtr& table : tables)
        if (Attempt([&] { table->EnsureNotArchivingOrDumping(); })) mLifeCycle.RetireTable(*table);
}

}  // namespace NmDatabase
