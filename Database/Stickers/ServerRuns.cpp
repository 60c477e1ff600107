/*
 * Keeps the ids of this server's runs and decides, from the runs stored in a bank, whether that
 * bank's list continues them or has parted from them.
 */
#include "Database/Stickers/ServerRuns.h"

#include <algorithm>

#include "Primitives/GUID/GUID.h"

namespace NmDatabase {

const std::string& CmServerRuns::GetCurrent() const {
    if (mCurrent.empty()) {
        NmGUID::CmGUID id;
        id.GenerateNew();
        mCurrent = id.GetAsString();
    }
    return mCurrent;
}

std::vector<std::string> CmServerRuns::GetAll() const {
    constexpr std::size_t mostEarlier = 1000;
    // With 1003 earlier runs the surplus is 3, so the three oldest are left out. The minimum keeps
    // the unsigned difference from wrapping.
    const std::size_t surplus = mEarlier.size() - std::min(mEarlier.size(), mostEarlier);
    std::vector<std::string> runs(mEarlier.begin() + static_cast<std::ptrdiff_t>(surplus), mEarlier.end());
    runs.push_back(GetCurrent());
    return runs;
}

bool CmServerRuns::IsOurs(const std::string& run) const {
    return run == mCurrent || std::ranges::count(mEarlier, run) != 0;
}

void CmServerRuns::BeginNext() {
    mEarlier.push_back(GetCurrent());
    mCurrent.clear();
}

// The list must not be empty. If {A, B} is known, {A, B, C} is Later and replaces it. {A, C} is
// Separate: only A stays, so B no longer counts as ours.
CmServerRuns::SmFollowed CmServerRuns::Follow(const std::vector<std::string>& runs) {
    const auto isAmongThem = [&](const std::string& run) { return std::ranges::count(runs, run) != 0; };
    if (IsOurs(runs.back())) return SmFollowed::Nothing;
    if (mEarlier.empty() || isAmongThem(mEarlier.back())) {
        mEarlier = runs;
        return SmFollowed::Later;
    }
    std::erase_if(mEarlier, [&](const std::string& run) { return !isAmongThem(run); });
    BeginNext();
    return SmFollowed::Separate;
}

}  // namespace NmDatabase
