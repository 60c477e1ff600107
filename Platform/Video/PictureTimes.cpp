/*
 * Keeps the waiting times sorted by group and then by time, apart from the units, which stay in
 * coding order. Add puts one entry into each container, and Drop and Take remove one from each, so
 * a unit that still waits finds at least one time in its group. Take hands out the earliest of
 * them.
 */
#include "Platform/Video/PictureTimes.h"

#include <algorithm>

namespace NmPlatform {

CmPictureTimes::Id CmPictureTimes::Add(const SmUnitLabel& label) {
    if (mUnits.size() == MaximumWaiting) Drop(mUnits.front().id, SmLoss::Plain);
    ++mLastId;
    if (label.key) mGroup = mLastId;
    mUnits.push_back({mLastId, mGroup, label});
    mTimes.emplace(mGroup, label.time);
    return mLastId;
}

void CmPictureTimes::Drop(Id id, SmLoss loss) {
    const auto unit = std::ranges::find(mUnits, id, &SmWaiting::id);
    if (unit == mUnits.end()) return;
    // If another picture has already taken this unit's time, remove the nearest one instead.
    auto time = mTimes.lower_bound({unit->group, loss == SmLoss::Leading ? 0 : unit->label.time});
    // The search ends behind the group if all its remaining times are earlier. With only 20 left
    // for a unit stamped 30, the step back finds 20.
    if (time == mTimes.end() || time->first != unit->group) --time;
    mTimes.erase(time);
    mUnits.erase(unit);
}

void CmPictureTimes::DropBefore(Id id) {
    while (!mUnits.empty() && mUnits.front().id < id) Drop(mUnits.front().id, SmLoss::Plain);
}

std::optional<SmUnitLabel> CmPictureTimes::Take(Id id) {
    const auto unit = std::ranges::find(mUnits, id, &SmWaiting::id);
    if (unit == mUnits.end()) return std::nullopt;
    SmUnitLabel label = unit->label;
    const auto time = mTimes.lower_bound({unit->group, 0});
    label.time = time->second;
    mTimes.erase(time);
    mUnits.erase(unit);
    // Everything coded before a key picture is also shown before it.
    if (label.key) DropBefore(id);
    return label;
}

void CmPictureTimes::Clear() {
    mUnits.clear();
    mTimes.clear();
}

}  // namespace NmPlatform
