/*
 * Keeps, per bank folder, the tables that wait for something, and schedules the repairs among
 * them. BeginRepair hands out one due repair at a time and EndRepair takes back its result, either
 * erasing the table or leaving it to be tried again after a growing pause. First attempts form a
 * batch, whose start time and finished count feed GetProgress. One lock guards all this state, and
 * the repair work itself happens outside it, between the two calls.
 */
#include "Database/Engine/WaitingTables.h"

#include <algorithm>
#include <utility>

#include "Primitives/Common/Strings.h"

namespace NmDatabase {
namespace {

using CmLock = NmThread::CmScopedPlainLock;
using NmFile::CmDirectory;
using NmTimeStamp::CmTimeSpan;

constexpr CmTimeSpan FirstPause = CmTimeSpan::FromSeconds(10);
constexpr unsigned MostDoublings = 8;  // The longest pause is some 40 minutes.
// After so many failures, which take more than a minute, a repair leaves out what the disk cannot read.
constexpr unsigned FailuresOfAMoment = 3;

// Only a first attempt counts as left. A table that has failed once still waits for repair but no
// longer holds up the end of a batch.
bool IsRepairLeft(const SmWaitingTable& table) { return table.wait == SmTableWait::ForRepair && table.failures == 0; }

}  // namespace

void CmWaitingTables::Add(const CmDirectory& bank, const std::string& name, SmWaitingTable table) {
    const CmLock lock(mLock);
    // An existing entry of that name is replaced whole, with its failure count and its pause.
    mBanks[bank].insert_or_assign(name, std::move(table));
}

void CmWaitingTables::Remove(const CmDirectory& bank, const std::string& name) {
    const CmLock lock(mLock);
    CmTables& tables = mBanks[bank];
    const auto table = tables.find(name);
    if (table == tables.end()) return;
    // The running repair shares ownership of this object, so it can still see the request after
    // the entry is erased.
    if (table->second.repair) table->second.repair->RequestStop();
    tables.erase(table);
}

void CmWaitingTables::RemoveBank(const CmDirectory& bank) {
    CmTables tables;  // They are destroyed without the lock.
    const CmLock lock(mLock);
    tables.swap(mBanks[bank]);
    for (const auto& each : tables)
        if (each.second.repair) each.second.repair->RequestStop();
}

CmWaitingTables::CmTables CmWaitingTables::GetTables(const CmDirectory& bank, SmTableWait wait) const {
    CmTables tables;
    const CmLock lock(mLock);
    if (const auto found = mBanks.find(bank); found != mBanks.end())
        for (const auto& each : found->second)
            if (each.second.wait == wait) tables.insert(each);
    return tables;
}

// The name may occur in several banks, and one match is enough. The predicate runs under the lock,
// so it must not call back into this class.
template <class Predicate>
bool CmWaitingTables::IsAny(const std::string& name, const Predicate& matches) const {
    const CmLock lock(mLock);
    return std::any_of(mBanks.begin(), mBanks.end(), [&](const auto& bank) {
        const auto table = bank.second.find(name);
        return table != bank.second.end() && matches(table->second.wait);
    });
}

bool CmWaitingTables::HasTable(const std::string& name) const {
    return IsAny(name, [](SmTableWait wait) { return wait != SmTableWait::ForRepair; });
}

bool CmWaitingTables::IsArriving(const std::string& name) const {
    return IsAny(name, [](SmTableWait wait) { return wait == SmTableWait::ForBank; });
}

std::vector<CmDirectory> CmWaitingTables::FindRepairs(const std::string& camera) const {
    std::vector<CmDirectory> folders;
    const CmLock lock(mLock);
    for (const auto& [bank, tables] : mBanks)
        for (const auto& [name, table] : tables)
            if (table.wait == SmTableWait::ForRepair && NmCommon::EqualsNoCase(table.camera, camera))
                folders.push_back(bank + name);
    return folders;
}

// --- Repairs ---

std::vector<CmDirectory> CmWaitingTables::GetBanks() const {
    std::vector<CmDirectory> banks;
    const CmLock lock(mLock);
    for (const auto& each : mBanks) banks.push_back(each.first);
    return banks;
}

// Takes no lock itself: the caller must hold mLock, as EndRepair and GetProgress do.
std::size_t CmWaitingTables::CountRepairsLeft() const {
    std::size_t count = 0;
    for (const auto& bank : mBanks)
        count += std::count_if(bank.second.begin(), bank.second.end(),
                               [](const auto& each) { return IsRepairLeft(each.second); });
    return count;
}

std::optional<SmRepair> CmWaitingTables::BeginRepair(const CmDirectory& bank, const SmRepairInfo& whole) {
    const CmLock lock(mLock);
    for (auto& [name, table] : mBanks[bank]) {
        if (table.wait != SmTableWait::ForRepair || table.repair || !table.nextRepair.IsOver()) continue;
        // Failures 0, 1 and 2 are followed by pauses of 10, 20 and 40 seconds, so the fourth
        // attempt is the first to use LeaveOut.
        table.repair = std::make_shared<SmRepairInfo>(
            &whole, table.failures < FailuresOfAMoment ? SmUnreadable::Fail : SmUnreadable::LeaveOut);
        const bool beginsBatch = IsRepairLeft(table) && !mBeginTime;
        if (beginsBatch) mBeginTime = NmTimeStamp::CmTimeStamp(NmTimeStamp::SmStampKind::Now);
        return SmRepair{bank + name, table.camera, table.repair, table.failures, beginsBatch};
    }
    return std::nullopt;
}

bool CmWaitingTables::EndRepair(const SmRepair& repair, SmRepairEnd end) {
    const CmLock lock(mLock);
    CmTables& tables = mBanks[repair.folder.GetParentPath()];
    const auto table = tables.find(repair.folder.GetName());
    // Comparing the pointers keeps a late result from touching an entry that was removed or
    // replaced meanwhile. The check for the end of the batch below still runs.
    if (table != tables.end() && table->second.repair == repair.info) {
        table->second.repair.reset();
        // A stopped attempt changes neither failures nor pause, so the table stays due and, if it
        // was a first attempt, still counts as left.
        if (end == SmRepairEnd::Stopped) return false;
        // This must precede the increment of failures below, after which the table is no longer
        // left.
        if (IsRepairLeft(table->second)) ++mRepairsDone;
        const unsigned doublings = std::min(table->second.failures++, MostDoublings);
        table->second.nextRepair =
            NmThread::CmDeadline::ExactlyAfter(CmTimeSpan::FromTicks(FirstPause.GetTicks() << doublings));
        if (end == SmRepairEnd::Done) tables.erase(table);
    }
    // True is returned once per batch, when no first attempt remains, even if some of them failed.
    if (!mBeginTime || CountRepairsLeft() != 0) return false;
    mBeginTime.reset();
    mRepairsDone = 0;
    return true;
}

void CmWaitingTables::EndPauses() {
    const CmLock lock(mLock);
    // Failure counts stay, so a table that fails again resumes with the longer pause it had
    // reached.
    for (auto& bank : mBanks)
        for (auto& each : bank.second) each.second.nextRepair = NmThread::CmDeadline::ExactlyAfter({});
}

SmRepairProgress CmWaitingTables::GetProgress() const {
    const CmLock lock(mLock);
    return {mRepairsDone, CountRepairsLeft(), mBeginTime.value_or(NmTimeStamp::CmTimeStamp())};
}

}  // namespace NmDatabase
